// Opens a database as a killed process has left it, and its journal and log say anything. Build with clang:
//   cmake -B build/fuzz -DCMAKE_CXX_COMPILER=clang++ -DVELMAR_FUZZ=ON -DVELMAR_SANITIZER=address,undefined,fuzzer-no-link
//   ninja -C build/fuzz KilledFuzz && build/fuzz/tests/KilledFuzz -detect_leaks=0 CORPUS
#include <sys/resource.h>

#include <algorithm>
#include <csignal>
#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "../support/Killed.h"
#include "../support/TestFolder.h"
#include "Check.h"
#include "HBFile.h"
#include "HBPosition.h"
#include "HBTranLogManagerMain.h"
#include "vaultine/storage/HBEngine.h"
#include "vaultine/storage/HBTranLogSeam.h"
#include "vaultine/storage/HBWholeChange.h"

namespace Velmar {

class KilledFile {
public:
  KilledFile() {
    Check(Run([](HBFile& file) { return file.CreateOpen() == 0 && file.Close() == 0 ? 0 : 1; }) == 0);
    Files const sound = Read();
    for (int after = 4; after < 120; after += 3) {
      Write(sound);
      Run([&](HBFile& file) -> int {
        Check(file.Open(File::kPermissionReadWrite) == 0);
        Killer const killer(after);
        for (std::uint32_t commit = 1;; ++commit) {
          Put(file, commit);
          Check(HardenChanges(file) == 0 && (commit % 3 != 0 || file.Flush() == 0));
        }
      });
      mLeft.push_back(Read());
    }
    StartEngine(false);
    rlimit const most{1 << 24, 1 << 24};  // or a file of terabytes would be verified
    Check(::setrlimit(RLIMIT_FSIZE, &most) == 0 && std::signal(SIGXFSZ, SIG_IGN) != SIG_ERR);
  }

  // The first byte chooses the moment of the kill. Four follow for each change: what it does with the journal or the log, where, in two,
  // and a value.
  void Take(unsigned char const* data, std::size_t size) {
    if (size == 0) return;
    Files files = mLeft[data[0] % mLeft.size()];
    for (++data, --size; size >= 4; data += 4, size -= 4) {
      std::string& bytes = files[1 + data[0] % 2];
      std::size_t const at = data[1] * 256u + data[2] + (data[0] & 4 ? 65536u : 0u);
      if (at >= bytes.size()) continue;
      std::size_t const block = at / 512 * 512;
      if (data[0] & 8) {
        bytes[at] = static_cast<char>(data[3]);
      } else if (data[0] & 16) {
        bytes.resize(at);
      } else {  // one block over another
        std::string const other = bytes.substr(std::min<std::size_t>(data[3] * 512u, bytes.size()), 512);
        bytes.replace(block, other.size(), other);
      }
    }
    Write(files);
    HBFile file(mPaths[0]);
    if (file.Open(File::kPermissionReadWrite) != 0) return;
    Check(IsWhole(file));
    Put(file, 1);
    static_cast<void>(file.Close());
  }

private:
  using Files = std::vector<std::string>;  // the database, its journal, the log

  void StartEngine(bool isLogged) const {
    HBEngine::Startup(true, 0, nullptr, isLogged, isLogged);
    HBTranLogManagerMain& log = HBTranLogManagerMain::instance();
    log.SetPrefLogPath(mFolder.Get("log/"));
    log.SetPrefLogSize(2, 1);
    HBTranLogManagerMain::Install();
    Check(!isLogged || log.Startup() == 0);
  }
  template <class Work>
  int Run(Work const& work) const {
    return WaitForProcess(StartProcess([&] {
      StartEngine(true);
      HBFile file(mPaths[0]);
      return work(file);
    }));
  }

  // All values are of the same commit.
  static constexpr int kValues = 60;
  static void Put(HBFile& file, std::uint32_t commit) {
    HBPosition root(&file, KNull);
    HBWholeChange const change(&file);
    std::string const text(100 + commit * 7 % 100, static_cast<char>(commit));
    for (int i = 0; i < kValues; ++i)
      root.Put(HBSerialKey<9>(i), text.data(), static_cast<std::uint32_t>(text.size()));
  }
  static bool IsWhole(HBFile& file) {
    HBPosition root(&file, KNull);
    std::string first;
    for (int i = 0; i < kValues; ++i) {
      std::string text(200, '\0');
      std::uint32_t length = 0;
      root.Get(HBSerialKey<9>(i), text.data(), length, 200);
      text.resize(length);
      if (i == 0) first = text;
      if (text != first || text.find_first_not_of(text[0]) != std::string::npos) return false;
    }
    return true;
  }

  Files Read() const {
    Files files;
    for (UniversalPath const& path : mPaths) {
      std::ifstream file(path.StdioPath(), std::ios::binary);
      std::string& bytes =
          files.emplace_back(std::istreambuf_iterator<char>(file), std::istreambuf_iterator<char>());
      if (path == mPaths[2]) bytes.resize(bytes.find_last_not_of('\0') + 1);
    }
    return files;
  }
  // In their places: the journal knows the database by its number.
  void Write(Files const& files) const {
    std::filesystem::remove_all(mFolder.GetPath() + "/log/Archive");
    for (std::size_t i = 0; i < files.size(); ++i) {
      std::string const path = mPaths[i].StdioPath();
      std::ofstream(path, std::ios::binary)
          .write(files[i].data(), static_cast<std::streamsize>(files[i].size()));
      if (files[i].empty()) std::filesystem::remove(path);
      if (i == 2 && !files[i].empty()) std::filesystem::resize_file(path, (1 << 20) + 4096);
    }
  }

  TestFolder const mFolder;
  UniversalPath const mPaths[3] = {mFolder.Get("killed.jkd12"), mFolder.Get("killed.jkd12.flush"),
                                   mFolder.Get("log/restore_001.qntl")};
  std::vector<Files> mLeft;
};

}  // namespace Velmar

extern "C" int LLVMFuzzerTestOneInput(unsigned char const* data, std::size_t size) {
  static Velmar::KilledFile& file = *new Velmar::KilledFile;
  file.Take(data, size);
  return 0;
}
