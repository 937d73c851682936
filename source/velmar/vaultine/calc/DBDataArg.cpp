#include "DBDataArg.h"

#include <memory>
#include <vector>

namespace Velmar {

namespace {
constexpr std::size_t kKeptValues = 64;
}

// Values come and go with every step of a formula: each thread keeps some.
DBDataArg::Shared* DBDataArg::Take(DBFileUser const* fileUser) {
  auto& kept = KeptValues();
  Shared* shared = nullptr;
  if (kept.empty()) {
    shared = new Shared;
  } else {
    shared = kept.back().release();
    kept.pop_back();
    shared->references = 1;
  }
  // It may come from another file.
  if (fileUser) {
    shared->data.SetFileUser(fileUser);
  } else {
    shared->data.SetLocale(Locale());
  }
  return shared;
}

std::vector<std::unique_ptr<DBDataArg::Shared>>& DBDataArg::KeptValues() {
  thread_local std::vector<std::unique_ptr<Shared>> kept;
  return kept;
}

void DBDataArg::GiveBack(Shared* shared) noexcept {
  auto& kept = KeptValues();
  if (kept.size() >= kKeptValues) {
    delete shared;
    return;
  }
  shared->data.Clear(kDataText);
  shared->data.SetIsFindRequest(false);
  kept.emplace_back(shared);
}

DBData const& DBDataArg::GetData(DBFileUser const* fileUser) const {
  if (!mShared) {
    mShared = Take(fileUser);
    if (mHasNumber) {
      mShared->data.SetAsNumber(mNumber, mType);
    } else {
      mShared->data.Clear(mType == kDataNone ? kDataText : mType);
    }
  }
  return mShared->data;
}

DBData& DBDataArg::EditData(DBFileUser const* fileUser) {
  if (!mShared) {
    GetData(fileUser);
  } else if (mShared->references > 1) {
    Shared* const own = Take(fileUser);
    own->data = mShared->data;
    Drop();
    mShared = own;
  }
  mHasNumber = false;
  mSpec = nullptr;
  return mShared->data;
}

void DBDataArg::Update() {
  if (!mShared) return;
  mType = mShared->data.GetNativeType();
  mHasNumber = IsNumberType(mType);
  if (!mHasNumber) return;
  mNumber = mShared->data.GetAsNumber();
  mNumber.SetExtraPrecision(kGuardDigits);
}

void DBDataArg::SetNumberAs(FixPt const& number, DBDataType type, DBFileUser const* fileUser) {
  if (IsNumberType(type)) {
    SetNumber(number);
    return;
  }
  EditData(fileUser).SetAsNumber(number, type);
  mType = type;
}

void DBDataArg::SetDateTime(DateTime const& value, DBDataType type, DBFileUser const* fileUser) {
  EditData(fileUser).SetDateTime(value, type, type);
  mType = type;
}

void DBDataArg::SetText(std::u16string_view text, DBFileUser const* fileUser) {
  if (mShared && mShared->references > 1) {
    // Others keep the old value, which the text may be a part of.
    Shared* const own = Take(fileUser);
    static_cast<void>(own->data.SetAsText(text, mShared->data.GetLocale()));
    Drop();
    mShared = own;
    mHasNumber = false;
    mSpec = nullptr;
  } else {
    DBData& data = EditData(fileUser);
    static_cast<void>(data.SetAsText(text, data.GetLocale()));
  }
  mType = kDataText;
}

void DBDataArg::SetEmpty(DBDataType type) noexcept {
  if (mShared) Drop();
  mHasNumber = false;
  mSpec = nullptr;
  mType = type;
}

}  // namespace Velmar
