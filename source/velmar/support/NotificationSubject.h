#pragma once

#include "support/LockableList.h"
#include "support/MsgQ.h"

namespace Velmar {

class NotificationSubject;

class VELMAR_EXPORT NotificationObserver {
public:
  virtual ~NotificationObserver() = default;
  virtual void Notified(NotificationSubject& subject) = 0;
};

// Something that others want to hear about. Observers are told on the thread that calls Notify, and never
// after UnRegister has returned; both may be called while they are told.
class VELMAR_EXPORT NotificationSubject {
public:
  virtual ~NotificationSubject() = default;
  virtual void Register(NotificationObserver* observer) { mObservers.AtomicAddItem(observer); }
  virtual void UnRegister(NotificationObserver* observer) { mObservers.AtomicRemoveItem(observer); }
  virtual void Notify() {
    mObservers.ForEach([this](NotificationObserver* observer) {
      observer->Notified(*this);
      return true;
    });
  }

private:
  LockableList<NotificationObserver*> mObservers;
};

// Has another thread notify a subject, which must live until that thread has taken the message.
class VELMAR_EXPORT SubjectMsg : public Msg {
public:
  explicit SubjectMsg(NotificationSubject& subject) noexcept : Msg(0), mSubject(subject) {}
  NotificationSubject& GetSubject() const noexcept { return mSubject; }

private:
  NotificationSubject& mSubject;
};

}  // namespace Velmar
