#include "HBEncryptionHandler.h"

#include <openssl/crypto.h>

#include <algorithm>
#include <cstring>
#include <utility>

#include "support/Cipher.h"
#include "support/Digest.h"
#include "support/Random.h"
#include "vaultine/storage/BigEndian.h"

namespace Velmar {

// A block of an encrypted file, of B bytes:
//
//          0  the page, AES in CBC mode
//     B - 32  the vector, new at every write
//     B - 16  the first half of an HMAC-SHA-256 of all before it

namespace {

constexpr int kTagSize = 16;

SHA256 ComputeTag(unsigned char const* block, int blockSize, HBEncryptionInfo const& info) {
  SHA256Context context(info.GetKey(HBEncryptionInfo::kTagKey), info.GetKeyLength());
  context.Update(block, static_cast<std::size_t>(blockSize - kTagSize));
  return context.Get();
}

}  // namespace

// --- Pages -------------------------------------------------------------------------------------------------

Error HBEncryptionHandler::EncryptPage(char type, unsigned char* block, int blockSize, std::uint32_t,
                                       HBEncryptionInfo const& info, UUniqueID const*) {
  std::size_t const length = static_cast<std::size_t>(blockSize - kTrailerSize);
  unsigned char vector[16];
  if (!Random::BytesOfSystem(vector, sizeof vector)) return kErrorNotPossible;
  std::memcpy(block + length, vector, sizeof vector);
  Error const error = Encrypt_With_AES(type, block, block, length, info.GetKey(HBEncryptionInfo::kCipherKey),
                                       info.GetKeyLength(), vector);
  if (error == 0)
    std::memcpy(block + blockSize - kTagSize, ComputeTag(block, blockSize, info).GetBytes(), kTagSize);
  return error;
}

Error HBEncryptionHandler::DecryptPage(char type, unsigned char* block, int blockSize, std::uint32_t,
                                       HBEncryptionInfo const& info, UUniqueID const*) {
  std::size_t const length = static_cast<std::size_t>(blockSize - kTrailerSize);
  SHA256 const tag = ComputeTag(block, blockSize, info);
  if (CRYPTO_memcmp(tag.GetBytes(), block + blockSize - kTagSize, kTagSize) != 0) return kErrorDamaged;
  unsigned char vector[16];
  std::memcpy(vector, block + length, sizeof vector);
  return Decrypt_With_AES(type, block, block, length, info.GetKey(HBEncryptionInfo::kCipherKey),
                          info.GetKeyLength(), vector);
}

int HBEncryptionHandler::GetPageSizeInHeader(unsigned char const* header) noexcept {
  return static_cast<int>(GetBig32(header + 20));
}

Error HBEncryptionHandler::GetEncryptionType(unsigned char const* header, std::uint64_t length,
                                             char& type) noexcept {
  type = 0;
  if (length < 433) return kErrorMissing;
  type = std::memcmp(header + 15, "HBAM", 4) == 0 ? static_cast<char>(header[48]) : static_cast<char>(-1);
  return 0;
}

// --- The application ---------------------------------------------------------------------------------------

void HBEncryptionHandler::SetFileEncryptionKeyCallback(FileEncryptionKeyCallback callback,
                                                       void* context) noexcept {
  sKeyCallback = callback;
  sKeyContext = context;
}

void HBEncryptionHandler::SetFileEncryptionKeyStoragePathCallback(KeyStoragePathCallback callback,
                                                                  void* context) noexcept {
  sPathCallback = callback;
  sPathContext = context;
}

static thread_local HBEncryptionHandler::AroundQuestions* tAroundQuestions = nullptr;

HBEncryptionHandler::AroundQuestions::AroundQuestions(Around around)
    : mAround(std::move(around)), mOuter(std::exchange(tAroundQuestions, this)) {}
HBEncryptionHandler::AroundQuestions::~AroundQuestions() { tAroundQuestions = mOuter; }

// Whoever is asked may open other files to find the answer.
Error HBEncryptionHandler::GetEncryptionKeyForFile(HBFile const* file, int attempt, unistring& passPhrase,
                                                   bool& askAgain, bool& remember) {
  if (!sKeyCallback) return 65535;
  Error error;
  auto const ask = [&] { error = sKeyCallback(file, attempt, passPhrase, askAgain, remember, sKeyContext); };
  AroundQuestions* const around = std::exchange(tAroundQuestions, nullptr);
  around ? around->mAround(ask) : ask();
  tAroundQuestions = around;
  return error;
}

HBEncryptionUserKeyCache& HBEncryptionHandler::GetUserKeyCache() {
  static auto& cache = *new HBEncryptionUserKeyCache;  // files may outlive static objects
  static struct Wiper {
    ~Wiper() { cache.ClearAll(); }
  } const wiper;
  return cache;
}

// --- Pass phrases of open files ----------------------------------------------------------------------------

// The same call makes it readable again.
unistringSecure HBEncryptionUserKeyCache::Obscure(unistringSecure const& text, UUniqueID const& file) {
  if (mObscuringKey.GetSize() == 0) {
    unsigned char key[32];
    Random_Bytes(key, sizeof key);
    mObscuringKey.Set(key, sizeof key);
    OPENSSL_cleanse(key, sizeof key);
  }
  unistring units = text.Get();
  Error const error =
      Encrypt_ObscureBytes(units.data(), units.size() * 2, file.GetBytes(), 16, mObscuringKey);
  unistringSecure result;
  if (error == 0) result = units;
  units.SecureClear();
  return result;
}

bool HBEncryptionUserKeyCache::GetCachedUserKeyList(unistring const& sharedID, UUniqueID const& file,
                                                    std::vector<unistringSecure>& passPhrases) {
  passPhrases.clear();
  MutexHolder const lock(mMutex);
  auto const found = mKeys.find(sharedID);
  if (found == mKeys.end()) return false;
  for (Entry const& entry : found->second) {
    if (file.IsNull() || entry.file == file) passPhrases.push_back(Obscure(entry.obscured, entry.file));
  }
  return !passPhrases.empty();
}

void HBEncryptionUserKeyCache::AddRefForCachedUserKey(unistring const& sharedID, UUniqueID const& file,
                                                      unistringSecure const& passPhrase) {
  MutexHolder const lock(mMutex);
  Entry added{file, Obscure(passPhrase, file)};
  std::vector<Entry>& entries = mKeys[sharedID];
  auto const known =
      std::find_if(entries.begin(), entries.end(), [&](Entry const& entry) { return entry.file == file; });
  if (known == entries.end()) {
    entries.push_back(std::move(added));
  } else if (known->obscured == added.obscured) {
    ++known->references;
  } else {
    *known = std::move(added);
  }
}

void HBEncryptionUserKeyCache::RemoveRefForCachedUserKey(unistring const& sharedID, UUniqueID const& file) {
  MutexHolder const lock(mMutex);
  auto const found = mKeys.find(sharedID);
  if (found == mKeys.end()) return;
  std::erase_if(found->second, [&](Entry& entry) {
    return (file.IsNull() || entry.file == file) && --entry.references == 0;
  });
  if (found->second.empty()) mKeys.erase(found);
}

void HBEncryptionUserKeyCache::ClearAll() {
  MutexHolder const lock(mMutex);
  mKeys.clear();
  mObscuringKey.Clear();
}

// --- Pass phrases that the application keeps ---------------------------------------------------------------

Error HBEncryptionKeyStorage::ReadItem(UUniqueID const& file, unistringSecure& passPhrase) {
  unistring text;
  bool const found = sProvider && sProvider->GetValue(unistring::FromASCII(file.ConvertToHex()), text, false);
  if (found) passPhrase = text;
  text.SecureClear();
  return found ? 0 : kErrorMissing;
}

Error HBEncryptionKeyStorage::WriteItem(UUniqueID const& file, unistringSecure const& passPhrase) {
  return sProvider && sProvider->SetValue(unistring::FromASCII(file.ConvertToHex()), passPhrase, false)
             ? 0
             : 65535;
}

Error HBEncryptionKeyStorage::ClearItem(UUniqueID const& file) {
  return sProvider && sProvider->DeleteKey(unistring::FromASCII(file.ConvertToHex()), false) ? 0
                                                                                             : kErrorMissing;
}

Error HBEncryptionKeyStorage::ReadItem(UniversalPath const& path, unistringSecure& passPhrase) {
  UUniqueID salt;
  Error const error = HBEncryptionInfoFileReader().GetSalt(path, salt);
  return error != 0 ? error : ReadItem(salt, passPhrase);
}

Error HBEncryptionKeyStorage::WriteItem(UniversalPath const& path, unistringSecure const& passPhrase) {
  UUniqueID salt;
  Error const error = HBEncryptionInfoFileReader().GetSalt(path, salt);
  return error != 0 ? error : WriteItem(salt, passPhrase);
}

Error HBEncryptionKeyStorage::ClearItem(UniversalPath const& path) {
  HBEncryptionInfoFileReader reader;
  char const type = reader.GetEncryptionType(path);
  if (type != HBEncryptionInfo::kAES128 && type != HBEncryptionInfo::kAES256) return 0;
  UUniqueID salt;
  Error const error = reader.GetSalt(path, salt);
  return error != 0 ? error : ClearItem(salt);
}

}  // namespace Velmar
