#include <thread>

#include "../containers/Album.h"
#include "../peers/BadNetwork.h"
#include "SharedShop.h"
#include "vaultine/remote/RCContainerCalls.h"
#include "vaultine/remote/RCDownload.h"

namespace Velmar {
namespace {

// Pictures that guests put into the orders of a shared file, and find there.
class GuestPicturesTest : public Shared<Album> {
protected:
  struct Guest {
    DBSession session{DBAuthenticationInfo(u"Ann", u"rose")};
    std::shared_ptr<DBFileUser> file;
  };
  void Open(Guest& guest) const { ASSERT_EQ(guest.session.OpenFileUser(guest.file, path), 0); }

  // Into the first order, or another one.
  DBError Change(DBFileUser& by, char16_t const* name, std::string const& bytes,
                 std::uint64_t row = 1) const {
    DBTransaction transaction;
    DBRecordCursor order(by, orders, HBSerialKey<9>(row));
    DBError const error = PutPicture(order, transaction, name, bytes);
    return error != 0 ? error : transaction.Commit();
  }
  std::string Look(DBFileUser& by, char16_t const* name, std::uint64_t row = 1) const {
    return GetPicture(DBRecordCursor(by, orders, HBSerialKey<9>(row)), name);
  }
};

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

using GuestPicturesThreadsTest = GuestPicturesTest;
TEST_F(GuestPicturesThreadsTest, AnUploadThatBreaksOffIsAnError) {
  BadNetwork way(address.GetPort());
  RCNetAddress around(u"127.0.0.1");
  around.SetPort(static_cast<std::uint16_t>(way.GetPort()));
  MakePathFromNetAddress(path, around, u"Shop");
  Guest guest;
  Open(guest);
  ASSERT_EQ(Change(*guest.file, u"Inside", "former"), 0);
  {
    DBTransaction transaction;
    DBRecordCursor order(*guest.file, orders, HBSerialKey<9>(1));
    ASSERT_EQ(order.OpenRow(transaction), 0);
    way.delay = 5;  // a piece takes longer than the cut
    std::thread cut([&] {
      Thread::Sleep(100);
      way.Cut();
      way.delay = 0;
    });
    EXPECT_EQ(PutPicture(order, transaction, u"Inside", Noise(20000000, 1)), 20603);
    cut.join();
  }
  for (Tick const start = Tick::CurrentTick(); file->GuestCount() > 0 && start.DiffCurrentSecs() < 60;)
    Thread::Sleep(10);
  EXPECT_EQ(GetCounts(), "1");
  EXPECT_EQ(Look(*file, u"Inside"), "former");
}

// --- What a guest's process may send, whatever it is -------------------------------------------------------

class ForgingGuestTest : public GuestPicturesTest {
protected:
  void SetUp() override {
    GuestPicturesTest::SetUp();
    DBPrivileges set(*file, KUnknown);
    ASSERT_EQ(set.Create(), 0);
    ASSERT_EQ(set.SetName(u"Clerks"), 0);
    DBAccess access;
    for (auto const selector : {DBAccess::kView, DBAccess::kEdit, DBAccess::kCreate})
      access.SetRowAccessLevel(selector, DBAccess::kAllRows);
    access.SetDefaultFieldAccess(DBAccessLevel::kReadWrite);
    set.SetTableAccess(orders, access);
    set.SetFieldAccess(orders, KeyOf(u"Secure"), DBAccessLevel::kNone);
    set.SetFieldAccess(orders, KeyOf(u"Open"), DBAccessLevel::kReadOnly);
    ASSERT_EQ(set.Commit(), 0);
    AddGuest(u"Eve", u"pear", set.GetKey());
    for (auto const& [field, bytes] :
         {std::pair(u"Inside", "seen"), {u"Secure", "secret"}, {u"Open", "open"}})
      ASSERT_EQ(Change(*file, field, bytes), 0);
    ASSERT_EQ(eve.OpenFileUser(remote, path), 0);
  }
  HBSerialKey<5> KeyOf(char16_t const* field) const {
    return HBSerialKey<5>(FieldOf(DBRecordCursor(*file, orders), field).GetKey());
  }
  template <class Call>
  Call Make() const {
    return Call(RCConnectionPtr(remote->GetHost()->GetConnection()), eve.GetSessionID(),
                remote->GetHost()->GetFileId());
  }
  std::string Download(DBHostContainers::Stream const& stream) const {
    auto call = Make<RCDownloadFile>();
    std::string_view data;
    Error const error = call.Call(stream, 0, 1000, data);
    return error == 0 ? std::string(data) : "#" + std::to_string(error.GetCode());
  }
  DBHostContainers::Stream Name(std::uint64_t entry) const {
    DBHostContainers::Stream stream{orders, HBSerialKey<5>(entry), QuadChar::kType_JPEG, 1000};
    auto const stored =
        std::dynamic_pointer_cast<StoredContainer>(DBContainerStore::Get().Hold(*file, orders, stream.entry));
    for (StoredContainer::File const& place : stored->GetFiles()) {
      stream.baseFolder = 1;
      stream.folder = place.folder;
      stream.name = place.name;
    }
    return stream;
  }

  DBSession eve{DBAuthenticationInfo(u"Eve", u"pear")};
  std::shared_ptr<DBFileUser> remote;
};

TEST_F(ForgingGuestTest, GetsWhatHisFieldsShow) {
  EXPECT_EQ(Look(*remote, u"Inside"), "seen");
  EXPECT_EQ(Look(*remote, u"Open"), "open");
  EXPECT_EQ(Download(Name(1)), "seen");
  EXPECT_EQ(Download(Name(2)), "#100");
  EXPECT_EQ(Download(Name(3)), "open");
  DBHostContainers::Stream other = Name(3);
  other.entry = HBSerialKey<5>(1);
  EXPECT_EQ(Download(other), "#826") << "by the name of another entry's file";
  other = Name(3);
  other.folder = u"../../../../../../etc/";
  other.name = u"passwd";
  EXPECT_EQ(Download(other), "#826");
  EXPECT_EQ(Download({orders, HBSerialKey<5>(99), QuadChar::kType_JPEG, 1000}), "#100");

  auto const download = [&](HBAbstractKey const& place) {
    HBTempPosition got;
    HBPosition::NodeState state = HBPosition::kNoNode;
    EXPECT_EQ(Make<RCDownloadFromHost>().Call(place, got, place, state), 0);
    return state;
  };
  HBKey<255> const items = LibraryEntry::GetItemsPath(orders);
  EXPECT_EQ(download(LibraryEntry::GetPath(orders, HBSerialKey<5>(1))), HBPosition::kBranchNode);
  HBKey<255> library(orders);
  library.Append(KLibrary);
  for (HBKey<255> const& place : {LibraryEntry::GetPath(orders, HBSerialKey<5>(2)), items, library,
                                  LibraryEntry::GetIndexPath(orders), HBKey<255>(orders)})
    EXPECT_EQ(download(place), HBPosition::kNoNode) << place.KeyToText().ToUTF8();
  HBTempPosition wanted;
  HBTempPosition got;
  wanted.Put(HBSerialKey<5>(2), nullptr, 0);
  EXPECT_EQ(Make<RCDownloadList>().Call(items, wanted, got), 9);
}

// Only what is his own, or what he may see.
TEST_F(ForgingGuestTest, KeepsAndCommitsNoOthers) {
  auto const change = [&](std::uint64_t entry, std::int32_t delta) {
    return Make<RCAdjustReferenceCount>().Call(LibraryEntry::GetPath(orders, HBSerialKey<5>(entry)), delta);
  };
  EXPECT_EQ(change(2, 1), 0u);
  EXPECT_EQ(change(1, 2), 2u);
  EXPECT_EQ(change(1, -5), 0u);
  EXPECT_EQ(change(2, -5), 0u);
  EXPECT_EQ(Make<RCAdjustReferenceCount>().Call(orders, 1), RCAdjustReferenceCount::kFailed);
  EXPECT_EQ(GetCounts(), "1 1 1");

  // A record refers to it by a text, which his process may write as it likes.
  struct Forger final : DBHostContainers {
    Error Save(DBBinaryData&, DBFileUser const& by, HBSerialKey<5> const& table, HBAbstractKey const&,
               unistring const&, HBSerialKey<5>& key, std::shared_ptr<DBStoredContainer>& stored) override {
      key = HBSerialKey<5>(2);
      stored = DBContainerStore::Get().Hold(by, table, HBSerialKey<5>(1));
      return 0;
    }
  } forger;
  DBHostContainers* const own = &DBHostContainers::Get();
  DBHostContainers::Install(&forger);
  EXPECT_NE(Change(*remote, u"Inside", "mine"), 0);
  DBHostContainers::Install(own);
  EXPECT_EQ(Look(*file, u"Inside"), "seen");
  EXPECT_EQ(GetCounts(), "1 1 1");
}

TEST_F(ForgingGuestTest, PutsNothingWhereHeMayNot) {
  auto const upload = [&](char16_t const* field, std::string const& bytes, CRC const* digest,
                          unistring const& folder, HBSerialKey<5>& key) {
    HBTempPosition value;
    value.Put(DBBinaryData::MakeDataKey(QuadChar::kType_JPEG), bytes.data(),
              static_cast<std::uint32_t>(bytes.size()));
    std::string const table =
        DBStoredContainer::PackTable({{QuadChar::kType_JPEG, static_cast<std::uint32_t>(bytes.size())}});
    value.Put(KType, table.data(), static_cast<std::uint32_t>(table.size()));
    if (digest) value.Put(KCount, digest->GetBytes(), CRC::kSize);
    HBSerialKey<5> const target = field ? KeyOf(field) : HBSerialKey<5>(KUnknown);
    return RCUploadBinaryData(*remote).Call(value, orders, target, folder, key);
  };
  HBSerialKey<5> key;
  for (char16_t const* const field : {u"Secure", u"Open", u"Customer"})
    EXPECT_EQ(upload(field, "mine", nullptr, {}, key), 201);
  std::string const film = Noise(5000000, 1);
  EXPECT_EQ(upload(u"Secure", film, nullptr, {}, key), 201);

  // Who names another one's digest doesn't get that, nor takes its place.
  CRC const secret = DBContainerStore::Get().Hold(*file, orders, HBSerialKey<5>(2))->GetCRC();
  ASSERT_EQ(upload(u"Inside", "mine", &secret, {}, key), 0);
  EXPECT_EQ(key.GetValue(), 4u);
  EXPECT_NE(DBContainerStore::Get().Hold(*file, orders, key)->GetCRC(), secret);

  DBPrivileges set(*file, remote->GetPrivileges()->GetKey());
  ASSERT_EQ(set.Open(), 0);
  set.SetFieldAccess(orders, KeyOf(u"Open"), DBAccessLevel::kReadWrite);
  ASSERT_EQ(set.Commit(), 0);
  std::size_t const before = GetFiles().size();
  for (char16_t const* const folder : {u"../../../up", u"/tmp/up", u"..\\..\\up", u".."})
    EXPECT_EQ(upload(u"Open", unistring(folder).ToUTF8(), nullptr, folder, key), 0);
  EXPECT_EQ(GetFiles().size(), before + 4) << "all below the folder of the file";
}

}  // namespace
}  // namespace Velmar
