#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "DBData.h"

namespace Velmar {

// A value while a formula is evaluated. Numbers are kept in place; all else is a DBData that copies share
// until one of them changes. For one thread.
class VELMAR_EXPORT DBDataArg {
public:
  static constexpr int kGuardDigits = 2;  // of numbers on their way, see FixPt

  DBDataArg() noexcept = default;  // empty, of no kind
  DBDataArg(FixPt const& number, DBDataType type = kDataNumber) noexcept
      : mNumber(number), mType(type), mHasNumber(true) {}
  explicit DBDataArg(DBData const& value) { EditData(nullptr) = value; }
  DBDataArg(DBDataArg const& other) noexcept
      : mNumber(other.mNumber),
        mShared(other.mShared),
        mSpec(other.mSpec),
        mType(other.mType),
        mHasNumber(other.mHasNumber) {
    if (mShared) ++mShared->references;
  }
  DBDataArg(DBDataArg&& other) noexcept
      : mNumber(std::move(other.mNumber)),
        mShared(std::exchange(other.mShared, nullptr)),
        mSpec(other.mSpec),
        mType(other.mType),
        mHasNumber(other.mHasNumber) {}
  ~DBDataArg() {
    if (mShared) Drop();
  }
  DBDataArg& operator=(DBDataArg const& other) noexcept {
    if (this == &other) return *this;
    if (other.mShared) ++other.mShared->references;
    if (mShared) Drop();
    mNumber = other.mNumber;
    mShared = other.mShared;
    mSpec = other.mSpec;
    mType = other.mType;
    mHasNumber = other.mHasNumber;
    return *this;
  }
  DBDataArg& operator=(DBDataArg&& other) noexcept {
    if (this == &other) return *this;
    if (mShared) Drop();
    mNumber = std::move(other.mNumber);
    mShared = std::exchange(other.mShared, nullptr);
    mSpec = other.mSpec;
    mType = other.mType;
    mHasNumber = other.mHasNumber;
    return *this;
  }

  DBDataType GetType() const noexcept { return mType; }
  bool IsNumber() const noexcept { return mHasNumber; }  // by its kind; no text that looks like one
  bool IsEmpty() const { return mShared ? mShared->data.IsEmpty() : !mHasNumber || mNumber.IsEmpty(); }
  bool AsBool() const {
    return mHasNumber ? !mNumber.IsZero() && !mNumber.IsEmpty() : mShared && mShared->data.GetAsBoolean();
  }
  FixPt const& GetNumber() const { return mHasNumber || !mShared ? mNumber : mShared->data.GetAsNumber(); }

  // Texts of numbers and dates follow the locale of the file.
  DBData const& GetData(DBFileUser const* fileUser) const;
  Text const& GetText(DBFileUser const* fileUser) const { return GetData(fileUser).GetAsText(); }
  // Its own, to be changed; then Update.
  DBData& EditData(DBFileUser const* fileUser);
  void Update();

  // The place for the result of arithmetic.
  FixPt& TakeNumber() noexcept {
    if (mShared) Drop();
    mSpec = nullptr;
    mType = kDataNumber;
    mHasNumber = true;
    return mNumber;
  }
  void SetNumber(FixPt const& number) { TakeNumber() = number; }
  void SetBool(bool value) {
    TakeNumber() = FixPt(value ? 1 : 0);
    mType = kDataBoolean;
  }
  void SetToNaN() { TakeNumber().SetToNaN(); }
  void SetNumberAs(FixPt const& number, DBDataType type,
                   DBFileUser const* fileUser);  // the number behind a date or time
  void SetDateTime(DateTime const& value, DBDataType type, DBFileUser const* fileUser);
  void SetText(std::u16string_view text, DBFileUser const* fileUser);
  void SetEmpty(DBDataType type = kDataNone) noexcept;

  // The field that it was read from, or null. Belongs to the program that read it.
  DBFieldSpec const* GetSpec() const noexcept { return mSpec; }
  void SetSpec(DBFieldSpec const* field) noexcept { mSpec = field; }

private:
  struct Shared {
    DBData data;
    std::uint32_t references = 1;
  };
  static std::vector<std::unique_ptr<Shared>>& KeptValues();
  static Shared* Take(DBFileUser const* fileUser);
  static void GiveBack(Shared* shared) noexcept;
  void Drop() noexcept {
    if (--mShared->references == 0) GiveBack(mShared);
    mShared = nullptr;
  }

  FixPt mNumber;
  mutable Shared* mShared = nullptr;  // of a number: its text
  DBFieldSpec const* mSpec = nullptr;
  DBDataType mType = kDataNone;
  bool mHasNumber = false;
};

}  // namespace Velmar
