#include "support/Debug.h"

#include <gtest/gtest.h>

#include <regex>
#include <set>
#include <thread>

#include "support/Error.h"
#include "support/Thread.h"

namespace Velmar {
namespace {

// Keeps the lines that are printed while it lives.
class Lines {
public:
  Lines() {
    gDebugger.SetOutput([this](std::string_view line) { mLines.emplace_back(line); });
  }
  ~Lines() { gDebugger.SetOutput(nullptr); }
  std::vector<std::string> const& Get() const { return mLines; }

private:
  std::vector<std::string> mLines;
};

TEST(DebugTest, PrintsOnlyTheLevelsThatAreOn) {
  Lines lines;
  gDebugger.SetFrom("2,127,,128,-1,tlsync");
  int evaluated = 0;
  for (int level : {0, 2, 63, 64, 127}) DebugPrint(level) << "level " << (++evaluated, level);
  EXPECT_EQ(evaluated, 2);
  ASSERT_EQ(lines.Get().size(), 2u);
  EXPECT_TRUE(lines.Get()[0].ends_with(" level 2"));
  EXPECT_TRUE(lines.Get()[1].ends_with(" level 127"));

  EXPECT_TRUE(gDebugger.HasExtraFlag("tlsync"));
  EXPECT_FALSE(gDebugger.HasExtraFlag("tlsyn"));
  gDebugger.RemoveExtraFlag("tlsync");
  EXPECT_FALSE(gDebugger.HasExtraFlag("tlsync"));
  gDebugger.SetBit(2, false);
  EXPECT_FALSE(gDebugger.IsPrintable(2));
}

TEST(DebugTest, WritesALineWithTimeThreadAndValues) {
  Lines lines;
  Thread::CurrentThread()->SetName(u"Wächter");
  DebugStreamMsg() << true << " " << -7 << " " << unistring(u"größer") << " " << std::uint64_t{1};
  DebugStreamMsg().Hex(0xABC);
  ASSERT_EQ(lines.Get().size(), 2u);
  EXPECT_TRUE(std::regex_match(
      lines.Get()[0], std::regex(R"(\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\.\d{3} Wächter true -7 größer 1)")))
      << lines.Get()[0];
  EXPECT_TRUE(lines.Get()[1].ends_with(" 0xABC"));
}

TEST(DebugTest, OutlivesWhatItsOutputDoes) {
  std::vector<std::string> lines;
  gDebugger.SetOutput([&](std::string_view line) {
    lines.emplace_back(line);
    DebugStreamMsg() << "another one";
    throw 1;
  });
  for (int i = 0; i < 2; ++i) DebugStreamMsg() << "line " << i;
  gDebugger.SetOutput(nullptr);
  ASSERT_EQ(lines.size(), 2u);
  EXPECT_TRUE(lines[1].ends_with(" line 1"));
}

TEST(DebugTest, TellsWhereAnErrorBegan) {
  Lines lines;
  gDebugger.SetBit(1, true);
  Error const error = kErrorDamaged;
  std::string const place = std::string(__FILE__) + ":" + std::to_string(__LINE__ - 1);
  Error const passedOn = error;
  Error const fromElsewhere = error.GetCode();
  gDebugger.SetBit(1, false);
  ASSERT_EQ(lines.Get().size(), 1u);
  EXPECT_TRUE(lines.Get()[0].ends_with("error 824 at " + place)) << lines.Get()[0];
}

TEST(DebugTest, TellsWhereAnAssertionFailed) {
  Lines lines;
  QNDebugStr("count > 0");
  int const line = __LINE__ - 1;
  ASSERT_EQ(lines.Get().size(), 1u);
  EXPECT_NE(lines.Get()[0].find("count > 0"), std::string::npos);
  EXPECT_TRUE(lines.Get()[0].ends_with("DebugTest.cpp:" + std::to_string(line)));
}

TEST(DebugThreadsTest, LinesStayWhole) {
  constexpr int kThreads = 4, kLines = 200;
  Lines lines;
  std::vector<std::thread> threads;
  for (int i = 0; i < kThreads; ++i) {
    threads.emplace_back([i] {
      for (int k = 0; k < kLines; ++k) {
        DebugStreamMsg() << "line " << i << "/" << k;
        gDebugger.SetExtraFlag("flag" + std::to_string(k % 20));
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  std::set<std::string> found;
  for (std::string const& line : lines.Get()) found.insert(line.substr(line.rfind("line ")));
  EXPECT_EQ(lines.Get().size(), std::size_t{kThreads * kLines});
  EXPECT_EQ(found.size(), std::size_t{kThreads * kLines});
  for (int k = 0; k < 20; ++k) EXPECT_TRUE(gDebugger.HasExtraFlag("flag" + std::to_string(k)));
}

}  // namespace
}  // namespace Velmar
