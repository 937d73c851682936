#include "vaultine/sessions/DamagedFileLogThread.h"

#include "DBKeys.h"
#include "DBResource.h"
#include "DBTableAlias.h"
#include "support/MemoryReserve.h"
#include "vaultine/frame/ResourceKeys.h"
#include "vaultine/storage/EngineEvents.h"

namespace Velmar {

namespace {
constexpr unsigned kItemNames = 149;

// How an event of the storage engine reads in the log.
struct LogLine {
  std::int32_t event;
  unsigned text;
  int code;
  int numbers;
};
constexpr LogLine kLines[] = {
    {60, 14, 8430, 2}, {61, 15, 8431, 2}, {62, 16, 8432, 1}, {63, 17, 8433, 2}, {64, 18, 8434, 2},
    {65, 19, 8435, 1}, {66, 20, 8436, 2}, {67, 21, 8437, 2}, {68, 22, 8438, 2}, {69, 23, 8439, 1},
    {70, 24, 8440, 1}, {71, 25, 8441, 2}, {72, 26, 8442, 2}, {73, 27, 8443, 1}, {74, 28, 8444, 2},
    {75, 29, 8445, 0}, {80, 38, 8450, 3}, {81, 39, 8451, 1}, {82, 40, 8452, 1}, {83, 15, 8453, 2},
    {84, 41, 0, 1},    {85, 42, 8455, 1}, {86, 43, 0, 1},    {90, 30, 0, 1},    {91, 31, 0, 1},
    {93, 33, 1, 2},    {95, 35, 0, 1},    {96, 36, 0, 1},
};

unistring ItemName(unsigned kind) { return DBResource::GetResourceString(kItemNames, kind, 1); }
unistring LogText(unsigned number) { return DBResource::GetResourceString(kLogTexts, number, 1); }

unistring Numbered(unistring text, HBAbstractKey const& key) {
  text += u" (";
  text += unistring::FromASCII(std::to_string(key.GetSerialKeyValue()).c_str());
  text += u")";
  return text;
}

}  // namespace

DamagedFileLogThread::DamagedFileLogThread(HBFile const& file, DBLogger* logger)
    : mFile(file), mLogger(logger) {
  EngineEventSender::SetLogQ(mFile, GetMyMsgQ());
  Start();
}

DamagedFileLogThread::~DamagedFileLogThread() {
  GetMyMsgQ()->PostNewMsg(kEnd);
  Wait();
  EngineEventSender::SetLogQ(mFile, nullptr);
}

// Thousands of findings are not brought to the disk one by one.
void DamagedFileLogThread::Main() {
  std::shared_ptr<MsgQ> const queue = GetMyMsgQ();
  std::uint32_t const options = mLogger ? mLogger->GetOptions() : 0;
  std::uint32_t written = 0;
  for (bool ends = false;;) {
    std::unique_ptr<Msg> const message(ends ? queue->TryGetMsg() : queue->GetMsg());
    if (!message) break;
    MemoryReserve::Patience const patience;  // anew each time, so that the reserve is filled again
    if (message->GetCode() == kEnd) {
      ends = true;
      continue;
    }
    if (options & Logger::kFlushEachLine) {
      bool const isBehind = queue->Count() >= 10;
      mLogger->SetOptions(isBehind ? options & ~Logger::kFlushEachLine : options);
      if (isBehind && written % 50 == 0) mLogger->Flush();
      ++written;
    }
    Write(*message);
  }
  if (options != 0) mLogger->SetOptions(options);
  if (mLogger) mLogger->Flush();
}

template <class... Values>
void DamagedFileLogThread::Log(unsigned text, int code, Values const&... values) {
  if (!mLogger) {
    constexpr unsigned kLogName = 0;
    UniversalPath log(mFile.GetPath());
    log.SetName(LogText(kLogName));
    mOwnLogger = std::make_unique<DBLogger>(log, false);
    mOwnLogger->SetPrintFileName(mFile.GetPath().GetName());
    mOwnLogger->SetOptions(mOwnLogger->GetOptions() & ~Logger::kFlushEachLine);
    mLogger = mOwnLogger.get();
  }
  mLogger->Log(kLogTexts, text, code, values...);
}

void DamagedFileLogThread::Write(Msg const& message) {
  auto const* const event = dynamic_cast<EngineEventMsg const*>(&message);
  if (!event) return;
  std::int64_t const one = event->GetParamOne();
  std::int64_t const two = event->GetParamTwo();
  std::int64_t const three = event->GetParamThree();
  int const code = event->GetCode();
  if (code == 92) Log(32, static_cast<int>(one), two, three);
  if (code == 94) Log(34, static_cast<int>(one), one);
  if (code == 97) Log(37, 0, one << 32 | two);
  for (LogLine const& line : kLines) {
    if (line.event != code) continue;
    if (line.numbers == 0) Log(line.text, line.code, unistring());
    if (line.numbers == 1) Log(line.text, line.code, one);
    if (line.numbers == 2) Log(line.text, line.code, one, two);
    if (line.numbers == 3) Log(line.text, line.code, one, two, three);
  }
  if (auto const* const withKey = dynamic_cast<EngineEventKeyMsg const*>(event)) {
    unistring const place = DescribeStorageKey(withKey->GetParamKey());
    if (!place.empty()) Log(44, 0, place);
  }
}

unistring DescribeStorageKey(HBAbstractKey const& key) {
  if (key.IsEmpty()) return {};
  HBKey<255> parts[4];
  for (HBKey<255>& part : parts) part.Clear();
  int const count = key.SubKeyCount();
  for (int i = 0; i < 4 && i < count; ++i) key.Extract(parts[i], i + 1);
  HBKey<255> const& first = parts[0];
  if (first == KStatus || first == KBegin) return LogText(46);
  if (first == KGlobal) return LogText(51);
  if (first == KAccess) return LogText(45);

  if (first == KCatalog) {
    unistring const name = ItemName(parts[1] == KAliases ? 7 : parts[1] == KRelations ? 8 : 6);
    return count > 3 && parts[2] == KItems && parts[3].IsValidSerialKey() ? Numbered(name, parts[3]) : name;
  }
  static constexpr struct {
    HBAbstractKey const& key;
    unsigned name;
  } kLists[] = {{KLayoutDefs, 1},       {KScriptDefs, 2},      {KValueLists, 3},      {KFontList, 4},
                {KLibrary, 9},          {KFileReferences, 10}, {KCustomMenuSets, 11}, {KCustomMenus, 12},
                {KGlobalFunctions, 17}, {KThemeDefs, 18},      {KBaseDirectories, 19}};
  for (auto const& list : kLists) {
    if (!(first == list.key)) continue;
    unistring const name = ItemName(list.name);
    return count > 2 && parts[1] == KItems && parts[2].IsValidSerialKey() ? Numbered(name, parts[2]) : name;
  }

  if (!first.IsValidSerialKey() || !DBTableAlias::IsBaseTable(first)) return {};
  unistring const table = Numbered(ItemName(6), first);
  static constexpr struct {
    HBAbstractKey const& key;
    unsigned text;
  } kParts[] = {{KCatalog, 47}, {KLibrary, 48}, {KIndex, 49}, {KItems, 50}, {KGlobal, 51}, {KMasterList, 52}};
  for (auto const& part : kParts) {
    if (count > 1 && parts[1] == part.key) return unistring(table + u" " + LogText(part.text));
  }
  return table;
}

}  // namespace Velmar
