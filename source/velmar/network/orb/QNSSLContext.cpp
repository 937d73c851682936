#include "network/orb/QNSSLContext.h"

#include <openssl/core_names.h>
#include <openssl/err.h>
#include <openssl/evp.h>

#include <memory>
#include <mutex>
#include <utility>

#include "OpenSSL.h"
#include "support/ApplicationInfo.h"
#include "support/Certificate.h"
#include "support/Debug.h"
#include "support/Freer.h"

namespace Velmar {

namespace {

std::recursive_mutex sContextLock;
Directory sFolderWithoutRoots;  // where the context's list still lacks those of the machine

// The group ffdhe2048 of RFC 7919.
EVP_PKEY* MakeGroup() {
  std::unique_ptr<EVP_PKEY_CTX, Freer<EVP_PKEY_CTX_free>> const context(
      EVP_PKEY_CTX_new_from_name(nullptr, "DH", nullptr));
  if (!context) {
    DebugPrint(57) << "Get_DH() cannot allocate a new DH structure";
    throw ContextException("Cannot allocate a new DH structure.");
  }
  char name[] = "ffdhe2048";
  OSSL_PARAM group[] = {OSSL_PARAM_construct_utf8_string(OSSL_PKEY_PARAM_GROUP_NAME, name, 0),
                        OSSL_PARAM_construct_end()};
  EVP_PKEY* made = nullptr;
  if (EVP_PKEY_fromdata_init(context.get()) != 1 ||
      EVP_PKEY_fromdata(context.get(), &made, EVP_PKEY_KEY_PARAMETERS, group) != 1) {
    DebugPrint(57) << "Get_DH() fails to set the p or g numbers.";
    throw ContextException("Fail to set the p or g numbers.");
  }
  return made;
}

// What has failed, or null.
char const* MakeFiles(QNCertificateStore& store, unistringSecure const& passphrase) {
  // Somebody else's passphrase may just be a wrong one.
  bool const isOurs = !passphrase.empty() &&
                      passphrase.Get() == unistring::FromUTF8(OpenSSL::GetDefaultCertificatePassword());
  if (!store.Init()) return "SetSSLContext() cannot init QNCertificateStore.";
  if ((isOurs && !store.ReplaceLockedKey()) || !store.RegenerateDefaultPEMFiles())
    return "SetSSLContext() cannot regenerate default PEM files.";
  return nullptr;
}

bool AddRoots(Directory const& folder) {
  QNCertificateStore store(folder, {});
  return store.AppendWithMachineRootCA(store.GetRootCAFilePath());
}

}  // namespace

QNSSLContext* QNSSLContext::GetInstance(bool recreate) {
  std::lock_guard const lock(sContextLock);
  if (recreate) delete std::exchange(singleton, nullptr);
  if (!singleton) singleton = new QNSSLContext;  // the ORB deletes it when it ends
  return static_cast<QNSSLContext*>(singleton);
}

void QNSSLContext::Forget() noexcept {
  std::lock_guard const lock(sContextLock);
  singleton = nullptr;
}

QNSSLContext* QNSSLContext::SetContext(char const* caFile, char const* keyFile, char const* keyPassword) {
  std::lock_guard const lock(sContextLock);
  SetCAFile(caFile);
  SetKeyFile(keyFile);
  SetKeyFilePassword(keyPassword);
  sFolderWithoutRoots = {};
  return GetInstance(false);
}

// Whether the ORB has begun with it.
bool QNSSLContext::IsInUse() { return GetInstance(false)->get_SSL_CTX() != nullptr; }

bool QNSSLContext::SetUp(Directory const& folder, unistringSecure const& passphrase,
                         QNSSLContext const** context) {
  constexpr int kSetup = 44;
  static auto& keyPassword = *new std::string;  // the context keeps pointers to its texts
  std::lock_guard const lock(sContextLock);
  if (!GetCAFile()) {
    QNCertificateStore store(folder, OpenSSL::GetDefaultOpenSSLInstalledFileImage(), passphrase);
    if (char const* const failed = MakeFiles(store, passphrase)) {
      DebugPrint(kSetup) << failed;
      return false;
    }
    OpenSSL::UninstallLog(ApplicationInfo::GetApplicationType(), ApplicationInfo::GetVersionString(),
                          folder.GetPath().GetCommandLineFormat());
    static auto const& caFile = *new std::string(store.GetRootCAFilePath().StdioPath());
    static auto const& keyFile = *new std::string(store.GetSecurityCertFilePath().StdioPath());
    keyPassword = passphrase.Get().ToUTF8();
    SetContext(caFile.c_str(), keyFile.c_str(), keyPassword.c_str());
    sFolderWithoutRoots = folder;
  } else if (!passphrase.empty() && !IsInUse() && !HasGoodFiles()) {
    keyPassword = passphrase.Get().ToUTF8();  // the user's key may not have been readable before
    SetKeyFilePassword(keyPassword.c_str());
    GetInstance(true);
  }
  if (sFolderWithoutRoots.IsSet() && !AddRoots(sFolderWithoutRoots)) {
    DebugPrint(kSetup) << "SetSSLContext() cannot append Root CA With machine Root CA.";
    // A host shows its own certificate without them. With a key that nobody can open there would be no ORB at all.
    if (!IsInUse() && !HasGoodFiles()) {
      delete std::exchange(singleton, nullptr);
      SetCAFile(nullptr);
      SetKeyFile(nullptr);
    }
    return false;
  }
  sFolderWithoutRoots = {};
  if (context) *context = GetInstance(false);
  return true;
}

// An ORB that has failed to begin can't be made again in this process, so it is better to know before.
bool QNSSLContext::HasGoodFiles() {
  std::unique_ptr<SSL_CTX, Freer<SSL_CTX_free>> const context(SSL_CTX_new(TLS_method()));
  SSL_CTX_set_default_passwd_cb_userdata(context.get(), const_cast<char*>(key_file_password));
  bool const isGood = SSL_CTX_load_verify_locations(context.get(), GetCAFile(), nullptr) == 1 &&
                      SSL_CTX_use_certificate_chain_file(context.get(), GetKeyFile()) == 1 &&
                      SSL_CTX_use_PrivateKey_file(context.get(), GetKeyFile(), SSL_FILETYPE_PEM) == 1;
  ERR_clear_error();
  return isGood;
}

SSL_METHOD* QNSSLContext::set_method() { return const_cast<SSL_METHOD*>(TLS_method()); }

void QNSSLContext::set_supported_versions() {
  DebugPrint(57) << "QNSSLContext::set_supported_versions()";
  SSL_CTX_set_options(get_SSL_CTX(), static_cast<std::uint64_t>(OpenSSL::kOmniORBSSLOptions));
}

void QNSSLContext::set_DH() {
  EVP_PKEY* const group = MakeGroup();
  if (SSL_CTX_set0_tmp_dh_pkey(get_SSL_CTX(), group) != 1) EVP_PKEY_free(group);
  if (SSL_CTX_set1_groups_list(get_SSL_CTX(), "P-256") != 1)
    DebugPrint(57) << "QNSSLContext::set_DH() Failed to get EC curve.";
}

}  // namespace Velmar
