#include "HBEncryptionInfo.h"

#include <openssl/crypto.h>

#include <algorithm>
#include <cstring>

#include "HBEncryptionHandler.h"
#include "support/File.h"
#include "support/PasswordHash.h"

namespace Velmar {

// The record of a file's encryption, 384 bytes at 48 of the header. Texts are UTF-16, low byte first, and end
// with a zero or with their room.
//
//      0  type: 1 AES with keys of 16 bytes, 2 with keys of 32
//      1  1 when the keys are made of a pass phrase
//      2  hint, 100 units
//    202  salt, 16 bytes
//    218  what the pass phrase is known by, 32 bytes
//    250  shared ID, 32 units
//
// One without hint and shared ID begins with 02 01 00 00.

namespace {

constexpr std::size_t kHintAt = 2;
constexpr std::size_t kHintUnits = 100;
constexpr std::size_t kSaltAt = 202;
constexpr std::size_t kChecksumAt = 218;
constexpr std::size_t kSharedIDAt = 250;
constexpr std::size_t kSharedIDUnits = 32;

void PutText(unsigned char* to, unistring const& text, std::size_t most) {
  std::memcpy(to, text.data(), std::min(text.size(), most) * 2);
}

unistring GetText(unsigned char const* from, std::size_t most) {
  unistring text(most, u'\0');
  std::memcpy(text.data(), from, most * 2);
  if (std::size_t const end = text.find(u'\0'); end != unistring::npos) text.resize(end);
  return text;
}

}  // namespace

// --- Keys --------------------------------------------------------------------------------------------------

void HBSecretBlock::Clear() noexcept { OPENSSL_cleanse(mBytes.data(), kSize); }
void HBSecretBlock::Set(unsigned char const* bytes) noexcept { std::memcpy(mBytes.data(), bytes, kSize); }
bool HBSecretBlock::Equals(HBSecretBlock const& other) const noexcept {
  return CRYPTO_memcmp(mBytes.data(), other.mBytes.data(), kSize) == 0;
}

void HBEncryptionKeyBlock::ComputeEncryptionKey(
    unistring const& passPhrase, void const* salt, std::uint32_t saltLength, std::uint8_t kind,
    std::vector<std::shared_ptr<HBEncryptionKeyBlock>> const& blocks) {
  constexpr std::size_t kStride = 37;  // of which each key takes the first 32 bytes
  for (auto const& block : blocks) block->Clear();
  if (kind != HBEncryptionInfo::kFromPassPhrase) return;
  PasswordHash hash(kStride * blocks.size());
  if (PasswordHash::ComputePasswordHash(passPhrase, salt, saltLength, {}, 18000, hash) != 0) return;
  for (std::size_t i = 0; i < blocks.size(); ++i) blocks[i]->Set(hash.GetBytes() + i * kStride);
}

void HBEncryptionChecksumBlock::ComputeEncryptionChecksum(unistring const& passPhrase, void const* salt,
                                                          std::uint32_t saltLength, std::uint8_t kind,
                                                          HBEncryptionChecksumBlock& block) {
  block.Clear();
  if (kind != HBEncryptionInfo::kFromPassPhrase) return;
  PasswordHash hash(kSize);
  if (PasswordHash::ComputePasswordHash(passPhrase, salt, saltLength, {}, 20000, hash) == 0)
    block.Set(hash.GetBytes());
}

// --- The information ---------------------------------------------------------------------------------------

void HBEncryptionInfo::CopyFromOther(HBEncryptionInfo const& other) {
  if (this == &other) return;
  SetEncryptionType(other.GetEncryptionType());
  mKind = other.mKind;
  std::copy(std::begin(other.mKeys), std::end(other.mKeys), mKeys);
  mSalt = other.mSalt;
  mChecksum = other.mChecksum;
  mHint = other.mHint;
  mSharedID = other.mSharedID;
}

void HBEncryptionInfo::SetEncryptionKeyBlock(HBEncryptionKeyBlock const& block, KeyType type) noexcept {
  if (type == kCipherKey || type == kTagKey) mKeys[type] = block;
}

void HBEncryptionInfo::GetEncryptionKeyBlock(HBEncryptionKeyBlock& block, KeyType type) const noexcept {
  if (type == kCipherKey || type == kTagKey) block = mKeys[type];
}

std::size_t HBEncryptionInfo::GetKeyLength() const noexcept {
  char const type = GetEncryptionType();
  return type == kAES128 ? 16 : type == kAES256 ? 32 : 0;
}

bool HBEncryptionInfo::HasKeys() const noexcept {
  return GetKeyLength() != 0 &&
         (mKind != kFromPassPhrase || (!mKeys[kCipherKey].IsZero() && !mKeys[kTagKey].IsZero()));
}

void HBEncryptionInfo::GenerateEncryptionKeyBlocks(unistring const& passPhrase) {
  std::vector<std::shared_ptr<HBEncryptionKeyBlock>> const blocks = {
      std::make_shared<HBEncryptionKeyBlock>(), std::make_shared<HBEncryptionKeyBlock>()};
  HBEncryptionKeyBlock::ComputeEncryptionKey(passPhrase, mSalt.GetBytes(), 16, mKind, blocks);
  for (std::size_t i = 0; i < blocks.size(); ++i) mKeys[i] = *blocks[i];
}

void HBEncryptionInfo::TakeNewSalt(unistring const& passPhrase) {
  mSalt = UUniqueID(true);
  GenerateEncryptionKeyBlocks(passPhrase);
  HBEncryptionChecksumBlock::ComputeEncryptionChecksum(passPhrase, mSalt.GetBytes(), 16, mKind, mChecksum);
}

void HBEncryptionInfo::GenerateWithUserKeyAndType(unistring const& passPhrase, char type, std::uint8_t kind) {
  SetEncryptionType(type);
  mKind = kind;
  TakeNewSalt(passPhrase);
  mHint.clear();
  mSharedID.clear();
}

void HBEncryptionInfo::GenerateWithNewSalt(HBEncryptionInfo const& other) {
  std::vector<unistringSecure> passPhrases;
  HBEncryptionHandler::GetUserKeyCache().GetCachedUserKeyList(other.mSharedID, other.mSalt, passPhrases);
  if (passPhrases.size() != 1) return;
  CopyFromOther(other);
  TakeNewSalt(passPhrases[0]);
}

void HBEncryptionInfo::GenerateForThisProcess() {
  *this = HBEncryptionInfo();
  mKind = kFromPassPhrase;
  mSalt = UUniqueID(true);
  for (HBEncryptionKeyBlock& key : mKeys) {
    unsigned char bytes[HBSecretBlock::kSize];
    if (Random_Bytes(bytes, sizeof bytes)) key.Set(bytes);
    OPENSSL_cleanse(bytes, sizeof bytes);
  }
  SetEncryptionType(kAES256);
}

bool HBEncryptionInfo::CheckEncryptionWithUserKey(unistring const& passPhrase) const {
  if (GetEncryptionType() == kPlain) return true;
  HBEncryptionChecksumBlock checksum;
  HBEncryptionChecksumBlock::ComputeEncryptionChecksum(passPhrase, mSalt.GetBytes(), 16, mKind, checksum);
  return checksum == mChecksum;
}

void HBEncryptionInfo::ToDiskFormat(EncryptionInfoRec* record) const {
  *record = {};
  unsigned char* const to = record->bytes;
  to[0] = static_cast<unsigned char>(GetEncryptionType());
  to[1] = mKind;
  PutText(to + kHintAt, mHint, kHintUnits);
  std::memcpy(to + kSaltAt, mSalt.GetBytes(), 16);
  std::memcpy(to + kChecksumAt, mChecksum.GetBytes(), HBSecretBlock::kSize);
  PutText(to + kSharedIDAt, mSharedID, kSharedIDUnits);
}

void HBEncryptionInfo::FromDiskFormat(EncryptionInfoRec const& record) {
  unsigned char const* const from = record.bytes;
  SetEncryptionType(static_cast<char>(from[0]));
  mKind = from[1];
  mHint = GetText(from + kHintAt, kHintUnits);
  unsigned char salt[16];
  std::memcpy(salt, from + kSaltAt, sizeof salt);
  mSalt.SetBytes(salt);
  mChecksum.Set(from + kChecksumAt);
  mSharedID = GetText(from + kSharedIDAt, kSharedIDUnits);
}

// --- From a file that is not open --------------------------------------------------------------------------

// Several questions about one path read it once. What could not be read is tried again.
Error HBEncryptionInfoFileReader::ReadFile(UniversalPath const& path) {
  constexpr std::uint32_t kRecordAt = 48;
  if (mPath.IsValid() && mPath == path) return 0;
  mPath = UniversalPath();
  mInfo = HBEncryptionInfo();
  File file(path);
  if (Error const error = file.Open(File::kPermissionProbe); error != 0) return error;
  unsigned char header[kRecordAt + sizeof(EncryptionInfoRec)];
  std::uint32_t count = 0;
  Error error = file.Read(header, sizeof header, 0, count);
  if (error == 0 && count != sizeof header) error = kErrorEndOfFile;
  if (count >= kRecordAt && header[19] != 'e') error = kErrorOtherVersion;
  error.Set(file.Close());
  if (error != 0) return error;
  EncryptionInfoRec record;
  std::memcpy(record.bytes, header + kRecordAt, sizeof record.bytes);
  mInfo.FromDiskFormat(record);
  mPath = path;
  return 0;
}

char HBEncryptionInfoFileReader::GetEncryptionType(UniversalPath const& path) {
  return ReadFile(path) == 0 ? mInfo.GetEncryptionType() : static_cast<char>(-1);
}

Error HBEncryptionInfoFileReader::GetSalt(UniversalPath const& path, UUniqueID& salt) {
  Error const error = ReadFile(path);
  if (error == 0) salt = mInfo.GetEncryptionSalt();
  return error;
}

Error HBEncryptionInfoFileReader::GetHint(UniversalPath const& path, unistring& hint) {
  Error const error = ReadFile(path);
  if (error == 0) hint = mInfo.GetEncryptionHint();
  return error;
}

Error HBEncryptionInfoFileReader::GetSharedID(UniversalPath const& path, unistring& id) {
  Error const error = ReadFile(path);
  if (error == 0) id = mInfo.GetSharedID();
  return error;
}

}  // namespace Velmar
