/*
 * Gathers the values of a field on a host and fetches them from a guest. The guest's side first
 * decides whether the host can know the same values, then sends a small program, runs it and reads
 * the answer; if that can't be done, the caller gathers the values itself. The host's side runs
 * the instruction and writes values and count under the key that the guest chose. A second,
 * smaller question asks only whether one value exists, for users who may not see the field. Both
 * sides must agree on operands, on the order of the fields and on the stored form.
 */
#include <algorithm>
#include <optional>

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBQueryProgramRunner.h"
#include "DBSessionInfo.h"
#include "DBTableProxy.h"
#include "DBTaskKind.h"
#include "DBUserAccount.h"
#include "HBStreams.h"
#include "support/Task.h"
#include "vaultine/find/DBFinderByRows.h"
#include "vaultine/find/DBFinds.h"
#include "vaultine/find/DBProgramOperands.h"
#include "vaultine/find/HostWork.h"
#include "vaultine/schema/DBRelationWay.h"
#include "vaultine/valuelists/DBFieldValues.h"

namespace Velmar {

// Both ends of a value list that a host gathers for its guest. The answer has
//     00    for each value, as a stream: the row and the entry where it was found, its text, and that of the other field, if any
//     FF    how many there are, in 8 bytes; negative when there are more
// A guest that wants them in the order of the other field names that one first, and says so (KSortsByOther): then each pair of values
// comes once.

namespace {

bool BeginsWith(HBAbstractKey const& entry, HBAbstractKey const& beginning, DBDataType type) {
  // An empty beginning fits each entry. Text is compared by the bytes of its index key; other
  // types have no beginnings, so the entry must be equal.
  if (beginning.IsEmpty()) return true;
  return type == kDataText ? DBFinderByRows::GetBytes(entry).starts_with(DBFinderByRows::GetBytes(beginning))
                           : entry == beginning;
}

}  // namespace

// --- At the host -------------------------------------------------------------------------------------------

DBError DBQueryProgram::CreateValueListEx(DBSession& session, HBPosition& instruction) {
  // Held until the method returns; without it the work is turned down.
  HostWork::Place const work;
  if (!work) return kErrorNotAvailable;
  Operands const operands(session, instruction, KNull, Operands::kNoSource);
  if (operands.error != 0) return operands.error;
  HBKey<255> const otherTable = ReadProgramKey(instruction, KOperand2);
  HBKey<255> const otherField = ReadProgramKey(instruction, KOperand3);
  HBKey<255> const beginning = ReadProgramKey(instruction, KPrefixKey);
  std::uint8_t byValue = 0;
  std::uint8_t sortsByOther = 0;
  std::uint8_t language = 0;
  std::uint32_t most = 0;
  instruction.GetSwapped(KOperand1, byValue);
  instruction.GetSwapped(KSortsByOther, sortsByOther);
  instruction.GetSwapped(KLocaleType, language);
  instruction.GetSwapped(KRowLimit, most);
  // The guest sends the limit only together with a prefix, which may be empty, so the prefix node
  // tells that there is a limit.
  bool const hasLimit = instruction.NodeExists(KPrefixKey);
  // Table and field keys have at most five bytes, and the longer ones are turned away before
  // HBSerialKey<5> is built from them.
  if (otherTable.Length() > 5 || otherField.Length() > 5) return kRefused;
  bool const hasOther = !otherTable.IsEmpty() && !otherField.IsEmpty();
  DBFieldValuesSpec spec;
  spec.primary = DBFieldSpec(operands.table, ReadProgramKey(instruction, KFieldKey));
  if (hasOther) spec.secondary = DBFieldSpec(HBSerialKey<5>(otherTable), otherField);
  spec.byWord = byValue == 0;
  spec.sortsBySecondary = sortsByOther != 0 && hasOther;
  spec.language = static_cast<Locale::Type>(language);
  // The guest has named the field that it sorts by first. Swapping gives this spec the same
  // primary and secondary field as the guest's own.
  if (spec.sortsBySecondary) std::swap(spec.primary, spec.secondary);

  DBFieldValues values(*operands.fileUser, spec);
  DBDataType const type = values.GetPrimaryField().GetDataType();
  Task task(kGatheringValuesForGuest, Task::kCancellable, 0, 0);
  task.Begin();
  HBPosition answer;
  answer.SetAnchor(*this, operands.destination);
  std::int64_t count = 0;
  bool hasMore = false;
  // Half of a pair, as formulas cut texts, has no bytes here: the guest gathers such values by himself.
  bool isExact = true;
  DBError error;
  {
    // Optional, so that it can be opened anew, and in a block of its own, so that it is closed
    // before the count is written.
    std::optional<HBCharOStream> stream;
    // Starts the answer over: the old stream is closed before its node is deleted, and count and
    // limit go back with it. Visit gets it too, so a new start there leaves no values behind from
    // the one before.
    auto const begin = [&] {
      stream.reset();
      static_cast<void>(answer.Delete(KBegin));
      stream.emplace(static_cast<HBPosition const&>(answer), KBegin);
      count = 0;
      hasMore = false;
    };
    begin();
    auto const write = [&](DBFieldValues::Value const& value) {
      // ReadAnswer expects both keys before the texts, even though it doesn't use them.
      stream->PutKey(values.GetVisitedRow().GetKeyString()).PutKey(values.GetVisitedEntry().GetKeyString());
      bool const isReversed = spec.sortsBySecondary;
      // The field that the guest named first is written first. ReadAnswer swaps the two back.
      for (unistring const* const text :
           {isReversed ? &value.secondary : &value.primary, isReversed ? &value.primary : &value.secondary}) {
        if (!hasOther && text == &value.secondary) break;
        std::string const bytes = text->ToUTF8();
        // These bytes are U+FFFD, which stands in for what can't be converted. A field may also
        // hold that character itself, so only a text that doesn't come back the same makes the
        // answer inexact.
        if (bytes.find("\xEF\xBF\xBD") != std::string::npos) isExact &= unistring::FromUTF8(bytes) == *text;
        stream->PutString(bytes.data(), bytes.size());
      }
      ++count;
    };
    // Sorting by the other field needs the whole list first, so this way neither prefix nor limit
    // is applied.
    if (spec.sortsBySecondary) {
      RefCountedObjPtr<DBValueListData> all;
      error = values.Generate(all, task, nullptr);
      if (error == 0) {
        DBValueListData::Reader reader(all);
        DBFieldValues::Value value;
        while (reader.Get(static_cast<std::uint32_t>(count), value)) write(value);
      }
    } else {
      error = values.Visit(beginning, task, begin, [&](DBFieldValues::Value const& value) {
        // Visiting ends at the first entry that doesn't fit the beginning.
        if (!BeginsWith(values.GetVisitedEntry(), beginning, type)) return false;
        // Tested before writing: with a limit of 2 the third value is not written, sets hasMore
        // and stops the visit, and the count is stored as -2.
        hasMore = hasLimit && count >= std::int64_t{most};
        if (!hasMore) write(value);
        return !hasMore;
      });
    }
  }
  answer.PutSwapped(KEnd, hasMore ? -count : count);
  // An error from gathering goes first. Otherwise an inexact answer is reported as not available,
  // though it has been written.
  return error == 0 && !isExact ? DBError(kErrorNotAvailable) : error;
}

// Whether a field has a value, for a login that may enter it and not see it. With a second field only records count that have something
// there, as in a list in its order. Who may ask for which fields the host decides before.
DBError DBQueryProgram::IsInList(DBSession& session, HBPosition& instruction) {
  Operands const operands(session, instruction, KNull, Operands::kNoSource);
  if (operands.error != 0) return operands.error;
  HBKey<255> const other = ReadProgramKey(instruction, KOperand2);
  unistring entered;
  // Without a text to look for there is no question to answer.
  if (other.Length() > 5 || instruction.Get(KOperand1, entered) == HBPosition::kNoNode) return kRefused;
  // The login may not see the field, so the values are looked up under this override, which lasts
  // until the method returns.
  DBSessionInfo::AccessOverride const seesAll;
  DBFieldValuesSpec spec;
  spec.primary = DBFieldSpec(operands.table, ReadProgramKey(instruction, KFieldKey));
  spec.sortsBySecondary = !other.IsEmpty();
  // The second field is taken from the same table; IsHiddenValue doesn't ask about related ones.
  if (spec.sortsBySecondary) spec.secondary = DBFieldSpec(operands.table, other);
  DBFieldValues values(*operands.fileUser, spec);
  bool found = false;
  DBError error;
  if (spec.sortsBySecondary) {
    Task task(kGatheringValuesForGuest, Task::kCancellable, 0, 0);
    task.Begin();
    RefCountedObjPtr<DBValueListData> all;
    error = values.Generate(all, task, nullptr);
    DBValueListData::Reader reader(all);
    // The list is searched only if it could be generated.
    found = error == 0 && DBValueListData::Find(reader, entered) >= 0;
  } else {
    error = values.Has(entered, found);
  }
  // IsHiddenValue reads the answer at the same place, under KBegin.
  HBKey<255> answer(operands.destination);
  answer.Append(KBegin);
  Put(answer, found ? KTrue : KFalse);
  return error;
}

// --- Where it is asked -------------------------------------------------------------------------------------

namespace {

// Also from a script that may do more than its user, of whom alone the host knows.
bool IsKeptFromUser(DBField const& field) {
  DBFileUser const& owner = field.GetFileUser();
  // Goes by the account of the file's user, not by the privileges in force at the moment, which a
  // script may have raised.
  DBPrivileges const own(owner, DBUserAccount(owner, owner.GetUserAccountKey()).GetPrivilegesKey());
  HBSerialKey<5> const table(field.GetFieldCatalog().GetTableKey());
  // Being unable to view some of the rows is enough, since values may then be missing even from a
  // field that can be seen.
  return !own.HasGlobalAccess() &&
         (own.GetTableAccess(table).GetRowAccessLevel(DBAccess::kView) != DBAccess::kAllRows ||
          own.GetFieldAccess(table, field.GetKey()) == DBAccessLevel::kNone);
}

bool IsHiddenValue(DBFieldValues const& values, unistring const& text) {
  DBField const& field = values.GetPrimaryField();
  DBField const* const other = values.GetSpec().sortsBySecondary ? values.GetSecondaryField() : nullptr;
  DBFileUser& owner = field.GetFileUser();
  HBSerialKey<5> const table(field.GetFieldCatalog().GetTableKey());
  // The host is asked only when the file is remote and one of the fields is kept from the user.
  // Otherwise the values found here are already complete.
  if (!owner.IsRemote() || !owner.HasFile() ||
      !(IsKeptFromUser(field) || (other && IsKeptFromUser(*other))) ||
      (other && !(values.GetSpec().secondary.GetTableKey() == values.GetSpec().primary.GetTableKey())))
    return false;
  DBQueryProgramRunner runner(owner);
  DBProgramPosition& program = runner.BeginForHost();
  HBKey<20> answer;
  program.GetNextDownloadDataKey(answer);
  HBPosition instruction = program.AddInstruction(DBQueryProgram::kIsInListOp, owner, table, KNull, answer);
  instruction.Put(KFieldKey, field.GetKey());
  instruction.Put(KOperand1, text);
  if (other) instruction.Put(KOperand2, other->GetKey());
  // If the question fails, the value counts as not hidden.
  if (runner.Execute(nullptr) != 0) return false;
  HBKey<5> told(KNull);
  // The key is extended only now, because the instruction needed it as the bare destination.
  answer.Append(KBegin);
  program.GetRoot().Get(answer, told);
  return told == KTrue;
}

// What it is told has been committed. Related records are seen with their user's own changes, and may follow from his global values.
bool MayAskForValues(DBFieldValues const& values, bool evenIfHere) {
  DBFileUser& fileUser = values.GetUser();
  DBFieldValuesSpec const& spec = values.GetSpec();
  auto const isKnown = [&](DBField const& field) {
    // The request runs for one file's user, so a field of another file can't be part of it.
    return &field.GetFileUser() == &fileUser && HostWork::KnowsValues(field);
  };
  DBTableProxy const& table = fileUser.GetTableProxy(spec.primary.GetTableKey());
  DBField const* const other = values.GetSecondaryField();
  if (!HostWork::MayAsk(table) || !isKnown(values.GetPrimaryField()) || (other && !isKnown(*other)))
    return false;
  if (other && spec.secondary.GetRepetition() != 1) return false;  // the question names no other one
  if (other && !(spec.secondary.GetTableKey() == spec.primary.GetTableKey())) {
    std::vector<DBTableProxy*> const tables = fileUser.GetTableProxyList();
    // Rows held in any table may change what is related, and the host doesn't know of them yet.
    if (std::any_of(tables.begin(), tables.end(), [](DBTableProxy* each) { return each->HasHeldRows(); }))
      return false;
    auto const way = DBRelationWay::Find(fileUser, spec.primary.GetTableKey(), spec.secondary.GetTableKey());
    // Each field compared along the way must be known to the host, or it would find other related
    // records than the guest. Without a way there is nothing to check.
    for (std::size_t i = 0; way && i < way->GetSteps().size(); ++i) {
      std::vector<DBFieldSpec> const& compared = way->GetSteps()[i].fields;
      if (!std::all_of(compared.begin(), compared.end(), [&](DBFieldSpec const& field) {
            return HostWork::KnowsValues(DBField(fileUser, field));
          }))
        return false;
    }
  }
  // `evenIfHere` skips the question whether asking pays, but none of the conditions above. A list
  // in the other field's order names no single field.
  return evenIfHere || HostWork::ShouldAsk(table, spec.sortsBySecondary
                                                      ? HBSerialKey<5>(KUnknown)
                                                      : HBSerialKey<5>(values.GetPrimaryField().GetKey()));
}

DBError ReadAnswer(HBPosition& answer, bool hasOther, bool isReversed, DBFieldValues::HostAnswer& read) {
  std::int64_t count = 0;
  answer.GetSwapped(KEnd, count);
  // The sign only tells that the list was cut at the limit; the size is the count.
  read.hasMore = count < 0;
  HBCharIStream stream(static_cast<HBPosition const&>(answer), KBegin);
  for (count = std::abs(count); count > 0; --count) {
    DBFieldValues::Value& value = read.values.emplace_back();
    unsigned char key[256];
    std::string bytes;
    // The row and the entry are read to get past them, and the second overwrites the first.
    stream.GetKey(key, sizeof key);
    stream.GetKey(key, sizeof key);
    stream.GetString(bytes);
    value.primary = unistring::FromUTF8(bytes);
    // Has to agree with the host on whether there is a second field, or texts would be taken for
    // keys from the next value on.
    if (hasOther) stream.GetString(bytes);
    if (hasOther) value.secondary = unistring::FromUTF8(bytes);
    if (isReversed) std::swap(value.primary, value.secondary);
    // Checked after each value, so an answer that is too short ends the loop at once and doesn't
    // fill the list up to the announced count.
    if (stream.SwapIStream::HasFailed()) return kErrorHostLost;  // it ends before what it has announced
  }
  return 0;
}

// True means that the result stands, be it the answer or an error. False leaves the gathering to
// the caller, and after a failed attempt the answer is empty and the error 0 again.
bool AskForValues(DBFieldValues const& values, HBAbstractKey const& beginning, std::uint32_t most,
                  bool evenIfHere, DBFieldValues::HostAnswer& answer, DBError& error) {
  if (!MayAskForValues(values, evenIfHere)) return false;
  DBFileUser& fileUser = values.GetUser();
  DBFieldValuesSpec const& spec = values.GetSpec();
  bool const hasOther = values.GetSecondaryField() != nullptr;
  // The instruction names the field that gives the order first, so the two trade places here, and
  // the host swaps them back.
  DBFieldSpec const& first = spec.sortsBySecondary ? spec.secondary : spec.primary;
  DBFieldSpec const& other = spec.sortsBySecondary ? spec.primary : spec.secondary;
  DBQueryProgramRunner runner(fileUser);
  DBProgramPosition& program = runner.BeginForHost();
  HBKey<15> list;
  program.GetNextDownloadDataKey(list);
  HBPosition instruction = program.AddInstruction(DBQueryProgram::kCreateValueListExOp, fileUser,
                                                  first.GetTableKey(), KNull, list);
  instruction.Put(KFieldKey, first.GetFieldKey());
  // Sent the other way round: 1 stands for whole values, 0 for words.
  instruction.PutSwapped(KOperand1, static_cast<std::uint8_t>(!spec.byWord));
  instruction.PutSwapped(KLocaleType, static_cast<std::uint8_t>(spec.language));
  if (spec.sortsBySecondary) instruction.PutSwapped(KSortsByOther, std::uint8_t{1});
  if (hasOther) {
    instruction.Put(KOperand2, other.GetTableKey());
    instruction.Put(KOperand3, other.GetFieldKey());
  }
  // Prefix and limit go together, since the host takes the prefix node as the sign of a limit. A
  // prefix alone gets the greatest number, which stands for no limit.
  if (!beginning.IsEmpty() || most != 0) {
    constexpr std::uint32_t kAll = 0xFFFFFFFF;
    instruction.Put(KPrefixKey, beginning);
    instruction.PutSwapped(KRowLimit, most != 0 ? most : kAll);
  }
  error = runner.Execute(nullptr);
  if (error == 0) {
    HBPosition told;
    program.GetDataPosition(told, list);
    error = ReadAnswer(told, hasOther, spec.sortsBySecondary, answer);
  }
  if (!HostWork::CanBeDoneHere(error)) return true;
  // Values read before the failure must not mix with those that the caller now gathers.
  answer = {};
  error = 0;
  return false;
}

}  // namespace

// Connects DBFieldValues with the two functions above, which can't be reached by name from
// outside.
void InstallValuesOfHosts() {
  DBFieldValues::sAskHost = &AskForValues;
  DBFieldValues::sIsHiddenValue = &IsHiddenValue;
}

}  // namespace Velmar
