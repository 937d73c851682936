#include "support/Error.h"

#include <mutex>

namespace Velmar {

namespace {

// The details of all living errors, by handle. An error holds a handle rather than a pointer to stay at four
// bytes. Places are zero when the library loads and need no constructor, so errors work at any time.
struct Place {
  std::atomic<std::uint32_t> holders;
  std::uint16_t nextFree;
  ExtendedError* detail;
};
constexpr std::uint32_t kMostHandles = 65535;
Place sPlaces[kMostHandles + 1];
std::mutex sPlacesMutex;
std::uint16_t sFirstFree = 0;
std::uint32_t sUsedOnce = 0;  // handles up to here have been given out before

std::uint16_t TakeHandle(ExtendedError* detail) noexcept {
  std::lock_guard lock(sPlacesMutex);
  std::uint16_t handle = sFirstFree;
  if (handle) {
    sFirstFree = sPlaces[handle].nextFree;
  } else if (sUsedOnce < kMostHandles) {
    handle = static_cast<std::uint16_t>(++sUsedOnce);
  } else {
    return 0;
  }
  sPlaces[handle].detail = detail;
  sPlaces[handle].holders.store(1, std::memory_order_relaxed);
  return handle;
}

}  // namespace

Error::Error(ExtendedError const& detail) { Set(detail); }

void Error::PrintOrigin(char const* file, int line) const noexcept {
  DebugStreamMsg() << "error " << mCode << " at " << file << ":" << line;
}

Error& Error::operator=(int code) noexcept {
  mCode = static_cast<std::int16_t>(code);
  if (mCode == 0 && mHandle) Drop();
  return *this;
}

void Error::Set(ExtendedError const& detail) {
  ExtendedError* const copy = detail.MakePtr();
  copy->AddRef();
  std::uint16_t const handle = TakeHandle(copy);
  if (!handle) copy->Release();  // the code tells enough when so many errors live
  if (mHandle) Drop();
  mCode = static_cast<std::int16_t>(detail.GetCode());
  mHandle = handle;
}

void Error::Share() const noexcept { sPlaces[mHandle].holders.fetch_add(1, std::memory_order_relaxed); }

void Error::Drop() noexcept {
  std::uint16_t const handle = std::exchange(mHandle, 0);
  Place& place = sPlaces[handle];
  if (place.holders.fetch_sub(1, std::memory_order_acq_rel) != 1) return;
  ExtendedError* const detail = place.detail;
  {
    std::lock_guard lock(sPlacesMutex);
    place.detail = nullptr;
    place.nextFree = sFirstFree;
    sFirstFree = handle;
  }
  detail->Release();
}

ExtendedError* ExtendedError::GetPtr(Error const& error) noexcept {
  return error.mHandle ? sPlaces[error.mHandle].detail : nullptr;
}

ExtendedError* ExtendedError::MakePtr() const { return new ExtendedError(*this); }
ExtendedError* ErrorString::MakePtr() const { return new ErrorString(*this); }
ExtendedError* ErrorCount::MakePtr() const { return new ErrorCount(*this); }
ExtendedError* ErrorDetail::MakePtr() const { return new ErrorDetail(*this); }

ErrorString::ErrorString(Error const& error) : ExtendedError(error.GetCode()) {
  if (auto const* const detail = dynamic_cast<ErrorString const*>(GetPtr(error))) mText = detail->mText;
}

bool ErrorDetail::Retrieve(Error const& error, std::int32_t& ordinal, std::int64_t& detail) noexcept {
  auto const* const found = dynamic_cast<ErrorDetail const*>(ExtendedError::GetPtr(error));
  if (!found) return false;
  ordinal = found->mOrdinal;
  detail = found->mDetail;
  return true;
}

}  // namespace Velmar
