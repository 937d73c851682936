#include "DBDataArg.h"

#include <memory>
#include <new>
#include <vector>

namespace Velmar {

namespace {
constexpr std::size_t kKeptValues = 64;
FixPt const kOne(1);

// The values that this thread kept have gone. Its thread_local objects, and the static ones of the process, may still close files.
[[gnu::tls_model("initial-exec")]] constinit thread_local bool tKeepsNoValues = false;
}  // namespace

FixPt const DBDataArg::kZero;
DBDataArg const DBDataArg::kBooleans[2] = {{FixPt(0), kDataBoolean}, {FixPt(1), kDataBoolean}};

// Values come and go with every step of a formula: each thread keeps some.
DBDataArg::Shared* DBDataArg::Take(DBFileUser const* fileUser) {
  Shared* shared = nullptr;
  if (tKeepsNoValues) {
    shared = new Shared;
  } else if (auto& kept = KeptValues(); kept.empty()) {
    kept.reserve(kKeptValues);
    shared = new Shared;
  } else {
    shared = kept.back().release();
    kept.pop_back();
    shared->references = 1;
    shared->spec = nullptr;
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
  struct Kept {
    ~Kept() { tKeepsNoValues = true; }
    std::vector<std::unique_ptr<Shared>> values;
  };
  [[gnu::tls_model("initial-exec")]] thread_local Kept kept;  // asked for all the time
  return kept.values;
}

void DBDataArg::GiveBack(Shared* shared) noexcept {
  auto* const kept = tKeepsNoValues ? nullptr : &KeptValues();
  if (!kept || kept->size() == kept->capacity()) {  // nobody is told when there is no memory for more
    delete shared;
    return;
  }
  shared->data.Clear(kDataText);
  shared->data.SetIsFindRequest(false);
  kept->emplace_back(shared);
}

void DBDataArg::Drop() noexcept {
  if (!IsShared()) {
    mNumber.Drop();
  } else if (Shared* const shared = GetShared(); --shared->references == 0) {
    GiveBack(shared);
  }
  mNumber.Forget();
  SetKind(GetType(), kNoNumber);
}

// Numbers that leave the value must not carry its kind.
FixPt const& DBDataArg::GetOtherNumber() const {
  if (IsShared()) return IsNumber() ? GetShared()->number : GetShared()->data.GetAsNumber();
  return mNumber.IsZero() ? kZero : kOne;
}

void DBDataArg::MakeNumber() noexcept {
  if (!IsNumber()) {
    if (IsShared()) Drop();
    mNumber.CopyFields(kZero);
    return;
  }
  FixPt number(GetOtherNumber());
  if (IsShared()) Drop();
  mNumber.mScale.kind = 0;
  mNumber = std::move(number);
}

void DBDataArg::MakeData(DBFileUser const* fileUser) const {
  Shared* const shared = Take(fileUser);
  DBDataType const type = GetType();
  if (IsNumber()) {
    shared->number = GetNumber();
    shared->data.SetAsNumber(shared->number, type);
    mNumber = FixPt();
    SetKind(type, 0);
  } else {
    shared->data.Clear(type == kDataNone ? kDataText : type);
  }
  SetShared(shared);
}

DBData& DBDataArg::EditData(DBFileUser const* fileUser) {
  if (!IsShared()) {
    MakeData(fileUser);
  } else if (GetShared()->references > 1) {
    Shared* const own = Take(fileUser);
    own->data = GetShared()->data;
    Drop();
    SetShared(own);
  }
  SetKind(GetType(), kShared | kNoNumber);
  GetShared()->spec = nullptr;
  return GetShared()->data;
}

void DBDataArg::Update() {
  if (!IsShared()) return;
  Shared* const shared = GetShared();
  DBDataType const type = shared->data.GetNativeType();
  SetKind(type, IsNumberType(type) ? kShared : kShared | kNoNumber);
  if (!IsNumberType(type)) return;
  shared->number = shared->data.GetAsNumber();
  shared->number.SetExtraPrecision(kGuardDigits);
}

void DBDataArg::SetNumberAs(FixPt const& number, DBDataType type, DBFileUser const* fileUser) {
  if (IsNumberType(type)) {
    SetNumber(number);
    return;
  }
  EditData(fileUser).SetAsNumber(number, type);
  SetType(type);
}

void DBDataArg::SetDateTime(DateTime const& value, DBDataType type, DBFileUser const* fileUser) {
  DBData& data = EditData(fileUser);
  if (fileUser) data.SetFileUser(fileUser);  // it may have been made of a text from elsewhere
  data.SetDateTime(value, type, type);
  SetType(type);
}

void DBDataArg::SetText(std::u16string_view text, DBFileUser const* fileUser) {
  if (IsShared() && GetShared()->references > 1) {
    // Others keep the old value, which the text may be a part of.
    Shared* const own = Take(fileUser);
    if (own->data.SetAsText(text, GetShared()->data.GetLocale()) != 0) {
      GiveBack(own);
      throw std::bad_alloc();
    }
    Drop();
    SetShared(own);
  } else {
    DBData& data = EditData(fileUser);
    if (data.SetAsText(text, data.GetLocale()) != 0) throw std::bad_alloc();
  }
  SetKind(kDataText, kShared | kNoNumber);
}

void DBDataArg::SetEmpty(DBDataType type) noexcept {
  if (IsOwner()) Drop();
  mNumber.Forget();
  SetKind(type, kNoNumber);
}

void DBDataArg::SetSpec(DBFieldSpec const* field, DBFileUser const* fileUser) {
  if (!field && !IsShared()) return;
  GetData(fileUser);
  GetShared()->spec = field;
}

}  // namespace Velmar
