#pragma once

#include <atomic>
#include <cstdint>
#include <utility>

#include "support/Export.h"

namespace Velmar {

// Base of objects that several owners share. The count is atomic: references are taken and given back on
// any thread, and the last one destroys the object.
class VELMAR_EXPORT RefCountedObj {
public:
  // With `owned` the maker holds the first reference; without it the first RefCountedObjPtr does.
  explicit RefCountedObj(bool owned = false) noexcept : mRefCount(owned ? 1 : 0) {}
  // A copy is an object of its own, with no owner yet.
  RefCountedObj(RefCountedObj const&) noexcept : mRefCount(0) {}
  RefCountedObj& operator=(RefCountedObj const&) noexcept { return *this; }

  virtual void DestroyObject() const { delete this; }
  virtual ~RefCountedObj() = default;

  void AddRef() const noexcept { mRefCount.fetch_add(1, std::memory_order_relaxed); }
  void Release() const {
    if (mRefCount.fetch_sub(1, std::memory_order_acq_rel) == 1) DestroyObject();
  }
  std::int32_t GetRefCount() const noexcept { return mRefCount.load(std::memory_order_acquire); }

private:
  mutable std::atomic<std::int32_t> mRefCount;
};

// Holds one reference to a RefCountedObj, or none.
template <class T>
class RefCountedObjPtr {
public:
  constexpr RefCountedObjPtr() noexcept = default;
  constexpr RefCountedObjPtr(std::nullptr_t) noexcept {}
  RefCountedObjPtr(T* object) noexcept : mObject(object) {
    if (mObject) mObject->AddRef();
  }
  RefCountedObjPtr(RefCountedObjPtr const& other) noexcept : RefCountedObjPtr(other.mObject) {}
  RefCountedObjPtr(RefCountedObjPtr&& other) noexcept : mObject(std::exchange(other.mObject, nullptr)) {}
  template <class U>
  RefCountedObjPtr(RefCountedObjPtr<U> const& other) noexcept : RefCountedObjPtr(other.get()) {}
  ~RefCountedObjPtr() {
    if (mObject) mObject->Release();
  }

  RefCountedObjPtr& operator=(RefCountedObjPtr other) noexcept {
    std::swap(mObject, other.mObject);
    return *this;
  }
  void reset() noexcept { *this = RefCountedObjPtr(); }

  T* get() const noexcept { return mObject; }
  T& operator*() const noexcept { return *mObject; }
  T* operator->() const noexcept { return mObject; }
  explicit operator bool() const noexcept { return mObject != nullptr; }
  friend bool operator==(RefCountedObjPtr const& a, RefCountedObjPtr const& b) noexcept {
    return a.mObject == b.mObject;
  }
  friend bool operator==(RefCountedObjPtr const& a, T const* b) noexcept { return a.mObject == b; }

private:
  T* mObject = nullptr;
};

}  // namespace Velmar
