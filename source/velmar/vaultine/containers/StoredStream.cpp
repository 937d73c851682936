#include "vaultine/containers/StoredStream.h"

#include <algorithm>
#include <cstring>

#include "DBSession.h"
#include "vaultine/btree/HBPieceReader.h"
#include "vaultine/btree/HBRowWriter.h"
#include "vaultine/storage/HBWholeChange.h"

namespace Velmar {

namespace {

// Values have the form of HBStreams.h. Four pieces of this length fill a page with the room that it keeps for changes;
// of longer ones only three would go in.
constexpr std::uint32_t kPiece = 950;
constexpr std::uint32_t kLongestPiece = StoredStream::kLongestPiece;
constexpr std::size_t kWindow = 16 << 10;
constexpr std::size_t kReadAtOnce = 1 << 20;  // who wants the file alone waits meanwhile
constexpr std::size_t kWrittenAtOnce = 128 << 10;
constexpr std::uint64_t kFlushedAtOnce = 16 << 20;

// Others would have to bring a film to the disk, if it filled the cache. A disk that fills up meanwhile must keep room for
// their records.
Error MakeRoom(HBFile& file) {
  Error const error = file.Flush();
  if (error != 0) return error == kErrorRetry ? Error(0) : error;  // a file that is paused keeps it in memory
  return file.GetFreeSpaceOnVol() < DBSession::GetMinDiskSpaceForWrites() ? kErrorDiskFull : 0;
}

}  // namespace

StoredStream::StoredStream(std::shared_ptr<DBContainerUses> uses, HBKey<255> const& path,
                           std::shared_ptr<void const> owner)
    : SwapIStream(this), mUses(std::move(uses)), mOwner(std::move(owner)) {
  std::shared_lock const lock(mUses->closing);
  std::uint32_t size = 0;
  if (mUses->file && mPieces.GetAnchor(mUses->file, path) && mPieces.GetSwapped(KBegin, size)) mSize = size;
}

StoredStream::int_type StoredStream::underflow() {
  std::uint64_t const next = GetNext();
  return next < mSize && Load(next) ? traits_type::to_int_type(*gptr()) : traits_type::eof();
}

// From the begin of a piece on, as many of them as there is room for.
std::size_t StoredStream::ReadWhole(std::uint64_t at, char* to, std::size_t room) {
  std::shared_lock const lock(mUses->closing);
  if (!mUses->file) return 0;
  return ReadPieces(mPieces, mPiece == 0 ? 1 : at / mPiece + 1, mPiece, to, room);
}

bool StoredStream::Load(std::uint64_t at) {
  constexpr std::size_t kRoom = kWindow + kLongestPiece;
  if (!mWindow) mWindow = std::make_unique_for_overwrite<char[]>(kRoom);
  if (mPiece == 0 && at != 0 && ReadWhole(0, mWindow.get(), kRoom) == 0) return false;
  std::uint64_t const begin = mPiece == 0 ? 0 : at - at % mPiece;
  std::size_t const size = ReadWhole(begin, mWindow.get(), kRoom);
  if (size <= at - begin) return false;
  Show(begin, mWindow.get(), size, at);
  return true;
}

// What is wanted in one go needs no window between, but for a part of a piece at either end.
std::streamsize StoredStream::xsgetn(char* to, std::streamsize count) {
  std::streamsize done = 0;
  while (done < count) {
    std::streamsize const left = count - done;
    if (std::streamsize const inWindow = egptr() - gptr(); inWindow > 0) {
      std::streamsize const part = std::min(inWindow, left);
      std::memcpy(to + done, gptr(), static_cast<std::size_t>(part));
      setg(eback(), gptr() + part, egptr());
      done += part;
    } else if (std::uint64_t const at = GetPlace();
               left >= std::streamsize{kWindow} && (mPiece == 0 ? at == 0 : at % mPiece == 0)) {
      std::size_t const size =
          ReadWhole(at, to + done, std::min<std::size_t>(static_cast<std::size_t>(left), kReadAtOnce));
      if (size == 0) break;
      done += static_cast<std::streamsize>(size);
      ShowNothing(at + size);
    } else if (underflow() == traits_type::eof()) {
      break;
    }
  }
  return done;
}

Error StoredStream::Write(HBPosition const& parent, HBAbstractKey const& key, ByteBuffer const& data,
                          Task& task) {
  if (data.GetSize() <= kLongestPiece) {
    std::string bytes(static_cast<std::size_t>(data.GetSize()), '\0');
    if (Error const error = data.Get(0, bytes.size(), bytes.data()); error != 0) return error;
    HBPosition(parent).Put(key, bytes.data(), static_cast<std::uint32_t>(bytes.size()));
    return 0;
  }
  if (data.GetSize() > UINT32_MAX) return kErrorOutOfRange;
  HBPosition pieces;
  pieces.PutAnchor(parent, key);
  pieces.PutSwapped(KBegin, static_cast<std::uint32_t>(data.GetSize()));
  HBSerialKey<5> number(1);
  std::string nodes;
  std::string rest;  // of a window, less than a piece
  auto const flush = [&] {
    std::size_t const done = HBRowWriter(pieces).PutTrees(nodes);
    if (done < nodes.size()) pieces.PutTrees(std::string_view(nodes).substr(done));
    nodes.clear();
  };
  auto const add = [&](std::string_view piece) {
    HNode::AppendTo(nodes, HSubKey(number.GetKeyString() + 1), piece);
    number.IncrementSerialKey(1);
    if (nodes.size() >= kWrittenAtOnce) flush();
  };
  for (std::uint64_t at = 0; at < data.GetSize();) {
    unsigned char const* bytes = nullptr;
    std::uint32_t available = 0;
    if (Error const error = data.GetUnitPointer(at, bytes, available); error != 0) return error;
    if (!task.ContinueIncrement(available)) return task.GetError();
    if (at / kFlushedAtOnce != (at + available) / kFlushedAtOnce) {
      if (Error const error = MakeRoom(*parent.GetFilePtr()); error != 0) return error;
    }
    at += available;
    std::string_view window(reinterpret_cast<char const*>(bytes), available);
    if (!rest.empty()) {
      std::size_t const missing = std::min<std::size_t>(kPiece - rest.size(), window.size());
      rest += window.substr(0, missing);
      window.remove_prefix(missing);
      if (rest.size() < kPiece) continue;
      add(rest);
      rest.clear();
    }
    for (; window.size() >= kPiece; window.remove_prefix(kPiece)) add(window.substr(0, kPiece));
    rest += window;
  }
  if (!rest.empty()) add(rest);
  if (!nodes.empty()) flush();
  return 0;
}

// A page at a time is too slow, and all of a film takes seconds.
void StoredStream::Delete(HBPosition const& parent, HBAbstractKey const& key) {
  constexpr int kAtOnce = 1000;
  HBPosition pieces;
  HBKey<255> last;
  if (!pieces.GetAnchor(parent, key)) return;
  for (bool more = true; more;) {
    HBWholeChange const change(parent.GetFilePtr());
    pieces.GetEnd();
    for (int i = 0; i < kAtOnce && more; ++i) {
      more = pieces.GetPrev(last) != HBPosition::kNoNode;
      if (more) pieces.Delete(last);
    }
  }
}

}  // namespace Velmar
