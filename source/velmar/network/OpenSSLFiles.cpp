#include <openssl/pem.h>
#include <openssl/pkcs12.h>
#include <openssl/x509.h>
#include <openssl/x509v3.h>

#include <limits>
#include <span>

#include "network/PemText.h"
#include "support/Certificate.h"
#include "support/Debug.h"
#include "support/Unicode.h"
#include "support/WholeFile.h"

namespace Velmar {

namespace {

constexpr int kRounds = 2048, kKeyBits = 2048;

// A file with a key is for its owner alone.
bool Write(UniversalPath const& file, std::string& pem) {
  bool const isSecret = pem.find("PRIVATE KEY") != pem.npos;
  bool const written = ReplaceWholeFile(file, pem, isSecret ? 0600 : 0644) == 0;
  if (isSecret) SecureClear(pem);
  return written;
}

std::vector<OpenSSL::CertificatePtr> ReadCertificates(
    UniversalPath const& file, std::size_t most = std::numeric_limits<std::size_t>::max()) {
  std::vector<OpenSSL::CertificatePtr> certificates;
  std::string pem;
  if (ReadWholeFile(file, pem) != 0) return certificates;
  QuietErrors const quiet;  // the end of the text is one
  BioPtr const memory = ReadFrom(pem);
  while (certificates.size() < most) {
    X509* const read = PEM_read_bio_X509_AUX(memory.get(), nullptr, nullptr, nullptr);
    if (!read) break;
    certificates.emplace_back(read, OpenSSL::X509_deleter());
  }
  SecureClear(pem);
  return certificates;
}

KeyPtr ReadKey(UniversalPath const& file, unistring const& passphrase) {
  std::string pem, secret;
  if (!file.Exists() || !passphrase.ConvertToStdString(secret, Unicode::kUTF8)) return nullptr;
  if (ReadWholeFile(file, pem) != 0) DebugPrint(57) << "OpenSSL::LoadKeyFromPEMFile() read PEM file failed";
  KeyPtr key = ReadPrivateKey(pem, secret);
  SecureClear(pem);
  SecureClear(secret);
  return key;
}

bool WriteKey(UniversalPath const& file, KeyPtr const& key, unistring const& passphrase) {
  std::string secret;
  if (!passphrase.ConvertToStdString(secret, Unicode::kUTF8)) return false;
  BioPtr const memory(BIO_new(BIO_s_secmem()));
  bool const made =
      PEM_write_bio_PKCS8PrivateKey(memory.get(), key.get(), secret.empty() ? nullptr : EVP_des_ede3_cbc(),
                                    secret.data(), static_cast<int>(secret.size()), nullptr, nullptr) == 1;
  SecureClear(secret);
  std::string pem = ContentOf(memory.get());
  return made && Write(file, pem);
}

bool WriteCertificates(std::span<X509* const> certificates, UniversalPath const& file, bool append) {
  std::string pem;
  if (append && file.Exists() && ReadWholeFile(file, pem) != 0) return false;
  if (!pem.empty() && pem.back() != '\n') pem += '\n';
  BioPtr const memory(BIO_new(BIO_s_mem()));
  for (X509* const one : certificates) {
    if (!one || PEM_write_bio_X509(memory.get(), one) != 1) return false;
  }
  pem += ContentOf(memory.get());
  return Write(file, pem);
}

// "CN=a/O=b" as names and values, each known to OpenSSL and none without its value.
bool ReadSubject(unistring const& subject, std::vector<std::pair<std::string, std::string>>& parts) {
  for (unistring const& component : subject.Tokenize(u"/")) {
    std::vector<unistring> const pair = component.Tokenize(u"=");
    if (pair.size() != 2 || OBJ_txt2nid(pair[0].ToUTF8().c_str()) == NID_undef) return false;
    parts.emplace_back(pair[0].ToUTF8(), pair[1].ToUTF8());
  }
  return true;
}

}  // namespace

OpenSSL::CertificatePtr OpenSSL::LoadCertFromPEMFile(UniversalPath const& file) {
  std::vector<CertificatePtr> const read = ReadCertificates(file, 1);
  return read.empty() ? nullptr : read[0];
}

std::vector<OpenSSL::CertificatePtr> OpenSSL::LoadAllCertsFromPEMFile(UniversalPath const& file) {
  return ReadCertificates(file);
}

bool OpenSSL::SaveCertToPEMFile(x509_st* certificate, UniversalPath const& file, bool append) {
  return WriteCertificates({&certificate, 1}, file, append);
}

bool OpenSSL::SaveAllCertsToPEMFile(UniversalPath const& file,
                                    std::vector<CertificatePtr> const& certificates) {
  std::vector<X509*> added;
  for (CertificatePtr const& certificate : certificates) added.push_back(certificate.get());
  return added.empty() || WriteCertificates(added, file, true);
}

bool OpenSSL::ReCreateX509PemFile(UniversalPath const& source, UniversalPath const& target) {
  return SaveCertToPEMFile(LoadCertFromPEMFile(source).get(), target, false);
}

bool OpenSSL::ReEncryptPrivateKeyPemFile(UniversalPath const& source, UniversalPath const& target,
                                         unistring const& oldPassphrase, unistring const& newPassphrase) {
  KeyPtr const key = ReadKey(source, oldPassphrase);
  return key && WriteKey(target, key, newPassphrase);
}

bool OpenSSL::convertPem2PKCS(UniversalPath const& pemFile, UniversalPath const& pkcs12File,
                              unistringSecure const& pemPassphrase, unistringSecure const& pkcs12Passphrase,
                              unistring const& friendlyName) {
  CertificatePtr const certificate = LoadCertFromPEMFile(pemFile);
  KeyPtr const key = ReadKey(pemFile, pemPassphrase);
  std::string name, secret;
  if (!certificate || !key || !friendlyName.ConvertToStdString(name, Unicode::kUTF8) ||
      !pkcs12Passphrase.Get().ConvertToStdString(secret, Unicode::kUTF8))
    return false;
  QuietErrors const quiet;
  constexpr int kCipher = NID_pbe_WithSHA1And3_Key_TripleDES_CBC;
  std::unique_ptr<PKCS12, PKCS12_deleter> const made(PKCS12_create(
      secret.c_str(), name.c_str(), key.get(), certificate.get(), nullptr, kCipher, kCipher, kRounds, -1, 0));
  SecureClear(secret);
  BioPtr const memory(BIO_new(BIO_s_mem()));
  return made && i2d_PKCS12_bio(memory.get(), made.get()) == 1 &&
         ReplaceWholeFile(pkcs12File, ContentOf(memory.get())) == 0;
}

bool OpenSSL::VerifySubject(unistring const& subject) {
  std::vector<std::pair<std::string, std::string>> parts;
  return ReadSubject(subject, parts);
}

bool OpenSSL::GenerateNewCertificateRequest(UniversalPath const& keyFile, UniversalPath const& requestFile,
                                            unistring const& subject, unistringSecure const& passphrase) {
  std::vector<std::pair<std::string, std::string>> parts;
  if (passphrase.empty() || !ReadSubject(subject, parts)) return false;
  if (keyFile.SameFile(requestFile)) return false;  // the request would take the place of its key
  QuietErrors const quiet;
  KeyPtr const key(EVP_RSA_gen(kKeyBits));
  std::unique_ptr<X509_REQ, X509_REQ_deleter> const request(X509_REQ_new());
  if (!key || !request || X509_REQ_set_pubkey(request.get(), key.get()) != 1) return false;
  for (auto const& [name, value] : parts) {
    if (X509_NAME_add_entry_by_txt(X509_REQ_get_subject_name(request.get()), name.c_str(), MBSTRING_UTF8,
                                   reinterpret_cast<unsigned char const*>(value.data()),
                                   static_cast<int>(value.size()), -1, 0) != 1)
      return false;
  }
  BioPtr const memory(BIO_new(BIO_s_mem()));
  if (X509_REQ_sign(request.get(), key.get(), EVP_sha256()) <= 0 ||
      PEM_write_bio_X509_REQ(memory.get(), request.get()) != 1)
    return false;
  // The key first: a request without its key is worth nothing.
  std::string pem = ContentOf(memory.get());
  return WriteKey(keyFile, key, passphrase) && Write(requestFile, pem);
}

bool OpenSSL::GetFingerprint(CertificatePtr const& certificate, std::string& digest) {
  unsigned char bytes[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  if (!certificate || X509_digest(certificate.get(), EVP_sha1(), bytes, &size) != 1) return false;
  digest.assign(reinterpret_cast<char*>(bytes), size);
  return true;
}

bool OpenSSL::GetFingerprint(UniversalPath const& file, std::string& digest) {
  return GetFingerprint(LoadCertFromPEMFile(file), digest);
}

bool OpenSSL::IsEmptySubjectName(CertificatePtr const& certificate) {
  return !certificate ||
         X509_NAME_get_index_by_NID(X509_get_subject_name(certificate.get()), NID_commonName, -1) < 0;
}

bool OpenSSL::IsForSSLServer(CertificatePtr const& certificate) {
  return certificate && X509_check_purpose(certificate.get(), X509_PURPOSE_SSL_SERVER, 0) > 0;
}

bool OpenSSL::IsRootCertificate(CertificatePtr const& certificate) {
  return certificate && X509_NAME_cmp(X509_get_subject_name(certificate.get()),
                                      X509_get_issuer_name(certificate.get())) == 0;
}

int OpenSSL::ConvertCertError(int x509Error) {
  switch (x509Error) {
    case X509_V_OK:
      return 0;
    case X509_V_ERR_CERT_HAS_EXPIRED:
      return kErrorCertificateExpired;
    case X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT:
      return kErrorSelfSigned;
    default:
      return kErrorUntrusted;
  }
}

bool OpenSSL::sortIntermediateCAchain(CertificatePtr const& leaf, std::vector<CertificatePtr> const& pool,
                                      std::vector<CertificatePtr>& sorted) {
  Certificate current;
  unistring issuer, name;
  if (!current.Init(leaf.get())) return false;
  // Names may lead in a circle.
  for (std::size_t steps = 0; steps <= pool.size(); ++steps) {
    if (!current.GetSubjectValue(Certificate::kIssuerCommonName, issuer) ||
        !current.GetSubjectValue(Certificate::kCommonName, name))
      return false;
    if (issuer.empty() || issuer == name) return !sorted.empty();
    CertificatePtr found;
    for (CertificatePtr const& one : pool) {
      Certificate candidate;
      if (!candidate.Init(one.get()) || !candidate.GetSubjectValue(Certificate::kCommonName, name))
        return false;
      if (name != issuer) continue;
      found = one;
      current = candidate;
      break;
    }
    if (!found) return !sorted.empty();
    sorted.push_back(found);
  }
  return false;
}

int OpenSSL::VerifyPemFile(UniversalPath const& certificateFile, UniversalPath const& caFile,
                           UniversalPath const& intermediateFile) {
  QuietErrors const quiet;
  CertificatePtr const certificate = LoadCertFromPEMFile(certificateFile);
  bool const hasRoots = caFile.Exists(), hasIntermediates = intermediateFile.Exists();
  std::unique_ptr<X509_STORE, X509_STORE_deleter> const store(X509_STORE_new());
  std::unique_ptr<X509_STORE_CTX, X509_STORE_CTX_deleter> const context(X509_STORE_CTX_new());
  if (!certificate || !(hasRoots || hasIntermediates) || !store || !context) return kErrorUntrusted;
  if (hasRoots && X509_STORE_load_file(store.get(), caFile.StdioPath().c_str()) != 1) return kErrorUntrusted;

  Certificate names;
  unistring host;
  if (IsEmptySubjectName(certificate) && names.Init(certificate.get()) &&
      !names.GetSAN(Certificate::kHostName, host))
    return kErrorUntrusted;

  std::vector<CertificatePtr> chain;
  std::unique_ptr<STACK_OF(X509), STACK_OF_X509_deleter> const sent(sk_X509_new_null()),
      trusted(sk_X509_new_null());
  if (hasIntermediates) {
    if (!sortIntermediateCAchain(certificate, LoadAllCertsFromPEMFile(intermediateFile), chain))
      return kErrorUntrusted;
    for (CertificatePtr const& one : chain) sk_X509_push(sent.get(), one.get());
    sk_X509_push(trusted.get(), chain.back().get());
  }
  if (X509_STORE_CTX_init(context.get(), store.get(), certificate.get(), sent.get()) != 1)
    return kErrorUntrusted;
  if (hasIntermediates) {
    // The chain need not end with a root.
    X509_STORE_CTX_set_flags(context.get(), X509_V_FLAG_PARTIAL_CHAIN);
    X509_STORE_CTX_set0_trusted_stack(context.get(), trusted.get());
  }
  if (X509_verify_cert(context.get()) == 1) return 0;
  int const code = ConvertCertError(X509_STORE_CTX_get_error(context.get()));
  return code != 0 ? code : kErrorUntrusted;
}

int OpenSSL::VerifyPrivateKeyWithCertificate(UniversalPath const& keyFile,
                                             UniversalPath const& certificateFile,
                                             unistring const& passphrase) {
  CertificatePtr const certificate = LoadCertFromPEMFile(certificateFile);
  if (!certificate) return kErrorNoCertificate;
  KeyPtr const key = ReadKey(keyFile, passphrase);
  if (!key) return kErrorWrongKey;
  EVP_PKEY* const shown = X509_get0_pubkey(certificate.get());
  if (!shown) return kErrorMissing;
  return EVP_PKEY_eq(key.get(), shown) == 1 ? 0 : kErrorOtherKey;
}

}  // namespace Velmar
