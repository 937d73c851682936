#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "support/Export.h"
#include "support/Unistring.h"

namespace Velmar {

// A line of an HTTP head. Names keep their letter case, which counts nothing.
class VELMAR_EXPORT HTTPHeader {
public:
  static inline std::string const kAccept = "Accept";
  static inline std::string const kAcceptEncoding = "Accept-Encoding";
  static inline std::string const kAcceptRanges = "Accept-Ranges";
  static inline std::string const kApplicationFormUrlEncoded = "application/x-www-form-urlencoded";
  static inline std::string const kApplicationJson = "application/json";
  static inline std::string const kApplicationJsonUTF8 = "application/json; charset = utf8";
  static inline std::string const kAuthorization = "Authorization";
  static inline std::string const kCacheControl = "Cache-Control";
  static inline std::string const kConnection = "Connection";
  static inline std::string const kContentEncoding = "Content-Encoding";
  static inline std::string const kContentLength = "Content-Length";
  static inline std::string const kContentRange = "Content-Range";
  static inline std::string const kContentType = "Content-Type";
  static inline std::string const kCookie = "Cookie";
  static inline std::string const kDate = "Date";
  static inline std::string const kETag = "ETag";
  static inline std::string const kExpect = "Expect";
  static inline std::string const kExpires = "Expires";
  static inline std::string const kForwardedFor = "X-Forwarded-For";
  static inline std::string const kHost = "Host";
  static inline std::string const kIfMatch = "If-Match";
  static inline std::string const kLocation = "Location";
  static inline std::string const kPlaybackSession = "X-Playback-Session-Id";
  static inline std::string const kRange = "Range";
  static inline std::string const kServer = "Server";
  static inline std::string const kSetCookie = "Set-Cookie";
  static inline std::string const kTransferEncoding = "Transfer-Encoding";

  HTTPHeader() = default;
  explicit HTTPHeader(std::string const& name, std::string const& value = {}) : mName(name), mValue(value) {}
  HTTPHeader(std::string const& name, void const* data, int length) : mName(name) {
    SetBase64Value(data, length);
  }

  std::string const& GetName() const noexcept { return mName; }
  std::string const& GetValue() const noexcept { return mValue; }
  void SetName(std::string const& name) { mName = name; }
  void SetValue(std::string const& value) { mValue = value; }
  void PutNameChar(char c) { mName += c; }
  void PutValueChar(char c) { mValue += c; }
  std::string GetAsString() const { return mName + ": " + mValue; }
  bool SetFromString(std::string const& line);  // false, and nothing changed, without ": " in it

  void SetBase64Value(std::string const& bytes);
  void SetBase64Value(void const* data, int length) {
    SetBase64Value(std::string(static_cast<char const*>(data), static_cast<std::size_t>(length)));
  }
  std::string GetBase64Value() const;
  bool HasValidBase64Value() const;  // of a text in UTF-8
  void SecureClearValue() noexcept { SecureClear(mValue); }

  // The media type of an extension without its dot, whose letter case counts; "text/plain" for those that it doesn't know.
  static std::string extension_to_type(std::string const& extension);

private:
  std::string mName, mValue;
};

// The first one of that name.
VELMAR_EXPORT bool GetHTTPHeader(std::string const& name, std::vector<HTTPHeader> const& headers,
                                 HTTPHeader& header);
// Takes the place of the first one of its name, unless told to append.
VELMAR_EXPORT void SetHTTPHeader(HTTPHeader const& header, std::vector<HTTPHeader>& headers, bool append);

// Names that database servers know.
struct QNWS_HTTPHeader {
  static inline std::string const kAppend = "X-JKV-Append";
  static inline std::string const kAppendChecksum = "X-JKV-Append-Checksum";
  static inline std::string const kApplicationType = "X-JKV-Application-Type";
  static inline std::string const kApplicationVersion = "X-JKV-Application-Version";
  static inline std::string const kAuthenticationType = "X-JKV-Authentication-Type";
  static inline std::string const kClientAddress = "X-JKV-Client-Address";
  static inline std::string const kClientID = "X-JKV-Client-ID";
  static inline std::string const kClientType = "X-JKV-Client-Type";
  static inline std::string const kCommand = "X-JKV-Command";
  static inline std::string const kCreateFolder = "X-JKV-Create-Folder";
  static inline std::string const kDBOperation = "X-JKV-DBOperation";
  static inline std::string const kDecryptKey = "X-JKV-DecryptKey";
  static inline std::string const kDecryptKeyHint = "X-JKV-DecryptKey-Hint";
  static inline std::string const kDecryptKeySave = "X-JKV-DecryptKey-Save";
  static inline std::string const kEncryptedPassword = "X-JKV-Encrypted-Password";
  static inline std::string const kEncryptedUsername = "X-JKV-Encrypted-Username";
  static inline std::string const kFileTypes = "X-JKV-File-Types";
  static inline std::string const kFilter = "X-JKV-Filter";
  static inline std::string const kFolderID = "X-JKV-Folder-ID";
  static inline std::string const kForce = "X-JKV-Force";
  static inline std::string const kFullPath = "X-JKV-Full-Path";
  static inline std::string const kHashedPassword = "X-JKV-Hashed-Password";
  static inline std::string const kHashedUsername = "X-JKV-Hashed-Username";
  static inline std::string const kJWTHeader = "X-JKV-JWT";
  static inline std::string const kNoteTarget = "X-JKV-Note-Target";
  static inline std::string const kOAUTHProvider = "X-JKV-OAUTH-Provider";
  static inline std::string const kOAuthAuthType = "X-JKV-OAuth-AuthType";
  static inline std::string const kOAuthIdentifier = "X-JKV-OAuth-Identifier";
  static inline std::string const kOAuthRedirectInfo = "X-JKV-OAuth-Redirect-Info";
  static inline std::string const kOAuthReturnURL = "X-JKV-Return-URL";
  static inline std::string const kOAuthUserOperation = "X-JKV-OAuth-User-Operation";
  static inline std::string const kPassword = "X-JKV-Password";
  static inline std::string const kRedirectURL = "X-JKV-Redirect-URL";
  static inline std::string const kRelogin = "X-JKV-Relogin";
  static inline std::string const kRename = "X-JKV-Rename";
  static inline std::string const kRequestID = "X-JKV-Request-ID";
  static inline std::string const kResult = "X-JKV-Result";
  static inline std::string const kSRPAuthString = "X-JKV-SRP-Auth";
  static inline std::string const kServerMode = "X-JKV-Server-Mode";
  static inline std::string const kSessionKey = "X-JKV-Session-Key";
  static inline std::string const kUploadEvent = "X-JKV-Upload-Event";
  static inline std::string const kUploadOverwrite = "X-JKV-Upload-Overwrite";
  static inline std::string const kUploadSize = "X-JKV-Upload-Size";
  static inline std::string const kUserName = "X-JKV-User-Name";
  static inline std::string const kUserPubKey = "X-JKV-User-PubKey";
};

class HTTPStatus {
public:
  enum Codes : std::uint32_t { kOK = 200 };
  explicit HTTPStatus(std::uint32_t code) noexcept : mCode(static_cast<Codes>(code)) {}
  bool IsOK() const noexcept { return mCode == kOK; }
  Codes GetCode() const noexcept { return mCode; }

private:
  Codes mCode;
};

inline std::string const kLocalHost = "localhost", kLoopbackAddr = "127.0.0.1";
inline unistring const kLocalHostUniStr = u"localhost", kLoopbackAddrUniStr = u"127.0.0.1";

}  // namespace Velmar
