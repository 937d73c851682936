#include "vaultine/remote/RCContainerCalls.h"

#include <algorithm>

#include "DBKeys.h"
#include "DBSession.h"
#include "support/Directory.h"
#include "vaultine/containers/StoredContainer.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/NetGuestFile.h"
#include "vaultine/remote/RCContainerRequests.h"

namespace Velmar {

namespace {

// Of a member of a library, or of a hold on one; false for any other place.
bool ReadEntryPath(HBAbstractKey const& path, GuestContainers::Entry& entry, bool& isHold) {
  HBKey<255> table(KNull);
  HBKey<255> key(KNull);
  int const depth = path.SubKeyCount();
  if (depth < 3) return false;
  isHold = depth == 5;
  path.Extract(table, isHold ? 4 : 1);
  path.Extract(key, depth);
  if (depth == 3) table = KUnknown;
  for (HBKey<255> const& each : {table, key}) {
    if (each.Length() > 5 || !each.IsValidSerialKey()) return false;
  }
  entry = {HBSerialKey<5>(table), HBSerialKey<5>(key)};
  return (IsBaseTableKey(table) || IsTempTableKey(table)) &&
         path == (isHold ? LibraryEntry::GetLoosePath(entry.first, entry.second)
                         : LibraryEntry::GetPath(entry.first, entry.second));
}

}  // namespace

// --- In a guest's hands ------------------------------------------------------------------------------------

std::uint32_t RCAdjustReferenceCount::Call(HBAbstractKey const& path, std::int32_t delta) {
  Push(path);
  Push(delta);
  if (Send() != 0) return kFailed;
  auto const count = Pop<std::uint32_t>();
  return HasFailed() ? kFailed : count;
}

bool RCAdjustReferenceCount::Perform() {
  auto const delta = Pop<std::int32_t>();
  HBKey<255> path(KNull);
  Pop(path);
  SetTargetKey(path);
  GuestContainers::Entry entry;
  bool isHold = false;
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
  bool const isEntry = guest && ReadEntryPath(path, entry, isHold);
  std::uint32_t count = 0;
  if (isEntry && isHold) count = guest->GetContainers().ChangeHolds(entry, delta);
  bool const isDone = isEntry && (isHold || guest->GetContainers().ChangeCount(entry, delta, count));
  ResetPerformPush();
  Push(isDone ? count : kFailed);
  return true;
}

// --- A container for a field -------------------------------------------------------------------------------

DBError RCUploadBinaryData::Call(HBPosition const& value, HBSerialKey<5> const& table,
                                 HBAbstractKey const& field, unistring const& folder, HBSerialKey<5>& key) {
  mTable = table;
  mField = field;
  mFolder = folder;
  if (Error const error = Exchange(&value, nullptr); error != 0) return DBError(error);
  key = HBSerialKey<5>(mKey);
  return mResult;
}

void RCUploadBinaryData::PushRequest() {
  Push(mTable);
  Push(mField);
  Push(mFolder);
  Push(std::uint64_t{0});  // a name that nobody has any more
  Push(std::uint64_t{0});
}

void RCUploadBinaryData::PopResult() {
  constexpr int kWasThere = 4102;
  auto const result = Pop<std::uint16_t>();
  Pop(mKey);
  unistring const text = Pop<unistring>();
  mResult = result == kWasThere ? 0 : int{result};
  if (mResult == 0 && !HasFailed() && !mKey.IsEmpty() && !mKey.IsValidSerialKey()) mResult = kErrorHostLost;
}

void RCUploadBinaryData::PopRequest() {
  Pop<std::uint64_t>();
  Pop<std::uint64_t>();
  Pop(mFolder);
  Pop(mField);
  Pop(mTable);
  HBKey<255> target(mTable);
  if (!mField.IsEmpty() && !(mField == KUnknown)) {
    target.Append(KCatalog, KItems);
    target.Append(mField);
  }
  SetTargetKey(target);
}

// Before the rest of a film comes for nothing.
bool RCUploadBinaryData::WantsMore(bool isFirst) {
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
  if (!guest) {
    mResult = kErrorFileClosed;
  } else if (!HasRoom(*mTransfer)) {
    mResult = kErrorDiskFull;
  } else {
    mResult = isFirst ? guest->GetContainers().CheckPut(HBSerialKey<5>(mTable), mField) : DBError();
  }
  return mResult == 0;
}

void RCUploadBinaryData::PerformOperation() {
  std::shared_ptr<HBPosition> const sent = std::exchange(mTransfer, nullptr);
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
  mResult = kErrorFileClosed;
  if (!guest) return;
  DBBinaryData received;
  DBBinaryData value;  // whoever sends it may have any digest written to it
  mResult = received.Load(*sent);
  for (std::int32_t i = received.GetCount() - 1; i >= 0 && mResult == 0; --i) {
    ByteBuffer* data = nullptr;
    mResult = received.GetData(i, data);
    if (mResult == 0) value.AddStreamFromByteBuffer(received.GetType(i), *data);
  }
  HBSerialKey<5> key;
  UniversalPath folder;
  if (mResult == 0) mResult = ReceiveExternalFiles(*sent, value, folder);
  if (mResult == 0)
    mResult = guest->GetContainers().Save(value, HBSerialKey<5>(mTable), mField, mFolder, key);
  if (mResult == 0) mKey = key;
  value.RemoveAll();
  if (folder.IsAbsolute()) static_cast<void>(Directory(folder).DeleteAll());  // what stays is no harm
}

void RCUploadBinaryData::PushResult() {
  Push(unistring());
  Push(mKey);
  Push(static_cast<std::uint16_t>(mResult.GetCode()));
}

// --- A part of a stream ------------------------------------------------------------------------------------

namespace {

constexpr std::uint32_t kInDatabase = 0xFFFFFFFF;

// The guest may mean one that has gone with all that an older copy of the file lacks. Some tell no digest.
bool IsOfAnother(StoredContainer const& stored, unistring const& digest) {
  CRC wanted;
  return wanted.SetFromBase16String(digest) && !(wanted == CRC()) && !(wanted == stored.GetCRC());
}

// Of what the host stores itself for the entry: no path or name that comes from outside is ever opened.
Error OpenStored(StoredContainer& stored, std::uint32_t baseFolder, unistring folder, unistring const& name,
                 unistring const& digest, ByteBuffer& data) {
  if (baseFolder == kInDatabase) {
    std::vector<DBStoredContainer::Stream> streams;
    CRC crc;
    if (Error const error = stored.ReadTable(streams, crc); error != 0) return error;
    auto const isOutside = [&](QuadChar type) {
      return std::any_of(streams.begin(), streams.end(),
                         [&](auto const& stream) { return stream.type == type.GetRemoteQuad(); });
    };
    for (DBStoredContainer::Stream const& stream : streams) {
      if (stream.type.GetQuadAsText() == name && !isOutside(stream.type))
        return stored.OpenStream(stream.type, data);
    }
    return kErrorMissing;
  }
  std::replace(folder.begin(), folder.end(), u'\\', u'/');
  std::vector<StoredContainer::File> const files = stored.GetFiles();
  auto found = std::find_if(files.begin(), files.end(), [&](StoredContainer::File const& file) {
    unistring own = file.folder;
    std::replace(own.begin(), own.end(), u'\\', u'/');
    return own == folder && file.name == name;
  });
  // What was damaged has been written anew since, under another name, of which the guest hasn't heard.
  if (found == files.end())
    found = std::find_if(files.begin(), files.end(), [&](StoredContainer::File const& file) {
      return file.digest.ConvertToBase16String() == digest;
    });
  return found != files.end() ? stored.OpenOutside(*found, data) : Error(kErrorBadPath);
}

}  // namespace

Error RCDownloadFile::Call(DBHostContainers::Stream const& stream, std::uint64_t offset, std::uint32_t most,
                           std::string_view& data) {
  unistring folder = stream.folder;
  std::replace(folder.begin(), folder.end(), u'\\', char16_t{kCharPathSeparator});
  ResetCallPush();
  Push(stream.entry);
  Push(stream.table);
  Push(stream.digest.ConvertToBase16String());
  Push(stream.baseFolder < 0 ? stream.type.GetQuadAsText() : stream.name);
  Push(folder);
  Push(static_cast<std::uint32_t>(stream.baseFolder));
  Push(offset);
  Push(std::min(most, kMostData));
  if (Error const error = Send(); error != 0) return error;
  auto const result = Pop<std::int16_t>();
  if (HasFailed()) return kErrorHostLost;
  if (result != 0 && result != kMoreFollows) return int{result};
  auto const length = Pop<std::uint32_t>();
  // Another program has made the file longer, and it would be cut off.
  if (result == kMoreFollows && offset + length >= stream.size) return kErrorMissing;
  auto const* const bytes = length <= ContentAvailable() ? PopPtr(length) : nullptr;
  if (!bytes || length > most) return kErrorHostLost;
  data = {reinterpret_cast<char const*>(bytes), length};
  return 0;
}

bool RCDownloadFile::Perform() {
  std::uint32_t const most = std::min(Pop<std::uint32_t>(), kMostData);
  auto const offset = Pop<std::uint64_t>();
  auto const baseFolder = Pop<std::uint32_t>();
  unistring const folder = Pop<unistring>();
  unistring const name = Pop<unistring>();
  unistring const digest = Pop<unistring>();
  HBKey<10> table(KNull);
  HBKey<10> key(KNull);
  Pop(table);
  Pop(key);
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
  if (HasFailed() || !guest || !table.IsValidSerialKey() || !key.IsValidSerialKey()) {
    SetFailed();
    return false;
  }
  GuestContainers::Entry const entry{HBSerialKey<5>(table), HBSerialKey<5>(key)};
  SetTargetKey(LibraryEntry::GetPath(entry.first, entry.second));
  Error error = kErrorFileClosed;
  if (MayGuestRead(*this, LibraryEntry::GetPath(entry.first, entry.second))) {
    std::shared_ptr<StoredContainer> const stored = guest->GetContainers().Read(entry);
    ByteBuffer data;
    if (stored) {
      bool const isAnother = baseFolder == kInDatabase && IsOfAnother(*stored, digest);
      error = isAnother ? Error(kErrorMissing) : OpenStored(*stored, baseFolder, folder, name, digest, data);
    }
    ResetPerformPush();
    if (error == 0) error = PushPart(data, offset, most);
  }
  if (error != kMoreFollows) guest->GetContainers().EndReading(entry);
  if (error != 0 && error != kMoreFollows) ResetPerformPush();
  Push(static_cast<std::int16_t>(error.GetCode()));
  return true;
}

Error RCDownloadFile::PushPart(ByteBuffer const& data, std::uint64_t offset, std::uint32_t most) {
  if (offset >= data.GetSize()) return kErrorBadReply;
  auto const length = static_cast<std::uint32_t>(std::min<std::uint64_t>(most, data.GetSize() - offset));
  unsigned char* const to = PushPtr(length);
  if (!to) return kErrorOutOfMemory;
  if (Error const error = data.Get(offset, length, to); error != 0) return error;
  Push(length);
  return offset + length < data.GetSize() ? Error(kMoreFollows) : Error();
}

}  // namespace Velmar
