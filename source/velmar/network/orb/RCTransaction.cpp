#include "RCTransaction.h"

#include <algorithm>
#include <cstring>

#include "DBSession.h"
#include "RCConnection.h"
#include "support/Cipher.h"
#include "support/Scsu.h"
#include "vaultine/locks/DBLockUser.h"

namespace Velmar {

RCTransaction::RCTransaction(DBFileUser const& fileUser, signed char opcode, std::uint32_t size)
    : RCTransaction(fileUser.HasSession() ? &fileUser.GetSession() : nullptr,
                    fileUser.GetMainFile()->GetConnection(), opcode, size) {
  mHeader.session = fileUser.GetSessionID();  // a host refuses one that has ended
  mHeader.file = static_cast<std::uint32_t>(fileUser.GetMainFile()->GetRemoteSerialNumber());
  ResetCallPush();
}

RCTransaction::RCTransaction(DBSession* session, RCConnection* connection, signed char opcode,
                             std::uint32_t size)
    : RCTransaction(RCConnectionPtr(connection), opcode, size, 0, 0) {
  if (!session) return;
  mHeader.number = session->GetNextRCTransactionID();
  mHeader.session = session->GetSessionID();
  mHeader.idleSeconds = session->SecondsIdle();
  ResetCallPush();
}

RCTransaction::RCTransaction(DBLockUser const& lockUser, signed char opcode, std::uint32_t size)
    : RCTransaction(RCConnectionPtr(lockUser.GetConnection()), opcode, size, lockUser.GetSessionId(), 0) {}

RCTransaction::RCTransaction(RCConnectionPtr connection, signed char opcode, std::uint32_t size,
                             std::uint32_t session, std::int32_t file)
    : mConnection(std::move(connection)),
      mOwned(new unsigned char[std::max(size, kHeaderSize)]),  // not cleared: most calls use little of it
      mBuffer(mOwned.get()),
      mSize(std::max(size, kHeaderSize)) {
  mHeader.opcode = opcode;
  if (mConnection) mHeader.number = mConnection->GetNextSessionZeroRCTransactionID();
  mHeader.session = session;
  mHeader.file = static_cast<std::uint32_t>(file);
  ResetCallPush();
}

RCTransaction::RCTransaction(RCConnection* connection, std::uint32_t size, unsigned char* buffer,
                             std::uint32_t length, bool owns)
    : mConnection(connection), mOwned(owns ? buffer : nullptr), mBuffer(buffer), mSize(size) {
  if (!buffer) {  // nothing was received: it is to be sent
    mSize = std::max(size, kHeaderSize);
    mOwned.reset(new unsigned char[mSize]);
    mBuffer = mOwned.get();
    ResetCallPush();
    return;
  }
  mLength = kHeaderSize;
  if (length < kHeaderSize || length > size) {
    mLength = 0;
    mHasFailed = true;
    return;
  }
  Pop(mHeader.idleSeconds);
  Pop(mHeader.file);
  Pop(mHeader.session);
  mHeader.number = Pop<std::uint32_t>();
  mHeader.number |= std::uint64_t{Pop<std::uint16_t>()} << 32;
  Pop(mHeader.flag);
  Pop(mHeader.opcode);
  mLength = mInputLength = length;
}

RCTransaction::~RCTransaction() = default;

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

// --- Values --------------------------------------------------------------------------------------------------------------

unsigned char* RCTransaction::PushPtr(std::uint32_t count) {
  if (count > StackSpaceAvailable()) {
    mHasFailed = true;
    return nullptr;
  }
  mLength += count;
  return mBuffer + mLength - count;
}

unsigned char* RCTransaction::PopPtr(std::uint32_t count) {
  if (count > mLength) {
    mHasFailed = true;
    return nullptr;
  }
  mLength -= count;
  return mBuffer + mLength;
}

void RCTransaction::Push(void const* bytes, std::uint32_t count) {
  if (unsigned char* const to = PushPtr(count); to && count > 0) std::memcpy(to, bytes, count);
}

// Of a number that was cut short the first bytes count.
void RCTransaction::Pop(void* bytes, std::uint32_t count) {
  std::uint32_t const there = std::min(count, mLength);
  if (there < count) mHasFailed = true;
  mLength -= there;
  std::memcpy(bytes, mBuffer + mLength, there);
  std::memset(static_cast<unsigned char*>(bytes) + there, 0, count - there);
}

// Its length stands behind a key.
void RCTransaction::Push(HBAbstractKey const& key) {
  Push(key.GetKeyString() + 1, static_cast<std::uint32_t>(key.Length()));
  Push(static_cast<std::uint8_t>(key.Length()));
}

void RCTransaction::Pop(HBAbstractKey& key) {
  std::uint32_t const length = Pop<std::uint8_t>();
  key.Clear();
  if (unsigned char const* const bytes = PopPtr(length); bytes && length <= key.GetRoom()) {
    key.GetKeyString()[0] = static_cast<unsigned char>(length);
    std::memcpy(key.GetKeyString() + 1, bytes, length);
    if (key.IsValid()) return;
    key.Clear();
  }
  mHasFailed = true;
}

// A text is compressed, and its length in bytes stands behind it. What is too long ends between two pieces.
void RCTransaction::Push(unistring const& text, std::uint32_t most) {
  constexpr std::uint32_t kPiece = 256;
  std::string const bytes = SCSUCompressFromUnistring(text);
  auto length = static_cast<std::uint32_t>(bytes.size());
  if (most > 0 && length > most) length = most / kPiece * kPiece;
  Push(bytes.data(), length);
  Push(length);
}

void RCTransaction::Pop(unistring& text) {
  text.clear();
  std::uint32_t const length = Pop<std::uint32_t>();
  if (unsigned char const* const bytes = PopPtr(length))
    SCSUExpandToUnistring({reinterpret_cast<char const*>(bytes), length}, text);
}

// --- Secrets -------------------------------------------------------------------------------------------------------------

void RCTransaction::EncryptChars(unsigned char* bytes, std::uint32_t count, PasswordHash const& hash) {
  if (count == 0) return;
  Error const error =
      Encrypt_ObscureBytes(bytes, count, mConnection->GetConnectionKey().GetBytes(), CRC::kSize, hash);
  if (error == 0) return;
  std::memset(bytes, 0, count);  // nothing may travel as it is
  mHasFailed = true;
}

void RCTransaction::PushEncrypt(PasswordHash const& hash, unistring const& text) {
  std::uint32_t const begin = mLength;
  Push(text);
  if (!mHasFailed) EncryptChars(mBuffer + begin, mLength - begin - 4, hash);
}

void RCTransaction::PopEncrypt(PasswordHash const& hash, unistring& text) {
  text.clear();
  std::uint32_t const length = Pop<std::uint32_t>();
  unsigned char* const bytes = PopPtr(length);
  if (!bytes) return;
  EncryptChars(bytes, length, hash);
  SCSUExpandToUnistring({reinterpret_cast<char const*>(bytes), length}, text);
}

void RCTransaction::PushEncrypt(PasswordHash const& hash, void const* bytes, std::uint16_t count) {
  std::uint32_t const begin = mLength;
  Push(bytes, count);
  if (!mHasFailed) EncryptChars(mBuffer + begin, count, hash);
  Push(count);
}

void RCTransaction::PopEncrypt(PasswordHash const& hash, void*& bytes, std::uint16_t& count) {
  Pop(count);
  unsigned char* const there = PopPtr(count);
  if (!there) count = 0;
  EncryptChars(there, count, hash);
  bytes = there;
}

}  // namespace Velmar
