#pragma once

#include <atomic>

#include "HBEncryptionHandler.h"
#include "HBEncryptionInfo.h"

namespace Velmar {

// A plain database that nobody has open.
inline Error EncryptFile(UniversalPath const& path, unistring const& passPhrase = u"Quiet Harbour 7",
                         unistring const* sharedID = nullptr) {
  return HBEncryptionHandler::EncryptDecryptFile(path, nullptr, nullptr, HBEncryptionInfo(), nullptr,
                                                 HBEncryptionInfo::kPlain, HBEncryptionInfo::kAES256,
                                                 &passPhrase, nullptr, sharedID, false, 4096, 4096);
}

// As long as it lives, whoever asks the application gets this pass phrase.
class PassPhraseAnswer {
public:
  explicit PassPhraseAnswer(unistring known = u"Quiet Harbour 7") : text(std::move(known)) {
    HBEncryptionHandler::SetFileEncryptionKeyCallback(
        [](HBFile const*, int, unistring& answer, bool&, bool&, void* context) {
          auto* const known = static_cast<PassPhraseAnswer*>(context);
          ++known->questions;
          answer = known->text;
          return Error(0);
        },
        this);
  }
  ~PassPhraseAnswer() { HBEncryptionHandler::SetFileEncryptionKeyCallback(nullptr, nullptr); }
  PassPhraseAnswer(PassPhraseAnswer const&) = delete;
  PassPhraseAnswer& operator=(PassPhraseAnswer const&) = delete;

  unistring text;
  std::atomic<int> questions{0};
};

}  // namespace Velmar
