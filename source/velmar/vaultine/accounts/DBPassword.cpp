#include "DBPassword.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "DBResource.h"
#include "HBPosition.h"
#include "support/Digest.h"
#include "support/Random.h"
#include "vaultine/frame/ResourceKeys.h"

namespace Velmar {

// A password in an account:
//    0   1   1
//    1  10   salt
//   11  20   hash of the password with the salt and the pepper
//   31   n   check bytes; n are the low five bits of byte 12. Byte 31 + i is byte 11 + i XOR byte 1 + i.
// A hash that begins with 5A 02 has two check bytes: 5A and 02, each XOR the byte of the salt at its place.
// Files of older versions have records without check bytes.

namespace {

constexpr std::uint8_t kFormat = 1;
constexpr std::uint32_t kShortest = 31;
constexpr std::uint32_t kLongest = 62;
constexpr int kNoSalt = -1;

std::uint32_t RecordLength(unsigned char const* record) noexcept { return kShortest + (record[12] & 31u); }
unsigned char CheckByte(unsigned char const* record, std::uint32_t i) noexcept {
  return static_cast<unsigned char>(record[11 + i] ^ record[1 + i]);
}

std::string& Pepper() {
  // Static objects may still open files while the process ends.
  static auto& pepper =
      *new std::string("Dodaruvive, Co.\0\x9C\x41\xE7\x2B\x58\xD3\x06\xBA\x7F\x15\xC8\x64\xF1\x3A", 30);
  return pepper;
}

PasswordHash& CallDigest() {
  static PasswordHash digest(
      "\x3B\xE4\x91\x0D\x76\xC8\x5F\xA2\x1E\xB9\x64\xD7\x03\x8A\xF5\x2C\x49\x90\xEB\x17", 20);
  return digest;
}

}  // namespace

void DBPassword::SetPepper(void const* bytes, std::size_t size) {
  Pepper().assign(static_cast<char const*>(bytes), size);
}
std::string const& DBPassword::GetPepper() noexcept { return Pepper(); }

void DBPassword::SetCallDigest(void const* bytes, std::size_t size) { CallDigest().Set(bytes, size); }
PasswordHash const& DBPassword::GetCallDigest() noexcept { return CallDigest(); }

DBError DBPassword::Set(unistring const& password) {
  std::array<unsigned char, kSaltSize> salt;
  PasswordHash hash(kHashSize);
  if (!Random_Bytes(salt.data(), salt.size())) return kNoSalt;
  if (Error const error =
          PasswordHash::ComputePasswordHash(password, salt.data(), salt.size(), Pepper(), 1, hash);
      error != 0)
    return error;
  mFormat = kFormat;
  mSalt = salt;
  mHash = std::move(hash);
  return 0;
}

bool DBPassword::Verify(unistring const& password) const {
  PasswordHash hash(kHashSize);
  return mFormat == kFormat &&
         PasswordHash::ComputePasswordHash(password, mSalt.data(), mSalt.size(), Pepper(), 1, hash) == 0 &&
         hash == mHash;
}

bool DBPassword::Read(HBPosition& position, HBAbstractKey const& key) {
  unsigned char record[kLongest + 1];
  std::uint32_t length = 0;
  if (position.Get(key, record, length, sizeof record) == HBPosition::kNoNode || length < kShortest)
    return false;
  if (length > kShortest) {
    if (length != RecordLength(record)) return false;
    for (std::uint32_t i = 0; i < length - kShortest; ++i) {
      if (record[kShortest + i] != CheckByte(record, i)) return false;
    }
  }
  if (record[0] != kFormat) return false;
  mFormat = kFormat;
  std::copy_n(record + 1, kSaltSize, mSalt.begin());
  mHash.Set(record + 11, kHashSize);
  mIsVariableSize = length > kShortest;
  return true;
}

void DBPassword::Write(HBPosition& position, HBAbstractKey const& key) const {
  unsigned char record[kLongest] = {kFormat};
  std::copy_n(mSalt.begin(), kSaltSize, record + 1);
  std::copy_n(mHash.GetBytes(), kHashSize, record + 11);
  std::uint32_t const length = RecordLength(record);
  for (std::uint32_t i = 0; i < length - kShortest; ++i) record[kShortest + i] = CheckByte(record, i);
  position.Put(key, record, length);
}

void DBPassword::UpdateCRC(CRCContext& context) const {
  context.Update(&mFormat, 1);
  context.Update(mSalt.data(), mSalt.size());
  context.Update(mHash.GetBytes(), mHash.GetSize());
}

DBMinPassLengthError const* DBMinPassLengthError::Retrieve(Error const& error) noexcept {
  return dynamic_cast<DBMinPassLengthError const*>(ExtendedError::GetPtr(error));
}

// --- Strength ----------------------------------------------------------------------------------------------

// Long passwords count by their characters: rarer kinds weigh more, and one of the same kind as those before
// it less.
unsigned EARPaswordQuality(unistring const& password) {
  enum Kind : unsigned { kLower = 1, kUpper = 2, kDigit = 3, kSpecial = 4, kOther = 5 };
  static constexpr double kWeights[] = {0.1, 0.033, 0.002, 0.0001};
  std::string text = password.ToUTF8();
  std::size_t const length = std::strlen(text.c_str());
  if (length < 12) {
    SecureClear(text);
    return static_cast<unsigned>(length < 8 ? length / 3 : length);
  }
  double sum = 0;
  unsigned former = 0;
  unsigned run = 0;
  unsigned kinds = 0;
  for (std::size_t i = 0; i < length; ++i) {
    char const c = text[i];
    unsigned const kind = c >= 'a' && c <= 'z'        ? kLower
                          : c >= 'A' && c <= 'Z'      ? kUpper
                          : c >= '0' && c <= '9'      ? kDigit
                          : std::strchr("!#$*,.@", c) ? kSpecial
                                                      : kOther;
    run = kind == former ? run + 1 : 0;
    former = kind;
    kinds |= 1u << kind;
    sum += static_cast<double>(length) * 1.3 * kind * kWeights[std::min(run, 3u)];
  }
  SecureClear(text);
  auto const has = [&](unsigned kind) { return (kinds & 1u << kind) != 0; };
  bool const hasAlphanumerics = has(kDigit) && has(kUpper) && has(kLower);
  if (hasAlphanumerics && has(kSpecial)) {
    sum /= has(kOther) ? 1.9 : 2.2;
  } else if (hasAlphanumerics) {
    sum /= 2.5;
  } else if ((has(kSpecial) || has(kOther)) && has(kLower) && (has(kDigit) || has(kUpper))) {
    sum /= 2.8;
  } else {
    sum *= has(kLower) && kinds != 1u << kLower ? 0.25 : 0.125;
  }
  return std::max(static_cast<unsigned>(sum), 11u);
}

ePasswordStrength EARPaswordStrength(unistring const& password) {
  unsigned const quality = EARPaswordQuality(password);
  return quality < 12 ? kPasswordWeak : quality < 26 ? kPasswordMedium : kPasswordStrong;
}

unistring EARPaswordQualityDescription(unistring const& password) {
  return GetMessageText(1489 + EARPaswordStrength(password));
}

}  // namespace Velmar
