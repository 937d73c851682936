#include "support/Certificate.h"

#include <gtest/gtest.h>
#include <openssl/pem.h>
#include <sys/stat.h>

#include <cstdlib>

#include "TestFolder.h"
#include "support/WholeFile.h"

namespace Velmar {

namespace {

class CertificateTest : public testing::Test {
protected:
  // The roots of the machine are those of another store.
  void SetUp() override {
    QNCertificateStore machine(Directory(folder.Get("machine/")), {});
    ASSERT_TRUE(machine.Init());
    ::setenv("SSL_CERT_FILE", machine.GetSecurityCertFilePath().StdioPath().c_str(), 1);
    ASSERT_TRUE(machine.RegenerateDefaultPEMFiles());
    ASSERT_TRUE(store.Init());
    ASSERT_TRUE(store.RegenerateDefaultPEMFiles());
  }
  void TearDown() override { ::unsetenv("SSL_CERT_FILE"); }

  static std::string Content(UniversalPath const& path) {
    std::string content;
    EXPECT_EQ(ReadWholeFile(path, content), 0);
    return content;
  }
  static Certificate First(UniversalPath const& path) {
    std::string const pem = Content(path);
    BIO* const memory = BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size()));
    X509* const read = PEM_read_bio_X509(memory, nullptr, nullptr, nullptr);
    Certificate certificate;
    EXPECT_TRUE(certificate.Init(read));
    X509_free(read);
    BIO_free(memory);
    return certificate;
  }
  static int Count(std::string const& pem) {
    int count = 0;
    for (std::size_t at = 0; (at = pem.find("BEGIN CERTIFICATE", at)) != std::string::npos; ++at) ++count;
    return count;
  }

  TestFolder folder;
  QNCertificateStore store{Directory(folder.Get("store/")), {}, u"passphrase"};
};

}  // namespace

TEST_F(CertificateTest, EachInstallationMakesItsOwn) {
  std::string const server = Content(store.GetSecurityCertFilePath());
  struct stat info {};
  ASSERT_EQ(::stat(store.GetSecurityCertFilePath().StdioPath().c_str(), &info), 0);
  EXPECT_EQ(info.st_mode & 0777, 0600u);
  auto const readKey = [&](char const* passphrase) {
    BIO* const memory = BIO_new_mem_buf(server.data(), static_cast<int>(server.size()));
    EVP_PKEY* const key = PEM_read_bio_PrivateKey(memory, nullptr, nullptr, const_cast<char*>(passphrase));
    bool const fits =
        key && X509_check_private_key(First(store.GetSecurityCertFilePath()).GetX509(), key) == 1;
    EVP_PKEY_free(key);
    BIO_free(memory);
    return fits;
  };
  EXPECT_TRUE(readKey("passphrase"));
  EXPECT_FALSE(readKey("another"));
  EXPECT_FALSE(First(store.GetSecurityCertFilePath()) == First(folder.Get("machine/server.pem")));

  // Once more changes nothing.
  EXPECT_EQ(Count(Content(store.GetRootCAFilePath())), 1);
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(store.AppendWithMachineRootCA(store.GetRootCAFilePath()));
    EXPECT_TRUE(store.RegenerateDefaultPEMFiles());
  }
  EXPECT_EQ(Count(Content(store.GetRootCAFilePath())), 2);
  EXPECT_EQ(Content(store.GetSecurityCertFilePath()), server);
  EXPECT_EQ(Count(Content(QNCertificateStore::GetDefaultRootPemFile())), 1);
}

// Else a program that hangs amid its turn would keep all others of its user from the network.
TEST_F(CertificateTest, WhoFindsAllTakesNoTurn) {
  ASSERT_TRUE(store.AppendWithMachineRootCA(store.GetRootCAFilePath()));
  UniversalPath const turn = folder.Get("store/new.lock");
  ASSERT_EQ(turn.Delete(), 0);
  EXPECT_TRUE(store.ReplaceLockedKey());
  EXPECT_TRUE(store.RegenerateDefaultPEMFiles());
  EXPECT_TRUE(store.AppendWithMachineRootCA(store.GetRootCAFilePath()));
  EXPECT_FALSE(turn.Exists());
}

// Its host was started for the first time when his clock had lost its battery, and would turn away everybody for good.
TEST_F(CertificateTest, AnExpiredOneIsMadeAnew) {
  UniversalPath const path = store.GetSecurityCertFilePath();
  std::string const made = Content(path);
  Certificate const former = First(path);
  BIO* const memory = BIO_new_mem_buf(made.data(), static_cast<int>(made.size()));
  EVP_PKEY* const key = PEM_read_bio_PrivateKey(memory, nullptr, nullptr, const_cast<char*>("passphrase"));
  BIO_free(memory);
  X509* const certificate = X509_dup(former.GetX509());
  ASSERT_TRUE(ASN1_TIME_set(X509_getm_notAfter(certificate), 365 * 24 * 3600));
  ASSERT_GT(X509_sign(certificate, key, EVP_sha256()), 0);
  BIO* const written = BIO_new(BIO_s_mem());
  ASSERT_EQ(PEM_write_bio_X509(written, certificate), 1);
  char* text = nullptr;
  long const size = BIO_get_mem_data(written, &text);
  std::string const pem =
      std::string(text, static_cast<std::size_t>(size)) + made.substr(made.find("-----BEGIN ENC"));
  BIO_free(written);
  X509_free(certificate);
  EVP_PKEY_free(key);
  ASSERT_EQ(ReplaceWholeFile(path, pem), 0);
  ASSERT_TRUE(First(path).IsExpired());
  EXPECT_TRUE(store.RegenerateDefaultPEMFiles());
  EXPECT_FALSE(First(path).IsExpired());
}

// Each host on a machine has its name, and so has what one has made anew.
TEST_F(CertificateTest, SeveralOfOneNameAreTrusted) {
  Certificate const former = First(store.GetSecurityCertFilePath());
  QNCertificateStore later(Directory(folder.Get("store/")), {}, u"another one");
  ASSERT_TRUE(later.ReplaceLockedKey());
  ASSERT_TRUE(later.RegenerateDefaultPEMFiles());
  Certificate const made = First(store.GetSecurityCertFilePath());
  ASSERT_FALSE(made == former);
  X509_STORE* const roots = X509_STORE_new();
  ASSERT_EQ(X509_STORE_load_file(roots, store.GetRootCAFilePath().StdioPath().c_str()), 1);
  for (Certificate const& certificate : {former, made}) {
    X509_STORE_CTX* const check = X509_STORE_CTX_new();
    ASSERT_EQ(X509_STORE_CTX_init(check, roots, certificate.GetX509(), nullptr), 1);
    EXPECT_EQ(X509_verify_cert(check), 1);
    X509_STORE_CTX_free(check);
  }
  X509_STORE_free(roots);
}

TEST_F(CertificateTest, WhatACertificateTells) {
  Certificate const certificate = First(store.GetSecurityCertFilePath());
  for (char16_t const* same : {u"localhost", u"localhost.", u"ｌｏｃａｌｈｏｓｔ"})
    EXPECT_TRUE(certificate.VerifyHostName(same));
  for (char16_t const* other : {u"", u"example.org", u"127.0.0.1"})
    EXPECT_FALSE(certificate.VerifyHostName(other));
  EXPECT_TRUE(certificate.IsSelfSigned());
  EXPECT_FALSE(certificate.IsExpired());
  EXPECT_NE(certificate.GetStatus(), 0);
  unistring name;
  unistring issuer;
  unistring host;
  EXPECT_TRUE(certificate.GetSubjectValue(0, name));
  EXPECT_TRUE(certificate.GetSubjectValue(4, issuer));
  EXPECT_TRUE(certificate.GetSAN(1, host));
  EXPECT_FALSE(name.empty());
  EXPECT_EQ(name, issuer);
  EXPECT_EQ(name, host);
  EXPECT_TRUE(certificate.GetSubjectValue(5, issuer));
  EXPECT_EQ(issuer, u"CN=" + name);
  EXPECT_FALSE(certificate.GetSubjectValue(99, name));
  EXPECT_FALSE(Certificate().GetSubjectValue(0, name));

  Error const error = ErrorCertificate(20631, certificate);
  auto const* const detail = dynamic_cast<ErrorCertificate*>(ExtendedError::GetPtr(error));
  ASSERT_TRUE(detail);
  EXPECT_EQ(detail->GetCertificate(), certificate);
}

TEST_F(CertificateTest, CertificatesThatProveNothingAreKnownByTheirFingerprints) {
  Certificate const certificate = First(store.GetSecurityCertFilePath());
  EXPECT_FALSE(certificate.isQN11DefaultCertificate());
  unsigned char digest[32];
  unsigned int size = 0;
  ASSERT_EQ(X509_digest(certificate.GetX509(), EVP_sha256(), digest, &size), 1);
  std::string text;
  for (unsigned char const byte : digest) {
    char digits[3];
    std::snprintf(digits, sizeof digits, "%02x", byte);
    text += digits;
  }
  Certificate::SetDefaultFingerprints({unistring::FromASCII(text)});
  EXPECT_TRUE(certificate.isQN11DefaultCertificate());
  EXPECT_FALSE(First(folder.Get("machine/server.pem")).isQNDefaultCertificate());
  Certificate::SetDefaultFingerprints({});
}

}  // namespace Velmar
