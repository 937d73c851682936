#include "OpenSSL.h"

#include <gtest/gtest.h>
#include <openssl/pem.h>
#include <openssl/x509.h>
#include <sys/stat.h>

#include <cstdlib>

#include "../peers/WebPeers.h"
#include "../support/Killed.h"
#include "../support/OpenSSLProgram.h"
#include "support/ApplicationInfo.h"
#include "support/Certificate.h"
#include "support/Encoding.h"
#include "support/ErrorCodes.h"
#include "support/WholeFile.h"

namespace Velmar {

namespace {

// Its counterpart is the program of the same name.
struct OpenSSLTest : testing::Test {
  UniversalPath Save(std::string const& name, std::string const& content) const {
    program.Write(name, content);
    return program.folder.Get(name);
  }
  OpenSSLProgram const program{};
  std::string publicKey, privateKey;
};

TEST_F(OpenSSLTest, SignsWhatOthersVerify) {
  ASSERT_TRUE(OpenSSL::GenerateKeypairs(publicKey, privateKey, "", 2048));
  EXPECT_TRUE(publicKey.starts_with("-----BEGIN RSA PUBLIC KEY-----"));
  Save("public", publicKey);
  Save("private", privateKey);
  Save("data", "text");
  std::string signature, signature64;
  ASSERT_EQ(OpenSSL::SignWithKeyString("text", privateKey, signature), 0);
  Save("signature", signature);
  program.Run("rsa -RSAPublicKey_in -in public -out spki");
  program.Run("dgst -sha256 -verify spki -signature signature data");
  program.Run("dgst -sha256 -sign private -out other data");
  EXPECT_EQ(program.Read("other"), signature);

  std::string const file = program.folder.GetPath() + "/private";
  static_cast<void>(ConversionUtils::ConvertToBase64(signature, signature64));
  EXPECT_EQ(OpenSSL::VerifyWithKeyString("text", publicKey, signature64), 0);
  EXPECT_EQ(OpenSSL::Verify("text", file, signature64), 0);
  EXPECT_EQ(OpenSSL::VerifyWithKeyString("Text", publicKey, signature64), kErrorNotVerified);
  EXPECT_EQ(OpenSSL::VerifyWithKeyString("text", privateKey, signature64), kErrorNoKey);
  EXPECT_EQ(OpenSSL::VerifyWithKeyString("text", publicKey, ""), kErrorMissing);
  EXPECT_EQ(OpenSSL::Sign("text", file + "2", signature), kErrorNoKey);
}

TEST_F(OpenSSLTest, EncryptsShortTextsEitherWay) {
  ASSERT_TRUE(OpenSSL::GenerateKeypairs(publicKey, privateKey, "secret", 2048));
  EXPECT_NE(privateKey.find("ENCRYPTED"), privateKey.npos);
  std::string const longest(245, '\0');
  std::string cipher, plain = "before";
  ASSERT_TRUE(OpenSSL::EncryptedWithPublicKey(publicKey, longest, cipher));
  EXPECT_EQ(cipher.size(), 256);
  // Nobody is asked for the passphrase.
  EXPECT_FALSE(OpenSSL::DecryptedWithPrivateKey(privateKey, cipher, plain, ""));
  EXPECT_FALSE(OpenSSL::EncryptedWithPrivateKey(privateKey, "text", plain));
  EXPECT_FALSE(OpenSSL::EncryptedWithPublicKey(publicKey, longest + "x", plain));
  EXPECT_EQ(plain, "before");
  EXPECT_TRUE(OpenSSL::DecryptedWithPrivateKey(privateKey, cipher, plain, "secret"));
  EXPECT_EQ(plain, longest);
  EXPECT_FALSE(OpenSSL::DecryptedWithPrivateKey(privateKey, std::string(256, '\0'), plain, "secret"));

  Save("encrypted", privateKey);
  program.Run("rsa -in encrypted -passin pass:secret -out private");
  ASSERT_TRUE(OpenSSL::EncryptedWithPrivateKey(program.Read("private"), "text", cipher));
  EXPECT_TRUE(OpenSSL::DecryptedWithPublicKey(publicKey, cipher, plain, ""));
  EXPECT_EQ(plain, "text");
  Save("cipher", cipher);
  program.Run("pkeyutl -verifyrecover -inkey private -in cipher -out plain");
  EXPECT_EQ(program.Read("plain"), "text");
}

TEST_F(OpenSSLTest, EncryptsTexts) {
  auto const* const key = reinterpret_cast<unsigned char const*>("0123456789abcdef0123456789ABCDEF");
  std::string const vector = "fedcba9876543210 and more";
  unistring text = u"16 bytes of text";
  ASSERT_TRUE(OpenSSL::EncryptData(text, key, vector));
  EXPECT_EQ(text.size(), 44);
  Save("base64", text.ToUTF8() + "\n");
  EXPECT_EQ(program.Run("enc -d -aes-256-cbc -base64 -in base64 "
                        "-K 3031323334353637383961626364656630313233343536373839414243444546 "
                        "-iv 66656463626139383736353433323130"),
            "16 bytes of text");
  unistring const encrypted = text;
  EXPECT_FALSE(OpenSSL::DecryptData(text, key + 1, vector));
  EXPECT_FALSE(OpenSSL::DecryptData(text, key, "short"));
  EXPECT_EQ(text, encrypted);
  text.insert(10, u"\r\n ");
  EXPECT_TRUE(OpenSSL::DecryptData(text, key, vector));
  EXPECT_EQ(text, u"16 bytes of text");
  EXPECT_FALSE(OpenSSL::DecryptData(text = u"Łódź", key, vector));
}

TEST_F(OpenSSLTest, AsksForCertificatesAndKeepsTheirKeys) {
  UniversalPath const key = program.folder.Get("key"), request = program.folder.Get("request");
  EXPECT_FALSE(OpenSSL::GenerateNewCertificateRequest(key, request, u"CN=a", u""));
  EXPECT_FALSE(OpenSSL::GenerateNewCertificateRequest(key, request, u"CN=a=b", u"old"));
  EXPECT_FALSE(OpenSSL::GenerateNewCertificateRequest(key, request, u"XY=a", u"old"));
  EXPECT_FALSE(OpenSSL::GenerateNewCertificateRequest(key, key, u"CN=a", u"old"));
  EXPECT_FALSE(key.Exists() || request.Exists());
  ASSERT_TRUE(OpenSSL::GenerateNewCertificateRequest(key, request, u"CN=db.test/O=Łódź", u"old"));
  struct stat info {};
  ::stat(key.StdioPath().c_str(), &info);
  EXPECT_EQ(info.st_mode & 0777, 0600);
  EXPECT_EQ(program.Run("req -in request -noout -subject -nameopt utf8,sep_comma_plus,esc_ctrl -verify"),
            "Certificate request self-signature verify OK\nsubject=CN=db.test,O=Łódź\n");
  program.Run("x509 -req -in request -signkey key -passin pass:old -out certificate");

  // What can't be read stays as it is.
  EXPECT_FALSE(OpenSSL::ReEncryptPrivateKeyPemFile(key, key, u"wrong", u"new"));
  EXPECT_TRUE(OpenSSL::ReEncryptPrivateKeyPemFile(key, key, u"old", u"new"));
  UniversalPath const certificate = program.folder.Get("certificate");
  EXPECT_EQ(OpenSSL::VerifyPrivateKeyWithCertificate(key, certificate, u"new"), 0);
  EXPECT_EQ(OpenSSL::VerifyPrivateKeyWithCertificate(key, certificate, u""), kErrorWrongKey);
  EXPECT_EQ(OpenSSL::VerifyPrivateKeyWithCertificate(key, request, u"new"), kErrorNoCertificate);
  TestCertificate const other({});
  EXPECT_EQ(OpenSSL::VerifyPrivateKeyWithCertificate(key, Save("other", other.certificate), u"new"),
            kErrorOtherKey);

  UniversalPath const both = Save("both", program.Read("certificate") + program.Read("key"));
  EXPECT_FALSE(OpenSSL::convertPem2PKCS(certificate, program.folder.Get("p12"), u"new", u"p", u"name"));
  ASSERT_TRUE(OpenSSL::convertPem2PKCS(both, program.folder.Get("p12"), u"new", u"p", u"name"));
  program.Run("pkcs12 -in p12 -passin pass:p -nodes -out read");
  EXPECT_EQ(OpenSSL::VerifyPrivateKeyWithCertificate(program.folder.Get("read"), certificate, u""), 0);
}

TEST_F(OpenSSLTest, ChecksFilesBeforeServersUseThem) {
  TestCertificate const root({.name = "Root", .isAuthority = true});
  TestCertificate const middle({.name = "Middle", .issuer = &root, .isAuthority = true});
  TestCertificate const leaf({.issuer = &middle}), old({.issuer = &root, .daysLeft = -1}), own({});
  UniversalPath const none, roots = Save("roots", root.certificate), file = Save("leaf", leaf.certificate);
  UniversalPath const chain = Save("chain", root.certificate + middle.certificate);
  EXPECT_EQ(OpenSSL::VerifyPemFile(file, roots, chain), 0);
  EXPECT_EQ(OpenSSL::VerifyPemFile(file, none, Save("middle", middle.certificate)), 0);
  EXPECT_EQ(OpenSSL::VerifyPemFile(file, roots, none), kErrorUntrusted);
  EXPECT_EQ(OpenSSL::VerifyPemFile(file, none, none), kErrorUntrusted);
  EXPECT_EQ(OpenSSL::VerifyPemFile(Save("old", old.certificate), roots, none), kErrorCertificateExpired);
  EXPECT_EQ(OpenSSL::VerifyPemFile(Save("own", own.certificate), roots, none), kErrorSelfSigned);

  std::vector<OpenSSL::CertificatePtr> const pool = OpenSSL::LoadAllCertsFromPEMFile(chain);
  ASSERT_EQ(pool.size(), 2);
  std::vector<OpenSSL::CertificatePtr> sorted;
  EXPECT_TRUE(OpenSSL::sortIntermediateCAchain(OpenSSL::LoadCertFromPEMFile(file), pool, sorted));
  EXPECT_EQ(sorted, (std::vector{pool[1], pool[0]}));
  // Two that name each other.
  TestCertificate const a({.name = "Circle", .issuer = &middle, .isAuthority = true});
  TestCertificate const b({.name = "Middle", .issuer = &a, .isAuthority = true});
  sorted.clear();
  EXPECT_FALSE(OpenSSL::sortIntermediateCAchain(
      OpenSSL::LoadCertFromPEMFile(file),
      OpenSSL::LoadAllCertsFromPEMFile(Save("circle", a.certificate + b.certificate)), sorted));

  EXPECT_TRUE(OpenSSL::SaveAllCertsToPEMFile(file, pool));
  EXPECT_EQ(OpenSSL::LoadAllCertsFromPEMFile(file).size(), 3);
  std::string digest, same;
  EXPECT_TRUE(OpenSSL::GetFingerprint(file, digest) &&
              OpenSSL::GetFingerprint(program.folder.Get("leaf"), same));
  EXPECT_EQ(digest.size(), 20);
  EXPECT_TRUE(OpenSSL::IsRootCertificate(pool[0]) && !OpenSSL::IsRootCertificate(pool[1]));
  EXPECT_TRUE(OpenSSL::IsEmptySubjectName(nullptr) && !OpenSSL::IsForSSLServer(nullptr));
}

// Each of them can use the key that is there in the end, also after all have ended.
TEST(NewInstallationTest, ProcessesThatBeginTogetherMakeOneKey) {
  for (int round = 0; round < 4; ++round) {
    TestFolder const folder;
    auto const canUseKey = [&] {
      Directory::SetDirectory(2, Directory(folder.Get("shared/")));
      std::string password = OpenSSL::GetDefaultCertificatePassword();
      QNCertificateStore store(Directory(folder.Get("store/")), {},
                               unistringSecure(unistring::FromUTF8(password)));
      std::string pem;
      if (!store.Init() || !store.RegenerateDefaultPEMFiles() ||
          ReadWholeFile(store.GetSecurityCertFilePath(), pem) != 0)
        return false;
      BIO* const memory = BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size()));
      EVP_PKEY* const key = PEM_read_bio_PrivateKey(memory, nullptr, nullptr, password.data());
      BIO_free(memory);
      EVP_PKEY_free(key);
      return key != nullptr;
    };
    std::vector<pid_t> processes;
    for (int i = 0; i < 4; ++i) processes.push_back(StartProcess(canUseKey));
    for (pid_t const process : processes) EXPECT_EQ(WaitForProcess(process), 1);
    EXPECT_EQ(WaitForProcess(StartProcess(canUseKey)), 1);
  }
}

TEST_F(OpenSSLTest, FoldersFollowTheKindOfApplication) {
  auto const folder = [&](std::string const& name) { return Directory(program.folder.Get(name + "/")); };
  Directory::SetDirectory(0, folder("A/B/C/D"));
  Directory::SetDirectory(2, folder("Shared"));
  Directory::SetDirectory(13, folder("Data"));
  struct {
    int type;
    char16_t const* version;
    char const* path;
  } const cases[] = {{3, u"18.0.3", "A/B/C/CStore"},
                     {4, u"", "A/CStore"},
                     {0, u"18.0.3", "Shared/Quenlar/Quenlar Vex Tavrin/18.0"},
                     {5, u"", "Shared/Quenlar/iOS/Shared"},
                     {8, u"Pro 18.0.3.30", "Shared/Quenlar/Shared/18.0.3"}};
  for (auto const& [type, version, path] : cases) {
    EXPECT_EQ(OpenSSL::GetDefaultPemDirectory(type, version).GetPath(), folder(path).GetPath()) << path;
  }
  EXPECT_EQ(OpenSSL::GetDefaultOpenSSLInstalledFileImage().GetPath(), folder("A/B/C/D/OpenSSL").GetPath());

  UniversalPath const script = program.folder.Get("Data/Quenlar/Shared/18.0/uninstall.bat");
  for (char16_t const* const made : {u"/a/", u"/b/", u"/a/"}) OpenSSL::UninstallLog(8, u"18.0.3", made);
  std::string content;
  EXPECT_EQ(ReadWholeFile(script, content), 0);
  EXPECT_EQ(content,
            "del /f /q \"/a/root.pem\"\ndel /f /q \"/a/server.pem\"\ndel /f /q \"/a/certifiedroot.pem\"\n"
            "del /f /q \"/b/root.pem\"\ndel /f /q \"/b/server.pem\"\ndel /f /q \"/b/certifiedroot.pem\"\n");

  std::string const password = OpenSSL::GetDefaultCertificatePassword();
  EXPECT_EQ(password.size(), 16);
  EXPECT_EQ(OpenSSL::GetDefaultCertificatePassword(), password);
  for (int const number : {0, 2, 13}) Directory::SetDirectory(number, {});
}

}  // namespace

}  // namespace Velmar
