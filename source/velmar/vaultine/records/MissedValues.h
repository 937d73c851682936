#pragma once

#include <algorithm>
#include <utility>

#include "DBFile.h"
#include "DBFileUser.h"
#include "DBSessionInfo.h"
#include "DBTableProxy.h"
#include "vaultine/schema/DBRelationWay.h"

namespace Velmar {

// A host goes by the account of his guest, and keeps back what that neither sees nor needs. A script there may do more than its user, and a
// rule of another file reads what the host doesn't know to be needed: they get an error then, and don't take for empty what isn't here.
struct MissedValues {
  // While a thread follows a relationship. A host knows those of all its files, and sends what they compare, also of records that it hides.
  class MatchFields {
  public:
    MatchFields(DBFileUser const& fileUser, DBRelationWay::Step const& step) noexcept
        : mFileUser(fileUser), mStep(step), mFormer(std::exchange(sCurrent, this)) {}
    ~MatchFields() { sCurrent = mFormer; }
    MatchFields(MatchFields const&) = delete;
    MatchFields& operator=(MatchFields const&) = delete;
    static bool AreSent(DBTableProxy const& table, HBSerialKey<5> const& field) {
      return sCurrent && sCurrent->Has(table, field);
    }

  private:
    bool Has(DBTableProxy const& table, HBSerialKey<5> const& field) const {
      auto const& compared = mStep.predicates;
      return &mFileUser.GetTableProxy(mStep.to) == &table && mFileUser.IsRemote() &&
             mFileUser.GetMainFile()->GetConnection() == table.GetFileUser().GetMainFile()->GetConnection() &&
             std::any_of(compared.begin(), compared.end(),
                         [&](DBRelationWay::Predicate const& one) { return one.wanted == field; });
    }
    static inline constinit thread_local MatchFields const* sCurrent = nullptr;
    DBFileUser const& mFileUser;
    DBRelationWay::Step const& mStep;
    MatchFields const* const mFormer;
  };

  // Whether somebody reads the file just now with more rights than its host knows of.
  static bool MayMiss(DBFileUser const& fileUser) {
    DBFileUser const* const ruleOf = DBSessionInfo::Get().ruleOf;
    return ruleOf ? ruleOf != &fileUser : fileUser.IsGivenFullAccess();
  }
  // Whether the host may have values of a field that aren't here: of one record, or of any. KUnknown: whole records.
  static bool Has(DBTableProxy const& table, HBSerialKey<5> const& field,
                  HBSerialKey<9> const* row = nullptr) {
    DBFileUser const& fileUser = table.GetFileUser();
    if (!MayMiss(fileUser) || !fileUser.IsRemote() || table.HasOwnRecords() || table.IsForeignTable())
      return false;
    // Unless no record of the table comes at all.
    if (!(field == KUnknown) && MatchFields::AreSent(table, field)) return Has(table, KUnknown);
    if (!DBSessionInfo::Get().ruleOf)
      return fileUser.GetAllAccess() == DBFileUser::kFullAccessSet && sAsk(table, field, row);
    DBSessionInfo::OwnRights const own;
    return sAsk(table, field, row);
  }
  static inline bool (*sAsk)(DBTableProxy const& table, HBSerialKey<5> const& field,
                             HBSerialKey<9> const* row) = nullptr;  // is there with the hosts
};

}  // namespace Velmar
