#include "vaultine/remote/StreamCopy.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <list>
#include <map>

#include "support/CipherStreams.h"
#include "support/DiskCache.h"
#include "support/MemoryReserve.h"
#include "vaultine/storage/CheckSum.h"

namespace Velmar {

namespace {

namespace fs = std::filesystem;

constexpr int kCipher = 2;
constexpr std::uint64_t kMostOnDisk = std::uint64_t{2} << 30;
constexpr std::uint64_t kLeastFree = std::uint64_t{1} << 30;  // for others
constexpr std::size_t kMostKept = 16;                         // that nobody reads, whole or not

std::string GetFolder() {
  unistring folder = gSharedCachePath;
  return folder.empty() ? std::string() : UniversalPath(folder + u"/Streams/").StdioPath();
}

// By the content, as its host tells it. The name must not tell what it is encrypted with.
std::string GetName(DBHostContainers::Stream const& stream) {
  CRCContext context;
  std::uint32_t const type = stream.type.GetValue();
  context.Update(stream.digest.GetBytes(), CRC::kSize);
  context.Update(stream.secret.data(), stream.secret.size());
  context.Update(&type, sizeof type);
  context.Update(stream.host);
  return context.Get().ConvertToBase16String().ToUTF8();
}

bool HasSpaceFor(fs::path const& folder, std::uint64_t size) {
  std::error_code failed;
  fs::space_info const space = fs::space(folder, failed);
  return !failed && space.available > kLeastFree && space.available - kLeastFree > size;
}

// What was used last stays, of all processes. There may be many thousands: nobody looks at all of them for each one that comes.
void KeepRoom(std::string const& folder, std::uint64_t come) {
  constexpr std::uint64_t kBetween = kMostOnDisk / 16;
  static std::atomic<std::uint64_t> sCome{kBetween};
  if (sCome.fetch_add(come) + come < kBetween) return;
  sCome = 0;
  struct Old {
    fs::file_time_type time;
    fs::path path;
    std::uint64_t size;
  };
  MemoryReserve const reserve;  // the standard library ends the process when it finds none for an entry
  std::vector<Old> files;
  std::uint64_t size = 0;
  std::error_code gone;  // others may delete them, too
  std::error_code unread;
  for (fs::directory_iterator at(folder, unread), end; !unread && at != end; at.increment(unread)) {
    files.push_back({at->last_write_time(gone), at->path(), at->file_size(gone)});
    if (!gone) size += files.back().size;
  }
  std::sort(files.begin(), files.end(), [](Old const& a, Old const& b) { return a.time < b.time; });
  for (Old const& file : files) {
    if (size <= kMostOnDisk) break;
    fs::remove(file.path, gone);
    size -= std::min(size, file.size);
  }
}

bool ReadFile(int file, char* bytes, std::size_t size, std::int64_t at) {
  for (std::size_t done = 0; done < size;) {
    ssize_t const count = ::pread(file, bytes + done, size - done, at + static_cast<std::int64_t>(done));
    if (count <= 0) return false;
    done += static_cast<std::size_t>(count);
  }
  return true;
}

bool WriteFile(int file, char const* bytes, std::size_t size, std::int64_t at) {
  for (std::size_t done = 0; done < size;) {
    ssize_t const count = ::pwrite(file, bytes + done, size - done, at + static_cast<std::int64_t>(done));
    if (count <= 0) return false;
    done += static_cast<std::size_t>(count);
  }
  return true;
}

std::mutex sMutex;
auto& sCopies = *new std::map<std::string, std::weak_ptr<StreamCopy>>;
auto& sKept = *new std::list<std::shared_ptr<StreamCopy>>;  // the last one first

}  // namespace

std::shared_ptr<StreamCopy> StreamCopy::Find(DBHostContainers::Stream const& stream) {
  std::string const folder = GetFolder();
  if (folder.empty() || stream.size == 0) return nullptr;
  std::string const path = folder + "/" + GetName(stream);
  std::shared_ptr<StreamCopy> last;  // goes outside of the mutex
  std::lock_guard const lock(sMutex);
  std::shared_ptr<StreamCopy> copy = sCopies[path].lock();
  if (!copy) {
    std::error_code failed;
    fs::create_directories(folder, failed);
    copy.reset(new StreamCopy(stream, path));
    if (copy->mFile < 0) return nullptr;
    std::erase_if(sCopies, [](auto const& known) { return known.second.expired(); });
    sCopies[path] = copy;
  }
  sKept.remove(copy);
  // It may be put right at any time, so the next one asks the host anew. Who had it brought before he reads it finds it here.
  if (copy->mIsDamaged) {
    sCopies.erase(path);
    return copy;
  }
  sKept.push_front(copy);
  if (sKept.size() > kMostKept) {
    last = std::move(sKept.back());
    sKept.pop_back();
  }
  return copy;
}

StreamCopy::StreamCopy(DBHostContainers::Stream const& stream, std::string path)
    : mPath(std::move(path)), mSize(stream.size), mSecret(stream.secret), mDigest(stream.digest) {
  std::uint64_t const blocks = (mSize - 1) / kBlock + 1;
  mFile = ::open(mPath.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC);
  if (mFile >= 0 && LoadChecks(blocks)) {
    mBlocks.assign(blocks, true);
    ::futimens(mFile, nullptr);
    return;
  }
  if (mFile >= 0) {
    ::close(mFile);
    ::unlink(mPath.c_str());  // it would keep its name from the next one
  }
  std::string const folder = fs::path(mPath).parent_path();
  mFile = HasSpaceFor(folder, mSize) ? ::open(folder.c_str(), O_TMPFILE | O_RDWR | O_CLOEXEC, 0600) : -1;
  if (mFile < 0) return;  // the size is the host's word
  mBlocks.assign(blocks, false);
  mChecks.assign(blocks, 0);
  mMissing = blocks;
}

StreamCopy::~StreamCopy() {
  if (mFile >= 0) ::close(mFile);
}

bool StreamCopy::IsReady() const {
  std::lock_guard const lock(mMutex);
  return mMissing == 0 || mLacksRoom;
}

Error StreamCopy::Read(std::uint64_t block, std::string& bytes, Bring const& bring) {
  if (block >= mBlocks.size()) return kErrorOutOfRange;
  {
    std::unique_lock lock(mMutex);
    mChanged.wait(lock, [&] { return mBlocks[block] || mComing.insert(block).second; });
    if (mBlocks[block]) {
      lock.unlock();
      if (Load(block, bytes)) return 0;
      Discard();
      return bring(bytes);
    }
  }
  struct Arrival {
    ~Arrival() {  // others wait for it, however it ends
      std::lock_guard const lock(copy.mMutex);
      copy.mComing.erase(block);
      copy.mChanged.notify_all();
    }
    StreamCopy& copy;
    std::uint64_t const block;
  };
  Error error;
  bool isWhole = false;
  {
    Arrival const arrival{*this, block};
    error = bring(bytes);
    if (error == 0) {
      bool const isStored = Store(block, bytes);
      std::lock_guard const lock(mMutex);
      mBlocks[block] = isStored;
      mLacksRoom |= !isStored;
      isWhole = isStored && --mMissing == 0;
    }
  }
  if (isWhole) Publish();
  return error;
}

// --- The file ----------------------------------------------------------------------------------------------

std::size_t StreamCopy::GetSize(std::uint64_t block) const {
  std::uint64_t const size = std::min<std::uint64_t>(kBlock, mSize - block * kBlock);
  return static_cast<std::size_t>(mSecret.empty() ? size : PadSizeForEncryption(size));
}

std::int64_t StreamCopy::GetPlace(std::uint64_t block) const {
  std::uint64_t const size = mSecret.empty() ? kBlock : PadSizeForEncryption(kBlock);
  return static_cast<std::int64_t>(block * size);
}

std::string StreamCopy::GetKey(std::uint64_t block) const { return mSecret + std::to_string(block); }

// False when the file isn't as long as it must be. The size is the host's word, and memory is taken for what is there.
bool StreamCopy::LoadChecks(std::uint64_t blocks) {
  struct stat info;
  std::int64_t const end = GetPlace(blocks - 1) + static_cast<std::int64_t>(GetSize(blocks - 1));
  std::uint64_t const size = blocks * sizeof mChecks[0];
  if (::fstat(mFile, &info) != 0 || end < 0 || info.st_size < end ||
      static_cast<std::uint64_t>(info.st_size - end) != size)
    return false;
  mChecks.resize(blocks);
  return ReadFile(mFile, reinterpret_cast<char*>(mChecks.data()), size, end);
}

bool StreamCopy::Load(std::uint64_t block, std::string& bytes) const {
  bytes.resize(GetSize(block));
  if (!ReadFile(mFile, bytes.data(), bytes.size(), GetPlace(block)) ||
      CheckSum(block, bytes.data(), bytes.size()) != mChecks[block])
    return false;
  std::string const key = GetKey(block);
  return mSecret.empty() || DecryptBufferAES(kCipher, bytes, key.data(), key.size()) == 0;
}

bool StreamCopy::Store(std::uint64_t block, std::string bytes) {
  std::string const key = GetKey(block);
  if (!mSecret.empty() && EncryptBufferAES(kCipher, bytes, key.data(), key.size()) != 0) return false;
  if (bytes.size() != GetSize(block)) return false;
  if (!HasSpaceFor(fs::path(mPath).parent_path(), bytes.size())) return false;  // several may come at once
  mChecks[block] = CheckSum(block, bytes.data(), bytes.size());
  return WriteFile(mFile, bytes.data(), bytes.size(), GetPlace(block));
}

bool StreamCopy::HasDigest() const {
  if (!mSecret.empty()) return true;
  CRCContext context;
  std::string bytes;
  for (std::uint64_t block = 0; block < mChecks.size(); ++block) {
    if (!Load(block, bytes)) return false;
    context.Update(bytes.data(), bytes.size());
  }
  return context.Get() == mDigest;
}

// Somebody may have been faster: it is the same.
void StreamCopy::Publish() {
  mIsDamaged = !HasDigest();
  if (mIsDamaged) return;
  std::uint64_t const last = mChecks.size() - 1;
  std::int64_t const end = GetPlace(last) + static_cast<std::int64_t>(GetSize(last));
  if (!WriteFile(mFile, reinterpret_cast<char const*>(mChecks.data()), mChecks.size() * sizeof mChecks[0],
                 end))
    return;
  std::string const link = "/proc/self/fd/" + std::to_string(mFile);
  if (::linkat(AT_FDCWD, link.c_str(), AT_FDCWD, mPath.c_str(), AT_SYMLINK_FOLLOW) == 0)
    KeepRoom(fs::path(mPath).parent_path(), mSize);
}

// It is damaged. Whoever looks for it next begins a new one.
void StreamCopy::Discard() const {
  std::lock_guard const lock(sMutex);
  auto const known = sCopies.find(mPath);
  if (known == sCopies.end() || known->second.lock().get() != this) return;
  ::unlink(mPath.c_str());
  sCopies.erase(known);
  sKept.remove_if([this](std::shared_ptr<StreamCopy> const& kept) { return kept.get() == this; });
}

}  // namespace Velmar
