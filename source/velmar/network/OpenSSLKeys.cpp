#include <openssl/core_names.h>
#include <openssl/decoder.h>
#include <openssl/encoder.h>
#include <openssl/pem.h>
#include <openssl/pkcs12.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include "network/PemText.h"
#include "support/Cipher.h"
#include "support/Debug.h"
#include "support/Encoding.h"
#include "support/Freer.h"
#include "support/Unicode.h"
#include "support/WholeFile.h"

namespace Velmar {

void OpenSSL::BIO_deleter::operator()(bio_st* object) const noexcept { BIO_free(object); }
void OpenSSL::EVP_PKEY_deleter::operator()(evp_pkey_st* object) const noexcept { EVP_PKEY_free(object); }
void OpenSSL::PKCS12_deleter::operator()(PKCS12_st* object) const noexcept { PKCS12_free(object); }
void OpenSSL::STACK_OF_X509_deleter::operator()(stack_st_X509* object) const noexcept {
  sk_X509_free(object);
}
void OpenSSL::X509_deleter::operator()(x509_st* object) const noexcept { X509_free(object); }
void OpenSSL::X509_REQ_deleter::operator()(X509_req_st* object) const noexcept { X509_REQ_free(object); }
void OpenSSL::X509_STORE_CTX_deleter::operator()(x509_store_ctx_st* object) const noexcept {
  X509_STORE_CTX_free(object);
}
void OpenSSL::X509_STORE_deleter::operator()(x509_store_st* object) const noexcept {
  X509_STORE_free(object);
}

BioPtr ReadFrom(std::string_view text) {
  return BioPtr(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
}

KeyPtr ReadPrivateKey(std::string_view pem, std::string const& passphrase) {
  QuietErrors const quiet;
  // OpenSSL asks at the terminal where it gets no text at all.
  return KeyPtr(
      PEM_read_bio_PrivateKey(ReadFrom(pem).get(), nullptr, nullptr, const_cast<char*>(passphrase.c_str())));
}

namespace {

using DigestContext = std::unique_ptr<EVP_MD_CTX, Freer<EVP_MD_CTX_free>>;
using KeyContext = std::unique_ptr<EVP_PKEY_CTX, Freer<EVP_PKEY_CTX_free>>;

unsigned char const* BytesOf(std::string const& text) {
  return reinterpret_cast<unsigned char const*>(text.data());
}

KeyPtr ReadPublicKey(std::string const& pem, std::string const& passphrase = {}) {
  QuietErrors const quiet;
  EVP_PKEY* key = nullptr;
  std::unique_ptr<OSSL_DECODER_CTX, Freer<OSSL_DECODER_CTX_free>> const decoder(OSSL_DECODER_CTX_new_for_pkey(
      &key, "PEM", "type-specific", "RSA", EVP_PKEY_PUBLIC_KEY, nullptr, nullptr));
  unsigned char const* at = BytesOf(pem);
  std::size_t left = pem.size();
  if (decoder && OSSL_DECODER_CTX_set_passphrase(decoder.get(), BytesOf(passphrase), passphrase.size()) == 1)
    static_cast<void>(OSSL_DECODER_from_data(decoder.get(), &at, &left));
  return KeyPtr(key);
}

KeyPtr ReadKeyFile(std::string const& name) {
  std::string pem;
  if (ReadWholeFile(UniversalPath(unistring::FromUTF8(name)), pem) != 0) return nullptr;
  KeyPtr key = ReadPrivateKey(pem, {});
  SecureClear(pem);
  return key;
}

bool WriteKeyText(EVP_PKEY* key, int part, std::string const& passphrase, std::string& pem) {
  std::unique_ptr<OSSL_ENCODER_CTX, Freer<OSSL_ENCODER_CTX_free>> const encoder(
      OSSL_ENCODER_CTX_new_for_pkey(key, part, "PEM", "type-specific", nullptr));
  unsigned char* bytes = nullptr;
  std::size_t size = 0;
  bool const done =
      encoder &&
      (passphrase.empty() ||
       (OSSL_ENCODER_CTX_set_cipher(encoder.get(), "AES-256-CBC", nullptr) == 1 &&
        OSSL_ENCODER_CTX_set_passphrase(encoder.get(), BytesOf(passphrase), passphrase.size()) == 1)) &&
      OSSL_ENCODER_to_data(encoder.get(), &bytes, &size) == 1;
  if (done) pem.assign(reinterpret_cast<char*>(bytes), size);
  OPENSSL_clear_free(bytes, size);
  return done;
}

int SignWith(KeyPtr const& key, std::string const& data, std::string& signature) {
  if (!key) return kErrorNoKey;
  QuietErrors const quiet;
  DigestContext const context(EVP_MD_CTX_new());
  if (!context || EVP_DigestSignInit(context.get(), nullptr, EVP_sha256(), nullptr, key.get()) != 1)
    return kErrorRetry;
  if (int const result = EVP_DigestSignUpdate(context.get(), data.data(), data.size()); result != 1) {
    DebugPrint(57) << "OpenSSL::Sign() EVP_SignUpdate error: " << result;
    return kErrorCannotDigest;
  }
  std::string made(static_cast<std::size_t>(EVP_PKEY_get_size(key.get())), 0);
  std::size_t size = made.size();
  if (int const result =
          EVP_DigestSignFinal(context.get(), reinterpret_cast<unsigned char*>(made.data()), &size);
      result != 1) {
    DebugPrint(57) << "OpenSSL::Sign() EVP_SignFinal error: " << result;
    return kErrorCannotSign;
  }
  made.resize(size);
  signature = std::move(made);
  return 0;
}

int Signed(int result) {
  if (result != 0) DebugPrint(57) << "OpenSSL::Sign() Signature failed";
  return result;
}

int VerifyWith(KeyPtr const& key, std::string const& data, std::string const& signatureBase64) {
  if (!key) return kErrorNoKey;
  QuietErrors const quiet;
  std::string signature;
  DigestContext const context(EVP_MD_CTX_new());
  int const result =
      ConversionUtils::ConvertFromBase64(signatureBase64, signature) == 0 && context &&
              EVP_DigestVerifyInit(context.get(), nullptr, EVP_sha256(), nullptr, key.get()) == 1
          ? EVP_DigestVerify(context.get(), BytesOf(signature), signature.size(), BytesOf(data), data.size())
          : -1;
  if (result == 1) return 0;
  DebugPrint(57) << "OpenSSL::Verify() Verification failed";
  return kErrorNotVerified;
}

// From OpenSSL 3.2 on a damaged text would give random bytes, with success. Earlier versions don't know this option, nor do that.
int BeginDecryption(EVP_PKEY_CTX* context) {
  int const result = EVP_PKEY_decrypt_init(context);
  static_cast<void>(EVP_PKEY_CTX_ctrl_str(context, "rsa_pkcs1_implicit_rejection", "0"));
  return result;
}

// One of the four operations that RSA has for short texts.
struct Operation {
  int (*begin)(EVP_PKEY_CTX*);
  int (*run)(EVP_PKEY_CTX*, unsigned char*, std::size_t*, unsigned char const*, std::size_t);
};
constexpr Operation kEncrypt{EVP_PKEY_encrypt_init, EVP_PKEY_encrypt},
    kDecrypt{BeginDecryption, EVP_PKEY_decrypt},
    // Signatures without a digest are what a private key encrypts.
    kEncryptPrivately{EVP_PKEY_sign_init, EVP_PKEY_sign},
    kDecryptPublicly{EVP_PKEY_verify_recover_init, EVP_PKEY_verify_recover};

bool Transform(Operation const& operation, KeyPtr const& key, std::string const& in, std::string& out) {
  QuietErrors const quiet;
  KeyContext const context(key && EVP_PKEY_is_a(key.get(), "RSA") ? EVP_PKEY_CTX_new(key.get(), nullptr)
                                                                  : nullptr);
  if (!context || operation.begin(context.get()) != 1 ||
      EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) != 1)
    return false;
  std::string made(static_cast<std::size_t>(EVP_PKEY_get_size(key.get())), 0);
  std::size_t size = made.size();
  bool const done = operation.run(context.get(), reinterpret_cast<unsigned char*>(made.data()), &size,
                                  BytesOf(in), in.size()) == 1;
  if (done) out.assign(made, 0, size);
  SecureClear(made);
  return done;
}

bool Crypt(bool encrypt, std::string& bytes, unsigned char const* key, std::string const& vector) {
  if (!key || vector.size() < 16) return false;
  QuietErrors const quiet;
  std::string made(bytes.size() + 16, 0);
  auto* const out = reinterpret_cast<unsigned char*>(made.data());
  int size = 0, last = 0;
  QN_EVP_CIPHER_CTX const context;
  bool const done =
      EVP_CipherInit_ex(context, EVP_aes_256_cbc(), nullptr, key, BytesOf(vector), encrypt) == 1 &&
      EVP_CipherUpdate(context, out, &size, BytesOf(bytes), static_cast<int>(bytes.size())) == 1 &&
      EVP_CipherFinal_ex(context, out + size, &last) == 1;
  SecureClear(bytes);
  if (done) bytes.assign(made, 0, static_cast<std::size_t>(size + last));
  SecureClear(made);
  return done;
}

// Groups of four letters, up to the first that is padded. Line ends and whatever else isn't base64 may stand among them;
// the rest of a group at the end counts nothing.
std::string DecodeGroups(unistring const& text) {
  std::string letters, bytes;
  for (char16_t const c : text) {
    char16_t const lower = c | 32;
    if ((lower >= u'a' && lower <= u'z' && c < 128) || (c >= u'0' && c <= u'9') || c == u'+' || c == u'/' ||
        c == u'=')
      letters += static_cast<char>(c);
    if (letters.size() % 4 == 0 && letters.ends_with('=')) break;
  }
  letters.resize(letters.size() / 4 * 4);
  static_cast<void>(ConversionUtils::ConvertFromBase64(letters, bytes));
  return bytes;
}

}  // namespace

int OpenSSL::Sign(std::string const& data, std::string const& keyFile, std::string& signature) {
  return Signed(SignWith(ReadKeyFile(keyFile), data, signature));
}

int OpenSSL::SignWithKeyString(std::string const& data, std::string const& privateKey,
                               std::string& signature) {
  return Signed(SignWith(ReadPrivateKey(privateKey, {}), data, signature));
}

int OpenSSL::Verify(std::string const& data, std::string const& keyFile, std::string const& signature) {
  return VerifyWith(ReadKeyFile(keyFile), data, signature);
}

int OpenSSL::VerifyWithKeyString(std::string const& data, std::string const& publicKey,
                                 std::string const& signature) {
  if (data.empty() || publicKey.empty() || signature.empty()) {
    DebugPrint(57) << "OpenSSL::VerifyWithKeyString(): Error, missing parameters.";
    return kErrorMissing;
  }
  KeyPtr const key = ReadPublicKey(publicKey);
  // Not the text: it may be the private key.
  if (!key) DebugPrint(57) << "OpenSSL::VerifyWithKeyString(): failed to read public key.";
  return VerifyWith(key, data, signature);
}

bool OpenSSL::EncryptedWithPublicKey(std::string const& publicKey, std::string const& plain,
                                     std::string& cipher) {
  return Transform(kEncrypt, ReadPublicKey(publicKey), plain, cipher);
}

bool OpenSSL::EncryptedWithPrivateKey(std::string const& privateKey, std::string const& plain,
                                      std::string& cipher) {
  return Transform(kEncryptPrivately, ReadPrivateKey(privateKey, {}), plain, cipher);
}

bool OpenSSL::DecryptedWithPublicKey(std::string const& publicKey, std::string const& cipher,
                                     std::string& plain, std::string const& passphrase) {
  return Transform(kDecryptPublicly, ReadPublicKey(publicKey, passphrase), cipher, plain);
}

bool OpenSSL::DecryptedWithPrivateKey(std::string const& privateKey, std::string const& cipher,
                                      std::string& plain, std::string const& passphrase) {
  return Transform(kDecrypt, ReadPrivateKey(privateKey, passphrase), cipher, plain);
}

bool OpenSSL::DecryptedWithCertificate(CertificatePtr const& certificate, std::string const& cipher,
                                       std::string& plain) {
  return certificate &&
         Transform(kDecryptPublicly, KeyPtr(X509_get_pubkey(certificate.get())), cipher, plain);
}

bool OpenSSL::GenerateKeypairs(std::string& publicKey, std::string& privateKey, std::string const& passphrase,
                               int bits) {
  QuietErrors const quiet;
  KeyPtr const key(bits > 0 ? EVP_RSA_gen(static_cast<unsigned>(bits)) : nullptr);
  return key && WriteKeyText(key.get(), EVP_PKEY_PUBLIC_KEY, {}, publicKey) &&
         WriteKeyText(key.get(), EVP_PKEY_KEYPAIR, passphrase, privateKey);
}

bool OpenSSL::EncryptData(unistring& text, unsigned char const* key, std::string const& vector) {
  std::string bytes, base64;
  if (!text.ConvertToStdString(bytes, Unicode::kUTF8) || !Crypt(true, bytes, key, vector)) return false;
  static_cast<void>(ConversionUtils::ConvertToBase64(bytes, base64));
  text.SecureClear();
  text = unistring::FromASCII(base64);
  return true;
}

bool OpenSSL::DecryptData(unistring& text, unsigned char const* key, std::string const& vector) {
  std::string bytes = DecodeGroups(text);
  unistring plain;
  bool const done =
      !bytes.empty() && Crypt(false, bytes, key, vector) && plain.ConvertFromStdString(bytes, Unicode::kUTF8);
  SecureClear(bytes);
  if (done) text = std::move(plain);
  return done;
}

}  // namespace Velmar
