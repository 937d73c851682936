#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <vector>

namespace Velmar {

// Objects that others own, in the order of their addresses. Any thread may add, remove and copy them.
template <class T>
class MutexedMap {
public:
  // False when it is there already.
  bool Add(std::shared_ptr<T> const& object) {
    std::lock_guard lock(mMutex);
    auto const [place, inserted] = mObjects.try_emplace(object.get(), object);
    if (inserted) return true;
    // An object that went without being removed can leave its address to another one.
    bool const gone = place->second.expired();
    if (gone) place->second = object;
    return gone;
  }

  // False when it was not there. Also for objects that are just being destroyed.
  bool Remove(T const* object) {
    std::lock_guard lock(mMutex);
    return mObjects.erase(object) != 0;
  }

  // Those that still exist.
  std::vector<std::shared_ptr<T>> GetCopy() const {
    std::vector<std::shared_ptr<T>> copy;
    std::lock_guard lock(mMutex);
    copy.reserve(mObjects.size());
    for (auto const& [address, object] : mObjects) {
      if (auto living = object.lock()) copy.push_back(std::move(living));
    }
    return copy;
  }

  // Under the lock, until the visitor answers false. Only for objects that are removed before they are
  // destroyed: nobody has to keep them meanwhile, but the pointer tells whether they are still to be had.
  template <class Visitor>
  void ForEach(Visitor&& visit) const {
    std::lock_guard lock(mMutex);
    for (auto const& [address, object] : mObjects) {
      if (!visit(*address, object)) return;
    }
  }

private:
  mutable std::mutex mMutex;
  std::map<T const*, std::weak_ptr<T>> mObjects;
};

}  // namespace Velmar
