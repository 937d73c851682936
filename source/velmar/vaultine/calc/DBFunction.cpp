/*
 * Stores custom functions as members of a catalog, with name, parameters and a body kept both as
 * tokens and in evaluated form. Set parses the parameters first, then the body with these as its
 * variables, and writes the body before the parameter list and the name. The catalog hands parsers
 * a cached list of functions and lends out solvers. Clearing its caches raises a stamp, by which a
 * list still being built is recognized as outdated.
 */
#include "DBFunction.h"

#include "DBCalcFormula.h"
#include "DBCalcParse.h"
#include "DBCalcSolver.h"
#include "DBField.h"
#include "DBFileUser.h"
#include "support/Unicode.h"
#include "vaultine/btree/LockedReading.h"
#include "vaultine/calc/DBFunctionChange.h"
#include "vaultine/calc/DBStoredValue.h"

namespace Velmar {

// Below the node of a function: 10 its name, 20 the number of its parameters in 2 bytes, 21 their names with
// ";" between them, 24 the byte 00 for one that only those with full access may use, 23 / 05 and 23 / 06 its
// body as DBCalcFormula.cpp has it.

namespace {

constexpr HBKey<2> KArity(0x20);
constexpr HBKey<2> KParamList(0x21);
constexpr HBKey<2> KFunction(0x23);
constexpr HBKey<2> KAvailable(0x24);
constexpr int kNotOpen = -1;

}  // namespace

DBFunction::DBFunction(DBFunctionCatalog& catalog, HBAbstractKey const& key)
    : DBCatalogMember(catalog, key) {}
DBFunctionCatalog& DBFunction::GetFunctionCatalog() const noexcept {
  return static_cast<DBFunctionCatalog&>(GetParentCatalog());
}

// Serves parameter names as well, through ParseParamList, so a parameter can't be called like a
// built-in function or another function of the catalog. The function's own key is left out of the
// search, so it may keep its name.
DBError DBFunction::ValidateName(unistring const& name) const {
  if (DBError const error = NameHasLeadingTrailingSpaces(name); error != 0) return error;
  if (DBError const error = BasicValidateName(name); error != 0) return error;
  DBCalcScan const scanner(GetFunctionCatalog().GetLocale(), nullptr);
  if (!scanner.ValidateName(name, true) || DBCalcScan::IsBuiltinFunctionName(name))
    return kErrorNoFunctionName;
  return GetFunctionCatalog().IsNameUnique(name, GetKey()) ? 0 : kErrorNameInUse;
}

DBError DBFunction::SetName(unistring const& name) {
  DBError const error = ValidateName(name);
  if (error == 0) SetMemberData(KName, name);
  return error;
}

unistring DBFunction::GetParamList(bool display) const {
  unistring const stored = GetMemberData(KParamList);
  if (!display) return stored;
  unistring shown;
  for (char16_t const c : stored) shown += c == u';' ? unistring(u" ; ") : unistring(1, c);
  return shown;
}

std::vector<unistring> DBFunction::GetParameterList() const {
  std::vector<unistring> names;
  unistring const stored = GetMemberData(KParamList);
  std::size_t begin = 0;
  // Takes the names that a ";" follows; the rest is added after the loop. "a;b" gives a and b,
  // "a;" gives just a, and an empty list gives no names.
  for (std::size_t end; (end = stored.find(u';', begin)) != stored.npos; begin = end + 1)
    names.emplace_back(stored.substr(begin, end - begin));
  if (begin < stored.size()) names.emplace_back(stored.substr(begin));
  return names;
}

void DBFunction::SetParameterList(std::vector<unistring> const& parameters) {
  unistring list;
  for (unistring const& name : parameters) {
    // Compares addresses, not texts, so that a name equal to the first one still gets its
    // separator.
    if (&name != &parameters.front()) list += u';';
    list += name;
  }
  SetMemberData(KArity, HBInt16Key(static_cast<std::uint16_t>(parameters.size())));
  SetMemberData(KParamList, list);
}

// Takes the position by value, so the caller's stays where it is. A missing count, or one of
// another length, is read as 0.
static std::uint16_t ReadArity(HBPosition function) {
  HBInt16Key arity;
  bool const hasAny = function.Get(KArity, arity, 4) != HBPosition::kNoNode;
  return hasAny && arity.Length() == 3 ? arity.GetValue() : 0;
}

std::uint16_t DBFunction::GetArity() const {
  HBPosition node;
  return GetDataPos(node) ? ReadArity(node) : 0;
}

unistring DBFunction::GetPrototype() const {
  // Without parameters this is the bare name; Area with a and b gives "Area ( a ; b )".
  return GetArity() == 0 ? GetName() : unistring(GetName() + u" ( " + GetParamList(true) + u" )");
}

bool DBFunction::GetIsAvailableToUser() const {
  unsigned char value = 1;
  std::uint32_t length = 0;
  // Available is the default: a missing entry or one of another length counts as available, and
  // just a single byte 00 withholds the function.
  return !GetMemberData(KAvailable, &value, length, 1) || length != 1 || value != 0;
}

void DBFunction::SetIsAvailableToUser(bool available) {
  unsigned char const value = available;
  SetMemberData(KAvailable, &value, 1);
}

// --- Its body ----------------------------------------------------------------------------------------------

DBError DBFunction::ParseParamList(DBCalcParse&, unistring const& parameters,
                                   DBCalcScan::Variables& variables) const {
  // Both ";" and the list separator of the locale are accepted on input, while SetParameterList
  // stores ";" alone.
  char16_t const separator = GetFunctionCatalog().GetLocale().international().GetListSeparator();
  std::size_t begin = 0;
  while (begin < parameters.size()) {
    std::size_t end = begin;
    while (end < parameters.size() && parameters[end] != u';' && parameters[end] != separator) ++end;
    unistring name(parameters.substr(begin, end - begin));
    Unicode::StripLeadingSpaces(name);
    Unicode::StripTrailingSpaces(name);
    auto const place = [&](int code) {
      return DBScanError(code, static_cast<std::uint32_t>(begin), static_cast<std::uint32_t>(end));
    };
    // An empty name is allowed at the very end: "a; " yields a alone. In "a;;b" the second name is
    // empty at position 2 of 4, which gives kErrorValueExpected.
    if (name.empty()) return end == parameters.size() ? DBError() : DBError(place(kErrorValueExpected));
    if (DBError const error = ValidateName(name); error != 0) return place(error.GetCode());
    variables.push_back(name);
    begin = end + 1;
  }
  return 0;
}

// Whoever calls the function follows only what he hands it. Global fields are read as they are, and a name alone needs no value.
static bool ReadsRecords(DBFileUser& fileUser, DBCalc const& body) {
  DBCalc const* named = nullptr;
  return !body.ForEach([&](DBCalc const& node) {
    // Remembers the operand of GetFieldName so that the check below lets it pass. This relies on
    // ForEach visiting a node before its operands.
    if (node.GetOpcode() == DBCalc::kGetFieldNameOp && !node.GetOperands().empty())
      named = node.GetOperands().front().get();
    if (node.GetOpcode() != DBCalc::kDBFieldOp || &node == named) return true;
    return DBField(fileUser, node.Get<DBCalc::FieldReference>().field).HasOptions(DBField::kGlobal);
  });
}

DBError DBFunction::StoreBody(DBCalcParse& parser, Text const& body, DBCalcScan::Variables& variables) {
  DBCalc::Ptr tree;
  BufferSwapOStream tokens;
  BufferSwapOStream polish;
  std::string former;
  std::uint16_t arity = 0;
  // Read before anything is written, since the old evaluated form is compared with the new one
  // below.
  bool const hasBody = GetBody(former, arity);
  parser.SetFormerFormula(former);
  if (DBError const error = parser.DoParse(tree, body, KUnknown, &variables, &tokens); error != 0)
    return error;
  tree->Optimize();
  if (DBError const error = tree->WriteAsPolish(polish); error != 0) return error;
  HBPosition node;
  if (!GetDataPos(node, KFunction, true)) return kErrorMissing;
  // One that is there already stays, and a recovery makes only what is evaluated anew.
  bool const isStored = hasBody ? former == polish.GetBytes() : node.NodeExists(KFormula);
  // The check for record fields is passed over when the evaluated form is the same as before, or
  // when there is none but the text exists, as in a recovery. A new or changed body that reads a
  // field which is not global is refused before either form is written.
  if (!isStored && ReadsRecords(GetFileUser(), *tree)) return kErrorNoRelationship;
  node.Put(KFormula, tokens.GetBytes().data(), static_cast<std::uint32_t>(tokens.GetBytes().size()));
  node.Put(KPolish, polish.GetBytes().data(), static_cast<std::uint32_t>(polish.GetBytes().size()));
  SetDirty(true);
  return 0;
}

DBError DBFunction::Set(unistring const& name, unistring const& parameters, Text const& body,
                        DBFunctionNameRemap const* remap) {
  if (!IsOpen()) return kNotOpen;
  DBFileUser& fileUser = GetFileUser();
  DBCalcParse parser(GetFunctionCatalog().GetLocale(), &fileUser.GetTableAliasCatalog());
  DBCalcScan::Variables variables;
  if (DBError const error = ParseParamList(parser, parameters, variables); error != 0) return error;
  // A copy, because StoreBody hands `variables` to the parser as something it may change, and the
  // parameter list is written after that.
  std::vector<unistring> const names = variables;
  // It may call itself, by its new name.
  parser.GetCustomFunctions().RemoveFunction(GetKey());
  parser.GetCustomFunctions().AddFunction(name, HBSerialKey<5>(GetKey()),
                                          static_cast<std::uint16_t>(names.size()));
  if (remap) {
    parser.SetFunctionNameRemap(remap);
    for (auto const& [written, function] : remap->GetTargets()) {
      // The function itself was entered above under this name and must not be replaced by the
      // entry of the remap.
      if (function.name == name) continue;
      parser.GetCustomFunctions().RemoveFunction(function.key);
      parser.GetCustomFunctions().AddFunction(function.name, HBSerialKey<5>(function.key), function.arity);
    }
  }
  // The body comes first: if it has an error, parameter list and name are still the old ones.
  if (DBError const error = StoreBody(parser, body, variables); error != 0) return error;
  SetParameterList(names);
  return SetName(name);
}

DBError DBFunction::SetBodyCalculation(unistring const& body) {
  if (!IsOpen()) return kErrorMissing;
  DBFileUser& fileUser = GetFileUser();
  DBCalcParse parser(GetFunctionCatalog().GetLocale(), &fileUser.GetTableAliasCatalog());
  // The parameters stay as stored, so the new body is parsed with the names that the function
  // already has.
  DBCalcScan::Variables variables = GetParameterList();
  return StoreBody(parser, Text(body), variables);
}

DBError DBFunction::GetBodyAsText(Text& body) const {
  // Emptied at the start, so the caller does not keep an older text when the tokens are missing,
  // for instance after StripAllCalculationText.
  body.Reset();
  HBPosition node;
  HBKey<5> form;
  std::string tokens;
  form.Concat(KFunction, KFormula);
  if (!GetDataPos(node) || !ReadWhole(node, form, tokens)) return kErrorMissing;
  DBFileUser& fileUser = GetFileUser();
  BufferSwapIStream stream(tokens.data(), tokens.size());
  return DBCalcScan(GetFunctionCatalog().GetLocale(), &fileUser.GetTableAliasCatalog())
      .UnTokenize(body, stream, GetParameterList());
}

DBError DBFunction::GetBodyCalculation(unistring& body) const {
  Text text;
  DBError const error = GetBodyAsText(text);
  body = text.AsUnistring();
  return error;
}

bool DBFunction::GetBody(std::string& polish, std::uint16_t& arity) const {
  HBPosition node;
  return GetDataPos(node) && ReadBody(node, polish, arity);
}

// A body belongs to its parameters.
bool DBFunction::ReadBody(HBPosition const& function, std::string& polish, std::uint16_t& arity) {
  HBKey<5> body;
  body.Concat(KFunction, KPolish);
  // Arity and body are read under one lock. Read separately, a change in between could pair the
  // old number of parameters with the new body.
  return ReadLocked(function, KFunction, [&] {
    arity = ReadArity(function);
    return ReadWhole(function, body, polish);
  });
}

void DBFunction::StripAllCalculationText() {
  HBPosition node;
  // Removes the tokens and leaves the evaluated form, so the function can still be run though its
  // text can't be shown. It becomes dirty just when something was deleted.
  if (IsOpen() && GetDataPos(node, KFunction, false) && node.Delete(KFormula)) SetDirty(true);
}

// What is committed to an open catalog waits for its own commit.
DBError DBFunction::StoreCommitted(bool deleting) {
  HBPosition edited;
  DBFunctionChange change(GetFileUser());
  // The change is told the key and the edited data, or nullptr for a deletion, before the base
  // class stores the member.
  if (!GetFunctionCatalog().IsOpen() && GetAccessMode() == kAccessNormal)
    change.Add(GetKey(), !deleting && GetDataPos(edited) ? &edited : nullptr);
  return change.Store([&] { return DBCatalogMember::StoreCommitted(deleting); });
}

// A body that lost its evaluated form gets it back from its text, which belongs to the parameters.
bool DBFunction::DoRecover(Task& task, RecoverInfo& info) {
  bool repaired = DBCatalogMember::DoRecover(task, info);
  // With |= each step runs even if an earlier one has repaired something; || would skip it.
  repaired |= RecoverName(info, GetFunctionCatalog());
  HBPosition node;
  HBKey<5> evaluated;
  evaluated.Concat(KFunction, KPolish);
  if (!GetDataPos(node)) return repaired;
  repaired |= DBCalcFormula::RecoverTokens(node, KFunction, info);
  unistring body;
  // The text is needed only if the evaluated form is gone. StoreBody then finds no former body but
  // does find the tokens, and so accepts the function as already stored.
  if (node.NodeExists(evaluated) || GetBodyCalculation(body) != 0) return repaired;
  return SetBodyCalculation(body) == 0 || repaired;
}

// --- The catalog -------------------------------------------------------------------------------------------

DBFunctionCatalog::DBFunctionCatalog(DBFileUser& fileUser, Locale const& locale)
    : DBCatalog(fileUser, KGlobalFunctions, KGlobalFunctions,
                kPreloadAllMembers | kNeedMemberNameUnique | kNeedsFullAccess),  // access formulas call them
      M_DBNameList(static_cast<DBCatalog&>(*this)),
      M_DBCustomList(static_cast<DBCatalog&>(*this)),
      mLocale(locale) {}

// Frees the idle solver alone. Loans give theirs back to the catalog, so they must have ended by
// now.
DBFunctionCatalog::~DBFunctionCatalog() { delete mIdleSolver.load(); }

DBError DBFunctionCatalog::StripAllCalculationText() {
  DBMemberTypedIterator<DBFunction> functions(*this, kByKey);
  while (DBFunction* const function = functions.GetNext()) {
    // Functions are opened and committed one at a time; an error ends the loop, and those already
    // committed stay stripped.
    if (DBError const error = function->Open(); error != 0) return error;
    function->StripAllCalculationText();
    if (DBError const error = function->Commit(); error != 0) return error;
  }
  return 0;
}

DBError DBFunctionCatalog::StoreCommitted() {
  DBFunctionChange change(GetFileUser());
  // Edited members come first, then deleted ones, all in one change. With an access mode other
  // than normal nothing is added, and the catalog is stored all the same.
  for (bool const areDeleted : {false, true}) {
    if (GetAccessMode() != kAccessNormal) break;
    for (HBSerialKey<7> const& key : GetChangedMembers(areDeleted)) {
      HBPosition edited;
      change.Add(key, !areDeleted && DBFunction(*this, key).GetDataPos(edited) ? &edited : nullptr);
    }
  }
  return change.Store([&] { return DBCatalog::StoreCommitted(); });
}

void DBFunctionCatalog::ClearCachedData() {
  {
    std::lock_guard const lock(mMutex);
    for (auto& names : mNames) names.reset();
    // A solver that is on loan is not reached here, since mIdleSolver is empty for that time.
    delete mIdleSolver.exchange(nullptr, std::memory_order_acq_rel);
    // Raised under the lock, so that GetCalcParsingInfo either sees the caches emptied or notices
    // the new stamp. The base class is called after the lock is released.
    mStamp.fetch_add(1, std::memory_order_release);
  }
  DBCatalog::ClearCachedData();
}

void DBFunctionCatalog::ClearCachedData(HBAbstractKey const& key, DBCatalogMember const* spare) {
  {
    // As above, but for a single member the idle solver is kept.
    std::lock_guard const lock(mMutex);
    for (auto& names : mNames) names.reset();
    mStamp.fetch_add(1, std::memory_order_release);
  }
  DBCatalog::ClearCachedData(key, spare);
}

DBFunctionNames DBFunctionCatalog::GetCalcParsingInfo(bool ignorePrivileges) {
  std::uint32_t stamp = 0;
  // A formula that decides about access may call all of them, and its user, who may log in as another, may not.
  bool const seesAll = ignorePrivileges || GetFileUser().HasGlobalAccess();
  // Two lists are cached, one with all functions and one with those available to the user, so
  // neither is handed out for the other.
  std::optional<DBFunctionNames>& cached = mNames[seesAll];
  {
    std::lock_guard const lock(mMutex);
    if (cached) return *cached;
    stamp = GetStamp();
  }
  std::vector<DBFunctionNames::Function> known;
  DBMemberTypedIterator<DBFunction> functions(*this, kByKey);
  while (DBFunction const* const function = functions.GetNext()) {
    if (seesAll || function->GetIsAvailableToUser())
      known.push_back({function->GetName(), HBSerialKey<5>(function->GetKey()), function->GetArity()});
  }
  DBFunctionNames names(std::move(known));
  std::lock_guard const lock(mMutex);
  // The list was built without the lock. If the stamp was 7 at the start and is 8 now, the caches
  // were cleared meanwhile: the caller still gets this list, but it is not kept.
  if (stamp == GetStamp()) cached = names;
  return names;
}

DBFunctionCatalog::SolverLoan::SolverLoan(DBFunctionCatalog& catalog)
    : mCatalog(catalog), mSolver(catalog.mIdleSolver.exchange(nullptr, std::memory_order_acquire)) {
  // The slot was empty, either because no solver has been made yet or because another loan has it,
  // so this loan makes its own.
  if (!mSolver) mSolver = new DBCalcSolver(&catalog.GetFileUser());
}

DBFunctionCatalog::SolverLoan::~SolverLoan() {
  // One idle solver at most is kept. With two loans out, the first to end fills the slot, and the
  // second puts its own there and deletes the first one's.
  delete mCatalog.mIdleSolver.exchange(mSolver,
                                       std::memory_order_acq_rel);  // another loan's, when two were out
}

}  // namespace Velmar
