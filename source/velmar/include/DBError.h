#pragma once

#include "DBFieldSpec.h"
#include "support/Error.h"
#include "support/Path.h"

namespace Velmar {

class DBFileUser;

// The result of an engine operation, 0 when it has succeeded. Headers tell errors by number: support/ErrorCodes.h names and explains them.
class VELMAR_EXPORT DBError : public Error {
public:
  constexpr DBError() noexcept = default;
  constexpr DBError(int code) noexcept : Error(code) {}
  constexpr DBError(ErrorCode code, char const* file = __builtin_FILE(), int line = __builtin_LINE()) noexcept
      : Error(code, file, line) {}
  DBError(ExtendedError const& detail) : Error(detail) {}
  DBError(Error const& error) noexcept : Error(error) {}
  using Error::operator=;

  // A message for people. Empty for an unknown code, and `found` tells that from one without a message.
  unistring GetErrorString(bool* found = nullptr) const;
  unistring GetFileName() const;  // of the attached DBFileError, else "?"
  unistring GetFileErrorCode() const;
  unistring GetFileOpenErrorMessage() const;
  unistring GetPlugInErrorString() const;

  static unistring GetErrorDescriptionString(Error const& error);  // as scripts show it
  static Error MapToPublishedError(Error const& error);
  // The published code for an error of the storage layer, with the file attached.
  static DBError GetFileBasedMappedError(DBError const& error, UniversalPath const* path);
  static bool IsConnectionEncryptionError(Error const& error) noexcept;
};

// Which file an error is about, and the error of the file operation itself.
class VELMAR_EXPORT DBFileError : public ExtendedError {
public:
  DBFileError() : DBFileError(0, 0, UniversalPath(), unistring()) {}
  DBFileError(int code, UniversalPath const& path, unistring const& text)
      : DBFileError(code, Error(code), path, text) {}
  DBFileError(int code, Error const& error, UniversalPath const& path, unistring const& text)
      : ExtendedError(code), mError(error), mPath(path), mMiscString(text) {}
  ExtendedError* MakePtr() const override { return new DBFileError(*this); }

  Error GetFileError() const { return mError; }
  UniversalPath const& GetPath() const noexcept { return mPath; }
  unistring const& GetMiscString() const noexcept { return mMiscString; }

private:
  Error mError;
  UniversalPath mPath;
  unistring mMiscString;
};

// Which field an error is about.
class VELMAR_EXPORT DBFieldError : public ErrorCount {
public:
  explicit DBFieldError(int code) : ErrorCount(code, 0, 0) {}
  DBFieldError(int code, DBFileUser const& fileUser, DBFieldSpec const& field)
      : ErrorCount(code, 0, 0), mFileUser(&fileUser), mField(field) {}
  ExtendedError* MakePtr() const override { return new DBFieldError(*this); }

  static DBFieldError const* Retrieve(Error const& error) noexcept;  // null when it carries none
  DBFileUser const* GetFileUser() const noexcept { return mFileUser; }
  DBFieldSpec const& GetFieldSpec() const noexcept { return mField; }

private:
  DBFileUser const* mFileUser = nullptr;  // not owned
  DBFieldSpec mField;
};

// A message with the number of rows that a statement reached.
class VELMAR_EXPORT DBRowCountErrorString : public ErrorString {
public:
  explicit DBRowCountErrorString(Error const& error) : ErrorString(error) {}
  DBRowCountErrorString(int code, unistring const& text, std::int64_t rowCount)
      : ErrorString(code, text), mRowCount(rowCount) {}
  ExtendedError* MakePtr() const override { return new DBRowCountErrorString(*this); }

  std::int64_t GetRowCount() const noexcept { return mRowCount; }

private:
  std::int64_t mRowCount = 0;
};

// Names the field of an error that does not say more yet, and lets the handler clear or change it.
VELMAR_EXPORT void ProcessFieldError(DBFileUser const& fileUser, DBFieldSpec const& field,
                                     InteractiveErrorHandler* handler, DBError& error);

}  // namespace Velmar
