#pragma once

#include <memory>

#include "HBPosition.h"
#include "support/Scsu.h"
#include "support/Streams.h"
#include "support/Text.h"

namespace Velmar {

// Streams over stored values. A value of up to 1000 bytes lies in its node; a longer one below it: under the
// first key its length, for texts also that in UTF-16 units and a mark, all 32 bits big-endian, and then
// pieces of up to 1000 bytes under the keys 1, 2, 3 and so on. 2500 bytes under 05 give 05.00 = 00 00 09 C4
// and 05.01 to 05.03.

// Writes one value; nothing is stored before the first full piece, or the end.
class VELMAR_EXPORT HBCharOStream : public SwapOStream, public std::basic_ostream<char> {
public:
  // Through the caller's position, which a long value leaves anchored at its node until Flush hoists it back.
  HBCharOStream(HBPosition* position, HBAbstractKey const& key);
  HBCharOStream(HBPosition const& position, HBAbstractKey const& key);  // through a copy of it
  HBCharOStream(HBFile* file, HBAbstractKey const& key);
  ~HBCharOStream() override;

  // For a text: how many units its bytes stand for, and its mark.
  void SetUniSizeAndMetaData(std::uint32_t unicodeLength, std::uint32_t metadata);
  void Flush();                                                           // ends the value
  void Reposition(HBPosition const& position, HBAbstractKey const& key);  // ends it and begins another
  void Disassociate() { mOwnPosition.Disassociate(); }

private:
  friend class HBPosition;
  friend class HBUnicodeOStream;
  HBCharOStream();
  // A long value is stored as one change of the file, which this thread holds from the first piece to the end.
  void HoldFile() noexcept;
  class StreamBuffer;
  HBPosition mOwnPosition;
  HBPosition* mPosition = &mOwnPosition;
  int mHoist = 0;
  std::unique_ptr<StreamBuffer> mBuffer;
};

// Reads one value, piece by piece as it is needed. A missing value sets the fail bit.
class VELMAR_EXPORT HBCharIStream : public SwapIStream, public std::basic_istream<char> {
public:
  HBCharIStream(HBPosition const& position, HBAbstractKey const& key);
  HBCharIStream(HBFile* file, HBAbstractKey const& key);
  ~HBCharIStream() override;

  void Reposition(HBPosition const& position, HBAbstractKey const& key);
  void Reposition(HBFile const* file, HBAbstractKey const& key);
  std::uint64_t SizeOf() const override;
  std::uint32_t GetUnicodeLength() const noexcept;
  std::uint32_t GetMetaData() const noexcept;
  HBPosition::NodeState GetNodeState() const noexcept;
  bool WasPositionValid() const noexcept;
  void GetHBAMLocation(int& fileSerial, HBKey<255>& path) const;
  void Disassociate();

private:
  void Open(HBAbstractKey const& key);
  class StreamBuffer;
  std::unique_ptr<StreamBuffer> mBuffer;
};

// The same for texts, compressed on their way.
class VELMAR_EXPORT HBUnicodeOStream {
public:
  HBUnicodeOStream(HBPosition const& position, HBAbstractKey const& key) : mBytes(position, key) {}
  ~HBUnicodeOStream() { Close(); }
  HBUnicodeOStream(HBUnicodeOStream const&) = delete;
  HBUnicodeOStream& operator=(HBUnicodeOStream const&) = delete;

  HBUnicodeOStream& put(char16_t c);
  HBUnicodeOStream& write(char16_t const* text, std::size_t count);
  void Close();

private:
  friend class HBPosition;
  SCSUCompress mCompress;
  HBCharOStream mBytes;
  std::uint32_t mCount = 0;
  bool mClosed = false;
};

// Reads a text that a node holds, from any place in it.
class VELMAR_EXPORT HBUnicodeIStream : public IUnicodeStreamShim {
public:
  HBUnicodeIStream(HBPosition const& position, HBAbstractKey const& key);
  void Reposition(HBPosition const& position, HBAbstractKey const& key);
  void Reset() { Seek(0); }

  std::uint64_t SizeOf() const override { return mBytes.GetUnicodeLength(); }
  std::size_t Read(char16_t* to, std::size_t count) override;
  bool Get(char16_t& c) { return Read(&c, 1) == 1; }
  bool Seek(std::uint64_t unit);
  std::uint64_t Tell() const noexcept { return mCount; }
  bool HasFailed() const noexcept { return mFailed; }
  std::uint32_t GetMetaData() const noexcept { return mBytes.GetMetaData(); }
  bool CheckStream();  // reads to the end; whether all of it is sound
  bool WasPositionValid() const noexcept { return mBytes.WasPositionValid(); }
  void GetHBAMLocation(int& fileSerial, HBKey<255>& path) const { mBytes.GetHBAMLocation(fileSerial, path); }
  void Disassociate() { mBytes.Disassociate(); }

private:
  SCSUExpand mExpand;
  HBCharIStream mBytes;
  std::uint64_t mCount = 0;
  bool mFailed = false;
};

// A key that stands in a value behind the byte of its length. Where there is none it is unknown, and the answer false.
template <int N>
bool ReadKey(SwapIStream& stream, HBSerialKey<N>& key) {
  unsigned char raw[N + 1] = {};
  bool const isKey = stream.GetKey(raw, sizeof raw) && HBAbstractKey::IsValid(raw);
  key = isKey ? HBSerialKey<N>(HBKey<N>(raw)) : HBSerialKey<N>(KUnknown);
  return isKey;
}

}  // namespace Velmar
