#include "vaultine/find/DBJoin.h"

#include <algorithm>
#include <deque>
#include <iterator>
#include <optional>
#include <span>
#include <unordered_map>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBFind.h"
#include "DBMetaTree.h"
#include "DBRelatedSet.h"
#include "DBRidList.h"
#include "DBTableAlias.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "support/Collation.h"
#include "support/Task.h"
#include "support/TextIterator.h"
#include "vaultine/find/DBFinderByIndex.h"
#include "vaultine/find/DBFinderByRows.h"
#include "vaultine/find/DBRowWalk.h"
#include "vaultine/find/HeldKeys.h"
#include "vaultine/find/HostWork.h"
#include "vaultine/index/DBIndexRows.h"
#include "vaultine/index/KeyBytes.h"
#include "vaultine/records/MissedValues.h"

namespace Velmar {

// The values of the given rows become keys as the index of the other side makes them, and are looked up
// there. With one field that must be equal, which is nearly always, that is done for all rows at once.

namespace {

bool IsEquality(DBJoinPred::Type type) noexcept {
  return type == DBJoinPred::kJoinEqual || type == DBJoinPred::kJoinNotEqual;
}
bool IsBelow(DBJoinPred::Type type) noexcept {
  return type == DBJoinPred::kJoinLessThan || type == DBJoinPred::kJoinLessOrEqual;
}

}  // namespace

bool DBJoin::IsMatchable(std::string_view key) noexcept {
  return !key.empty() && key != DBFinderByRows::GetBytes(DBMetaTree::KNullEntry) &&
         static_cast<unsigned char>(key[0]) < 0xFE;
}

// Makes what records are looked for by out of the values of one match field. The file that they come from may write numbers and dates
// otherwise.
class DBJoin::MatchKeys {
public:
  MatchKeys(DBField const& wanted, DBFileUser const& given)
      : mWanted(wanted), mKeys(wanted, 1 << DBIndexTree::kByValue, given.GetLocale()) {}

  void Clear() noexcept { mKeys.Clear(); }
  void Add(DBData const& value, Given& given) {
    mKeys.Add(value);
    AddTranslated(value);
    if (mWanted.GetDataType() == kDataText) AddLongTexts(value, given.longTexts);
  }
  void AppendTo(Keys& keys) const {
    mKeys.Any([&](std::string_view key) {
      if (IsMatchable(key) && !DBFinderByRows::MayBeCut(key)) keys.emplace_back(key);
      return false;
    });
  }

private:
  // People write a number or date into a text as their own file does, and formulas of the other file as that one does.
  void AddTranslated(DBData const& value) {
    Locale const own = mWanted.GetFileUser().GetLocale();
    if (mWanted.GetDataType() != kDataText || value.GetNativeType() == kDataText ||
        value.GetLocale().Equivalent(own))
      return;
    Text text(value.GetAsText());
    std::string const signs = GetSigns(text);
    DBData::TranslateToLocale(text, value.GetLocale(), own, value.GetNativeType());
    if (GetSigns(text) == signs) return;  // 5/7 would be 7/5, too
    DBTempDataPtr other;
    if (other->SetAsText(text, own) == 0) mKeys.Add(*other);
  }
  static std::string GetSigns(Text const& text) {
    std::string signs = text.AsUnistring().ToUTF8();
    std::erase_if(signs, [](char sign) { return sign >= '0' && sign <= '9'; });
    return signs;
  }
  void AddLongTexts(DBData const& value, std::vector<unistring>& longTexts) {
    constexpr std::size_t kSurelyWhole = 20;
    std::u16string_view const text = value.GetAsText().View();
    if (text.size() <= kSurelyWhole) return;
    HBKey<220> key;
    for (TextIterator values(text, value.GetLocale()); values.GetNextValue();) {
      DBMetaTree::MakeIndexKey(key, TextBuffer(values.GetValueView()), mWanted);
      if (DBFinderByRows::MayBeCut(key)) longTexts.push_back(values.GetValue());
    }
  }

  DBField const& mWanted;
  DBIndexKeys mKeys;
};

// Each once, as the field's language compares them.
DBJoin::LongTexts DBJoin::MakeLongTexts(DBField const& field) {
  return LongTexts([language = field.GetIndexLanguage()](unistring const& a, unistring const& b) {
    return CompareCollation(language, a, b) < 0;
  });
}

// The match values of some rows, for others that may lead to them.
class DBJoin::Destinations {
public:
  using Row = std::vector<Keys>;
  explicit Destinations(DBJoin const& join) : mPredicates(join.mStep.predicates) {
    for (Predicate const& predicate : mPredicates) {
      DBField const& field =
          mFields.emplace_back(join.mFileUser, DBFieldSpec(join.mStep.to, predicate.wanted));
      mLongTexts.push_back(MakeLongTexts(field));
    }
  }

  void Add(std::vector<Given>& values) {
    Row row;
    for (std::size_t i = 0; i < values.size(); ++i) {
      DBJoinPred::Type const type = mPredicates[i].type;
      mLongTexts[i].insert(values[i].longTexts.begin(), values[i].longTexts.end());
      Keys& keys = row.emplace_back(TakeKeys(values[i], i));
      if (keys.empty() && type != DBJoinPred::kJoinNotEqual) return;
      if (!IsEquality(type)) keys = {GetOutermost(keys, !IsBelow(type))};
    }
    mRows.insert(std::move(row));
  }
  // The field that tells most of them apart decides which ones are looked at.
  void Finish() {
    if (mPredicates.size() == 1 && !IsEquality(mPredicates[0].type) && !mRows.empty())
      mRows = {IsBelow(mPredicates[0].type) ? *mRows.begin() : *mRows.rbegin()};
    for (std::size_t i = 0; i < mPredicates.size(); ++i) {
      if (mPredicates[i].type != DBJoinPred::kJoinEqual) continue;
      std::unordered_map<std::string_view, std::vector<Row const*>> byValue;
      for (Row const& row : mRows) {
        for (std::string const& key : row[i]) byValue[key].push_back(&row);
      }
      if (byValue.size() <= mByValue.size()) continue;
      mByValue.swap(byValue);
      mFirst = i;
    }
  }
  // Under which an index has one of the fields: those of long texts are cut.
  Keys GetIndexKeys(Given const& values, std::size_t i) const {
    Keys keys = values.keys;
    for (unistring const& text : values.longTexts) {
      HBKey<220> key;
      DBMetaTree::MakeIndexKey(key, TextBuffer(text), mFields[i]);
      keys.emplace_back(DBFinderByRows::GetBytes(key));
    }
    return keys;
  }
  bool AreReached(std::vector<Given>& values) const {
    Row given;
    for (std::size_t i = 0; i < values.size(); ++i) {
      if (given.emplace_back(TakeKeys(values[i], i)).empty()) return false;
    }
    auto const leadsTo = [&](Row const& row) {
      for (std::size_t i = 0; i < row.size(); ++i) {
        bool const isFound = i == mFirst && !mByValue.empty();  // by its value
        if (!isFound && !IsMatch(mPredicates[i].type, given[i], row[i])) return false;
      }
      return true;
    };
    if (mByValue.empty()) return std::any_of(mRows.begin(), mRows.end(), leadsTo);
    return std::any_of(given[mFirst].begin(), given[mFirst].end(), [&](std::string const& key) {
      auto const found = mByValue.find(key);
      return found != mByValue.end() && std::any_of(found->second.begin(), found->second.end(),
                                                    [&](Row const* row) { return leadsTo(*row); });
    });
  }

  std::set<Row> const& GetRows() const noexcept { return mRows; }
  std::size_t GetFirst() const noexcept { return mFirst; }  // the field by whose values they are found

private:
  static std::string const& GetOutermost(Keys const& keys, bool upwards) {
    return upwards ? *std::max_element(keys.begin(), keys.end())
                   : *std::min_element(keys.begin(), keys.end());
  }
  static bool IsMatch(DBJoinPred::Type type, Keys const& given, Keys const& wanted) {
    if (IsEquality(type)) {
      bool const haveSame =
          std::find_first_of(given.begin(), given.end(), wanted.begin(), wanted.end()) != given.end();
      return haveSame == (type == DBJoinPred::kJoinEqual);
    }
    int const order = wanted[0].compare(GetOutermost(given, IsBelow(type)));
    if (order == 0) return type == DBJoinPred::kJoinLessOrEqual || type == DBJoinPred::kJoinGreaterOrEqual;
    return (order < 0) == IsBelow(type);
  }
  // A long text is named as the first of all that are the same. Where their order counts its key will do.
  Keys TakeKeys(Given& values, std::size_t i) const {
    if (!IsEquality(mPredicates[i].type)) return GetIndexKeys(values, i);
    for (unistring const& text : values.longTexts) {
      auto const same = mLongTexts[i].find(text);
      values.keys.push_back((same != mLongTexts[i].end() ? *same : text).ToUTF8());
    }
    return std::move(values.keys);
  }

  std::vector<Predicate> const& mPredicates;
  std::deque<DBField> mFields;  // on the wanted side
  std::vector<LongTexts> mLongTexts;
  std::set<Row> mRows;
  // By their values in one field. Empty where none has to be equal.
  std::unordered_map<std::string_view, std::vector<Row const*>> mByValue;
  std::size_t mFirst = 0;  // that one
};

// Reads one match field of rows, on the given side or on the other.
class DBJoin::Projection {
public:
  Projection(DBJoin const& join, Predicate const& predicate, DBRecordCursor const& cursor,
             DBRowReader& reader)
      : Projection(join, predicate, DBFieldSpec(join.mStep.from, predicate.given), join.mRepetition, cursor,
                   reader) {}
  Projection(DBJoin const& join, Predicate const& predicate, DBFieldSpec const& field,
             std::int16_t repetition, DBRecordCursor const& cursor, DBRowReader& reader)
      : mWanted(join.mFileUser.GetTableProxy(join.mStep.to).GetFieldCatalog(), predicate.wanted),
        mRead(join.mFileUser.GetTableProxy(field.GetTableKey()).GetFieldCatalog(), field.GetFieldKey()),
        mValues(cursor, reader, field, mRead, repetition),
        mKeys(mWanted, mRead.GetFileUser()) {}

  // Adds what the row has where the reader is.
  DBError Read(Given& given, std::vector<unistring>* texts = nullptr) {
    mKeys.Clear();
    mValues.Any([&](DBData const& value) {
      mKeys.Add(value, given);
      if (texts) AddTexts(value, *texts);
      return false;
    });
    mKeys.AppendTo(given.keys);
    return mValues.GetError();
  }
  DBError GetLoss() const { return mValues.GetLoss(); }

private:
  // An external source reads them as its own file writes them.
  void AddTexts(DBData const& value, std::vector<unistring>& texts) const {
    Locale const locale = mWanted.GetFileUser().GetLocale();
    for (TextIterator lines(value.GetAsText().View(), value.GetLocale()); lines.GetNextValue();) {
      Text line(lines.GetValue());
      DBData::TranslateToLocale(line, value.GetLocale(), locale, mWanted.GetDataType());
      texts.push_back(line.AsUnistring());
    }
  }

  DBField const mWanted;
  DBField const mRead;
  DBFieldTester mValues;
  MatchKeys mKeys;
};

// Whether a field that the user may not read decides.
bool DBJoin::IsHidden() const {
  return std::any_of(mStep.fields.begin(), mStep.fields.end(), [&](DBFieldSpec const& field) {
    return DBField(mFileUser, field).GetAccessLevel() == DBField::kNoAccess;
  });
}

// By the definitions as they are known here.
std::uint32_t DBJoin::GetSchemaVersion() const {
  return mFileUser.GetTableProxy(mStep.from).GetFileUser().GetLocalSchemaVersion() +
         mFileUser.GetTableProxy(mStep.to).GetFileUser().GetLocalSchemaVersion();
}

// Whether others have edited definitions since then. A match field may have another type by now, and in its index there is nothing like
// the keys of the former one.
bool DBJoin::IsOutdated(std::uint32_t version) const {
  for (HBSerialKey<5> const& table : {mStep.from, mStep.to})
    mFileUser.GetTableProxy(table).GetFileUser().FollowSchema();
  return GetSchemaVersion() != version;
}

DBError DBJoin::Find(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task) {
  constexpr int kAttempts = 5;
  for (int attempt = 1;; ++attempt) {
    std::uint32_t const version = GetSchemaVersion();
    DBError const error = FindOnce(result, rows, task);
    if (error != 0 || attempt == kAttempts || !IsOutdated(version)) return error;
    mKnown.clear();
    mTexts.clear();
  }
}

DBError DBJoin::FindOnce(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task) {
  result.Clear();
  if (mStep.fields.empty() && !mStep.takesAll) return kErrorNoRelationship;
  // Behind a file that isn't open, of which no rows come, there may be records all the same.
  if (rows.IsClear()) return mFileUser.GetTableProxy(mStep.from).GetStatus();
  if (!mStep.takesAll && !mIsUnrestricted && IsHidden()) return 0;
  DBError error;
  bool const asksForRows = ShouldAskHost();
  if (asksForRows || ShouldAskForValues(rows)) {
    error = asksForRows ? FindWithHost(result, rows, task) : FindByValuesOfHost(result, rows);
    if (!HostWork::CanBeDoneHere(error)) return error != 0 ? error : FindLoss();
    result.Clear();
    error = 0;
  }
  if (mStep.predicates.empty()) {
    DBTableProxy& table = mFileUser.GetTableProxy(mStep.to);
    if (DBDataSource* const source = table.GetForeignDataSource())
      error = source->DropVanishedRows(table.GetTableKey());
    result.Copy(table.GetMasterRecList());
  } else {
    bool const isEqual =
        !mBase && mStep.predicates.size() == 1 && mStep.predicates[0].type == DBJoinPred::kJoinEqual;
    error = isEqual ? FindEqual(result, rows, task) : FindRowByRow(result, rows, task);
    result.AndRids(mFileUser.GetTableProxy(mStep.to).GetMasterRecList());
  }
  if (error == 0 && !mIsUnrestricted) result.FilterByAccess(mFileUser, mStep.to);
  return error != 0 ? error : FindLoss();
}

// What is lost on the way is missing in what was found.
DBError DBJoin::FindLoss() const {
  DBError const loss = GetLoss(mFileUser.GetTableProxy(mStep.from));
  return loss != 0 ? loss : GetLoss(mFileUser.GetTableProxy(mStep.to));
}

DBError DBJoin::FindRelated(DBRelatedSet const& set, DBCursor const& parent, DBAbstractRidList& result) {
  DBFileUser& fileUser = set.GetFileUser();
  if (!set.GetWay() || set.GetWay()->LacksField()) return kErrorNoRelationship;
  auto const& steps = set.GetWay()->GetSteps();
  bool const isRequest = parent.IsFindRequest();
  if (steps.size() == 1 && !isRequest) {
    DBJoin join(fileUser, steps[0]);
    join.mIsUnrestricted = set.IsUnrestricted();
    join.mRepetition = set.GetParentRepetition();
    DBError error;
    if (!join.ShouldAskHost() && join.FindFew(result, static_cast<DBRecordCursor const&>(parent), error))
      return error;
  }
  Task task(kFollowingRelations, Task::kCancellable, 0, 0);
  task.Begin();
  DBTempRidList rows(fileUser);
  if (!isRequest) rows.Add(parent.GetRowKey());
  // Who sees everything in this file may see less in another one that is on the way.
  auto const seesAll = [&](HBSerialKey<5> const& table) {
    DBFileUser const& owner = fileUser.GetTableProxy(table).GetFileUser();
    return &owner == &fileUser || owner.GetAllAccess(parent.GetAccessFlags()) != DBFileUser::kNotAll;
  };
  DBError error;
  for (std::size_t i = 0; i < steps.size() && error == 0; ++i) {
    DBJoin join(fileUser, steps[i]);
    join.mIsUnrestricted = set.IsUnrestricted() && seesAll(steps[i].from) && seesAll(steps[i].to);
    if (i == 0) join.mRepetition = set.GetParentRepetition();
    // Match values may be calculated from a file that isn't open, and then nothing is entered.
    unsigned const kept = DBCursor::kEvaluatingDependents | (i == 0 ? unsigned{DBCursor::kInFile} : 0u);
    join.mGivenFlags = static_cast<std::uint16_t>(parent.GetAccessFlags() & kept);
    DBTempRidList related(fileUser);
    MissedValues::MatchFields const compared(fileUser, steps[i]);
    error = i == 0 && isRequest ? join.FindOfRequest(related, parent, task) : join.Find(related, rows, task);
    rows.Take(related);
  }
  result.Copy(rows);
  return error;
}

DBError DBJoin::FindAll(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                        DBAbstractRidList& rows, DBAbstractRidList& result) {
  Task task(kFollowingRelations, Task::kCancellable, 0, 0);
  task.Begin();
  return FindNeighbours(fileUser, from, to, rows, result, task, true);
}

// What it looks for stands in place of the values of a record.
DBError DBJoin::FindOfRequest(DBAbstractRidList& result, DBCursor const& request, Task& task) {
  result.Clear();
  if (mStep.fields.empty() && !mStep.takesAll) return kErrorNoRelationship;
  if (!mStep.takesAll && !mIsUnrestricted && IsHidden()) return 0;
  std::vector<Given> all;
  for (Predicate const& predicate : mStep.predicates) {
    Given& values = all.emplace_back();
    DBField const given(mFileUser.GetTableProxy(mStep.from).GetFieldCatalog(), predicate.given);
    DBField const wanted(mFileUser.GetTableProxy(mStep.to).GetFieldCatalog(), predicate.wanted);
    MatchKeys matchKeys(wanted, mFileUser);
    std::int16_t const last = mRepetition != 0 ? mRepetition : given.GetMaxRepetitions();
    for (std::int16_t repetition = mRepetition != 0 ? mRepetition : std::int16_t{1}; repetition <= last;
         ++repetition) {
      DBTempDataPtr value;
      if (request.GetData(*value, DBFieldSpec(mStep.from, predicate.given, repetition), given) == 0)
        matchKeys.Add(*value, values);
    }
    matchKeys.AppendTo(values.keys);
  }
  DBError error = AddRelated(result, all, task);
  if (error == 0) error = FindTogether(result, task);
  if (!mIsUnrestricted) result.FilterByAccess(mFileUser, mStep.to);
  return error;
}

// Else one of the two may take values for the same that the other one tells apart.
bool DBJoin::AreAlike(DBField const& wanted, DBField const& given) {
  return wanted.GetDataType() == given.GetDataType() &&
         (wanted.GetDataType() != kDataText || wanted.GetIndexLanguage() == given.GetIndexLanguage());
}

bool DBJoin::LeadsBack(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to) {
  std::shared_ptr<DBRelationWay const> const way = DBRelationWay::Find(fileUser, from, to);
  if (!way || way->GetSteps().size() != 1 || way->GetSteps()[0].takesAll) return false;
  DBRelationWay::Step const& step = way->GetSteps()[0];
  if (!step.TellsByAll()) return false;
  return std::all_of(step.predicates.begin(), step.predicates.end(), [&](Predicate const& predicate) {
    DBField const wanted(fileUser, DBFieldSpec(to, predicate.wanted));
    DBField const given(fileUser, DBFieldSpec(from, predicate.given));
    return predicate.type == DBJoinPred::kJoinEqual && !given.HasOptions(DBField::kGlobal) &&
           AreAlike(wanted, given);
  });
}

DBError DBJoin::FindNeighbours(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                               DBAbstractRidList& rows, DBAbstractRidList& result, Task& task,
                               bool isUnrestricted) {
  std::shared_ptr<DBRelationWay const> const way = DBRelationWay::Find(fileUser, from, to);
  if (!way || way->GetSteps().size() != 1) return kErrorNoRelationship;
  DBJoin join(fileUser, way->GetSteps()[0]);
  join.mIsUnrestricted = isUnrestricted;
  return join.Find(result, rows, task);
}

// A global field of the table that it leads to decides which rows are related to any records there, but tells these not apart, and so
// isn't compared on the way back. Nor is one of the table that it comes from on the way there. So what the former leaves out goes
// first, and then the other fields lead back.
DBError DBJoin::FindBack(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                         DBAbstractRidList& rows, DBAbstractRidList& result, Task& task,
                         DBAbstractRidList* candidates) {
  std::shared_ptr<DBRelationWay const> const there = DBRelationWay::Find(fileUser, to, from);
  std::shared_ptr<DBRelationWay const> const back = DBRelationWay::Find(fileUser, from, to);
  if (!there || there->GetSteps().size() != 1 || !back || back->GetSteps().size() != 1)
    return kErrorNoRelationship;
  auto const take = [&](DBRelationWay::Step const& step, bool isGlobal, DBRelationWay::Step& part) {
    part.from = step.from;
    part.to = step.to;
    part.takesAll = step.takesAll;
    part.fields = step.fields;
    std::copy_if(step.predicates.begin(), step.predicates.end(), std::back_inserter(part.predicates),
                 [&](Predicate const& predicate) {
                   DBField const given(fileUser, DBFieldSpec(step.from, predicate.given));
                   return given.HasOptions(DBField::kGlobal) == isGlobal;
                 });
  };
  DBRelationWay::Step globals;
  DBRelationWay::Step others;
  take(there->GetSteps()[0], true, globals);
  take(back->GetSteps()[0], false, others);
  DBTempRidList related(fileUser);
  if (!globals.predicates.empty()) {
    DBTempRidList any(fileUser);
    if (HBSerialKey<9> row; DBRidListIter(fileUser.GetTableProxy(to).GetMasterRecList()).GetFirstRid(row))
      any.Add(row);
    DBJoin filter(fileUser, globals);
    filter.mBase = &rows;
    if (DBError const error = filter.Find(related, any, task); error != 0) return error;
    related.AndRids(rows);  // a host or an external source finds all
  }
  DBAbstractRidList& wanted = globals.predicates.empty() ? rows : related;
  DBRelationWay::Step forth;
  take(there->GetSteps()[0], false, forth);
  DBJoin join(fileUser, forth);
  if (join.AreAllAlike()) return FindBackBy(fileUser, others, 0, wanted, result, task, candidates);
  DBTempRidList possible(fileUser);
  DBError error;
  if (join.FindsAllBack()) {
    error = FindBackBy(fileUser, others, 0, wanted, possible, task, candidates);
  } else if (!join.IsHidden()) {
    error = fileUser.GetTableProxy(to).NumberRecords();
    possible.Copy(fileUser.GetTableProxy(to).GetMasterRecList());
  }
  if (candidates) possible.AndRids(*candidates);
  result.Clear();
  if (error == 0) error = join.FindLeading(result, possible, wanted, task);
  result.FilterByAccess(fileUser, to);
  return error != 0 ? error : join.FindLoss();
}

// Fields that must differ don't: a row without a value leads nowhere, and yet others lead to it. Nor do those of different types: as a
// number A-17 is the same as B-17, and as a text it isn't.
bool DBJoin::IsMutual(Predicate const& predicate) const {
  return predicate.type != DBJoinPred::kJoinNotEqual && AreAlike(predicate);
}

bool DBJoin::AreAlike(Predicate const& predicate) const {
  return AreAlike(DBField(mFileUser, DBFieldSpec(mStep.to, predicate.wanted)),
                  DBField(mFileUser, DBFieldSpec(mStep.from, predicate.given)));
}

bool DBJoin::AreAllAlike() const {
  return std::all_of(mStep.predicates.begin(), mStep.predicates.end(),
                     [this](Predicate const& predicate) { return AreAlike(predicate); });
}

// Whether the indexes on the given side find all rows that lead to some wanted ones, and perhaps others. A number is written into a text
// in one way, and can be read from it. But a text that leads to 17 may be 0017 or 17.0, and to find those all must be read.
bool DBJoin::FindsAllBack() const {
  return std::all_of(mStep.predicates.begin(), mStep.predicates.end(), [this](Predicate const& predicate) {
    if (AreAlike(predicate)) return true;
    DBField const wanted(mFileUser, DBFieldSpec(mStep.to, predicate.wanted));
    DBField const given(mFileUser, DBFieldSpec(mStep.from, predicate.given));
    return predicate.type == DBJoinPred::kJoinEqual && wanted.GetDataType() == kDataText &&
           given.GetDataType() != kDataText &&
           wanted.GetFileUser().GetLocale().Equivalent(given.GetFileUser().GetLocale());
  });
}

// The fields of a step that must be equal, where a record may be found by them from some that it doesn't lead to.
bool DBJoin::TakeUnlike(DBFileUser& fileUser, DBRelationWay::Step const& step, DBRelationWay::Step& equal) {
  equal.from = step.from;
  equal.to = step.to;
  equal.fields = step.fields;
  std::copy_if(step.predicates.begin(), step.predicates.end(), std::back_inserter(equal.predicates),
               [](Predicate const& predicate) { return predicate.type == DBJoinPred::kJoinEqual; });
  DBJoin const join(fileUser, equal);
  return !std::all_of(equal.predicates.begin(), equal.predicates.end(),
                      [&](Predicate const& predicate) { return join.IsMutual(predicate); });
}

// Given rows without a value to differ from lead back to all that have one. They are followed apart, by the other fields.
DBError DBJoin::FindBackBy(DBFileUser& fileUser, DBRelationWay::Step& step, std::size_t first,
                           DBAbstractRidList& rows, DBAbstractRidList& result, Task& task,
                           DBAbstractRidList* candidates) {
  DBJoin join(fileUser, step);
  join.mCandidates = candidates;
  std::vector<Predicate> const predicates = step.predicates;
  while (first < predicates.size() && predicates[first].type != DBJoinPred::kJoinNotEqual) ++first;
  if (first == predicates.size() || join.IsHidden()) return join.Find(result, rows, task);
  auto const findValues = [&](DBAbstractRidList& found, DBAbstractRidList& base, DBFieldSpec const& field,
                              bool filterByAccess) {
    DBFind find(fileUser, field.GetTableKey());
    DBFindSubRow values(find, field.GetTableKey());
    values.Add(
        find.Save(std::make_unique<DBFinder>(field, DBMetaTree::KNullEntry, DBMetaTree::KInvalidEntry)));
    return values.Find(found, base, task, filterByAccess);
  };
  DBTempRidList having(fileUser);
  DBError error = findValues(having, rows, DBFieldSpec(step.from, predicates[first].given), false);
  if (error == 0) error = FindBackBy(fileUser, step, first + 1, having, result, task, candidates);
  DBTempRidList lacking(fileUser);
  lacking.DiffRids(rows, having);
  if (error == 0 && !lacking.IsClear()) {
    DBTempRidList others(fileUser);
    step.predicates.erase(step.predicates.begin() + static_cast<std::ptrdiff_t>(first));
    if (step.predicates.empty()) {
      join.mIsUnrestricted = true;  // which of them its user may see is asked below, of fewer
      error = join.Find(others, lacking, task);
    } else {
      error = FindBackBy(fileUser, step, first, lacking, others, task, candidates);
    }
    step.predicates = predicates;
    result.OrRids(others);
  }
  if (error != 0) return error;
  if (candidates) result.AndRids(*candidates);
  return findValues(result, result, DBFieldSpec(step.to, predicates[first].wanted), true);
}

// Those that lead to one of the given rows are left, and those that would be orphans.
DBError DBJoin::PruneStrangers(DBFileUser& fileUser, HBSerialKey<5> const& from, HBSerialKey<5> const& to,
                               DBAbstractRidList& rows, DBAbstractRidList& related) {
  std::shared_ptr<DBRelationWay const> const back = DBRelationWay::Find(fileUser, to, from);
  if (related.IsClear() || !back || back->GetSteps().size() != 1) return 0;
  DBRelationWay::Step equal;
  if (!TakeUnlike(fileUser, back->GetSteps()[0], equal)) return 0;
  Task task(kFollowingRelations, Task::kCancellable, 0, 0);
  task.Begin();
  DBJoin join(fileUser, equal);
  join.mIsUnrestricted = true;
  DBTempRidList certain(fileUser);
  if (DBError const error = join.FindLeading(certain, related, rows, task); error != 0) return error;
  related.PruneRids(certain);
  DBError const error = join.KeepOrphans(related, rows, task);
  related.OrRids(certain);
  return error;
}

// Those of the given rows that lead to some wanted ones.
DBError DBJoin::FindLeading(DBAbstractRidList& result, DBAbstractRidList& rows, DBAbstractRidList& wanted,
                            Task& task) {
  if (rows.IsClear() || wanted.IsClear()) return 0;
  Destinations destinations(*this);
  DBRelationWay::Step own;  // from the wanted fields to themselves
  own.from = own.to = mStep.to;
  for (Predicate const& predicate : mStep.predicates)
    own.predicates.push_back({predicate.type, predicate.wanted, predicate.wanted});
  DBJoin join(mFileUser, own);
  join.mIsUnrestricted = mIsUnrestricted;
  // A host leaves out rows without a value. But who has to differ from it leads there.
  bool const mayDiffer =
      std::any_of(own.predicates.begin(), own.predicates.end(),
                  [](Predicate const& predicate) { return predicate.type == DBJoinPred::kJoinNotEqual; });
  DBError const error =
      join.ReadEach(wanted, mayDiffer ? kWanted : kGiven, task,
                    [&](HBSerialKey<9> const&, std::vector<Given>& values) { destinations.Add(values); });
  if (error != 0) return error;
  destinations.Finish();
  auto const keep = [&](HBSerialKey<9> const& row, std::vector<Given>& values) {
    if (destinations.AreReached(values)) result.Add(row);
  };
  return ReadEach(rows, kGiven, task, keep, &wanted);
}

// 17 belongs to 0017, which is only written otherwise, unless another record has just 17; but never to A-17. Nor does it where a host may
// hide that other record, or all would have to be read for it.
DBError DBJoin::KeepOrphans(DBAbstractRidList& strangers, DBAbstractRidList& wanted, Task& task) {
  DBTableProxy const& table = mFileUser.GetTableProxy(mStep.to);
  DBFieldSpec const spec(mStep.to, mStep.predicates[0].wanted);
  DBField const field(mFileUser, spec);
  bool const canTell = mStep.predicates.size() == 1 && field.IsIndexable() &&
                       field.GetMaxRepetitions() == 1 &&
                       (!table.GetFileUser().IsRemote() || (HostWork::MayAsk(table) && IsAllSeen()));
  DBTempRidList numbers(mFileUser);
  DBRecordCursor cursor(mFileUser, mStep.to);
  cursor.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors);
  DBRidListIter rows(wanted);
  for (HBSerialKey<9> row; canTell && !strangers.IsClear() && rows.NextRid(row);) {
    DBTempDataPtr value;
    cursor.Set(row);
    if (cursor.GetData(*value, spec, field) == 0 && value->Validate(kDataNumber, true, false) == 0)
      numbers.Add(row);
  }
  DBTempRidList related(mFileUser);
  DBError error = FindNeighbours(mFileUser, mStep.to, mStep.from, numbers, related, task, true);
  strangers.AndRids(related);
  DBTempRidList others(mFileUser);
  if (error == 0) error = FindNeighbours(mFileUser, mStep.from, mStep.to, strangers, others, task, true);
  DBTempRidList owned(mFileUser);
  if (error == 0) error = FindLeading(owned, strangers, others, task);
  strangers.PruneRids(owned);
  return error;
}

// --- One field that must be equal --------------------------------------------------------------------------

DBRecordCursor DBJoin::MakeGivenCursor() const {
  constexpr unsigned kAsEngine = DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors;
  DBRecordCursor cursor(mFileUser, mStep.from);
  cursor.SetAccessFlags(static_cast<std::uint16_t>((mIsUnrestricted ? kAsEngine : 0u) | mGivenFlags));
  return cursor;
}

DBError DBJoin::FindEqual(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task) {
  constexpr std::size_t kMostKeys = 1 << 21;  // in memory at once
  DBRecordCursor cursor = MakeGivenCursor();
  DBRowReader reader(cursor);
  Projection projection(*this, mStep.predicates[0], cursor, reader);
  Given given;
  bool const isExternal = mFileUser.GetTableProxy(mStep.to).IsForeignTable();
  DBRowWalk walk(reader, rows);
  DBError error;
  for (std::uint64_t row = 0; error == 0 && walk.Next(row);) {
    if (projection.Read(given, isExternal ? &mTexts : nullptr) != 0) {
      if (DBError const loss = projection.GetLoss(); loss != 0) return loss;
    }
    if (given.keys.size() >= kMostKeys) error = FindKeys(result, given.keys, mStep.predicates[0], task);
    if (!task.Continue()) error = task.GetError();
  }
  if (error == 0) error = FindKeys(result, given.keys, mStep.predicates[0], task);
  if (error != 0 || given.longTexts.empty()) return error;
  if (given.longTexts.size() == 1) {
    DBTableProxy& table = mFileUser.GetTableProxy(mStep.to);
    error = table.NumberRecords();
    return error != 0
               ? error
               : AddMatches(result, table.GetMasterRecList(), mStep.predicates[0], given.longTexts[0], task);
  }
  if (isExternal) mTexts = given.longTexts;
  mTogether.push_back({std::move(given)});
  return FindTogether(result, task);
}

// The rows that have the first value of any given row are found at once. Then each of them is read or, where that would take longer, each
// given row is looked for in the indexes. But texts that begin alike have one key in an index: if each went through all that it has there,
// a find by the paths of a large folder would not end.
DBError DBJoin::FindTogether(DBAbstractRidList& result, Task& task) {
  constexpr std::size_t kRowsInASearch = 16;  // are read in the time that it takes
  if (mTogether.empty()) return 0;
  Destinations given(*this);
  std::vector<Keys> keys(mStep.predicates.size());
  bool hasLongTexts = false;
  for (std::vector<Given>& values : std::exchange(mTogether, {})) {
    for (std::size_t i = 0; i < keys.size(); ++i) {
      Keys const more = given.GetIndexKeys(values[i], i);
      keys[i].insert(keys[i].end(), more.begin(), more.end());
      hasLongTexts = hasLongTexts || !values[i].longTexts.empty();
    }
    given.Add(values);
  }
  given.Finish();
  mFirst = given.GetFirst();
  DBTempRidList rows(mFileUser);
  DBError error = FindKeys(rows, keys[mFirst], mStep.predicates[mFirst], task);
  for (std::size_t i = 0; i < keys.size() && hasLongTexts && error == 0; ++i) {
    if (i == mFirst) continue;
    DBTempRidList found(mFileUser);
    error = FindKeys(found, keys[i], mStep.predicates[i], task);
    rows.AndRids(found);
  }
  if (error != 0) return error;
  if (mBase || hasLongTexts ||
      static_cast<std::size_t>(rows.GetCount()) <= kRowsInASearch * given.GetRows().size()) {
    return ReadEach(rows, kWanted, task, [&](HBSerialKey<9> const& row, std::vector<Given>& values) {
      if (given.AreReached(values)) result.Add(row);
    });
  }
  std::vector<Given> values(keys.size());
  for (Destinations::Row const& row : given.GetRows()) {
    for (std::size_t i = 0; i < values.size(); ++i) values[i].keys = row[i];
    if (error == 0) error = task.Continue() ? AddRelated(result, values, task) : DBError(task.GetError());
  }
  return error;
}

// What the next record needs again: of each match field, and of all.
struct DBJoin::FewMatch {
  FewMatch(DBJoin const& join, Predicate const& predicate)
      : wanted(join.mFileUser.GetTableProxy(join.mStep.to).GetFieldCatalog(), predicate.wanted),
        given(join.mFileUser.GetTableProxy(join.mStep.from).GetFieldCatalog(), predicate.given),
        wantedSpec(join.mStep.to, predicate.wanted),
        givenSpec(join.mStep.from, predicate.given),
        matchKeys(wanted, given.GetFileUser()),
        entries(Open(wanted)) {}
  static HBPosition Open(DBField& field) {
    HBPosition index;
    DBFinderByIndex::Open(index, field, DBIndexTree::kByValue);
    return index;
  }
  bool Read(DBRecordCursor const& record, DBFieldSpec const& spec, DBField const& field, Given& read) {
    DBTempDataPtr value;
    error = 0;
    if (field.GetMaxRepetitions() != 1) return false;
    error = record.GetData(*value, spec, field);
    if (error != 0) return false;
    read.Clear();
    matchKeys.Clear();
    matchKeys.Add(*value, read);
    matchKeys.AppendTo(read.keys);
    return true;
  }
  DBField wanted;
  DBField const given;
  DBFieldSpec const wantedSpec;
  DBFieldSpec const givenSpec;
  MatchKeys matchKeys;
  DBIndexEntries entries;
  Given values;
  DBError error;  // of the last record that was read
};

struct DBJoin::Few : DBRelationWay::Prepared {
  explicit Few(DBJoin const& join) {
    for (Predicate const& predicate : join.mStep.predicates)
      matches.push_back(std::make_unique<FewMatch>(join, predicate));
  }
  std::uint64_t const drops = DBIndexTree::GetDropCount();
  std::vector<std::unique_ptr<FewMatch>> matches;
  Given found;
};

// Nearly always one record leads to a few, and an index names them: then no other lists are needed. False when
// it takes more than that; nothing is said about the result then.
bool DBJoin::FindFew(DBAbstractRidList& result, DBRecordCursor const& record, DBError& error) {
  DBTableProxy& table = mFileUser.GetTableProxy(mStep.to);
  // In another file its user may have other rights.
  if (&table.GetFileUser() != &mFileUser || &record.GetRecordFileUser() != &mFileUser) return false;
  if (mStep.predicates.empty() ||
      !std::all_of(mStep.predicates.begin(), mStep.predicates.end(),
                   [](Predicate const& predicate) { return predicate.type == DBJoinPred::kJoinEqual; }))
    return false;
  // The index does not have what this user's transactions have changed.
  if (table.HasHeldRows() || (!mIsUnrestricted && IsHidden())) return false;
  std::uint32_t const version = mFileUser.GetLocalSchemaVersion();
  // Formulas of the match field may come here again, and find nothing prepared.
  std::unique_ptr<DBRelationWay::Prepared> prepared = std::move(mStep.prepared);
  if (!prepared) prepared = std::make_unique<Few>(*this);
  Few& few = static_cast<Few&>(*prepared);
  for (auto const& match : few.matches) {
    if (match->Read(record, match->givenSpec, match->given, match->values) && match->values.longTexts.empty())
      continue;
    // Its formula may lead back to here. To read it once more would take twice as long on each level, and so for ever.
    if (match->error == kErrorTooDeep) error = match->error;
    return error != 0;
  }
  bool const isFound = std::any_of(few.matches.begin(), few.matches.end(), [&](auto const& match) {
    return FindByIndex(result, *match) && (few.matches.size() == 1 || KeepMatching(result, few, *match));
  });
  if (!isFound || few.drops != DBIndexTree::GetDropCount()) return false;
  if (!mIsUnrestricted) result.FilterByAccess(mFileUser, mStep.to);
  mFileUser.FollowSchema();
  if (mFileUser.GetLocalSchemaVersion() != version) return false;
  mStep.prepared = std::move(prepared);
  return true;
}

bool DBJoin::FindByIndex(DBAbstractRidList& result, FewMatch& match) {
  result.Clear();
  DBAbstractRidList& all = mFileUser.GetTableProxy(mStep.to).GetMasterRecList();
  for (std::string const& key : match.values.keys) {
    if (match.entries.Find(KeyOf<220>(key))) {
      if (!match.entries.HasAllRows()) return false;
      for (std::uint64_t const found : match.entries.GetRows()) {
        if (HBSerialKey<9> const related(found); all.IsSet(related)) result.Add(related);
      }
    } else if (!match.entries.HasIndex()) {
      return false;  // somebody has deleted the index meanwhile, or all records
    }
  }
  return true;
}

// Those that one field has found must have the other values, too. False when there are too many to look at each.
bool DBJoin::KeepMatching(DBAbstractRidList& result, Few& few, FewMatch const& known) {
  constexpr std::int64_t kMostRows = 16;
  if (result.GetCount() > kMostRows) return false;
  DBRecordCursor other(mFileUser, mStep.to);
  other.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors);
  DBRidListIter rows(result);
  for (HBSerialKey<9> row; rows.NextRid(row);) {
    other.Set(row);
    for (auto const& match : few.matches) {
      if (match.get() == &known) continue;
      if (!match->Read(other, match->wantedSpec, match->wanted, few.found)) return false;
      Keys const& wanted = match->values.keys;
      if (std::any_of(wanted.begin(), wanted.end(), [&](std::string const& key) {
            return std::find(few.found.keys.begin(), few.found.keys.end(), key) != few.found.keys.end();
          }))
        continue;
      result.Remove(row);
      break;
    }
  }
  return true;
}

// What the index has under them. False when there is none, or when it goes each time while it is read: a guest's does so with every
// commit of others.
bool DBJoin::FindInIndex(DBAbstractRidList& found, Keys const& keys, DBField& field, Task& task,
                         DBError& error) {
  constexpr std::size_t kAtOnce = 512;
  HBPosition index;
  for (int attempt = 0; attempt < DBIndexTree::kMostReadings; ++attempt) {
    std::uint64_t const drops = DBIndexTree::GetDropCount();
    if (!DBFinderByIndex::Open(index, field, DBIndexTree::kByValue)) return false;
    found.Clear();
    DBIndexEntries entries(index);
    DBIndexRows indexed(found);
    for (std::size_t i = 0; i < keys.size(); i += kAtOnce) {
      entries.FindEach(std::span(keys).subspan(i, std::min(kAtOnce, keys.size() - i)));
      while (entries.Next()) indexed.Add(entries);
      if (task.Continue()) continue;
      error = task.GetError();
      return true;
    }
    indexed.Finish();
    if (drops == DBIndexTree::GetDropCount()) return true;
  }
  return false;
}

DBError DBJoin::FindKeys(DBAbstractRidList& result, Keys& keys, Predicate const& predicate, Task& task) {
  if (keys.empty() && mTexts.empty()) return 0;  // as of each new record
  std::sort(keys.begin(), keys.end());
  keys.erase(std::unique(keys.begin(), keys.end()), keys.end());
  DBFieldSpec const spec(mStep.to, predicate.wanted);
  DBTableProxy& table = mFileUser.GetTableProxy(mStep.to);
  DBField field(table.GetFieldCatalog(), spec.GetFieldKey());
  DBError error;
  DBTempRidList unindexed(mFileUser);
  if (mBase) {
    unindexed.Copy(*mBase);
  } else if (DBTempRidList found(mFileUser); FindInIndex(found, keys, field, task, error)) {
    if (error != 0) return error;
    HeldKeys::AddRows(unindexed, table, field, keys, found);
    found.PruneRids(unindexed);
    result.OrRids(found);
  } else if (DBDataSource* const source = table.GetForeignDataSource()) {
    table.GetHeldRows(unindexed);
    std::vector<unistring> const texts = std::exchange(mTexts, {});
    error = source->FindValues(table.GetTableKey(), spec.GetFieldKey(), texts, unindexed);
    if (error != 0) return error;
  } else {
    unindexed.Copy(table.GetMasterRecList());
  }
  if (!unindexed.IsClear()) {
    DBTempRidList found(mFileUser);
    DBFinder finder(spec, DBFinder::kIndexMatch);
    finder.SetIgnoresPrivileges(mIsUnrestricted);
    error = DBFinderByRows(finder, mFileUser, field)
                .FindByKeys(found, unindexed, task, [&](std::string_view key) {
                  return std::binary_search(keys.begin(), keys.end(), key);
                });
    result.OrRids(found);
  }
  keys.clear();
  return error;
}

// --- Everything else ---------------------------------------------------------------------------------------

DBError DBJoin::FindRowByRow(DBAbstractRidList& result, DBAbstractRidList& rows, Task& task) {
  DBRecordCursor cursor = MakeGivenCursor();
  DBRowReader reader(cursor);
  std::vector<std::unique_ptr<Projection>> projections;
  for (Predicate const& predicate : mStep.predicates)
    projections.push_back(std::make_unique<Projection>(*this, predicate, cursor, reader));
  auto const isEqual = [](Predicate const& predicate) { return predicate.type == DBJoinPred::kJoinEqual; };
  auto const first = std::find_if(mStep.predicates.begin(), mStep.predicates.end(), isEqual);
  if (first != mStep.predicates.end()) mFirst = static_cast<std::size_t>(first - mStep.predicates.begin());
  bool const isExternal = mFileUser.GetTableProxy(mStep.to).IsForeignTable();
  // Many rows with one value in each field are looked for together. So are two where each would take a look at all that have changed.
  std::int64_t const kFewRows = mBase ? 1 : 50;
  bool const areTogether = !isExternal && rows.GetCount() > kFewRows &&
                           std::all_of(mStep.predicates.begin(), mStep.predicates.end(), isEqual);
  std::vector<Given> given(mStep.predicates.size());
  DBRowWalk walk(reader, rows);
  DBError error;
  for (std::uint64_t row = 0; error == 0 && walk.Next(row);) {
    if (!task.Continue()) return task.GetError();
    mTexts.clear();
    for (std::size_t i = 0; i < given.size(); ++i) {
      bool const isSought = isExternal && i == mFirst && first != mStep.predicates.end();
      given[i].Clear();
      if (projections[i]->Read(given[i], isSought ? &mTexts : nullptr) == 0) continue;
      if (DBError const loss = projections[i]->GetLoss(); loss != 0) return loss;
      given[i].Clear();
    }
    if (areTogether) {
      error = AddTogether(result, given, task);
    } else {
      error = AddRelated(result, given, task);
    }
  }
  return error == 0 ? FindTogether(result, task) : error;
}

// The match values of rows on one side, whoever may see them, as an index of the wanted side has them. Given rows that surely don't lead to
// wanted ones may be left out, where these are known.
template <class Action>
DBError DBJoin::ReadEach(DBAbstractRidList& rows, Side side, Task& task, Action const& action,
                         DBAbstractRidList* wanted) const {
  if (side == kGiven && CanHostProject(rows)) {
    DBError const error = ReadEachOfHost(rows, wanted, action);
    if (!HostWork::CanBeDoneHere(error)) return error;
  }
  DBRecordCursor cursor(mFileUser, side == kWanted ? mStep.to : mStep.from);
  cursor.SetAccessFlags(DBCursor::kIgnorePrivileges | DBCursor::kHideAccessErrors);
  DBRowReader reader(cursor);
  std::vector<std::unique_ptr<Projection>> projections;
  for (Predicate const& predicate : mStep.predicates) {
    DBFieldSpec const field(cursor.GetTableAliasKey(), side == kWanted ? predicate.wanted : predicate.given);
    projections.push_back(
        std::make_unique<Projection>(*this, predicate, field, std::int16_t{0}, cursor, reader));
  }
  std::vector<Given> values(projections.size());
  DBRowWalk walk(reader, rows);
  for (std::uint64_t row = 0; walk.Next(row);) {
    if (!task.Continue()) return task.GetError();
    for (std::size_t i = 0; i < values.size(); ++i) {
      values[i].Clear();
      if (projections[i]->Read(values[i]) != 0) {  // then it is no value
        if (DBError const loss = projections[i]->GetLoss(); loss != 0) return loss;
      }
    }
    action(HBSerialKey<9>(row), values);
  }
  return 0;
}

// --- Projected rows ----------------------------------------------------------------------------------------

DBError DBJoin::MakeStep(DBFileUser& fileUser, std::vector<DBJoinPred> const& predicates,
                         HBSerialKey<5> const& table, DBRelationWay::Step& step) {
  step.to = table;
  DBTableProxy& proxy = fileUser.GetTableProxy(table);
  for (DBJoinPred const& predicate : predicates) {
    DBField const wanted(proxy.GetFieldCatalog(), predicate.GetLeftField());
    if (wanted.GetDataType() == kDataNone) return kErrorNoField;
    if (wanted.GetAccessLevel() == DBField::kNoAccess) return kErrorAccessDenied;
    if (predicate.GetType() < DBJoinPred::kJoinCartesian && !wanted.HasOptions(DBField::kGlobal))
      step.predicates.push_back({predicate.GetType(), predicate.GetLeftField(), predicate.GetRightField()});
  }
  return 0;
}

// The next one.
bool DBJoin::ReadProjected(HBPosition& projected, HBKey<255>& row, std::vector<Given>& given) const {
  HBPosition fields;
  HBPosition values;
  do {
    if (projected.GetNext(row) == HBPosition::kNoNode) return false;
  } while (!fields.GetAnchor(projected, row));
  given.resize(mStep.predicates.size());
  for (std::size_t i = 0; i < given.size(); ++i) {
    given[i].Clear();
    if (!values.GetAnchor(fields, mStep.predicates[i].given)) continue;
    std::vector<HBKey<255>> cut;
    values.VisitChildren([&](HBAbstractKey const& key, HBPosition::NodeState state, std::string_view value) {
      if (state == HBPosition::kBranchNode || !value.empty()) {
        cut.emplace_back(key);
      } else {
        given[i].keys.emplace_back(DBFinderByRows::GetBytes(key));
      }
    });
    for (HBKey<255> const& key : cut) {
      unistring texts;
      values.Get(key, texts);
      for (TextIterator lines(texts, Locale()); lines.GetNextValue();)
        given[i].longTexts.push_back(lines.GetValue());
    }
  }
  return true;
}

DBError DBJoin::FindProjected(DBFileUser& fileUser, std::vector<DBJoinPred> const& predicates,
                              HBSerialKey<5> const& table, HBPosition& projected, DBAbstractRidList& result) {
  result.Clear();
  DBRelationWay::Step step;
  DBError error = MakeStep(fileUser, predicates, table, step);
  if (error != 0) return error;
  Task task(kFollowingRelations, Task::kCancellable, 0, 0);
  task.Begin();
  DBTableProxy& wanted = fileUser.GetTableProxy(table);
  // A commit may come between the index and the list of all records, as in DBRelatedSet::FindRows.
  constexpr int kAttempts = 4;
  for (int attempt = 1;; ++attempt) {
    std::uint64_t const version = wanted.GetDataVersion();
    result.Clear();
    DBJoin join(fileUser, step);
    HBPosition next(projected);
    HBKey<255> row;
    std::vector<Given> given;
    while (error == 0 && join.ReadProjected(next, row, given))
      error = task.Continue() ? join.AddRelated(result, given, task) : DBError(task.GetError());
    if (error == 0) error = join.FindTogether(result, task);
    if (error != 0) {
      result.Clear();
      return error;
    }
    result.AndRids(wanted.GetMasterRecList());
    if (attempt == kAttempts || wanted.IsForeignTable() || wanted.GetDataVersion() == version) break;
  }
  result.FilterByAccess(fileUser, table);
  return 0;
}

DBError DBJoin::LookupProjected(DBFileUser& fileUser, std::vector<DBJoinPred> const& predicates,
                                HBSerialKey<5> const& table, HBPosition& projected, bool upwards,
                                HBSerialKey<9>& row) {
  DBRelationWay::Step step;
  if (DBError const error = MakeStep(fileUser, predicates, table, step); error != 0) return error;
  if (!fileUser.MayUseTable(table)) return 0;
  Task task(kFollowingRelations, Task::kCancellable, 0, 0);
  task.Begin();
  DBJoin join(fileUser, step);
  HBKey<255> first;
  std::vector<Given> given;
  if (!join.ReadProjected(projected, first, given)) return kErrorNoMatch;
  DBTempRidList candidates(fileUser);
  candidates.Copy(fileUser.GetTableProxy(table).GetMasterRecList());
  candidates.FilterByAccess(fileUser, table);
  for (std::size_t i = 0; i < given.size(); ++i) {
    if (given[i].IsEmpty()) return kErrorNoMatch;
    DBTempRidList matching(fileUser);
    DBError const error = join.FindPredicate(matching, candidates, step.predicates[i], given[i], task);
    if (error != 0) return error;
    if (!matching.IsClear()) {
      candidates.Take(matching);
      continue;
    }
    return join.FindNearest(row, candidates, step.predicates[i].wanted, given[i], upwards, task);
  }
  return 0;
}

// The first of some rows that have the next value behind all given ones.
DBError DBJoin::FindNearest(HBSerialKey<9>& row, DBAbstractRidList& candidates, HBSerialKey<5> const& field,
                            Given const& given, bool upwards, Task& task) {
  DBTableProxy& table = mFileUser.GetTableProxy(mStep.to);
  DBField wanted(table.GetFieldCatalog(), field);
  HBKey<255> from(KNull);
  for (std::string const& one : given.keys) from = std::max<HBKey<255>>(from, KeyOf<220>(one));
  for (unistring const& text : given.longTexts) {
    HBKey<220> cut;
    DBMetaTree::MakeIndexKey(cut, TextBuffer(text), wanted);
    from = std::max<HBKey<255>>(from, cut);
  }
  DBTempRidList matching(mFileUser);
  // The index does not have what this user's transactions have changed.
  for (int i = 0; i < DBIndexTree::kMostReadings && !table.HasHeldRows(); ++i) {
    std::uint64_t const drops = DBIndexTree::GetDropCount();
    HBPosition index;
    if (!DBFinderByIndex::Open(index, wanted, DBIndexTree::kByValue)) break;
    HBKey<255> key(from);
    matching.Clear();
    index.Get(key);
    while (matching.IsClear() && (upwards ? index.GetNext(key) : index.GetPrev(key)) != HBPosition::kNoNode &&
           task.Continue() && IsMatchable(DBFinderByRows::GetBytes(key))) {
      DBRidList rows(index, key, false);
      matching.AndRids(rows, candidates);
      index.Get(key);
    }
    if (task.GetError() != 0) return task.GetError();
    if (drops != DBIndexTree::GetDropCount()) continue;
    return DBRidListIter(matching).GetFirstRid(row) ? DBError() : DBError(kErrorNoMatch);
  }
  std::string const start(DBFinderByRows::GetBytes(from));
  std::string nearest;
  auto const isBehind = [&](std::string_view a, std::string_view b) { return upwards ? a > b : a < b; };
  DBFinder const finder(DBFieldSpec(mStep.to, field), DBFinder::kIndexMatch);
  DBFinderByRows reader(finder, mFileUser, wanted);
  DBError error = reader.FindByKeys(matching, candidates, task, [&](std::string_view key) {
    if (IsMatchable(key) && isBehind(key, start) && (nearest.empty() || isBehind(nearest, key)))
      nearest = key;
    return false;
  });
  if (error == 0 && !nearest.empty())
    error =
        reader.FindByKeys(matching, candidates, task, [&](std::string_view key) { return key == nearest; });
  if (error != 0) return error;
  return DBRidListIter(matching).GetFirstRid(row) ? DBError() : DBError(kErrorNoMatch);
}

// Without a value that must be equal, an external source at least leaves out what lies beyond a number, a date or a time.
bool DBJoin::FindRangeInSource(DBAbstractRidList& found, std::vector<Given> const& given) const {
  DBTableProxy& table = mFileUser.GetTableProxy(mStep.to);
  for (std::size_t i = 0; i < given.size(); ++i) {
    Predicate const& predicate = mStep.predicates[i];
    DBDataType const type = DBField(table.GetFieldCatalog(), predicate.wanted).GetDataType();
    if (IsEquality(predicate.type) || given[i].keys.empty() || type == kDataText) continue;
    auto const [least, greatest] = std::minmax_element(given[i].keys.begin(), given[i].keys.end());
    HBKey<220> const key = KeyOf<220>(IsBelow(predicate.type) ? *greatest : *least);
    DBTempDataPtr end;
    if (IsNumberType(type)) {
      FixPt number;
      if (DBFixPtKey::Get(key, number) != FixPt::kNumber) continue;
      end->SetAsNumber(number);
    } else {
      DateTime moment;
      if (DBDateTimeKey::Get(key, moment) != DateTime::kAsTyped) continue;
      end->SetDateTime(moment, type, type);
    }
    DBData const* const limit = &*end;
    return table.GetForeignDataSource()->FindBetween(table.GetTableKey(), predicate.wanted,
                                                     IsBelow(predicate.type) ? nullptr : limit,
                                                     IsBelow(predicate.type) ? limit : nullptr, found) == 0;
  }
  return false;
}

DBError DBJoin::AddTogether(DBAbstractRidList& result, std::vector<Given> const& given, Task& task) {
  constexpr std::size_t kMost = 1 << 18;  // in memory at once
  if (std::any_of(given.begin(), given.end(), [](Given const& one) { return one.IsEmpty(); })) return 0;
  mTogether.push_back(given);
  return mTogether.size() < kMost ? DBError() : FindTogether(result, task);
}

// Rows with the same values are related to the same ones, which are looked for once. A row without a value is
// related to nothing.
DBError DBJoin::AddRelated(DBAbstractRidList& result, std::vector<Given> const& given, Task& task) {
  std::string values;
  auto const append = [&](void const* bytes, std::size_t count) {
    auto const size = static_cast<std::uint32_t>(count);
    values.append(reinterpret_cast<char const*>(&size), sizeof size);
    values.append(static_cast<char const*>(bytes), count);
  };
  for (Given const& one : given) {
    if (one.IsEmpty()) return 0;
    for (std::string const& key : one.keys) append(key.data(), key.size());
    append(nullptr, 0);
    for (unistring const& text : one.longTexts) append(text.data(), text.size() * sizeof text[0]);
    append(nullptr, 0);
  }
  if (!mKnown.insert(values).second) return 0;
  DBTableProxy& table = mFileUser.GetTableProxy(mStep.to);
  bool const hasLongTexts =
      std::any_of(given.begin(), given.end(), [](Given const& one) { return !one.longTexts.empty(); });
  if (hasLongTexts && !table.IsForeignTable() &&
      std::all_of(mStep.predicates.begin(), mStep.predicates.end(),
                  [](Predicate const& predicate) { return predicate.type == DBJoinPred::kJoinEqual; })) {
    return AddTogether(result, given, task);
  }
  DBTempRidList related(mFileUser);
  DBAbstractRidList* base = mBase ? mBase : &table.GetMasterRecList();
  if (std::vector<unistring> const texts = std::exchange(mTexts, {}); !texts.empty()) {
    DBError const error = table.GetForeignDataSource()->FindValues(
        table.GetTableKey(), mStep.predicates[mFirst].wanted, texts, related);
    if (error != 0) return error;
    table.GetHeldRows(related);
    base = &related;
  } else if (table.IsForeignTable() && FindRangeInSource(related, given)) {
    table.GetHeldRows(related);
    base = &related;
  } else if (DBError const error = table.NumberRecords(); error != 0) {
    return error;
  }
  for (std::size_t n = 0; n < given.size(); ++n) {
    std::size_t const i = n == 0 ? mFirst : n <= mFirst ? n - 1 : n;
    DBTempRidList fewer(mFileUser);
    if (DBError const error = FindPredicate(fewer, *base, mStep.predicates[i], given[i], task); error != 0)
      return error;
    related.Take(fewer);
    if (related.IsClear()) return 0;
    base = &related;
  }
  result.OrRids(*base);
  return 0;
}

// Any value of the row will do, but a row that shall differ must differ from all of them.
DBError DBJoin::FindPredicate(DBAbstractRidList& result, DBAbstractRidList& base, Predicate const& predicate,
                              Given const& given, Task& task) {
  std::span<std::string const> keys = given.keys;
  if (!IsEquality(predicate.type) && !keys.empty()) {  // the outermost one takes what the others take
    auto const [least, greatest] = std::minmax_element(keys.begin(), keys.end());
    keys = {IsBelow(predicate.type) ? &*greatest : &*least, 1};
  }
  DBTempRidList found(mFileUser);
  DBError error;
  for (std::string const& key : keys) {
    if (error == 0) error = AddMatches(found, base, predicate, KeyOf<220>(key), nullptr, task);
  }
  for (unistring const& text : given.longTexts) {
    if (error == 0) error = AddMatches(found, base, predicate, text, task);
  }
  if (predicate.type == DBJoinPred::kJoinNotEqual) {
    result.DiffRids(base, found);
  } else {
    result.Take(found);
  }
  return error;
}

DBError DBJoin::AddMatches(DBAbstractRidList& result, DBAbstractRidList& base, Predicate const& predicate,
                           unistring const& text, Task& task) {
  DBField const wanted(mFileUser.GetTableProxy(mStep.to).GetFieldCatalog(), predicate.wanted);
  HBKey<220> key;
  DBMetaTree::MakeIndexKey(key, TextBuffer(text), wanted);
  return AddMatches(result, base, predicate, key, &text, task);
}

// Those that are to differ are found as equal ones. With a text its key has been cut, and finds others, too.
DBError DBJoin::AddMatches(DBAbstractRidList& result, DBAbstractRidList& base, Predicate const& predicate,
                           HBKey<220> const& key, unistring const* text, Task& task) {
  DBFieldSpec const spec(mStep.to, predicate.wanted);
  bool const hasBegin = !IsBelow(predicate.type);
  bool const hasEnd = IsBelow(predicate.type) || IsEquality(predicate.type);
  bool const takesEqual = IsEquality(predicate.type) || predicate.type == DBJoinPred::kJoinLessOrEqual ||
                          predicate.type == DBJoinPred::kJoinGreaterOrEqual;
  std::optional<DBFinder> finder;
  if (IsEquality(predicate.type) && !text) {
    finder.emplace(spec, DBFinder::kIndexMatch);
    finder->SetBeginKey(key);
  } else {
    finder.emplace(spec, hasBegin ? key : HBKey<220>(DBMetaTree::KNullEntry),
                   hasEnd ? key : HBKey<220>(DBMetaTree::KInvalidEntry));
    if (takesEqual && hasBegin) finder->AddOptions(DBFinder::kIncludeBegin);
    if (takesEqual && hasEnd) finder->AddOptions(DBFinder::kIncludeEnd);
    if (text && hasBegin) finder->SetBeginText(*text);
    if (text && hasEnd) finder->SetEndText(*text, false);
  }
  finder->SetIgnoresPrivileges(mIsUnrestricted);
  DBTempRidList found(mFileUser);
  DBError error;
  if (constexpr std::int64_t kFew = 4; base.GetCount() < kFew) {
    // An index may have the value of half the table.
    DBField const field(mFileUser.GetTableProxy(mStep.to).GetFieldCatalog(), predicate.wanted);
    error = DBFinderByRows(*finder, mFileUser, field).Find(found, base, task);
  } else {
    error = finder->Find(mFileUser, found, base, task);
  }
  result.OrRids(found);
  return error;
}

}  // namespace Velmar
