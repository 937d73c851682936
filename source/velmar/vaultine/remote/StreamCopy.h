#pragma once

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "vaultine/values/DBHostContainers.h"

namespace Velmar {

// What this machine has of a stream that lies at a host, shared by all who read it. It is a file without a name in the folder of
// the cache, which gets one when it is whole: so it is there the next time, also for another process. What must not lie there
// openly is encrypted, each block by itself. Nobody waits for the disk: a power cut may leave holes, and so the file ends with the
// check sums of its blocks, 8 bytes each. What isn't what its host says of it was damaged there, or changed, and may be put right
// again: that gets no name, and is found once more at most. Any thread.
class StreamCopy {
public:
  static constexpr std::uint32_t kBlock = 1048560;

  // Null without a cache, or when the disk has no room for it.
  static std::shared_ptr<StreamCopy> Find(DBHostContainers::Stream const& stream);
  ~StreamCopy();
  StreamCopy(StreamCopy const&) = delete;
  StreamCopy& operator=(StreamCopy const&) = delete;

  // Or can't become so, and whoever reads it brings what it lacks.
  bool IsReady() const;
  // A block that isn't here is brought by one thread, while the others wait for it.
  using Bring = std::function<Error(std::string& bytes)>;
  Error Read(std::uint64_t block, std::string& bytes, Bring const& bring);

private:
  StreamCopy(DBHostContainers::Stream const& stream, std::string path);
  std::string GetKey(std::uint64_t block) const;
  std::size_t GetSize(std::uint64_t block) const;
  std::int64_t GetPlace(std::uint64_t block) const;
  bool LoadChecks(std::uint64_t blocks);
  bool Load(std::uint64_t block, std::string& bytes) const;
  bool Store(std::uint64_t block, std::string bytes);
  bool HasDigest() const;
  void Publish();
  void Discard() const;

  std::string const mPath;  // that it has in the end
  std::uint64_t const mSize;
  std::string const mSecret;
  CRC const mDigest;  // of its bytes, unless they are secret
  int mFile = -1;
  mutable std::mutex mMutex;
  std::condition_variable mChanged;
  std::vector<bool> mBlocks;           // that are here
  std::vector<std::uint64_t> mChecks;  // of their bytes in the file
  std::uint64_t mMissing = 0;
  bool mLacksRoom = false;              // or something else keeps it from having all
  std::atomic<bool> mIsDamaged{false};  // at the host, when it came
  std::set<std::uint64_t> mComing;
};

}  // namespace Velmar
