#include "support/QuadChar.h"

#include <gtest/gtest.h>

#include "support/Unistring.h"

namespace Velmar {

TEST(QuadChar, KnowsTheStreamsOfContainers) {
  struct {
    QuadChar type;
    QuadChar remote;
    int priority;
    bool isReserved;
    char16_t const* extension;
  } const cases[] = {
      {QuadChar::kType_FILE, QuadChar::kType_file, 0, false, u".dat"},
      {QuadChar::kType_JPEG, QuadChar::kType_jpeg, 40, false, u".jpg"},
      {QuadChar::kType_GIFf, QuadChar::kType_gifF, 30, false, u".gif"},
      {QuadChar::kType_PDF, QuadChar::kType_pdf, 50, false, u".pdf"},
      {QuadChar::kType_META, QuadChar::kType_meta, -1, true, u".wmf"},
      {QuadChar::kType_jpeg, QuadChar::kType_None, -1, true, u""},
      {QuadChar::kType_FNAM, QuadChar::kType_None, -1, false, u""},
      {QuadChar::kType_REMO, QuadChar::kType_None, -1, true, u""},
      {QuadChar::kType_main, QuadChar::kType_None, -1, true, u""},
      {QuadChar::kType_snd, QuadChar::kType_None, 10, false, u""},
      {QuadChar("ABCD"), QuadChar::kType_None, 60, false, u""},  // of a plug-in
      {QuadChar::kType_None, QuadChar::kType_None, 255, false, u""},
  };
  for (auto const& c : cases) {
    SCOPED_TRACE(c.type.GetQuadAsText().ToUTF8());
    EXPECT_EQ(c.type.GetRemoteQuad(), c.remote);
    EXPECT_EQ(c.remote.GetEmbeddedQuad(), c.type.IsRemotableType() ? c.type : QuadChar());
    EXPECT_EQ(c.type.GetPriority(), c.priority);
    EXPECT_EQ(c.type.IsReservedType(), c.isReserved);
    EXPECT_EQ(c.type.GetFileExtension(), c.extension);
  }
}

// A moved value has a new digest, and equal pictures with different names don't share one.
TEST(QuadChar, OnlyPlacesAndKeysAreLeftOutOfDigests) {
  for (QuadChar type : {QuadChar::kType_ENCR, QuadChar::kType_jpeg, QuadChar::kType_file})
    EXPECT_TRUE(type.IsExcludedFromCRC());
  for (QuadChar type :
       {QuadChar::kType_REMO, QuadChar::kType_FNAM, QuadChar::kType_snd, QuadChar::kType_main})
    EXPECT_FALSE(type.IsExcludedFromCRC());
}

TEST(QuadChar, IsFoundByExtensionAndMimeType) {
  EXPECT_EQ(QuadChar::GetTypeFromFileExtension(u".JPEG"), QuadChar::kType_JPEG);
  EXPECT_EQ(QuadChar::GetTypeFromFileExtension(u"tif"), QuadChar::kType_TIFF);
  for (char16_t const* extension : {u"", u".", u"txt", u"dat", u"jpg png", u"a very long one"})
    EXPECT_EQ(QuadChar::GetTypeFromFileExtension(extension), QuadChar::kType_None);
  EXPECT_EQ(QuadChar::GetContentTypeFromFileExtension(u".txt"), QuadChar::kType_TEXT);
  EXPECT_EQ(QuadChar::GetContentTypeFromFileExtension(u".xyz"), QuadChar::kType_FILE);
  EXPECT_EQ(QuadChar::GetTypeFromMime(u"Text/HTML; charset=utf-8"), QuadChar::kType_HTML);
  EXPECT_EQ(QuadChar::GetTypeFromMime(u"image/png"), QuadChar::kType_PNG);
  EXPECT_EQ(QuadChar::GetTypeFromMime(u""), QuadChar::kType_FILE);
}

}  // namespace Velmar
