#include "HBStreams.h"

#include <algorithm>
#include <new>
#include <optional>

#include "DBTaskKind.h"
#include "HBFile.h"
#include "support/ByteBuffer.h"
#include "support/Task.h"
#include "vaultine/storage/HBWholeChange.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kPiece = 1000;
constexpr std::uint32_t kSingleByteText = 4;  // the mark of a text with one byte for each unit

}  // namespace

// --- Writing bytes -----------------------------------------------------------------------------------------

class HBCharOStream::StreamBuffer : public BasicStreamBufShim<char>, public std::basic_streambuf<char> {
public:
  void Begin(HBPosition& position, HBAbstractKey const& key) {
    mPosition = &position;
    mKey = key;
    mPieceKey = std::uint64_t{0};
    mTotal = mUnicodeLength = mMetaData = 0;
    mAnchored = mClosed = false;
    setp(mBytes, mBytes + kPiece);
  }
  void SetText(std::uint32_t unicodeLength, std::uint32_t metadata) noexcept {
    mUnicodeLength = unicodeLength;
    mMetaData = metadata;
  }
  bool IsLong() const noexcept { return mAnchored; }
  void HoldFile() noexcept { mHoldsFile = true; }

  void Close() {
    Finish();
    mChange.reset();
  }

protected:
  int_type overflow(int_type c) override {
    WritePiece();
    return traits_type::eq_int_type(c, traits_type::eof()) ? traits_type::not_eof(c)
                                                           : sputc(traits_type::to_char_type(c));
  }
  int sync() override {
    WritePiece();
    return 0;
  }

private:
  void Finish() {
    if (std::exchange(mClosed, true)) return;
    std::uint32_t const waiting = static_cast<std::uint32_t>(pptr() - pbase());
    if (!mAnchored && (mUnicodeLength == 0 || (mMetaData == kSingleByteText && mUnicodeLength == waiting))) {
      mPosition->Put(mKey, mBytes, waiting);
      return;
    }
    WritePiece();
    unsigned char header[12];
    bool const withUnits = mUnicodeLength != 0 && (mUnicodeLength != mTotal || mMetaData != 0);
    std::uint32_t const words[3] = {mTotal, mUnicodeLength, mMetaData};
    std::uint32_t const count = !withUnits ? 1 : mMetaData ? 3 : 2;
    for (std::uint32_t i = 0; i < count; ++i) {
      std::uint32_t const swapped = __builtin_bswap32(words[i]);
      std::memcpy(header + 4 * i, &swapped, 4);
    }
    mPosition->Put(KBegin, header, 4 * count);
  }

  void WritePiece() {
    if (mHoldsFile && !mChange) mChange.emplace(mPosition->GetFilePtr());
    if (!std::exchange(mAnchored, true)) mPosition->PutAnchor(*mPosition, mKey);
    std::uint32_t const count = static_cast<std::uint32_t>(pptr() - pbase());
    if (count == 0) return;
    mPieceKey.IncrementSerialKey(1);
    mPosition->Put(mPieceKey, mBytes, count);
    mTotal += count;
    setp(mBytes, mBytes + kPiece);
  }

  HBPosition* mPosition = nullptr;
  HBKey<255> mKey{KNull};
  HBSerialKey<5> mPieceKey{0};
  std::uint32_t mTotal = 0;
  std::uint32_t mUnicodeLength = 0;
  std::uint32_t mMetaData = 0;
  bool mAnchored = false;
  bool mClosed = true;
  bool mHoldsFile = false;
  std::optional<HBWholeChange> mChange;  // a kill must not leave the first pieces alone
  char mBytes[kPiece];
};

HBCharOStream::HBCharOStream()
    : SwapOStream(nullptr), std::basic_ostream<char>(nullptr), mBuffer(std::make_unique<StreamBuffer>()) {
  SetBuffer(mBuffer.get());
  rdbuf(mBuffer.get());
}

HBCharOStream::HBCharOStream(HBPosition* position, HBAbstractKey const& key) : HBCharOStream() {
  mPosition = position;
  mHoist = key.SubKeyCount();
  mBuffer->Begin(*position, key);
}

HBCharOStream::HBCharOStream(HBPosition const& position, HBAbstractKey const& key) : HBCharOStream() {
  mOwnPosition = position;
  mBuffer->Begin(mOwnPosition, key);
}

HBCharOStream::HBCharOStream(HBFile* file, HBAbstractKey const& key) : HBCharOStream() {
  mOwnPosition.SetAnchorToRoot(file);
  mBuffer->Begin(mOwnPosition, key);
}

HBCharOStream::~HBCharOStream() { mBuffer->Close(); }

void HBCharOStream::SetUniSizeAndMetaData(std::uint32_t unicodeLength, std::uint32_t metadata) {
  mBuffer->SetText(unicodeLength, metadata);
}

void HBCharOStream::HoldFile() noexcept { mBuffer->HoldFile(); }

void HBCharOStream::Flush() {
  mBuffer->Close();
  if (!mBuffer->IsLong()) return;
  for (; mHoist > 0; --mHoist) mPosition->HoistAnchor();
}

void HBCharOStream::Reposition(HBPosition const& position, HBAbstractKey const& key) {
  Flush();
  if (&position == mPosition) {
    mHoist = key.SubKeyCount();
  } else {
    mOwnPosition = position;
    mPosition = &mOwnPosition;
    mHoist = 0;
  }
  mBuffer->Begin(*mPosition, key);
}

// --- Reading bytes -----------------------------------------------------------------------------------------

class HBCharIStream::StreamBuffer : public BasicStreamBufShim<char>, public std::basic_streambuf<char> {
public:
  HBPosition position;
  std::uint32_t total = 0;
  std::uint32_t unicodeLength = 0;
  std::uint32_t metaData = 0;
  HBPosition::NodeState state = HBPosition::kNoNode;

  void Open(HBAbstractKey const& key) {
    mOffset = total = unicodeLength = metaData = 0;
    BlobProxy value(mBytes, kPiece);
    state = position.Get(key, value, true);
    std::uint32_t const size = value.GetPosition();
    setg(mBytes, mBytes, mBytes + size);
    if (state == HBPosition::kLeafNode) {
      total = unicodeLength = size;
      metaData = kSingleByteText;
    } else if (state == HBPosition::kBranchNode && position.GetAnchor(position, key)) {
      unsigned char header[12] = {};
      std::uint32_t headerSize = 0;
      position.Get(KBegin, header, headerSize, 12);
      std::uint32_t words[3];
      std::memcpy(words, header, 12);
      total = __builtin_bswap32(words[0]);
      unicodeLength = words[1] ? __builtin_bswap32(words[1]) : total;
      metaData = __builtin_bswap32(words[2]);
    }
  }

protected:
  int_type underflow() override {
    if (state != HBPosition::kBranchNode) return traits_type::eof();
    mOffset += egptr() - eback();
    HBKey<255> key;
    BlobProxy value(mBytes, kPiece);
    bool const found = position.GetNext(key, value) == HBPosition::kLeafNode;
    setg(mBytes, mBytes, mBytes + (found ? value.GetPosition() : 0));
    return gptr() < egptr() ? traits_type::to_int_type(*gptr()) : traits_type::eof();
  }

  pos_type seekoff(off_type offset, std::ios_base::seekdir from, std::ios_base::openmode) override {
    off_type const now = mOffset + (gptr() - eback());
    off_type const target = offset + (from == std::ios_base::beg   ? 0
                                      : from == std::ios_base::cur ? now
                                                                   : off_type{total});
    if (target < 0 || target > off_type{total}) return pos_type(off_type(-1));
    if (target >= mOffset && target <= mOffset + (egptr() - eback())) {
      setg(eback(), eback() + (target - mOffset), egptr());
      return target;
    }
    if (state != HBPosition::kBranchNode) return pos_type(off_type(-1));
    // Pieces may have any length, so they are counted from the first.
    if (target < mOffset) {
      position.Get(KBegin);
      mOffset = 0;
      setg(mBytes, mBytes, mBytes);
    }
    while (target > mOffset + (egptr() - eback())) {
      if (traits_type::eq_int_type(underflow(), traits_type::eof())) return pos_type(off_type(-1));
    }
    setg(eback(), eback() + (target - mOffset), egptr());
    return target;
  }
  pos_type seekpos(pos_type target, std::ios_base::openmode mode) override {
    return seekoff(target, std::ios_base::beg, mode);
  }

private:
  off_type mOffset = 0;  // of the piece in the value
  char mBytes[kPiece];
};

HBCharIStream::HBCharIStream(HBPosition const& position, HBAbstractKey const& key)
    : SwapIStream(nullptr), std::basic_istream<char>(nullptr), mBuffer(std::make_unique<StreamBuffer>()) {
  SetBuffer(mBuffer.get());
  rdbuf(mBuffer.get());
  mBuffer->position = position;
  Open(key);
}

HBCharIStream::HBCharIStream(HBFile* file, HBAbstractKey const& key)
    : HBCharIStream(HBPosition(file, KNull), key) {}
HBCharIStream::~HBCharIStream() = default;

void HBCharIStream::Open(HBAbstractKey const& key) {
  ClearFailed();
  clear();
  mBuffer->Open(key);
  if (mBuffer->state != HBPosition::kNoNode) return;
  setstate(std::ios_base::failbit);
  SetFailed();
}

void HBCharIStream::Reposition(HBPosition const& position, HBAbstractKey const& key) {
  mBuffer->position = position;
  Open(key);
}

void HBCharIStream::Reposition(HBFile const* file, HBAbstractKey const& key) {
  mBuffer->position.SetAnchorToRoot(file);
  Open(key);
}

std::uint64_t HBCharIStream::SizeOf() const { return mBuffer->total; }
std::uint32_t HBCharIStream::GetUnicodeLength() const noexcept { return mBuffer->unicodeLength; }
std::uint32_t HBCharIStream::GetMetaData() const noexcept { return mBuffer->metaData; }
HBPosition::NodeState HBCharIStream::GetNodeState() const noexcept { return mBuffer->state; }
bool HBCharIStream::WasPositionValid() const noexcept { return mBuffer->position.IsAssociated(); }
void HBCharIStream::Disassociate() { mBuffer->position.Disassociate(); }

void HBCharIStream::GetHBAMLocation(int& fileSerial, HBKey<255>& path) const {
  HBFile const* const file = mBuffer->position.GetFilePtr();
  fileSerial = file ? file->GetSerialNumber() : 0;
  mBuffer->position.GetAnchorPath(path);
}

// --- Texts -------------------------------------------------------------------------------------------------

HBUnicodeOStream& HBUnicodeOStream::put(char16_t c) {
  unsigned char byte;
  mCompress.Put(c);
  while (mCompress.NextByte(byte)) mBytes.PutBytes(&byte, 1);
  ++mCount;
  return *this;
}

HBUnicodeOStream& HBUnicodeOStream::write(char16_t const* text, std::size_t count) {
  std::string bytes;
  mCompress.Put({text, count}, bytes);
  mBytes.PutBytes(bytes.data(), bytes.size());
  mCount += static_cast<std::uint32_t>(count);
  return *this;
}

void HBUnicodeOStream::Close() {
  if (std::exchange(mClosed, true)) return;
  mBytes.SetUniSizeAndMetaData(mCount, mCompress.HasLongUnits() ? 0 : kSingleByteText);
  mBytes.Flush();
}

HBUnicodeIStream::HBUnicodeIStream(HBPosition const& position, HBAbstractKey const& key)
    : mBytes(position, key), mFailed(mBytes.GetNodeState() == HBPosition::kNoNode) {}

void HBUnicodeIStream::Reposition(HBPosition const& position, HBAbstractKey const& key) {
  mBytes.Reposition(position, key);
  mExpand.Reset();
  mCount = 0;
  mFailed = mBytes.GetNodeState() == HBPosition::kNoNode;
}

std::size_t HBUnicodeIStream::Read(char16_t* to, std::size_t count) {
  std::size_t done = 0;
  while (done < count && !mFailed && mCount < mBytes.GetUnicodeLength()) {
    if (mExpand.GetUnichar(to[done])) {
      ++done;
      ++mCount;
      continue;
    }
    int const byte = mBytes.Peek();
    if (byte < 0 || !mExpand.NextByte(mBytes.GetByte())) mFailed = true;
  }
  return done;
}

bool HBUnicodeIStream::Seek(std::uint64_t unit) {
  if (unit < mCount) {
    mExpand.Reset();
    mBytes.ClearFailed();
    mFailed = !mBytes.Seek(0);
    mCount = 0;
  }
  char16_t ignored[256];
  while (mCount < unit) {
    if (Read(ignored, static_cast<std::size_t>(std::min<std::uint64_t>(unit - mCount, 256))) == 0)
      return false;
  }
  return !mFailed;
}

bool HBUnicodeIStream::CheckStream() { return Seek(SizeOf()) && !mExpand.IsHalfRead(); }

// --- Positions ---------------------------------------------------------------------------------------------

HBPosition::NodeState HBPosition::Get(HBAbstractKey const& key, unistring& text) {
  text.clear();
  std::vector<char> bytes;
  VectorBlobProxy<char> value(bytes);
  NodeState const state = HBPosition(*this).Get(key, value);  // whoever walks here reads texts on his way
  if (state == kNoNode || SCSUExpand().Expand({bytes.data(), bytes.size()}, text)) return state;
  text.clear();
  return kNoNode;
}

HBPosition::NodeState HBPosition::Get(HBAbstractKey const& key, TextBuffer& text) {
  unistring units;
  NodeState const state = Get(key, units);
  if (text.Set(units) != 0) throw std::bad_alloc();
  return state;
}

void HBPosition::Put(HBAbstractKey const& key, unistring const& text) {
  HBUnicodeOStream stream(*this, key);
  stream.mBytes.HoldFile();
  stream.write(text.data(), text.size());
}

void HBPosition::Put(HBAbstractKey const& key, ByteBuffer const& bytes) {
  HBCharOStream stream(*this, key);
  stream.HoldFile();
  Task task(kStoringBytes, Task::kNotCancellable, 0, static_cast<std::int64_t>(bytes.GetSize()));
  bool const shows = bytes.GetSize() >= 0x400000;
  if (shows) task.Begin();
  for (std::uint64_t offset = 0; offset < bytes.GetSize();) {
    unsigned char const* part = nullptr;
    std::uint32_t available = 0;
    if (bytes.GetUnitPointer(offset, part, available) != 0 || !part) return;
    stream.PutBytes(part, available);
    offset += available;
    if (shows) task.Continue(static_cast<std::int64_t>(offset));
  }
}

}  // namespace Velmar
