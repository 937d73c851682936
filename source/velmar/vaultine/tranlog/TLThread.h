#pragma once

#include <functional>

#include "support/Thread.h"

namespace Velmar {

// A thread of the log. It does its work each time that it is woken, and ends with this object.
class TLThread {
public:
  TLThread(char16_t const* name, std::function<void()> work) : mThread(name, std::move(work)) {
    static_cast<void>(mThread.Start());  // or else others do the work when they can't wait any longer
  }
  ~TLThread();
  TLThread(TLThread const&) = delete;
  TLThread& operator=(TLThread const&) = delete;

  void Wakeup();

private:
  class Worker : public Thread {
  public:
    Worker(char16_t const* name, std::function<void()> work) : mWork(std::move(work)) { SetName(name); }

  protected:
    void Main() override;

  private:
    std::function<void()> const mWork;
  };
  Worker mThread;
};

}  // namespace Velmar
