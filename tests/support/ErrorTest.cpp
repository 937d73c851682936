#include "support/Error.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace Velmar {
namespace {

ErrorString const* TextOf(Error const& error) {
  return dynamic_cast<ErrorString const*>(ExtendedError::GetPtr(error));
}

// Tells when it is destroyed.
class CountedError : public ExtendedError {
public:
  explicit CountedError(int& living) : ExtendedError(7), mLiving(living) { ++mLiving; }
  CountedError(CountedError const& other) : ExtendedError(other), mLiving(other.mLiving) { ++mLiving; }
  ~CountedError() override { --mLiving; }
  ExtendedError* MakePtr() const override { return new CountedError(*this); }

private:
  int& mLiving;
};

TEST(ErrorTest, IsItsCode) {
  static_assert(sizeof(Error) == 4);
  EXPECT_TRUE(Error() == 0);
  EXPECT_FALSE(Error().IsError());
  EXPECT_TRUE(Error(65535) == -1);
  EXPECT_TRUE(Error(-1) == 65535);
  EXPECT_EQ(Error(20405).GetCode(), 20405);
}

TEST(ErrorTest, CopiesShareTheDetailUntilTheLastGoes) {
  int living = 0;
  {
    Error last;
    {
      Error const first = CountedError(living);
      last = first;
      EXPECT_TRUE(last == first);
      EXPECT_FALSE(last == Error(CountedError(living)));  // the same code, but a detail of its own
    }
    EXPECT_EQ(living, 1);
    EXPECT_EQ(ExtendedError::GetPtr(last)->GetCode(), 7);
    last = static_cast<Error const&>(last);
    last = 9;  // as when an error is translated
    EXPECT_NE(ExtendedError::GetPtr(last), nullptr);
    last = 0;
    EXPECT_EQ(ExtendedError::GetPtr(last), nullptr);
    EXPECT_EQ(living, 0);
  }
  EXPECT_EQ(living, 0);
}

TEST(ErrorTest, KeepsTheFirstFailure) {
  Error error;
  error.Set(Error());
  error.Set(ErrorString(100, unistring::FromASCII("first")));
  error.Set(Error(5));
  error.Set(Error());
  EXPECT_TRUE(error == 100);
  EXPECT_EQ(ErrorString(error).GetText(), unistring::FromASCII("first"));

  ErrorCount count(0, 0, 0);
  EXPECT_TRUE(count.GetCollected() == 0);
  count.Add(Error());
  count.Add(error);
  count.Add(Error(5));
  EXPECT_EQ(TextOf(count.GetCollected())->GetText(), unistring::FromASCII("first"));
  EXPECT_TRUE(Error(count) == 100);
}

TEST(ErrorTest, GivesOnlyTheDetailThatItCarries) {
  std::int32_t ordinal = 0;
  std::int64_t offset = 0;
  Error const atOffset = ErrorDetail(20409, 3, 0x123456789000);
  ASSERT_TRUE(ErrorDetail::Retrieve(atOffset, ordinal, offset));
  EXPECT_EQ(ordinal, 3);
  EXPECT_EQ(offset, 0x123456789000);
  EXPECT_FALSE(ErrorDetail::Retrieve(Error(ErrorCount(11, 100, 0)), ordinal, offset));
  EXPECT_FALSE(ErrorDetail::Retrieve(Error(20409), ordinal, offset));
  EXPECT_TRUE(ErrorString(atOffset).GetText().empty());
}

TEST(ErrorTest, KeepsTheCodeWhenNoMoreDetailsFit) {
  int living = 0;
  {
    std::vector<Error> errors(70000);
    for (Error& error : errors) error = Error(CountedError(living));
    EXPECT_TRUE(errors.back() == 7);
    EXPECT_EQ(ExtendedError::GetPtr(errors.back()), nullptr);
    EXPECT_EQ(living, 65535);
    errors.front() = 0;
    EXPECT_NE(ExtendedError::GetPtr(Error(CountedError(living))), nullptr);
  }
  EXPECT_EQ(living, 0);
}

TEST(ErrorThreadsTest, ThreadsShareDetails) {
  Error const shared = ErrorString(100, unistring::FromASCII("shared"));
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&shared, i] {
      for (int n = 0; n < 5000; ++n) {
        Error copy = shared;
        Error const own = ErrorCount(11, i, n);
        auto const* const detail = dynamic_cast<ErrorCount const*>(ExtendedError::GetPtr(own));
        ASSERT_TRUE(detail && detail->GetFirst() == i && detail->GetSecond() == n);
        copy = own;
        ASSERT_EQ(TextOf(copy), nullptr);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(TextOf(shared)->GetText(), unistring::FromASCII("shared"));
  EXPECT_EQ(ExtendedError::GetPtr(shared)->GetRefCount(), 1);
}

}  // namespace
}  // namespace Velmar
