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
