#include "vaultine/calc/DBFieldSources.h"

#include <algorithm>
#include <string>

#include "DBCalc.h"
#include "DBCalcFormula.h"
#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBFunction.h"
#include "DBKeys.h"
#include "DBTableProxy.h"
#include "support/Streams.h"
#include "vaultine/schema/DBDepend.h"
#include "vaultine/schema/DBRelationWay.h"

namespace Velmar {

namespace {

// What the function Get is asked for; DBOpcodes.cpp has the numbers of all.
constexpr std::uint16_t kUUID = 1101;
constexpr std::uint16_t kUUIDNumber = 1122;

template <class T>
bool AddOnce(std::vector<T>& list, T const& item) {
  bool const isNew = std::find(list.begin(), list.end(), item) == list.end();
  if (isNew) list.push_back(item);
  return isNew;
}

// The variable that a node sets. Null: it sets none, or makes the new value of the former one, which others may have set.
DBCalc const* GetNewVariable(DBCalc const& node) {
  if (node.GetOperands().size() < 3) return nullptr;
  DBCalc const* const value = node.GetOperands()[0].get();
  DBCalc const* const variable = node.GetOperands()[2].get();
  if (!value || !variable || variable->GetOpcode() != DBCalc::kDBScopedVarOp) return nullptr;
  bool const isNew = value->ForEach([&](DBCalc const& used) {
    return used.GetOpcode() != DBCalc::kDBScopedVarOp ||
           !used.Get<unistring>().CaseInsensitiveEqual(variable->Get<unistring>());
  });
  return isNew ? variable : nullptr;
}

}  // namespace

// What was met on the way through a formula and all functions that it calls.
struct DBFieldSources::Calls {
  std::vector<HBSerialKey<5>> functions;  // each is followed once
  std::vector<unistring> assigned;        // variables that it has set itself, and so doesn't get from others
  bool isFunction = false;                // the way is in one, whose fields are in no list of dependencies
};

DBFieldSources::DBFieldSources(DBFileUser& fileUser, DBCalcFormula const& formula) {
  Calls calls;
  calls.isFunction = true;  // nothing else tells of its fields
  Follow(fileUser, formula.GetPolish(), calls);
}

bool DBFieldSources::MayReadVariables() {
  bool dependsOnOthers = false;
  std::string changes;
  for (std::size_t i = 0; i < mFields.size(); ++i) {
    DBField const field(*mFields[i].first, mFields[i].second);
    if (!field.HasOptions(DBField::kUnstored)) continue;
    dependsOnOthers = dependsOnOthers || field.HasOptions(DBField::kForeignData);
    FollowWays(field, changes);
    FollowFormula(field);
  }
  return dependsOnOthers || mFindsByName || !mVariables.empty();
}

std::uint64_t DBFieldSources::CountRecordChanges() const {
  std::uint64_t changes = 0;
  for (auto const& [names, field] : mFields) {
    DBTableProxy const& table = names->GetTableProxy(field.GetTableKey());
    if (!table.HasOwnRecords()) changes += table.GetDataVersion();
  }
  return changes;
}

std::string DBFieldSources::GetVariables() const {
  constexpr std::uint32_t kShortText = 1000;
  std::string values;
  for (auto const& [fileUser, name] : mVariables) {
    DBVarMap const& variables =
        name.starts_with(u"$$") ? fileUser->GetGlobalVars() : fileUser->GetScopedVars();
    DBTempDataPtr value;
    values += '\0';  // no text has it
    if (!variables.GetVariableValue(name, *value)) continue;
    bool const isShort = value->GetAsText().GetLength() <= kShortText;
    values += isShort ? value->GetAsText().AsUnistring().ToUTF8() : std::to_string(variables.CountChanges());
  }
  return values;
}

bool DBFieldSources::IsSteady(DBCalc const& node) {
  constexpr std::uint16_t kFirstOther = 2300;
  constexpr std::uint16_t kRandomOp = 49;
  constexpr std::uint16_t kUnsteady[] = {DBCalc::kDBScopedVarOp,
                                         DBCalc::kDBFncCallOp,
                                         DBCalc::kDBTailCallOp,
                                         DBCalc::kDBPluginOp,
                                         kRandomOp,
                                         DBCalc::kGetSummaryOp,
                                         DBCalc::kGetNthRecordOp,
                                         DBCalc::kEvaluateOp,
                                         DBCalc::kGetFieldOp,
                                         DBCalc::kLookupOp,
                                         DBCalc::kLookupNextOp,
                                         DBCalc::kIsValidExpressionOp};
  // Of the account and its privilege set, and the number of the record.
  constexpr std::uint16_t kSteadySelectors[] = {1032, 1034, 1037, 1094};
  auto const isOneOf = [](auto const& list, std::uint16_t number) {
    return std::find(std::begin(list), std::end(list), number) != std::end(list);
  };
  std::uint16_t const opcode = node.GetOpcode();
  return opcode == DBCalc::kGetOp ? isOneOf(kSteadySelectors, node.Get<std::uint16_t>())
                                  : opcode < kFirstOther && !isOneOf(kUnsteady, opcode);
}

void DBFieldSources::Add(DBFileUser& names, HBAbstractKey const& table, HBAbstractKey const& field) {
  AddOnce(mFields, {&names, DBFieldSpec(table, field)});
}

void DBFieldSources::FollowWays(DBField const& field, std::string& changes) {
  DBFileUser& names = field.GetFileUser();
  HBKey<15> path;
  path.Concat(KDependencies, KRelations, field.GetKey());
  HBPosition starts;
  HBKey<255> from;
  HBKey<255> to;
  for (bool more = field.GetFieldCatalog().GetDataPos(starts, path, false);
       more && starts.GetNext(from) != HBPosition::kNoNode;) {
    HBPosition ends;
    for (bool has = ends.GetAnchor(starts, from); has && ends.GetNext(to) != HBPosition::kNoNode;) {
      auto const way = DBRelationWay::Find(names, HBSerialKey<5>(from), HBSerialKey<5>(to));
      if (!way) continue;
      changes += way->CountChanges(names);
      for (DBRelationWay::Step const& step : way->GetSteps()) {
        for (DBFieldSpec const& match : step.fields) Add(names, match.GetTableKey(), match.GetFieldKey());
      }
    }
  }
}

void DBFieldSources::FollowFormula(DBField const& field) {
  HBKey<15> path;
  path.Concat(KDependencies, KDirect, field.GetKey());
  HBPosition used;
  HBKey<255> name;
  for (bool more = field.GetFieldCatalog().GetDataPos(used, path, false);
       more && used.GetNext(name) != HBPosition::kNoNode;) {
    if (DBFieldSpec::IsPackedKey(name)) {
      DBFieldSpec const other{HBKey<15>(name)};
      Add(field.GetFileUser(), other.GetTableKey(), other.GetFieldKey());
    } else if (name < KAll) {
      Add(field.GetFileUser(), field.GetFieldCatalog().GetTableKey(), name);
    }
  }
  Calls calls;
  if (DBCalcFormula const* const formula = field.GetCalculationCode(DBField::kFieldFormula))
    Follow(field.GetFileUser(), formula->GetPolish(), calls);
}

// What no list of dependencies has: variables, and what functions read.
void DBFieldSources::Follow(DBFileUser& names, std::string_view polish, Calls& calls) {
  BufferSwapIStream stream(polish.data(), polish.size());
  DBCalc::Ptr const tree = DBCalc::ReadAsPolish(stream);
  if (!tree) return;
  tree->ForEach([&](DBCalc const& node) {
    switch (node.GetOpcode()) {
      case DBCalc::kEvaluateOp:
      case DBCalc::kGetFieldOp:
      case DBCalc::kDBGetVarRepOp:
        mFindsByName = true;
        return true;
      case DBCalc::kDBPluginOp:
        mCallsPlugin = true;
        return true;
      case DBCalc::kGetOp: {
        auto const selector = node.Get<std::uint16_t>();
        mMakesId = mMakesId || selector == kUUID || selector == kUUIDNumber;
        return true;
      }
      case DBCalc::kDBSetVariableOp:
        if (DBCalc const* const name = GetNewVariable(node)) AddOnce(calls.assigned, name->Get<unistring>());
        return true;
      case DBCalc::kDBScopedVarOp: {
        auto const& name = node.Get<unistring>();
        bool const isOwn =
            std::find(calls.assigned.begin(), calls.assigned.end(), name) != calls.assigned.end();
        if (!isOwn) AddOnce(mVariables, {&names, name});
        return true;
      }
      case DBCalc::kDBFieldOp:
      case DBCalc::kDBFieldRefOp:
        if (calls.isFunction) {
          DBFieldSpec const& field = node.Get<DBCalc::FieldReference>().field;
          Add(names, field.GetTableKey(), field.GetFieldKey());
        }
        return true;
      case DBCalc::kDBFncCallOp:
      case DBCalc::kDBTailCallOp: {
        std::string body;
        std::uint16_t arity = 0;
        auto const& function = node.Get<HBSerialKey<5>>();
        if (!AddOnce(calls.functions, function) ||
            !DBFunction(names.GetFunctionCatalog(), function).GetBody(body, arity))
          return true;
        bool const isFunction = std::exchange(calls.isFunction, true);
        Follow(names, body, calls);
        calls.isFunction = isFunction;
        return true;
      }
      default:
        return true;
    }
  });
}

}  // namespace Velmar
