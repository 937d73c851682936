#pragma once

#include <netinet/in.h>
#include <postgresql/libpq-fe.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "Benchmark.h"

// A server of its own in a temporary folder, and a client that reaches it over the network. Whatever fails there ends the program.
class PostgreSQL {
public:
  explicit PostgreSQL(std::string const& folder) : mFolder(folder), mPort(FindPort()) {
    std::filesystem::create_directory(folder);
    // When root runs this, initdb runs as another user, who must be able to create the data folder
    // and the logs in here.
    std::filesystem::permissions(folder, std::filesystem::perms::all);
    std::string const password = folder + "/password";
    Run("echo secret >" + password);
    Run(AsOrdinaryUser() + FindPrograms() + "/initdb -D " + folder +
        "/data -U owner -A scram-sha-256 --pwfile=" + password + " --no-sync >" + folder + "/initdb 2>&1");
    // Its commits, like ours, don't wait for the disk.
    Run(AsOrdinaryUser() + FindPrograms() + "/pg_ctl -D " + folder + "/data -l " + folder +
        "/log -w start -o '-h 127.0.0.1 -p " + mPort + " -k " + folder +
        " -c synchronous_commit=off -c shared_buffers=400MB' >/dev/null");
  }
  ~PostgreSQL() {
    // An immediate stop skips the closing checkpoint, which is enough for data that no later start
    // will read.
    Run(AsOrdinaryUser() + FindPrograms() + "/pg_ctl -D " + mFolder + "/data -m immediate stop >/dev/null");
  }
  PostgreSQL(PostgreSQL const&) = delete;
  PostgreSQL& operator=(PostgreSQL const&) = delete;

  class Client {
  public:
    explicit Client(PostgreSQL const& server)
        : mConnection(PQconnectdb(("host=127.0.0.1 port=" + server.mPort +
                                   " user=owner password=secret dbname=postgres sslmode=disable")
                                      .c_str())) {
      Check(PQstatus(mConnection) == CONNECTION_OK, PQerrorMessage(mConnection));
    }
    ~Client() { PQfinish(mConnection); }
    Client(Client const&) = delete;
    Client& operator=(Client const&) = delete;

    void Prepare(char const* name, char const* statement) {
      Take(PQprepare(mConnection, name, statement, 0, nullptr));
    }
    // The length of all texts that it answers.
    std::int64_t Run(char const* statement) { return Take(PQexec(mConnection, statement)); }
    std::int64_t Run(char const* prepared, std::vector<std::string> const& values) {
      std::vector<char const*> texts;
      for (std::string const& value : values) texts.push_back(value.c_str());
      // The null lengths and formats mean that each value is text ending at its zero byte, and the
      // last 0 asks for text back. The pointers lead into the caller's strings, which outlive the
      // call.
      return Take(PQexecPrepared(mConnection, prepared, static_cast<int>(texts.size()), texts.data(), nullptr,
                                 nullptr, 0));
    }

  private:
    // Owns the result and clears it after adding up its cells: a row with "ab" and "cde" gives 5,
    // and a NULL adds 0. A command without rows gives 0.
    std::int64_t Take(PGresult* result) {
      ExecStatusType const status = PQresultStatus(result);
      Check(status == PGRES_COMMAND_OK || status == PGRES_TUPLES_OK, PQerrorMessage(mConnection));
      std::int64_t bytes = 0;
      int const columns = PQnfields(result);
      for (int row = 0, rows = PQntuples(result); row < rows; ++row) {
        for (int column = 0; column < columns; ++column) bytes += PQgetlength(result, row, column);
      }
      PQclear(result);
      return bytes;
    }
    PGconn* const mConnection;
  };

private:
  static void Run(std::string const& command) { Check(std::system(command.c_str()) == 0, command.c_str()); }
  // It refuses to run as root.
  static std::string AsOrdinaryUser() {
    return ::getuid() == 0 ? "setpriv --reuid=nobody --regid=nogroup --clear-groups " : "";
  }
  static std::string FindPrograms() {
    std::string newest;
    for (auto const& version : std::filesystem::directory_iterator("/usr/lib/postgresql"))
      newest = std::max(newest, version.path().string() + "/bin");
    return newest;
  }
  static std::string FindPort() {
    sockaddr_in address{};
    socklen_t size = sizeof address;
    address.sin_family = AF_INET;
    int const found = ::socket(AF_INET, SOCK_STREAM, 0);
    // Port 0 in the zeroed address lets the system choose a port, and getsockname tells which one
    // it took.
    Check(::bind(found, reinterpret_cast<sockaddr*>(&address), size) == 0 &&
              ::getsockname(found, reinterpret_cast<sockaddr*>(&address), &size) == 0,
          "no port is free");
    ::close(found);
    return std::to_string(ntohs(address.sin_port));
  }

  std::string const mFolder;
  std::string const mPort;
};
