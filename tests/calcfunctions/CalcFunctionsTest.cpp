#include "vaultine/calcfunctions/DBCalcFunctions.h"

#include <new>

#include "../calc/Formula.h"
#include "../support/FewAddresses.h"
#include "../support/OpenSSLProgram.h"
#include "../support/ProgramLocale.h"
#include "../support/Sanitized.h"
#include "../values/Cases.h"
#include "support/Thread.h"
#include "vaultine/calc/DBOpcodes.h"

namespace Velmar {
namespace {

class FunctionTables : public ::testing::TestWithParam<char const*> {
protected:
  static void SetUpTestSuite() { InstallCalcFunctions(); }
};

TEST_P(FunctionTables, GiveTheirValues) {
  ProgramLocale const locale;
  for (auto const& row : ReadCases(GetParam(), 3)) {
    SCOPED_TRACE(row[0].ToUTF8());
    Formula const formula(row[0]);
    EXPECT_EQ(formula.error.GetCode(), 0) << "at " << formula.begin;
    if (!formula.tree) continue;
    DBError error;
    std::string shown = formula.Show(error);
    std::erase(shown, '\n');  // of pairs that end lines
    EXPECT_EQ(shown, row[1].ToUTF8());
    EXPECT_EQ(error == 0 ? "" : std::to_string(error.GetCode()), row[2].ToUTF8());
  }
}
INSTANTIATE_TEST_SUITE_P(
    , FunctionTables, ::testing::Values("functions_bytes.txt", "functions_json.txt", "functions_texts.txt"),
    [](auto const& info) { return std::string(info.param + 10, std::string_view(info.param).size() - 14); });

// Everything that leaves the engine can be read by others, and theirs by it.
class CryptFunctions : public ::testing::Test {
protected:
  static void SetUpTestSuite() { InstallCalcFunctions(); }
  // The value of a formula in which {name} stands for the content of a file.
  std::string Solve(std::string formula) {
    for (std::size_t at; (at = formula.find('{')) != std::string::npos;) {
      std::size_t const end = formula.find('}', at);
      std::string text = openssl.Read(formula.substr(at + 1, end - at - 1));
      for (std::size_t line; (line = text.find('\n')) != std::string::npos;) text.replace(line, 1, "¶");
      formula.replace(at, end - at + 1, '"' + text + '"');
    }
    std::string const shown = Formula(formula).Show();
    return shown.size() > 1 && shown[0] == '"' ? shown.substr(1, shown.size() - 2) : shown;
  }
  OpenSSLProgram openssl;
};

TEST_F(CryptFunctions, SignAsOpenSSLDoes) {
  openssl.Run("genrsa -out key.pem 2048");
  openssl.Run("rsa -in key.pem -pubout -out public.pem");
  openssl.Run("rsa -in key.pem -RSAPublicKey_out -out older.pem");
  openssl.Run("pkcs8 -topk8 -in key.pem -passout pass:secret -out locked.pem");
  openssl.Write("data", "abc");
  for (std::string const digest : {"MD5", "SHA1", "SHA224", "SHA256", "SHA384", "SHA512"}) {
    SCOPED_TRACE(digest);
    std::string const named = "\"abc\"; \"" + digest + "\"; ";
    openssl.Write("ours", Bytes(Solve("HexEncode(CryptGenerateSignature(" + named + "{key.pem}; \"\"))")));
    openssl.Run("dgst -" + digest + " -verify public.pem -signature ours data");
    openssl.Run("dgst -" + digest + " -sign key.pem -out theirs data");
    std::string const theirs = "; HexDecode(\"" + Digits(openssl.Read("theirs")) + "\"; \"a\"))";
    for (char const* key : {"{public.pem}", "{older.pem}"})
      EXPECT_EQ(Solve("CryptVerifySignature(" + named + key + theirs), "1");
    EXPECT_EQ(Solve("CryptVerifySignature(\"abd\"; \"" + digest + "\"; {public.pem}" + theirs), "0");
  }
  std::string const locked = "CryptGenerateSignature(\"a\"; \"MDC2\"; {locked.pem}; \"";
  EXPECT_EQ(Solve("CryptVerifySignature(\"a\"; \"MDC2\"; {public.pem}; " + locked + "secret\"))"), "1");
  EXPECT_EQ(Solve("HexEncode(" + locked + "wrong\"))"), Solve("HexEncode(\"?\")"));
}

// GCM without its tag is a counter that begins at 2.
TEST_F(CryptFunctions, EncryptInTheFormOfFiles) {
  std::string const sealed = Bytes(Solve("HexEncode(CryptEncrypt(\"abc\"; \"key\"))"));
  std::string const derived = openssl.Run(
      "kdf -keylen 64 -kdfopt digest:SHA1 -kdfopt pass:key -kdfopt hexsalt:" + Digits(sealed.substr(0, 4)) +
      " -kdfopt iter:15 -kdfopt pkcs5:1 PBKDF2");
  std::string digits;
  std::copy_if(derived.begin(), derived.end(), std::back_inserter(digits), ::isxdigit);
  ASSERT_EQ(digits.size(), 128u) << derived;
  openssl.Write("sealed", sealed.substr(4));
  openssl.Run("enc -d -aes-128-ctr -in sealed -out open -K " + digits.substr(0, 32) + " -iv " +
              digits.substr(96, 24) + "00000002");
  std::string const open = openssl.Read("open");
  ASSERT_GE(open.size(), 68u);
  EXPECT_EQ(open.size(), 68u + (open[16] & 15));
  EXPECT_EQ(open.substr(17, 18), std::string("\1\0\0JD12\0\0\0\0\0\0\0\3abc", 18));
  EXPECT_EQ(open[35], 32);
}

// Large values go through in pieces, and damaged ones are refused wherever the damage is.
TEST_F(CryptFunctions, RefuseDamagedData) {
  std::string const large =
      "Let(text = Substitute(\"0000000000\"; \"0\"; Substitute(\"0000000000\"; \"0\"; "
      "Substitute(\"0000000000\"; \"0\"; \"" +
      std::string(300, 'a') + "\"))); ";
  EXPECT_EQ(Solve(large + "Exact(CryptDecryptBase64(CryptEncryptBase64(text; 1); 1); text))"), "true");
  EXPECT_EQ(Solve(large + "Exact(Base64Decode(Base64Encode(text)); text))"), "true");
  std::string const sealed = Bytes(Solve("HexEncode(CryptEncrypt(\"abc\"; \"key\"))"));
  for (std::size_t at = 0; at < 72; ++at) {
    std::string damaged = sealed;
    damaged[at] = static_cast<char>(damaged[at] ^ 0x80);
    for (std::string const& bytes : {damaged, sealed.substr(0, at)}) {
      if (!bytes.empty()) {
        EXPECT_EQ(Solve("CryptDecrypt(HexDecode(\"" + Digits(bytes) + "\"; \"a\"); \"key\")"), "?") << at;
      }
    }
  }
}

// Neither depth nor size takes the process with it.
TEST(JsonFunctions, TakeLargeTexts) {
  InstallCalcFunctions();
  auto const get = [](std::string const& json, char const* key) {
    DBDataArg values[] = {DBDataArg(), DBDataArg()};
    values[0].SetText(unistring::FromUTF8(json), nullptr);
    values[1].SetText(unistring::FromASCII(key), nullptr);
    DBExpressionEnv const env;
    EXPECT_EQ(DBOpcodes::Find(3501)->function({values, 2, env, FixPt::kDefaultPrecision}), 0);
    return values[0].GetText(nullptr).AsUnistring().ToUTF8();
  };
  EXPECT_EQ(get(std::string(100'000, '[') + std::string(100'000, ']'), "0").substr(0, 2), "? ");
  EXPECT_EQ(get(std::string(900, '[') + "5" + std::string(900, ']'), "[0][0]").size(), 2 * 898 + 1u);
  std::string large = "[";
  while (large.size() < 20'000'000) large += "\"" + std::string(9990, 'x') + "\",";
  EXPECT_EQ(get(large + "7]", "2002"), "7");

  std::string const set = "JsonSetElement(\"{}\"; Substitute(Substitute(\"0000000000\"; \"0\"; \"" +
                          std::string(100, '1') + "\"); \"1\"; \"a.\"); 1; JSONNumber)";
  EXPECT_EQ(Formula("Left(" + set + "; 2)").Show(), "\"? \"");
}

#ifndef VELMAR_SANITIZED
// Else it would be stored as the value.
TEST(JsonFunctions, SayThatThereIsNoMemory) {
  InstallCalcFunctions();
  constexpr std::size_t kSize = 8 << 20, kStep = 2 << 20;
  DBExpressionEnv const env;
  DBError error = kErrorOutOfMemory;
  for (std::size_t i = 0; error != 0; ++i) {
    DBDataArg values[] = {DBDataArg(), DBDataArg()};
    std::string const content(kSize, static_cast<char>('a' + i % 26));
    values[0].SetText(unistring::FromUTF8("[\"" + content + "\"]"), nullptr);
    values[1].SetText(u"0", nullptr);
    try {
      FewAddresses const few(i * kStep);
      error = DBOpcodes::Find(3501)->function({values, 2, env, FixPt::kDefaultPrecision});
    } catch (std::bad_alloc const&) {
      error = kErrorOutOfMemory;
    }
    if (error == 0) {
      EXPECT_EQ(values[0].GetText(nullptr).GetLength(), kSize) << i;
    }
  }
}
#endif

// Nor do threads with a small stack, which read what isn't nested that deep.
TEST(JsonFunctions, TakeNoMoreThanTheStack) {
  InstallCalcFunctions();
  struct Worker : Thread {
    void Main() override {
      for (int const levels : {40, 990}) {
        std::string json = "1";
        for (int i = 0; i < levels; ++i) json = "{\\\"a\\\":" + json + "}";
        shown.push_back(Formula("Left(JSONGetElement(\"" + json + "\"; \"a\"); 2)").Show());
      }
    }
    std::vector<std::string> shown;
  } thread;
  thread.SetStackSize(384 << 10);
  ASSERT_TRUE(thread.Start());
  thread.Wait();
  EXPECT_EQ(thread.shown, (std::vector<std::string>{"\"{\"\"", "\"? \""}));
}

}  // namespace
}  // namespace Velmar
