#include "ScriptedSystem.h"

#include <sql.h>
#include <sqlext.h>

#include <algorithm>

namespace {

using Text = std::u16string;

std::map<Text, ScriptedSystem*>& Systems() {
  static std::map<Text, ScriptedSystem*> systems;
  return systems;
}
std::mutex gSystems;

std::string ToUTF8(Text const& text) {
  std::string bytes;
  for (std::size_t i = 0; i < text.size(); ++i) {
    char32_t c = text[i];
    if (c >= 0xD800 && c < 0xDC00 && i + 1 < text.size())
      c = 0x10000 + ((c - 0xD800) << 10) + (text[++i] - 0xDC00);
    if (c < 0x80) {
      bytes += static_cast<char>(c);
      continue;
    }
    int const more = c < 0x800 ? 1 : c < 0x10000 ? 2 : 3;
    bytes += static_cast<char>((0xF00 >> more & 0xFF) | c >> (6 * more));
    for (int k = more; k-- > 0;) bytes += static_cast<char>(0x80 | (c >> (6 * k) & 0x3F));
  }
  return bytes;
}

}  // namespace

std::atomic<bool> ScriptedSystem::sStandsStill{false};
std::atomic<int> ScriptedSystem::sLeaving{0};

ScriptedSystem::ScriptedSystem(Text name, Text system, Text version) : mName(std::move(name)) {
  texts = {{SQL_DBMS_NAME, std::move(system)}, {SQL_DBMS_VER, std::move(version)},
           {SQL_IDENTIFIER_QUOTE_CHAR, u"\""}, {SQL_SEARCH_PATTERN_ESCAPE, u"\\"},
           {SQL_DRIVER_NAME, u"scripted"},     {SQL_DRIVER_ODBC_VER, u"03.80"}};
  numbers = {{SQL_MAX_STATEMENT_LEN, 0}, {SQL_TIMEDATE_FUNCTIONS, 0x1FFFFF}};
  std::lock_guard const lock(gSystems);
  Systems()[mName] = this;
}
ScriptedSystem::~ScriptedSystem() {
  std::lock_guard const lock(gSystems);
  Systems().erase(mName);
}
ScriptedSystem* ScriptedSystem::Find(Text const& name) {
  std::lock_guard const lock(gSystems);
  auto const found = Systems().find(name);
  return found == Systems().end() ? nullptr : found->second;
}
void ScriptedSystem::SetAnswer(Text const& statement, Answer answer) {
  std::lock_guard const lock(mMutex);
  mAnswers[statement] = std::move(answer);
}
std::vector<std::string> ScriptedSystem::TakeCalls() {
  std::lock_guard const lock(mMutex);
  return std::move(mCalls);
}
void ScriptedSystem::Note(Text const& call) { Note(ToUTF8(call)); }
void ScriptedSystem::Note(std::string const& call) {
  std::lock_guard const lock(mMutex);
  mCalls.push_back(call);
}
ScriptedSystem::Answer ScriptedSystem::Ask(Text const& statement) {
  Answer answer;
  {
    std::lock_guard const lock(mMutex);
    mCalls.push_back(ToUTF8(statement));
    auto const known = std::find_if(mAnswers.rbegin(), mAnswers.rend(), [&](auto const& each) {
      return statement.starts_with(each.first);  // the map has longer ones behind
    });
    if (known != mAnswers.rend()) answer = known->second;
  }
  if (answer.happens) answer.happens();
  return answer;
}
