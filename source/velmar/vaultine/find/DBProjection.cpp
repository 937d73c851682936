#include <map>
#include <memory>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBMetaTree.h"
#include "DBQueryProgram.h"
#include "DBRidList.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "support/BloomFilter.h"
#include "support/Task.h"
#include "support/TextIterator.h"
#include "vaultine/find/DBFieldTester.h"
#include "vaultine/find/DBFinderByRows.h"
#include "vaultine/find/DBJoin.h"
#include "vaultine/find/DBRowWalk.h"
#include "vaultine/index/KeyBytes.h"

namespace Velmar {

// A join in two halves, which may run on two machines: one writes down the keys of the match fields of its
// rows, the other looks for them in its indexes. A row 7 whose field 2 holds two values:
//     07 02 key1 = (nothing)     07 02 key2 = (nothing)
// A key that may have been cut has the texts that it stands for, each on a line.

namespace {

// The keys of all values in a text, as an index of a type and language has them.
using Keys = std::map<std::string, unistring>;
void AddKeys(DBData const& value, DBJoinFieldInfo const& info, Keys& keys) {
  if (value.IsEmpty()) return;
  Locale const locale = value.GetLocale();
  International const& rules = info.GetDataType() == kDataText
                                   ? Locale::FixedInternationals(info.GetIndexLanguage())
                                   : locale.international();
  HBKey<225> key;
  for (TextIterator values(value.GetAsText().View(), locale); values.GetNextValue();) {
    if (values.GetValueView().empty()) continue;
    DBMetaTree::MakeSortIndexKey(key, values, info.GetDataType(), &rules, DBMetaTree::kIndexValue, false, 0);
    std::string_view const bytes = DBFinderByRows::GetBytes(key);
    if (!DBJoin::IsMatchable(bytes)) continue;
    unistring& texts = keys[std::string(bytes)];
    if (info.GetDataType() == kDataText && DBFinderByRows::MayBeCut(bytes))
      texts += (texts.empty() ? unistring() : unistring(u"\r")) + values.GetValue();
  }
}

// Both machines must take the same units: each is one byte of a key.
bool PassesFilter(std::string_view key, BloomFilter* filter, bool adds) {
  if (!filter) return true;
  std::u16string units;
  for (char const byte : key) units.push_back(static_cast<unsigned char>(byte));
  if (!adds) return filter->Exists(units.data(), units.size());
  filter->Add(units.data(), units.size());
  return true;
}

class Projector {
public:
  Projector(DBRecordCursor const& record, DBRowReader& reader, std::vector<DBFieldSpec> const& specs,
            std::vector<DBJoinFieldInfo> const& infos, std::int16_t repetition, HBPosition const& position,
            HBAbstractKey const& key)
      : mRecord(record), mRows(position, key) {
    for (std::size_t i = 0; i < specs.size(); ++i)
      mFields.push_back(std::make_unique<MatchField>(record, reader, specs[i], infos[i], repetition));
  }

  DBError Add(BloomFilter* filter, bool addToFilter) {
    bool isComplete = !mFields.empty();
    for (auto const& one : mFields) {
      one->keys.clear();
      one->values.Any([&](DBData const& value) {
        AddKeys(value, one->info, one->keys);
        return false;
      });
      if (DBError const loss = one->values.GetLoss(); loss != 0) return loss;
      isComplete = isComplete && !one->keys.empty();
    }
    if (!isComplete) {
      mRows.Delete(mRecord.GetRowKey());
      return 0;
    }
    for (auto const& one : mFields) {
      HBPosition keys;
      for (auto const& [key, texts] : one->keys) {
        if (!PassesFilter(key, filter, addToFilter)) continue;
        if (!keys.IsAssociated()) {
          HBKey<15> path(mRecord.GetRowKey());
          path.Append(one->field.GetKey());
          keys.SetAnchor(mRows, path);
        }
        if (texts.empty()) {
          keys.Put(KeyOf<220>(key), nullptr, 0);
        } else {
          keys.Put(KeyOf<220>(key), texts);
        }
      }
    }
    return 0;
  }

private:
  struct MatchField {
    MatchField(DBRecordCursor const& record, DBRowReader& reader, DBFieldSpec const& spec,
               DBJoinFieldInfo const& info, std::int16_t repetition)
        : field(record.GetTableProxy().GetFieldCatalog(), spec.GetFieldKey()),
          values(record, reader, spec, field, repetition),
          info(info) {}
    DBField const field;
    DBFieldTester values;
    DBJoinFieldInfo const info;
    Keys keys;  // of the last record
  };
  DBRecordCursor const& mRecord;
  HBPosition mRows;
  std::vector<std::unique_ptr<MatchField>> mFields;
};

}  // namespace

DBJoinFieldInfo::DBJoinFieldInfo(DBField const& indexed)
    : DBJoinFieldInfo(indexed.GetDataType(),
                      indexed.GetDataType() == kDataText ? indexed.GetIndexLanguage() : Locale::Type{}) {}

DBError DBQueryProgram::CreateFieldSpecList(std::vector<DBFieldSpec>& specs,
                                            std::vector<DBJoinFieldInfo>& infos, HBSerialKey<5> const& table,
                                            DBRelation const& relation, bool side) {
  HBSerialKey<5> const& indexed = side ? relation.GetLeftTable() : relation.GetRightTable();
  DBFieldCatalog& fields = relation.GetFileUser().GetTableProxy(indexed).GetFieldCatalog();
  auto const predicates = relation.GetJoinPredicates();
  for (auto const& [number, predicate] : predicates) {
    DBField const field(fields, predicate.GetRelatedField(!side));
    if (field.GetDataType() == kDataNone) return kErrorNoMatchField;
    if (field.HasOptions(DBField::kGlobal)) continue;  // one value for the whole table tells no rows apart
    specs.emplace_back(table, predicate.GetRelatedField(side));
    infos.emplace_back(field);
  }
  return predicates.empty() ? kErrorNoRelationship : 0;
}

DBError DBJoin::Project(DBRecordCursor record, std::vector<DBFieldSpec> const& specs,
                        std::vector<DBJoinFieldInfo> const& infos, DBAbstractRidList& rows,
                        HBPosition& position, HBAbstractKey const& key, BloomFilter* filter,
                        bool addToFilter) {
  DBRowReader reader(record);
  Projector projector(record, reader, specs, infos, 0, position, key);
  Task task(kFinding, Task::kCancellable, 0, 0);
  task.Begin();
  DBRowWalk walk(reader, rows);
  DBError error;
  for (std::uint64_t row = 0; error == 0 && walk.Next(row);) {
    if (!task.Continue()) return task.GetError();
    error = projector.Add(filter, addToFilter);
  }
  return error;
}

DBError DBQueryProgram::LocalProjection(DBFileUser& fileUser, std::vector<DBFieldSpec> const& specs,
                                        std::vector<DBJoinFieldInfo> const& infos,
                                        HBSerialKey<5> const& table, DBAbstractRidList& rows,
                                        HBPosition& position, HBAbstractKey const& key, BloomFilter* filter,
                                        bool addToFilter) {
  return DBJoin::Project(DBRecordCursor(fileUser, table), specs, infos, rows, position, key, filter,
                         addToFilter);
}

DBError DBQueryProgram::LocalProjection(DBRecordCursor const& cursor, std::int16_t repetition,
                                        std::vector<DBFieldSpec> const& specs,
                                        std::vector<DBJoinFieldInfo> const& infos, HBPosition& position,
                                        HBAbstractKey const& key) {
  DBRecordCursor record(cursor);
  DBRowReader reader(record);
  return Projector(record, reader, specs, infos, repetition, position, key).Add(nullptr, false);
}

DBError DBQueryProgram::LocalJoinProjection(DBFileUser& fileUser, std::vector<DBJoinPred> const& predicates,
                                            HBSerialKey<5> const& table, HBPosition const& position,
                                            HBAbstractKey const& source, DBAbstractRidList& result,
                                            DBFilterCalc* filter) {
  HBPosition projected;
  projected.GetAnchor(position, source);
  DBError const error = DBJoin::FindProjected(fileUser, predicates, table, projected, result);
  if (error == 0) result.FilterByPortalCalc(fileUser, table, filter);
  return error;
}

DBError DBQueryProgram::LocalLookupProjection(DBFileUser& fileUser, std::vector<DBJoinPred> const& predicates,
                                              HBSerialKey<5> const& table, HBPosition const& position,
                                              HBAbstractKey const& source, DBCursor::LookupType type,
                                              HBSerialKey<9>& row) {
  HBPosition projected;
  if (!projected.GetAnchor(position, source)) return kErrorNoMatch;
  return DBJoin::LookupProjected(fileUser, predicates, table, projected, type == DBCursor::kLookupHigher,
                                 row);
}

}  // namespace Velmar
