#pragma once

#include <cstdint>
#include <functional>
#include <memory>

#include "HBKey.h"
#include "support/Locks.h"
#include "vaultine/frame/DBMesgAddr.h"

namespace Velmar {

class DBSession;

// Tells a session that something has changed: an attention code and a stack of items, in a form that can
// travel to another machine. What is pushed last is popped first. One thread at a time.
class VELMAR_EXPORT DBMesg {
public:
  static constexpr std::uint32_t kHeaderSize = 16;
  static constexpr std::uint32_t kUsualCapacity = 96;
  static constexpr std::uint32_t kMostTextUnits = 300;

  explicit DBMesg(std::uint32_t capacity = kUsualCapacity);
  DBMesg(DBMesg const& other);
  DBMesg& operator=(DBMesg const& other);

  void Clear() noexcept;  // keeps the addresses
  DBMesgAddr& SendTo() noexcept { return mSendTo; }
  DBMesgAddr const& SendTo() const noexcept { return mSendTo; }
  DBMesgAddr& ReplyTo() noexcept { return mReplyTo; }
  DBMesgAddr const& ReplyTo() const noexcept { return mReplyTo; }
  std::uint32_t& AttnCode() noexcept { return mAttnCode; }
  std::uint32_t AttnCode() const noexcept { return mAttnCode; }
  std::uint32_t SizeOf() const noexcept { return mSize; }
  std::uint32_t MesgBuffSize() const noexcept { return mCapacity; }
  std::uint16_t GetItemCount() const noexcept { return mItemCount; }
  unsigned char const* MesgData(std::uint32_t offset = 0) const noexcept { return mBuffer.get() + offset; }

  // The byte form; see DBMesg.cpp. Bytes from outside are taken only when every length in them is true.
  void Marshall() noexcept;
  bool SetAndUnmarshall(RCConnection* connection, void const* bytes, std::uint32_t length);
  // Leaves the message without a buffer.
  std::uint32_t TakeData(std::unique_ptr<unsigned char[]>& bytes) noexcept;

  // An item that does not fit is left out, and the answer is false.
  bool Push(std::uint8_t value) { return PushNumber(value, 1); }
  bool Push(std::int16_t value) { return PushNumber(static_cast<std::uint16_t>(value), 2); }
  bool Push(std::uint16_t value) { return PushNumber(value, 2); }
  bool Push(std::int32_t value) { return PushNumber(static_cast<std::uint32_t>(value), 4); }
  bool Push(std::uint32_t value) { return PushNumber(value, 4); }
  bool Push(HBAbstractKey const& key);
  bool Push(unistring const& text);  // its first 300 units
  unsigned char* PushBuffer(std::uint16_t length);

  // Reading goes from the last item towards the first, where it stays. False for an item of another form.
  void Reset() noexcept;
  bool Pop(std::uint8_t& value) { return PopNumber(value); }
  bool Pop(std::int16_t& value) { return PopNumber(value); }
  bool Pop(std::uint16_t& value) { return PopNumber(value); }
  bool Pop(std::int32_t& value) { return PopNumber(value); }
  bool Pop(std::uint32_t& value) { return PopNumber(value); }
  // A key has two places: reading it also passes the item below it.
  bool Pop(HBAbstractKey& key);
  bool Pop(unistring& text);
  unsigned char const* PopBuffer(std::uint16_t& length) noexcept;
  bool PrevData(std::uint16_t& index) noexcept;
  bool SetDataIndex(std::uint16_t index) noexcept;

  // Notifications begin with the number of the file and the key of what changed.
  std::int32_t GetFileId() const noexcept;  // 0 for others
  void SetFileId(std::int32_t id) noexcept;
  bool GetMesgKey(HBKey<255>& key) const noexcept;

private:
  friend class DBMesgList;
  bool PushNumber(std::uint32_t value, std::uint16_t size);
  template <class T>
  bool PopNumber(T& value) {
    std::uint16_t length = 0;
    unsigned char const* const bytes = PopBuffer(length);
    if (length != sizeof(T)) return false;
    std::uint32_t number = 0;
    for (std::uint16_t i = 0; i < length; ++i) number = number << 8 | bytes[i];
    value = static_cast<T>(number);
    return true;
  }
  bool UnMarshall() noexcept;
  bool BeginsWithFileId() const noexcept;
  std::uint16_t ItemLength(std::uint16_t offset) const noexcept;
  void StepBack() noexcept;

  DBMesgAddr mSendTo;
  DBMesgAddr mReplyTo;
  std::uint32_t mAttnCode = 0;
  std::uint16_t mItemCount = 0;
  std::uint16_t mLastItem = kHeaderSize;  // where its length stands
  std::uint32_t mSize = kHeaderSize;
  std::uint16_t mReadIndex = 0;
  std::uint16_t mReadAt = kHeaderSize;
  std::uint32_t mCapacity;
  std::unique_ptr<unsigned char[]> mBuffer;
  std::unique_ptr<DBMesg> mNext;
};

// What waits for a session, in the order of arrival. Any thread adds; the session works it off.
class VELMAR_EXPORT DBMesgList {
public:
  // True when the message is done with; otherwise it waits for the next time.
  using Callback = std::function<bool(DBSession*, DBMesg&)>;

  DBMesgList() = default;
  ~DBMesgList();
  DBMesgList(DBMesgList const&) = delete;
  DBMesgList& operator=(DBMesgList const&) = delete;

  void AddMessage(std::unique_ptr<DBMesg> message);
  std::unique_ptr<DBMesg> GetMessageW();  // the first, or null
  bool HasMessages() const;
  std::uint32_t CountMessages() const;
  // Whatever the callback throws goes on to the caller, and what isn't done with waits for the next time, too.
  void ProcessMessages(Callback const& callback, DBSession* session);

private:
  struct Chain {
    void Append(std::unique_ptr<DBMesg> message) noexcept;
    void Append(Chain&& other) noexcept;
    std::unique_ptr<DBMesg> TakeFirst() noexcept;

    std::unique_ptr<DBMesg> head;
    DBMesg* tail = nullptr;
  };

  mutable Mutex mMutex;
  Chain mChain;
};

}  // namespace Velmar
