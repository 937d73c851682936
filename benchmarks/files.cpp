// Encryption beside the same ciphers of OpenSSL over the same pages; copying, verifying and compacting a file beside `cp` of
// the same bytes. Whatever writes waits for the disk.
#include <openssl/evp.h>
#include <openssl/params.h>
#include <openssl/rand.h>
#include <unistd.h>

#include <chrono>
#include <cstring>
#include <filesystem>
#include <string>

#include "Benchmark.h"
#include "DBFile.h"
#include "HBEncryptionHandler.h"
#include "HBPosition.h"
#include "support/Thread.h"
#include "vaultine/storage/HBEngine.h"

using namespace Velmar;

namespace {

constexpr int kBlock = 4096;
constexpr std::uint32_t kValues = 1000000;
constexpr std::uint32_t kValueSize = 100;

// --- Encryption --------------------------------------------------------------------------------------------

class Pages {
public:
  // 64 pages of 4096 bytes, or 256 KB, make one pass.
  static constexpr int kCount = 64;
  unsigned char* operator[](int page) noexcept { return mBytes[page]; }

private:
  alignas(64) unsigned char mBytes[kCount][kBlock] = {};
};

// AES-256 in CBC mode and half an HMAC-SHA-256, with a new vector for each page.
class Peer {
public:
  // The key is set here once; ComputeTag later starts anew with a null key, which keeps it. The
  // members are built in the order of their declaration, so mMac is there when mTag needs it.
  Peer()
      : mCipher(EVP_CIPHER_CTX_new()),
        mMac(EVP_MAC_fetch(nullptr, "HMAC", nullptr)),
        mTag(EVP_MAC_CTX_new(mMac)) {
    char digest[] = "SHA256";
    OSSL_PARAM const parameters[] = {OSSL_PARAM_construct_utf8_string("digest", digest, 0),
                                     OSSL_PARAM_construct_end()};
    Check(EVP_MAC_init(mTag, mKey, sizeof mKey, parameters) == 1, "no HMAC");
  }
  ~Peer() {
    EVP_CIPHER_CTX_free(mCipher);
    EVP_MAC_CTX_free(mTag);
    EVP_MAC_free(mMac);
  }
  // Lays a page out in three parts: bytes 0 to 4063 are encrypted in place, 4064 to 4079 hold the
  // vector, and 4080 to 4095 the tag. The tag is computed last, because it covers the other two.
  void Encrypt(unsigned char* block) {
    unsigned char* const vector = block + kBlock - 32;
    RAND_bytes(vector, 16);
    int length = 0;
    EVP_EncryptInit_ex(mCipher, EVP_aes_256_cbc(), nullptr, mKey, vector);
    EVP_CIPHER_CTX_set_padding(mCipher, 0);
    EVP_EncryptUpdate(mCipher, block, &length, block, kBlock - 32);
    std::memcpy(block + kBlock - 16, ComputeTag(block), 16);
  }
  void Decrypt(unsigned char* block) {
    // The tag covers the encrypted bytes, so it has to be compared before they are decrypted in
    // place.
    Check(std::memcmp(block + kBlock - 16, ComputeTag(block), 16) == 0, "the peer's page was changed");
    int length = 0;
    EVP_DecryptInit_ex(mCipher, EVP_aes_256_cbc(), nullptr, mKey, block + kBlock - 32);
    // With padding on, OpenSSL would hold back the last block until a final call. The 4064 bytes
    // are 254 whole blocks of 16, so none is needed.
    EVP_CIPHER_CTX_set_padding(mCipher, 0);
    EVP_DecryptUpdate(mCipher, block, &length, block, kBlock - 32);
  }

private:
  unsigned char const* ComputeTag(unsigned char const* block) {
    std::size_t length = 0;
    EVP_MAC_init(mTag, nullptr, 0, nullptr);  // the same key again
    // Covers the first 4080 bytes, the encrypted ones and the vector, but not the tag itself. The
    // digest has 32 bytes, of which the callers use the first 16. The next call overwrites it.
    EVP_MAC_update(mTag, block, kBlock - 16);
    EVP_MAC_final(mTag, mDigest, &length, sizeof mDigest);
    return mDigest;
  }
  unsigned char mKey[32] = {7};
  EVP_CIPHER_CTX* mCipher;
  EVP_MAC* mMac;
  EVP_MAC_CTX* mTag;
  unsigned char mDigest[32];
};

void CompareEncryption() {
  HBEncryptionInfo info;
  // Makes the key once, outside the measured work.
  info.GenerateWithUserKeyAndType(u"benchmark", HBEncryptionInfo::kAES256, HBEncryptionInfo::kFromPassPhrase);
  Pages pages;
  Peer peer;
  // Turns work on one page into a pass over all of them. The pages are shared and not refilled, so
  // a pass encrypts whatever the one before left there.
  auto const each = [&](auto&& work) {
    return [&pages, work] {
      for (int i = 0; i < Pages::kCount; ++i) work(pages[i]);
    };
  };
  auto const encrypt = [&](unsigned char* page) {
    Check(HBEncryptionHandler::EncryptPage(HBEncryptionInfo::kAES256, page, kBlock, 1, info) == 0,
          "can't encrypt");
  };
  CompareWithPeer("encrypt_pages", "openssl", Pages::kCount, each(encrypt),
                  each([&](unsigned char* page) { peer.Encrypt(page); }));
  // Decrypting needs a page that was just encrypted and can't be repeated by itself, so the two
  // are measured together.
  auto const both = [&](unsigned char* page) {
    encrypt(page);
    Check(HBEncryptionHandler::DecryptPage(HBEncryptionInfo::kAES256, page, kBlock, 1, info) == 0,
          "can't decrypt");
  };
  CompareWithPeer("encrypt_and_decrypt_pages", "openssl", Pages::kCount, each(both),
                  each([&](unsigned char* page) {
                    peer.Encrypt(page);
                    peer.Decrypt(page);
                  }));
}

// --- Whole files -------------------------------------------------------------------------------------------

template <class Work>
double Measure(Work&& work) {
  auto const start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count();
}

class Files {
public:
  // Makes "full" with a million values of 100 bytes, and "thin" as a copy that keeps one value in
  // ten.
  Files() {
    std::filesystem::create_directories(mFolder);
    DBFile file(PathOf("full"), nullptr);
    Check(file.CreateOpen() == 0, "can't create a file");
    HBPosition at(&file, HBKey<2>(5));
    char value[kValueSize];
    for (std::uint32_t i = 1; i <= kValues; ++i) {
      // Only the low byte of the number is used, so value 257 is filled with 1 again.
      std::memset(value, static_cast<int>(i), sizeof value);
      at.Put(HBSerialKey<9>(i), value, kValueSize);
    }
    // Closed before it is copied, so that the copy holds all that was put in.
    Check(file.Close() == 0, "can't close the file");
    std::filesystem::copy_file(NameOf("full"), NameOf("thin"));
    DBFile thin(PathOf("thin"), nullptr);
    Check(thin.Open(File::kPermissionReadWrite) == 0, "can't open the file");
    at.SetAnchor(&thin, HBKey<2>(5));
    for (std::uint32_t i = 1; i <= kValues; ++i) {
      // Keeps 10, 20 and so on up to 1,000,000: 100,000 values stay and 900,000 go, which leaves
      // compacting much to do.
      if (i % 10 != 0) at.Delete(HBSerialKey<9>(i));
    }
    Check(thin.Close() == 0, "can't close the file");
  }
  ~Files() { std::filesystem::remove_all(mFolder); }

  double Cp(std::string const& name) {
    return Measure([&] {
      std::string const to = NameOf("cp");
      // Without --reflink=never, cp may share the blocks on some file systems instead of copying
      // the bytes. The sync makes it wait for the disk, as our side does.
      Check(std::system(("cp --reflink=never " + NameOf(name) + " " + to + " && sync " + to).c_str()) == 0,
            "no cp");
    });
  }
  double Copy() {
    // Clears away the copy of the round before, outside the measured time. In the first round
    // there is none, which is no error.
    std::filesystem::remove(NameOf("copy"));
    DBFile file(PathOf("full"), nullptr);
    Check(file.Open(File::kPermissionReadWrite) == 0, "can't open the file");
    double const time = Measure([&] {
      Check(file.Copy(PathOf("copy"), nullptr, false) == 0, "can't copy");
      // The time includes bringing the copy to the disk, as in Cp.
      Check(std::system(("sync " + NameOf("copy")).c_str()) == 0, "no sync");
    });
    Check(file.Close() == 0, "can't close the file");
    return time;
  }
  double Verify() {
    DBFile file(PathOf("full"), nullptr);
    Check(file.Open(File::kPermissionRead) == 0, "can't open the file");
    double const time = Measure([&] { Check(file.Verify(nullptr) == 0, "the file is damaged"); });
    Check(file.Close() == 0, "can't close the file");
    return time;
  }
  double Compact() {
    // Compacting changes the file, so each round starts from a fresh copy of "thin", made before
    // the clock starts.
    std::filesystem::copy_file(NameOf("thin"), NameOf("compact"),
                               std::filesystem::copy_options::overwrite_existing);
    DBFile file(PathOf("compact"), nullptr);
    Check(file.Open(File::kPermissionReadWrite) == 0, "can't open the file");
    double const time = Measure([&] {
      std::uint32_t freed = 0;
      Check(file.MergeBlocks(freed) == 0 && file.Flush() == 0, "can't compact");
    });
    Check(file.Close() == 0, "can't close the file");
    return time;
  }

private:
  std::string NameOf(std::string const& name) const { return (mFolder / name).string(); }
  UniversalPath PathOf(std::string const& name) const {
    return UniversalPath(unistring::FromUTF8(NameOf(name)));
  }
  std::filesystem::path const mFolder =
      std::filesystem::temp_directory_path() / ("vaultine_bench_" + std::to_string(::getpid()));
};

void CompareFiles() {
  // Few rounds, as each one works through whole files.
  constexpr int kRounds = 5;
  Files files;
  struct Row {
    char const* name;
    char const* file;  // that the peer copies
    double (Files::*work)();
  } const rows[] = {{"copy_file_at_work", "full", &Files::Copy},
                    {"verify_file", "full", &Files::Verify},
                    {"compact_file", "thin", &Files::Compact}};
  for (Row const& row : rows) {
    std::vector<double> ours, theirs, ratios;
    for (int round = 0; round < kRounds; ++round) {
      // Ours and cp take turns, and the ratio is taken within a round, so a slow spell of the disk
      // weighs on both sides of it.
      ours.push_back((files.*row.work)());
      theirs.push_back(files.Cp(row.file));
      ratios.push_back(theirs.back() / ours.back());
    }
    PrintRow(row.name, "cp", Median(ours), Median(theirs), Median(ratios));
  }
}

}  // namespace

int main() {
  // Thread support comes up before the engine and goes down after it. The files live inside
  // CompareFiles, so they are closed before the engine shuts down.
  Thread::InitializeSupport();
  HBEngine::Startup(true, 256 << 10, nullptr, false, false);
  CompareEncryption();
  CompareFiles();
  HBEngine::Shutdown();
  Thread::ShutdownSupport();
}
