/*
 * Declares the sharing interface of DBSharing as it is carried out over the network; the class has
 * no fields of its own, so its objects share the state of the host session and the network stack.
 */
#pragma once

#include "vaultine/accounts/DBSharing.h"

namespace Velmar {

// Guests and hosts, as the floors below know them.
class Sharing final : public DBSharing {
public:
  DBError Begin(DBFileUser& fileUser) override;
  void End(DBFile const& file) override;
  void LetGo(DBFile const& file) override;
  bool HasBegun(DBFile const& file) const override;
  std::uint32_t CountGuests(DBFile const& file) const override;
  // Both strings are written only when it returns true.
  bool GetGuestNames(RCConnection& connection, std::uint32_t session, std::int32_t file, unistring& name,
                     unistring& account) const override;
  void Disconnect(DBFileUser& fileUser, unistring const& message, bool quick) override;
  void Stop() override;
  void Announce() override;
  void NoteOpening(unistring const& fileName, DBError const& error) override;
  unistring GetHostName() const override;
  bool AllowsInsecureFullAccess(DBFile const* file) const override;
  bool AllowsAutoLogin(DBFile const* file) const override;
  bool AllowsGuestAccount(DBFile const* file) const override;
  // Works on the guest's side, for a file opened from a host.
  bool GetHostValue(DBFileUser const& fileUser, std::uint16_t selector, DBData& value) const override;
};

}  // namespace Velmar
