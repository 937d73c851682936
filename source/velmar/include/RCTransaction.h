#pragma once

#include <atomic>
#include <concepts>
#include <cstdint>
#include <memory>

#include "HBKey.h"
#include "support/Clock.h"
#include "support/Error.h"
#include "support/PasswordHash.h"
#include "support/Unistring.h"
#include "vaultine/frame/DBMesgAddr.h"

namespace Velmar {

class DBFileUser;
class DBLockUser;
class DBSession;
struct RCCall;
class RCConnection;
class Task;
class TextBuffer;

// What stands in front of a call.
struct RCOpHeader {
  std::int8_t opcode = 0;
  std::uint8_t flag = 0;
  std::uint64_t number = 0;   // 6 bytes of it
  std::uint32_t session = 0;  // the guest's, by his own number; 0 when it is about none
  std::uint32_t file = 0;     // the host's number of it
  std::uint32_t idleSeconds = 0;
};

// A remote call. Each kind has a class, which both sides use: the caller pushes the request, sends it and pops the reply; at
// the other end Perform pops the request, does the work and pushes the reply. One buffer holds both. Values are taken from its
// end, the last one first.
//
// The other end may be anybody. Whatever doesn't fit, or isn't there, counts as empty and makes the call fail: HasFailed tells
// so, and the reply of a failed call is empty. An empty reply also stands for a call that was refused.
class VELMAR_EXPORT RCTransaction {
public:
  static constexpr std::uint32_t kHeaderSize = 20;

  // To be sent. The size is that of the larger of request and reply.
  RCTransaction(DBFileUser const& fileUser, signed char opcode,
                std::uint32_t size);  // to the host of its file
  RCTransaction(DBSession* session, RCConnection* connection, signed char opcode, std::uint32_t size);
  RCTransaction(DBLockUser const& lockUser, signed char opcode, std::uint32_t size);  // to his guest
  RCTransaction(RCConnectionPtr connection, signed char opcode, std::uint32_t size, std::uint32_t session,
                std::int32_t file);
  // Received. It deletes the buffer only when it owns it.
  RCTransaction(RCConnection* connection, std::uint32_t size, unsigned char* buffer, std::uint32_t length,
                bool owns = false);
  virtual ~RCTransaction();
  RCTransaction(RCTransaction const&) = delete;
  RCTransaction& operator=(RCTransaction const&) = delete;

  // At the other end. What it throws is caught, and makes the reply empty.
  virtual bool Perform() { return false; }
  virtual void AbortRequest() {}
  virtual bool ValidTransaction() const { return mHeader.session != 0; }  // others are refused

  // Waits for the reply, which takes the place of the request. 20603: the connection is lost, or was given up meanwhile by
  // anybody (RCConnection::Disconnect). Calls with a negative opcode have no reply, and are not waited for.
  Error Send();
  // Without waiting, whatever the opcode: who has something to tell to many can't stand still for one who is asleep.
  Error SendOn();

  std::int8_t GetOpCode() const noexcept { return mHeader.opcode; }
  std::uint32_t GetSessionId() const noexcept { return mHeader.session; }
  std::uint32_t GetFileId() const noexcept { return mHeader.file; }
  RCOpHeader const& GetHeader() const noexcept { return mHeader; }
  RCOpHeader& GetHeader() noexcept { return mHeader; }
  RCConnection& GetConnection() const noexcept { return *mConnection.get(); }
  RCConnectionPtr const& GetConnectionPtr() const noexcept { return mConnection; }

  // --- The buffer ----------------------------------------------------------------------------------------------------
  void ResetCallPush();                              // begins a request, with its header
  void ResetPerformPush() noexcept { mLength = 0; }  // begins a reply
  std::uint32_t GetTransactionLength() const noexcept { return mLength; }
  std::uint32_t ContentAvailable() const noexcept { return mLength; }
  std::uint32_t GetInputLength() const noexcept { return mInputLength; }
  std::uint32_t StackSpaceAvailable() const noexcept { return mSize - mLength; }
  bool HasFailed() const noexcept { return mHasFailed; }
  void SetFailed() noexcept { mHasFailed = true; }
  // For who fills the buffer himself.
  unsigned char* GetBuffer() noexcept { return mBuffer; }
  void SetTransactionLength(std::uint32_t length) noexcept { mLength = length < mSize ? length : mSize; }
  unsigned char* PushPtr() noexcept { return mBuffer + mLength; }
  unsigned char* PushPtr(std::uint32_t count);  // null: no room
  void PushLen(std::uint32_t count) { PushPtr(count); }
  unsigned char* PopPtr(std::uint32_t count);  // null: not as many are left

  template <std::integral T>
  void Push(T value) {
    unsigned char bytes[sizeof(T)];
    for (std::size_t i = 0; i < sizeof(T); ++i)
      bytes[i] = static_cast<unsigned char>(static_cast<std::uint64_t>(value) >> (8 * (sizeof(T) - 1 - i)));
    Push(bytes, sizeof(T));
  }
  template <std::integral T>
  void Pop(T& value) {
    unsigned char bytes[sizeof(T)];
    Pop(bytes, sizeof(T));
    std::uint64_t number = 0;
    for (unsigned char const byte : bytes) number = number << 8 | byte;
    value = static_cast<T>(number);
  }
  void Push(void const* bytes, std::uint32_t count);
  void Pop(void* bytes, std::uint32_t count);
  void Push(HBAbstractKey const& key);
  void Pop(HBAbstractKey& key);  // empty when it is none, or too long
  // A longer text is cut at about so many bytes; 0 for no limit.
  void Push(unistring const& text, std::uint32_t most = 0);
  void Pop(unistring& text);
  template <std::derived_from<TextBuffer> T>  // its characters alone
  void Push(T const& text, std::uint32_t most = 0) {
    Push(unistring(text.View()), most);
  }
  template <std::derived_from<TextBuffer> T>
  void Pop(T& text) {
    text = T(Pop<unistring>());
  }
  template <class T>
  T Pop() {
    T value{};
    Pop(value);
    return value;
  }

  // Secrets, covered by the connection's key and a digest that both ends know.
  void PushEncrypt(PasswordHash const& hash, unistring const& text);
  void PopEncrypt(PasswordHash const& hash, unistring& text);
  void PushEncrypt(PasswordHash const& hash, void const* bytes, std::uint16_t count);
  void PopEncrypt(PasswordHash const& hash, void*& bytes, std::uint16_t& count);  // they lie in the buffer

  // --- What is told of a call ----------------------------------------------------------------------------------------
  MicroTick GetStartTick() const noexcept { return mStart; }
  MicroTick GetEndTick() const noexcept { return mEnd; }
  void SetEndTick() noexcept { mEnd = MicroTick::CurrentTick(); }
  std::atomic<std::int32_t>* GetSleepTickerDeltaPtr() noexcept { return &mSlept; }  // microseconds
  std::atomic<std::int32_t>* GetIOTickerDeltaPtr() noexcept { return &mWaited; }
  std::int32_t GetLastTaskId() const noexcept { return mLastTaskId; }
  std::uint16_t GetPercentDone() const noexcept { return mPercentDone; }  // in tenths; 65535: unknown
  void SetProgress(std::int32_t taskId, std::uint16_t percentDone) noexcept {
    mLastTaskId = taskId;
    mPercentDone = percentDone;
  }
  // What it works on, for the list of the slowest calls.
  void SetTargetFile(std::int32_t file) noexcept { mTargetFile = file; }
  std::int32_t GetTargetFile() const noexcept { return mTargetFile; }
  void SetTargetKey(HBAbstractKey const& key) noexcept { mTargetKey = key; }
  HBKey<255> const& GetTargetKey() const noexcept { return mTargetKey; }
  // Whom Send tells that it waits. Without one it begins its own.
  void SetTask(Task* task) noexcept { mTask = task; }
  Task* GetTask() const noexcept { return mTask; }
  void ClearTask() noexcept { mTask = nullptr; }

private:
  bool WaitFor(std::shared_ptr<RCCall> const& call);
  void EncryptChars(unsigned char* bytes, std::uint32_t count, PasswordHash const& hash);

  RCOpHeader mHeader;
  RCConnectionPtr mConnection;
  std::unique_ptr<unsigned char[]> mOwned;
  unsigned char* mBuffer;
  std::uint32_t mSize;
  std::uint32_t mLength = 0;
  std::uint32_t mInputLength = 0;
  bool mHasFailed = false;
  Task* mTask = nullptr;
  MicroTick mStart = MicroTick::CurrentTick();
  MicroTick mEnd;
  std::int32_t mTargetFile = 0;
  HBKey<255> mTargetKey = KNull;
  std::atomic<std::int32_t> mSlept{0};
  std::atomic<std::int32_t> mWaited{0};
  std::atomic<std::int32_t> mLastTaskId{0};
  std::atomic<std::uint16_t> mPercentDone{65535};
};

}  // namespace Velmar
