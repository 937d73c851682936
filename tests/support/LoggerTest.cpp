#include "support/Logger.h"

#include <gtest/gtest.h>

#include <sstream>

#include "TestFolder.h"

namespace Velmar {
namespace {

std::string Content(UniversalPath const& path) {
  std::ostringstream content;
  content << std::ifstream(path.StdioPath()).rdbuf();
  return content.str();
}

TEST(LoggerTest, AppendsOrBeginsAnew) {
  TestFolder folder;
  UniversalPath const path = folder.Get("log.txt");
  Logger(path, true).Log(u"Größe");
  Logger(path, true).Log(u"second");
  EXPECT_EQ(Content(path), "Größe\nsecond\n");
  Logger(path, false).Log(u"new");
  EXPECT_EQ(Content(path), "new\n");
}

TEST(LoggerTest, FlushesEachLineWhenTold) {
  TestFolder folder;
  UniversalPath const path = folder.Get("log.txt");
  Logger logger(path, true);
  logger.Log(u"one");
  EXPECT_EQ(Content(path), "");
  EXPECT_TRUE(logger.Flush());
  EXPECT_EQ(Content(path), "one\n");
  logger.SetOptions(Logger::kFlushEachLine);
  logger.Log(u"two");
  EXPECT_EQ(Content(path), "one\ntwo\n");
}

TEST(LoggerTest, TellsThatLinesWereLost) {
  Logger full(UniversalPath(unistring(u"/dev/full")), true);
  full.Log(u"lost");
  EXPECT_FALSE(full.Flush());
  TestFolder folder;
  Logger missing(folder.Get("missing/log.txt"), true);
  missing.Log(u"lost");
  EXPECT_FALSE(missing.Flush());
}

TEST(LoggerTest, SubclassesWriteWhatPrecedesTheText) {
  struct CodeLogger : Logger {
    using Logger::Logger;
    void LogString(unistring const& text, int code) override {
      Write(unistring::FromASCII(std::to_string(code) + '\t'));
      Write(text);
      WriteLineEnding();
    }
  };
  TestFolder folder;
  UniversalPath const path = folder.Get("log.txt");
  {
    CodeLogger logger(path, true);
    logger.Log(u"plain");
    logger.LogString(u"failed", -8401);
  }
  EXPECT_EQ(Content(path), "0\tplain\n-8401\tfailed\n");
}

}  // namespace
}  // namespace Velmar
