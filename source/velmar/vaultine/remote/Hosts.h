#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "DBError.h"

namespace Velmar {

class DBFileUser;

// What an application of the draft calls.
struct VELMAR_EXPORT Hosts {
  // Lets guests use a file that a session of this process has open. The program says first that it is a server.
  static DBError Share(DBFileUser& fileUser, std::uint16_t port, std::string const& certificate,
                       std::string const& authorities);
  static DBError StartGuest(std::string const& certificate, std::string const& authorities);
  static DBError GetFileList(std::string const& host, std::uint16_t port, std::vector<unistring>& names);
  static void Stop();
  // When a silent host is asked whether it lives, and how long for; in milliseconds.
  static void SetPatience(std::uint32_t silence, std::uint32_t patience);
  // Ends all calls that are under way to the file's host. What a person does who is tired of waiting; any thread may.
  static void GiveUp(DBFileUser& fileUser);
  static DBError Reconnect(DBFileUser& fileUser);
  // For measurements: how many calls went out, and one call that does nothing with so many bytes each way.
  static std::uint64_t CountCalls();
  // Any bytes at all as one call; the reply.
  static DBError Raw(std::string const& host, std::uint16_t port, std::string const& call,
                     std::string& reply);
  static DBError Ping(std::string const& host, std::uint16_t port, std::uint32_t bytes);
};

}  // namespace Velmar
