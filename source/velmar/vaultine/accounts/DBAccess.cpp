#include "DBCursor.h"
#include "DBFileUser.h"
#include "DBPrivileges.h"
#include "DBRidList.h"
#include "DBRowSet.h"
#include "DBSessionInfo.h"
#include "DBTableProxy.h"
#include "vaultine/calc/DBExternalHost.h"

namespace Velmar {

// What a privilege set says of one table, or of all others, lies at a node:
//   02        the row levels of create, view, edit and delete, two bits each from the top, and in the low two
//             bits of a second byte the level of fields
//   06 to 09  the formulas of create, view, edit and delete, where their level is 2; see DBCalcFormula.cpp
// In the read-only set 02 holds 10 03: all records may be viewed and nothing else, and all their fields.

namespace {

constexpr HBKey<2> KLevels(0x02);
constexpr int kSelectorCount = 4;

HBKey<30> CreatedRowPath(HBSerialKey<5> const& table, HBSerialKey<9> const& row) noexcept {
  HBKey<30> path;
  path.Concat(table, KAccess, row);
  return path;
}

}  // namespace

// A formula that several threads ask about their records. Each has one of its own for the time, and leaves it
// to the next.
class DBAccess::Formula {
public:
  explicit Formula(RefCountedObjPtr<DBCalcFormula> const& stored) : mStored(stored) {}
  DBCalcFormula const& Get() const noexcept { return *mStored; }

  bool IsTrue(DBCursor const& cursor) {
    RefCountedObjPtr<DBCalcFormula> mine;
    {
      std::lock_guard const lock(mMutex);
      std::swap(mine, mIdle);
    }
    if (!mine) mine = new DBCalcFormula(*mStored);
    // What it reads is not for the user, so nobody asks again.
    DBSessionInfo::Rule const mayReadAll(cursor.GetRecordFileUser());
    DBTempDataPtr result;
    DBError const error = mine->Solve(*result, &cursor, nullptr, nullptr, nullptr, nullptr);
    // A guest may have the file that isn't open here, and see more records by it.
    if (error == kErrorFileClosed) DBExternalHost::NoteMissing();
    bool const isTrue = error == 0 && result->GetAsBoolean();
    std::lock_guard const lock(mMutex);
    std::swap(mine, mIdle);
    return isTrue;
  }

private:
  RefCountedObjPtr<DBCalcFormula> const mStored;  // is never evaluated itself
  std::mutex mMutex;
  RefCountedObjPtr<DBCalcFormula> mIdle;
};

HBKey<2> DBAccess::GetFormulaKey(Selector selector) noexcept { return HBKey<2>(6 + selector); }

// Temporary tables belong to whoever uses them.
DBAccess::DBAccess(DBFileUser const& fileUser, HBSerialKey<5> const& table) {
  if (IsTempTableKey(table) || table == KUnknown) {
    mRows.fill(kAllRows);
    mFields = DBAccessLevel::kReadWrite;
  } else if (DBPrivileges const* const privileges = fileUser.GetPrivileges();
             privileges && fileUser.HasFile()) {
    *this = privileges->GetTableAccess(table);
  }
  mFileUser = &fileUser;
}

void DBAccess::Load(HBPosition& node, DBFileUser const& fileUser) {
  unsigned char levels[3] = {};
  std::uint32_t length = 0;
  if (node.Get(KLevels, levels, length, sizeof levels) == HBPosition::kNoNode || length != 2) {
    levels[0] = 0;
    levels[1] = 1;
  }
  for (int i = 0; i < kSelectorCount; ++i) {
    auto level = static_cast<RowLevel>(levels[0] >> (6 - 2 * i) & 3);
    mFormulas[i].reset();
    if (level == kLimitedRows) {
      RefCountedObjPtr<DBCalcFormula> const formula =
          DBCalcFormula::Get(fileUser, node, GetFormulaKey(static_cast<Selector>(i)));
      if (formula && formula->HasCalculation()) mFormulas[i] = std::make_shared<Formula>(formula);
    }
    if (level > kAllRows && !mFormulas[i]) level = kNoRows;
    mRows[i] = level;
  }
  mFields = static_cast<DBAccessLevel>(levels[1] & 3);
  mFileUser = nullptr;
}

void DBAccess::Save(HBPosition& node) const {
  unsigned char levels[3] = {};
  std::uint32_t length = 0;
  node.Get(KLevels, levels, length, sizeof levels);
  levels[0] = static_cast<unsigned char>(mRows[kCreate] << 6 | mRows[kView] << 4 | mRows[kEdit] << 2 |
                                         mRows[kDelete]);
  levels[1] = static_cast<unsigned char>((levels[1] & 0xFC) | (static_cast<int>(mFields) & 3));
  node.Put(KLevels, levels, 2);
}

void DBAccess::UpdateCRC(CRCContext& context) const {
  unsigned char const levels[] = {mRows[kCreate], mRows[kView], mRows[kEdit], mRows[kDelete],
                                  static_cast<unsigned char>(mFields)};
  context.Update(levels, sizeof levels);
  for (int i = 0; i < kSelectorCount; ++i) {
    if (mRows[i] == kLimitedRows && mFormulas[i]) mFormulas[i]->Get().UpdateCRC(context);
  }
}

bool operator==(DBAccess const& a, DBAccess const& b) noexcept {
  if (a.mFields != b.mFields || a.mRows != b.mRows) return false;
  for (int i = 0; i < kSelectorCount; ++i) {
    if (a.mRows[i] != DBAccess::kLimitedRows || a.mFormulas[i] == b.mFormulas[i]) continue;
    if (!a.mFormulas[i] || !b.mFormulas[i] || !(a.mFormulas[i]->Get() == b.mFormulas[i]->Get())) return false;
  }
  return true;
}

// --- What it allows ----------------------------------------------------------------------------------------

DBCalcFormula const* DBAccess::GetAccessFilter(Selector selector) const noexcept {
  return mFormulas[selector] ? &mFormulas[selector]->Get() : nullptr;
}

bool DBAccess::HasGlobalAccess() const { return mFileUser && mFileUser->HasGlobalAccess(); }
DBAccess::RowLevel DBAccess::GetRowAccessLevel(Selector selector) const {
  return HasGlobalAccess() ? kAllRows : mRows[selector];
}

bool DBAccess::HasAnyAccess() const { return HasGlobalAccess() || mRows != std::array<RowLevel, 4>{}; }

bool DBAccess::HasRowAccess(Selector selector, DBCursor const* cursor) const {
  DBFileUser const* const fileUser = mFileUser ? mFileUser : cursor ? &cursor->GetRecordFileUser() : nullptr;
  if ((fileUser && fileUser->HasGlobalAccess()) || mRows[selector] == kAllRows) return true;
  if (!fileUser || !cursor) return false;
  if (AllowsRow(selector, *cursor)) return true;
  return (selector == kView || selector == kEdit) && mRows[kCreate] == kAllRows &&
         WasCreatedHere(*fileUser, *cursor);
}

bool DBAccess::AllowsRow(Selector selector, DBCursor const& cursor) const {
  return mRows[selector] == kAllRows ||
         (mRows[selector] == kLimitedRows && mFormulas[selector] && mFormulas[selector]->IsTrue(cursor));
}

// The records that a file user has created are noted in its temporary file, below their table and 17.
void DBAccess::NoteCreatedRow(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                              HBSerialKey<9> const& row) {
  // The host of a guest notes those of his scripts, too.
  bool const isOfScript = fileUser.IsGivenFullAccess() && fileUser.IsRemote();
  if ((!fileUser.HasGlobalAccess() || isOfScript) && fileUser.GetTempFile())
    HBPosition(fileUser.GetTempFile(), KNull).Put(CreatedRowPath(table, row), nullptr, 0);
}

void DBAccess::AddCreatedRows(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                              DBAbstractRidList& rows) {
  AddCreatedRows(HBPosition(fileUser.GetTempFile(), KNull), table, rows);
}
void DBAccess::AddCreatedRows(HBPosition const& notes, HBSerialKey<5> const& table, DBAbstractRidList& rows) {
  HBKey<15> path(table);
  path.Append(KAccess);
  HBPosition created;
  HBSerialKey<9> row;
  if (!created.GetAnchor(notes, path)) return;
  while (created.GetNext(row) != HBPosition::kNoNode) rows.Add(row);
}

void DBAccess::ForgetCreatedRow(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                HBSerialKey<9> const& row) {
  HBPosition(fileUser.GetTempFile(), KNull).Delete(CreatedRowPath(table, row));
}

bool DBAccess::WasCreatedHere(DBFileUser const& fileUser, DBCursor const& cursor) {
  return cursor.GetRowSet() &&
         WasCreatedHere(fileUser, cursor.GetRowSet()->GetTableProxy().GetTableKey(), cursor.GetRowKey());
}

bool DBAccess::WasCreatedHere(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                              HBSerialKey<9> const& row) {
  return fileUser.GetTempFile() && WasCreatedHere(HBPosition(fileUser.GetTempFile(), KNull), table, row);
}
bool DBAccess::WasCreatedHere(HBPosition const& notes, HBSerialKey<5> const& table,
                              HBSerialKey<9> const& row) {
  return HBPosition(notes).NodeExists(CreatedRowPath(table, row));
}

}  // namespace Velmar
