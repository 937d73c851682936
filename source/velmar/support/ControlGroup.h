#pragma once

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <fstream>
#include <limits>
#include <locale>
#include <string>
#include <vector>

namespace Velmar {

// What the system lets the process have, together with others. A container sees its limits at the root, and a
// service has them in a group of its own below that. Each group above may allow less.
class ControlGroup {
public:
  explicit ControlGroup(char const* membership = "/proc/self/cgroup",
                        std::string const& root = "/sys/fs/cgroup") {
    std::ifstream file(membership);
    std::string group;
    while (std::getline(file, group) && !group.starts_with("0::/")) {
    }
    group.erase(0, std::min<std::size_t>(group.size(), 3));
    for (; group.size() > 1; group.erase(group.rfind('/'))) mFolders.push_back(root + group + "/");
    mFolders.push_back(root + "/");
  }

  // In bytes; without a limit the largest number.
  std::uint64_t GetMemory() const {
    std::uint64_t least = kUnlimited;
    for (std::string const& folder : mFolders) least = std::min(least, ReadNumber(folder + "memory.max"));
    return least;
  }
  std::uint64_t GetFreeMemory() const {
    std::uint64_t least = kUnlimited;
    for (std::string const& folder : mFolders) {
      std::uint64_t const limit = ReadNumber(folder + "memory.max");
      if (limit == kUnlimited) continue;
      // What files left in the cache counts as used, but gives way.
      std::uint64_t used = ReadNumber(folder + "memory.current");
      std::uint64_t cached = 0;
      std::ifstream details(folder + "memory.stat");
      for (std::string word; details >> word;) {
        if (word == "inactive_file") details >> cached;
      }
      used -= std::min(used, cached);
      least = std::min(least, limit - std::min(limit, used));
    }
    return least;
  }
  // Of this many processors it has all the time.
  int GetProcessors() const {
    int most = std::numeric_limits<int>::max();
    for (std::string const& folder : mFolders) {
      std::ifstream file(folder + "cpu.max");  // "200000 100000" are two
      file.imbue(std::locale::classic());      // the program's may have blanks within numbers
      long long time = 0;
      long long period = 0;
      if (file >> time >> period && time > 0 && period > 0)
        most = std::min(most, static_cast<int>((time + period - 1) / period));
    }
    return most;
  }

private:
  static constexpr std::uint64_t kUnlimited = ~std::uint64_t{0};

  static std::uint64_t ReadNumber(std::string const& path) {
    std::uint64_t number = 0;
    return std::ifstream(path) >> number ? number : kUnlimited;  // "max"
  }

  std::vector<std::string> mFolders;
};

}  // namespace Velmar
