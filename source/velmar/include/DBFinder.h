#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "DBError.h"
#include "DBFieldSpec.h"
#include "DBIndexTree.h"
#include "HBPosition.h"
#include "support/Text.h"

namespace Velmar {

class DBAbstractRidList;
class DBField;
class DBFileUser;
class DBTable;
class DBTimeRegex;
class SwapIStream;
class SwapOStream;
class Task;

// Elements of a match pattern.
enum DBRegexType : std::uint32_t {
  kRegexLiteral = 0,  // the next literal of the pattern
  kRegexOneChar = 1,
  kRegexOneDigit = 2,
  kRegexAnyChars = 3,  // also none
  kRegexOptionalChar = 4,
  kRegexWordChar = 5,      // begins no word
  kRegexWordBoundary = 6,  // takes nothing
};

// What a pattern or key is compared with.
enum DBFindScope : std::uint32_t {
  kFindWord = 0,
  kFindValue = 1,       // a line of the text
  kFindRepetition = 2,  // the whole text
};

// A literal of a pattern. A quoted one matches its own signs only.
class VELMAR_EXPORT DBFindOperand {
public:
  DBFindOperand() = default;
  explicit DBFindOperand(std::u16string_view text, bool isQuoted = false)
      : mText(text), mIsQuoted(isQuoted) {}
  TextBuffer const& GetText() const noexcept { return mText; }
  TextBuffer& GetText() noexcept { return mText; }
  void SetText(TextBuffer const& text) { mText = text; }
  void Append(char16_t c) { mText.Append(c); }
  bool IsQuoted() const noexcept { return mIsQuoted; }
  void SetQuoted(bool isQuoted) noexcept { mIsQuoted = isQuoted; }
  void Write(SwapOStream& stream) const;
  bool Read(SwapIStream& stream);

private:
  TextBuffer mText;
  bool mIsQuoted = false;
};

// One criterion on one field. It turns a list of rows into those that satisfy it, by an index where the field
// has one or may get it, and by reading rows otherwise; both give the same.
class VELMAR_EXPORT DBFinder {
public:
  enum FindKind : std::uint32_t {
    kIndexMatch = 0,     // a value with the begin key
    kNotIndexMatch = 1,  // no such value
    kIndexRange = 2,     // a value between both keys
    kIndexScan = 3,      // a key with the bytes of the begin key in it
    kRowIdMatch = 4,
    kNotRowIdMatch = 5,
    kRowIdRange = 6,
    kFindDuplicates = 7,  // a value that another row has too; a text with all its lines
    kMatch = 8,           // a value that matches the pattern
    kDateTimeMatch = 9,
    kFindDupsMinusFirst = 10,
    kIndexFilter = 11,  // a key that another index has too
    kIndexNotFilter = 12,
  };
  enum Options : std::uint8_t {
    kIncludeBegin = 0x01,
    kIncludeEnd = 0x02,
    kRelaxedMatch = 0x04,
    kIncludeTooLong = 0x08,
    kUnstored = 0x20,
    kClientOnly = 0x40,
    kIsOptional = 0x80,  // it only narrows down for others: without an index it lets all rows pass
  };

  DBFinder(DBFieldSpec const& field, FindKind kind);
  // A range. It has its ends by kIncludeBegin and kIncludeEnd.
  DBFinder(DBFieldSpec const& field, HBAbstractKey const& begin, HBAbstractKey const& end);
  ~DBFinder();
  DBFinder(DBFinder const&) = delete;
  DBFinder& operator=(DBFinder const&) = delete;

  FindKind GetKind() const noexcept { return mKind; }
  void SetKind(FindKind kind) noexcept { mKind = kind; }
  DBFindScope GetScope() const noexcept { return mScope; }
  void SetScope(DBFindScope scope) noexcept { mScope = scope; }
  std::uint8_t GetOptions() const noexcept { return mOptions; }
  void SetOptions(std::uint8_t options) noexcept { mOptions = options; }
  void AddOptions(std::uint8_t options) noexcept { mOptions = static_cast<std::uint8_t>(mOptions | options); }
  bool HasOptions(std::uint8_t options) const noexcept { return (mOptions & options) == options; }
  bool HasAnyOfOptions(std::uint8_t options) const noexcept { return mOptions & options; }
  DBFieldSpec const& GetFieldSpec() const noexcept { return mField; }
  void SetFieldSpec(DBFieldSpec const& field) noexcept { mField = field; }
  HBKey<220> const& GetBeginKey() const noexcept { return mBegin; }
  void SetBeginKey(HBAbstractKey const& key) noexcept { mBegin = key; }
  HBKey<220> const& GetEndKey() const noexcept { return mEnd; }
  void SetEndKey(HBAbstractKey const& key) noexcept { mEnd = key; }
  // The ends of a range of texts themselves: keys of long ones are cut, and then these decide.
  void SetBeginText(std::u16string_view text);
  void SetEndText(std::u16string_view text, bool isPrefix);
  // The ends of a range as they were typed, for external databases, which know no keys.
  void SetTypedBegin(std::u16string_view text) { mTypedBegin = text; }
  void SetTypedEnd(std::u16string_view text) { mTypedEnd = text; }
  unistring const& GetTypedBegin() const noexcept { return mTypedBegin; }
  unistring const& GetTypedEnd() const noexcept { return mTypedEnd; }
  std::vector<DBRegexType>& GetRegexTypes() noexcept { return mTypes; }
  std::vector<DBRegexType> const& GetRegexTypes() const noexcept { return mTypes; }
  std::vector<DBFindOperand>& GetRegexLiterals() noexcept { return mLiterals; }
  std::vector<DBFindOperand> const& GetRegexLiterals() const noexcept { return mLiterals; }
  bool HasTimeRegex() const noexcept { return mTimeRegex != nullptr; }
  DBTimeRegex const& GetTimeRegex() const noexcept { return *mTimeRegex; }
  void SetTimeRegex(std::unique_ptr<DBTimeRegex> pattern);
  bool IsSimple() const noexcept { return mIsSimple; }  // the pattern is plain text
  void SetIsSimple(bool isSimple) noexcept { mIsSimple = isSimple; }
  // The engine's own work reaches what its user may not see.
  void SetIgnoresPrivileges(bool ignores) noexcept { mIgnoresPrivileges = ignores; }
  bool IgnoresPrivileges() const noexcept { return mIgnoresPrivileges; }
  bool IsOfHidden(DBField const& field) const;  // whether it must not tell what its user can't see
  HBPosition const& GetIndexFilterPos() const noexcept { return mIndexFilter; }
  void SetIndexFilterPos(HBPosition const& position) { mIndexFilter = position; }

  // Patterns.
  void AddToFront(DBRegexType type) { mTypes.insert(mTypes.begin(), type); }
  void AddStarToEnd();
  void AddStarToFront();
  void UpgradeFromWordScope();  // it is to find the same word within a value

  DBIndexTree::IndexKind IndexKindNeeded() const noexcept;
  std::uint32_t IndexTypeNeeded() const noexcept { return DBIndexTree::GetOption(IndexKindNeeded()); }

  // Of the base. 1: cancelled; the result then has what was found until here.
  DBError Find(DBFileUser& fileUser, DBAbstractRidList& result, DBAbstractRidList& base, Task& task) const;

  // The form in which finders travel; see DBFinder.cpp.
  void Write(SwapOStream& stream, HBSerialKey<5> const& table = KUnknown) const;
  bool Read(SwapIStream& stream);
  void ShowFinder(DBTable const* table) const;  // prints it at debug level 24

private:
  friend class DBFinderByIndex;
  friend class DBFinderByRows;

  FindKind mKind;
  DBFindScope mScope = kFindValue;
  std::uint8_t mOptions = 0;
  bool mIsSimple = false;
  bool mEndIsPrefix = false;
  bool mIgnoresPrivileges = false;
  DBFieldSpec mField;
  HBKey<220> mBegin{KBegin};
  HBKey<220> mEnd{KEnd};
  std::unique_ptr<unistring> mBeginText;
  std::unique_ptr<unistring> mEndText;
  unistring mTypedBegin;
  unistring mTypedEnd;
  HBPosition mIndexFilter;
  std::vector<DBRegexType> mTypes;
  std::vector<DBFindOperand> mLiterals;
  std::unique_ptr<DBTimeRegex> mTimeRegex;
};

}  // namespace Velmar
