#include "support/Notification.h"

#include <algorithm>

namespace Velmar {

void NotificationSubject::Register(NotificationObserver* observer) {
  std::lock_guard const lock(mMutex);
  if (std::find(mObservers.begin(), mObservers.end(), observer) == mObservers.end())
    mObservers.push_back(observer);
}

void NotificationSubject::UnRegister(NotificationObserver* observer) {
  std::lock_guard const lock(mMutex);
  std::erase(mObservers, observer);
}

void NotificationSubject::Notify() {
  std::lock_guard const lock(mMutex);
  for (NotificationObserver* const observer : std::vector(mObservers)) {
    // Another one may have unregistered it meanwhile.
    if (std::find(mObservers.begin(), mObservers.end(), observer) != mObservers.end())
      observer->Notified(*this);
  }
}

}  // namespace Velmar
