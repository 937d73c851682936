#pragma once

#include "../containers/Album.h"
#include "SharedShop.h"

namespace Velmar {

// Pictures that guests put into the orders of a shared file, and find there.
class GuestPictures : public Shared<Album> {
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
  // A copy of the first order, which has another picture afterwards.
  void CopyBeforeAChange(Guest& guest, DBTransaction& transaction, DBRecordCursor& copy) const {
    ASSERT_EQ(Change(*file, u"Inside", "first"), 0);
    guest.session.ProcessNotifications();
    DBRecordCursor const source(*guest.file, orders, HBSerialKey<9>(1));
    ASSERT_EQ(copy.Create(transaction, &source), 0);
    ASSERT_EQ(Change(*file, u"Inside", "second"), 0);
  }
  std::string Look(DBFileUser& by, char16_t const* name, std::uint64_t row = 1) const {
    return GetPicture(DBRecordCursor(by, orders, HBSerialKey<9>(row)), name);
  }
};

}  // namespace Velmar
