#include "MariaDB.h"
#include "../support/Places.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <fstream>
#include <map>
#include <thread>

namespace QNODBC {

namespace {

// The server refuses to run as root, and is to end with the test, however that ends.
std::string AsOrdinaryUser() {
  return getuid() == 0 ? "setpriv --reuid=nobody --regid=nogroup --clear-groups --pdeathsig=KILL "
                       : "setpriv --pdeathsig=KILL ";
}

}  // namespace

void AddDataSource(std::string const& name, std::string const& settings) {
  static std::string const file = [] {
    std::string path = (std::filesystem::temp_directory_path() / "sources.XXXXXX").string();
    close(mkstemp(path.data()));
    setenv("ODBCINI", path.c_str(), 1);
    std::atexit([] { std::filesystem::remove(getenv("ODBCINI")); });
    return path;
  }();
  static std::map<std::string, std::string> sources;
  sources[name] = settings;
  std::ofstream sink(file);
  for (auto const& [source, lines] : sources) sink << '[' << source << "]\n" << lines << "\n\n";
}

MariaDB& MariaDB::GetEmpty() {
  static MariaDB server;
  if (server.mServer == 0) server.Start();
  server.Run("DROP DATABASE IF EXISTS shop; CREATE DATABASE shop CHARACTER SET utf8mb4");
  return server;
}

// A server that starts removes the temporary tables of all others that have the same folder for them.
MariaDB::MariaDB() {
  std::string folder = (std::filesystem::temp_directory_path() / "server.XXXXXX").string();
  mFolder = mkdtemp(folder.data());
  std::filesystem::permissions(mFolder, std::filesystem::perms::all);
  std::string const install =
      AsOrdinaryUser() + "tar -x -C " + folder + std::string(" <'") + kEmptyServer + "'";
  EXPECT_EQ(std::system(install.c_str()), 0) << "see " << folder;
  Start();
  Run("CREATE USER anna IDENTIFIED BY 'secret'; GRANT ALL ON shop.* TO anna");
  AddDataSource("shop",
                std::string("Driver=") + kAnswersMySQL + "\nDATABASE=shop\nSOCKET=" + folder + "/socket");
}

void MariaDB::Start() {
  std::string const command = "exec " + AsOrdinaryUser() +
                              "/usr/sbin/mariadbd --no-defaults --datadir=" + mFolder.string() +
                              "/data --tmpdir=" + mFolder.string() + " --socket=" + mFolder.string() +
                              "/socket --skip-networking --skip-log-bin --innodb-log-file-size=4M "
                              "--innodb-buffer-pool-size=32M --innodb-flush-log-at-trx-commit=2 >>" +
                              mFolder.string() + "/log 2>&1";
  mServer = fork();
  if (mServer == 0) {
    execl("/bin/sh", "sh", "-c", command.c_str(), nullptr);
    _exit(127);
  }
  std::string const isReady = GetClient() + " -e 'SELECT 1' >/dev/null 2>&1";
  for (int i = 0; std::system(isReady.c_str()) != 0; ++i) {
    ASSERT_LT(i, 1000) << "see " << mFolder;
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
}

void MariaDB::Kill() {
  if (mServer == 0) return;
  kill(mServer, SIGKILL);
  waitpid(mServer, nullptr, 0);
  mServer = 0;
}

void MariaDB::StandStill(bool on) const {
  kill(mServer, on ? SIGSTOP : SIGCONT);
  if (on) waitpid(mServer, nullptr, WUNTRACED);  // its threads may still answer meanwhile
}

MariaDB::~MariaDB() {
  Kill();
  if (!testing::UnitTest::GetInstance()->Failed()) std::filesystem::remove_all(mFolder);
}

std::string MariaDB::GetClient() const {
  return "mariadb --no-defaults --default-character-set=utf8mb4 -N -u root -S " + mFolder.string() +
         "/socket";
}

void MariaDB::Run(std::string const& statements) const {
  FILE* const client = popen(GetClient().c_str(), "w");
  fputs(statements.c_str(), client);
  EXPECT_EQ(pclose(client), 0) << statements;
}

std::string MariaDB::Ask(std::string const& question) const {
  FILE* const client = popen((GetClient() + " shop -e \"" + question + "\"").c_str(), "r");
  std::string answer;
  for (std::array<char, 4096> part; std::size_t const length = fread(part.data(), 1, part.size(), client);)
    answer.append(part.data(), length);
  pclose(client);
  return answer.substr(0, answer.find_last_not_of('\n') + 1);
}

}  // namespace QNODBC
