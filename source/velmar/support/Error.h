#pragma once

#include <cstdint>
#include <type_traits>
#include <utility>

#include "support/Debug.h"
#include "support/ErrorCodes.h"
#include "support/RefCounted.h"
#include "support/Unistring.h"

namespace Velmar {

class ExtendedError;

// The result of an operation: a 16-bit code, 0 for success, and perhaps a detail that all copies share.
// Passed by value everywhere; 4 bytes.
class [[nodiscard]] VELMAR_EXPORT Error {
public:
  constexpr Error() noexcept = default;
  constexpr Error(int code) noexcept : mCode(static_cast<std::int16_t>(code)) {}
  // Here an error begins, and VELMAR_DEBUG=1 prints where.
  constexpr Error(ErrorCode code, char const* file = __builtin_FILE(), int line = __builtin_LINE()) noexcept
      : mCode(static_cast<std::int16_t>(code)) {
    if (!std::is_constant_evaluated() && gDebugger.IsPrintable(1)) PrintOrigin(file, line);
  }
  Error(ExtendedError const& detail);  // keeps a copy of the detail
  Error(Error const& other) noexcept : mCode(other.mCode), mHandle(other.mHandle) {
    if (mHandle) Share();
  }
  Error(Error&& other) noexcept : mCode(other.mCode), mHandle(other.mHandle) { other.mHandle = 0; }
  constexpr ~Error() {
    if (mHandle) Drop();
  }

  Error& operator=(Error const& other) noexcept {
    if (mHandle != other.mHandle) return *this = Error(other);
    mCode = other.mCode;
    return *this;
  }
  Error& operator=(Error&& other) noexcept {
    std::swap(mCode, other.mCode);
    std::swap(mHandle, other.mHandle);
    return *this;
  }
  // Replaces the code alone, so that a translated error keeps its detail; 0 drops the detail too.
  Error& operator=(int code) noexcept;

  void Set(ExtendedError const& detail);
  // Keeps the first failure: does nothing once a failure is held.
  void Set(Error const& other) noexcept {
    if (mCode == 0) *this = other;
  }

  constexpr int GetCode() const noexcept { return mCode; }
  constexpr bool IsError() const noexcept { return mCode != 0; }

  friend constexpr bool operator==(Error const& a, int code) noexcept {
    return a.mCode == static_cast<std::int16_t>(code);
  }
  friend constexpr bool operator==(Error const& a, Error const& b) noexcept {
    return a.mCode == b.mCode && a.mHandle == b.mHandle;
  }

private:
  friend class ExtendedError;
  void PrintOrigin(char const* file, int line) const noexcept;
  void Share() const noexcept;
  void Drop() noexcept;

  std::int16_t mCode = 0;
  std::uint16_t mHandle = 0;
};

// The detail behind an error. Callers ask GetPtr for it and test its dynamic type, since any kind may be
// attached.
class VELMAR_EXPORT ExtendedError : public RefCountedObj {
public:
  explicit ExtendedError(int code, int value = 0) noexcept : mCode(code), mValue(value) {}
  virtual ExtendedError* MakePtr() const;  // a heap copy without an owner

  // The detail of an error, or null. It lives as long as some copy of the error.
  static ExtendedError* GetPtr(Error const& error) noexcept;

  std::int32_t GetCode() const noexcept { return mCode; }
  std::int32_t GetValue() const noexcept { return mValue; }

protected:
  void SetCode(int code) noexcept { mCode = code; }

private:
  std::int32_t mCode;
  std::int32_t mValue;
};

// An error with a text.
class VELMAR_EXPORT ErrorString : public ExtendedError {
public:
  ErrorString(int code, unistring const& text) : ExtendedError(code), mText(text) {}
  explicit ErrorString(Error const& error);  // the error's own text, or an empty one
  ExtendedError* MakePtr() const override;

  unistring const& GetText() const noexcept { return mText; }
  void SetText(unistring const& text) { mText = text; }

private:
  unistring mText;
};

// An error with two counts, such as a length and its limit. Made as (0, 0, 0) it collects: Add keeps the
// first failure of several steps.
class VELMAR_EXPORT ErrorCount : public ExtendedError {
public:
  ErrorCount(int code, std::int32_t first, std::int32_t second)
      : ExtendedError(code), mFirst(first), mSecond(second) {}
  ExtendedError* MakePtr() const override;

  std::int32_t GetFirst() const noexcept { return mFirst; }
  std::int32_t GetSecond() const noexcept { return mSecond; }

  void Add(Error const& error) noexcept {
    mCollected.Set(error);
    SetCode(mCollected.GetCode());  // an Error made from the count alone must not read as success
  }
  Error const& GetCollected() const noexcept { return mCollected; }

private:
  std::int32_t mFirst;
  std::int32_t mSecond;
  Error mCollected;
};

// An error with an ordinal and a 64-bit detail: the byte offset of a failed read or write.
class VELMAR_EXPORT ErrorDetail : public ExtendedError {
public:
  ErrorDetail(int code, std::int32_t ordinal, std::int64_t detail)
      : ExtendedError(code), mOrdinal(ordinal), mDetail(detail) {}
  ExtendedError* MakePtr() const override;

  static bool Retrieve(Error const& error, std::int32_t& ordinal, std::int64_t& detail) noexcept;

private:
  std::int32_t mOrdinal;
  std::int64_t mDetail;
};

// Supplied by the application to report errors while an operation runs; it may change the error: 0 goes on,
// 16 tries again.
class VELMAR_EXPORT InteractiveErrorHandler {
public:
  virtual ~InteractiveErrorHandler() = default;
  virtual void Process(Error& error) = 0;
};

}  // namespace Velmar
