#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

#include "DBMemberOrdering.h"
#include "support/Path.h"

namespace Velmar {

class DBBaseDirectoryCatalog;

// A folder outside of the file where it keeps what its container fields hold.
class VELMAR_EXPORT DBBaseDirectoryEntry : public DBCatalogMember {
public:
  static constexpr std::uint32_t kAnyKey = 0xFFFFFFFF;

  DBBaseDirectoryEntry(DBBaseDirectoryCatalog& catalog, HBAbstractKey const& key);
  ~DBBaseDirectoryEntry() override;

  // Also opens the catalog, whose commit makes it last. Guests name no folders but those beside their host's file, or below: for any other
  // one that the file doesn't have already their commit answers 850.
  DBError CreateNewEntry(unistring const& path, bool relative, std::uint32_t key = kAnyKey);
  // 13 while records have containers there, which a guest hears from the commit.
  DBError DeleteEntry();
  DBError SetName(unistring const& path) override;  // whatever it is
  void SetRelative(bool relative);                  // to the folder of the file
  bool GetRelative() const;
  // Ends with a separator; all of them are "\". 826: the path is of a kind that nobody can follow any more.
  DBError GetAbsoluteDirectory(unistring& path) const;
  std::uint32_t GetKeyValue() const;
  DBError CompleteDuplicate(DBBaseDirectoryEntry const& source);  // under the same key

protected:
  DBError DoCommitProcessing(InteractiveErrorHandler*) override { return 0; }
};

// The folders of a file for pictures and files that are kept outside of it.
class VELMAR_EXPORT DBBaseDirectoryCatalog : public DBCatalog {
public:
  // Where relative folders are while a file is copied.
  enum RemoteContainerCopyMode : std::uint32_t { kNoCopy = 0, kFromOriginal = 1, kToDestination = 2 };

  explicit DBBaseDirectoryCatalog(DBFileUser& fileUser);

  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) override {
    return std::make_unique<DBBaseDirectoryEntry>(*this, key);
  }
  bool ValidateMemberKey(HBAbstractKey const& key) const override {
    return key.Length() <= 5 && key.IsValid();
  }
  DBError GenerateMemberKey(HBAbstractKey& key) override;
  DBError Commit(bool abortOnError = true, InteractiveErrorHandler* handler = nullptr) override;
  void Abort() override;
  std::unique_ptr<DBBaseDirectoryEntry> Find(std::uint32_t key);  // null: there is none
  bool GetKeyByName(unistring const& path, HBInt32Key& key);
  // A folder beside the file, with its name. False: there are others already, or it could not be made.
  bool CreateDefaultEntry(std::uint32_t key = DBBaseDirectoryEntry::kAnyKey);

  // What becomes of pictures in these folders; changes last with the next commit.
  bool GetGenerateThumbnails() const { return GetOptions() & kGenerate; }
  void SetGenerateThumbnails(bool generate) { SetOption(kGenerate, generate); }
  bool GetThumbnailsAreTemporary() const { return !(GetOptions() & kKeep); }
  void SetThumbnailsAreTemporary(bool temporary) { SetOption(kKeep, !temporary); }

  void InitPathPrefix(unistring const& prefix) { mPathPrefix = prefix; }
  unistring const& GetPathPrefix() const noexcept { return mPathPrefix; }
  void SetCopyMode(RemoteContainerCopyMode mode) noexcept { mCopyMode = mode; }
  RemoteContainerCopyMode GetCopyMode() const noexcept { return mCopyMode; }
  void SetPathToOriginal(UniversalPath const& path) { mPathToOriginal = path; }
  UniversalPath const& GetPathToOriginal() const noexcept { return mPathToOriginal; }
  void SetUseDestinationPath(bool use) noexcept { mUsesDestinationPath = use; }
  bool GetUseDestinationPath() const noexcept { return mUsesDestinationPath; }

private:
  enum ThumbnailOptions : std::uint16_t { kGenerate = 0x01, kKeep = 0x02 };
  DBError StoreCommitted() override;
  std::uint16_t GetOptions() const;
  void SetOption(ThumbnailOptions option, bool on);
  void StoreOptions();

  unistring mPathPrefix;
  std::optional<std::uint16_t> mPendingOptions;
  UniversalPath mPathToOriginal;
  RemoteContainerCopyMode mCopyMode = kNoCopy;
  bool mUsesDestinationPath = false;
};

// The list of these folders in the header of the file, where programs find it without opening a database. All
// paths together have little room there: it also says which ones still fit.
class VELMAR_EXPORT DBBaseDirectoryFileHeaderUtility {
public:
  explicit DBBaseDirectoryFileHeaderUtility(DBBaseDirectoryCatalog& catalog);

  std::uint32_t GetMaximumTotalAllowed() const noexcept { return kLimit - kPerEntry; }
  std::uint32_t GetRemainingTotalAllowed() const noexcept {
    return mUsed + kPerEntry < kLimit ? kLimit - mUsed - kPerEntry : 0;
  }
  std::uint32_t GetRemainingForAMember() const noexcept;
  bool CouldAllowAtLeastMinimumNewValue() const noexcept { return GetRemainingTotalAllowed() >= 16; }
  // With `commit` the path counts from now on.
  bool ShouldAllowThisNewValue(unistring const& path, bool commit);
  bool ShouldAllowAlteredValue(std::uint32_t key, unistring const& path, bool commit);
  void DidDeleteValue(unistring const& path);

  DBError SerializeIntoHeader();  // 511: they don't fit, and the former list stays
  static Error ReadFile(UniversalPath const& file, std::vector<unistring>& paths);
  static Error ReadFile(UniversalPath const& file, std::vector<UniversalPath>& folders);

private:
  static constexpr std::uint32_t kLimit = 1008;
  static constexpr std::uint32_t kPerEntry = 3;

  DBBaseDirectoryCatalog& mCatalog;
  std::uint32_t mUsed = 0;
};

}  // namespace Velmar
