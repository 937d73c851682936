#include "HBPosition.h"

namespace Velmar {

namespace {

// The counter of a node: the last number handed out below it, kept as a key.
class SerialKeyIncrementer : public HBTransformer {
public:
  explicit SerialKeyIncrementer(std::uint32_t count) noexcept
      : HBTransformer(nullptr, 0), mValue(mCounter.GetKeyString(), 0, 11), mCount(count) {}
  BlobProxy& Blob() override { return mValue; }
  bool operator()(bool exists) override {
    if (!exists) mCounter = KNull;
    mCounter.IncrementSerialKey(1);
    mFirst = mCounter;
    mCounter.IncrementSerialKey(mCount - 1);
    mValue.SetSize(mCounter.Length());
    return true;
  }
  HBAbstractKey const& GetFirst() const noexcept { return mFirst; }

private:
  HBKey<10> mCounter{KNull};
  HBKey<10> mFirst{KNull};
  PStringProxy mValue;
  std::uint32_t const mCount;
};

}  // namespace

void HBAbstractKey::GenerateSerialKey(HBPosition& position, std::uint32_t count) {
  if (!position.IsValid(true)) return;
  SerialKeyIncrementer increment(count ? count : 1);
  position.Transform(KSerNum, increment);
  *this = increment.GetFirst();
}

void HBAbstractKey::RegenerateSerialKey(HBPosition& position, HBPosition& counterPosition) {
  // The next number that no node has.
  while (position.NodeExists(*this)) IncrementSerialKey(1);
  position.PutNode(*this);
  HBKey<10> counter(KNull);
  if (counterPosition.Get(KSerNum, counter) == HBPosition::kNoNode || counter < *this)
    counterPosition.Put(KSerNum, *this);
}

}  // namespace Velmar
