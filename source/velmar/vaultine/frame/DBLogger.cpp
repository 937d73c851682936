#include "DBLogger.h"

#include "DBResource.h"
#include "support/DateTime.h"
#include "support/Digits.h"
#include "support/File.h"
#include "vaultine/frame/ResourceKeys.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kHeaderText = 98;  // "@" stands between its columns
constexpr std::int64_t kPracticallyEmpty = 5;

}  // namespace

DBLogger::DBLogger(UniversalPath const& path, bool append) : Logger(path, append) {
  SetOptions(GetOptions() | kFlushEachLine | kWithTime | kWithFileName | kWithSeparators | kWithCode);
  SetPrintHeader(kMessageTexts, kHeaderText);
  mHeader.ReplaceAll(u"@", u"\t");
}

void DBLogger::SetPrintHeader(std::uint32_t category, std::uint32_t id) {
  mHeader = DBResource::GetResourceString(category, id, 1);
}

void DBLogger::WritePart(unistring const& part) {
  Write(part);
  if (HasOption(kWithSeparators)) Write(mSeparator);
}

void DBLogger::LogString(unistring const& text, int code) {
  if (!mHasHeader) {
    mHasHeader = true;
    std::int64_t size = kPracticallyEmpty;
    File log(GetPath());
    if (!mHeader.empty() && log.Open(File::kPermissionProbe) == 0 && log.GetEOF(size) == 0 &&
        size < kPracticallyEmpty) {
      Write(mHeader);
      WriteLineEnding();
    }
  }
  if (HasOption(kWithTime)) WritePart(DateTime::NowAsUnistringLog());
  if (HasOption(kWithFileName)) WritePart(mFileName);
  if (HasOption(kWithCode)) WritePart(ToDigits(code));
  Write(text);
  WriteLineEnding();
}

void DBLogger::Log(unsigned category, std::size_t id, int code, std::vector<unistring> const& parameters) {
  LogString(DBResource::SetParamText(category, id, 1, parameters), code);
}

void DBLogger::Log(unsigned category, unsigned id, int code, std::int64_t number) {
  Log(category, id, code, ToDigits(number));
}

void DBLogger::Log(unsigned category, unsigned id, int code, std::int64_t first, std::int64_t second) {
  Log(category, std::size_t{id}, code, std::vector{ToDigits(first), ToDigits(second)});
}

void DBLogger::Log(unsigned category, unsigned id, int code, std::int64_t first, std::int64_t second,
                   std::int64_t third) {
  Log(category, std::size_t{id}, code, std::vector{ToDigits(first), ToDigits(second), ToDigits(third)});
}

void DBLogger::Log(unsigned category, unsigned id, int code, std::int64_t first, std::int64_t second,
                   unistring const& text) {
  Log(category, std::size_t{id}, code, std::vector{ToDigits(first), ToDigits(second), text});
}

RecoverInfo::RecoverInfo(UniversalPath const& log)
    : mOwnLogger(std::make_unique<DBLogger>(log, false)), mLogger(mOwnLogger.get()) {
  mLogger->SetPrintFileName(log.GetName());
}

void RecoverInfo::Log(std::size_t text, int code, std::vector<unistring> const& parameters) const {
  mLogger->Log(kLogTexts, text, code, parameters);
}

void RecoverInfo::LogFailure(Error const& error) const {
  constexpr unsigned kStepFailed = 34;
  if (error != 0) mLogger->Log(kLogTexts, kStepFailed, error.GetCode(), std::int64_t{error.GetCode()});
}

}  // namespace Velmar
