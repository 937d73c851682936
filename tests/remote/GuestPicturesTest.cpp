#include "GuestPictures.h"
#include "vaultine/remote/RCUploadDownload.h"

namespace Velmar {
namespace {

using GuestPicturesTest = GuestPictures;

// In the database, and beside it encrypted and open; of a few bytes, in one piece and in several.
TEST_F(GuestPicturesTest, TwoPutTheSameOneAndAThirdOneReadsIt) {
  Guest first;
  Guest second;
  Guest third;
  for (Guest* const guest : {&first, &second, &third}) Open(*guest);
  int round = 0;
  for (char16_t const* const field : {u"Inside", u"Secure", u"Open"}) {
    for (std::size_t const size : {10u, 5000u, 3000000u}) {
      std::string const bytes = Noise(size, static_cast<unsigned>(++round));
      ASSERT_EQ(Change(*first.file, field, bytes, 1), 0) << round;
      ASSERT_EQ(Change(*second.file, field, bytes, 2), 0) << round;
      EXPECT_EQ(Look(*third.file, field, 1), bytes) << round;
      EXPECT_EQ(Look(*third.file, field, 2), bytes) << round;
      EXPECT_EQ(Look(*file, field, 1), bytes) << round;
    }
  }
  EXPECT_EQ(GetCounts(), "2 2 2");
}

TEST_F(GuestPicturesTest, WhoGoesLeavesNothingThatNoRecordHas) {
  Guest stays;
  Open(stays);
  ASSERT_EQ(Change(*stays.file, u"Inside", "kept"), 0);
  {
    Guest goes;
    Open(goes);
    DBTransaction transaction;
    DBRecordCursor order(*goes.file, orders, HBSerialKey<9>(2));
    ASSERT_EQ(PutPicture(order, transaction, u"Inside", Noise(3000, 1)), 0);
    ASSERT_EQ(PutPicture(order, transaction, u"Secure", Noise(3000, 2)), 0);
    EXPECT_EQ(GetCounts(), "1 0 0") << "the host keeps them for him";
    transaction.Abort();
    EXPECT_EQ(GetCounts(), "1");
    ASSERT_EQ(PutPicture(order, transaction, u"Open", Noise(3000, 3)), 0);
    EXPECT_EQ(GetCounts(), "1 0");
    goes.file->GetMainFile()->GetConnection()->Disconnect();
    EXPECT_EQ(transaction.Commit(), 20603);
  }
  for (Tick const start = Tick::CurrentTick(); file->GuestCount() > 1 && start.DiffCurrentSecs() < 60;)
    Thread::Sleep(10);
  EXPECT_EQ(GetCounts(), "1");
  EXPECT_EQ(GetFiles(), std::vector<std::string>());
  EXPECT_EQ(Look(*file, u"Open", 2), "none");
}

// The first pieces of a film, and then its sender is gone.
class BrokenUpload final : public RCUploadDownload {
public:
  BrokenUpload(DBFileUser const& fileUser, HBSerialKey<5> const& table, HBSerialKey<5> const& field)
      : RCUploadDownload(fileUser, 88, 1049156), mTable(table), mField(field) {}
  Error Call(HBPosition const& film) { return Exchange(&film, nullptr); }
  std::uint32_t CountSent() const { return CountPieces(); }

private:
  void PushRequest() override {
    if (CountPieces() == 3) GetConnection().Disconnect();
    Push(mTable);
    Push(mField);
    Push(unistring());
    Push(std::uint64_t{0});
    Push(std::uint64_t{0});
  }
  void PopResult() override {
    Pop<std::uint16_t>();
    HBKey<10> key(KNull);
    Pop(key);
    Pop<unistring>();
  }
  HBSerialKey<5> const mTable;
  HBSerialKey<5> const mField;
};

TEST_F(GuestPicturesTest, AnUploadThatBreaksOffLeavesTheRecordAsItWas) {
  Guest guest;
  Open(guest);
  ASSERT_EQ(Change(*guest.file, u"Inside", "former"), 0);
  DBRecordCursor order(*guest.file, orders, HBSerialKey<9>(1));
  {
    DBTransaction transaction;
    ASSERT_EQ(order.OpenRow(transaction), 0);
    std::string const bytes = Noise(10000000, 1);
    HBTempPosition film;
    film.Put(DBBinaryData::MakeDataKey(QuadChar::kType_JPEG), ByteBuffer(bytes.data(), bytes.size()));
    BrokenUpload upload(*guest.file, orders, HBSerialKey<5>(FieldOf(order, u"Inside").GetKey()));
    EXPECT_EQ(upload.Call(film), 20603);
    EXPECT_EQ(upload.CountSent(), 3u);
    EXPECT_EQ(PutPicture(order, transaction, u"Inside", "other"), 20603);
  }
  for (Tick const start = Tick::CurrentTick(); file->GuestCount() > 0 && start.DiffCurrentSecs() < 60;)
    Thread::Sleep(10);
  EXPECT_EQ(GetCounts(), "1");
  EXPECT_EQ(Look(*file, u"Inside"), "former");
}

}  // namespace
}  // namespace Velmar
