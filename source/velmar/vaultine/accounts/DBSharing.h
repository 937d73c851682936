#pragma once

#include <cstdint>

#include "DBError.h"
#include "support/Machine.h"
#include "support/Unistring.h"

namespace Velmar {

class DBData;
class DBFile;
class DBFileUser;
class RCConnection;

// What the floors below ask of the one that knows other machines: guests of this one's files, and hosts. It installs its one
// instance when the engine starts; until then files are for the sessions of this process alone.
class DBSharing {
public:
  static DBSharing& Get() noexcept { return *sInstance; }
  static void Install(DBSharing* sharing) noexcept { sInstance = sharing ? sharing : &sNobody; }

  // Lets guests into a file that is marked as shared. The host opens it once more, for itself: that user counts for nobody.
  virtual DBError Begin(DBFileUser& /*fileUser*/) { return 0; }
  virtual void End(DBFile const& /*file*/) {}  // the host lets go of it, unless there are guests
  // Guests of other files, which refer to it; not those who are at work.
  virtual void LetGo(DBFile const& /*file*/) {}
  virtual bool HasBegun(DBFile const& /*file*/) const { return false; }
  virtual std::uint32_t CountGuests(DBFile const& /*file*/) const { return 0; }
  // Who that is, as people know them. False: no guest.
  virtual bool GetGuestNames(RCConnection& /*connection*/, std::uint32_t /*session*/, std::int32_t /*file*/,
                             unistring& /*name*/, unistring& /*account*/) const {
    return false;
  }
  // Tells the guests of a file that it closes, and why; who has not left after some seconds loses it.
  virtual void Disconnect(DBFileUser& /*fileUser*/, unistring const& /*message*/, bool /*quick*/) {}
  virtual void Stop() {}      // before the engine does
  virtual void Announce() {}  // somebody has changed a file: guests hear of it at once
  // How an opening has ended: guests who ask for a file that isn't there hear why.
  virtual void NoteOpening(unistring const& /*fileName*/, DBError const& /*error*/) {}
  virtual unistring GetHostName() const {
    return Machine::GetComputerName();
  }  // as others are to see this machine
  // Whether full access is also for those whose password everybody can guess.
  virtual bool AllowsInsecureFullAccess(DBFile const* /*file*/) const { return true; }
  // Whether guests may have the login that a file keeps for everybody, and come without a name.
  virtual bool AllowsAutoLogin(DBFile const* /*file*/) const { return true; }
  virtual bool AllowsGuestAccount(DBFile const* /*file*/) const { return true; }

  // What the function Get answers for a hosted file, where the host knows it. False: it doesn't.
  virtual bool GetHostValue(DBFileUser const& /*fileUser*/, std::uint16_t /*selector*/,
                            DBData& /*value*/) const {
    return false;
  }

protected:
  ~DBSharing() = default;

private:
  static DBSharing sNobody;
  static inline DBSharing* sInstance = &sNobody;
};

inline DBSharing DBSharing::sNobody;

}  // namespace Velmar
