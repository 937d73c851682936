#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "HBKey.h"
#include "support/Logger.h"

namespace Velmar {

class DBFileUser;

// The log of a verification or a recovery: a line for each finding, in the user's language. One thread at a
// time.
class VELMAR_EXPORT DBLogger : public Logger {
public:
  enum Options : std::uint32_t {
    kWithTime = 0x100,
    kWithFileName = 0x200,
    kWithSeparators = 0x400,
    kWithCode = 0x800
  };

  DBLogger(UniversalPath const& path, bool append);
  // A log of that name in the resources, beside the file when that can be written, else among the user's
  // documents.
  DBLogger(DBFileUser const& fileUser, int category, int id, bool append);

  unistring const& GetSeperator() const noexcept { return mSeparator; }
  void SetSeperator(unistring const& separator) { mSeparator = separator; }
  void SetPrintFileName(unistring const& name) { mFileName = name; }
  void SetPrintHeader(unistring const& header) { mHeader = header; }  // of a new log
  void SetPrintHeader(std::uint32_t category, std::uint32_t id);

  using Logger::Log;
  void LogWithErrorCode(unistring const& text, int code) { LogString(text, code); }
  // Texts of the resources with what their places stand for.
  void Log(unsigned category, std::size_t id, int code, std::vector<unistring> const& parameters);
  void Log(unsigned category, unsigned id, int code, unistring const& parameter) {
    Log(category, std::size_t{id}, code, std::vector{parameter});
  }
  void Log(unsigned category, unsigned id, int code, std::int64_t number);
  void Log(unsigned category, unsigned id, int code, std::int64_t first, std::int64_t second);
  void Log(unsigned category, unsigned id, int code, std::int64_t first, std::int64_t second,
           std::int64_t third);
  void Log(unsigned category, unsigned id, int code, std::int64_t first, std::int64_t second,
           unistring const& text);

protected:
  void LogString(unistring const& text, int code) override;

private:
  void WritePart(unistring const& part);

  unistring mSeparator = u"\t";
  unistring mFileName;
  unistring mHeader;
  bool mHasHeader = false;
};

// What a recovery is to do, and where it tells of it.
class VELMAR_EXPORT RecoverInfo {
public:
  enum Options : std::uint32_t {
    kSchema = 0x3,  // either bit
    kSecurity = 0x8,
    kIndexes = 0x10,
    kFonts = 0x40,
    kFunctions = 0x100,
    kFileReferences = 0x200,
    kValueLists = 0x400,
    kEverything = 0x1FFF,
    kDropIndexes = 0x20000,  // fields lose them, instead of having them built anew
  };

  explicit RecoverInfo(UniversalPath const& log);
  explicit RecoverInfo(DBLogger* logger) noexcept : mLogger(logger) {}  // which it needs
  RecoverInfo(RecoverInfo const& other)
      : mOptions(other.mOptions),
        mCounts(other.mCounts),
        mStranded(other.mStranded),
        mTarget(other.mTarget),
        mLogger(other.mLogger) {}  // which keeps the log
  RecoverInfo& operator=(RecoverInfo const&) = delete;

  DBLogger& GetLogger() const noexcept { return *mLogger; }
  // Lines of its log, by the numbers of their texts.
  void Log(std::size_t text, int code, std::vector<unistring> const& parameters) const;
  void Log(std::size_t text, int code, unistring const& parameter = {}) const {
    Log(text, code, std::vector{parameter});
  }
  void LogFailure(Error const& error) const;  // of a step; nothing when there is none
  void AddOptions(std::uint32_t options) noexcept { mOptions |= options; }
  void RemoveOptions(std::uint32_t options) noexcept { mOptions &= ~options; }
  void AssignOptions(std::uint32_t options, bool on) noexcept {
    on ? AddOptions(options) : RemoveOptions(options);
  }
  void ClearRecoverBits() noexcept { mOptions = 0; }
  bool HasOptions(std::uint32_t options) const noexcept { return (mOptions & options) == options; }
  bool HasAnyOption(std::uint32_t options) const noexcept { return mOptions & options; }

  // What it has done so far.
  struct Counts {
    std::uint64_t removedRecords = 0;
    std::uint64_t removedValues = 0;
    std::uint64_t restoredFields = 0;
    std::uint64_t repairedItems = 0;
  };
  Counts& GetCounts() noexcept { return mCounts; }
  Counts const& GetCounts() const noexcept { return mCounts; }

  // Contents of containers that no record has, and the table whose new records are to get them: its field for the container,
  // and one for the name of the table where it was. See DBLibraryRecoverer.
  struct Stranded {
    HBSerialKey<5> table;  // KUnknown: of the whole file
    HBSerialKey<5> entry;
  };
  std::vector<Stranded>& GetStranded() noexcept { return mStranded; }
  struct Target {
    HBSerialKey<5> table = KUnknown;
    HBSerialKey<5> container = KUnknown;
    HBSerialKey<5> text = KUnknown;
  };
  void SetTarget(Target const& target) { mTarget = target; }
  Target const& GetTarget() const noexcept { return mTarget; }

private:
  std::uint32_t mOptions = kEverything;
  Counts mCounts;
  std::vector<Stranded> mStranded;
  Target mTarget;
  std::unique_ptr<DBLogger> mOwnLogger;
  DBLogger* mLogger;
};

}  // namespace Velmar
