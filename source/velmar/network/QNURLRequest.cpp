#include "QNURLRequest.h"

#include <algorithm>

#include "network/TransferOptions.h"
#include "support/Encoding.h"
#include "support/Text.h"

namespace Velmar {

namespace {

bool BeginsWith(std::u16string_view text, std::u16string_view begin) {
  return unistring(text.substr(0, begin.size())).CaseInsensitiveEqual(unistring(begin));
}

std::string ToUTF8(std::u16string_view text) {
  std::string bytes;
  for (std::size_t i = 0; i < text.size();) {
    std::size_t const read = Unicode::ConvertFromUTF16(text.data() + i, text.size() - i, bytes);
    if (read == 0) bytes += ' ';  // half a pair
    i += std::max<std::size_t>(read, 1);
  }
  return bytes;
}

int DecodeHex(std::string const& text, std::size_t at) {
  if (at + 2 >= text.size()) return -1;
  int const high = Unicode::DecodeHexNybble(static_cast<unsigned char>(text[at + 1]));
  int const low = Unicode::DecodeHexNybble(static_cast<unsigned char>(text[at + 2]));
  return high < 0 || low < 0 ? -1 : high << 4 | low;
}

// "&" and "#" often stand for themselves in what people type, but not in front of these.
bool MayStand(std::string const& url, std::size_t at) {
  constexpr std::string_view kAllowed =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_.~!*'();:@=$,/?[]";
  if (kAllowed.find(url[at]) != kAllowed.npos) return true;
  if (at + 1 == url.size()) return false;
  char const next = url[at + 1];
  return (url[at] == '&' && next != ' ' && next != '\t') || (url[at] == '#' && (next < '0' || next > '9'));
}

// A byte as it may stand in a URL; what is encoded already stays.
std::string Encode(std::string const& url, std::size_t at) {
  bool const stays = MayStand(url, at) || (url[at] == '%' && DecodeHex(url, at) >= 0);
  return stays ? std::string(1, url[at]) : ConversionUtils::ConvertToURL({&url[at], 1});
}

}  // namespace

QNURLRequest::QNURLRequest(Text const& url, int timeOutSeconds, bool encode) : mTimeOut(timeOutSeconds) {
  SetURL(url.View(), encode);
}

QNURLRequest::QNURLRequest(unistring const& url, int timeOutSeconds, bool encode) : mTimeOut(timeOutSeconds) {
  SetURL(url, encode);
}

QNURLRequest::~QNURLRequest() = default;

void QNURLRequest::SetURL(std::u16string_view url, bool encode) {
  bool const isFile = BeginsWith(url, u"file:/");
  std::size_t const post = BeginsWith(url, u"httppost:/") ? 4 : BeginsWith(url, u"httpspost:/") ? 5 : 0;
  mAdjustedURL = url;
  if (post != 0) mAdjustedURL.erase(post, 4);
  std::string const bytes = ToUTF8(mAdjustedURL);
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    if (bytes[i] == '?' && post != 0 && mPostOffset == 0 && (!encode || i + 1 < bytes.size())) {
      mURL += '\0';
      mPostOffset = mURL.size();
      continue;
    }
    int const decoded = encode && isFile && bytes[i] == '%' ? DecodeHex(bytes, i) : -1;
    if (encode && isFile) mFileURL += Encode(bytes, i);
    if (decoded > 0) {  // a NUL would end the name there
      mFileURL.append(bytes, i + 1, 2);
      mURL += static_cast<char>(decoded);
      i += 2;
    } else {
      mURL += encode && !isFile ? Encode(bytes, i) : std::string(1, bytes[i]);
    }
  }
  if (encode) {
    if (!mAdjustedURL.ConvertFromUTF8URL(GetURLAsCStr())) mAdjustedURL = unistring::FromUTF8(GetURLAsCStr());
  } else if (HasPOSTData()) {
    mAdjustedURL.erase(mAdjustedURL.find(u'?'));
  }
}

std::string QNURLRequest::MapCURLOptionFile(FileAccess, Unicode::Encoding, std::string const& path,
                                            std::string*) {
  return path;
}

void QNURLRequest::SetCURLOptions(Text const& options) { SetCURLOptions(options.AsUnistring().ToUTF8()); }

bool QNURLRequest::InsertFromURLSupportedProtocol() const {
  constexpr std::u16string_view kProtocols[] = {u"http:/", u"https:/", u"ftp:/",      u"ftps:/",
                                                u"file:/", u"smb:/",   u"ldap:/",     u"ldaps:/",
                                                u"smtp:/", u"smtps:/", u"httppost:/", u"httpspost:/"};
  return std::any_of(std::begin(kProtocols), std::end(kProtocols),
                     [&](std::u16string_view protocol) { return BeginsWith(mAdjustedURL, protocol); });
}

unistring QNURLRequest::OverrideFileName() const {
  return mOptions ? unistring::FromUTF8(mOptions->outputName) : unistring();
}

bool QNURLRequest::ForceContainerDownload() const noexcept { return mOptions && mOptions->returnsContainer; }
bool QNURLRequest::DoesNotReturnData() const noexcept { return mOptions && mOptions->returnsNoData; }
bool QNURLRequest::HasProxy() const noexcept {
  return mOptions && mOptions->texts.contains(CURLOPT_PROXY) && !mOptions->texts[CURLOPT_PROXY].empty();
}

Error QNURLRequest::AddedExtendedErrorIfNeeded(Error const& error) const {
  if (error == 0) return 0;
  ExtendedError const* const detail = ExtendedError::GetPtr(error);
  int const status = error == kErrorTransferFailed && detail ? detail->GetValue() : 0;
  int const code = status == 401 ? int{kErrorLoginRefused} : error.GetCode();
  if (!mOptions || !mOptions->showsError)
    return status == 401 ? Error(code) : status >= 400 ? Error() : error;
  unistring const text = unistring::FromUTF8(*mOptions->errorText ? std::string(mOptions->errorText)
                                             : status != 0        ? "Response code: " + std::to_string(status)
                                                                  : "Quenlar error: " + std::to_string(code));
  return ErrorString(code, text);
}

}  // namespace Velmar
