#include "vaultine/records/DBSortKeys.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBKeys.h"
#include "DBPrivileges.h"
#include "DBRelation.h"
#include "DBSession.h"
#include "DBSessionInfo.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBValueListIter.h"
#include "support/Collation.h"
#include "support/TextIterator.h"
#include "support/Unicode.h"
#include "vaultine/calc/DBExternalHost.h"
#include "vaultine/records/DBRowReader.h"
#include "vaultine/schema/DBSchemaContext.h"
#include "vaultine/valuelists/ListRights.h"
#include "vaultine/values/DBRowValues.h"

namespace Velmar {

namespace {

constexpr std::size_t kMarkedLevels = 8;

// Whether a relationship gives everybody this order. By one that a user has chosen himself, the places of his records would tell him which
// values a list has that he may not see.
bool IsOfRelationship(DBFileUser const& fileUser, DBSortSpec const& order) {
  DBMemberTypedIterator<DBRelation> relations(fileUser.GetRelationCatalog(), DBCatalog::kByKey);
  relations.SetIgnorePrivileges(true);
  while (DBRelation const* const relation = relations.GetNext()) {
    for (bool const isLeft : {true, false}) {
      if (relation->GetOption(DBRelation::kSortRelated, isLeft) && relation->GetSortSpec(isLeft) == order)
        return true;
    }
  }
  return false;
}

}  // namespace

std::uint64_t CountChangesOfAll(DBFileUser const& fileUser, unsigned changes) {
  std::uint64_t count = 0;
  auto const add = [&](DBFileUser const& one) {
    if (changes & kVariables) count += one.GetGlobalVars().CountChanges();
    for (DBTableProxy const* const table : one.GetTableProxyList())
      count += table->CountGlobalChanges() + (changes & kRecords ? table->GetDataVersion() : 0);
  };
  add(fileUser);  // which its session doesn't list when it is the engine's own
  if (!fileUser.HasSession()) return count;
  for (std::shared_ptr<DBFileUser> const& other : fileUser.GetSession().GetFileUserListCopy()) {
    if (other.get() != &fileUser) add(*other);
  }
  return count;
}

DBSortKeys::DBSortKeys(DBRowSet& rows, DBSortSpec const& spec) : mRows(rows) {
  DBFileUser& fileUser = rows.GetFileUser();
  for (DBSortSpec::Entry const& entry : spec.GetEntries()) {
    DBFieldSpec const& field = entry.GetFieldSpec();
    DBFieldCatalog& fields = fileUser.GetTableProxy(field.GetTableKey()).GetFieldCatalog();
    Level level{field,
                {},
                std::make_shared<DBField>(fields, field.GetFieldKey()),
                kDataNone,
                entry.GetLocaleOverride(),
                entry.GetSortOrder() == DBSortSpec::Entry::kDescending,
                nullptr};
    field.GetFieldRepetitionKey(level.value);
    // Pictures have no order, and summaries none of their records.
    bool const hasOrder = level.field->GetFieldType() != DBField::kUntyped &&
                          level.field->GetFieldType() != DBField::kSummary &&
                          level.field->GetDataType() != kDataContainer;
    level.type = hasOrder ? level.field->GetDataType() : kDataNone;
    if (level.language == Locale::kNone) level.language = level.field->GetIndexLanguage();
    HBSerialKey<5> const& list = entry.GetValueListKey();
    if (!list.IsEmpty() && !(list == KUnknown)) level.places = ReadList(list, level, spec);
    mLevels.push_back(std::move(level));
  }
  LookForChanges();
  mReadsFile = MayReadFile();
}

DBSortKeys::DBSortKeys(DBSortKeys const& other)
    : mRows(other.mRows),
      mLevels(other.mLevels),
      mReadsFile(other.mReadsFile),
      mHasChanges(other.mHasChanges) {}

bool DBSortKeys::AreOwn(DBFileUser const& fileUser, HBSerialKey<5> const& by, HBSerialKey<5> const& table) {
  if (by == table) return true;
  return !(IsAliasTableKey(by) && IsAliasTableKey(table)) &&
         &fileUser.GetTableProxy(by) == &fileUser.GetTableProxy(table);
}

void DBSortKeys::LookForChanges() {
  DBFileUser const& fileUser = mRows.GetFileUser();
  mHasChanges = fileUser.HasFile() && fileUser.GetSession().GetTransactionList().GetCount() > 0;
}

bool DBSortKeys::MayReadFile() const {
  DBTableProxy& proxy = mRows.GetTableProxy();
  DBFileUser& fileUser = proxy.GetFileUser();
  if (proxy.IsForeignTable()) return false;  // they come to the cursor when it asks
  for (Level const& level : mLevels) {
    bool const isStored = level.type != kDataNone &&
                          !level.field->HasAnyOfOptions(DBField::kGlobal | DBField::kUnstored) &&
                          !DBRowReader::IsAwaited(*level.field);
    bool const isOwn = AreOwn(mRows.GetFileUser(), level.spec.GetTableKey(), mRows.GetTableKey());
    if (!isStored || !isOwn || level.field->GetAccessLevel() < DBField::kReadOnly) return false;
  }
  return DBAccess(fileUser, proxy.GetTableKey()).GetRowAccessLevel(DBAccess::kView) == DBAccess::kAllRows;
}

// The place of a table's records is only there once it has some, and may go with the last ones.
void DBSortKeys::OpenRecords() {
  if (mRecords.IsValid(true)) return;
  DBTableProxy& proxy = mRows.GetTableProxy();
  DBFileUser& fileUser = proxy.GetFileUser();
  HBKey<15> path;
  path.Concat(proxy.GetTableKey(), KItems);
  mRecords.GetAnchor(IsTempTableKey(proxy.GetTableKey()) ? fileUser.GetTempFile()
                                                         : static_cast<HBFile*>(fileUser.GetMainFile()),
                     path);
}

void DBSortKeys::Expect(std::span<std::uint64_t const> rows) {
  constexpr unsigned char kLongestColumn = 4;
  if (!mReadsFile) return;
  if (!std::exchange(mHasReader, true)) {
    OpenRecords();
    std::vector<HBKey<10>> columns;
    for (Level const& level : mLevels) {
      if (level.value[1] <= kLongestColumn) columns.push_back(level.value);
    }
    if (columns.size() == mLevels.size()) mExpected = HBRowReader(mRecords, std::move(columns));
  }
  mExpected.Read(rows);
  mNextExpected = 0;
}

DBError DBSortKeys::Read(Level const& level, HBSerialKey<9> const& row, DBData& value) {
  DBTableProxy& proxy = mRows.GetTableProxy();
  DBFileUser& fileUser = proxy.GetFileUser();
  if (!mReadsFile) {
    // The set owns what makes its keys, and would never go when that held it.
    if (!mCursor)
      mCursor = std::make_unique<DBRecordCursor>(
          std::shared_ptr<DBRecordSet>(std::shared_ptr<void>(), &static_cast<DBRecordSet&>(mRows)));
    mCursor->Set(row);
    return mCursor->GetData(value, level.spec, *level.field, 0);
  }
  if (mHasChanges) {
    if (DBHeldRow const* const changed = proxy.FindWorkingValues(row)) {
      DBRowValues::Value const found = changed->Find(level.value);
      // Calculations that wait, and values of several nodes, are the cursor's business.
      if (changed->hasStale || (found && found.GetKind() != DBRowValues::kBytes)) {
        DBRecordCursor cursor(std::static_pointer_cast<DBRecordSet>(mRows.shared_from_this()), row);
        return cursor.GetData(value, level.spec, *level.field, 0);
      }
      if (found) return value.LoadBytes(fileUser, found.GetBytes(), level.type);
    }
  }
  if (mNextExpected < mExpected.GetRows().size() && mExpected.GetRows()[mNextExpected] == row.GetValue()) {
    HBRowReader::Value const found =
        mExpected.Get(mNextExpected, static_cast<std::size_t>(&level - mLevels.data()));
    if (found.state == HBRowReader::kMissing) return kErrorMissing;
    if (found.state == HBRowReader::kValue) return value.LoadBytes(fileUser, found.bytes, level.type);
  }
  OpenRecords();
  HBKey<20> path;
  path.Concat(row, level.value);
  return value.Load(fileUser, mRecords, path, level.type, 0, proxy.GetTableKey());
}

// --- By value lists ----------------------------------------------------------------------------------------

// Values that the list has come first, as they stand in it: their keys are 1, 2, 3 and so on. FD and their
// own key make the others follow.
std::shared_ptr<DBSortKeys::ListPlaces const> DBSortKeys::ReadList(HBSerialKey<5> const& valueList,
                                                                   Level const& level,
                                                                   DBSortSpec const& order) {
  auto places = std::make_shared<ListPlaces>();
  Locale const locale(Locale::FixedInternationals(level.language));
  DBValueList const list(mRows.GetFileUser(), valueList);
  std::optional<DBSessionInfo::AccessOverride> seesAll;
  bool const isWhole = SeesAllValues(list);
  if (!isWhole && !HasTemporaryFields(list) && IsOfRelationship(mRows.GetFileUser(), order))
    seesAll.emplace();
  DBValueListIterPtr values;
  values.SetupForUse(list, *mRows.MakeCursor(), level.type, locale);
  DBTempDataPtr value;
  HBKey<255> key;
  for (std::uint32_t place = 1; values->GetNextPrimary(*value); ++place) {
    TextIterator text(value->GetAsText().View(), locale);
    if (!text.GetNextValue()) continue;
    DBMetaTree::MakeSortIndexKey(key, text, level.type, &locale.international(), DBMetaTree::kIndexValue,
                                 false, 0);
    places->try_emplace(std::string(reinterpret_cast<char const*>(key.GetKeyString()), key.Length() + 1u),
                        place);
  }
  // A guest may have the file that has the list, and see more of it than his host does. What is hidden from him is so there, too.
  bool const isPartial = !isWhole && !seesAll && list.GetType() == DBValueList::kExternalList;
  if (isPartial || (values->GetStatus() != 0 && !(values->GetStatus() == kErrorNoReadAccess)))
    DBExternalHost::NoteMissing();
  if (mStatus == 0) mStatus = GetLoss(mRows.GetTableProxy(), values->GetStatus());
  return places;
}

// False: the list doesn't have the line at which the text stands.
bool DBSortKeys::MakePlaceKey(HBAbstractKey& key, Level const& level, TextIterator const& text,
                              bool& isWhole) {
  bool const isLine = DBMetaTree::MakeSortIndexKey(key, text, level.type, &text.GetLocale().international(),
                                                   DBMetaTree::kIndexValue, false, 0);
  auto const found =
      level.places->find(std::string(reinterpret_cast<char const*>(key.GetKeyString()), key.Length() + 1u));
  if (found == level.places->end()) return false;
  key = HBSerialKey<9>(found->second);
  if (level.isDescending) key.Invert();
  isWhole = isLine;
  return true;
}

// --- Keys --------------------------------------------------------------------------------------------------

namespace {

bool IsSpace(char16_t c) noexcept { return Unicode::GetWordBreakClass(c) == Unicode::kWordSpace; }

std::u16string_view TrimFront(std::u16string_view text) noexcept {
  return text.substr(
      static_cast<std::size_t>(std::find_if_not(text.begin(), text.end(), IsSpace) - text.begin()));
}
std::u16string_view Trim(std::u16string_view text) noexcept {
  while (!text.empty() && IsSpace(text.back())) text.remove_suffix(1);
  return TrimFront(text);
}

// Finds the first word of the first line, from which on a text is sorted. What stands before it, or the whole of a text without one, comes
// second: "<18" and ">18" stand beside each other, but are two values.
bool FindSortedWord(TextIterator& text, std::u16string_view& rest) noexcept {
  bool const hasWord = text.GetNextValue() && text.GetNextWord();
  rest = hasWord ? TrimFront(text.GetText().substr(0, text.GetWordBegin())) : Trim(text.GetText());
  return hasWord;
}

// A key with a rest sorts behind the same one without, and before those that go on themselves. False when it was cut.
bool AddRest(HBAbstractKey& key, std::u16string_view rest, Locale::Type language, bool isDescending) {
  constexpr std::size_t kMostBytes = 254;
  if (CompareCollation(language, rest, {}) == 0) return true;
  HBKey<255> more;
  bool const isWhole =
      DBMetaTree::MakeSortIndexKey(more, TextIterator(rest, Locale::FixedInternationals(language)), kDataText,
                                   language, DBMetaTree::kSortText, isDescending, 0);
  unsigned char bytes[2 * kMostBytes + 2] = {};
  // Two zeros go between them. A descending key ends with FF, for which the rest, that begins with less, stands in.
  std::size_t const at = isDescending ? key[1] - 1u : key[1] + 2u;
  std::copy_n(key.GetKeyString() + 2, key[1], bytes);
  std::copy_n(more.GetKeyString() + 2, more[1], bytes + at);
  std::size_t const length = at + more[1];
  key.Set(bytes, static_cast<std::int32_t>(std::min(length, kMostBytes)));
  return isWhole && length <= kMostBytes;
}

void PutBehindList(HBAbstractKey& key, bool isDescending) {
  constexpr unsigned char kNotInList = 0xFD;
  unsigned char bytes[256] = {isDescending ? static_cast<unsigned char>(~kNotInList) : kNotInList};
  std::copy_n(key.GetKeyString() + 2, key[1], bytes + 1);
  key.Set(bytes, key[1] + 1);
}

}  // namespace

// False when the key doesn't tell all of the value. What can't be read comes last, and is no empty value.
bool DBSortKeys::MakeSortValueKey(HBAbstractKey& key, Level const& level, DBData const* value) {
  if (!value) {
    key = DBMetaTree::KInvalidEntry;
    if (level.isDescending) key.Invert();
    return true;
  }
  if (level.type == kDataNumber && value->IsTyped(level.type) && !level.places) {
    key = DBFixPtKey(value->GetAsNumber(), level.isDescending);
    return true;
  }
  Locale const locale =
      level.type == kDataText ? Locale(Locale::FixedInternationals(level.language)) : value->GetLocale();
  TextIterator text(value->IsEmpty() ? std::u16string_view() : value->GetAsText().View(), locale);
  std::u16string_view rest;
  bool const hasWord = FindSortedWord(text, rest);
  bool isWhole = true;
  if (level.places && (hasWord || !rest.empty()) && MakePlaceKey(key, level, text, isWhole)) {
    rest = Trim(text.GetText().substr(text.GetValueEnd()));
  } else {
    if (hasWord) {
      isWhole = DBMetaTree::MakeSortIndexKey(key, text, level.type, &locale.international(),
                                             DBMetaTree::kSortText, level.isDescending, 0);
    } else {
      key = DBMetaTree::KNullEntry;
      if (level.isDescending) key.Invert();
    }
    if (level.places) PutBehindList(key, level.isDescending);
  }
  if (level.type != kDataText || rest.empty() || !isWhole) return isWhole;
  return AddRest(key, rest, level.language, level.isDescending);
}

bool DBSortKeys::MakeKey(HBAbstractKey& key, Level const& level, HBSerialKey<9> const& row) {
  DBError const error = level.type == kDataNone ? DBError(kErrorNoField) : Read(level, row, *mValue);
  if (error == kErrorMissing) mValue->Clear(level.type);
  return MakeSortValueKey(key, level, error == 0 || error == kErrorMissing ? mValue.get() : nullptr);
}

void DBSortKeys::Append(std::string& keys, HBSerialKey<9> const& row) {
  while (mNextExpected < mExpected.GetRows().size() && mExpected.GetRows()[mNextExpected] < row.GetValue())
    ++mNextExpected;
  std::size_t const marks = keys.size();
  keys.push_back(0);
  HBKey<255> key;
  for (std::size_t i = 0; i < mLevels.size(); ++i) {
    bool const isWhole = MakeKey(key, mLevels[i], row) || mLevels[i].type != kDataText;
    if (!isWhole && i < kMarkedLevels) keys[marks] = static_cast<char>(keys[marks] | 1 << i);
    unsigned char const* const raw = key.GetKeyString();
    keys.append(reinterpret_cast<char const*>(raw + 1), raw[1] + 1u);
  }
}

template <class CompareRest>
int DBSortKeys::Compare(char const* a, char const* b, CompareRest const& compareRest) const {
  unsigned const cutA = static_cast<unsigned char>(*a++);
  unsigned const cutB = static_cast<unsigned char>(*b++);
  int const count = static_cast<int>(mLevels.size());
  for (int i = 0; i < count; ++i) {
    unsigned const lengthA = static_cast<unsigned char>(*a++);
    unsigned const lengthB = static_cast<unsigned char>(*b++);
    int order = std::memcmp(a, b, std::min(lengthA, lengthB));
    if (order == 0) order = static_cast<int>(lengthA) - static_cast<int>(lengthB);
    if (order == 0 && i < static_cast<int>(kMarkedLevels) && ((cutA | cutB) >> i & 1)) {
      Level const& level = mLevels[static_cast<std::size_t>(i)];
      bool const isCutA = cutA >> i & 1;
      if (isCutA != static_cast<bool>(cutB >> i & 1)) {
        order = isCutA == level.isDescending ? -1 : 1;  // what goes on comes behind what ends here
      } else if (!compareRest(level, order)) {
        return 0;
      }
    }
    if (order != 0) return order < 0 ? i - count : count - i;
    a += lengthA;
    b += lengthB;
  }
  return 0;
}

int DBSortKeys::Compare(char const* a, std::uint64_t rowA, char const* b, std::uint64_t rowB) {
  return Compare(a, b, [&](Level const& level, int& order) {
    order = CompareTexts(level, rowA, rowB);
    return true;
  });
}

int DBSortKeys::CompareKeys(char const* a, char const* b) const {
  return Compare(a, b, [](Level const&, int&) { return false; });
}

bool DBSortKeys::AreInOneGroup(std::size_t at, DBData const* a, DBData const* b) const {
  Level const& level = mLevels[at];
  if (level.type == kDataNone) return true;
  HBKey<255> keyA;
  HBKey<255> keyB;
  bool const isWhole = MakeSortValueKey(keyA, level, a);
  if (MakeSortValueKey(keyB, level, b) != isWhole || !(keyA == keyB)) return false;
  return isWhole || level.type != kDataText ||
         CompareTexts(level, a->GetAsText().View(), b->GetAsText().View()) == 0;
}

// Beyond their keys.
int DBSortKeys::CompareTexts(Level const& level, std::u16string_view a, std::u16string_view b) {
  International const& rules = Locale::FixedInternationals(level.language);
  TextIterator textA(a, rules);
  TextIterator textB(b, rules);
  std::u16string_view restA;
  std::u16string_view restB;
  auto const getSorted = [](TextIterator& text, std::u16string_view& rest) {
    return FindSortedWord(text, rest) ? text.GetText().substr(text.GetWordBegin()) : std::u16string_view();
  };
  int const order = CompareCollation(level.language, getSorted(textA, restA), getSorted(textB, restB));
  return order != 0 ? order : CompareCollation(level.language, restA, restB);
}

int DBSortKeys::CompareTexts(Level const& level, std::uint64_t rowA, std::uint64_t rowB) {
  auto const read = [&](std::uint64_t row) {
    return Read(level, HBSerialKey<9>(row), *mValue) == 0 ? unistring(mValue->GetAsText().View())
                                                          : unistring();
  };
  unistring const a = read(rowA);
  int const order = CompareTexts(level, a, read(rowB));
  return level.isDescending ? -order : order;
}

// --- Whether anything can be sorted so ----------------------------------------------------------------------

DBError DBSortSpec::Validate(DBTableAliasCatalog const& occurrences) {
  DBFileUser& fileUser = occurrences.GetFileUser();
  auto const fieldOf = [&](DBFieldSpec const& spec) {
    DBSchema* const schema = occurrences.GetSchemaPtr();
    return DBField(schema ? schema->GetFieldCatalog(spec.GetTableKey())
                          : fileUser.GetTableProxy(spec.GetTableKey()).GetFieldCatalog(),
                   spec.GetFieldKey());
  };
  bool hasHidden = false;
  bool hasVisible = false;
  for (auto entry = mEntries.begin(); entry != mEntries.end();) {
    DBField const field = fieldOf(entry->GetFieldSpec());
    if (field.GetDataType() == kDataNone || field.GetDataType() == kDataContainer ||
        field.GetFieldType() == DBField::kSummary) {
      if (field.GetAccessError(0) != kErrorNoField) return kErrorNotSortable;
      entry = mEntries.erase(entry);
      continue;
    }
    bool isHidden = field.GetAccessLevel() == DBField::kNoAccess;
    if (!isHidden) {
      if (!entry->GetValueListKey().IsEmpty() &&
          !fileUser.GetValueListCatalog().MemberExists(entry->GetValueListKey()))
        return kErrorNotSortable;
      if (!(entry->GetSummarySpec().GetTableKey() == KUnknown)) {
        DBField const summary = fieldOf(entry->GetSummarySpec());
        if (summary.GetFieldType() != DBField::kSummary) return kErrorNotSortable;
        isHidden = summary.GetAccessLevel() == DBField::kNoAccess;
      }
    }
    (isHidden ? hasHidden : hasVisible) = true;
    ++entry;
  }
  return hasHidden && !hasVisible ? DBError(kErrorHiddenOrder) : DBError();
}

}  // namespace Velmar
