#include "DBContainerTransfer.h"

#include "DBFieldCatalog.h"
#include "DBFileUser.h"
#include "DBRecordCursor.h"
#include "DBTempPosition.h"
#include "DBTransaction.h"
#include "vaultine/containers/ContainerSave.h"
#include "vaultine/values/DBHostContainers.h"

namespace Velmar {

namespace {

using Mode = DBContainerTransfer::RemoteContainerCopyMode;

// What it holds, free of where it lies. Films stay in their files meanwhile.
Error CopyContent(DBBinaryData& from, DBBinaryData& to) {
  for (std::int32_t i = from.GetCount() - 1; i >= 0; --i) {
    QuadChar const type = from.GetType(i);
    if (type.IsRemoteType() || type == QuadChar::kType_REMO || type == QuadChar::kType_ENCR) continue;
    ByteBuffer* data = nullptr;
    if (Error const error = from.GetData(i, data); error != 0) return error;
    to.AddStreamFromByteBuffer(type, *data);
  }
  return 0;
}

// The file that a text names; false when there is none.
bool LoadNamedFile(DBData const& value, DBFileUser const& fileUser, DBBinaryData& to) {
  unistring const text = value.GetAsText().AsUnistring();
  unistring kind;
  UniversalPath path;
  QuadChar type;
  return DBBinaryData::IsFileReferenceValid(text, kind) &&
         DBBinaryData::ResolveFileReference(text, kind, fileUser, path, type) &&
         to.LoadFromFile(path, kind == kType_File) == 0;
}

class Transfer {
public:
  Transfer(DBRecordCursor const& cursor, DBFieldSpec const& spec, DBField const& field, unistring const& path,
           Mode mode)
      : mCursor(cursor), mSpec(spec), mField(field), mPath(path), mMode(mode) {}

  void Run(TransferLogUpdate& log) {
    DBFile const* const file = mField.GetFileUser().GetMainFile();
    if (!file) return log.LogError(kErrorFileClosed, TransferLogUpdate::kFindingFile);
    DBTransaction transaction;
    // What is calculated follows. But nobody has changed the record: nothing is entered, such as the time of that.
    HBTempPosition nothing(mCursor.GetRecordFileUser().GetTempFile());
    static_cast<void>(mCursor.DeferDependencies(transaction, nothing, false));
    if (DBError const error = mCursor.OpenRow(transaction); error != 0)
      return log.LogError(error, TransferLogUpdate::kOpeningRecord);
    DBData value;
    if (DBError const error = mCursor.GetData(value, mSpec, mField); error != 0) {
      log.LogError(error, TransferLogUpdate::kReading);
    } else if (file->GetPath().IsInCistern() &&
               value.GetBinaryData().GetRCType() != DBBinaryData::kEmbedded) {
      return log.LogNotEligible(value);  // the store of the cloud has it
    } else {
      Move(transaction, value, log);
    }
    // Old records may lack what people have to enter by now.
    if (DBError const error = transaction.Commit(nullptr, false); error != 0)
      log.LogError(error, TransferLogUpdate::kCommitting);
  }

private:
  void Move(DBTransaction& transaction, DBData& value, TransferLogUpdate& log) {
    DBBinaryData& stored = value.GetBinaryData();
    bool const hasStreams = stored.GetCount() != 0;
    if (!hasStreams && value.IsEmpty()) return log.LogEmpty();
    if (hasStreams ? !stored.IsDataRemotable() : mMode != DBBaseDirectoryCatalog::kFromOriginal)
      return log.LogNotEligible(value);
    if (hasStreams && !DBContainerTransfer::NeedsRemoteContainerTransferUpdate(stored, mMode, mField, mPath))
      return log.LogUpToDate();

    DBBinaryData content;
    if (!hasStreams) {
      if (!LoadNamedFile(value, mField.GetFileUser(), content)) return log.LogEmpty();
    } else {
      // Damage would look like the picture from then on. Open files may be changed.
      Error error =
          stored.GetRCType() == DBBinaryData::kSecureStorage ? stored.VerifyRemoteContainer(true) : 0;
      if (error == 0) error = CopyContent(stored, content);
      if (error != 0) return log.LogError(error, TransferLogUpdate::kLoading);
    }
    content.SetSolvedCalc(mPath);
    DBData moved;
    moved.Clear(kDataContainer);
    moved.GetBinaryData(true) = std::move(content);
    DBError const error = Put(transaction, moved);
    error == 0 ? log.LogSuccess() : log.LogError(error, TransferLogUpdate::kWriting);
  }

  // Its content stays, so nobody has to check it again.
  DBError Put(DBTransaction& transaction, DBData& value) {
    DBBaseDirectoryCatalog& folders = mField.GetFileUser().GetBaseDirectoryCatalog();
    if (mMode == DBBaseDirectoryCatalog::kToDestination) folders.SetUseDestinationPath(true);
    DBError const error = mCursor.PutData(transaction, value, mSpec, mField, nullptr, false);
    if (mMode == DBBaseDirectoryCatalog::kToDestination) folders.SetUseDestinationPath(false);
    return error;
  }

  DBRecordCursor mCursor;  // another one: its application may want what its own changes to be followed
  DBFieldSpec const& mSpec;
  DBField const& mField;
  unistring const& mPath;
  Mode const mMode;
};

}  // namespace

void TransferLogUpdate::Set(TransferResult result, DBError const& error, TransferErrorContext context,
                            QuadChar reason) {
  mResult = result;
  mError = error;
  mContext = context;
  mSkipReason = reason;
}

void TransferLogUpdate::LogNotEligible(DBData const& value) {
  mResult = kNotEligible;
  DBBinaryData const& container = value.GetBinaryData();
  if (container.GetCount() == 0) mSkipReason = QuadChar::kType_TEXT;
  for (QuadChar const type :
       {QuadChar::kType_EMBO, QuadChar::kType_snd, QuadChar::kType_XMLO2, QuadChar::kType_XMLO}) {
    if (container.GetIndex(type) >= 0) mSkipReason = type;
  }
}

void DBContainerTransfer::TransferContainer(DBRecordCursor& cursor, DBFieldSpec const& spec,
                                            DBField const& field, TransferLogUpdate& log, Mode mode) {
  DBFile const* const file = field.GetFileUser().GetMainFile();
  unistring const path = ContainerSave::SolvePath(field, &cursor);
  if (file && file->GetHost()) return DBHostContainers::Get().Transfer(cursor, spec, path, log);
  if (file && !file->IsLocal()) return log.LogError(kErrorNotPossible, TransferLogUpdate::kOpeningRecord);
  TransferContainerOnHost(cursor, spec, field, path, log, mode);
}

void DBContainerTransfer::TransferContainerOnHost(DBRecordCursor& cursor, DBFieldSpec const& spec,
                                                  DBField const& field, unistring const& path,
                                                  TransferLogUpdate& log, Mode mode) {
  Transfer(cursor, spec, field, path, mode).Run(log);
}

bool DBContainerTransfer::NeedsRemoteContainerTransferUpdate(DBBinaryData& value, Mode mode,
                                                             DBField const& field, unistring const& path) {
  DBContainerPlace wanted;
  DBContainerPlace place;
  bool const isOutside = value.GetPlace(place);
  if (mode == DBBaseDirectoryCatalog::kFromOriginal || mode == DBBaseDirectoryCatalog::kToDestination)
    return isOutside;
  if (!value.CanBeTransferred()) return false;
  bool const goesOutside = ContainerSave::GetPlace(field, path, wanted);
  return isOutside != goesOutside || (isOutside && !(place == wanted));
}

}  // namespace Velmar
