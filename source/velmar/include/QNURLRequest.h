#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "support/Error.h"
#include "support/Unicode.h"
#include "support/Unistring.h"

namespace Velmar {

class Text;

// What is to be fetched, and how. A URL that begins with "httppost:" or "httpspost:" has a body behind its first "?". Runs
// once, in a QNURLConnection; copies share the options.
class VELMAR_EXPORT QNURLRequest {
public:
  struct TransferOptions;

  // Told to encode, it writes as "%20" what may not stand in a URL, and leaves what is encoded already; in those of files
  // it does the reverse. Seconds are those that connecting may take.
  QNURLRequest(Text const& url, int timeOutSeconds, bool encode);
  QNURLRequest(unistring const& url, int timeOutSeconds, bool encode);
  QNURLRequest(QNURLRequest const&) = default;
  QNURLRequest& operator=(QNURLRequest const&) = default;
  virtual ~QNURLRequest();

protected:
  // Which file a name in the options stands for. Applications say here what may be read and written; `displayName` (null
  // where there is none) is how a form calls it.
  enum FileAccess : std::uint32_t { kRead = 1, kWrite = 2 };
  virtual std::string MapCURLOptionFile(FileAccess access, Unicode::Encoding encoding,
                                        std::string const& path, std::string* displayName);

public:
  // Options as on the command line of curl: "-X PUT --header \"A: b\"". Unknown ones are left out, and nothing is an error here: an
  // upload fails when it runs without its file. Several calls add up. Besides there are --QN-return-container-variable and, for
  // what follows it, --QN-text-encoding. With --show-error ErrorString(error).GetText() says what went wrong.
  void SetCURLOptions(std::string const& options);  // in UTF-8
  void SetCURLOptions(Text const& options);

  unistring const& GetAdjustedURL() const noexcept { return mAdjustedURL; }  // as text, without the body
  char const* GetURLAsCStr() const noexcept { return mURL.c_str(); }
  char const* GetPOSTAsCStr() const noexcept { return HasPOSTData() ? mURL.c_str() + mPostOffset : nullptr; }
  bool HasPOSTData() const noexcept { return mPostOffset != 0; }
  int GetTimeOut() const noexcept { return mTimeOut; }
  bool InsertFromURLSupportedProtocol() const;
  unistring OverrideFileName() const;            // of the option --output
  bool ForceContainerDownload() const noexcept;  // QN-return-container-variable
  bool DoesNotReturnData() const noexcept;       // an upload, or only a head; known once it runs
  // What the caller of a finished transfer hears: without --show-error the page of a failure is data like any other, but
  // for a refused login.
  Error AddedExtendedErrorIfNeeded(Error const& error) const;

  // Used by the connection. Settings that libcurl refuses are left out.
  std::string const& GetURLOfTransfer() const noexcept { return mFileURL.empty() ? mURL : mFileURL; }
  void ApplyCURLOptions(void* curlHandle);
  void FinalizeCURLOptions();  // closes all files
  void AppendHeaderDataIfNeeded(void const* data, std::size_t size, std::size_t count);
  bool HasProxy() const noexcept;

protected:
  enum Opt : std::uint32_t { kData = 49, kDataBinary = 51, kDataRaw = 52, kDataURLEncode = 53 };
  void AppendablePostData(std::string const& argument, Opt option);
  void AppendFormData(std::string const& argument, bool isLiteral);

private:
  void SetURL(std::u16string_view url, bool encode);

  unistring mAdjustedURL;
  std::string mURL;             // for a post with a NUL in it, and the body behind that
  std::string mFileURL;         // of a file whose name is decoded there: libcurl decodes it itself
  std::size_t mPostOffset = 0;  // 0 without a body
  std::int32_t mTimeOut;
  std::shared_ptr<TransferOptions> mOptions;
};

}  // namespace Velmar
