#include "vaultine/remote/RCContainerRequests.h"

#include <algorithm>

#include "DBContainerTransfer.h"
#include "DBField.h"
#include "DBFieldCatalog.h"
#include "DBRecordCursor.h"
#include "DBTable.h"
#include "DBTableProxy.h"
#include "NetHostInternalFileUser.h"
#include "RCConnection.h"
#include "support/Digits.h"
#include "vaultine/containers/LibraryEntry.h"
#include "vaultine/remote/GuestIndex.h"
#include "vaultine/remote/NetGuestFile.h"

namespace Velmar {

bool RCContainerRequest::PopValue(DBBinaryData& value) {
  HBKey<10> key(KNull);
  HBKey<10> table(KNull);
  Pop(key);
  Pop(table);
  return !HasFailed() && FindValue(table, key, value);
}

bool RCContainerRequest::FindValue(HBAbstractKey const& table, HBAbstractKey const& key,
                                   DBBinaryData& value) {
  std::shared_ptr<NetHostInternalFileUser> const file = FindSharedFile(*this);
  if (!file || !key.IsValidSerialKey() || !table.IsValidSerialKey()) return false;
  Entry const entry{HBSerialKey<5>(table), HBSerialKey<5>(key)};
  SetTargetKey(LibraryEntry::GetPath(entry.table, entry.key));
  if (!MayGuestRead(*this, LibraryEntry::GetPath(entry.table, entry.key))) return false;
  NetHostInternalFileUser::Question const question(*file);
  value.Reset(file.get(), entry.table, entry.key);
  return value.GetStored() != nullptr;
}

// --- A small picture ---------------------------------------------------------------------------------------

namespace {

constexpr std::uint32_t kMostOfThumbnail = 1048550;     // with a number that belongs to it
constexpr std::uint64_t kLargestThumbnail = 256 << 20;  // else a host could fill the memory

}  // namespace

Error RCDownloadThumbnail::Call(Entry const& entry, CoordSize const& size, ByteBuffer& bytes,
                                bool& isEncrypted) {
  constexpr std::uint8_t kSuitable = 2;
  constexpr std::uint8_t kAlways = 8;
  std::string whole;
  std::uint64_t total = 0;
  for (int result = kMoreFollows; result == kMoreFollows;) {
    ResetCallPush();
    Push(std::uint64_t{0});
    Push(std::uint64_t{0});
    Push(static_cast<std::uint32_t>(size.height.AsInt()));
    Push(static_cast<std::uint32_t>(size.width.AsInt()));
    Push(entry.key);
    Push(entry.table);
    Push(static_cast<std::uint8_t>(kSuitable | kAlways));
    Push(std::uint64_t{whole.size()});
    Push(kMostOfThumbnail);
    if (Error const error = Send(); error != 0) return error;
    result = Pop<std::int16_t>();
    if (HasFailed()) return kErrorHostLost;
    if (result != 0 && result != kMoreFollows) return result;
    auto const all = Pop<std::uint64_t>();
    Pop<std::uint32_t>();  // its size, which the caller has found out
    Pop<std::uint32_t>();
    auto const length = Pop<std::uint32_t>();
    unsigned char const* const part = length <= ContentAvailable() ? PopPtr(length) : nullptr;
    if (whole.empty()) total = all;
    if (!part || all != total || all > kLargestThumbnail || whole.size() + length > total ||
        (length == 0 && result == kMoreFollows))
      return kErrorBadReply;
    whole.append(reinterpret_cast<char const*>(part), length);
    isEncrypted = Pop<std::uint32_t>() != 0;
  }
  return whole.size() == total ? bytes.Set(whole.data(), whole.size()) : Error(kErrorBadReply);
}

bool RCDownloadThumbnail::Perform() {
  std::uint32_t const most = std::min(Pop<std::uint32_t>(), kMostOfThumbnail) - 4;
  auto const offset = Pop<std::uint64_t>();
  Pop<std::uint8_t>();
  HBKey<10> table(KNull);
  HBKey<10> key(KNull);
  Pop(table);
  Pop(key);
  CoordSize size;
  size.width = static_cast<double>(Pop<std::uint32_t>());
  size.height = static_cast<double>(Pop<std::uint32_t>());
  Pop<std::uint64_t>();
  Pop<std::uint64_t>();
  DBBinaryData value;
  if (HasFailed()) return false;
  Error error = FindValue(table, key, value) ? Error() : Error(kErrorMissing);
  if (error == 0 && offset == 0) error = value.VerifyRemoteContainer(false);
  DiskCache::Item item;
  auto status = DBBinaryData::kPlainThumbnail;
  if (error == 0) error = value.GetExactThumbnailOnHost(size, false, item, false, status);
  ByteBuffer const data = item ? item->GetData() : ByteBuffer();
  if (error == 0 && !item) error = kErrorMissing;
  if (error == 0 && offset > data.GetSize()) error = kErrorBadReply;
  ResetPerformPush();
  if (error == 0) {
    auto const length = static_cast<std::uint32_t>(std::min<std::uint64_t>(most, data.GetSize() - offset));
    Push(std::uint32_t{status == DBBinaryData::kEncryptedThumbnail});
    unsigned char* const to = PushPtr(length);
    error = to ? data.Get(offset, length, to) : Error(kErrorOutOfMemory);
    Push(length);
    Push(static_cast<std::uint32_t>(size.height.AsInt()));
    Push(static_cast<std::uint32_t>(size.width.AsInt()));
    Push(data.GetSize());
    if (error == 0 && offset + length < data.GetSize()) error = kMoreFollows;
  }
  if (error != 0 && error != kMoreFollows) ResetPerformPush();
  Push(static_cast<std::int16_t>(error.GetCode()));
  return true;
}

// --- Its files ---------------------------------------------------------------------------------------------

Error RCVerifyContainer::Call(Entry const& entry, bool checkData) {
  Push(entry);
  Push(std::uint8_t{checkData});
  if (Send() != 0) return kErrorHostLost;
  auto const result = Pop<std::uint16_t>();
  return HasFailed() ? Error(kErrorHostLost) : Error(int{result});
}

bool RCVerifyContainer::Perform() {
  bool const checkData = Pop<std::uint8_t>() != 0;
  DBBinaryData value;
  Error const error = PopValue(value) ? value.VerifyRemoteContainer(checkData) : Error(kErrorMissing);
  ResetPerformPush();
  Push(static_cast<std::uint16_t>(error.GetCode()));
  return true;
}

// --- Its URL -----------------------------------------------------------------------------------------------

Error RCGetContainerURL::Call(Entry const& entry, unistring const& hint, int type, unistring& url) {
  unistring text = hint;
  if (type != 0) {
    text += DBContainerCalls::sRequestTypeSeparator;
    text += ToDigits(type);
  }
  Push(entry);
  Push(text);
  if (Send() != 0) return kErrorHostLost;
  auto const result = Pop<std::uint16_t>();
  unistring answer = Pop<unistring>();
  if (HasFailed()) return kErrorHostLost;
  if (result == 0) url = std::move(answer);
  return int{result};
}

bool RCGetContainerURL::Perform() {
  constexpr int kTooOld = 20698;
  constexpr int kFirstOfCloud = 14;
  unistring text = Pop<unistring>();
  int type = 0;
  if (std::size_t const end = text.find(DBContainerCalls::sRequestTypeSeparator); end != text.npos) {
    unistring const number(text.substr(end + 1));
    if (number.find(DBContainerCalls::sRequestTypeSeparator) != number.npos) {
      SetFailed();
      return false;
    }
    type = static_cast<int>(number.StringToNum());
    text.erase(end);
  }
  DBBinaryData value;
  unistring url;
  Error error = PopValue(value) ? Error() : Error(kErrorMissing);
  auto const ask = DBContainerCalls::GetRCGetStreamingURLCall();
  if (error == 0 && value.IsFromCistern() && GetConnection().GetRemoteProtocolVersion() < kFirstOfCloud) {
    error = kTooOld;
  } else if (error == 0 && ask) {
    error = ask(text, value, &GetConnection(), static_cast<DBContainerCalls::RequyestType>(type), url);
  }
  ResetPerformPush();
  Push(url);
  Push(static_cast<std::uint16_t>(error.GetCode()));
  return true;
}

// --- To another storage ------------------------------------------------------------------------------------

void RCTransferContainer::Call(DBRecordCursor const& record, DBFieldSpec const& field,
                               unistring const& folder, TransferLogUpdate& log) {
  Push(folder);
  Push(record.GetBaseTableKey());
  Push(field.GetFieldKey());
  Push(static_cast<std::uint16_t>(field.GetRepetition()));
  Push(record.GetRowKey());
  if (Error const error = Send(); error != 0)
    return log.LogError(DBError(error), TransferLogUpdate::kOpeningRecord);
  HBKey<5> reason;
  Pop(reason.GetKeyString() + 2, 4);
  auto const context = Pop<std::uint16_t>();
  auto const error = Pop<std::uint16_t>();
  auto const result = Pop<std::uint16_t>();
  if (HasFailed()) return log.LogError(kErrorHostLost, TransferLogUpdate::kOpeningRecord);
  log.Set(static_cast<TransferLogUpdate::TransferResult>(result), int{error},
          static_cast<TransferLogUpdate::TransferErrorContext>(context),
          DBBinaryData::ExtractDataType(reason));
}

bool RCTransferContainer::Perform() {
  HBKey<10> row(KNull);
  HBKey<10> field(KNull);
  HBKey<10> table(KNull);
  Pop(row);
  auto const repetition = static_cast<std::int16_t>(Pop<std::uint16_t>());
  Pop(field);
  Pop(table);
  unistring const folder = Pop<unistring>();
  RefCountedObjPtr<NetGuestFile> const guest = FindGuest(*this);
  if (HasFailed() || !guest) {
    SetFailed();
    return false;
  }
  HBKey<255> target(table);
  target.Append(KCatalog, KItems);
  target.Append(field);
  SetTargetKey(target);
  TransferLogUpdate log;
  {
    NetGuestFile::Turn const turn(*guest);
    DBFileUser& fileUser = guest->GetFileUser();
    if (!turn || !row.IsValidSerialKey() || !field.IsValidSerialKey() || !table.IsValidSerialKey() ||
        !IsBaseTableKey(table) || !fileUser.GetTableCatalog().TableExists(table)) {
      log.LogError(kErrorNoRecord, TransferLogUpdate::kOpeningRecord);
    } else {
      HBSerialKey<5> const owner(table);
      DBRecordCursor record(fileUser, owner, HBSerialKey<9>(row));
      DBFieldSpec const spec(owner, HBSerialKey<5>(field), repetition);
      DBField const definition(fileUser.GetTableProxy(owner).GetFieldCatalog(), spec.GetFieldKey());
      if (definition.Exists()) {
        DBContainerTransfer::TransferContainerOnHost(record, spec, definition, folder, log,
                                                     DBBaseDirectoryCatalog::kNoCopy);
      } else {
        log.LogError(kErrorNoField, TransferLogUpdate::kReading);
      }
    }
  }
  ResetPerformPush();
  Push(static_cast<std::uint16_t>(log.GetResult()));
  Push(static_cast<std::uint16_t>(log.GetError().GetCode()));
  Push(static_cast<std::uint16_t>(log.GetErrorContext()));
  Push(DBBinaryData::MakeDataKey(log.GetSkipReason()).GetKeyString() + 2, 4);
  return true;
}

}  // namespace Velmar
