#pragma once

#include <array>
#include <cstdint>
#include <memory>

#include "DBSecurityCatalog.h"
#include "support/DateTime.h"
#include "support/Digest.h"
#include "support/Random.h"

namespace Velmar {

class DBAuthFileCatalog;

// The secret that a file keeps to be let into another one. It is wiped from memory when it goes.
class VELMAR_EXPORT DBAuthFileToken {
public:
  static constexpr std::size_t kSize = 64;

  ~DBAuthFileToken();
  [[nodiscard]] bool Generate() noexcept;  // false: the system has no random bytes to give
  unistring ConvertToHex() const { return CRC::ConvertDataToBase16String(mBytes.data(), kSize); }
  bool SetFromHex(unistring const& text);  // false, and nothing changes, unless it has 128 digits
  void UpdateCRC(CRCContext& context) const { context.Update(mBytes.data(), kSize); }
  void UpdateSHA256(SHA256Context& context) const { context.Update(mBytes.data(), kSize); }
  unsigned char* GetBytes() noexcept { return mBytes.data(); }
  unsigned char const* GetBytes() const noexcept { return mBytes.data(); }

private:
  std::array<unsigned char, kSize> mBytes{};
};

// One half of an authorisation: what a protected file knows of one that may open it, or that one of the
// protected file.
class VELMAR_EXPORT DBAuthFile : public DBCatalogMember {
public:
  enum AuthType : std::uint16_t { kMayOpenThis = 0, kThisMayOpen = 1 };

  DBAuthFile(DBAuthFileCatalog& catalog, HBAbstractKey const& key);

  AuthType GetType() const;
  void SetType(AuthType type) { SetMemberDataSwapped(KType, static_cast<std::uint16_t>(type)); }
  bool GetAuthUUID(UUniqueID& id) const;  // of the other file
  void SetAuthUUID(UUniqueID const& id);
  DateTime GetAuthDate() const;
  void SetAuthDate(DateTime const& date);
  void SetAuthDateToNow();        // by the clock of whoever has the file
  unistring GetAuthUser() const;  // who authorised it
  void SetAuthUser(unistring const& name);
  bool GetAuthHash(SHA256& hash) const;
  void SetAuthHash(SHA256 const& hash);
  bool GetAuthToken(DBAuthFileToken& token) const;
  void SetAuthToken(DBAuthFileToken const& token);
  CRC ComputeCRC() const override;
  bool DoRecover(Task& task, RecoverInfo& info) override;

protected:
  DBError DoCommitProcessing(InteractiveErrorHandler* handler) override;
};

// Who may open a file by referring to it from another one, and which others the file itself may open.
class VELMAR_EXPORT DBAuthFileCatalog : public DBSecurityCatalog {
public:
  explicit DBAuthFileCatalog(DBFileUser& fileUser);

  // With an identity of its own, as every new file has it; others need an authorisation from then on.
  DBError Create() override;
  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) override {
    return std::make_unique<DBAuthFile>(*this, key);
  }

  bool GetUUID(UUniqueID& id) const;
  void SetUUID(UUniqueID const& id);
  bool GetRequiresAuthorization() const;
  void SetRequiresAuthorization(bool isRequired);

  // Null: there is none. Copies of a file share its identity, and each may have an entry: who takes the right back deletes all of them. A new
  // authorisation takes it from nobody.
  std::unique_ptr<DBAuthFile> Find(UUniqueID const& other, DBAuthFile::AuthType type);
  // Whether that file may open this one. 825, with its path in a DBFileError: it may not.
  DBError VerifyAuthorization(DBFileUser const& accessing);
  // Lets a file open another one from now on. Without names an administrator has done it. One that was refused before tries it again with
  // `retry`, see DBFileUser::GetReferencedFileUser.
  static DBError AddAuthorization(DBFileUser const& accessing, DBFileUser const& protectedFile,
                                  unistring const* accessingUser = nullptr,
                                  unistring const* protectedUser = nullptr);
  bool HasBeenTampered();
  CRC ComputeCRC() const;
  DBError GetCatalogCRC(CRC& crc) const;  // as it is stored; 10: it isn't
  void UpdateCRC();
  bool GetDBFileVersion(std::uint16_t& version) const;  // of the file's format

protected:
  DBError DoCommitProcessing(InteractiveErrorHandler* handler) override;
  bool DoRecover(Task& task, RecoverInfo& info) override;
};

// The halves of one type.
class VELMAR_EXPORT DBAuthFileTypeFilter : public DBCatalog::DBMemberFilter {
public:
  DBAuthFileTypeFilter(DBAuthFileCatalog& catalog, DBAuthFile::AuthType type)
      : mCatalog(catalog), mType(type) {}
  bool MemberSatisfiesFilter(HBAbstractKey const& key) override {
    return DBAuthFile(mCatalog, key).GetType() == mType;
  }

private:
  DBAuthFileCatalog& mCatalog;
  DBAuthFile::AuthType const mType;
};

}  // namespace Velmar
