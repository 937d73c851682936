#include "../guests/NotForGuests.h"
#include "../records/Shop.h"
#include "vaultine/accounts/DBSharing.h"

namespace Velmar {
namespace {

class LeavingSessionTest : public Shop {};

// A file that has guests can't be closed, and keeps no other from getting what its user leaves there.
TEST_F(LeavingSessionTest, LeavesItsGlobalValuesWhereverItCan) {
  NOT_FOR_GUESTS("they are made up here");
  struct Guests final : DBSharing {
    Guests() { Install(this); }
    ~Guests() { Install(nullptr); }
    std::uint32_t CountGuests(DBFile const& shared) const override { return &shared == file; }
    DBFile const* file = nullptr;
  } guests;
  AddFields({{u"Rate", kDataNumber, DBField::kGlobal}});
  AddOrder(u"Ann", u"3", u"7");
  ASSERT_EQ(session.CloseFileUser(file), 0);
  std::shared_ptr<DBFileUser> shared;
  {
    DBSession leaving;
    ASSERT_EQ(leaving.CreateFileUser(shared, engine.GetPath("Desk.jkd12")), 0);
    ASSERT_EQ(shared->SetShareable(true), 0);
    guests.file = shared->GetMainFile();
    ASSERT_EQ(leaving.OpenFileUser(file, engine.GetPath()), 0);
    {
      DBTransaction transaction;
      DBRecordCursor order(*file, orders, HBSerialKey<9>(1));
      ASSERT_EQ(Put(order, transaction, u"Rate", u"7"), 0);
    }
  }
  shared.reset();
  file.reset();
  ASSERT_EQ(session.OpenFileUser(file, engine.GetPath()), 0);
  EXPECT_EQ(Get(DBRecordCursor(*file, orders, HBSerialKey<9>(1)), u"Rate"), "7");
}

}  // namespace
}  // namespace Velmar
