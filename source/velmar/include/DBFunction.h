#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include "DBCalcScan.h"
#include "DBMemberOrdering.h"

namespace Velmar {

class DBCalcParse;
class DBCalcSolver;
class DBFunctionCatalog;

// A function that a file defines: a formula over its parameters, which all formulas of the file can use by
// its name. Stored values that it makes follow its commit and its deletion, which answer 303 while somebody works with these
// records or edits definitions. Then nothing has changed, and the edit is given up, unless Commit was told to keep it, which can
// be called again.
class VELMAR_EXPORT DBFunction : public DBCatalogMember {
public:
  DBFunction(DBFunctionCatalog& catalog, HBAbstractKey const& key);

  DBFunctionCatalog& GetFunctionCatalog() const noexcept;
  // 1300: no name for a formula, or that of a function of the engine. A name with spaces around it is refused
  // too.
  DBError ValidateName(unistring const& name) const override;
  DBError SetName(unistring const& name) override;
  unistring GetParamList(bool display) const;
  std::vector<unistring> GetParameterList() const;
  void SetParameterList(
      std::vector<unistring> const& parameters);  // its body knows them by their places until it is set again
  std::uint16_t GetArity() const;
  unistring GetPrototype() const;     // name ( first ; second )
  bool GetIsAvailableToUser() const;  // to those without full access
  void SetIsAvailableToUser(bool available);

  // The whole definition; parameters are separated as in a formula. -1: the function is not open. The remap
  // names functions that come to the file together with this one. 103: the body names a field that isn't global;
  // values of records come as parameters.
  DBError Set(unistring const& name, unistring const& parameters, Text const& body,
              DBFunctionNameRemap const* remap = nullptr);
  DBError SetBodyCalculation(unistring const& body);
  DBError GetBodyAsText(Text& body) const;  // 10: it has none any more
  DBError GetBodyCalculation(unistring& body) const;
  bool GetBody(std::string& polish, std::uint16_t& arity) const;  // as it is evaluated
  static bool ReadBody(HBPosition const& function, std::string& polish, std::uint16_t& arity);
  void StripAllCalculationText();
  bool DoRecover(Task& task, RecoverInfo& info) override;

protected:
  DBError StoreCommitted(bool deleting) override;

private:
  DBError ParseParamList(DBCalcParse& parser, unistring const& parameters,
                         DBCalcScan::Variables& variables) const;
  DBError StoreBody(DBCalcParse& parser, Text const& body, DBCalcScan::Variables& variables);
};

// The functions that people have added to the formulas of a file.
class VELMAR_EXPORT DBFunctionCatalog : public DBCatalog, public M_DBNameList, public M_DBCustomList {
public:
  DBFunctionCatalog(DBFileUser& fileUser, Locale const& locale);
  ~DBFunctionCatalog() override;

  Locale const& GetLocale() const noexcept { return mLocale; }
  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) override {
    return std::make_unique<DBFunction>(*this, key);
  }
  DBError StripAllCalculationText();
  void ClearCachedData() override;
  void ClearCachedData(HBAbstractKey const& key, DBCatalogMember const* spare) override;

  DBFunctionNames GetCalcParsingInfo(bool ignorePrivileges = false);  // those that the file user may use
  // Grows with every change.
  std::uint32_t GetStamp() const noexcept { return mStamp.load(std::memory_order_acquire); }

  // Lends a solver for formulas of the file; it comes back by itself.
  class SolverLoan {
  public:
    explicit SolverLoan(DBFunctionCatalog& catalog);
    ~SolverLoan();
    SolverLoan(SolverLoan const&) = delete;
    SolverLoan& operator=(SolverLoan const&) = delete;
    DBCalcSolver& operator*() const noexcept { return *mSolver; }
    DBCalcSolver* operator->() const noexcept { return mSolver; }

  private:
    DBFunctionCatalog& mCatalog;
    DBCalcSolver* mSolver;
  };

protected:
  DBError StoreCommitted() override;

private:
  Locale const mLocale;
  std::atomic<std::uint32_t> mStamp{1};
  std::mutex mMutex;
  std::optional<DBFunctionNames> mNames[2];  // for whoever has full access, the second ones
  std::atomic<DBCalcSolver*> mIdleSolver{nullptr};
};

}  // namespace Velmar
