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
  std::string Look(DBFileUser& by, char16_t const* name, std::uint64_t row = 1) const {
    return GetPicture(DBRecordCursor(by, orders, HBSerialKey<9>(row)), name);
  }
};

}  // namespace Velmar
