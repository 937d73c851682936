#pragma once

#include <mutex>
#include <vector>

#include "support/Export.h"

namespace Velmar {

class NotificationSubject;

class NotificationObserver {
public:
  virtual ~NotificationObserver() = default;
  virtual void Notified(NotificationSubject& subject) = 0;
};

// Tells its observers, on the thread that calls Notify, that it has changed. An observer unregisters itself
// before it goes; when UnRegister returns, it is not told any more.
class VELMAR_EXPORT NotificationSubject {
public:
  virtual ~NotificationSubject() = default;
  virtual void Register(NotificationObserver* observer);
  virtual void UnRegister(NotificationObserver* observer);
  virtual void Notify();

private:
  std::recursive_mutex mMutex;  // observers may register and unregister while they are told
  std::vector<NotificationObserver*> mObservers;
};

}  // namespace Velmar
