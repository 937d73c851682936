#include <openssl/ssl.h>
#include <openssl/x509.h>

#include <atomic>
#include <mutex>

#include "SSLThreadStorage.h"
#include "network/PemText.h"
#include "support/Application.h"
#include "support/Debug.h"

namespace Velmar {

char const* const OpenSSL::kDefaultServerCiphers =
    "ECDHE-RSA-AES128-GCM-SHA256:ECDHE-ECDSA-AES128-GCM-SHA256:ECDHE-RSA-AES256-GCM-SHA384:"
    "ECDHE-ECDSA-AES256-GCM-SHA384:ECDHE-ECDSA-AES128-SHA256:ECDHE-RSA-AES128-SHA:ECDHE-ECDSA-AES128-SHA:"
    "ECDHE-RSA-AES256-SHA384:ECDHE-ECDSA-AES256-SHA384:ECDHE-RSA-AES256-SHA:ECDHE-ECDSA-AES256-SHA:"
    "AES128-GCM-SHA256:AES256-GCM-SHA384:AES128-SHA256:AES256-SHA256:AES128-SHA:AES256-SHA:AES:!DH:"
    "!aNULL:!eNULL:!EXPORT:!DES:!RC4:!MD5:!PSK:!aECDH:!EDH-DSS-DES-CBC3-SHA:!EDH-RSA-DES-CBC3-SHA:"
    "!KRB5-DES-CBC3-SHA";
char const* const OpenSSL::kDefaultClientCiphers = kDefaultServerCiphers;
char const* const OpenSSL::kDefaultExtServersCiphers =
    "ECDHE-RSA-AES128-GCM-SHA256:ECDHE-ECDSA-AES128-GCM-SHA256:ECDHE-RSA-AES256-GCM-SHA384:"
    "ECDHE-ECDSA-AES256-GCM-SHA384:DHE-RSA-AES128-GCM-SHA256:DHE-DSS-AES128-GCM-SHA256:kEDH+AESGCM:"
    "ECDHE-RSA-AES128-SHA256:ECDHE-ECDSA-AES128-SHA256:ECDHE-RSA-AES128-SHA:ECDHE-ECDSA-AES128-SHA:"
    "ECDHE-RSA-AES256-SHA384:ECDHE-ECDSA-AES256-SHA384:ECDHE-RSA-AES256-SHA:ECDHE-ECDSA-AES256-SHA:"
    "DHE-RSA-AES128-SHA256:DHE-RSA-AES128-SHA:DHE-DSS-AES128-SHA256:DHE-RSA-AES256-SHA256:"
    "DHE-DSS-AES256-SHA:DHE-RSA-AES256-SHA:AES128-GCM-SHA256:AES256-GCM-SHA384:AES128-SHA256:"
    "AES256-SHA256:AES128-SHA:AES256-SHA:AES:CAMELLIA:!aNULL:!eNULL:!EXPORT:!DES:!RC4:!MD5:!PSK:!aECDH:"
    "!EDH-DSS-DES-CBC3-SHA:!EDH-RSA-DES-CBC3-SHA:!KRB5-DES-CBC3-SHA";

// TLS 1.2 alone: the ORB reads from a line while another thread writes there, and of TLS 1.3 tickets and new keys could come amid that.
static_assert(OpenSSL::kOmniORBSSLOptions ==
              static_cast<long>(SSL_OP_NO_SSLv3 | SSL_OP_NO_TLSv1 | SSL_OP_NO_TLSv1_1 | SSL_OP_NO_TLSv1_3 |
                                SSL_OP_CIPHER_SERVER_PREFERENCE));

unistring SSLThreadStorage::GetHostAddress(bool stripPort) const {
  std::u16string_view const host = mHostAddress;
  if (!stripPort) return mHostAddress;
  // Certificates don't name cables, as "fe80::1%eth0" does.
  if (host.starts_with(u'[')) return unistring(host.substr(1, host.find_first_of(u"%]") - 1));
  // An address with several colons has a port only behind brackets.
  std::size_t const colon = host.find(u':');
  return unistring(host.substr(0, colon == host.rfind(u':') ? colon : host.find(u'%')));
}

SSLThreadStorage* GetSSLThreadStorage(Thread* thread) {
  return &Thread::Storage::Get<SSLThreadStorage>(thread);
}

namespace {

std::mutex sMutex;
OpenSSL::CertVerificationCallback sCertVerificationCallback;
std::atomic<int (*)(X509_STORE_CTX*, void*)> sVerificationFunction = nullptr;

// The certificate that a peer showed, with those that it sent behind it as its issuers.
Certificate ChainOf(STACK_OF(X509) const* sent) {
  Certificate chain;
  for (int i = sk_X509_num(sent) - 1; i >= 0; --i) {
    Certificate one;
    one.Init(sk_X509_value(sent, i));
    if (chain.IsValid()) one.SetIssuer(chain);
    chain = std::move(one);
  }
  return chain;
}

constexpr int kRevoked = 20636;

// Whether the lists in this machine's folder of certificates name one of a chain that holds otherwise. Most issuers have none
// there.
bool IsRevoked(X509_STORE_CTX* verified) {
  QuietErrors const quiet;
  std::unique_ptr<X509_STORE, OpenSSL::X509_STORE_deleter> const store(X509_STORE_new());
  std::unique_ptr<X509_STORE_CTX, OpenSSL::X509_STORE_CTX_deleter> const search(X509_STORE_CTX_new());
  X509_LOOKUP* const folder = store ? X509_STORE_add_lookup(store.get(), X509_LOOKUP_hash_dir()) : nullptr;
  if (!folder || !search || X509_LOOKUP_add_dir(folder, nullptr, X509_FILETYPE_DEFAULT) != 1 ||
      X509_STORE_CTX_init(search.get(), store.get(), nullptr, nullptr) != 1)
    return false;
  bool isRevoked = false;
  STACK_OF(X509) const* const chain = X509_STORE_CTX_get0_chain(verified);
  for (int i = 0; i + 1 < sk_X509_num(chain) && !isRevoked; ++i) {
    X509* const issuer = sk_X509_value(chain, i + 1);
    STACK_OF(X509_CRL)* const lists = X509_STORE_CTX_get1_crls(search.get(), X509_get_subject_name(issuer));
    for (int j = 0; j < sk_X509_CRL_num(lists); ++j) {
      X509_REVOKED* found = nullptr;
      X509_CRL* const list = sk_X509_CRL_value(lists, j);
      isRevoked = isRevoked || (X509_CRL_verify(list, X509_get0_pubkey(issuer)) == 1 &&
                                X509_CRL_get0_by_cert(list, &found, sk_X509_value(chain, i)) == 1);
    }
    sk_X509_CRL_pop_free(lists, X509_CRL_free);
  }
  return isRevoked;
}

// What OpenSSL finds wrong with a chain, as one learns it. Other things are kErrorUntrusted.
struct Finding {
  int x509Error, code;
  char const* text;
};
constexpr Finding kFindings[] = {
    {X509_V_OK, 0, "no error found for this certificate or chain."},
    {X509_V_ERR_CERT_REVOKED, kRevoked, "a certificate of the chain has been revoked."},
    {X509_V_ERR_CERT_NOT_YET_VALID, 20635, "a certificate of the chain is not time-valid."},
    {X509_V_ERR_CERT_HAS_EXPIRED, 20635, "a certificate of the chain is not time-valid."},
    {X509_V_ERR_CERT_SIGNATURE_FAILURE, kErrorWrongSignature, "a certificate has no valid signature."},
    {X509_V_ERR_INVALID_PURPOSE, 20637, "the certificate is not valid in its proposed usage."},
    {X509_V_ERR_DEPTH_ZERO_SELF_SIGNED_CERT, 20638, "the chain is based on an untrusted root."},
    {X509_V_ERR_SELF_SIGNED_CERT_IN_CHAIN, 20638, "the chain is based on an untrusted root."},
    {X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT, 20641, "the certificate chain is not complete."},
    {X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT_LOCALLY, 20641, "the certificate chain is not complete."},
    {X509_V_ERR_UNABLE_TO_VERIFY_LEAF_SIGNATURE, 20641, "the certificate chain is not complete."},
};

}  // namespace

void OpenSSL::RegCertVerificationCallback(CertVerificationCallback callback) {
  std::lock_guard const lock(sMutex);
  sCertVerificationCallback.swap(callback);
}

OpenSSL::CertVerificationCallback OpenSSL::GetCertVerificationCallback() {
  std::lock_guard const lock(sMutex);
  return sCertVerificationCallback;
}

void OpenSSL::RegisterOpenSSLCertVerificationFunction(int (*verify)(X509_STORE_CTX*, void*)) {
  sVerificationFunction = verify;
}

int OpenSSL::CertVerifyCallback(X509_STORE_CTX* context, void* argument) {
  Error error;
  if (auto const verify = sVerificationFunction.load())
    error = verify(context, argument);
  else if (X509_verify_cert(context) != 1)
    error = kErrorUntrusted;
  else if (IsRevoked(context))
    error = kRevoked;
  return VerifyCert(context, argument, error);
}

int OpenSSL::VerifyCert(X509_STORE_CTX* context, void*, Error& chainError) {
  SSLThreadStorage& thread = *GetSSLThreadStorage(Thread::CurrentThread());
  QNCertVerifyCallBackInfo* const info = thread.GetQNCertVerifyCallBackInfo();
  Certificate peer = ChainOf(X509_STORE_CTX_get0_untrusted(context));
  if (!peer.IsValid()) return 0;
  int const found = X509_STORE_CTX_get_error(context);
  peer.SetStatus(chainError.IsError() && found == X509_V_OK ? X509_V_ERR_UNSPECIFIED : found);
  thread.SetCertificate(peer);
  if (info) {
    info->SetCertVerifyError(0);
    info->SetPeerCert(peer);
  }
  int const code = peer.VerifyHostName(thread.GetHostAddress(true)) ? chainError.GetCode() : kErrorWrongHost;
  CertVerificationCallback const decide = GetCertVerificationCallback();
  // Those who have called this are written in C, and nothing can be thrown through them.
  bool const accepted = decide ? AskApplication([&] { return decide(peer, code, info); }) : code == 0;
  if (!accepted) {
    if (info) info->SetCertVerifyError(code);
    DebugPrint(57) << "OpenSSL::VerifyCert() server certificate verification failure, had err: " << code;
  }
  thread.SetCertVerifyErrorCode(static_cast<unsigned>(code));
  // Whoever asks the connection how its check ended must hear the same.
  if (accepted) X509_STORE_CTX_set_error(context, X509_V_OK);
  return accepted;
}

void OpenSSL::SSL_info_callback(SSL const* connection, int where, int) {
  if (!(where & SSL_CB_HANDSHAKE_START)) return;
  std::string const host = GetSSLThreadStorage(Thread::CurrentThread())->GetHostAddress(true).ToUTF8();
  if (!host.empty()) SSL_set_tlsext_host_name(const_cast<SSL*>(connection), host.c_str());
}

int OpenSSL::QNPlatformSSLVerification(X509_STORE_CTX* context, void*) {
  STACK_OF(X509)* const sent = X509_STORE_CTX_get0_untrusted(context);
  QuietErrors const quiet;
  std::unique_ptr<X509_STORE, X509_STORE_deleter> const store(X509_STORE_new());
  std::unique_ptr<X509_STORE_CTX, X509_STORE_CTX_deleter> const check(X509_STORE_CTX_new());
  if (sk_X509_num(sent) <= 0 || !check || !store || X509_STORE_set_default_paths(store.get()) != 1 ||
      X509_STORE_CTX_init(check.get(), store.get(), sk_X509_value(sent, 0), sent) != 1) {
    DebugPrint(72) << "CertVerifier: there is no certificate, or nothing to check it with.";
    return kErrorNoCertificate;
  }
  X509_STORE_CTX_set_default(check.get(), "ssl_server");
  // Revoked are those on the lists that this machine has; most issuers have none there.
  X509_STORE_CTX_set_flags(check.get(), X509_V_FLAG_CRL_CHECK | X509_V_FLAG_CRL_CHECK_ALL);
  X509_STORE_CTX_set_verify_cb(check.get(), [](int good, X509_STORE_CTX* at) {
    return good || X509_STORE_CTX_get_error(at) == X509_V_ERR_UNABLE_TO_GET_CRL ? 1 : 0;
  });
  bool const verified = X509_verify_cert(check.get()) == 1;
  int const error = verified ? X509_V_OK : X509_STORE_CTX_get_error(check.get());
  for (Finding const& finding : kFindings) {
    if (finding.x509Error != error || (error == X509_V_OK && !verified)) continue;
    DebugPrint(72) << "CertVerifier: " << finding.text;
    return finding.code;
  }
  DebugPrint(72) << "CertVerifier: verification error code," << error;
  return kErrorUntrusted;
}

}  // namespace Velmar
