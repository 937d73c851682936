/*
 * Holds one search condition on a field, decides how it is answered, and turns it into its stored
 * form and back. Find chooses between reading records with DBFinderByRows and walking an index
 * with DBFinderByIndex; both are given this object and take the condition from it. A pattern is
 * kept as a list of element types in mTypes, with a text in mLiterals for each kRegexLiteral among
 * them. Write and Read have to agree on the order of items and on which kind has which ending.
 */
#include "DBFinder.h"

#include <algorithm>

#include "DBFieldCatalog.h"
#include "DBFile.h"
#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBRidList.h"
#include "DBTableProxy.h"
#include "support/Streams.h"
#include "vaultine/find/DBFinderByIndex.h"
#include "vaultine/find/DBFinderByRows.h"
#include "vaultine/find/DBTimeRegex.h"
#include "vaultine/find/HostWork.h"

namespace Velmar {

DBFinder::DBFinder(DBFieldSpec const& field, FindKind kind) : mKind(kind), mField(field) {}
DBFinder::DBFinder(DBFieldSpec const& field, HBAbstractKey const& begin, HBAbstractKey const& end)
    : mKind(kIndexRange), mField(field), mBegin(begin), mEnd(end) {}
DBFinder::~DBFinder() = default;

void DBFinder::SetTimeRegex(std::unique_ptr<DBTimeRegex> pattern) { mTimeRegex = std::move(pattern); }
void DBFinder::SetBeginText(std::u16string_view text) { mBeginText = std::make_unique<unistring>(text); }
void DBFinder::SetEndText(std::u16string_view text, bool isPrefix) {
  mEndText = std::make_unique<unistring>(text);
  mEndIsPrefix = isPrefix;
}

// --- Patterns ----------------------------------------------------------------------------------------------

void DBFinder::AddStarToEnd() {
  if (mTypes.empty() || mTypes.back() != kRegexAnyChars) mTypes.push_back(kRegexAnyChars);
}

// Behind single characters, so that a run always stands last among them.
void DBFinder::AddStarToFront() {
  // Two single characters and a literal become two single characters, a star and the literal.
  // Where there are none but single characters, the star goes to the end.
  auto const place = std::find_if(mTypes.begin(), mTypes.end(), [](DBRegexType type) {
    return type != kRegexOneChar && type != kRegexOptionalChar;
  });
  if (place == mTypes.end() || *place != kRegexAnyChars) mTypes.insert(place, kRegexAnyChars);
}

// Makes a pattern for one word fit a whole text, by letting anything stand around it behind word
// boundaries. A literal and a single character become star, boundary, literal, word character,
// boundary, star. The end is done first, so that an empty pattern has elements by the time
// mTypes[0] is read.
void DBFinder::UpgradeFromWordScope() {
  if (mTypes.empty() || mTypes.back() != kRegexAnyChars) {
    mTypes.push_back(kRegexWordBoundary);
    mTypes.push_back(kRegexAnyChars);
  }
  if (mTypes[0] != kRegexAnyChars) {
    AddToFront(kRegexWordBoundary);
    AddToFront(kRegexAnyChars);
  }
  // A single character right behind a star or a boundary stays as it is, and the others in its run
  // become word characters: boundary, one, one turns into boundary, one, word character. The first
  // element is a star by now, so the loop can begin at 1.
  for (std::size_t i = 1; i < mTypes.size(); ++i) {
    if (mTypes[i] == kRegexOneChar && mTypes[i - 1] != kRegexAnyChars && mTypes[i - 1] != kRegexWordBoundary)
      mTypes[i] = kRegexWordChar;
  }
}

// --- Finding -----------------------------------------------------------------------------------------------

namespace {

bool IsOfRows(DBFinder::FindKind kind) {
  return kind == DBFinder::kRowIdMatch || kind == DBFinder::kNotRowIdMatch || kind == DBFinder::kRowIdRange;
}

// Values are shared with other records only as far as the user may see these, and as he has changed them.
bool SeesOtherRowsThanIndex(DBTableProxy& table) {
  DBFileUser const& owner = table.GetFileUser();
  return table.HasHeldRows() ||
         (!owner.HasGlobalAccess() &&
          DBAccess(owner, table.GetTableKey()).GetRowAccessLevel(DBAccess::kView) != DBAccess::kAllRows);
}

}  // namespace

DBIndexTree::IndexKind DBFinder::IndexKindNeeded() const noexcept {
  bool const isRelaxed = HasOptions(kRelaxedMatch);
  if (mScope == kFindWord) return isRelaxed ? DBIndexTree::kByRelaxedWord : DBIndexTree::kByWord;
  return isRelaxed ? DBIndexTree::kByRelaxedValue : DBIndexTree::kByValue;
}

// Conditions on row ids are excepted, since they ask nothing about the field's value.
bool DBFinder::IsOfHidden(DBField const& field) const {
  return !IsOfRows(mKind) && !mIgnoresPrivileges && field.GetAccessLevel() == DBField::kNoAccess;
}

// Tries the cheap answers first: a closed file, a hidden field, an optional condition with few
// candidates. Then comes the index, and the records last. With kIsOptional the result may be the
// whole base, so it can't be taken for an exact answer.
DBError DBFinder::Find(DBFileUser& fileUser, DBAbstractRidList& result, DBAbstractRidList& base,
                       Task& task) const {
  DBTableProxy& table = fileUser.GetTableProxy(mField.GetTableKey());
  DBFileUser& owner = table.GetFileUser();
  if (!owner.IsOpen()) return DBFileError(owner.WhyClosed().GetCode(), owner.GetUniversalPath(), unistring());
  DBField field(table.GetFieldCatalog(), mField.GetFieldKey());
  // Patterns and row ids go to the records in any case, and index filters never do, as they
  // compare two indexes. Duplicates do so when this user sees other rows than the index knows,
  // because a value shared there may not be shared for him. For the remaining kinds HostWork
  // decides by the candidates.
  bool const readsRows = mKind == kMatch || IsOfRows(mKind) ||
                         ((mKind == kFindDuplicates || mKind == kFindDupsMinusFirst)
                              ? SeesOtherRowsThanIndex(table)
                              : mKind != kIndexFilter && mKind != kIndexNotFilter &&
                                    HostWork::ShouldReadRows(table, HBSerialKey<5>(field.GetKey()), base));
  if (IsOfHidden(field)) {
    // An index would tell what the records themselves hide.
    bool const takesOthers = mKind == kNotIndexMatch || mKind == kIndexNotFilter || HasOptions(kIsOptional);
    // A hidden value counts as one that doesn't match: the negated kinds keep all candidates, the
    // plain ones none. An optional condition narrows nothing here.
    takesOthers ? result.Copy(base) : result.Clear();
    return 0;
  }
  // So few are read before an index has told which of them may match. A guest may not have them yet.
  constexpr std::int64_t kFewRows = 20;
  if (HasOptions(kIsOptional) && !owner.IsRemote() && base.GetCount() <= kFewRows) {
    result.Copy(base);
    return 0;
  }
  HBPosition index;
  // The drop count is taken before the index is opened. If it has moved by the end, an index was
  // dropped meanwhile and the rows found may be incomplete, so they are discarded and the reading
  // is repeated. An error is returned at once. When the index can't be opened or the attempts are
  // used up, the code below takes over.
  for (int i = 0; i < DBIndexTree::kMostReadings && !readsRows; ++i) {
    std::uint64_t const drops = DBIndexTree::GetDropCount();
    if (!DBFinderByIndex::Open(index, field, IndexKindNeeded())) break;
    DBTempRidList found(fileUser);
    DBError const error = DBFinderByIndex(*this, fileUser, field, index).Find(found, base, task);
    if (error == 0 && drops != DBIndexTree::GetDropCount()) continue;
    result.Take(found);
    return error;
  }
  // No index has helped, and an optional condition isn't worth reading the records for.
  if (HasOptions(kIsOptional)) {
    result.Copy(base);
    return 0;
  }
  return DBFinderByRows(*this, fileUser, field).Find(result, base, task);
}

// --- Stored form -------------------------------------------------------------------------------------------

// A byte each for kind, scope and options, the keys of table and field, each behind its length, and 16 bits
// for the repetition; then, by the kind,
//     a pattern    16 bits for the count of its elements, a byte for each, then its literals
//     a time       see DBTimeRegex::Write
//     others       both keys, each behind its length
// A literal is a byte, 1 when it is quoted, and its text.

namespace {

// One byte more than the key can have, for the length in front of it. The key is assigned even
// after a failure, so the caller has to ask the stream whether it holds.
template <int N>
void ReadKey(SwapIStream& stream, HBKey<N>& key) {
  unsigned char bytes[N + 1] = {};
  if (!stream.GetKey(bytes, sizeof bytes) || !HBAbstractKey::IsValid(bytes)) stream.SetFailed();
  key = bytes;
}

}  // namespace

void DBFindOperand::Write(SwapOStream& stream) const {
  stream.Put(static_cast<std::uint8_t>(mIsQuoted));
  stream.Put(mText);
}

bool DBFindOperand::Read(SwapIStream& stream) {
  mIsQuoted = stream.Get<std::uint8_t>() != 0;
  stream.Get(mText);
  return !stream.HasFailed();
}

// A `table` other than KUnknown is written in place of the finder's own. A kDateTimeMatch needs
// its mTimeRegex by now, since it is used without a test.
void DBFinder::Write(SwapOStream& stream, HBSerialKey<5> const& table) const {
  stream.Put(static_cast<std::uint8_t>(mKind)).Put(static_cast<std::uint8_t>(mScope)).Put(mOptions);
  stream.PutKey((table == KUnknown ? mField.GetTableKey() : table).GetKeyString());
  stream.PutKey(mField.GetFieldKey().GetKeyString()).Put(mField.GetRepetition());
  if (mKind == kMatch) {
    stream.Put(static_cast<std::uint16_t>(mTypes.size()));
    for (DBRegexType const type : mTypes) stream.Put(static_cast<std::uint8_t>(type));
    for (DBFindOperand const& literal : mLiterals) literal.Write(stream);
  } else if (mKind == kDateTimeMatch) {
    mTimeRegex->Write(stream);
  } else {
    stream.PutKey(mBegin.GetKeyString()).PutKey(mEnd.GetKeyString());
  }
}

// Meant for a new finder: the elements are appended to mTypes, and any already there would be
// counted along with them.
bool DBFinder::Read(SwapIStream& stream) {
  auto const kind = stream.Get<std::uint8_t>();
  auto const scope = stream.Get<std::uint8_t>();
  auto const options = stream.Get<std::uint8_t>();
  HBKey<5> table = KUnknown;
  HBKey<5> field = KUnknown;
  ReadKey(stream, table);
  ReadKey(stream, field);
  auto const repetition = stream.Get<std::int16_t>();
  // So far all is in local variables, so a failure up to here leaves the finder as it was.
  if (stream.HasFailed()) return false;
  mKind = static_cast<FindKind>(kind);
  mScope = static_cast<DBFindScope>(scope);
  mOptions = options;
  mField = DBFieldSpec(table, field, repetition);
  if (mKind == kMatch) {
    auto const count = stream.Get<std::uint16_t>();
    for (std::uint16_t i = 0; i < count && !stream.HasFailed(); ++i)
      mTypes.push_back(static_cast<DBRegexType>(stream.Get<std::uint8_t>()));
    // The count of literals isn't stored but follows from the elements: star, literal, one
    // character, literal means that two texts come next.
    auto const literals = std::count(mTypes.begin(), mTypes.end(), kRegexLiteral);
    for (std::ptrdiff_t i = 0; i < literals && !stream.HasFailed(); ++i)
      mLiterals.emplace_back().Read(stream);
  } else if (mKind == kDateTimeMatch) {
    mTimeRegex = std::make_unique<DBTimeRegex>();
    mTimeRegex->Read(stream);
  } else {
    ReadKey(stream, mBegin);
    ReadKey(stream, mEnd);
  }
  return true;
}

}  // namespace Velmar
