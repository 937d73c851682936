#include "support/KeyStorage.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>

#include <algorithm>

#include "support/Cipher.h"
#include "support/Digest.h"
#include "support/Digits.h"
#include "support/Directory.h"
#include "support/FileOwner.h"
#include "support/FileTurn.h"
#include "support/Random.h"
#include "support/Unicode.h"
#include "support/WholeFile.h"

namespace Velmar {

// Sealed bytes are a nonce of 12 bytes, the bytes encrypted with AES-256-GCM, and its tag of 16. A store's
// file is "VKV1", which the tag covers too, and the sealed pairs, each text in UTF-8 behind its length in 4
// bytes. The pair "ab" = "c" in the clear:
//     00 00 00 02 61 62   00 00 00 01 63

namespace {

constexpr std::size_t kKeySize = 32;
constexpr std::size_t kNonceSize = 12;
constexpr std::size_t kTagSize = 16;
constexpr std::string_view kSignature = "VKV1";

bool Seal(PasswordHash const& key, std::string_view label, std::string_view bytes, std::string& sealed) {
  std::string result(kNonceSize + bytes.size() + kTagSize, 0);
  auto* const out = reinterpret_cast<unsigned char*>(result.data());
  auto const* const in = reinterpret_cast<unsigned char const*>(bytes.data());
  int written = 0;
  QN_EVP_CIPHER_CTX const context;
  bool const done =
      key.GetSize() == kKeySize && Random_Bytes(out, kNonceSize) &&
      EVP_EncryptInit_ex(context, EVP_aes_256_gcm(), nullptr, key.GetBytes(), out) == 1 &&
      EVP_EncryptUpdate(context, nullptr, &written, reinterpret_cast<unsigned char const*>(label.data()),
                        static_cast<int>(label.size())) == 1 &&
      EVP_EncryptUpdate(context, out + kNonceSize, &written, in, static_cast<int>(bytes.size())) == 1 &&
      EVP_EncryptFinal_ex(context, out + kNonceSize + bytes.size(), &written) == 1 &&
      EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_GCM_GET_TAG, kTagSize, out + kNonceSize + bytes.size()) == 1;
  if (done) sealed = std::move(result);
  return done;
}

bool Unseal(PasswordHash const& key, std::string_view label, std::string_view sealed, std::string& bytes) {
  if (key.GetSize() != kKeySize || sealed.size() < kNonceSize + kTagSize) return false;
  std::size_t const size = sealed.size() - kNonceSize - kTagSize;
  std::string result(size + 1, 0);
  auto const* const in = reinterpret_cast<unsigned char const*>(sealed.data());
  auto* const out = reinterpret_cast<unsigned char*>(result.data());
  int written = 0;
  QN_EVP_CIPHER_CTX const context;
  bool const done =
      EVP_DecryptInit_ex(context, EVP_aes_256_gcm(), nullptr, key.GetBytes(), in) == 1 &&
      EVP_DecryptUpdate(context, nullptr, &written, reinterpret_cast<unsigned char const*>(label.data()),
                        static_cast<int>(label.size())) == 1 &&
      EVP_DecryptUpdate(context, out, &written, in + kNonceSize, static_cast<int>(size)) == 1 &&
      EVP_CIPHER_CTX_ctrl(context, EVP_CTRL_GCM_SET_TAG, kTagSize,
                          const_cast<unsigned char*>(in + kNonceSize + size)) == 1 &&
      EVP_DecryptFinal_ex(context, out + size, &written) == 1;
  if (done) {
    result.pop_back();
    bytes.swap(result);
  }
  SecureClear(result);
  return done;
}

void AppendNumber(std::string& bytes, std::uint32_t number) {
  for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
}

// A key of its own for each purpose, from one secret.
PasswordHash Derive(PasswordHash const& secret, std::string_view label, int saltType) {
  std::string purpose(label);
  AppendNumber(purpose, static_cast<std::uint32_t>(saltType));
  SHA256Context keyed(secret.GetBytes(), secret.GetSize());
  keyed.Update(purpose.data(), purpose.size());
  SHA256 digest = keyed.Get();
  PasswordHash key(digest.GetBytes(), SHA256::kSize);
  digest.Clear();
  SecureClear(purpose);
  return key;
}

void Wipe(std::map<std::string, std::string>& values) {
  for (auto& [key, value] : values) SecureClear(value);
  values.clear();
}

std::mutex sSuppliedKeysMutex;  // for the supplied keys
PasswordHash sUserKey;
PasswordHash sCryptKey;

// 20401: there is none yet. A key of zeros is one whose writer was cut off.
Error ReadUserKey(File& file, PasswordHash& key) {
  unsigned char bytes[kKeySize] = {};
  std::uint32_t count = 0;
  Error error = file.Read(bytes, kKeySize, 0, count);
  if (error == 0 && std::all_of(bytes, bytes + kKeySize, [](unsigned char byte) { return byte == 0; }))
    error = kErrorEndOfFile;
  if (error == 0) key.Set(bytes, kKeySize);
  OPENSSL_cleanse(bytes, kKeySize);
  return error;
}

}  // namespace

// --- The user's key ----------------------------------------------------------------------------------------

void UserKey::Set(PasswordHash const& key) {
  std::lock_guard const lock(sSuppliedKeysMutex);
  sUserKey = key;
}

Error UserKey::Get(PasswordHash& key) {
  {
    std::lock_guard const lock(sSuppliedKeysMutex);
    if (sUserKey.GetSize() != 0) {
      key = sUserKey;
      return key.GetSize() == kKeySize ? 0 : kErrorWrongKey;
    }
  }
  Directory folder = Directory::GetDirectory(2);
  File file(folder.MakeUniversalPath(u"user.key"));
  if (OpenInTurn(file, File::kPermissionRead) == 0 && ReadUserKey(file, key) == 0) return 0;
  static_cast<void>(file.Close());
  Error error = folder.CreateIfNotExists();
  if (error == 0) error = file.Create(0600);
  if (error == 0) GiveToOwner(file.GetPath(), file.GetPath());
  if (error == 0 || error == kErrorExistsAlready) error = OpenInTurn(file, File::kPermissionReadWrite);
  // Everything stored rests on this key. So only one that isn't there is made, which another process may have done by now, and a
  // damaged one is kept for whoever can mend it.
  if (error == 0) error = ReadUserKey(file, key);
  if (error != kErrorEndOfFile) return error;
  std::int64_t size = 0;
  error = file.GetEOF(size);
  if (error == 0 && size != 0 && size != kKeySize) error = kErrorWrongKey;
  if (error != 0) return error;
  unsigned char bytes[kKeySize];
  std::uint32_t count = 0;
  if (!Random_Bytes(bytes, kKeySize)) return kErrorNotPossible;
  error = file.Write(bytes, kKeySize, 0, count);
  if (error == 0) error = file.Flush(true);
  if (error == 0) key.Set(bytes, kKeySize);
  OPENSSL_cleanse(bytes, kKeySize);
  return error;
}

bool DataProtection::Protect(std::string_view bytes, std::string& sealed) {
  PasswordHash key;
  return UserKey::Get(key) == 0 && Seal(key, {}, bytes, sealed);
}

bool DataProtection::Unprotect(std::string_view sealed, std::string& bytes) {
  PasswordHash key;
  return UserKey::Get(key) == 0 && Unseal(key, {}, sealed, bytes);
}

// --- Stores ------------------------------------------------------------------------------------------------

KeyValueStore::KeyValueStore(UniversalPath const& path, std::string_view passphrase, int, int saltType)
    : mPath(path), mPassphrase(passphrase), mSaltType(saltType) {
  static_cast<void>(Reload());  // callers reload, and hear of a failure then
}

KeyValueStore::~KeyValueStore() { SecureClear(mPassphrase); }

bool KeyValueStore::MakeKey(PasswordHash& key) const {
  PasswordHash user;
  if (UserKey::Get(user) != 0) return false;
  key = Derive(user, mPassphrase, mSaltType);
  return true;
}

bool KeyValueStore::Reload() {
  std::string content;
  Error const error = ReadWholeFile(mPath, content);
  if (error != 0 && error != kErrorDoesNotExist) return false;
  std::lock_guard const lock(mMutex);
  mContent.swap(content);
  return true;
}

bool KeyValueStore::Decrypt(Values& values) const {
  Wipe(values);
  if (mContent.empty()) return true;
  PasswordHash key;
  std::string pairs;
  if (mContent.substr(0, kSignature.size()) != kSignature || !MakeKey(key) ||
      !Unseal(key, kSignature, std::string_view(mContent).substr(kSignature.size()), pairs)) {
    return false;
  }
  std::string_view rest = pairs;
  auto const take = [&rest](std::string& text) {
    if (rest.size() < 4) return false;
    std::uint32_t size = 0;
    for (int i = 0; i < 4; ++i) size = size << 8 | static_cast<unsigned char>(rest[i]);
    rest.remove_prefix(4);
    if (size > rest.size()) return false;
    text = rest.substr(0, size);
    rest.remove_prefix(size);
    return true;
  };
  bool good = true;
  while (good && !rest.empty()) {
    std::string name;
    std::string value;
    good = take(name) && take(value);
    if (good) values[name].swap(value);
  }
  SecureClear(pairs);
  if (!good) Wipe(values);
  return good;
}

bool KeyValueStore::Replace(Values const& values) {
  std::size_t size = 0;
  for (auto const& [name, value] : values) size += 8 + name.size() + value.size();
  std::string pairs;
  pairs.reserve(size);  // else secrets stay behind where the text grew
  for (auto const& [name, value] : values) {
    AppendNumber(pairs, static_cast<std::uint32_t>(name.size()));
    pairs += name;
    AppendNumber(pairs, static_cast<std::uint32_t>(value.size()));
    pairs += value;
  }
  PasswordHash key;
  std::string sealed;
  bool const done = MakeKey(key) && Seal(key, kSignature, pairs, sealed);
  SecureClear(pairs);
  if (!done) return false;
  std::string content = std::string(kSignature) + sealed;
  if (ReplaceWholeFile(mPath, content) != 0) return false;
  mContent.swap(content);
  return true;
}

bool KeyValueStore::Change(std::function<bool(Values&)> const& change, bool needsOld) {
  // The store's file is replaced by each change, so the lock is on one beside it.
  UniversalPath beside = mPath;
  beside.SetName(mPath.GetName() + u".lock");
  FileTurn const turn(beside);
  if (turn.GetError() != 0 || !Reload()) return false;
  std::lock_guard const lock(mMutex);
  Values values;
  bool const done = (Decrypt(values) || !needsOld) && change(values) && Replace(values);
  Wipe(values);
  return done;
}

bool KeyValueStore::GetValue(unistring const& key, unistring& value, bool) const {
  std::string name;
  Values values;
  std::lock_guard const lock(mMutex);
  if (!key.ConvertToStdString(name, Unicode::kUTF8) || !Decrypt(values)) return false;
  auto const found = values.find(name);
  bool const done = found != values.end() && value.ConvertFromStdString(found->second, Unicode::kUTF8);
  Wipe(values);
  return done;
}

bool KeyValueStore::SetValue(unistring const& key, unistring const& value, bool) {
  std::string name;
  std::string text;
  bool const done = key.ConvertToStdString(name, Unicode::kUTF8) &&
                    value.ConvertToStdString(text, Unicode::kUTF8) && Change([&](Values& values) {
                      values[name] = text;
                      return true;
                    });
  SecureClear(text);
  return done;
}

bool KeyValueStore::DeleteKey(unistring const& key, bool) {
  std::string name;
  return key.ConvertToStdString(name, Unicode::kUTF8) &&
         Change([&](Values& values) { return values.erase(name) != 0; });
}

bool KeyValueStore::DeleteAll() {
  return Change(
      [](Values& values) {
        values.clear();
        return true;
      },
      false);
}

std::map<std::string, std::string> KeyValueStore::GetDecryptedKeyMap() const {
  Values values;
  std::lock_guard const lock(mMutex);
  static_cast<void>(Decrypt(values));
  return values;
}

// --- What stands on them -----------------------------------------------------------------------------------

namespace {

// Made for each call: the folder may have been set anew, and others may have changed the file.
KeyValueStore Open(char16_t const* name) {
  Directory folder = Directory::GetDirectory(2);
  static_cast<void>(folder.CreateIfNotExists());  // a change then fails and says so
  return {folder.MakeUniversalPath(name), {}};
}

Error Lookup(char16_t const* store, unistring const& name, unistring& value) {
  KeyValueStore values = Open(store);
  if (!values.Reload()) return kErrorReadWrite;  // what is worth nothing without its key must not go for that
  return values.GetValue(name, value) ? 0 : kErrorKeyMissing;
}

unistring Name(int kind, unistring const& name) { return ToDigits(kind) + u":" + name; }

}  // namespace

Error PasswordKeychain::LookupEARPassword(int kind, unistring const& name, unistringSecure& text) {
  unistring found;
  Error const error = Lookup(u"keychain.vkv", Name(kind, name), found);
  if (error == 0) text = found;
  found.SecureClear();
  return error;
}

Error PasswordKeychain::AddOrUpdateEARPassword(int kind, unistring const& name, unistringSecure const& text) {
  return Open(u"keychain.vkv").SetValue(Name(kind, name), text) ? 0 : kErrorReadWrite;
}

Error PasswordKeychain::DeletePassword(int kind, unistring const& name) {
  return Open(u"keychain.vkv").DeleteKey(Name(kind, name)) ? 0 : kErrorKeyMissing;
}

KeyStorageProvider* KeyStorageProvider::GetInstance() {
  static KeyStorageProvider provider;
  return &provider;
}

bool KeyStorageProvider::SetValue(unistring const& key, unistring const& value, bool) {
  return Open(u"keys.vkv").SetValue(key, value);
}
bool KeyStorageProvider::GetValue(unistring const& key, unistring& value, bool) {
  return FindValue(key, value) == 0;
}
Error KeyStorageProvider::FindValue(unistring const& key, unistring& value) const {
  return Lookup(u"keys.vkv", key, value);
}
bool KeyStorageProvider::DeleteKey(unistring const& key, bool) { return Open(u"keys.vkv").DeleteKey(key); }

void KeyStorageProvider::SetCryptKey(PasswordHash const& key) {
  std::lock_guard const lock(sSuppliedKeysMutex);
  sCryptKey = key;
}

bool KeyStorageProvider::CryptData(int cryptType, int saltType, std::string_view in, std::string& out) {
  PasswordHash key;
  {
    std::lock_guard const lock(sSuppliedKeysMutex);
    if (sCryptKey.GetSize() == 0) return false;
    key = Derive(sCryptKey, {}, saltType);
  }
  return cryptType == kEncrypt ? Seal(key, {}, in, out) : cryptType == kDecrypt && Unseal(key, {}, in, out);
}

}  // namespace Velmar
