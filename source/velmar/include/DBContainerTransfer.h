#pragma once

#include "DBBaseDirectory.h"
#include "DBBinaryData.h"
#include "DBError.h"

namespace Velmar {

class DBData;
class DBField;
class DBFieldSpec;
class DBRecordCursor;

// What became of one value. Whoever moves many writes a log of these.
class VELMAR_EXPORT TransferLogUpdate {
public:
  enum TransferResult : std::uint32_t {
    kNone = 0,
    kEmpty = 1,
    kUpToDate = 2,
    kNotEligible = 3,  // see GetSkipReason
    kSuccess = 4,
    kError = 5,
  };
  enum TransferErrorContext : std::uint32_t {
    kFindingFile = 0,
    kOpeningRecord = 1,
    kCommitting = 2,
    kReading = 3,
    kLoading = 4,
    kWriting = 5,
  };

  void Set(TransferResult result, DBError const& error, TransferErrorContext context, QuadChar reason);
  void LogEmpty() { mResult = kEmpty; }
  void LogUpToDate() { mResult = kUpToDate; }
  void LogSuccess() { mResult = kSuccess; }
  void LogError(DBError const& error, TransferErrorContext context) {
    Set(kError, error, context, mSkipReason);
  }
  void LogNotEligible(DBData const& value);

  TransferResult GetResult() const noexcept { return mResult; }
  DBError const& GetError() const noexcept { return mError; }
  TransferErrorContext GetErrorContext() const noexcept { return mContext; }
  // The type of a stream that never leaves the database, or kType_TEXT for what is only typed.
  QuadChar GetSkipReason() const noexcept { return mSkipReason; }

private:
  TransferResult mResult = kNone;
  DBError mError;
  TransferErrorContext mContext = kFindingFile;
  QuadChar mSkipReason;
};

// After a field has got another storage, its records keep their pictures where they are. This brings one of them to where the
// field wants it now, in a transaction of its own. Nobody has changed the record, and so nothing is entered with that.
//
// A copy of a database names the original's files. With a mode, and the path of the original in the copy's catalog of folders,
// it gets containers of its own: kToDestination leaves them to their folders, which lie beside the copy; kFromOriginal is for
// fields that keep them inside by now, and also takes in the files that texts name.
class VELMAR_EXPORT DBContainerTransfer {
public:
  using RemoteContainerCopyMode = DBBaseDirectoryCatalog::RemoteContainerCopyMode;

  static void TransferContainer(DBRecordCursor& cursor, DBFieldSpec const& spec, DBField const& field,
                                TransferLogUpdate& log,
                                RemoteContainerCopyMode mode = DBBaseDirectoryCatalog::kNoCopy);
  // With the folder for open storage.
  static void TransferContainerOnHost(DBRecordCursor& cursor, DBFieldSpec const& spec, DBField const& field,
                                      unistring const& path, TransferLogUpdate& log,
                                      RemoteContainerCopyMode mode);
  static bool NeedsRemoteContainerTransferUpdate(DBBinaryData& value, RemoteContainerCopyMode mode,
                                                 DBField const& field, unistring const& path);
};

}  // namespace Velmar
