#include <openssl/bio.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509.h>
#include <openssl/x509v3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <ctime>
#include <mutex>

#include "support/Certificate.h"
#include "support/FileTurn.h"
#include "support/Freer.h"
#include "support/Machine.h"
#include "support/MemoryBIO.h"
#include "support/Random.h"
#include "support/WholeFile.h"

namespace Velmar {

namespace {

constexpr int kKeyBits = 2048;

std::mutex sRootFileMutex;
UniversalPath sDefaultRootPemFile;

using Memory = std::unique_ptr<BIO, Freer<BIO_free>>;
using Key = std::unique_ptr<EVP_PKEY, Freer<EVP_PKEY_free>>;
using X509Ptr = std::unique_ptr<X509, Freer<X509_free>>;

std::vector<Certificate> ReadCertificates(std::string const& pem) {
  std::vector<Certificate> certificates;
  Memory const memory(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())));
  while (X509Ptr const read{PEM_read_bio_X509(memory.get(), nullptr, nullptr, nullptr)}) {
    certificates.emplace_back().Init(read.get());
  }
  ERR_clear_error();  // the end of the text counts as one
  return certificates;
}

bool HasCertificates(UniversalPath const& path, std::vector<Certificate> const& wanted) {
  std::string pem;
  if (ReadWholeFile(path, pem) != 0) return false;
  std::vector<Certificate> const present = ReadCertificates(pem);
  SecureClear(pem);
  return std::all_of(wanted.begin(), wanted.end(), [&](Certificate const& certificate) {
    return std::find(present.begin(), present.end(), certificate) != present.end();
  });
}

// Appends those that the file does not have yet.
bool AddCertificates(UniversalPath const& path, std::vector<Certificate> const& added) {
  std::string pem;
  Error const error = ReadWholeFile(path, pem);
  if (error != 0 && error != kErrorDoesNotExist) return false;
  std::vector<Certificate> const present = ReadCertificates(pem);
  Memory const memory(BIO_new(BIO_s_mem()));
  for (Certificate const& certificate : added) {
    if (std::find(present.begin(), present.end(), certificate) != present.end()) continue;
    if (PEM_write_bio_X509(memory.get(), certificate.GetX509()) != 1) return false;
  }
  std::string const text = ContentOf(memory.get());
  if (text.empty()) return true;
  if (!pem.empty() && pem.back() != '\n') pem += '\n';
  return ReplaceWholeFile(path, pem + text, 0644) == 0;
}

std::vector<Certificate> ReadMachineRoots() {
  char const* const set = std::getenv(X509_get_default_cert_file_env());
  std::string pem;
  for (char const* const path :
       {set, "/etc/ssl/certs/ca-certificates.crt", "/etc/pki/tls/certs/ca-bundle.crt", "/etc/ssl/cert.pem",
        X509_get_default_cert_file()}) {
    if (path && ReadWholeFile(UniversalPath(unistring::FromUTF8(path)), pem) == 0)
      return ReadCertificates(pem);
  }
  return {};
}

bool AddExtension(X509* certificate, int id, std::string const& value) {
  X509V3_CTX context;
  X509V3_set_ctx(&context, certificate, certificate, nullptr, nullptr, 0);
  std::unique_ptr<X509_EXTENSION, Freer<X509_EXTENSION_free>> const extension(
      X509V3_EXT_conf_nid(nullptr, &context, id, value.c_str()));
  return extension && X509_add_ext(certificate, extension.get(), -1) == 1;
}

// A server certificate that signs itself, and its key behind it.
bool MakeServerCertificate(UniversalPath const& path, std::string const& passphrase) {
  std::string host = Machine::GetComputerName().ToUTF8();
  auto const plain = [](unsigned char c) { return std::isalnum(c) || c == '-' || c == '.'; };
  if (host.empty() || host.size() > 64 || !std::all_of(host.begin(), host.end(), plain)) host = "localhost";
  Key const key(EVP_RSA_gen(kKeyBits));
  X509Ptr const certificate(X509_new());
  unsigned char serial[16];
  if (!key || !certificate || !Random_Bytes(serial, sizeof serial)) return false;
  serial[0] = (serial[0] & 0x7F) | 0x40;  // positive, and of full length
  std::unique_ptr<BIGNUM, Freer<BN_free>> const number(BN_bin2bn(serial, sizeof serial, nullptr));
  X509_NAME* const name = X509_get_subject_name(certificate.get());
  bool const made =
      number && BN_to_ASN1_INTEGER(number.get(), X509_get_serialNumber(certificate.get())) &&
      X509_set_version(certificate.get(), X509_VERSION_3) == 1 &&
      // For good, since the clock may be wrong.
      ASN1_TIME_set(X509_getm_notBefore(certificate.get()), 0) &&
      ASN1_TIME_set_string_X509(X509_getm_notAfter(certificate.get()), "99991231235959Z") == 1 &&
      X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_UTF8,
                                 reinterpret_cast<unsigned char const*>(host.c_str()), -1, -1, 0) == 1 &&
      X509_set_issuer_name(certificate.get(), name) == 1 &&
      X509_set_pubkey(certificate.get(), key.get()) == 1 &&
      AddExtension(certificate.get(), NID_basic_constraints, "critical,CA:TRUE") &&
      AddExtension(certificate.get(), NID_subject_alt_name, "DNS:" + host + ",DNS:localhost") &&
      // Else who also trusts a former one of this name may take that for its issuer, and refuse it.
      AddExtension(certificate.get(), NID_authority_key_identifier, "issuer:always") &&
      X509_sign(certificate.get(), key.get(), EVP_sha256()) > 0;
  if (!made) return false;
  Memory const memory(BIO_new(BIO_s_secmem()));
  EVP_CIPHER const* const cipher = passphrase.empty() ? nullptr : EVP_aes_256_cbc();
  if (PEM_write_bio_X509(memory.get(), certificate.get()) != 1 ||
      PEM_write_bio_PKCS8PrivateKey(memory.get(), key.get(), cipher, passphrase.data(),
                                    static_cast<int>(passphrase.size()), nullptr, nullptr) != 1) {
    return false;
  }
  std::string pem = ContentOf(memory.get());
  bool const written = ReplaceWholeFile(path, pem) == 0;
  SecureClear(pem);
  return written;
}

// Whether MakeServerCertificate has made it for this user. The folder may serve several accounts of the machine, and theirs couldn't read a
// new one.
bool IsOurs(UniversalPath const& server, std::vector<Certificate> const& shown) {
  struct ::stat found;
  if (shown.size() != 1 || !shown[0].IsSelfSigned() || !shown[0].VerifyHostName(u"localhost") ||
      ::stat(server.StdioPath().c_str(), &found) != 0 || found.st_uid != ::geteuid()) {
    return false;
  }
  constexpr int kFormerDays = 365 * 20 + 1;
  ASN1_TIME const* const first = X509_get0_notBefore(shown[0].GetX509());
  int days = 0, seconds = 0;
  return ASN1_TIME_cmp_time_t(first, 0) == 0 ||
         (ASN1_TIME_diff(&days, &seconds, first, X509_get0_notAfter(shown[0].GetX509())) == 1 &&
          days == kFormerDays);
}

// By a clock that had lost its battery. Others only seem to have expired when the clock is ahead today: a new one would be a stranger to the
// guests who trust them.
bool WasMadeLongAgo(UniversalPath const& server) {
  constexpr std::time_t kYear2020 = 1577836800;
  std::string pem;
  if (ReadWholeFile(server, pem) != 0) return false;
  std::vector<Certificate> const shown = ReadCertificates(pem);
  SecureClear(pem);
  return IsOurs(server, shown) && shown[0].IsExpired() &&
         ASN1_TIME_cmp_time_t(X509_get0_notBefore(shown[0].GetX509()), kYear2020) < 0;
}

// Whether there is nothing to be made anew: it has a key that the passphrase opens, or comes from elsewhere, or can't be read.
bool IsUsable(UniversalPath const& server, unistringSecure const& passphrase, Error& error) {
  std::string pem, phrase = passphrase.Get().ToUTF8();
  error = ReadWholeFile(server, pem);
  std::vector<Certificate> const shown = ReadCertificates(pem);
  Memory const memory(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())));
  Key const key(PEM_read_bio_PrivateKey(memory.get(), nullptr, nullptr, phrase.data()));
  ERR_clear_error();
  SecureClear(pem);
  SecureClear(phrase);
  return error != 0 || key || !IsOurs(server, shown);
}

}  // namespace

QNCertificateStore::QNCertificateStore(Directory const& folder, Directory const& installed,
                                       unistringSecure const& passphrase)
    : mFolder(folder), mInstalled(installed), mPassphrase(passphrase) {}

bool QNCertificateStore::Init() {
  if (mFolder.CreateIfNotExists() != 0) return false;
  std::lock_guard const lock(sRootFileMutex);
  sDefaultRootPemFile = mFolder.MakeUniversalPath(unistring(CertifiedRootName));
  return true;
}

UniversalPath QNCertificateStore::GetDefaultRootPemFile() {
  std::lock_guard const lock(sRootFileMutex);
  return sDefaultRootPemFile;
}

// Each program that uses the network asks for this, and for what follows. Who finds it done takes no turn: one that hangs amid its own would
// keep all others waiting.
bool QNCertificateStore::RegenerateDefaultPEMFiles() {
  UniversalPath const server = GetSecurityCertFilePath();
  UniversalPath const certified = mFolder.MakeUniversalPath(unistring(CertifiedRootName));
  auto const readOwn = [&server] {
    std::string pem;
    std::vector<Certificate> own;
    if (ReadWholeFile(server, pem) == 0) own = ReadCertificates(pem);
    SecureClear(pem);
    return own;
  };
  if (std::vector<Certificate> const own = readOwn(); !own.empty() && !WasMadeLongAgo(server) &&
                                                      HasCertificates(GetRootCAFilePath(), own) &&
                                                      certified.Exists()) {
    return true;
  }
  // Processes that start together in a new installation have one key.
  FileTurn const turn(mFolder.MakeUniversalPath(u"new.lock"));
  for (std::u16string_view const name : {RootCACertName, ServerCertName, CertifiedRootName}) {
    UniversalPath const path = mFolder.MakeUniversalPath(unistring(name));
    std::string pem;
    if (path.Exists() || !mInstalled.IsSet() ||
        ReadWholeFile(mInstalled.MakeUniversalPath(unistring(name)), pem) != 0) {
      continue;
    }
    bool const written = ReplaceWholeFile(path, pem, name == ServerCertName ? 0600 : 0644) == 0;
    SecureClear(pem);
    if (!written) return false;
  }
  if (!server.Exists() || WasMadeLongAgo(server)) {
    std::string passphrase = mPassphrase.Get().ToUTF8();
    bool const made = MakeServerCertificate(server, passphrase);
    SecureClear(passphrase);
    if (!made) return false;
  }
  // What runs on this machine trusts its own server.
  std::vector<Certificate> const own = readOwn();
  return !own.empty() && AddCertificates(GetRootCAFilePath(), own) &&
         (certified.Exists() || AddCertificates(certified, ReadMachineRoots()));
}

bool QNCertificateStore::ReplaceLockedKey() {
  UniversalPath const server = GetSecurityCertFilePath();
  Error error;
  if (!IsUsable(server, mPassphrase, error)) {
    FileTurn const turn(mFolder.MakeUniversalPath(u"new.lock"));
    // Without a passphrase: whoever has the former one would lock it again, and lock out others in his turn.
    if (!IsUsable(server, mPassphrase, error)) return MakeServerCertificate(server, {});
  }
  return error == 0 || error == kErrorDoesNotExist;
}

bool QNCertificateStore::AppendWithMachineRootCA(UniversalPath const& file) {
  std::vector<Certificate> const roots = ReadMachineRoots();
  if (roots.empty() || HasCertificates(file, roots)) return !roots.empty();
  FileTurn const turn(mFolder.MakeUniversalPath(u"new.lock"));
  return AddCertificates(file, roots);
}

}  // namespace Velmar
