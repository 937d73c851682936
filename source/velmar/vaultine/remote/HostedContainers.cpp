#include "vaultine/remote/HostedContainers.h"

#include <algorithm>
#include <functional>
#include <shared_mutex>

#include "DBBinaryData.h"
#include "DBFileUser.h"
#include "DBRecordCursor.h"
#include "DBTaskKind.h"
#include "RCConnection.h"
#include "support/Task.h"
#include "vaultine/containers/LibraryEntry.h"
#include "vaultine/containers/StoredStream.h"
#include "vaultine/remote/DBHostedFile.h"
#include "vaultine/remote/RCContainerCalls.h"
#include "vaultine/remote/RCContainerRequests.h"
#include "vaultine/remote/RCDownloadIStream.h"

namespace Velmar {

namespace {

// Below a node, as files have it, without what says where it lay outside. A film doesn't keep others from the file.
Error Write(DBBinaryData& value, HBPosition& position) {
  Task task(kCopying, Task::kCancellable, 0, 0);
  std::vector<DBStoredContainer::Stream> streams;
  for (std::int32_t i = 0; i < value.GetCount(); ++i) {
    QuadChar const type = value.GetType(i);
    bool const isPlace = type == QuadChar::kType_REMO || type == QuadChar::kType_ENCR || type.IsRemoteType();
    // Those of one type have one place.
    if (isPlace || (i + 1 < value.GetCount() && value.GetType(i + 1) == type)) continue;
    ByteBuffer* data = nullptr;
    Error error = value.GetData(i, data);
    if (error == 0) error = StoredStream::Write(position, DBBinaryData::MakeDataKey(type), *data, task);
    if (error != 0) return error;
    streams.push_back({type, static_cast<std::uint32_t>(data->GetSize())});
  }
  std::string const table = DBStoredContainer::PackTable(streams);
  position.Put(KType, table.data(), static_cast<std::uint32_t>(table.size()));
  return 0;
}

}  // namespace

// --- In this process's hands -------------------------------------------------------------------------------

namespace {

// Somebody here has it: when he lets go of it, so does the host.
void NoteHold(DBFileUser const& fileUser, HostedHolds::Entry const& entry, HostedHolds::Sent sent = {}) {
  auto& file = static_cast<DBHostedFile&>(*fileUser.GetMainFile());
  file.GetHolds().Add(entry, fileUser.GetSessionID(), std::move(sent));
  DBContainerUses& uses = *file.GetContainerUses();
  std::lock_guard const lock(uses.mutex);
  uses.loose.insert(entry);
}

bool ReadDigest(DBFile const& file, HostedHolds::Entry const& entry, CRC& digest) {
  HBPosition place;
  std::uint32_t size = 0;
  return place.GetAnchor(&file, LibraryEntry::GetPath(entry.first, entry.second)) &&
         place.Get(KCount, digest.GetBytes(), size, CRC::kSize) == HBPosition::kLeafNode;
}

}  // namespace

Error HostedContainers::Save(DBBinaryData& value, DBFileUser const& fileUser, HBSerialKey<5> const& table,
                             HBAbstractKey const& field, unistring const& folder, HBSerialKey<5>& key,
                             std::shared_ptr<DBStoredContainer>& stored) {
  auto const sent = std::make_shared<HBTempPosition>(fileUser.GetMainFile());
  RCUploadBinaryData call(fileUser);
  DBBinaryData content = value;
  call.SendExternalFiles(content, *sent);
  if (Error const error = Write(content, *sent); error != 0) return error;
  DBError const error = call.Call(*sent, table, field, folder, key);
  if (error != 0) return Error(error.GetCode());
  auto& file = static_cast<DBHostedFile&>(*fileUser.GetMainFile());
  // The web service gives each file once, and a host that has been lost meanwhile gets it from here.
  if (sent->NodeExists(KFileReferences)) {
    sent->Delete(KFileReferences);
    if (Error const kept = Write(value, *sent); kept != 0) return kept;
  }
  if (!field.IsEmpty()) key = file.GetHolds().MakeOwnKey({table, key});
  stored = DBContainerStore::Get().Hold(fileUser, table, key);
  if (!stored) {
    file.GetHolds().Release(file, {table, key})();
    return kErrorHostLost;
  }
  NoteHold(fileUser, {table, key}, {sent, HBKey<15>(field), folder});
  return 0;
}

Error HostedContainers::Keep(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                             HBSerialKey<5> const& key) {
  DBFile const& file = *fileUser.GetMainFile();
  HBSerialKey<5> const there = GetKeyAtHost(file, table, key);
  std::uint32_t const count = RCAdjustReferenceCount(RCConnectionPtr(file.GetConnection()),
                                                     fileUser.GetSessionID(), file.GetRemoteSerialNumber())
                                  .Call(LibraryEntry::GetLoosePath(table, there), 1);
  if (count == 0 || count == RCAdjustReferenceCount::kFailed) return kErrorMissing;
  HostedHolds::Sent wasThere;
  static_cast<void>(ReadDigest(file, {table, there}, wasThere.digest));
  NoteHold(fileUser, {table, key}, std::move(wasThere));
  return 0;
}

bool HostedContainers::HasAnother(DBFile const& file, HBSerialKey<5> const& table,
                                  HBSerialKey<5> const& key) {
  CRC const kept = static_cast<DBHostedFile const&>(file).GetHolds().GetDigest({table, key});
  CRC now;
  return !(kept == CRC()) && ReadDigest(file, {table, GetKeyAtHost(file, table, key)}, now) && !(now == kept);
}

HBSerialKey<5> HostedContainers::GetKeyAtHost(DBFile const& file, HBSerialKey<5> const& table,
                                              HBSerialKey<5> const& key) {
  return static_cast<DBHostedFile const&>(file).GetHolds().Translate({table, key});
}

Error HostedContainers::AdjustReferenceCount(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                             HBSerialKey<5> const& key, std::int32_t delta,
                                             std::uint32_t& count) {
  DBFile const& file = *fileUser.GetMainFile();
  std::uint32_t const changed =
      RCAdjustReferenceCount(RCConnectionPtr(file.GetConnection()), fileUser.GetSessionID(),
                             file.GetRemoteSerialNumber())
          .Call(LibraryEntry::GetPath(table, GetKeyAtHost(file, table, key)), delta);
  if (changed == RCAdjustReferenceCount::kFailed) return kErrorAccessDenied;
  count = changed;
  return 0;
}

// Whoever has got hold of one again notes that only then.
void HostedContainers::Release(DBFile& file) {
  auto& hosted = static_cast<DBHostedFile&>(file);
  DBContainerUses& uses = *file.GetContainerUses();
  std::vector<std::function<void()>> calls;
  {
    std::lock_guard const lock(uses.mutex);
    for (auto const& [entry, since] : std::exchange(uses.released, {})) {
      if (uses.IsHeld(entry)) continue;
      uses.loose.erase(entry);
      calls.push_back(hosted.GetHolds().Release(hosted, entry));
    }
  }
  for (auto const& call : calls) call();
}

// --- What lies there ---------------------------------------------------------------------------------------

Error HostedContainers::Open(Uses const& uses, Stream const& stream, ByteBuffer& data) {
  return data.Reset(RefCountedObjPtr<SwapIStream>(new RCDownloadIStream(uses, stream)));
}

bool HostedContainers::OpenSent(Uses const& uses, Stream const& stream,
                                std::shared_ptr<void const> const& owner, ByteBuffer& data) {
  HBKey<255> path(KNull);
  {
    std::shared_lock const lock(uses->closing);
    if (!uses->file) return false;
    path = static_cast<DBHostedFile&>(*uses->file).GetHolds().FindSent({stream.table, stream.entry});
    if (path.IsEmpty()) return false;
    path.Append(DBBinaryData::MakeDataKey(stream.type));
    std::string bytes(StoredStream::kLongestPiece, '\0');
    std::uint32_t size = 0;
    if (HBPosition(uses->file, KNull).Get(path, bytes.data(), size, StoredStream::kLongestPiece) ==
        HBPosition::kLeafNode)
      return size != 0 && data.Set(bytes.data(), size) == 0;
  }
  RefCountedObjPtr<StoredStream> const sent(new StoredStream(uses, path, owner));
  return sent->IsThere() && data.Reset(sent) == 0;
}

void HostedContainers::KeepCopy(Stream const& stream, ByteBuffer const& data) {
  std::shared_ptr<StreamCopy> const copy = StreamCopy::Find(stream);
  std::string bytes;
  for (std::uint64_t at = 0; copy && at < stream.size; at += StreamCopy::kBlock) {
    auto const read = [&](std::string& to) {
      to.resize(static_cast<std::size_t>(std::min<std::uint64_t>(StreamCopy::kBlock, stream.size - at)));
      return data.Get(at, to.size(), to.data());
    };
    if (copy->Read(at / StreamCopy::kBlock, bytes, read) != 0) return;
  }
}

bool HostedContainers::IsHere(Stream const& stream) {
  std::shared_ptr<StreamCopy> const copy = StreamCopy::Find(stream);
  return !copy || copy->IsReady();  // without a copy nothing can come before it is read
}

Error HostedContainers::Fetch(Uses const& uses, Stream const& stream) {
  RefCountedObjPtr<RCDownloadIStream> const whole(new RCDownloadIStream(uses, stream));
  return whole->Fetch();
}

Error HostedContainers::GetThumbnail(DBFileUser const& fileUser, Entry const& entry, CoordSize const& size,
                                     ByteBuffer& bytes, bool& isEncrypted) {
  HBSerialKey<5> const there = GetKeyAtHost(*fileUser.GetMainFile(), entry.table, entry.key);
  return RCDownloadThumbnail(fileUser).Call({entry.table, there}, size, bytes, isEncrypted);
}

Error HostedContainers::Verify(Uses const& uses, Entry const& entry, bool checkData) {
  return DBHostedFile::AskByAnyLogin(
      *uses, [&](RCConnectionPtr const& host, std::uint32_t session, std::int32_t file) {
        return RCVerifyContainer(host, session, file).Call(entry, checkData);
      });
}

Error HostedContainers::GetURL(DBFileUser const& fileUser, Entry const& entry, unistring const& hint,
                               int type, unistring& url) {
  return RCGetContainerURL(fileUser).Call(entry, hint, type, url);
}

void HostedContainers::Transfer(DBRecordCursor const& record, DBFieldSpec const& field,
                                unistring const& folder, TransferLogUpdate& log) {
  RCTransferContainer(record.GetRecordFileUser()).Call(record, field, folder, log);
}

}  // namespace Velmar
