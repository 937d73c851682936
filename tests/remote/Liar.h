/*
 * Gives tests a host that answers wrongly or not at all. Tell registers a Liar for one opcode; it
 * lets the real call do its work and then hands the finished answer to a change that the test has
 * given. SilentHost instead holds whoever calls Keep until End is called.
 */
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <utility>

#include "../support/WaitFor.h"
#include "RCNetworkStack.h"
#include "RCTransaction.h"

namespace Velmar {

// Does what is asked of it, and then answers something else.
class Liar final : public RCTransaction {
public:
  using Change = std::function<void(RCTransaction& answer)>;

  // Until the end of the test. Without a change it tells the truth again.
  template <class Call>
  static void Tell(signed char opcode, Change change) {
    sChanges[opcode] = std::move(change);
    RCNetworkStack::Get().RegisterTransactionClass(
        opcode,
        [](RCConnection* connection, unsigned size, unsigned char* buffer,
           unsigned length) -> RCTransaction* {
          return new Liar(connection, size, buffer, length,
                          std::make_unique<Call>(connection, size, buffer, length));
        },
        "Lies");
  }
  static void TellTruth() {
    // The liars stay registered; without a change they pass the true answer on.
    for (auto& [opcode, change] : sChanges) change = nullptr;
  }

private:
  Liar(RCConnection* connection, unsigned size, unsigned char* buffer, unsigned length,
       std::unique_ptr<RCTransaction> call)
      : RCTransaction(connection, size, buffer, length), mCall(std::move(call)) {}
  bool ValidTransaction() const override { return mCall->ValidTransaction(); }
  bool Perform() override {
    bool const isDone = mCall->Perform();
    // The real call works on the same buffer, but its failure and its length are its own and have
    // to be taken over before the change sees the answer.
    if (mCall->HasFailed()) SetFailed();
    SetTransactionLength(mCall->GetTransactionLength());
    if (Change const change = sChanges[GetOpCode()]) change(*this);  // which may end meanwhile
    return isDone;
  }

  static inline std::map<signed char, Change> sChanges;
  std::unique_ptr<RCTransaction> const mCall;
};

// He stands still amid an answer.
class SilentHost {
public:
  ~SilentHost() { End(); }
  void Keep() {
    ++mSilent;
    WaitFor([this] { return mIsOver.load(); });
    --mSilent;
  }
  bool HasBegun() const { return mSilent > 0; }
  // First ends the waiting, then waits for those still in Keep, since the destructor would
  // otherwise take both atomics from them.
  void End() {
    mIsOver = true;
    WaitFor([this] { return mSilent == 0; });
  }

private:
  std::atomic<int> mSilent{0};
  std::atomic<bool> mIsOver{false};
};

}  // namespace Velmar
