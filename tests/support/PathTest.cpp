#include "support/Path.h"

#include <gtest/gtest.h>

#include "support/ByteBuffer.h"
#include "support/Streams.h"
#include "support/Text.h"

namespace Velmar {

namespace {

std::string BytesOf(ByteBuffer const& buffer) {
  std::string bytes(buffer.GetSize(), 0);
  EXPECT_EQ(buffer.Get(0, bytes.size(), bytes.data()), 0);
  return bytes;
}

}  // namespace

TEST(Path, PartsOfAPath) {
  struct {
    char16_t const* text;
    std::uint32_t elements;
    char16_t const* path;
    char16_t const* name;
    char16_t const* basename;
    char16_t const* extension;
  } const cases[] = {
      {u"/data/Sales.jkd12", 2, u"/data/", u"Sales.jkd12", u"Sales", u"jkd12"},
      {u"data\\old\\", 2, u"data/old/", u"", u"", u""},
      {u"/", 1, u"/", u"", u"", u""},
      {u"//data//.hidden", 2, u"/data/", u".hidden", u".hidden", u""},
      {u"a.b.c", 0, u"", u"a.b.c", u"a.b", u"c"},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(unistring(c.text).ToUTF8());
    UniversalPath const path{unistring(c.text)};
    EXPECT_EQ(path.CountPathElements(), c.elements);
    EXPECT_EQ(path.GetPath(), c.path);
    EXPECT_EQ(path.GetName(), c.name);
    EXPECT_EQ(path.GetBasename(), c.basename);
    EXPECT_EQ(path.GetExtension(), c.extension);
  }
  UniversalPath path(u"QNNET", u"/host/", u"Sales");
  EXPECT_TRUE(path.IsHosted());
  EXPECT_EQ(path.GetPathElement(1), u"host");
  EXPECT_EQ(path, UniversalPath(u"qnnet", u"\\host", u"Sales"));
  path.SetExtension(u".x");
  EXPECT_FALSE(path.RemoveExtensionIfMatch(u"y"));
  EXPECT_TRUE(path.RemoveExtensionIfMatch(u".X"));
  EXPECT_EQ(path.GetUserEntryFormat(), u"QNNET:/host/Sales");
}

TEST(Path, EveryFormReadsBackAsTheSamePath) {
  using Setter = Error (UniversalPath::*)(std::u16string_view);
  using Getter = Error (UniversalPath::*)(unistring&) const;
  struct {
    char16_t const* text;
    Setter set;
    Getter get;
    char16_t const* entry;  // null when the text is none of that form
  } const cases[] = {
      {u"/data/a b.x", &UniversalPath::SetWithPosixPath, &UniversalPath::GetPosixPath, u"file:/data/a b.x"},
      {u"data/a", &UniversalPath::SetWithPosixPath, &UniversalPath::GetPosixPath, nullptr},
      {u"//srv/share/a", &UniversalPath::SetWithWinUNCPath, &UniversalPath::GetWinUNCPath,
       u"filewin://srv/share/a"},
      {u"/srv/share/a", &UniversalPath::SetWithWinUNCPath, &UniversalPath::GetWinUNCPath, nullptr},
      {u"C:\\data\\", &UniversalPath::SetWithWinDrivePath, &UniversalPath::GetWinDrivePath,
       u"filewin:/C:/data/"},
      {u"C:data", &UniversalPath::SetWithWinDrivePath, &UniversalPath::GetWinDrivePath, nullptr},
      {u"file:///data/%C3%A9%20x", &UniversalPath::SetWithURLPath, &UniversalPath::GetURLPath,
       u"file:/data/é x"},
      {u"file:///C:/a", &UniversalPath::SetWithURLPath, &UniversalPath::GetURLPath, u"filewin:/C:/a"},
      {u"file://srv/share/a", &UniversalPath::SetWithURLPath, &UniversalPath::GetURLPath,
       u"filewin://srv/share/a"},
      {u"http://srv/a", &UniversalPath::SetWithURLPath, &UniversalPath::GetURLPath, nullptr},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(unistring(c.text).ToUTF8());
    UniversalPath path;
    Error const error = (path.*c.set)(c.text);
    EXPECT_EQ(error, c.entry ? 0 : 826);
    if (!c.entry) continue;
    EXPECT_EQ(path.GetUserEntryFormat(), c.entry);
    UniversalPath stored;
    EXPECT_TRUE(stored.SetUserEntryFormat(path.GetUserEntryFormat()));
    EXPECT_EQ(stored, path);
    unistring text;
    EXPECT_EQ((path.*c.get)(text), 0);
    EXPECT_EQ(text, c.text);
  }
  unistring text;
  EXPECT_EQ(UniversalPath(u"qnnet", u"/host/", u"a").GetPosixPath(text), 826);
  UniversalPath path;
  EXPECT_FALSE(path.SetUserEntryFormat(u"nothing:/a"));
}

TEST(Path, RelativePathsLeadBackAndNeverAboveTheRoot) {
  UniversalPath const folder(unistring(u"/data/books/"));
  UniversalPath path(unistring(u"/data/pictures/a.png"));
  UniversalPath const original = path;
  ASSERT_TRUE(path.SetRelativeTo(folder));
  EXPECT_EQ(path.GetCommandLineFormat(), u"../pictures/a.png");
  ASSERT_TRUE(path.SetAbsoluteFrom(folder));
  EXPECT_EQ(path, original);

  UniversalPath climbing(unistring(u"../../../etc/passwd"));
  UniversalPath const before = climbing;
  EXPECT_FALSE(climbing.SetAbsoluteFrom(folder));
  EXPECT_EQ(climbing, before);
  EXPECT_EQ(original.GetChildSubPath(UniversalPath(unistring(u"/data/"))), u"pictures/a.png");
}

TEST(Path, NamesFromPeersAreMadePlain) {
  std::u16string const longName(300, u'é');
  struct {
    std::u16string text;
    std::u16string name;
    std::u16string path;
  } const cases[] = {
      {u"../../etc/passwd", u"....etcpasswd", u"etc/passwd"},
      {u"..\\..\\a\\.\\b", u"....a.b", u"a/b"},
      {u"..", u"_", u""},
      {u"", u"_", u""},
      {u"\u0001..\u0002", u"_", u"_"},
      {std::u16string(u"a.txt\0.jpg", 10), u"a.txt.jpg", u"a.txt.jpg"},
      {u"/data//x/", u"datax", u"data/x/"},
      {longName, longName.substr(0, 127), longName.substr(0, 127)},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(unistring(c.text).ToUTF8());
    EXPECT_EQ(CleanupFileName(c.text), c.name);
    EXPECT_EQ(CleanupRelativePath(c.text), c.path);
    EXPECT_EQ(CleanupFileName(c.name), c.name);
    EXPECT_EQ(CleanupRelativePath(c.path), c.path);
  }
}

TEST(Path, ListsAreStoredInTheirOwnBytes) {
  std::vector<UniversalPath> const list = {UniversalPath(unistring(u"/a/b.x")),
                                           UniversalPath(u"odbc", u"", u"x\\y")};
  ByteBuffer buffer;
  ASSERT_EQ(UniversalPathListToByteBuffer(list, buffer), 0);
  std::string const bytes = BytesOf(buffer);
  EXPECT_EQ(bytes, std::string("\0\0\0\2\4file\3/a/\3b.x\4odbc\0\3x\\y", 27));
  std::vector<UniversalPath> read;
  EXPECT_TRUE(ByteBufferToUniversalPathList(buffer, read));
  EXPECT_EQ(read, list);
  for (std::size_t size = 0; size < bytes.size(); ++size) {
    ASSERT_EQ(buffer.Set(bytes.data(), size), 0);
    EXPECT_FALSE(ByteBufferToUniversalPathList(buffer, read)) << size;
  }

  EXPECT_EQ(UniversalPathListToUnistring(list), u"file:/a/b.x\rodbc:x\\y");
  EXPECT_FALSE(TextToUniversalPathList(Text(u"file:/a/b.x\rno path\rimage:c.png"), read));
  ASSERT_EQ(read.size(), 2u);
  EXPECT_EQ(read[1].GetType(), kType_Image);
}

}  // namespace Velmar
