#include "vaultine/plugins/PlugInSignature.h"
#include "support/Freer.h"

#include <openssl/cms.h>
#include <openssl/err.h>
#include <openssl/x509_vfy.h>
#include <openssl/x509v3.h>
#include <sys/stat.h>

#include <cstdio>
#include <memory>

namespace Velmar {

namespace {

using OpenedFile = std::unique_ptr<BIO, Freer<BIO_free>>;
using Message = std::unique_ptr<CMS_ContentInfo, Freer<CMS_ContentInfo_free>>;
struct FreeStack {
  void operator()(STACK_OF(X509) * certificates) const noexcept { sk_X509_free(certificates); }
};
struct FreeAll {
  void operator()(STACK_OF(X509) * certificates) const noexcept { sk_X509_pop_free(certificates, X509_free); }
};

Message ReadMessage(std::string const& path) {
  OpenedFile const file(BIO_new_file(path.c_str(), "rb"));
  return Message(file ? d2i_CMS_bio(file.get(), nullptr) : nullptr);
}

std::string GetNameOf(X509* certificate) {
  char name[256] = {};
  X509_NAME_get_text_by_NID(X509_get_subject_name(certificate), NID_commonName, name, sizeof name);
  return name;
}

// 0, or why the certificate isn't trusted. One for a web server or for mail is no word on code.
int VerifySigner(X509* signer, STACK_OF(X509) * others) {
  std::unique_ptr<X509_STORE, Freer<X509_STORE_free>> const roots(X509_STORE_new());
  std::unique_ptr<X509_STORE_CTX, Freer<X509_STORE_CTX_free>> const context(X509_STORE_CTX_new());
  if (!roots || !context || X509_STORE_set_default_paths(roots.get()) != 1 ||
      X509_STORE_CTX_init(context.get(), roots.get(), signer, others) != 1)
    return X509_V_ERR_UNSPECIFIED;
  if (X509_verify_cert(context.get()) != 1) return X509_STORE_CTX_get_error(context.get());
  return X509_get_extended_key_usage(signer) & XKU_CODE_SIGN ? X509_V_OK : X509_V_ERR_INVALID_PURPOSE;
}

// Somebody may put another file in its place, or write into it, while it is checked. It is loaded by its name, by which it finds what lies
// beside it.
class Unchanged {
public:
  explicit Unchanged(BIO* opened) {
    std::FILE* file = nullptr;
    mIsKnown = opened && BIO_get_fp(opened, &file) == 1 && ::fstat(::fileno(file), &mBefore) == 0;
  }
  bool IsAt(std::string const& path) const {
    struct stat now {};
    return mIsKnown && ::stat(path.c_str(), &now) == 0 && now.st_dev == mBefore.st_dev &&
           now.st_ino == mBefore.st_ino && now.st_ctim.tv_sec == mBefore.st_ctim.tv_sec &&
           now.st_ctim.tv_nsec == mBefore.st_ctim.tv_nsec;
  }

private:
  struct stat mBefore {};
  bool mIsKnown = false;
};

}  // namespace

PlugInSignature PlugInSignature::Check(std::string const& library) {
  std::string const path = GetPath(library);
  PlugInSignature result;
  if (!OpenedFile(BIO_new_file(path.c_str(), "rb"))) {
    ERR_clear_error();
    return result;
  }
  result.verdict = kInvalid;
  Message const message = ReadMessage(path);
  OpenedFile const content(BIO_new_file(library.c_str(), "rb"));
  Unchanged const checked(content.get());
  bool const isSound = message && content && CMS_is_detached(message.get()) == 1 &&
                       CMS_verify(message.get(), nullptr, nullptr, content.get(), nullptr,
                                  CMS_BINARY | CMS_NO_SIGNER_CERT_VERIFY) == 1;
  result.reason = ERR_peek_last_error();
  if (isSound) {
    std::unique_ptr<STACK_OF(X509), FreeStack> const signers(CMS_get0_signers(message.get()));
    std::unique_ptr<STACK_OF(X509), FreeAll> const others(CMS_get1_certs(message.get()));
    if (X509* const signer = signers ? sk_X509_value(signers.get(), 0) : nullptr) {
      result.signer = GetNameOf(signer);
      result.reason = static_cast<unsigned long>(VerifySigner(signer, others.get()));
      if (result.reason == X509_V_OK && !result.signer.empty() && checked.IsAt(library))
        result.verdict = kGood;
    }
  }
  ERR_clear_error();
  return result;
}

}  // namespace Velmar
