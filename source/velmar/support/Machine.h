#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "support/Export.h"
#include "support/Unistring.h"

namespace Velmar {

// The machine that the process runs on. Processors and memory are those of the container, when it has less.
class VELMAR_EXPORT Machine {
public:
  static int GetProcessorCount() noexcept;
  static std::uint64_t GetPhysicalMemorySize() noexcept;  // in megabytes; 0 when unknown
  static std::uint64_t GetAvailableMemorySize() noexcept;
  // In bytes, for work that goes on with any amount, such as a sort: on small machines less than the most that it can use.
  static std::size_t GetMemoryForWork(std::size_t most) noexcept;
  static inline std::atomic<std::size_t> sMemoryForWork{SIZE_MAX};  // tests give it less
  static std::uint32_t GetProcessID() noexcept;
  static unistring GetOSShortVersion();
  static unistring GetAppArchitecture();
  static unistring GetComputerName();     // its DNS name, else its short one, else "?"
  static int CPUsageSampling() noexcept;  // percent, sampled at most once a second; 0 at first

  // 16 bytes as text, the same at every start and another for each installation.
  static unistring GetPersistentID();
  static void SetPersistentID(unistring const& id);  // for tests

  static std::vector<std::string> GetMACAddresses();
  static int GetNetInterfaceCount(unistring& addresses);  // the text changes with any name or address
};

}  // namespace Velmar
