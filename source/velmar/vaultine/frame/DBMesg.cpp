#include "vaultine/frame/DBMesg.h"

#include <algorithm>
#include <cstring>

#include "support/Unistring.h"
#include "vaultine/storage/BigEndian.h"

namespace Velmar {

// A message in bytes, all numbers big-endian:
//    0  u32  id of the session that it is for
//    4  u32  id of the session that sent it
//    8  u32  attention code
//   12  u16  number of items
//   14  u16  where the length of the last item stands; 16 without items
//   16       the items: each its bytes and then, in 2 bytes, their number
// The number 7 as the one item gives 00 00 00 07 00 04 from byte 16 on, item count 1 and last item 20.

DBMesg::DBMesg(std::uint32_t capacity)
    : mCapacity(std::max(capacity, kHeaderSize)), mBuffer(std::make_unique<unsigned char[]>(mCapacity)) {}

DBMesg::DBMesg(DBMesg const& other) : DBMesg(other.mCapacity) { *this = other; }

DBMesg& DBMesg::operator=(DBMesg const& other) {
  if (this == &other) return *this;
  if (other.mSize > mCapacity) {
    mBuffer = std::make_unique<unsigned char[]>(other.mCapacity);
    mCapacity = other.mCapacity;
  }
  mSendTo = other.mSendTo;
  mReplyTo = other.mReplyTo;
  mAttnCode = other.mAttnCode;
  mItemCount = other.mItemCount;
  mLastItem = other.mLastItem;
  mSize = other.mSize;
  mReadIndex = other.mReadIndex;
  mReadAt = other.mReadAt;
  if (mSize) std::memcpy(mBuffer.get(), other.mBuffer.get(), mSize);
  return *this;
}

void DBMesg::Clear() noexcept {
  mAttnCode = 0;
  mItemCount = mReadIndex = 0;
  mLastItem = mReadAt = kHeaderSize;
  mSize = kHeaderSize;
}

// --- The byte form -----------------------------------------------------------------------------------------

void DBMesg::Marshall() noexcept {
  unsigned char* const bytes = mBuffer.get();
  PutBig32(bytes, mSendTo.GetSessionId());
  PutBig32(bytes + 4, mReplyTo.GetSessionId());
  PutBig32(bytes + 8, mAttnCode);
  PutBig16(bytes + 12, mItemCount);
  PutBig16(bytes + 14, mLastItem);
}

bool DBMesg::SetAndUnmarshall(RCConnection* connection, void const* bytes, std::uint32_t length) {
  Clear();
  if (length < kHeaderSize) return false;
  if (length > mCapacity) {
    mBuffer = std::make_unique<unsigned char[]>(length);
    mCapacity = length;
  }
  std::memcpy(mBuffer.get(), bytes, length);
  mSize = length;
  if (!UnMarshall()) {
    Clear();
    return false;
  }
  mReplyTo.Set(mReplyTo.GetSessionId(), connection);
  return true;
}

bool DBMesg::UnMarshall() noexcept {
  unsigned char const* const bytes = mBuffer.get();
  mSendTo.Set(GetBig32(bytes), nullptr);
  mReplyTo.Set(GetBig32(bytes + 4), nullptr);
  mAttnCode = GetBig32(bytes + 8);
  mItemCount = GetBig16(bytes + 12);
  mLastItem = GetBig16(bytes + 14);
  Reset();
  // The items have to fill the message, from the last one back to the header.
  std::uint32_t end = mSize;
  for (std::uint32_t i = 0; i < mItemCount; ++i) {
    if (end < kHeaderSize + 2) return false;
    std::uint32_t const length = GetBig16(bytes + end - 2);
    if (end - 2 < kHeaderSize + length) return false;
    end -= length + 2;
  }
  return end == kHeaderSize && mLastItem == (mItemCount ? mSize - 2 : kHeaderSize);
}

std::uint32_t DBMesg::TakeData(std::unique_ptr<unsigned char[]>& bytes) noexcept {
  bytes = std::move(mBuffer);
  mCapacity = 0;
  return std::exchange(mSize, 0);
}

// --- Items -------------------------------------------------------------------------------------------------

unsigned char* DBMesg::PushBuffer(std::uint16_t length) {
  // The place of an item has 16 bits.
  if (mSize < kHeaderSize || mSize + length + 2u > std::min<std::uint32_t>(mCapacity, 0x10000))
    return nullptr;
  unsigned char* const data = mBuffer.get() + mSize;
  mLastItem = static_cast<std::uint16_t>(mSize + length);
  PutBig16(data + length, length);
  mSize += length + 2u;
  ++mItemCount;
  Reset();  // the next one read is this item, never a place without one
  return data;
}

bool DBMesg::PushNumber(std::uint32_t value, std::uint16_t size) {
  unsigned char* const data = PushBuffer(size);
  for (std::uint16_t i = 0; data && i < size; ++i)
    data[i] = static_cast<unsigned char>(value >> 8 * (size - 1 - i));
  return data != nullptr;
}

bool DBMesg::Push(HBAbstractKey const& key) {
  unsigned char* const data = PushBuffer(static_cast<std::uint16_t>(key.Length() + 1));
  if (data) std::memcpy(data, key.GetKeyString(), key.Length() + 1);
  return data != nullptr;
}

bool DBMesg::Push(unistring const& text) {
  std::uint16_t const units = static_cast<std::uint16_t>(std::min<std::size_t>(text.size(), kMostTextUnits));
  unsigned char* const data = PushBuffer(static_cast<std::uint16_t>(units * 2));
  for (std::uint16_t i = 0; data && i < units; ++i) PutBig16(data + 2 * i, text[i]);
  return data != nullptr;
}

std::uint16_t DBMesg::ItemLength(std::uint16_t offset) const noexcept {
  return GetBig16(mBuffer.get() + offset);
}

void DBMesg::Reset() noexcept {
  mReadIndex = static_cast<std::uint16_t>(mItemCount ? mItemCount - 1 : 0);
  mReadAt = mLastItem;
}

void DBMesg::StepBack() noexcept {
  if (mReadIndex == 0) return;
  --mReadIndex;
  mReadAt = static_cast<std::uint16_t>(mReadAt - ItemLength(mReadAt) - 2);
}

unsigned char const* DBMesg::PopBuffer(std::uint16_t& length) noexcept {
  length = 0;
  if (mItemCount == 0) return nullptr;
  length = ItemLength(mReadAt);
  unsigned char const* const data = mBuffer.get() + mReadAt - length;
  StepBack();
  return data;
}

bool DBMesg::Pop(HBAbstractKey& key) {
  std::uint16_t length = 0;
  unsigned char const* const data = PopBuffer(length);
  StepBack();
  if (length == 0 || data[0] + 1 != length || data[0] > key.GetRoom() || !HBAbstractKey::IsValid(data))
    return false;
  key = data;
  return true;
}

bool DBMesg::Pop(unistring& text) {
  std::uint16_t length = 0;
  unsigned char const* const data = PopBuffer(length);
  text.clear();
  for (std::uint16_t i = 0; i + 1 < length; i = static_cast<std::uint16_t>(i + 2))
    text += static_cast<char16_t>(GetBig16(data + i));
  return length % 2 == 0 && data;
}

bool DBMesg::PrevData(std::uint16_t& index) noexcept {
  if (mReadIndex == 0) return false;
  StepBack();
  index = mReadIndex;
  return true;
}

bool DBMesg::SetDataIndex(std::uint16_t index) noexcept {
  if (index >= mItemCount) return false;
  if (index > mReadIndex) Reset();
  while (mReadIndex != index) StepBack();
  return true;
}

// --- Notifications -----------------------------------------------------------------------------------------

// Where others begin with an item of another length, that of an item may stand there.
bool DBMesg::BeginsWithFileId() const noexcept {
  std::uint32_t end = mSize;
  for (std::uint32_t i = 1; i < mItemCount; ++i) end -= ItemLength(static_cast<std::uint16_t>(end - 2)) + 2u;
  return mItemCount && end == kHeaderSize + 6;
}

std::int32_t DBMesg::GetFileId() const noexcept {
  return BeginsWithFileId() ? static_cast<std::int32_t>(GetBig32(mBuffer.get() + kHeaderSize)) : 0;
}

void DBMesg::SetFileId(std::int32_t id) noexcept {
  if (BeginsWithFileId()) PutBig32(mBuffer.get() + kHeaderSize, static_cast<std::uint32_t>(id));
}

bool DBMesg::GetMesgKey(HBKey<255>& key) const noexcept {
  constexpr std::uint32_t kKeyAt = kHeaderSize + 6;
  key = KNull;
  if (mItemCount < 2 || mSize <= kKeyAt || kKeyAt + mBuffer[kKeyAt] + 3u > mSize ||
      !HBAbstractKey::IsValid(&mBuffer[kKeyAt]))
    return false;
  key = HBKey<255>(&mBuffer[kKeyAt]);
  return true;
}

// --- Lists -------------------------------------------------------------------------------------------------

void DBMesgList::Chain::Append(std::unique_ptr<DBMesg> message) noexcept {
  DBMesg* const added = message.get();
  (tail ? tail->mNext : head) = std::move(message);
  tail = added;
}

void DBMesgList::Chain::Append(Chain&& other) noexcept {
  if (!other.head) return;
  (tail ? tail->mNext : head) = std::move(other.head);
  tail = std::exchange(other.tail, nullptr);
}

std::unique_ptr<DBMesg> DBMesgList::Chain::TakeFirst() noexcept {
  std::unique_ptr<DBMesg> first = std::move(head);
  if (first) head = std::move(first->mNext);
  if (!head) tail = nullptr;
  return first;
}

// One by one, since a chain that deletes itself would need as much stack as it is long.
DBMesgList::~DBMesgList() {
  while (mChain.TakeFirst()) {
  }
}

void DBMesgList::AddMessage(std::unique_ptr<DBMesg> message) {
  MutexHolder const lock(mMutex);
  mChain.Append(std::move(message));
}

std::unique_ptr<DBMesg> DBMesgList::GetMessageW() {
  MutexHolder const lock(mMutex);
  return mChain.TakeFirst();
}

bool DBMesgList::HasMessages() const {
  MutexHolder const lock(mMutex);
  return mChain.head != nullptr;
}

std::uint32_t DBMesgList::CountMessages() const {
  MutexHolder const lock(mMutex);
  std::uint32_t count = 0;
  for (DBMesg const* at = mChain.head.get(); at; at = at->mNext.get()) ++count;
  return count;
}

// The callback runs without the list's lock: it may take long, and others go on adding meanwhile.
void DBMesgList::ProcessMessages(Callback const& callback, DBSession* session) {
  Chain taken;
  {
    MutexHolder const lock(mMutex);
    std::swap(taken, mChain);
  }
  std::unique_ptr<DBMesg> message;
  Chain heldBack;
  // Also when one of them finds no memory: it comes again behind the others, which nobody may miss for that.
  struct GiveBack {
    ~GiveBack() {
      heldBack.Append(std::move(taken));
      if (message) heldBack.Append(std::move(message));
      MutexHolder const lock(list.mMutex);
      heldBack.Append(std::move(list.mChain));
      list.mChain = std::move(heldBack);
    }
    DBMesgList& list;
    Chain& taken;
    std::unique_ptr<DBMesg>& message;
    Chain& heldBack;
  } const giveBack{*this, taken, message, heldBack};
  while ((message = taken.TakeFirst())) {
    message->Reset();
    if (callback(session, *message)) continue;
    heldBack.Append(std::move(message));
  }
}

}  // namespace Velmar
