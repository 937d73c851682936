#include <gtest/gtest.h>

#include <cstdlib>
#include <string_view>

#include "support/BloomFilter.h"
#include "support/Memory.h"
#include "support/MutexedMap.h"
#include "support/NotificationSubject.h"

namespace Velmar {
namespace {

TEST(BloomFilterTest, HasTheSameBitsOnAllMachines) {
  BloomFilter filter(8192);
  filter.Add(u"a", 1);
  std::size_t length = 0;
  std::unique_ptr<unsigned char, decltype(&std::free)> const bytes(filter.Serialize(length), &std::free);
  ASSERT_EQ(length, 8192u);
  std::vector<unsigned char> expected(8192);
  for (int const bit : {0xF1E4, 0xD3EB, 0xB5F2, 0x97F9}) expected[bit / 8] |= 1 << (bit % 8);
  EXPECT_EQ(std::vector<unsigned char>(bytes.get(), bytes.get() + length), expected);

  BloomFilter const copy(bytes.get(), length);
  EXPECT_TRUE(copy.Exists(u"a", 1));
  EXPECT_FALSE(copy.Exists(u"b", 1));
  EXPECT_FALSE(BloomFilter(bytes.get(), 100).Exists(u"a", 1));
}

TEST(BloomFilterTest, MissesNothingAndLetsLittlePass) {
  BloomFilter filter;
  auto const text = [](int i) { return std::u16string(u"Müller ") + static_cast<char16_t>(i); };
  for (int i = 0; i < 2000; ++i) filter.Add(text(i).data(), 8);
  int passed = 0;
  for (int i = 0; i < 2000; ++i) {
    EXPECT_TRUE(filter.Exists(text(i).data(), 8));
    passed += filter.Exists(text(i + 2000).data(), 8);
  }
  EXPECT_LT(passed, 20);
}

TEST(MutexedMapTest, ListsWhatStillExists) {
  MutexedMap<int> map;
  std::shared_ptr<int> values[2] = {std::make_shared<int>(1), std::make_shared<int>(2)};
  for (auto const& value : values) EXPECT_TRUE(map.Add(value));
  EXPECT_FALSE(map.Add(values[0]));
  EXPECT_EQ(map.GetCopy().size(), 2u);
  int const* const gone = values[0].get();
  values[0].reset();
  EXPECT_EQ(map.GetCopy(), std::vector{values[1]});
  EXPECT_TRUE(map.Remove(gone));
  EXPECT_FALSE(map.Remove(gone));
}

TEST(NotificationSubjectTest, TellsThoseWhoAreRegistered) {
  struct Observer : NotificationObserver {
    void Notified(NotificationSubject& subject) override {
      ++told;
      subject.UnRegister(this);
    }
    int told = 0;
  } first, second;
  NotificationSubject subject;
  subject.Register(&first);
  subject.Register(&second);
  SubjectMsg(subject).GetSubject().Notify();
  subject.Notify();
  EXPECT_EQ(first.told, 1);
  EXPECT_EQ(second.told, 1);
}

TEST(MemoryTest, XorsWithoutTouchingWhatLiesBehind) {
  for (std::size_t const count : {0, 1, 7, 8, 13, 4096}) {
    auto* const bytes = static_cast<unsigned char*>(AllocateAligned(count + 1, 4096));
    ASSERT_NE(bytes, nullptr);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(bytes) % 4096, 0u);
    std::vector<unsigned char> const mask(count, 0x5A);
    std::memset(bytes, 0xFF, count + 1);
    xorset(bytes, mask.data(), count);
    EXPECT_EQ(std::vector<unsigned char>(bytes, bytes + count), std::vector<unsigned char>(count, 0xA5));
    EXPECT_EQ(bytes[count], 0xFF);
    ReleaseAligned(bytes);
  }
}

}  // namespace
}  // namespace Velmar
