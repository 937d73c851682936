#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "support/Directory.h"
#include "support/Error.h"
#include "support/Export.h"
#include "support/Path.h"
#include "support/Unistring.h"

struct bio_st;
struct evp_pkey_st;
struct PKCS12_st;
struct ssl_st;
struct stack_st_X509;
struct x509_st;
struct x509_store_ctx_st;
struct x509_store_st;
struct X509_req_st;

namespace Velmar {

class Certificate;
class QNCertVerifyCallBackInfo;

// Certificates, keys and signatures, and the check of peers that all encrypted connections share. Any thread may call all
// of it. Files are PEM, and a new one takes the place of the old in one step. No passphrase is ever asked for.
class VELMAR_EXPORT OpenSSL {
public:
  // Owners of its objects free them with these; that of a stack leaves the certificates in it.
  struct BIO_deleter {
    void operator()(bio_st* object) const noexcept;
  };
  struct EVP_PKEY_deleter {
    void operator()(evp_pkey_st* object) const noexcept;
  };
  struct PKCS12_deleter {
    void operator()(PKCS12_st* object) const noexcept;
  };
  struct STACK_OF_X509_deleter {
    void operator()(stack_st_X509* object) const noexcept;
  };
  struct X509_deleter {
    void operator()(x509_st* object) const noexcept;
  };
  struct X509_REQ_deleter {
    void operator()(X509_req_st* object) const noexcept;
  };
  struct X509_STORE_CTX_deleter {
    void operator()(x509_store_ctx_st* object) const noexcept;
  };
  struct X509_STORE_deleter {
    void operator()(x509_store_st* object) const noexcept;
  };
  using CertificatePtr = std::shared_ptr<x509_st>;

  // --- Connections ---------------------------------------------------------------------------------------------------
  static char const* const kDefaultServerCiphers;
  static char const* const kDefaultClientCiphers;
  static char const* const kDefaultExtServersCiphers;     // for servers of others
  static constexpr long kOmniORBSSLOptions = 0x36400000;  // TLS 1.2 alone; a server chooses the cipher

  // Decides about every peer: gets its certificate, what is wrong with it (0 for nothing) and the connection's receiver. When it throws,
  // the peer is refused. An empty one leaves it at refusing what is wrong. Where there is none when the engine starts, that of DBSession
  // decides. Web servers with another host's certificate are refused in any case.
  using CertVerificationCallback = std::function<bool(Certificate const&, int, QNCertVerifyCallBackInfo*)>;
  static void RegCertVerificationCallback(CertVerificationCallback callback);
  static CertVerificationCallback GetCertVerificationCallback();
  // Checks chains in place of OpenSSL: gives 0 or an error's code. Null for none.
  static void RegisterOpenSSLCertVerificationFunction(int (*verify)(x509_store_ctx_st*, void*));
  // Such a function: asks what this machine trusts, whatever roots the connection has.
  static int QNPlatformSSLVerification(x509_store_ctx_st* context, void*);

  // For SSL_CTX_set_cert_verify_callback and SSL_CTX_set_info_callback. Both look into the thread's SSLThreadStorage.
  static int CertVerifyCallback(x509_store_ctx_st* context, void* argument);
  static int VerifyCert(x509_store_ctx_st* context, void* argument, Error& chainError);
  static void SSL_info_callback(ssl_st const* connection, int where, int);

  // --- Files -----------------------------------------------------------------------------------------------------------
  static CertificatePtr LoadCertFromPEMFile(UniversalPath const& file);  // the first; null without one
  static std::vector<CertificatePtr> LoadAllCertsFromPEMFile(UniversalPath const& file);
  static bool SaveCertToPEMFile(x509_st* certificate, UniversalPath const& file, bool append);
  static bool SaveAllCertsToPEMFile(UniversalPath const& file,
                                    std::vector<CertificatePtr> const& certificates);  // appends
  static bool ReCreateX509PemFile(UniversalPath const& source,
                                  UniversalPath const& target);  // its first certificate
  // The target has the key alone; without a new passphrase anybody who gets the file can use it.
  static bool ReEncryptPrivateKeyPemFile(UniversalPath const& source, UniversalPath const& target,
                                         unistring const& oldPassphrase, unistring const& newPassphrase);
  static bool convertPem2PKCS(UniversalPath const& pemFile, UniversalPath const& pkcs12File,
                              unistringSecure const& pemPassphrase, unistringSecure const& pkcs12Passphrase,
                              unistring const& friendlyName);

  // Makes a key and asks for its certificate. The subject is "CN=db.example.com/O=Example".
  static bool GenerateNewCertificateRequest(UniversalPath const& keyFile, UniversalPath const& requestFile,
                                            unistring const& subject, unistringSecure const& passphrase);
  static bool VerifySubject(unistring const& subject);

  static bool GetFingerprint(CertificatePtr const& certificate, std::string& digest);  // SHA-1, 20 bytes
  static bool GetFingerprint(UniversalPath const& file, std::string& digest);
  static bool IsEmptySubjectName(CertificatePtr const& certificate);
  static bool IsForSSLServer(CertificatePtr const& certificate);
  static bool IsRootCertificate(CertificatePtr const& certificate);

  // Whether a server may use these files; each gives 0 or an error's code. A file that isn't there counts as none.
  static int VerifyPemFile(UniversalPath const& certificateFile, UniversalPath const& caFile,
                           UniversalPath const& intermediateFile);
  static int VerifyPrivateKeyWithCertificate(UniversalPath const& keyFile,
                                             UniversalPath const& certificateFile,
                                             unistring const& passphrase);
  static bool sortIntermediateCAchain(CertificatePtr const& leaf, std::vector<CertificatePtr> const& pool,
                                      std::vector<CertificatePtr>& sorted);  // from the leaf's issuer upwards
  static int ConvertCertError(int x509Error);

  // --- Signatures and ciphers ------------------------------------------------------------------------------------------
  // RSA with PKCS #1 v1.5 padding, signatures over SHA-256. Keys are PEM: public ones "BEGIN RSA PUBLIC KEY", private ones
  // of any form; files are named as texts. Signatures are made as bytes and checked as base64. Success is 0.
  static int Sign(std::string const& data, std::string const& keyFile, std::string& signature);
  static int SignWithKeyString(std::string const& data, std::string const& privateKey,
                               std::string& signature);
  static int Verify(std::string const& data, std::string const& keyFile,
                    std::string const& signature);  // a private key's
  static int VerifyWithKeyString(std::string const& data, std::string const& publicKey,
                                 std::string const& signature);

  // False leaves the output alone. The plain text has room in the key less 11 bytes.
  static bool EncryptedWithPublicKey(std::string const& publicKey, std::string const& plain,
                                     std::string& cipher);
  static bool EncryptedWithPrivateKey(std::string const& privateKey, std::string const& plain,
                                      std::string& cipher);
  static bool DecryptedWithPublicKey(std::string const& publicKey, std::string const& cipher,
                                     std::string& plain, std::string const& passphrase);
  static bool DecryptedWithPrivateKey(std::string const& privateKey, std::string const& cipher,
                                      std::string& plain, std::string const& passphrase);
  static bool DecryptedWithCertificate(CertificatePtr const& certificate, std::string const& cipher,
                                       std::string& plain);
  // With a passphrase the private key is encrypted.
  static bool GenerateKeypairs(std::string& publicKey, std::string& privateKey, std::string const& passphrase,
                               int bits);

  // AES-256-CBC with a key of 32 bytes and at least 16 for the vector; the encrypted text is base64.
  static bool EncryptData(unistring& text, unsigned char const* key, std::string const& vector);
  static bool DecryptData(unistring& text, unsigned char const* key, std::string const& vector);

  // --- This installation -----------------------------------------------------------------------------------------------
  static Directory GetDefaultPemDirectory(int applicationType, unistring const& version);
  static Directory GetDefaultOpenSSLInstalledFileImage();
  static std::string
  GetDefaultCertificatePassword();  // of this installation alone, made when first asked for
  // Notes the files that were made in a folder, whose name ends with a separator, for who removes the application.
  static void UninstallLog(int applicationType, unistring const& version, unistring const& certificateFolder);
};

}  // namespace Velmar
