#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "support/Error.h"
#include "support/Path.h"
#include "support/Random.h"
#include "support/Unistring.h"

namespace Velmar {

// 32 secret bytes, overwritten when they are no longer needed.
class VELMAR_EXPORT HBSecretBlock {
public:
  static constexpr std::size_t kSize = 32;

  HBSecretBlock() noexcept = default;
  HBSecretBlock(HBSecretBlock const&) noexcept = default;
  HBSecretBlock& operator=(HBSecretBlock const&) noexcept = default;
  ~HBSecretBlock() { Clear(); }

  void Clear() noexcept;
  void Set(unsigned char const* bytes) noexcept;
  unsigned char const* GetBytes() const noexcept { return mBytes.data(); }
  bool IsZero() const noexcept { return mBytes == std::array<unsigned char, kSize>(); }
  // Takes the same time wherever two blocks differ.
  friend bool operator==(HBSecretBlock const& a, HBSecretBlock const& b) noexcept { return a.Equals(b); }

private:
  bool Equals(HBSecretBlock const& other) const noexcept;
  std::array<unsigned char, kSize> mBytes{};
};

// A key made of a pass phrase. Those of a kind other than 1 are zeros.
class VELMAR_EXPORT HBEncryptionKeyBlock : public HBSecretBlock {
public:
  static void ComputeEncryptionKey(unistring const& passPhrase, void const* salt, std::uint32_t saltLength,
                                   std::uint8_t kind,
                                   std::vector<std::shared_ptr<HBEncryptionKeyBlock>> const& blocks);
};

// What a file keeps to know its pass phrase by.
class VELMAR_EXPORT HBEncryptionChecksumBlock : public HBSecretBlock {
public:
  static void ComputeEncryptionChecksum(unistring const& passPhrase, void const* salt,
                                        std::uint32_t saltLength, std::uint8_t kind,
                                        HBEncryptionChecksumBlock& block);
};

// What the header of an encrypted file says of its encryption. No key is in it.
struct EncryptionInfoRec {
  unsigned char bytes[384] = {};
};

// How a file is encrypted. A new file gets what GenerateWithUserKeyAndType makes of a pass phrase, with kFromPassPhrase, and takes
// nothing else: other kinds, and what the setters alone put together, have keys of zeros. When it is
// opened again, its header and the pass phrase give the same keys. Set before the file's pages are used, and not
// changed while they are.
class VELMAR_EXPORT HBEncryptionInfo {
public:
  enum Type : char { kPlain = 0, kAES128 = 1, kAES256 = 2 };
  static constexpr std::uint8_t kFromPassPhrase = 1;
  enum KeyType : int { kCipherKey = 0, kTagKey = 1 };

  HBEncryptionInfo() noexcept = default;
  HBEncryptionInfo(HBEncryptionInfo const& other) { CopyFromOther(other); }
  HBEncryptionInfo& operator=(HBEncryptionInfo const& other) {
    CopyFromOther(other);
    return *this;
  }

  char GetEncryptionType() const noexcept { return mType.load(std::memory_order_relaxed); }
  void SetEncryptionType(char type) noexcept { mType.store(type, std::memory_order_relaxed); }
  std::uint8_t GetKeyDerivationKind() const noexcept { return mKind; }
  UUniqueID const& GetEncryptionSalt() const noexcept { return mSalt; }
  void SetEncryptionSalt(UUniqueID const& salt) noexcept { mSalt = salt; }
  unistring const& GetEncryptionHint() const noexcept { return mHint; }
  void SetEncryptionHint(unistring const& hint) { mHint = hint; }
  // Names the files that share one pass phrase.
  unistring const& GetSharedID() const noexcept { return mSharedID; }
  void SetSharedID(unistring const& id) { mSharedID = id; }

  void SetEncryptionKeyBlock(HBEncryptionKeyBlock const& block, KeyType type) noexcept;
  void GetEncryptionKeyBlock(HBEncryptionKeyBlock& block, KeyType type) const noexcept;
  unsigned char const* GetKey(KeyType type) const noexcept { return mKeys[type].GetBytes(); }
  // 0 for types that are not known.
  std::size_t GetKeyLength() const noexcept;
  // Whether pages can be encrypted: an information that was read from a header has no keys yet.
  bool HasKeys() const noexcept;
  void SetEncryptionChecksumBlock(HBEncryptionChecksumBlock const& block) noexcept { mChecksum = block; }
  void GetEncryptionChecksumBlock(HBEncryptionChecksumBlock& block) const noexcept { block = mChecksum; }

  void GenerateEncryptionKeyBlocks(unistring const& passPhrase);
  void GenerateWithUserKeyAndType(unistring const& passPhrase, char type, std::uint8_t kind);
  // Like another one, with keys of its own. Unchanged unless the pass phrase of that one is known; see
  // HBEncryptionUserKeyCache.
  void GenerateWithNewSalt(HBEncryptionInfo const& other);
  // With random keys, for files that end with the process.
  void GenerateForThisProcess();
  bool CheckEncryptionWithUserKey(unistring const& passPhrase) const;

  // Texts are cut to 100 and 32 UTF-16 units.
  void ToDiskFormat(EncryptionInfoRec* record) const;
  void FromDiskFormat(EncryptionInfoRec const& record);

private:
  void CopyFromOther(HBEncryptionInfo const& other);
  void TakeNewSalt(unistring const& passPhrase);

  std::atomic<char> mType{kPlain};
  std::uint8_t mKind = 0;
  HBEncryptionKeyBlock mKeys[2];
  UUniqueID mSalt;
  HBEncryptionChecksumBlock mChecksum;
  unistring mHint;
  unistring mSharedID;
};

// Reads what the header of a file says of its encryption, without opening it as a database. Belongs to one
// thread.
class VELMAR_EXPORT HBEncryptionInfoFileReader {
public:
  char GetEncryptionType(UniversalPath const& path);  // -1 for a file that is not encrypted, or can't be read
  Error GetSalt(UniversalPath const& path, UUniqueID& salt);
  Error GetHint(UniversalPath const& path, unistring& hint);
  Error GetSharedID(UniversalPath const& path, unistring& id);

private:
  Error ReadFile(UniversalPath const& path);

  HBEncryptionInfo mInfo;
  UniversalPath mPath;  // of the record that was read last
};

}  // namespace Velmar
