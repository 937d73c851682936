#pragma once

#include <sys/types.h>

#include <filesystem>
#include <string>

namespace QNODBC {

// A database server of the test program's own, in a temporary folder. The data source "shop" leads to a database of that name,
// through a driver that calls the server MySQL. Its user is root without a password, or anna with "secret".
class MariaDB {
public:
  static MariaDB& GetEmpty();
  ~MariaDB();
  MariaDB(MariaDB const&) = delete;
  MariaDB& operator=(MariaDB const&) = delete;

  void Start();
  void Kill();                                    // as a power cut does
  void StandStill(bool on) const;                 // it has its connections, and answers nobody
  void Run(std::string const& statements) const;  // by its own client
  std::string Ask(std::string const& question) const;

private:
  MariaDB();
  std::string GetClient() const;
  std::filesystem::path mFolder;
  pid_t mServer = 0;
};

// Adds a data source to those that the driver manager knows in this process. It remembers the settings of those that it has
// connected.
void AddDataSource(std::string const& name, std::string const& settings);

}  // namespace QNODBC
