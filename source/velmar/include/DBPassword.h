#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "DBError.h"
#include "support/PasswordHash.h"

namespace Velmar {

class CRCContext;
class HBAbstractKey;
class HBPosition;

// A password as an account keeps it: enough to recognise it, not to read it.
class VELMAR_EXPORT DBPassword {
public:
  static constexpr std::size_t kSaltSize = 10;
  static constexpr std::size_t kHashSize = 20;

  DBError Set(unistring const& password);  // with a new salt
  bool Verify(unistring const& password) const;
  // False, and nothing changes, when there is none or its check bytes are wrong.
  bool Read(HBPosition& position, HBAbstractKey const& key);
  void Write(HBPosition& position, HBAbstractKey const& key) const;
  void UpdateCRC(CRCContext& context) const;
  bool IsVariableSizeFormat() const noexcept { return mIsVariableSize; }  // the older form had no check bytes

  // Mixed into every hash, so that a stolen file alone does not allow to try passwords. Files can only be
  // opened with the pepper that they were made with: an application sets its own before it starts the engine,
  // or keeps the built-in one.
  static void SetPepper(void const* bytes, std::size_t size);
  static std::string const& GetPepper() noexcept;  // helps to hide what travels at a login, too
  // Hides the secrets of calls that know no file yet. Hosts and their guests need the same one.
  static void SetCallDigest(void const* bytes, std::size_t size);
  static PasswordHash const& GetCallDigest() noexcept;

private:
  std::uint8_t mFormat = 0;  // 1 when there is a password
  std::array<unsigned char, kSaltSize> mSalt{};
  PasswordHash mHash{kHashSize};
  bool mIsVariableSize = false;
};

// Attached to the error of a password that is too short.
class VELMAR_EXPORT DBMinPassLengthError : public ExtendedError {
public:
  explicit DBMinPassLengthError(int minLength) noexcept : ExtendedError(208), mMinLength(minLength) {}
  ExtendedError* MakePtr() const override { return new DBMinPassLengthError(*this); }
  static DBMinPassLengthError const* Retrieve(Error const& error) noexcept;  // null when it carries none
  int GetMinLength() const noexcept { return mMinLength; }

private:
  int mMinLength;
};

// How hard it is to guess a password that protects an encrypted file.
enum ePasswordStrength : std::uint32_t { kPasswordWeak = 0, kPasswordMedium = 1, kPasswordStrong = 2 };
VELMAR_EXPORT unsigned EARPaswordQuality(unistring const& password);
VELMAR_EXPORT ePasswordStrength EARPaswordStrength(unistring const& password);
VELMAR_EXPORT unistring EARPaswordQualityDescription(unistring const& password);  // for people

}  // namespace Velmar
