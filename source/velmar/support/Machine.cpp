#include "support/Machine.h"

#include <dirent.h>
#include <netdb.h>
#include <sched.h>
#include <sys/sysinfo.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <mutex>

#include "support/Clock.h"
#include "support/Directory.h"
#include "support/File.h"
#include "support/Random.h"

namespace Velmar {

namespace {

std::string ReadLine(char const* path) {
  std::ifstream file(path);
  std::string line;
  std::getline(file, line);
  return line;
}

// In bytes; no limit reads as the largest number.
std::uint64_t ContainerMemory(char const* path) {
  std::string const line = ReadLine(path);
  return line.empty() || line == "max" ? ~std::uint64_t{0} : std::strtoull(line.c_str(), nullptr, 10);
}

}  // namespace

int Machine::GetProcessorCount() noexcept {
  static int const count = [] {
    cpu_set_t set;
    int processors = sched_getaffinity(0, sizeof set, &set) == 0 ? CPU_COUNT(&set) : static_cast<int>(sysconf(_SC_NPROCESSORS_ONLN));
    // "200000 100000" lets the container use two processors' time.
    std::string const quota = ReadLine("/sys/fs/cgroup/cpu.max");
    long long time = 0;
    long long period = 0;
    if (std::sscanf(quota.c_str(), "%lld %lld", &time, &period) == 2 && time > 0 && period > 0) {
      processors = std::min(processors, static_cast<int>((time + period - 1) / period));
    }
    return std::max(processors, 1);
  }();
  return count;
}

std::uint64_t Machine::GetPhysicalMemorySize() noexcept {
  struct sysinfo info;
  if (sysinfo(&info) != 0) return 0;
  return std::min<std::uint64_t>(std::uint64_t{info.totalram} * info.mem_unit, ContainerMemory("/sys/fs/cgroup/memory.max")) >> 20;
}

std::uint64_t Machine::GetAvailableMemorySize() noexcept {
  std::ifstream file("/proc/meminfo");
  std::string word;
  std::uint64_t available = 0;
  while (file >> word) {
    if (word == "MemAvailable:") file >> available;
  }
  std::uint64_t const limit = ContainerMemory("/sys/fs/cgroup/memory.max");
  if (limit != ~std::uint64_t{0}) {
    std::uint64_t const used = ContainerMemory("/sys/fs/cgroup/memory.current");
    available = std::min(available, limit > used ? (limit - used) >> 10 : 0);
  }
  return available >> 10;
}

std::uint32_t Machine::GetProcessID() noexcept { return static_cast<std::uint32_t>(getpid()); }

unistring Machine::GetOSShortVersion() {
  utsname name;
  return uname(&name) == 0 ? unistring::FromUTF8(std::string(name.sysname) + ' ' + name.release) : unistring(u"Linux");
}

unistring Machine::GetAppArchitecture() {
#if defined(__x86_64__)
  return u"x86_64";
#elif defined(__aarch64__)
  return u"arm64";
#else
  return u"unknown";
#endif
}

unistring Machine::GetComputerName() {
  char name[256] = {};
  if (gethostname(name, sizeof name - 1) != 0 || !name[0]) return u"?";
  addrinfo hints{};
  hints.ai_flags = AI_CANONNAME;
  addrinfo* found = nullptr;
  std::string result = name;
  if (getaddrinfo(name, nullptr, &hints, &found) == 0) {
    if (found->ai_canonname) result = found->ai_canonname;
    freeaddrinfo(found);
  }
  return unistring::FromUTF8(result);
}

int Machine::CPUsageSampling() {
  static std::mutex mutex;
  static Tick last;
  static std::uint64_t lastBusy = 0;
  static std::uint64_t lastTotal = 0;
  static int percent = 0;
  std::lock_guard lock(mutex);
  if (!last.IsNever() && last.DiffCurrentmSecs() < 1000) return percent;
  last = Tick::CurrentTick();
  unsigned long long times[8] = {};
  std::string const line = ReadLine("/proc/stat");
  std::sscanf(line.c_str(), "cpu %llu %llu %llu %llu %llu %llu %llu %llu", &times[0], &times[1], &times[2], &times[3],
              &times[4], &times[5], &times[6], &times[7]);
  std::uint64_t total = 0;
  for (unsigned long long time : times) total += time;
  std::uint64_t const busy = total - times[3] - times[4];
  if (total > lastTotal) percent = static_cast<int>((busy - lastBusy) * 100 / (total - lastTotal));
  lastBusy = busy;
  lastTotal = total;
  return percent;
}

namespace {
std::mutex sPersistentIDMutex;
unistring& GetPersistentIDText() {
  static unistring id;
  return id;
}
}  // namespace

unistring Machine::GetPersistentID() {
  std::lock_guard lock(sPersistentIDMutex);
  unistring& id = GetPersistentIDText();
  if (!id.empty()) return id;
  Directory folder = Directory::GetDirectory(2);
  File file(folder.MakeUniversalPath(u"MachineID"));
  char text[32];
  std::uint32_t count = 0;
  if (file.Open(File::kPermissionRead) == 0 && file.Read(text, 32, 0, count) == 0 && count == 32) {
    return id = unistring::FromASCII({text, 32});
  }
  static_cast<void>(file.Close());
  std::string const made = UUniqueID::GenerateAsHex(false);
  id = unistring::FromASCII(made);
  // Where nothing can be kept, the number lasts as long as the process.
  if (folder.CreateAll() == 0 && (file.Exists() || file.Create() == 0) && file.Open(File::kPermissionReadWrite) == 0) {
    static_cast<void>(file.Write(made.data(), 32, 0, count));
  }
  return id;
}

void Machine::SetPersistentID(unistring const& id) {
  std::lock_guard lock(sPersistentIDMutex);
  GetPersistentIDText() = id;
}

std::vector<std::string> Machine::GetMACAddresses() {
  std::vector<std::string> addresses;
  if (DIR* const folder = opendir("/sys/class/net")) {
    while (dirent const* const entry = readdir(folder)) {
      std::string const address = ReadLine((std::string("/sys/class/net/") + entry->d_name + "/address").c_str());
      if (address.size() == 17 && address != "00:00:00:00:00:00") addresses.push_back(address);
    }
    closedir(folder);
  }
  std::sort(addresses.begin(), addresses.end());
  return addresses;
}

int Machine::GetNetInterfaceCount(unistring& names) {
  int count = 0;
  names.clear();
  if (DIR* const folder = opendir("/sys/class/net")) {
    while (dirent const* const entry = readdir(folder)) {
      if (entry->d_name[0] == '.') continue;
      if (count++) names += u'\r';
      names += unistring::FromUTF8(entry->d_name);
    }
    closedir(folder);
  }
  return count;
}

}  // namespace Velmar
