#include "support/Machine.h"

#include <dirent.h>
#include <ifaddrs.h>
#include <netdb.h>
#include <netinet/in.h>
#include <sched.h>
#include <sys/sysinfo.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <new>
#include <numeric>
#include <set>

#include "support/Clock.h"
#include "support/ControlGroup.h"
#include "support/Directory.h"
#include "support/Random.h"

namespace Velmar {

namespace {

std::string ReadLine(char const* path) {
  std::ifstream file(path);
  std::string line;
  std::getline(file, line);
  return line;
}

// Who finds no memory to ask its group goes by what the machine has.
template <typename Number, typename Ask>
Number Limit(Number ofMachine, Ask const& ask) noexcept {
  try {
    return std::min(ofMachine, ask(ControlGroup()));
  } catch (std::bad_alloc const&) {
    return ofMachine;
  }
}

}  // namespace

int Machine::GetProcessorCount() noexcept {
  static int const count = [] {
    cpu_set_t set;
    int processors = sched_getaffinity(0, sizeof set, &set) == 0
                         ? CPU_COUNT(&set)
                         : static_cast<int>(sysconf(_SC_NPROCESSORS_ONLN));
    return std::max(Limit(processors, [](ControlGroup const& group) { return group.GetProcessors(); }), 1);
  }();
  return count;
}

std::uint64_t Machine::GetPhysicalMemorySize() noexcept {
  struct sysinfo info;
  if (sysinfo(&info) != 0) return 0;
  std::uint64_t const size = std::uint64_t{info.totalram} * info.mem_unit;
  return Limit(size, [](ControlGroup const& group) { return group.GetMemory(); }) >> 20;
}

std::uint64_t Machine::GetAvailableMemorySize() noexcept {
  std::ifstream file("/proc/meminfo");
  std::string word;
  std::uint64_t available = 0;
  while (file >> word) {
    if (word == "MemAvailable:") file >> available;
  }
  return Limit(available << 10, [](ControlGroup const& group) { return group.GetFreeMemory(); }) >> 20;
}

std::size_t Machine::GetMemoryForWork(std::size_t most) noexcept {
  static std::size_t const part = (GetPhysicalMemorySize() << 20) / 8;
  return std::min({most, sMemoryForWork.load(), part != 0 ? part : most});
}

std::uint32_t Machine::GetProcessID() noexcept { return static_cast<std::uint32_t>(getpid()); }

unistring Machine::GetOSShortVersion() {
  utsname name;
  return uname(&name) == 0 ? unistring::FromUTF8(std::string(name.sysname) + ' ' + name.release)
                           : unistring(u"Linux");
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
  // Asked once: without a name server the answer can take seconds, and each session wants it.
  static unistring const& result = *new unistring([] {
    char name[256] = {};
    if (gethostname(name, sizeof name - 1) != 0 || !name[0]) return unistring(u"?");
    addrinfo hints{};
    hints.ai_flags = AI_CANONNAME;
    addrinfo* found = nullptr;
    std::string longest = name;
    if (getaddrinfo(name, nullptr, &hints, &found) == 0) {
      if (found->ai_canonname) longest = found->ai_canonname;
      freeaddrinfo(found);
    }
    return unistring::FromUTF8(longest);
  }());
  return result;
}

int Machine::CPUsageSampling() noexcept {
  static std::atomic<Tick> sampled;
  static std::atomic<int> percent{0};
  Tick last = sampled.load(std::memory_order_relaxed);
  Tick const now = Tick::CurrentTick();
  // Who sets the tick takes the sample; nobody waits for it.
  if ((!last.IsNever() && now.DiffmSecs(last) < 1000) || !sampled.compare_exchange_strong(last, now))
    return percent;

  static std::atomic<long long> lastIdle{0};
  static std::atomic<long long> lastTotal{0};
  long long times[8] = {};
  if (std::FILE* const file = std::fopen("/proc/stat", "re")) {
    if (std::fscanf(file, "cpu %lld %lld %lld %lld %lld %lld %lld %lld", &times[0], &times[1], &times[2],
                    &times[3], &times[4], &times[5], &times[6], &times[7]) != 8) {
      std::fill(std::begin(times), std::end(times), 0);
    }
    std::fclose(file);
  }
  long long const allTime = std::accumulate(std::begin(times), std::end(times), 0LL);
  long long const idle = times[3] + times[4] - lastIdle.exchange(times[3] + times[4]);
  long long const total = allTime - lastTotal.exchange(allTime);
  if (!last.IsNever() && total > 0)
    percent = static_cast<int>(std::clamp((total - idle) * 100 / total, 0LL, 100LL));
  return percent;
}

namespace {

std::mutex sPersistentIDMutex;
unistring& GetPersistentIDText() {
  static auto* const id = new unistring;
  return *id;
}

bool ReadPersistentID(std::string const& path, unistring& id) {
  std::string const line = ReadLine(path.c_str());
  if (line.size() != 32) return false;
  id = unistring::FromASCII(line);
  return true;
}

}  // namespace

unistring Machine::GetPersistentID() {
  std::lock_guard lock(sPersistentIDMutex);
  unistring& id = GetPersistentIDText();
  if (!id.empty()) return id;
  Directory folder = Directory::GetDirectory(2);
  std::string const path = folder.MakeUniversalPath(u"MachineID").StdioPath();
  if (ReadPersistentID(path, id)) return id;

  // Written whole under another name first: of processes that start together all take the number of one.
  std::string const made = UUniqueID::GenerateAsHex(false);
  std::string const draft = path + '.' + made;
  static_cast<void>(folder.CreateAll());
  std::ofstream(draft) << made;
  std::error_code error;
  std::filesystem::create_hard_link(draft, path, error);
  if (error && !ReadPersistentID(path, id))
    std::filesystem::rename(draft, path, error);  // over a damaged one
  std::filesystem::remove(draft, error);
  // Where nothing can be kept, the number lasts as long as the process.
  if (!ReadPersistentID(path, id)) id = unistring::FromASCII(made);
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
      std::string const address =
          ReadLine((std::string("/sys/class/net/") + entry->d_name + "/address").c_str());
      if (address.size() == 17 && address != "00:00:00:00:00:00") addresses.push_back(address);
    }
    closedir(folder);
  }
  std::sort(addresses.begin(), addresses.end());
  return addresses;
}

int Machine::GetNetInterfaceCount(unistring& addresses) {
  std::set<std::string> names, lines;
  ifaddrs* list = nullptr;
  if (getifaddrs(&list) == 0) {
    for (ifaddrs const* i = list; i; i = i->ifa_next) {
      names.insert(i->ifa_name);
      char address[NI_MAXHOST] = {};
      int const family = i->ifa_addr ? i->ifa_addr->sa_family : AF_UNSPEC;
      if (family != AF_INET && family != AF_INET6) continue;
      socklen_t const size = family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6);
      if (getnameinfo(i->ifa_addr, size, address, sizeof address, nullptr, 0, NI_NUMERICHOST) == 0) {
        lines.insert(std::string(i->ifa_name) + ' ' + address);
      }
    }
    freeifaddrs(list);
  }
  addresses.clear();
  for (std::string const& line : lines) addresses += unistring::FromUTF8(line + '\r');
  return static_cast<int>(names.size());
}

}  // namespace Velmar
