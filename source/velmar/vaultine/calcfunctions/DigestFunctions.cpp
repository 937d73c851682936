#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>

#include <cstring>

#include "support/Freer.h"
#include "vaultine/calcfunctions/DBCalcFunctions.h"
#include "vaultine/calcfunctions/MessageDigest.h"
#include "vaultine/calcfunctions/ValueBytes.h"

namespace Velmar {

namespace {

constexpr int kNoDigest = 4;
constexpr int kBadKey = 5;

using Key = std::unique_ptr<EVP_PKEY, Freer<EVP_PKEY_free>>;
using KeyContext = std::unique_ptr<EVP_PKEY_CTX, Freer<EVP_PKEY_CTX_free>>;
using Memory = std::unique_ptr<BIO, Freer<BIO_free>>;

DBError Digest(DBArguments const& a, MessageDigest& digest, std::string& result) {
  ByteBuffer bytes;
  DBError error = GetBytes(a, 0, bytes);
  if (error == 0) error = ForEachPiece(bytes, kPiece, [&](std::string_view piece) { digest.Update(piece); });
  result = digest.Get();
  return error;
}

DBError SetFile(DBArguments const& a, char16_t const* name, std::string const& bytes) {
  return SetFile(a, unistring(name), ByteBuffer(bytes.data(), bytes.size()));
}

DBError CryptDigest(DBArguments const& a) {
  std::optional<MessageDigest> digest = MessageDigest::Make(a.GetText(1).AsUnistring());
  if (!digest) return kNoDigest;
  std::string result;
  DBError const error = Digest(a, *digest, result);
  return error == 0 ? SetFile(a, u"file:digest.data", result) : error;
}

// Without a key nothing is vouched for.
DBError ShowAsWrong(DBArguments const& a) {
  a.Result().SetToNaN();
  return 0;
}

DBError CryptAuthCode(DBArguments const& a) {
  constexpr unsigned char kInner = 0x36;
  constexpr unsigned char kOuter = 0x5C;
  if (a[2].IsEmpty()) return ShowAsWrong(a);
  std::string key;
  if (DBError const error = GetBytes(a, 2, key); error != 0) return error;
  std::optional<MessageDigest> digest = MessageDigest::Make(a.GetText(1).AsUnistring());
  if (!digest) return kNoDigest;
  std::string code;
  digest->Update(digest->MakeKeyBlock(key, kInner));
  if (DBError const error = Digest(a, *digest, code); error != 0) return error;
  digest->Update(digest->MakeKeyBlock(key, kOuter));
  digest->Update(code);
  return SetFile(a, u"file:hmac.data", digest->Get());
}

// --- Signatures --------------------------------------------------------------------------------------------

// For OpenSSL; it must never ask on a terminal.
int GivePassword(char* buffer, int size, int, void* password) {
  auto const& text = *static_cast<std::string const*>(password);
  if (text.size() > static_cast<std::size_t>(size)) return 0;
  std::memcpy(buffer, text.data(), text.size());
  return static_cast<int>(text.size());
}

Key ReadPrivateKey(std::string const& text, std::string& password) {
  Memory const memory(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
  Key key(PEM_read_bio_PrivateKey(memory.get(), nullptr, GivePassword, &password));
  if (key && EVP_PKEY_get_base_id(key.get()) != EVP_PKEY_RSA) key.reset();
  return key;
}

// "RSA PUBLIC KEY", or "PUBLIC KEY" of any kind.
Key ReadPublicKey(std::string const& text) {
  std::string noPassword;
  Memory const memory(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
  if (RSA* const rsa = PEM_read_bio_RSAPublicKey(memory.get(), nullptr, GivePassword, &noPassword)) {
    Key key(EVP_PKEY_new());
    if (key && EVP_PKEY_assign_RSA(key.get(), rsa) == 1) return key;
    RSA_free(rsa);
    return nullptr;
  }
  BIO_reset(memory.get());
  return Key(PEM_read_bio_PUBKEY(memory.get(), nullptr, GivePassword, &noPassword));
}

// What is signed names its digest. OpenSSL writes that for those that it knows.
bool Prepare(EVP_PKEY_CTX* context, MessageDigest const& digest, std::string& value) {
  constexpr std::string_view kNameOfMDC2("\x30\x1C\x30\x08\x06\x04\x55\x08\x03\x65\x05\x00\x04\x10", 14);
  if (digest.GetType()) return EVP_PKEY_CTX_set_signature_md(context, digest.GetType()) == 1;
  value.insert(0, kNameOfMDC2);
  return true;
}
unsigned char* AsBytes(std::string& text) { return reinterpret_cast<unsigned char*>(text.data()); }

DBError CryptGenerateSignature(DBArguments const& a) {
  if (a[2].IsEmpty()) return ShowAsWrong(a);
  std::string pem;
  if (DBError const error = GetBytes(a, 2, pem, u'\n'); error != 0) return error;
  std::optional<MessageDigest> digest = MessageDigest::Make(a.GetText(1).AsUnistring());
  if (!digest) return kNoDigest;
  std::string value;
  if (DBError const error = Digest(a, *digest, value); error != 0) return error;
  std::string password = a.GetText(3).AsUnistring().ToUTF8();
  Key const key = ReadPrivateKey(pem, password);
  KeyContext const context(key ? EVP_PKEY_CTX_new(key.get(), nullptr) : nullptr);
  if (!context || EVP_PKEY_sign_init(context.get()) != 1 || !Prepare(context.get(), *digest, value))
    return kBadKey;
  std::size_t length = static_cast<std::size_t>(EVP_PKEY_get_size(key.get()));
  std::string signature(length, '\0');
  if (EVP_PKEY_sign(context.get(), AsBytes(signature), &length, AsBytes(value), value.size()) != 1)
    return kBadKey;
  signature.resize(length);
  return SetFile(a, u"file:signature.data", signature);
}

DBError CryptVerifySignature(DBArguments const& a) {
  if (a[2].IsEmpty() || a[3].IsEmpty()) return ShowAsWrong(a);
  std::string pem;
  std::string signature;
  if (DBError const error = GetBytes(a, 2, pem, u'\n'); error != 0) return error;
  if (DBError const error = GetBytes(a, 3, signature); error != 0) return error;
  std::optional<MessageDigest> digest = MessageDigest::Make(a.GetText(1).AsUnistring());
  if (!digest) return kNoDigest;
  std::string value;
  if (DBError const error = Digest(a, *digest, value); error != 0) return error;
  Key const key = ReadPublicKey(pem);
  KeyContext const context(key ? EVP_PKEY_CTX_new(key.get(), nullptr) : nullptr);
  if (!context || signature.empty() || EVP_PKEY_verify_init(context.get()) != 1 ||
      !Prepare(context.get(), *digest, value))
    return kBadKey;
  bool const isGood =
      EVP_PKEY_verify(context.get(), AsBytes(signature), signature.size(), AsBytes(value), value.size()) == 1;
  a.Result().SetNumber(FixPt(isGood ? 1 : 0));
  return 0;
}

constexpr DBFunctionInfo kDigestFunctions[] = {
    {3505, "CryptDigest", kTwoArgs, Guarded<CryptDigest>},
    {3801, "CryptAuthCode", kThreeArgs, Guarded<CryptAuthCode>},
    {4100, "CryptGenerateSignature", kFourArgs, Guarded<CryptGenerateSignature>},
    {4101, "CryptVerifySignature", kFourArgs, Guarded<CryptVerifySignature>},
};

}  // namespace

std::span<DBFunctionInfo const> const gDigestFunctions = kDigestFunctions;

}  // namespace Velmar
