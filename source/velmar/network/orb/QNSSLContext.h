#pragma once

#include <omniORB4/CORBA.h>
#include <omniORB4/sslContext.h>

#include <exception>
#include <string>

#include "support/Directory.h"
#include "support/Unistring.h"

namespace Velmar {

// Thrown while the ORB starts, when its connections can't be encrypted.
class ContextException : public std::exception {
public:
  explicit ContextException(std::string message) : mMessage(std::move(message)) {}
  char const* what() const noexcept override { return mMessage.c_str(); }

private:
  std::string mMessage;
};

// How the ORB encrypts its connections: TLS 1.2 with fresh keys. There is one for the process, made before the ORB, which
// then asks it. Its texts are not copied and must stay. What is set later counts for a context that is made anew.
class QNSSLContext : public sslContext {
public:
  static QNSSLContext* GetInstance(bool recreate);  // made by the first call
  static void Forget() noexcept;                    // the ORB has ended, and deleted it
  // The usual way: with the certificates in a folder, which makes what it lacks. False when that fails, and the next call tries again.
  // Then there is none, or, when only the machine's roots can't be added, one without them. What is there already stays.
  static bool SetUp(Directory const& folder, unistringSecure const& passphrase, QNSSLContext const** context);
  static QNSSLContext* SetContext(char const* caFile, char const* keyFile, char const* keyPassword);

  static bool HasGoodFiles();

  // Before that, and by one thread.
  static char const* GetCAFile() noexcept { return certificate_authority_file; }
  static char const* GetKeyFile() noexcept { return key_file; }
  static int GetVerifyMode() noexcept { return verify_mode; }
  static void SetCAFile(char const* file) noexcept { certificate_authority_file = file; }
  static void SetKeyFile(char const* file) noexcept { key_file = file; }
  static void SetKeyFilePassword(char const* password) noexcept { key_file_password = password; }
  static void SetVerifyMode(int mode) noexcept { verify_mode = mode; }
  static void SetVerifyCallback(int (*callback)(int, X509_STORE_CTX*)) noexcept {
    verify_callback = callback;
  }

protected:
  SSL_METHOD* set_method() override;
  void set_supported_versions() override;
  void set_DH() override;

private:
  static bool IsInUse();
  QNSSLContext() : sslContext(certificate_authority_file, key_file, key_file_password) {}
  ~QNSSLContext() override = default;
};

}  // namespace Velmar
