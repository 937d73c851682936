#include "vaultine/containers/StoredStream.h"

#include <algorithm>

#include "vaultine/btree/HBRowWriter.h"

namespace Velmar {

namespace {

// Values have the form of HBStreams.h. Four pieces of this length fill a page with the room that it keeps for changes;
// of longer ones only three would go in.
constexpr std::uint32_t kPiece = 950;
constexpr std::uint32_t kLongestPiece = 1000;
constexpr std::size_t kWindow = 64 << 10;
constexpr std::size_t kWrittenAtOnce = 128 << 10;

}  // namespace

StoredStream::StoredStream(std::shared_ptr<DBContainerUses> uses, HBKey<255> const& path,
                           std::shared_ptr<void const> owner)
    : SwapIStream(this), mUses(std::move(uses)), mPath(path), mOwner(std::move(owner)) {
  std::shared_lock const lock(mUses->closing);
  HBPosition pieces;
  std::uint32_t size = 0;
  char first[kLongestPiece];
  if (!mUses->file || !pieces.GetAnchor(mUses->file, mPath) || !pieces.GetSwapped(KBegin, size) ||
      pieces.Get(HBSerialKey<5>(1), first, mPiece, kLongestPiece) == HBPosition::kNoNode)
    return;
  mSize = size;
}

StoredStream::int_type StoredStream::underflow() {
  std::uint64_t const next = mOffset + static_cast<std::uint64_t>(egptr() - eback());
  return next < mSize && Load(next) ? traits_type::to_int_type(*gptr()) : traits_type::eof();
}

StoredStream::pos_type StoredStream::seekoff(off_type offset, std::ios_base::seekdir from,
                                             std::ios_base::openmode) {
  off_type const begin = static_cast<off_type>(mOffset);
  off_type const target = offset + (from == std::ios_base::beg   ? 0
                                    : from == std::ios_base::cur ? begin + (gptr() - eback())
                                                                 : static_cast<off_type>(mSize));
  if (target < 0 || target > static_cast<off_type>(mSize)) return pos_type(off_type(-1));
  if (target >= begin && target <= begin + (egptr() - eback())) {
    setg(eback(), eback() + (target - begin), egptr());
  } else {
    mOffset = static_cast<std::uint64_t>(target);
    setg(nullptr, nullptr, nullptr);
  }
  return target;
}

bool StoredStream::Load(std::uint64_t at) {
  std::shared_lock const lock(mUses->closing);
  HBPosition pieces;
  if (mPiece == 0 || !mUses->file || !pieces.GetAnchor(mUses->file, mPath)) return false;
  std::uint64_t const number = at / mPiece;
  std::size_t const skipped = static_cast<std::size_t>(at - number * mPiece);
  mWindow.resize(kWindow + mPiece);
  std::size_t size = 0;
  std::uint32_t count = 0;
  HBKey<255> key{HBSerialKey<5>(number + 1)};
  HBPosition::NodeState state = pieces.Get(key, mWindow.data(), count, mPiece);
  while (state == HBPosition::kLeafNode && count != 0) {
    size += count;
    if (size >= kWindow || count < mPiece) break;
    state = pieces.GetNext(key, mWindow.data() + size, count, mPiece);
  }
  if (size <= skipped) return false;
  mOffset = number * mPiece;
  setg(mWindow.data(), mWindow.data() + skipped, mWindow.data() + size);
  return true;
}

Error StoredStream::Write(HBPosition const& parent, HBAbstractKey const& key, ByteBuffer const& data) {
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

}  // namespace Velmar
