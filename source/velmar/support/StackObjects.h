#pragma once

namespace Velmar {

// The objects on a thread's stack whose addresses others have noted. Where a fault ends a call of foreign code, the stack of that call is
// given up without destructors, and others would write into whatever comes to lie there. Objects elsewhere stay where they are.
class StackObjects {
public:
  static void Note(void const* object) noexcept {
    if (sCall) Count(object, 1);
  }
  static void Forget(void const* object) noexcept {
    if (sCall) Count(object, -1);
  }
  static bool IsAnyInCall() noexcept { return sCall && sCall->mCount != 0; }

  // Foreign code that this thread runs: what lies beneath it on the stack belongs to that.
  class Call {
  public:
    Call() noexcept : mOuter(sCall) { sCall = this; }
    ~Call() { sCall = mOuter; }
    Call(Call const&) = delete;
    Call& operator=(Call const&) = delete;

  private:
    friend class StackObjects;
    Call* const mOuter;
    int mCount = 0;
  };

private:
  static void Count(void const* object, int step) noexcept;

  [[gnu::tls_model("initial-exec")]] static constinit thread_local Call* sCall;
};

}  // namespace Velmar
