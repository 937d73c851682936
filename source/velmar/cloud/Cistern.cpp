#include <algorithm>
#include <cmath>

#include "CloudFactory.h"
#include "OpenSSL.h"
#include "cloud/CisternAccess.h"
#include "cloud/CloudService.h"
#include "support/Clock.h"
#include "support/Debug.h"
#include "support/Digest.h"
#include "support/Encoding.h"
#include "support/File.h"
#include "support/Thread.h"
#include "support/Unicode.h"

namespace Velmar {

namespace {

constexpr std::string_view kDrives = "/machine/mgmt-cistern/cistern-drives/";

CloudAnswer AskDrive(std::string const& drive, char const* what, Json::Value const& body) {
  return AskCloudService({.method = WebServiceRequestor::kPost,
                          .path = std::string(kDrives) + drive + what,
                          .body = body,
                          .service = CloudFactory::sCisternName});
}

}  // namespace

std::shared_ptr<Cistern> CloudFactory::GetCistern(std::string const& driveID, std::string const& second,
                                                  std::string const& third, std::string const& signingKey,
                                                  UniversalPath const& rootPath, bool useHTTPS, bool verify) {
  return std::shared_ptr<Cistern>(
      new Cistern(driveID, second, third, signingKey, rootPath, useHTTPS, verify));
}

Cistern::Cistern(std::string const& driveID, std::string const& second, std::string const& third,
                 std::string const& signingKey, UniversalPath const& rootPath, bool useHTTPS, bool verify)
    : mDriveID(driveID),
      mSecond(second),
      mThird(third),
      mSigningKey(signingKey),
      mUseHTTPS(useHTTPS),
      mVerify(verify),
      mRootPath(rootPath),
      mLent(static_cast<std::uint64_t>(CurrentTime())) {}

Cistern::~Cistern() { SecureClear(mSigningKey); }

Error Cistern::GetBase64EncodedSignature(std::string const& text, std::string const& privateKey,
                                         std::string& signature) {
  std::string bytes;
  if (int const code = OpenSSL::SignWithKeyString(text, privateKey, bytes); code != 0) return code;
  return ConversionUtils::ConvertToBase64(bytes, signature);
}

Error Cistern::Connect() {
  std::lock_guard const lock(mMutex);
  if (mAccess) return 0;
  auto access = std::make_unique<Access>();
  Error const error = Borrow(*access);
  if (error == 0) mAccess = std::move(access);
  return error;
}

// The cloud lends a key to the store for a request that this machine has signed.
Error Cistern::Borrow(Access& access) const {
  Json::Value content, body;
  content["DurationSeconds"] = CloudFactory::sAccessTokenTimeoutSecs;
  content["Resource_ID"] = mDriveID;
  Json::StreamWriterBuilder compact;
  compact["indentation"] = "";
  std::string signature;
  if (Error const error =
          GetBase64EncodedSignature(Json::writeString(compact, content), mSigningKey, signature);
      error != 0)
    return error;
  body["Content"] = content;
  body["Signature"] = signature;
  CloudAnswer const answer = AskDrive(mDriveID, "/drivetoken", body);
  if (answer.error != 0) return answer.error;
  bool isWhole = answer.IsGood();
  for (char const* const name :
       {"accessKeyId", "secretAccessKey", "sessionToken", "region", "bucketName", "path"})
    isWhole = isWhole && MemberOf(answer.data, name).isString();
  if (!isWhole) {
    DebugPrint(65) << "Cistern::Connect() cannot verify the return JSON ";
    return kErrorUnverifiedReply;
  }
  access.store = {TextOf(answer.data, "region"),       TextOf(answer.data, "bucketName"),
                  TextOf(answer.data, "accessKeyId"),  TextOf(answer.data, "secretAccessKey"),
                  TextOf(answer.data, "sessionToken"), mUseHTTPS};
  access.root = TextOf(answer.data, "path");
  return 0;
}

Cistern::Loan::Loan(Cistern& cistern) : mCistern(cistern) {
  std::lock_guard const lock(cistern.mMutex);
  if (cistern.mIdle.empty()) {
    mStore = std::make_unique<ObjectStore>(
        cistern.mAccess->store, [&cistern](ObjectStore::Access& expired) { return Renew(cistern, expired); });
  } else {
    mStore = std::move(cistern.mIdle.back());
    cistern.mIdle.pop_back();
    mStore->SetAccess(cistern.mAccess->store);  // another one may have renewed it
  }
}

Cistern::Loan::~Loan() {
  std::lock_guard const lock(mCistern.mMutex);
  mCistern.mIdle.push_back(std::move(mStore));
}

// Another thread may have borrowed anew already.
bool Cistern::Loan::Renew(Cistern& cistern, ObjectStore::Access& expired) {
  auto const takeNew = [&] {
    std::lock_guard const lock(cistern.mMutex);
    std::string const former = std::exchange(expired, cistern.mAccess->store).sessionToken;
    return expired.sessionToken != former;
  };
  if (takeNew()) return true;
  auto const now = static_cast<std::uint64_t>(CurrentTime());
  Access access;
  if (cistern.Borrow(access) != 0) return false;  // what the store has said is the reason
  {
    std::lock_guard const lock(cistern.mMutex);
    cistern.mAccess->store = access.store;
  }
  cistern.mLent = now;
  cistern.mIsTokenExpired = false;
  return takeNew();
}

bool Cistern::IsExpired() const {
  return mIsTokenExpired || GetRemainingSecondsBeforeExpiration() < CloudFactory::sGraceTimeSecs;
}

double Cistern::GetRemainingSecondsBeforeExpiration() const {
  double const age = static_cast<double>(static_cast<std::uint64_t>(CurrentTime()) - mLent);
  return std::max(0.0, CloudFactory::sAccessTokenTimeoutSecs - age);
}

void Cistern::ProcessError(std::string const& name) {
  if (name != "ExpiredToken") return;
  DebugPrint(65)
      << "Cistern::ProcessError() get ExpiredToken error and set the token expired flag to renew the "
         "credentials. ";
  mIsTokenExpired = true;
}

Error Cistern::Fail(Loan& store, char const* what, std::string const& key, int code) {
  ObjectStore::Failure const& failure = store->GetFailure();
  ProcessError(failure.name);
  DebugPrint(65) << "Cistern::" << what << "() failed for " << key << ", error = " << failure.name << " "
                 << failure.message;
  return code;
}

// What was just stored may not be seen at once.
Error Cistern::Retry(std::uint32_t retries, char const* what, std::string const& key,
                     std::function<Error(ObjectStore&)> const& ask) {
  constexpr std::uint32_t kPause = 200;  // milliseconds
  Loan store(*this);
  for (std::uint64_t attempt = 0; ask(*store) != 0; ++attempt) {
    bool const isMissing = store->GetFailure().name == "NoSuchKey";
    if (!isMissing || attempt == retries) {
      return Fail(store, what, key, isMissing ? kErrorObjectNotReady : kErrorStoreFailed);
    }
    Thread::Sleep(kPause);
  }
  return 0;
}

// --- The drive's size --------------------------------------------------------------------------------------

Error Cistern::GetDriveSizeAndUsedSize(std::int64_t& used, std::int64_t& size) {
  used = size = 0;
  Json::Value body;
  std::string signature;
  if (Error const error = GetBase64EncodedSignature(mDriveID, mSigningKey, signature); error != 0)
    return error;
  body["Signature"] = signature;
  CloudAnswer const answer = AskDrive(mDriveID, "/drivesize", body);
  if (answer.error != 0) return answer.error;
  Json::Value const bought = MemberOf(answer.data, "Drive_Size"), taken = MemberOf(answer.data, "Drive_Used");
  if (!answer.IsGood() || !bought.isInt64() || !taken.isInt64()) {
    DebugPrint(65) << "Cistern::GetDriveSizeAndUsedSize() cannot verify the return JSON";
    return kErrorUnverifiedReply;
  }
  used = taken.asInt64();
  size = bought.asInt64();
  return 0;
}

Error Cistern::GetDriveFreeSpaceInBytes(std::int64_t& freeBytes, bool useCache) {
  constexpr double kGiB = 1 << 30, kMayFill = 1.1;
  freeBytes = useCache ? mFreeBytes.load() : 0;
  if (freeBytes != 0) return 0;
  std::int64_t used = 0, size = 0;
  if (Error const error = GetDriveSizeAndUsedSize(used, size); error != 0) return error;
  double const left = static_cast<double>(size) * kGiB * kMayFill - static_cast<double>(used);
  if (left < 0) DebugPrint(65) << "Cistern::GetDriveFreeSpaceInBytes() got wrong values" << left;
  mFreeBytes = freeBytes = static_cast<std::int64_t>(std::max(left, 0.0));
  return 0;
}

// --- Keys and addresses ------------------------------------------------------------------------------------

std::string Cistern::GetRootFolder(FolderType type) const {
  std::string const* const folders[] = {&sDatabaseFolder, &sContainerFolder, &sRedoFolder, &sConfigFolder};
  return mAccess->root + (type >= 0 && type <= kConfigFolder ? *folders[type] : "");
}

Error Cistern::GetKey(UniversalPath const& path, FolderType type, std::string& key) {
  if (Error const error = Connect(); error != 0) return error;
  std::string relative;
  if (!path.GetCommandLineFormat().ConvertToStdString(relative, Unicode::kUTF8)) return kErrorPathEncoding;
  key = GetRootFolder(type) + (relative.starts_with('/') ? "" : "/") + relative;
  return 0;
}

// So that "Sales" is not also "Sales2".
Error Cistern::GetFolderKey(UniversalPath const& folder, FolderType type, std::string& key) {
  Error const error = GetKey(folder, type, key);
  if (error == 0 && !key.ends_with('/')) key += '/';
  return error;
}

UniversalPath Cistern::URLEncode(UniversalPath const& path) {
  UniversalPath encoded = path;
  for (std::uint32_t i = 0; i < path.CountPathElements(); ++i)
    encoded.SetPathElement(i, unistring::FromASCII(path.GetPathElement(i).ConvertToUTF8URL()));
  encoded.SetName(unistring::FromASCII(path.GetName().ConvertToUTF8URL()));
  return encoded;
}

std::string Cistern::DecodeAWSKey(std::string const& key) {
  unistring text = unistring::FromUTF8(key);
  text.ConvertFromXMLEntities();
  return text.ToUTF8();
}

Error Cistern::GetContainerURL(UniversalPath const& path, std::string const& secret, bool withSSE,
                               unistring& url) {
  constexpr int kSeconds = 3600;
  UniversalPath relative = path;
  relative.SetRelativeTo(mRootPath);
  std::string key;
  if (Error const error = GetKey(relative, kContainerFolder, key); error != 0) return error;
  if (withSSE) return GetCisternDownloadPresignedURL(key, secret, url);
  url = unistring::FromUTF8(Loan(*this)->Presign(key, kSeconds, {}));
  return 0;
}

Error Cistern::GetCisternDownloadPresignedURL(std::string const& key, std::string const& secret,
                                              unistring& url) {
  if (!mUseHTTPS) return kErrorNoTLS;  // whoever used it would send the key in the clear
  if (Error const error = Connect(); error != 0) return error;
  ObjectStore::CustomerKey customer;
  if (Error const error = GetAES256EncryptionKey(secret, customer.key, customer.md5); error != 0)
    return error;
  std::string text = Loan(*this)->Presign(key, CloudFactory::sAccessTokenTimeoutSecs, customer);
  text += ';' + sSSECustomAlgorithmHeader + "=AES256;" + sSSECustomKeyHeader + '=' + customer.key + ';' +
          sSSECustomKeyMD5Header + '=' + customer.md5;
  url = unistring::FromUTF8(text);
  return 0;
}

Error Cistern::GetCisternDownloadPresignedURL(UniversalPath const& key, std::string const& secret,
                                              unistring& url) {
  std::string text;
  if (!key.GetCommandLineFormat().ConvertToStdString(text, Unicode::kUTF8)) return kErrorEncoding;
  return GetCisternDownloadPresignedURL(text, secret, url);
}

Error Cistern::GetCisternURLAndHeaders(unistring const& input, unistring& url,
                                       std::vector<HTTPHeader>& headers) {
  std::vector<unistring> const pieces = input.Tokenize(u";");
  url = pieces.empty() ? input : pieces[0];
  for (std::size_t i = 1; i < pieces.size(); ++i) {
    std::string piece;
    if (!pieces[i].ConvertToStdString(piece, Unicode::kUTF8)) return kErrorPathEncoding;
    std::size_t const equals = piece.find('=');
    if (equals == piece.npos) {
      DebugPrint(65) << "invalid URL header ";
      return kErrorBadURLHeader;
    }
    headers.emplace_back(piece.substr(0, equals), piece.substr(equals + 1));
  }
  return 0;
}

// --- Encryption --------------------------------------------------------------------------------------------

Error Cistern::GetAES256EncryptionKey(std::string const& secret, std::string& keyBase64,
                                      std::string& keyMD5Base64) {
  SHA256Context context;
  context.Update(secret.data(), secret.size());
  SHA256 key = context.Get();
  std::string const bytes(reinterpret_cast<char const*>(key.GetBytes()), SHA256::kSize);
  CRCContext digest;
  digest.Update(bytes.data(), bytes.size());
  CRC const md5 = digest.Get();
  Error error = ConversionUtils::ConvertToBase64(bytes, keyBase64);
  error.Set(ConversionUtils::ConvertToBase64({reinterpret_cast<char const*>(md5.GetBytes()), CRC::kSize},
                                             keyMD5Base64));
  key.Clear();
  return error;
}

Error GetCustomerKey(std::string const& secret, bool usesHTTPS, ObjectStore::Key& key) {
  if (secret.empty()) return 0;
  if (!usesHTTPS) return kErrorNoTLS;  // it would travel in the clear
  key.emplace();
  return Cistern::GetAES256EncryptionKey(secret, key->key, key->md5);
}

Error Cistern::EncryptAndDecryptionText(std::string const& text, unistring const& key, std::string& result,
                                        bool encrypt) {
  constexpr std::size_t kLongest = 4096, kPadding = 16, kKeyLength = 32;
  std::size_t const longest = encrypt ? kLongest : kLongest + kPadding;
  if (text.size() > longest) {
    DebugPrint(65) << "Cistern::EncryptAndDecryptionText() the size = " << text.size()
                   << " of the input text is bigger than the allowed size: " << longest << ". ";
    return kErrorBadReply;
  }
  std::string secret = key.ToUTF8(), bytes = text;
  if (key.size() < kKeyLength) secret.append(kKeyLength - key.size(), '*');
  Error const error = EncryptDecryptContainerDataByChunk(bytes, secret, 2, encrypt, nullptr);
  SecureClear(secret);
  if (error == 0) result = bytes;
  SecureClear(bytes);
  return error;
}

Error Cistern::EncryptDecryptContainerDataByChunk(std::string& data, std::string const& key, char type,
                                                  bool encrypt, ChunkBufferInfo* chunk) {
  if (key.empty()) return kErrorEmpty;
  return (encrypt ? EncryptBufferAES : DecryptBufferAES)(type, data, key.data(), key.size(), chunk);
}

Error Cistern::EncryptDataAndSaveToFileByChunk(std::string data, File& file, std::string const& key,
                                               char type, std::int64_t offset, std::int64_t& newOffset,
                                               ChunkBufferInfo* chunk) {
  std::uint32_t count = 0;
  Error error = EncryptDecryptContainerDataByChunk(data, key, type, true, chunk);
  if (error == 0) error = file.Write(data.data(), static_cast<std::uint32_t>(data.size()), offset, count);
  newOffset = offset + count;
  return error;
}

}  // namespace Velmar
