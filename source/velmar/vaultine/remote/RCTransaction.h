#pragma once

#include <concepts>
#include <cstdint>
#include <memory>

#include "HBKey.h"
#include "support/Error.h"
#include "support/PasswordHash.h"
#include "support/Unistring.h"
#include "vaultine/frame/DBMesgAddr.h"

namespace Velmar {

class RCConnection;

// A remote call: one buffer that holds the request and then the reply. Values are pushed onto its end, and popped from there
// in the reverse order. A call begins with 20 bytes, a reply has no header:
//   0  opcode   1  flag   2  number of the call, 6 bytes   8  session   12  file   16  idle seconds
class RCTransaction {
public:
  static constexpr std::uint32_t kHeaderSize = 20;
  struct Header {
    std::int8_t opcode = 0;
    std::uint8_t flag = 0;
    std::uint64_t number = 0;
    std::uint32_t session = 0;
    std::uint32_t file = 0;
    std::uint32_t idleSeconds = 0;
  };

  // To be sent.
  RCTransaction(RCConnectionPtr connection, std::int8_t opcode, std::uint32_t capacity, std::uint32_t session,
                std::int32_t file);
  // Received; the buffer stays its owner's.
  RCTransaction(RCConnection& connection, std::uint32_t capacity, unsigned char* buffer,
                std::uint32_t length);
  virtual ~RCTransaction() = default;
  RCTransaction(RCTransaction const&) = delete;
  RCTransaction& operator=(RCTransaction const&) = delete;

  virtual bool Perform() { return false; }  // at the other end
  virtual bool ValidTransaction() const { return mHeader.session != 0; }
  virtual Error Send();
  void SetPatience(std::int64_t milliseconds) noexcept { mPatience = milliseconds; }

  Header const& GetHeader() const noexcept { return mHeader; }
  RCConnection& GetConnection() const noexcept { return *mConnection.get(); }
  std::uint32_t GetLength() const noexcept { return mLength; }
  std::uint32_t GetRoom() const noexcept { return mCapacity - mLength; }
  bool HasFailed() const noexcept { return mHasFailed; }  // something did not fit, or was not there

  void ResetCallPush();
  void ResetPerformPush() noexcept { mLength = 0; }
  unsigned char* Bytes() noexcept { return mBuffer; }
  void SetLength(std::uint32_t length) noexcept { mLength = length; }

  template <std::integral T>
  void Push(T value) {
    unsigned char bytes[sizeof(T)];
    for (std::size_t i = 0; i < sizeof(T); ++i)
      bytes[i] = static_cast<unsigned char>(static_cast<std::uint64_t>(value) >> (8 * (sizeof(T) - 1 - i)));
    PushBytes(bytes, sizeof(T));
  }
  template <std::integral T>
  T Pop() {
    unsigned char bytes[sizeof(T)] = {};
    PopBytes(bytes, sizeof(T));
    std::uint64_t value = 0;
    for (unsigned char const byte : bytes) value = value << 8 | byte;
    return static_cast<T>(value);
  }
  void PushBytes(void const* bytes, std::uint32_t count);
  void PopBytes(void* bytes, std::uint32_t count);
  void Push(HBAbstractKey const& key);
  template <int N>
  void Pop(HBKey<N>& key) {
    PopKey(key, N);
  }
  void Push(unistring const& text);
  unistring PopText();
  // Secrets are covered by the key of the connection.
  void PushEncrypt(unistring const& text, PasswordHash const& hash);
  unistring PopEncrypt(PasswordHash const& hash);

private:
  void PopKey(HBAbstractKey& key, std::uint32_t room);

  Header mHeader;
  RCConnectionPtr mConnection;
  std::unique_ptr<unsigned char[]> mOwned;
  unsigned char* mBuffer;
  std::uint32_t mCapacity;
  std::uint32_t mLength = 0;
  std::int64_t mPatience = INT64_MAX;
  bool mHasFailed = false;
};

}  // namespace Velmar
