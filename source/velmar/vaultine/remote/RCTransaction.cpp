#include "vaultine/remote/RCTransaction.h"

#include <cstring>

#include "support/Cipher.h"
#include "support/Scsu.h"
#include "vaultine/remote/RCConnection.h"

namespace Velmar {

RCTransaction::RCTransaction(RCConnectionPtr connection, std::int8_t opcode, std::uint32_t capacity,
                             std::uint32_t session, std::int32_t file)
    : mConnection(std::move(connection)),
      mOwned(new unsigned char[capacity]),  // not cleared: most calls use little of it
      mBuffer(mOwned.get()),
      mCapacity(capacity) {
  mHeader.opcode = opcode;
  mHeader.number = mConnection.get()->NextCallNumber();
  mHeader.session = session;
  mHeader.file = static_cast<std::uint32_t>(file);
  ResetCallPush();
}

RCTransaction::RCTransaction(RCConnection& connection, std::uint32_t capacity, unsigned char* buffer,
                             std::uint32_t length)
    : mConnection(&connection), mBuffer(buffer), mCapacity(capacity), mLength(kHeaderSize) {
  mHeader.idleSeconds = Pop<std::uint32_t>();
  mHeader.file = Pop<std::uint32_t>();
  mHeader.session = Pop<std::uint32_t>();
  mHeader.number = Pop<std::uint32_t>();
  mHeader.number |= std::uint64_t{Pop<std::uint16_t>()} << 32;
  mHeader.flag = Pop<std::uint8_t>();
  mHeader.opcode = Pop<std::int8_t>();
  mLength = length;
}

void RCTransaction::ResetCallPush() {
  mLength = 0;
  Push(mHeader.opcode);
  Push(mHeader.flag);
  Push(static_cast<std::uint16_t>(mHeader.number >> 32));
  Push(static_cast<std::uint32_t>(mHeader.number));
  Push(mHeader.session);
  Push(mHeader.file);
  Push(mHeader.idleSeconds);
}

void RCTransaction::PushBytes(void const* bytes, std::uint32_t count) {
  if (count > mCapacity - mLength) {
    mHasFailed = true;
    return;
  }
  std::memcpy(mBuffer + mLength, bytes, count);
  mLength += count;
}

void RCTransaction::PopBytes(void* bytes, std::uint32_t count) {
  std::uint32_t const there = std::min(count, mLength);
  mLength -= there;
  std::memcpy(bytes, mBuffer + mLength, there);
  std::memset(static_cast<unsigned char*>(bytes) + there, 0, count - there);
  if (there < count) mHasFailed = true;
}

void RCTransaction::Push(HBAbstractKey const& key) {
  PushBytes(key.GetKeyString() + 1, key.Length());
  Push(static_cast<std::uint8_t>(key.Length()));
}

void RCTransaction::PopKey(HBAbstractKey& key, std::uint32_t room) {
  std::uint32_t const length = Pop<std::uint8_t>();
  key.Clear();
  if (length > room || length > mLength) {
    mHasFailed = true;
    return;
  }
  key.GetKeyString()[0] = static_cast<unsigned char>(length);
  PopBytes(key.GetKeyString() + 1, length);
}

void RCTransaction::Push(unistring const& text) {
  std::string const bytes = SCSUCompressFromUnistring(text);
  PushBytes(bytes.data(), static_cast<std::uint32_t>(bytes.size()));
  Push(static_cast<std::uint32_t>(bytes.size()));
}

unistring RCTransaction::PopText() {
  unistring text;
  std::uint32_t const length = Pop<std::uint32_t>();
  if (length > mLength) {
    mHasFailed = true;
    return text;
  }
  mLength -= length;
  SCSUExpandToUnistring({reinterpret_cast<char const*>(mBuffer + mLength), length}, text);
  return text;
}

void RCTransaction::PushEncrypt(unistring const& text, PasswordHash const& hash) {
  std::uint32_t const begin = mLength;
  Push(text);
  if (!mHasFailed && mLength - begin > 4)
    static_cast<void>(
        Encrypt_ObscureBytes(mBuffer + begin, mLength - begin - 4, mConnection.get()->GetKey(), 16, hash));
}

unistring RCTransaction::PopEncrypt(PasswordHash const& hash) {
  std::uint32_t const end = mLength;
  std::uint32_t const length = Pop<std::uint32_t>();
  if (length > mLength) {
    mHasFailed = true;
    return {};
  }
  if (length > 0)
    static_cast<void>(
        Encrypt_ObscureBytes(mBuffer + mLength - length, length, mConnection.get()->GetKey(), 16, hash));
  mLength = end;
  return PopText();
}

Error RCTransaction::Send() {
  if (mHasFailed) return kErrorHostLost;
  Error const error = mConnection.get()->Perform(mOwned, mBuffer, mCapacity, mLength, mPatience);
  if (error != 0) mLength = 0;
  return error;
}

}  // namespace Velmar
