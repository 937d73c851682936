#include "Album.h"
#include "DBSession.h"
#include "DeferredJob.h"

namespace Velmar {

namespace {

// Streams that are far away until somebody fetches them, as those of a host's database.
class Distant final : public DBStoredContainer {
public:
  explicit Distant(std::shared_ptr<DBStoredContainer> real) : mReal(std::move(real)) {}
  Error ReadTable(std::vector<Stream>& streams, CRC& crc) override { return mReal->ReadTable(streams, crc); }
  Error OpenStream(QuadChar type, ByteBuffer& buffer) override { return mReal->OpenStream(type, buffer); }
  CRC GetCRC() const override { return mReal->GetCRC(); }
  std::shared_ptr<DBFileUser> FindFileUser(std::uint32_t opening) const override {
    return mReal->FindFileUser(opening);
  }
  bool IsHere(QuadChar type) override { return !(type == QuadChar::kType_JPEG) || sFetched > 0; }
  Error Fetch(QuadChar) override { return ++sFetched < 0 ? Error(kErrorHostLost) : Error(); }

  static inline int sFetched = 0;

private:
  std::shared_ptr<DBStoredContainer> const mReal;
};

class DistantStore final : public DBContainerStore {
public:
  DistantStore() { Install(this); }
  ~DistantStore() override { Install(&mReal); }
  std::shared_ptr<DBStoredContainer> Hold(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                          HBAbstractKey const& key) override {
    return std::make_shared<Distant>(mReal.Hold(fileUser, table, key));
  }
  Error Fetch(DBBinaryData& value, QuadChar type) override { return mReal.Fetch(value, type); }

private:
  DBContainerStore& mReal = Get();
};

std::vector<std::unique_ptr<DeferredJob>> sJobs;

class DeferredStreamsTest : public Album {};

}  // namespace

TEST_F(DeferredStreamsTest, ComeWhileTheirUserGoesOn) {
  HBSerialKey<9> const row = AddPicture(u"Inside", Noise(5000, 1));
  DBSession::SetJobQueue([](std::unique_ptr<DeferredJob> job) {
    sJobs.push_back(std::move(job));
    return true;
  });
  {
    DistantStore const store;
    Distant::sFetched = 0;
    DBRecordCursor const cursor(*file, orders, row);
    DBFieldSpec const spec(orders, FieldOf(cursor, u"Inside").GetKey());
    DBData value;
    ASSERT_EQ(GetValue(cursor, u"Inside", value), 0);
    DBBinaryData& picture = value.GetBinaryData();
    ByteBuffer* data = nullptr;
    EXPECT_EQ(picture.GetData(QuadChar::kType_FNAM, data), 0);  // comes with the list
    picture.DeferFieldLoading(row, spec);
    EXPECT_EQ(picture.GetData(QuadChar::kType_JPEG, data), kErrorWorkDeferred);
    EXPECT_EQ(picture.GetData(QuadChar::kType_JPEG, data), kErrorWorkDeferred);
    ASSERT_EQ(sJobs.size(), 1u);  // both wait for the same
    ASSERT_FALSE(sJobs[0]->GetNotifiers().empty());
    EXPECT_EQ(sJobs[0]->GetNotifiers()[0].field, spec);
    EXPECT_EQ(sJobs[0]->GetNotifiers()[0].rowPath, row);
    DBSession::PerformDeferredJob(std::move(sJobs[0]));
    sJobs.clear();
    EXPECT_EQ(Distant::sFetched, 1);
    EXPECT_EQ(Content(value), Noise(5000, 1));

    // Who can't be told waits for it.
    Distant::sFetched = 0;
    ASSERT_EQ(GetValue(cursor, u"Inside", value), 0);
    EXPECT_EQ(Content(value), Noise(5000, 1));
    EXPECT_EQ(Distant::sFetched, 1);
    Distant::sFetched = -5;
    ASSERT_EQ(GetValue(cursor, u"Inside", value), 0);
    EXPECT_EQ(value.GetBinaryData().GetData(QuadChar::kType_JPEG, data), kErrorHostLost);
    EXPECT_EQ(value.GetBinaryData().LoadAllAndDisconnect(), kErrorHostLost);
  }
  DBSession::SetJobQueue(nullptr);
}

}  // namespace Velmar
