#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <vector>

#include "HBEncryptionInfo.h"
#include "support/KeyStorage.h"
#include "support/Locks.h"

namespace Velmar {

class HBFile;

// The pass phrases of open files: another file of the same set opens without asking. Any thread may use it.
class VELMAR_EXPORT HBEncryptionUserKeyCache {
public:
  ~HBEncryptionUserKeyCache() { ClearAll(); }

  // That of one file, by its salt, or with a null one those of all files of the set. False when there is none.
  bool GetCachedUserKeyList(unistring const& sharedID, UUniqueID const& file,
                            std::vector<unistringSecure>& passPhrases);
  void AddRefForCachedUserKey(unistring const& sharedID, UUniqueID const& file,
                              unistringSecure const& passPhrase);
  void RemoveRefForCachedUserKey(unistring const& sharedID, UUniqueID const& file);
  void ClearAll();

private:
  struct Entry {
    UUniqueID file;
    unistringSecure obscured;  // so that a dump of the memory does not show it
    std::uint64_t references = 1;
  };
  unistringSecure Obscure(unistringSecure const& text, UUniqueID const& file);

  Mutex mMutex;
  std::map<unistring, std::vector<Entry>> mKeys;
  PasswordHash mObscuringKey;
};

// Where the application keeps pass phrases beyond the process. Set before files are opened.
struct VELMAR_EXPORT HBEncryptionKeyStorage {
  enum DatabaseCallType : int { kRead = 0, kRemember = 1, kAccepted = 2 };
  using DatabaseEARKeyCall = Error (*)(HBFile const& file, unistring& passPhrase, DatabaseCallType type);

  static void SetDatabaseEARKeyCall(DatabaseEARKeyCall call) noexcept { sDatabaseCall = call; }
  static DatabaseEARKeyCall GetDatabaseEARKeyCall() noexcept { return sDatabaseCall; }
  static void SetKeyStorageProvider(KeyStorageProviderInterface* provider) noexcept { sProvider = provider; }

  // By the salt of a file.
  static Error ReadItem(UniversalPath const& path, unistringSecure& passPhrase);
  static Error ReadItem(UUniqueID const& file, unistringSecure& passPhrase);
  static Error WriteItem(UniversalPath const& path, unistringSecure const& passPhrase);
  static Error WriteItem(UUniqueID const& file, unistringSecure const& passPhrase);
  static Error ClearItem(UniversalPath const& path);
  static Error ClearItem(UUniqueID const& file);

private:
  static inline DatabaseEARKeyCall sDatabaseCall = nullptr;
  static inline KeyStorageProviderInterface* sProvider = nullptr;
};

// Encrypts and decrypts pages, on the caller's bytes and on any thread, and asks the application for pass phrases.
//
// A block ends with 32 bytes that are no part of the page: 16 random ones, and 16 by which a change of any
// other is found.
class VELMAR_EXPORT HBEncryptionHandler {
public:
  static constexpr int kTrailerSize = 32;

  // In place. When a page can't be encrypted its block is left in no state to be written.
  static Error EncryptPage(char type, unsigned char* block, int blockSize, std::uint32_t page,
                           HBEncryptionInfo const& info, UUniqueID const* salt = nullptr);
  // 824 for a block that was changed, which stays as it is.
  static Error DecryptPage(char type, unsigned char* block, int blockSize, std::uint32_t page,
                           HBEncryptionInfo const& info, UUniqueID const* salt = nullptr);

  // Asked on the thread that opens a file, until it gives the right pass phrase, cancels with 1, or wants no
  // other attempt. Set before files are opened.
  using FileEncryptionKeyCallback = Error (*)(HBFile const* file, int attempt, unistring& passPhrase,
                                              bool& askAgain, bool& remember, void* context);
  static void SetFileEncryptionKeyCallback(FileEncryptionKeyCallback callback, void* context) noexcept;
  static Error GetEncryptionKeyForFile(HBFile const* file, int attempt, unistring& passPhrase, bool& askAgain,
                                       bool& remember);
  // As long as it lives, what this thread does around each of its questions: a person may take long to answer, and others may wait for
  // what the thread has.
  class VELMAR_EXPORT AroundQuestions {
  public:
    using Around = std::function<void(std::function<void()> const& ask)>;
    explicit AroundQuestions(Around around);
    ~AroundQuestions();
    AroundQuestions(AroundQuestions const&) = delete;
    AroundQuestions& operator=(AroundQuestions const&) = delete;

  private:
    friend class HBEncryptionHandler;
    Around const mAround;
    AroundQuestions* const mOuter;
  };
  using KeyStoragePathCallback = Error (*)(UniversalPath& path, void* context);
  static void SetFileEncryptionKeyStoragePathCallback(KeyStoragePathCallback callback,
                                                      void* context) noexcept;
  static HBEncryptionUserKeyCache& GetUserKeyCache();

  // Makes an encrypted file of a plain one, the reverse, or one with another pass phrase, of a file that nobody has
  // open and that was closed cleanly (16 otherwise). The source's information has its keys: that of an encrypted
  // file is a copy of HBFile::GetEncryptionInfo, taken while it was open (DBFileUser::GetMainFile), that of a plain
  // one HBEncryptionInfo(). With a destination the source stays as it is; without one it is replaced in one step,
  // and a copy kept under the backup's path if there is one. What lay at that path or the destination's goes, unless
  // somebody has it open (20402). After an error all is there as before. The disk has room for three files (20418).
  // `flag` is kept in the header for the application. Blocks and headers have 4096 bytes.
  static Error EncryptDecryptFile(UniversalPath const& source, UniversalPath const* backup,
                                  UniversalPath const* destination, HBEncryptionInfo const& sourceInfo,
                                  UUniqueID const* sourceSalt, char sourceType, char newType,
                                  unistring const* newPassPhrase, unistring const* newHint,
                                  unistring const* newSharedID, bool flag, int blockSize,
                                  std::int64_t headerSize);
  // Encrypted pages have less room. Replaces a plain file whose pages are too full by one in which they are not.
  static Error PrepareFileForEncryption(UniversalPath const& path);

  // Encrypts a plain database that comes in parts, in place: the first one with its header, whole pages after that. The
  // first makes the information, which the others need. `remainder` is how many bytes at the end wait for the next part.
  // -1: a page has no room for what is added to it. 824: it is damaged.
  static Error EncryptMultiPart(unsigned char* data, std::uint64_t length, int blockSize, int headerLength,
                                unistring const& passPhrase, std::string const& sharedID,
                                HBEncryptionInfo* info, int& remainder);

  static int GetPageSizeInHeader(unsigned char const* header) noexcept;
  // -1 for what is no database; 10 when the header is too short to tell.
  static Error GetEncryptionType(unsigned char const* header, std::uint64_t length, char& type) noexcept;

private:
  static inline FileEncryptionKeyCallback sKeyCallback = nullptr;
  static inline void* sKeyContext = nullptr;
  static inline KeyStoragePathCallback sPathCallback = nullptr;
  static inline void* sPathContext = nullptr;
};

}  // namespace Velmar
