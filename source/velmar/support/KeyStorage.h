#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

#include "support/Error.h"
#include "support/PasswordHash.h"
#include "support/Path.h"
#include "support/Unistring.h"

namespace Velmar {

// Secrets that outlive the process. All of them rest on one key of 32 bytes for each user, which is made on
// first use and readable by that user alone. Everything here may be called from any thread, and several
// processes may share the files.

// The user's key; an application that has a safer place for it supplies it at its start.
struct VELMAR_EXPORT UserKey {
  static Error Get(PasswordHash& key);
  // An empty one goes back to the stored key. What is kept already can only be read with the key that it had.
  static void Set(PasswordHash const& key);
};

// Bytes that only the same user on this machine can read back.
struct VELMAR_EXPORT DataProtection {
  static bool Protect(std::string_view bytes, std::string& sealed);
  static bool Unprotect(std::string_view sealed, std::string& bytes);  // false for any other bytes
};

// An encrypted file of texts by name. Values come from the file as the last Reload found it; every change
// takes in what others changed meanwhile. A file that can't be decrypted is left as it is until DeleteAll.
class VELMAR_EXPORT KeyValueStore {
public:
  KeyValueStore(UniversalPath const& path, std::string_view passphrase, int = 0, int saltType = 0);
  ~KeyValueStore();
  KeyValueStore(KeyValueStore const&) = delete;
  KeyValueStore& operator=(KeyValueStore const&) = delete;

  bool Reload();  // true when there is no file yet
  bool GetValue(unistring const& key, unistring& value, bool = false) const;
  bool SetValue(unistring const& key, unistring const& value, bool = false);
  bool DeleteKey(unistring const& key, bool = false);  // false when there was none
  bool DeleteAll();
  std::map<std::string, std::string> GetDecryptedKeyMap() const;

private:
  using Values = std::map<std::string, std::string>;
  bool MakeKey(PasswordHash& key) const;
  bool Decrypt(Values& values) const;
  bool Replace(Values const& values);
  bool Change(std::function<bool(Values&)> const& change, bool needsOld = true);

  UniversalPath mPath;
  std::string mPassphrase;
  int mSaltType;
  mutable std::mutex mMutex;
  std::string mContent;  // encrypted, as it is in the file
};

// Passwords by kind and name.
struct VELMAR_EXPORT PasswordKeychain {
  static constexpr int kCacheFileKeys = 4;  // a kind: the keys of files in the cache

  // 20414 without one; 20409 when the keychain can't be read.
  static Error LookupEARPassword(int kind, unistring const& name, unistringSecure& text);
  static Error AddOrUpdateEARPassword(int kind, unistring const& name, unistringSecure const& text);
  static Error DeletePassword(int kind, unistring const& name);
};

// Where applications and the engine keep secrets by name. An application may put its own in place of the one
// below.
class VELMAR_EXPORT KeyStorageProviderInterface {
public:
  virtual ~KeyStorageProviderInterface() = default;
  virtual bool SetValue(unistring const& key, unistring const& value, bool encryptsKey) = 0;
  virtual bool GetValue(unistring const& key, unistring& value, bool encryptsKey) = 0;
  virtual bool DeleteKey(unistring const& key, bool encryptsKey) = 0;
};

// The machine's own store.
class VELMAR_EXPORT KeyStorageProvider : public KeyStorageProviderInterface {
public:
  enum eSaltType : int { kSaltOfStores = 0, kSaltOfService = 1 };
  enum eCryptType : int { kEncrypt = 0, kDecrypt = 1 };

  static KeyStorageProvider* GetInstance();
  bool SetValue(unistring const& key, unistring const& value, bool encryptsKey) override;
  bool GetValue(unistring const& key, unistring& value, bool encryptsKey) override;
  bool DeleteKey(unistring const& key, bool encryptsKey) override;
  // 20414 without one, also when nobody can decrypt the store any more; 20409 when it can't be read.
  Error FindValue(unistring const& key, unistring& value) const;

  // For what is exchanged with a helper service, which has the same key. False until that key is set.
  static bool CryptData(int cryptType, int saltType, std::string_view in, std::string& out);
  static void SetCryptKey(PasswordHash const& key);
};

}  // namespace Velmar
