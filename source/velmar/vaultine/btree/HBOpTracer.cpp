#include "vaultine/btree/HBOpTracer.h"

#include "HBFile.h"
#include "HBPosition.h"
#include "support/DateTime.h"
#include "support/Debug.h"
#include "support/Directory.h"
#include "support/Machine.h"
#include "support/Streams.h"
#include "support/Thread.h"

namespace Velmar {

HBOpTracer& HBOpTracer::Instance() {
  static auto& tracer = *new HBOpTracer;
  return tracer;
}

bool HBOpTracer::ParseConfigFile() {
  for (auto& paths : mPaths) paths.clear();
  unifileistream file(Directory::GetDirectory(1).MakeUniversalPath(u"HBOpTrace.txt").StdioPath(),
                      Unicode::kUTF8);
  int section = -1;
  unistring line;
  while (file.IsGood() && file.GetLine(line)) {
    line.resize(std::min(line.find_first_of(u"\r#"), line.size()));
    line.erase(0, std::min(line.find_first_not_of(u" \t"), line.size()));
    line.resize(line.find_last_not_of(u" \t") + 1);  // what stands before a comment
    line.Lowercase();
    if (line.empty()) continue;
    if (line == u"[copy]") {
      section = kCopy;
    } else if (line == u"[delete]") {
      section = kDelete;
    } else if (line == u"[put]") {
      section = kPut;
    } else if (HBKey<255> path; section >= 0 && path.TextToKey(line, 256)) {
      mPaths[section].push_back(path);
    }
  }
  return !mPaths[kDelete].empty() || !mPaths[kPut].empty();
}

bool HBOpTracer::Trace(Operation operation, HBPosition const& position, HBAbstractKey const& key) {
  HBKey<255> fullKey;
  position.GetAnchorPath(fullKey);
  if (fullKey.Length() + key.Length() > 255) return false;
  fullKey.Append(key);
  for (HBKey<255> const& path : mPaths[operation]) {
    if (fullKey.Contains(path)) return LogMatch(operation, position, path, fullKey);
  }
  return false;
}

bool HBOpTracer::LogMatch(Operation operation, HBPosition const& position, HBAbstractKey const& matched,
                          HBAbstractKey const& fullKey) {
  constexpr char const* kNames[] = {"COPY", "DELETE", "PUT"};
  constexpr char kLine[] = "  -----------------------------------------------------\n";
  std::lock_guard lock(mMutex);
  if (!mLog) {
    std::string const name = "LOG_HBOPTRACE_" + std::to_string(Machine::GetProcessID()) + ".TXT";
    auto log =
        std::make_unique<File>(Directory::GetDirectory(1).MakeUniversalPath(unistring::FromASCII(name)));
    if (!log->Exists() && log->Create() != 0) return false;
    if (log->Open(File::kPermissionReadWrite) != 0 || log->GetEOF(mLogSize) != 0) return false;
    mLog = std::move(log);
  }
  std::string text = mLogSize == 0 ? "\xEF\xBB\xBF" : "";
  text += "***** MATCH " + std::to_string(++mMatches) + " ******\n";
  text += "  File: " + position.GetFilePtr()->GetPath().GetUserEntryFormat().ToUTF8() + "\n";
  text += "  Thread: " + Thread::CurrentThread()->GetName().ToUTF8() + "\n";
  text += "  Time: " + DateTime::NowAsUnistringLog().ToUTF8() + "\n";
  text += "  Path: " + fullKey.KeyToText().ToUTF8() + "\n";
  text += "  Matched: " + matched.KeyToText().ToUTF8() + "\n";
  text += std::string("  Operation: ") + kNames[operation] + "\n" + kLine;
  for (std::string const& frame : StackCrawl::GetStrackCrawlStrings(1)) text += frame + "\n";
  text += kLine;
  text += "\n";
  std::uint32_t written = 0;
  Error const error = mLog->Write(text.data(), static_cast<std::uint32_t>(text.size()), mLogSize, written);
  mLogSize += written;
  return error == 0;
}

}  // namespace Velmar
