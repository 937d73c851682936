#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "support/Directory.h"
#include "support/Error.h"
#include "support/Path.h"

struct x509_st;

namespace Velmar {

// A certificate of another machine or of this one; empty by default. A value: copies share what is never
// changed.
class VELMAR_EXPORT Certificate {
public:
  enum SubjectID : int { kCommonName = 0, kSerialNumber = 2, kIssuerCommonName = 4, kIssuer = 5 };
  static constexpr int kHostName = 1;  // the alternative names that count for a host

  Certificate() = default;
  bool Init(x509_st* certificate);  // false without one; the caller keeps its own reference
  x509_st* GetX509() const noexcept { return mCertificate.get(); }
  friend bool operator==(Certificate const& a, Certificate const& b) noexcept { return a.Equals(b); }

  bool IsValid() const noexcept { return mCertificate != nullptr; }
  bool IsExpired() const;
  bool IsSelfSigned() const;
  // What verifying it gave, as OpenSSL's number: 0 is fully good. Nothing is until somebody verified it.
  int GetStatus() const noexcept { return mStatus; }
  void SetStatus(int status) noexcept { mStatus = status; }
  Certificate const* GetIssuer() const noexcept { return mIssuer.get(); }
  void SetIssuer(Certificate const& issuer) { mIssuer = std::make_shared<Certificate>(issuer); }

  bool VerifyHostName(unistring const& host) const;  // a name or an address, without port
  static unistring GetSubjectName(int id);
  bool GetSubjectValue(int id, unistring& text) const;  // an empty text for a part that the certificate lacks
  bool GetSAN(int type, unistring& text) const;
  unistring GetFingerprint() const;  // its SHA-256, in base 16; empty without a certificate

  // Whether it is one of those that older versions shipped to everybody, key included, and that prove
  // nothing.
  bool isQN11DefaultCertificate() const;
  bool isQN11Certificate() const { return isQN11DefaultCertificate(); }
  bool isQNDefaultCertificate() const { return isQN11DefaultCertificate(); }
  // The fingerprints of these. Set once, before connections are made.
  static void SetDefaultFingerprints(std::vector<unistring> fingerprints);

private:
  bool Equals(Certificate const& other) const noexcept;

  std::shared_ptr<x509_st> mCertificate;
  std::shared_ptr<Certificate const> mIssuer;
  int mStatus = 1;
};

// An error of a certificate, with that certificate.
class VELMAR_EXPORT ErrorCertificate : public ExtendedError {
public:
  ErrorCertificate(int code, Certificate const& certificate)
      : ExtendedError(code), mCertificate(certificate) {}
  ExtendedError* MakePtr() const override;
  Certificate const& GetCertificate() const noexcept { return mCertificate; }

private:
  Certificate mCertificate;
};

// The folder with the certificates that this installation trusts and shows. Each installation makes a server
// key of its own, stored under the passphrase.
class VELMAR_EXPORT QNCertificateStore {
public:
  static constexpr std::u16string_view RootCACertName = u"root.pem";
  static constexpr std::u16string_view ServerCertName = u"server.pem";
  static constexpr std::u16string_view CertifiedRootName = u"certifiedroot.pem";

  // Files in the installed folder are taken in place of new ones.
  QNCertificateStore(Directory const& folder, Directory const& installed,
                     unistringSecure const& passphrase = {});

  bool Init();
  bool RegenerateDefaultPEMFiles();  // writes what is missing, or was made by a clock that stood long ago
  // Makes the server's certificate anew when its key needs another passphrase, which may be lost; but never one
  // that comes from elsewhere.
  bool ReplaceLockedKey();
  // Adds the roots that the system trusts and the file lacks. False also when the system has none.
  bool AppendWithMachineRootCA(UniversalPath const& file);

  UniversalPath GetRootCAFilePath() const { return mFolder.MakeUniversalPath(unistring(RootCACertName)); }
  UniversalPath GetSecurityCertFilePath() const {
    return mFolder.MakeUniversalPath(unistring(ServerCertName));
  }
  // The roots for services on the internet, in the folder of the last store that was set up.
  static UniversalPath GetDefaultRootPemFile();

private:
  Directory mFolder;
  Directory mInstalled;
  unistringSecure mPassphrase;
};

}  // namespace Velmar
