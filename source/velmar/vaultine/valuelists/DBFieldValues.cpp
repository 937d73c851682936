#include "vaultine/valuelists/DBFieldValues.h"

#include <algorithm>
#include <unordered_set>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBRidList.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "vaultine/index/NeedsIndex.h"
#include "vaultine/schema/DBRecordNotifications.h"
#include "vaultine/storage/BigEndian.h"

namespace Velmar {

namespace {

// A longer key may have lost the end of its text, or accents for which a few bytes were no room.
constexpr unsigned char kLongKey = 214;

std::unique_ptr<DBField> FindField(DBFileUser& fileUser, DBFieldSpec const& spec) {
  return std::make_unique<DBField>(fileUser.GetTableProxy(spec.GetTableKey()).GetFieldCatalog(),
                                   spec.GetFieldKey());
}

DBValueOrder OrderOf(DBField const& field, Locale::Type language) {
  return {field.GetDataType(), language != Locale::kNone ? language : field.GetIndexLanguage(),
          field.GetFileUser().GetLocale()};
}

// Others may have changed the fields, whose indexes have other keys then.
DBFileUser& FollowSchema(DBFileUser& fileUser, DBFieldValuesSpec const& spec) {
  fileUser.FollowSchema();
  for (DBFieldSpec const* const field : {&spec.primary, &spec.secondary}) {
    if (field->HasSpec()) fileUser.GetTableProxy(field->GetTableKey()).GetFileUser().FollowSchema();
  }
  return fileUser;
}

}  // namespace

DBFieldValues::DBFieldValues(DBFileUser& fileUser, DBFieldValuesSpec const& spec)
    : mFileUser(FollowSchema(fileUser, spec)),
      mSpec(spec),
      mProxy(&fileUser.GetTableProxy(spec.primary.GetTableKey())),
      mOwners{mProxy->GetFileUser().weak_from_this().lock(), nullptr},
      mPrimary(FindField(fileUser, spec.primary)),
      mPrimaryOrder(OrderOf(*mPrimary, Locale::kNone)),
      mShownOrder(OrderOf(*mPrimary, spec.language)),
      mSecondaryOrder(mShownOrder),
      // Others may get the list, too, but not that of the records that are related to one.
      mReader(DBRecordContext::Get().MakeReader(fileUser, spec.primary.GetTableKey(), !spec.onlyRelated)) {
  mIsResorted =
      mPrimaryOrder->GetType() == kDataText && mShownOrder->GetLanguage() != mPrimaryOrder->GetLanguage();
  mStatus = mProxy->GetStatus();
  if (mStatus == 0) mStatus = CheckField(*mPrimary);
  if (!spec.secondary.HasSpec()) return;
  mSecondary = FindField(fileUser, spec.secondary);
  mOwners[1] = mSecondary->GetFileUser().weak_from_this().lock();
  mSecondaryOrder = OrderOf(*mSecondary, spec.language);
  if (mStatus == 0) mStatus = CheckField(*mSecondary);
}

bool DBFieldValues::IsCurrent() const {
  FollowSchema(mFileUser, mSpec);
  auto const isSame = [this](DBFieldSpec const& spec, Locale::Type language, DBValueOrder const& known) {
    DBValueOrder const order = OrderOf(*FindField(mFileUser, spec), language);
    return order.GetType() == known.GetType() && order.GetLanguage() == known.GetLanguage();
  };
  return isSame(mSpec.primary, Locale::kNone, *mPrimaryOrder) &&
         (!mSecondary || isSame(mSpec.secondary, mSpec.language, *mSecondaryOrder));
}

DBError DBFieldValues::CheckField(DBField const& field) const {
  DBError error;
  if (!field.Exists()) {
    error = kErrorNoField;
  } else if (field.GetDataType() < kDataText || field.GetDataType() > kDataTimeStamp) {
    error = kErrorWrongFieldType;
  } else if (field.GetAccessLevel() < DBField::kReadOnly) {
    error = kErrorNoReadAccess;
  }
  // Of a file that has been closed meanwhile nothing of that is known.
  DBFileUser const& owner = field.GetFileUser();
  return owner.IsOpen() ? error : owner.WhyClosed();
}

// What can't be read any more is missing in what was found, and so are records of which a rule hasn't said whether their user sees them.
DBError DBFieldValues::CheckWhole(DBError const& error, StopWatch const& stop) const {
  if (error != 0) return error;
  if (stop.HasStopped()) return kErrorCancelled;
  for (DBField const* const field : {mPrimary.get(), mSecondary.get()}) {
    if (field && !field->GetFileUser().IsOpen()) return field->GetFileUser().WhyClosed();
  }
  return mReader->GetLoss();
}

DBError DBFieldValues::OpenIndex() {
  if (mStatus == 0 && !mChanges && IsBaseTableKey(mProxy->GetTableKey()))
    mChanges = &mProxy->GetFileUser().GetMainFile()->GetTableChanges(mProxy->GetTableKey());
  if (mChanges) mCommits = mChanges->GetCommitCount();
  mIgnoresIndex = mIgnoresIndex ||
                  (mStatus == 0 && (DBIndexTree::IsLate(*mPrimary) || !mReader->HasWholeIndex(*mPrimary)));
  // It may have gone since the last question, also with all records.
  std::uint64_t const drops = DBIndexTree::GetDropCount();
  mHasIndex = mHasIndex && mDrops == drops && mIndex.IsValid(true);
  if (mHasIndex || mIgnoresIndex) return 0;
  mDrops = drops;
  DBError const error =
      DBIndexTree::Open(mIndex, *mPrimary, mSpec.byWord ? DBIndexTree::kByWord : DBIndexTree::kByValue);
  mHasIndex = error == 0;
  mIgnoresIndex = IsIndexOutOfReach(error) ||
                  (error == kErrorCannotIndex && mPrimary->HasOptions(DBField::kNotIndexable));
  return error == kErrorNoIndex || mIgnoresIndex ? DBError() : error;
}

// --- Values of one record ----------------------------------------------------------------------------------

// Of what was read last.
Locale DBFieldValues::GetTextLocale() const {
  return mPrimaryOrder->GetType() == kDataText
             ? Locale(Locale::FixedInternationals(mPrimaryOrder->GetLanguage()))
             : mData->GetLocale();
}

// The value, or word, that the index has under a key, or all of them where keys end. When others commit meanwhile, the record may have
// another one by now.
void DBFieldValues::ReadValues(HBSerialKey<9> const& row, HBAbstractKey const& key, bool takesAll,
                               std::vector<unistring>& texts) {
  texts.clear();
  std::int16_t const repetitions = static_cast<std::int16_t>(mPrimary->GetMaxRepetitions());
  HBKey<255> found;
  for (std::int16_t repetition = 1; repetition <= repetitions; ++repetition) {
    DBFieldSpec const field(mSpec.primary.GetTableKey(), mPrimary->GetKey(), repetition);
    if (mReader->Get(row, field, *mPrimary, *mData) != 0) return;
    bool const isCurrent = mChanges && mReader->CountChanged() == 0 && mChanges->GetCommitCount() == mCommits;
    std::u16string_view const all = mData->GetAsText().View();
    for (TextIterator value(all, GetTextLocale()); value.GetNextValue();) {
      bool const isOnly =
          isCurrent && !mSpec.byWord && repetitions == 1 && value.GetValueView().size() == all.size();
      if (!mSpec.byWord) {
        if (!isOnly) DBMetaTree::MakeIndexKey(found, value, *mPrimary, true);
        if (!isOnly && !(found == key)) continue;
        if (!value.GetValueView().empty()) texts.emplace_back(value.GetValueView());
        if (!takesAll) return;
      }
      while (mSpec.byWord && value.GetNextWord()) {
        DBMetaTree::MakeIndexKey(found, value, *mPrimary, false);
        if (!(found == key)) continue;
        texts.emplace_back(value.GetWordView());
        if (!takesAll) return;
      }
    }
  }
}

DBError DBFieldValues::ReadSecondary(HBSerialKey<9> const& row, DBFieldSpec const& field, unistring& text) {
  text.clear();
  if (!mSecondary) return 0;
  DBError const error = mReader->Get(row, field, *mSecondary, *mData);
  if (error == 0) text = mData->GetAsText().View();
  return error;
}

// Each value of each repetition, with the second field beside it: the repetition that is asked for, or one after the other that isn't empty
// where they tell the order.
void DBFieldValues::ReadAll(HBSerialKey<9> const& row, std::vector<Value>& values) {
  std::int16_t const repetitions = static_cast<std::int16_t>(mPrimary->GetMaxRepetitions());
  bool const takesAll = mSpec.sortsBySecondary;
  DBFieldSpec second = mSpec.secondary;
  Value value;
  for (int i = 1; i <= (takesAll ? mSecondary->GetMaxRepetitions() : 1); ++i) {
    if (takesAll) second.SetRepetition(static_cast<std::int16_t>(i));
    DBError const error = ReadSecondary(row, second, value.secondary);
    if (takesAll && (error != 0 || value.secondary.empty())) continue;
    for (std::int16_t repetition = 1; repetition <= repetitions; ++repetition) {
      DBFieldSpec const field(mSpec.primary.GetTableKey(), mPrimary->GetKey(), repetition);
      if (mReader->Get(row, field, *mPrimary, *mData) != 0) return;
      for (TextIterator line(mData->GetAsText().View(), mData->GetLocale()); line.GetNextValue();) {
        value.primary = line.GetValueView();
        if (!value.primary.empty()) values.push_back(value);
      }
    }
  }
}

// --- By the index ------------------------------------------------------------------------------------------

namespace {

// The rows of one entry, read as far as they are asked for: mostly the first one will do.
class EntryRows {
public:
  EntryRows(HBPosition const& index, HBAbstractKey const& entry) : mHasNode(mNode.GetAnchor(index, entry)) {}

  bool Next(HBSerialKey<9>& row) {
    while (mWord == 0) {
      if (mAt + 4 <= mSize) {
        mFirst = mStart + 8ull * mAt;
        mWord = GetBig32(mBits + mAt);
        mAt += 4;
        continue;
      }
      HBKey<255> key;
      mAt = 0;
      if (!mHasNode || mNode.GetNext(key, mBits, mSize, sizeof mBits) == HBPosition::kNoNode) return false;
      bool const isRow = DBBitmap::IsRowKey(key);
      mStart = mFirst = isRow ? key.GetSerialKeyValue() : 0;
      if (isRow && mSize == 0) mWord = 1;  // a row by itself
      if (!isRow) mSize = 0;
    }
    row = mFirst + static_cast<unsigned>(__builtin_ctz(mWord));
    mWord &= mWord - 1;
    return true;
  }

private:
  HBPosition mNode;
  bool const mHasNode;
  unsigned char mBits[4 * DBBitmap::kWords];
  std::uint32_t mSize = 0;
  std::uint32_t mAt = 0;
  std::uint32_t mWord = 0;  // rows that are left of the last 32
  std::uint64_t mStart = 0;
  std::uint64_t mFirst = 0;
};

}  // namespace

// Most entries stand for one value, which the first record that may be seen tells. Where keys end, several
// long texts share one.
void DBFieldValues::VisitEntry(HBAbstractKey const& key, Visitor const& visit, bool& goesOn) {
  if (key == DBMetaTree::KNullEntry || key == DBMetaTree::KTooLongEntry) return;
  bool const isShared = mPrimaryOrder->GetType() == kDataText && key[1] > kLongKey;
  std::vector<Value> shared;
  mVisitedEntry = key;
  EntryRows rows(mIndex, key);
  Value value;
  std::vector<unistring> texts;
  for (HBSerialKey<9> row; !mHasKeptRows && goesOn && rows.Next(row);) {
    ReadValues(row, key, isShared, texts);
    if (texts.empty()) continue;
    static_cast<void>(ReadSecondary(row, mSpec.secondary, value.secondary));
    mVisitedRow = row;
    if (!isShared) {
      value.primary = key == DBMetaTree::KInvalidEntry ? unistring(u"?") : std::move(texts[0]);
      goesOn = visit(value);
      return;
    }
    for (unistring const& text : texts) shared.push_back({text, value.secondary});
  }
  GatherFormerEntries();
  if (auto const former = mFormerEntries.find(key); former != mFormerEntries.end()) {
    for (FormerValue const& each : former->second) shared.push_back(each.value);
    mVisitedRow = former->second.front().row;
  }
  auto const compare = [this](Value const& a, Value const& b) {
    return mPrimaryOrder->Compare(a.primary, b.primary);
  };
  std::stable_sort(shared.begin(), shared.end(), [&](auto& a, auto& b) { return compare(a, b) < 0; });
  shared.erase(
      std::unique(shared.begin(), shared.end(), [&](auto& a, auto& b) { return compare(a, b) == 0; }),
      shared.end());
  for (std::size_t i = 0; goesOn && i < shared.size(); ++i) goesOn = visit(shared[i]);
}

// An external source knows them without an index, in an order of its own. But it doesn't know who may see which records, what
// transactions hold, nor fields that are calculated here.
bool DBFieldValues::CanAskSource() const {
  DBFileUser const& owner = mProxy->GetFileUser();
  return mProxy->IsForeignTable() && !mProxy->HasHeldRows() && mPrimary->IsShadow() &&
         (!mSecondary || mSecondary->IsShadow()) &&
         (!mSecondary || mSpec.secondary.GetTableKey() == mSpec.primary.GetTableKey()) &&
         (owner.HasGlobalAccess() ||
          DBAccess(owner, mProxy->GetTableKey()).GetRowAccessLevel(DBAccess::kView) == DBAccess::kAllRows);
}

DBError DBFieldValues::AskSource(std::vector<Value>& values, Task& task) {
  // As the file that has the table writes them, which need not be that of the list.
  Locale const& locale = mPrimaryOrder->GetLocale();
  auto const add = [&](DBData& value, DBData& second) {
    value.Translate(&mPrimary->GetFileUser(), mPrimary->GetDataType(), locale);
    unistring beside;
    if (mSecondary) {
      second.Translate(&mSecondary->GetFileUser(), mSecondary->GetDataType(), mSecondaryOrder->GetLocale());
      beside = second.GetAsText().View();
    }
    for (TextIterator line(value.GetAsText().View(), locale); line.GetNextValue();) {
      if (!mSpec.byWord && !line.GetValueView().empty()) values.push_back({line.GetValue(), beside});
      while (mSpec.byWord && line.GetNextWord()) values.push_back({unistring(line.GetWordView()), beside});
    }
    return task.Continue();
  };
  return mProxy->GetForeignDataSource()->VisitValues(
      mProxy->GetTableKey(), mPrimary->GetKey(),
      mSecondary ? HBSerialKey<5>(mSecondary->GetKey()) : HBSerialKey<5>(), add);
}

DBError DBFieldValues::ReadFromSource(std::vector<Value>& values, Task& task) {
  DBError const error = CanAskSource() ? AskSource(values, task) : GenerateFromRows(values, task, nullptr);
  auto const compare = [this](Value const& a, Value const& b) {
    return mPrimaryOrder->Compare(a.primary, b.primary);
  };
  std::stable_sort(values.begin(), values.end(), [&](auto& a, auto& b) { return compare(a, b) < 0; });
  values.erase(
      std::unique(values.begin(), values.end(), [&](auto& a, auto& b) { return compare(a, b) == 0; }),
      values.end());
  return error;
}

// Whose answer is of one moment. Who has tried in vain to read that from his copy asks even when it has the index.
bool DBFieldValues::AskHost(HBAbstractKey const& beginning, std::uint32_t most, int attempt,
                            HostAnswer& answer, DBError& error) const {
  return attempt <= 1 && sAskHost && mFileUser.IsRemote() &&
         sAskHost(*this, beginning, most, attempt == 1, answer, error);
}

// Whoever begins an attempt may have the answer already.
DBError DBFieldValues::ReadAtOneMoment(std::function<bool(int attempt, DBError& error)> const& begin,
                                       std::function<DBError()> const& read) {
  std::vector<DBField const*> fields{mPrimary.get()};
  if (mSecondary) fields.push_back(mSecondary.get());
  DBError error = mStatus;
  bool isDone = error != 0;
  for (int attempt = 0; !isDone && attempt < DBRecordReader::kAttempts && !begin(attempt, error); ++attempt) {
    std::uint64_t const drops = DBIndexTree::GetDropCount();
    mReader->BeginMoment(fields, attempt);
    error = read();
    isDone = mReader->EndMoment() || error != 0;
    if (mHasIndex && !mHasKeptRows &&
        (drops != DBIndexTree::GetDropCount() || DBIndexTree::IsLate(*mPrimary))) {
      // It may have gone while it was read.
      isDone = error != 0;
      mHasIndex = false;
      mIgnoresIndex = attempt + 2 == DBRecordReader::kAttempts;
    }
    ForgetFormerEntries();
  }
  return error;
}

void DBFieldValues::ForgetFormerEntries() {
  mFormerEntries.clear();
  mFormerRows.clear();
  mFormerCount = 0;
}

// Of a record as it was at that moment.
void DBFieldValues::AddFormerEntries(HBSerialKey<9> const& row) {
  if (!mFormerRows.insert(row.GetValue()).second) return;
  FormerValue former{row, {}};
  static_cast<void>(ReadSecondary(row, mSpec.secondary, former.value.secondary));
  HBKey<255> key;
  auto const add = [&](TextIterator const& value, std::u16string_view text) {
    DBMetaTree::MakeIndexKey(key, value, *mPrimary, !mSpec.byWord);
    former.value.primary = key == DBMetaTree::KInvalidEntry ? std::u16string_view(u"?") : text;
    if (!text.empty()) mFormerEntries[key].push_back(former);
  };
  std::int16_t const repetitions = static_cast<std::int16_t>(mPrimary->GetMaxRepetitions());
  for (std::int16_t repetition = 1; repetition <= repetitions; ++repetition) {
    DBFieldSpec const field(mSpec.primary.GetTableKey(), mPrimary->GetKey(), repetition);
    if (mReader->Get(row, field, *mPrimary, *mData) != 0) return;
    for (TextIterator value(mData->GetAsText().View(), GetTextLocale()); value.GetNextValue();) {
      if (!mSpec.byWord) add(value, value.GetValueView());
      while (mSpec.byWord && value.GetNextWord()) add(value, value.GetWordView());
    }
  }
}

void DBFieldValues::GatherFormerEntries() {
  std::size_t const count = mReader->CountChanged();
  if (std::exchange(mFormerCount, count) == count) return;
  std::vector<std::uint64_t> rows;
  mReader->AddChanged(rows);
  for (std::uint64_t const row : rows) AddFormerEntries(HBSerialKey<9>(row));
}

DBAbstractRidList& DBFieldValues::GetAllRows() const {
  return mProxy->HasOwnRecords()
             ? mProxy->GetMasterRecList()
             : mProxy->GetFileUser().GetMainFile()->GetMasterRecList(mProxy->GetTableKey());
}

// The index of a guest follows his host, whatever is kept for him.
void DBFieldValues::ReadKeptRows(Task& task) {
  DBAbstractRidList* const kept = mReader->GetKeptRows();
  mHasKeptRows = kept || mIgnoresIndex;
  if (!mHasKeptRows) return;
  DBRidListIter rows(kept ? *kept : GetAllRows());
  for (HBSerialKey<9> row; rows.NextRid(row) && task.Continue();) AddFormerEntries(row);
}

DBError DBFieldValues::Visit(HBAbstractKey const& from, Task& task, std::function<void()> const& begin,
                             Visitor const& visit) {
  return ReadAtOneMoment(
      [&](int, DBError&) {
        begin();
        return false;
      },
      [&] { return VisitOnce(from, task, visit); });
}

// Each entry comes from the index or, when others have taken it away since, from what it was made of.
DBError DBFieldValues::VisitOnce(HBAbstractKey const& from, Task& task, Visitor const& visit) {
  DBError const error = mStatus == 0 ? OpenIndex() : mStatus;
  if (error != 0 || !(mHasIndex || mIgnoresIndex)) return error;
  ReadKeptRows(task);
  HBKey<255> key(from);
  bool goesOn = true;
  mIndex.GetBegin();
  if (!from.IsEmpty()) {
    VisitEntry(key, visit, goesOn);
    mIndex.Get(key);
  }
  HBKey<255> next;
  for (bool hasNext = false, isAtEnd = mHasKeptRows; goesOn;) {
    if (!hasNext && !isAtEnd) hasNext = mIndex.GetNext(next) != HBPosition::kNoNode;
    isAtEnd = !hasNext;
    GatherFormerEntries();
    auto const former = mFormerEntries.upper_bound(key);
    bool const isFormer = former != mFormerEntries.end() && (!hasNext || former->first < next);
    if (!isFormer && !hasNext) break;
    key = isFormer ? former->first : next;
    hasNext = hasNext && isFormer;
    VisitEntry(key, visit, goesOn);
    if (!task.Continue()) break;
  }
  return task.GetError();
}

// The entry before all values that begin with what was typed.
HBKey<255> DBFieldValues::MakeBeginning(std::u16string_view typed) const {
  HBKey<255> key(KNull);
  if (typed.empty()) return key;
  key = KBegin;
  TextIterator value(typed, mPrimaryOrder->GetLocale());
  if (value.GetNextValue()) DBMetaTree::MakeLevelOneIndexKey(key, value, *mPrimary, true);
  return key;
}

DBError DBFieldValues::GenerateSome(RefCountedObjPtr<DBValueListData>& data, Task& task,
                                    std::u16string_view typed, std::uint32_t most, bool& more) {
  StopWatch const stop;
  auto const begin = [&] {
    more = false;
    data = new DBValueListData(*mPrimaryOrder, *mSecondaryOrder, DBValueListData::kByPrimary);
  };
  begin();
  DBTypedBeginning const beginning(*mPrimaryOrder, typed);
  auto const visit = [&](Value& value) {
    int const order = beginning.Compare(value.primary);
    if (order == 0) {
      more = most != 0 && data->GetCount() == most;
      if (!more) data->Append(value);
    }
    return order <= 0 && !more;
  };
  DBError error = mStatus;
  HBKey<255> const from = MakeBeginning(typed);
  HostAnswer answer;  // or that of an external source
  if (error == 0 && mProxy->IsForeignTable()) {
    error = ReadFromSource(answer.values, task);
  } else if (error == 0) {
    error = ReadAtOneMoment(
        [&](int attempt, DBError& failure) {
          begin();
          return AskHost(from, most, attempt, answer, failure);
        },
        [&] { return VisitOnce(from, task, visit); });
  }
  for (std::size_t i = 0; i < answer.values.size() && visit(answer.values[i]); ++i) continue;
  more = more || answer.hasMore;
  data->Finish();
  return CheckWhole(error != 0 ? error : DBError(task.GetError()), stop);
}

DBError DBFieldValues::Has(std::u16string_view text, bool& found) {
  found = false;
  StopWatch const stop;
  DBError error = mStatus;
  if (error == 0 && mProxy->IsForeignTable()) {
    std::vector<Value> values;
    Task task(kFinding, Task::kCancellable, 0, 0);
    error = ReadFromSource(values, task);
    TextIterator wanted(text, mPrimaryOrder->GetLocale());
    found = wanted.GetNextValue() && std::any_of(values.begin(), values.end(), [&](Value const& known) {
              return mPrimaryOrder->Compare(known.primary, wanted.GetValueView()) == 0;
            });
    return error;
  }
  TextIterator value(text, mPrimaryOrder->GetLocale());
  auto const isWanted = [&](Value const& known) {
    return mPrimaryOrder->Compare(known.primary, value.GetValueView()) == 0;
  };
  if (error != 0 || !value.GetNextValue()) return error;
  auto const ask = [&](int attempt, DBError& failure) {
    HostAnswer answer;
    if (!AskHost(MakeBeginning(value.GetValueView()), 0, attempt, answer, failure)) return false;
    found = std::any_of(answer.values.begin(), answer.values.end(), isWanted);
    return true;
  };
  auto const look = [&] {
    found = false;
    DBError const failure = OpenIndex();
    if (failure != 0 || !(mHasIndex || mIgnoresIndex) || value.GetValueView().empty()) return failure;
    HBKey<255> key;
    TextIterator entry = value;
    if (mSpec.byWord && !entry.GetNextWord()) return DBError();
    DBMetaTree::MakeIndexKey(key, entry, *mPrimary, !mSpec.byWord);
    if (key == DBMetaTree::KInvalidEntry) return DBError();
    Task task(kFinding, Task::kCancellable, 0, 0);
    ReadKeptRows(task);
    auto const visit = [&](Value& known) {
      found = isWanted(known);
      return !found;
    };
    bool goesOn = true;
    VisitEntry(key, visit, goesOn);
    return DBError(task.GetError());
  };
  if (!ask(0, error)) {
    error = look();
    ForgetFormerEntries();  // others may have changed the records by the next question
    // What isn't there may be on its way from one record to another.
    if (!found && error == 0) error = ReadAtOneMoment(ask, look);
  }
  return found ? DBError() : CheckWhole(error, stop);
}

// --- All of them -------------------------------------------------------------------------------------------

namespace {

// Bytes that are the same for values which count as one.
void AddIdentity(std::string& bytes, DBValueOrder const& order, std::u16string_view text) {
  HBKey<255> const key = order.MakeKey(text);
  bytes.append(reinterpret_cast<char const*>(key.GetKeyString()), key.Length() + 1u);
  if (key[1] > kLongKey)
    bytes.append(reinterpret_cast<char const*>(text.data()), text.size() * sizeof(char16_t));
}

}  // namespace

// What an index does not tell: which values stand together in records, and which records are related.
DBError DBFieldValues::GenerateFromRows(std::vector<Value>& values, Task& task, DBCursor const* record) {
  std::unordered_set<std::string> seen;
  std::vector<Value> read;
  auto const addRead = [&] {
    for (Value& value : read) {
      std::string identity;
      AddIdentity(identity, *mShownOrder, value.primary);
      if (mSpec.sortsBySecondary) AddIdentity(identity, *mSecondaryOrder, value.secondary);
      if (seen.insert(std::move(identity)).second) values.push_back(std::move(value));
    }
  };
  auto const add = [&](HBSerialKey<9> const& row) {
    read.clear();
    ReadAll(row, read);
    addRead();
    return task.Continue();
  };
  if (mSpec.onlyRelated) {
    if (!record) return kErrorNoRelationship;
    DBRecordContext& context = DBRecordContext::Get();
    HBSerialKey<5> const& table = mSpec.primary.GetTableKey();
    DBError const error = context.ReadRelated(*record, mFileUser, mSpec.startTable, table, [&] {
      values.clear();
      seen.clear();
      std::vector<HBSerialKey<9>> rows;
      DBError const failure = context.GetRelatedRows(*record, mFileUser, mSpec.startTable, table, rows);
      for (std::size_t i = 0; failure == 0 && i < rows.size() && add(rows[i]); ++i) continue;
      return failure;
    });
    if (error != 0) return error;
  } else if (CanAskSource()) {
    DBError const error = AskSource(read, task);
    if (mSpec.sortsBySecondary)
      std::erase_if(read, [](Value const& value) { return value.secondary.empty(); });
    addRead();
    if (error != 0) return error;
  } else {
    DBAbstractRidList* const kept = mReader->GetKeptRows();
    DBRidListIter iterator(kept ? *kept : GetAllRows());
    for (HBSerialKey<9> row; iterator.NextRid(row) && add(row);) continue;
    std::vector<std::uint64_t> changed;  // some may have gone since
    if (mReader->CountChanged() != 0) mReader->AddChanged(changed);
    for (std::size_t i = 0; i < changed.size() && add(HBSerialKey<9>(changed[i])); ++i) continue;
  }
  return task.GetError();
}

DBError DBFieldValues::Generate(RefCountedObjPtr<DBValueListData>& data, Task& task, DBCursor const* record) {
  bool more = false;
  if (mStatus != 0 || IsInIndexOrder()) return GenerateSome(data, task, {}, 0, more);
  std::vector<Value> values;
  StopWatch const stop;
  DBError error;
  if (mIsResorted && !mSpec.sortsBySecondary && !mSpec.onlyRelated) {
    RefCountedObjPtr<DBValueListData> indexed;
    error = GenerateSome(indexed, task, {}, 0, more);
    DBValueListData::Reader reader(indexed);
    Value value;
    for (std::uint32_t place = 0; reader.Get(place, value); ++place) values.push_back(value);
  } else {
    auto const read = [&] { return GenerateFromRows(values, task, record); };
    auto const ask = [&](int attempt, DBError& failure) {
      HostAnswer answer;
      bool const isAnswered = AskHost(KNull, 0, attempt, answer, failure);
      values = std::move(answer.values);
      return isAnswered;
    };
    error = mSpec.onlyRelated ? read() : ReadAtOneMoment(ask, read);
  }
  std::stable_sort(values.begin(), values.end(), [this](Value const& a, Value const& b) {
    return mSpec.sortsBySecondary ? mSecondaryOrder->Compare(a.secondary, b.secondary) < 0
                                  : mShownOrder->Compare(a.primary, b.primary) < 0;
  });
  data = new DBValueListData(
      *mShownOrder, *mSecondaryOrder,
      mSpec.sortsBySecondary ? DBValueListData::kBySecondary : DBValueListData::kByPrimary);
  for (Value const& value : values) data->Append(value);
  data->Finish();
  return CheckWhole(error, stop);
}

}  // namespace Velmar
