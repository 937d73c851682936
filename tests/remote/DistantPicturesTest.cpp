#include <new>

#include "../support/TestFolder.h"
#include "../support/WaitFor.h"
#include "DBContainerTransfer.h"
#include "DeferredJob.h"
#include "GuestPictures.h"
#include "support/Image2D.h"
#include "support/ImageFormats.h"
#include "vaultine/remote/StreamCopy.h"

namespace Velmar {
namespace {

// What a guest has of pictures that stay with the host.
class DistantPicturesTest : public GuestPictures {
protected:
  DistantPicturesTest() {
    gSharedCachePath = unistring::FromUTF8(cacheFolder.GetPath() + "/");
    gSharedCacheManager = new DiskCache(64 << 20, 64 << 20);
    DBHost::sIsAskedForNews = true;
  }
  ~DistantPicturesTest() override {
    DBHost::sIsAskedForNews = false;
    EXPECT_EQ(guest.session.CloseFileUser(guest.file), 0);
    EXPECT_EQ(session.CloseFileUser(file), 0);
    delete std::exchange(gSharedCacheManager, nullptr);
    gSharedCachePath.clear();
  }
  void SetUp() override {
    GuestPictures::SetUp();
    Open(guest);
  }
  DBBinaryData Get(char16_t const* field, std::uint64_t row = 1) const {
    DBData value;
    EXPECT_EQ(GetValue(DBRecordCursor(*guest.file, orders, HBSerialKey<9>(row)), field, value), 0);
    return value.GetBinaryData();
  }
  // So many bytes have come since the last question.
  static std::uint64_t CountMoved() {
    RCStatsItem total;
    RCNetworkStack::Get().GetConnectionList().GetTotalStatistics(total, true);
    return total.counts[RCStatsItem::kReceived];
  }
  // What guests have of the host's pictures, by whoever reads them next.
  static void OpenCopiesAgain() {
    for (int i = 0; i < 16; ++i) {
      DBHostContainers::Stream other;
      other.size = 1;
      other.secret = std::to_string(i);
      EXPECT_TRUE(StreamCopy::Find(other));
    }
  }
  std::vector<std::string> ReadCache() const {
    std::vector<std::string> files;
    for (auto const& entry : std::filesystem::recursive_directory_iterator(cacheFolder.GetPath())) {
      if (!entry.is_regular_file()) continue;
      EXPECT_EQ(
          ReadWholeFile(UniversalPath(unistring::FromUTF8(entry.path().string())), files.emplace_back()), 0);
    }
    return files;
  }

  TestFolder const cacheFolder;
  Guest guest;
};

// A host may say any size. Nobody here has memory or disk for all that it could be.
TEST_F(DistantPicturesTest, AreAsLargeAsFindsRoom) {
  DBHostContainers::Stream stream;
  for (std::uint64_t const size : {std::uint64_t{1} << 62, ~std::uint64_t{0}}) {
    stream.size = size;
    EXPECT_FALSE(StreamCopy::Find(stream)) << size;
  }
}

// Others wait for a part that is on its way.
TEST_F(DistantPicturesTest, APartThatDoesNotComeIsAskedForAgain) {
  DBHostContainers::Stream stream;
  stream.size = 5;
  std::shared_ptr<StreamCopy> const copy = StreamCopy::Find(stream);
  ASSERT_TRUE(copy);
  std::string bytes;
  EXPECT_THROW(static_cast<void>(copy->Read(0, bytes, [](std::string&) -> Error { throw std::bad_alloc(); })),
               std::bad_alloc);
  EXPECT_EQ(copy->Read(0, bytes, [](std::string& come) { return come = "photo", Error(); }), 0);
  EXPECT_EQ(bytes, "photo");
}

// And then it is there. What lies encrypted at the host, or in the database, lies so here, too.
TEST_F(DistantPicturesTest, ComeFromAnyPlaceOnAndOnce) {
  RCNetworkStack::Get().GetConnectionList().SetStatsGathering(true);
  constexpr std::size_t kSize = 5000000;
  unsigned seed = 0;
  for (char16_t const* const field : {u"Inside", u"Secure", u"Open"}) {
    std::string const film = Noise(kSize, ++seed);
    ASSERT_EQ(Change(*file, field, film), 0);
    DBBinaryData value;
    std::int32_t stream = -1;
    ASSERT_TRUE(WaitFor([&] {  // until the guest has heard of it
      value = Get(field);
      return (stream = value.GetIndex(QuadChar::kType_JPEG)) >= 0;
    }));
    char part[100];
    CountMoved();
    for (std::uint32_t const at : {3000000u, 3000100u, 2999990u}) {
      ASSERT_EQ(value.GetData(stream, at, sizeof part, part), 0);
      EXPECT_EQ(std::string_view(part, sizeof part), std::string_view(film).substr(at, sizeof part));
    }
    EXPECT_LT(CountMoved(), 3500000u) << seed;  // what lies around them
    EXPECT_EQ(Look(*guest.file, field), film);
    EXPECT_LT(CountMoved(), 4500000u) << seed;
    EXPECT_EQ(Look(*guest.file, field), film);
    EXPECT_LT(CountMoved(), 100000u) << seed;
  }
  std::vector<std::string> const cached = ReadCache();
  EXPECT_EQ(cached.size(), 3u);
  for (auto const& [number, isOpen] : {std::pair(1u, false), {2u, false}, {3u, true}}) {
    std::string const middle = Noise(kSize, number).substr(1000, 100);
    EXPECT_EQ(std::any_of(cached.begin(), cached.end(),
                          [&](std::string const& bytes) { return bytes.find(middle) != bytes.npos; }),
              isOpen)
        << number;
  }
  RCNetworkStack::Get().GetConnectionList().SetStatsGathering(false);
}

// What has come is not synced, and the next process may find less of it, or holes.
TEST_F(DistantPicturesTest, AreWholeAfterAPowerCut) {
  RCNetworkStack::Get().GetConnectionList().SetStatsGathering(true);
  std::string const photo = Noise(2500000, 31);
  ASSERT_EQ(Change(*guest.file, u"Open", photo), 0);
  for (bool const isShort : {false, true}) {
    EXPECT_TRUE(Look(*guest.file, u"Open") == photo);
    std::size_t copies = 0;
    for (auto const& entry : std::filesystem::directory_iterator(cacheFolder.GetPath() + "/Streams")) {
      std::uintmax_t const size = entry.file_size();
      std::filesystem::resize_file(entry, 1500000);
      if (!isShort) std::filesystem::resize_file(entry, size);
      ++copies;
    }
    EXPECT_EQ(copies, 1u);
    OpenCopiesAgain();
    EXPECT_TRUE(Look(*guest.file, u"Open") == photo) << isShort;
    EXPECT_TRUE(Look(*guest.file, u"Open") == photo) << isShort;
    CountMoved();
    EXPECT_TRUE(Look(*guest.file, u"Open") == photo) << isShort;
    EXPECT_LT(CountMoved(), 100000u) << isShort;
  }
  RCNetworkStack::Get().GetConnectionList().SetStatsGathering(false);
}

// A file is damaged at the host, and comes back from a backup. Guests see the damage only as long.
TEST_F(DistantPicturesTest, AreNotKeptDamaged) {
  std::string const photo = Noise(5000, 41);
  for (char16_t const* const field : {u"Secure", u"Open"}) {
    ASSERT_EQ(Change(*file, field, photo), 0);
    ASSERT_TRUE(WaitFor([&] { return Get(field).GetCount() != 0; }));  // until the guest has heard of it
    UniversalPath const path = engine.GetPath("Shop/" + GetFiles().at(0));
    std::string stored;
    ASSERT_EQ(ReadWholeFile(path, stored), 0);
    std::string damaged = stored;
    damaged[1000] ^= 1;
    ASSERT_EQ(ReplaceWholeFile(path, damaged), 0);
    EXPECT_FALSE(Look(*guest.file, field) == photo);
    ASSERT_EQ(ReplaceWholeFile(path, stored), 0);
    EXPECT_TRUE(Look(*guest.file, field) == photo);
    ASSERT_EQ(Change(*file, field, ""), 0);
    EXPECT_EQ(GetCounts(), "");
  }
}

// It would look like the picture from then on.
TEST_F(DistantPicturesTest, NoDamageIsPassedOn) {
  ASSERT_EQ(Change(*guest.file, u"Secure", Noise(5000, 42)), 0);
  UniversalPath const path = engine.GetPath("Shop/" + GetFiles().at(0));
  std::string stored;
  ASSERT_EQ(ReadWholeFile(path, stored), 0);
  stored[1000] ^= 1;
  ASSERT_EQ(ReplaceWholeFile(path, stored), 0);
  for (DBFileUser* const by : {file.get(), guest.file.get()}) {
    DBData value;
    DBTransaction transaction;
    DBRecordCursor second(*by, orders, HBSerialKey<9>(2));
    ASSERT_EQ(GetValue(DBRecordCursor(*by, orders, HBSerialKey<9>(1)), u"Secure", value), 0);
    EXPECT_EQ(PutValue(second, transaction, u"Inside", value), kErrorDamaged);
  }
}

TEST_F(DistantPicturesTest, AreThereForWhoHasPutThem) {
  RCNetworkStack::Get().GetConnectionList().SetStatsGathering(true);
  unsigned seed = 20;
  for (char16_t const* const field : {u"Inside", u"Secure", u"Open"}) {
    std::string const photo = Noise(2500000, ++seed);
    ASSERT_EQ(Change(*guest.file, field, photo), 0);
    CountMoved();
    EXPECT_TRUE(Look(*guest.file, field) == photo);
    EXPECT_LT(CountMoved(), 100000u) << seed;
    EXPECT_TRUE(Look(*file, field) == photo);
  }
  RCNetworkStack::Get().GetConnectionList().SetStatsGathering(false);
}

std::vector<std::unique_ptr<DeferredJob>> sJobs;

// Also one that is damaged: nobody waits for that again and again.
TEST_F(DistantPicturesTest, ComeWhileTheirUserGoesOn) {
  DBSession::SetJobQueue([](std::unique_ptr<DeferredJob> job) {
    sJobs.push_back(std::move(job));
    return true;
  });
  for (char16_t const* const field : {u"Secure", u"Open"}) {
    bool const isDamaged = *field == u'O';
    std::string const photo = Noise(2000000, 9);
    ASSERT_EQ(Change(*file, field, photo), 0);
    if (isDamaged) {
      ASSERT_EQ(ReplaceWholeFile(engine.GetPath("Shop/" + GetFiles().at(0)), Noise(2000000, 10)), 0);
    }
    ASSERT_TRUE(WaitFor([&] { return Get(field).GetCount() != 0; }));  // until the guest has heard of it
    DBBinaryData value = Get(field);
    value.DeferFieldLoading(HBSerialKey<9>(1), DBFieldSpec());
    ByteBuffer* data = nullptr;
    EXPECT_EQ(value.GetData(QuadChar::kType_JPEG, data), kErrorWorkDeferred);
    ASSERT_EQ(sJobs.size(), 1u);
    DBSession::PerformDeferredJob(std::move(sJobs[0]));
    sJobs.clear();
    ASSERT_EQ(value.GetData(QuadChar::kType_JPEG, data), 0);
    std::string bytes(photo.size(), '\0');
    EXPECT_EQ(data->Get(0, bytes.size(), bytes.data()), 0);
    EXPECT_EQ(bytes == photo, !isDamaged);
  }
  DBSession::SetJobQueue(nullptr);
}

// The host makes them, and sends no more.
TEST_F(DistantPicturesTest, HaveThumbnails) {
  Pixels pixels;
  ASSERT_TRUE(pixels.Resize(2000, 1000));
  std::uint32_t noise = 1;
  for (unsigned char& byte : pixels.bytes)
    byte = static_cast<unsigned char>((noise = noise * 1664525 + 1013904223) >> 24);
  std::string photo;
  ASSERT_TRUE(WriteImage(QuadChar::kType_JPEG, 0.8, pixels, photo));
  std::string dark;
  std::fill(pixels.bytes.begin(), pixels.bytes.end(), 0);
  ASSERT_TRUE(WriteImage(QuadChar::kType_JPEG, 0.8, pixels, dark));
  RCNetworkStack::Get().GetConnectionList().SetStatsGathering(true);
  for (char16_t const* const field : {u"Inside", u"Secure", u"Open"}) {
    DBTransaction transaction;
    DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
    DBData value;
    value.Clear(kDataContainer);
    ASSERT_EQ(value.GetBinaryData(true).LoadFromByteBuffer(ByteBuffer(photo.data(), photo.size()),
                                                           unistring(u"file:a.jpg")),
              0);
    ASSERT_EQ(PutValue(order, transaction, field, value), 0);
    ASSERT_EQ(transaction.Commit(), 0);
    DBBinaryData distant = Get(field);
    CountMoved();
    CoordSize size{100, 100};
    DiskCache::Item item;
    ASSERT_EQ(distant.GetExactThumbnail(size, true, item), 0);
    auto const made = Image2D::LoadImage(item->GetData(), QuadChar::kType_JPEG);
    ASSERT_TRUE(made);
    EXPECT_EQ(made->GetDimensions().width.AsInt(), 100);
    EXPECT_EQ(made->GetDimensions().height.AsInt(), 50);
    EXPECT_LT(CountMoved(), 100000u);

    distant.Remove(QuadChar::kType_JPEG);  // now it shows another picture
    ASSERT_EQ(distant.Add(QuadChar::kType_JPEG).Set(dark.data(), dark.size()), 0);
    std::uint64_t const former = item->GetData().GetSize();
    ASSERT_EQ(distant.GetExactThumbnail(size, true, item), 0);
    EXPECT_LT(item->GetData().GetSize(), former);
  }
  RCNetworkStack::Get().GetConnectionList().SetStatsGathering(false);
}

TEST_F(DistantPicturesTest, AreVerifiedMovedAndPlayedByTheHost) {
  AddFields({{u"Came", kDataText, DBField::kEnterCalculation | DBField::kReplaceExisting, 0,
              u"If ( IsEmpty ( Inside ) ; \"\" ; Get ( UUID ) )"}});
  ASSERT_EQ(Change(*file, u"Open", "open"), 0);
  ASSERT_EQ(Change(*file, u"Inside", "inside"), 0);
  EXPECT_EQ(Get(u"Open").VerifyRemoteContainer(true), 0);
  ASSERT_EQ(ReplaceWholeFile(engine.GetPath("Shop/" + GetFiles().at(0)), "OPEN"), 0);
  EXPECT_EQ(Get(u"Open").VerifyRemoteContainer(true), 824);

  DBContainerCalls::SetRCGetStreamingURLCall([](unistring const& hint, DBBinaryData& value, RCConnection*,
                                                DBContainerCalls::RequyestType type, unistring& url) {
    url = u"rtsp:" + hint + u"/" + value.GetFileName().GetName() +
          unistring::FromASCII(std::to_string(static_cast<int>(type)));
    return Error();
  });
  std::string const url = "rtsp:" + path.GetPathElement(1).ToUTF8() + "/photo.jpg";
  EXPECT_EQ(Get(u"Inside").GetServerURL(DBContainerCalls::kStreamingURL).ToUTF8(), url + "0");
  EXPECT_EQ(Get(u"Inside").GetServerURL(DBContainerCalls::kDigest).ToUTF8(), url + "2");
  DBContainerCalls::SetRCGetStreamingURLCall(nullptr);

  {
    DBSchema schema(*file);
    ASSERT_EQ(schema.Open(), 0);
    DBFieldCatalog& catalog = schema.GetFieldCatalog(orders);
    ASSERT_EQ(catalog.Open(), 0);
    HBSerialKey<7> key;
    ASSERT_TRUE(catalog.GetKeyByName(u"Inside", key, true));
    DBField field(catalog, key);
    ASSERT_EQ(field.Open(), 0);
    field.SetOptions(field.GetOptions() | DBField::kRemoteContainer);
    field.SetMemberData(KBaseDirectories, "\0\0\0\0", 4);
    ASSERT_EQ(field.Commit(), 0);
    ASSERT_EQ(schema.Commit(), 0);
  }
  guest.session.ProcessNotifications();
  TransferLogUpdate log;
  DBRecordCursor order(*guest.file, orders, HBSerialKey<9>(1));
  DBField const field = FieldOf(order, u"Inside");
  DBFieldSpec const spec(orders, field.GetKey());
  std::string const came = Shop::Get(order, u"Came");
  DBContainerTransfer::TransferContainer(order, spec, field, log);
  EXPECT_EQ(log.GetResult(), TransferLogUpdate::kSuccess) << log.GetError().GetCode();
  EXPECT_EQ(GetFiles().size(), 2u);
  EXPECT_EQ(Get(u"Inside").GetRCType(), DBBinaryData::kSecureStorage);
  EXPECT_EQ(Look(*guest.file, u"Inside"), "inside");
  EXPECT_EQ(Shop::Get(order, u"Came"), came);
  EXPECT_NE(came, "");
}

// A table's own picture, which no record has.
TEST_F(DistantPicturesTest, CountForGlobalValues) {
  AddFields({{u"Logo", kDataContainer, DBField::kGlobal}});
  guest.session.ProcessNotifications();
  for (char const* const logo : {"first", "second"}) {
    {
      DBTransaction transaction;
      DBRecordCursor order(*guest.file, orders);
      ASSERT_EQ(PutPicture(order, transaction, u"Logo", logo), 0);
      EXPECT_EQ(Look(*guest.file, u"Logo", 0), logo);
      ASSERT_EQ(guest.file->GetTableProxy(orders).UploadGlobalRecord(), 0);
      guest.session.ProcessNotifications();
      EXPECT_FALSE(guest.file->GetTableProxy(orders).HasOtherGlobals());
      EXPECT_EQ(Look(*guest.file, u"Logo", 0), logo);
      transaction.Abort();
    }
    ASSERT_EQ(guest.session.CloseFileUser(guest.file), 0);
    EXPECT_EQ(GetCounts(), "1");
    Open(guest);
    EXPECT_EQ(Look(*guest.file, u"Logo", 0), logo);
  }
}

}  // namespace
}  // namespace Velmar
