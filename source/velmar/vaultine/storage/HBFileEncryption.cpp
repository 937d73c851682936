#include <algorithm>
#include <cstring>

#include "HBEncryptionHandler.h"
#include "HBFile.h"
#include "support/ApplicationInfo.h"
#include "support/Cipher.h"
#include "support/Encoding.h"
#include "vaultine/storage/HBPad.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {

// Encrypted files: their blocks, and where the pass phrase comes from.

// --- Blocks ------------------------------------------------------------------------------------------------

void HBFile::PageToBlock(HPage const& page, std::uint32_t number, unsigned char* block) {
  page.ToDiskFmt(block);
  if (mPad) mPad->Toggle(block, number);
  if (mEncryptionType == 0) return;
  Error const error = HBEncryptionHandler::EncryptPage(static_cast<char>(mEncryptionType), block,
                                                       HPage::kBlockSize, number, *mEncryptionInfo);
  if (error == 0) return;
  std::memset(block, 0, HPage::kBlockSize);
  ForceClose(error);
}

Error HBFile::DecryptBlock(unsigned char* block, std::uint32_t number) const {
  if (mPad) mPad->Toggle(block, number);
  if (mEncryptionType == 0) return 0;
  return HBEncryptionHandler::DecryptPage(static_cast<char>(mEncryptionType), block, HPage::kBlockSize,
                                          number, *mEncryptionInfo);
}

std::uint64_t HBFile::GetChangeOfBlock(unsigned char const* block, std::uint32_t number) const {
  if (mEncryptionType == 0 && !mPad) return HPage::GetModificationCount(block);
  unsigned char plain[HPage::kBlockSize];
  std::memcpy(plain, block, sizeof plain);
  return DecryptBlock(plain, number) == 0 ? HPage::GetModificationCount(plain) : 0;
}

void HBFile::SetCryptPad(std::unique_ptr<HBPad> pad) noexcept { mPad = std::move(pad); }

// --- The pass phrase ---------------------------------------------------------------------------------------

namespace {

Error FindInKeychain(UniversalPath const& path, unistringSecure& passPhrase) {
  unistringSecure stored;
  Error error =
      PasswordKeychain::LookupEARPassword(PasswordKeychain::kCacheFileKeys, path.GetBasename(), stored);
  if (error != 0)
    return error == kErrorReadWrite ? error : Error(kErrorCancelled);  // it may be there at the next attempt
  std::string text = stored.Get().ToUTF8();
  std::string bytes;
  error = ConversionUtils::ConvertFromBase64(text, bytes);
  unistring units(bytes.size() / 2, u'\0');
  std::memcpy(units.data(), bytes.data(), units.size() * 2);
  if (error == 0) passPhrase = units;
  units.SecureClear();
  SecureClear(text);
  SecureClear(bytes);
  return error == 0 ? Error(0) : Error(kErrorCancelled);
}

HBEncryptionKeyStorage::DatabaseEARKeyCall GetHostsCall() {
  return ApplicationInfo::GetApplicationType() == ApplicationInfo::kServer
             ? HBEncryptionKeyStorage::GetDatabaseEARKeyCall()
             : nullptr;
}

Error HandOver(HBFile const& file, unistringSecure const& passPhrase,
               HBEncryptionKeyStorage::DatabaseCallType type) {
  auto const call = GetHostsCall();
  if (!call) return 0;
  unistring text = passPhrase.Get();
  Error const error = call(file, text, type);
  text.SecureClear();
  return error;
}

}  // namespace

// Asks the application until it gives the right one, or gives up.
Error HBFile::AskForPassPhrase(unistringSecure& passPhrase, bool& remember) {
  for (int attempt = 0;; ++attempt) {
    unistring answer;
    bool askAgain = false;
    remember = false;
    Error const error =
        HBEncryptionHandler::GetEncryptionKeyForFile(this, attempt, answer, askAgain, remember);
    bool const fits = error == 0 && mEncryptionInfo->CheckEncryptionWithUserKey(answer);
    if (fits) passPhrase = answer;
    answer.SecureClear();
    if (fits) return 0;
    if (error == kErrorCancelled) return kErrorCancelled;
    if (!askAgain) return kErrorKeyMissing;
  }
}

// The first that fits: of the open files, of the keychain, of the host, of who is asked.
Error HBFile::FindPassPhrase(unistringSecure& passPhrase, bool& remember) {
  if (isCacheFile()) return FindInKeychain(GetPath(), passPhrase);
  if (!GetPath().IsInCistern()) {
    std::vector<unistringSecure> known;
    HBEncryptionHandler::GetUserKeyCache().GetCachedUserKeyList(mEncryptionInfo->GetSharedID(), UUniqueID(),
                                                                known);
    for (unistringSecure const& one : known) {
      if (!mEncryptionInfo->CheckEncryptionWithUserKey(one)) continue;
      passPhrase = one;
      return 0;
    }
  }
  if (auto const call = GetHostsCall()) {
    unistring text;
    bool const fits = call(*this, text, HBEncryptionKeyStorage::kRead) == 0 && !text.empty() &&
                      mEncryptionInfo->CheckEncryptionWithUserKey(text);
    if (fits) passPhrase = text;
    text.SecureClear();
    if (fits) return 0;
  }
  Error const error = AskForPassPhrase(passPhrase, remember);
  return error != 0 ? error : HandOver(*this, passPhrase, HBEncryptionKeyStorage::kAccepted);
}

Error HBFile::RequestEncryptionKeyIfNeeded() {
  if (mEncryptionType == 0) return 0;
  unistringSecure passPhrase;
  bool remember = false;
  if (Error const error = FindPassPhrase(passPhrase, remember); error != 0) return error;
  mEncryptionInfo->GenerateEncryptionKeyBlocks(passPhrase);
  if (!mEncryptionInfo->HasKeys()) return kErrorKeyMissing;
  // A former try may have kept it for this one.
  if (!mHoldsPassPhrase) {
    HBEncryptionHandler::GetUserKeyCache().AddRefForCachedUserKey(
        mEncryptionInfo->GetSharedID(), mEncryptionInfo->GetEncryptionSalt(), passPhrase);
  }
  mHoldsPassPhrase = true;
  return remember ? HandOver(*this, passPhrase, HBEncryptionKeyStorage::kRemember) : Error(0);
}

void HBFile::ForgetPassPhrase() {
  if (!mHoldsPassPhrase.exchange(false)) return;
  HBEncryptionHandler::GetUserKeyCache().RemoveRefForCachedUserKey(mEncryptionInfo->GetSharedID(),
                                                                   mEncryptionInfo->GetEncryptionSalt());
}

}  // namespace Velmar
