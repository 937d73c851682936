#include "TextDataReceiver.h"

#include <algorithm>
#include <cctype>
#include <new>
#include <string>
#include <utility>

#include "support/DataTypeDetector.h"
#include "support/LowerCase.h"
#include "support/Text.h"

namespace Velmar {

namespace {

bool SetEncoding(std::string_view name, Unicode::Encoding& encoding) {
  Unicode::Encoding const found = Unicode::GetEncodingFromIANAName(unistring::FromUTF8(name));
  if (found != Unicode::kUnknown) encoding = found;
  return found != Unicode::kUnknown;
}

// Servers name the smaller encoding for the larger one, too. That has letters where the other has control characters, which no text
// needs, or nothing.
Unicode::Encoding GetMeantEncoding(Unicode::Encoding named) {
  for (auto const& [smaller, larger] :
       {std::pair{u"ISO-8859-1", u"windows-1252"}, {u"ISO-8859-9", u"windows-1254"}, {u"GB2312", u"GBK"}}) {
    if (named == Unicode::GetEncodingFromIANAName(smaller)) return Unicode::GetEncodingFromIANAName(larger);
  }
  return named;
}

constexpr std::string_view kCharset = "charset=";

}  // namespace

void MimeEncodingReceiver::Reset() {
  mMimeType = QuadChar::kType_FILE;
  mEncoding = Unicode::kUTF8;
  mKnowsMimeType = mKnowsCharset = false;
  mIsHTTP = mURL.find(u'/') >= 5 && mURL.find(u'/') != mURL.npos &&
            unistring(mURL.substr(0, 4)).CaseInsensitiveEqual(u"http");
  std::u16string_view const url = std::u16string_view(mURL).substr(0, mURL.rfind(u'?'));
  if (std::size_t const dot = url.rfind(u'.'); dot != url.npos)
    mMimeType = QuadChar::GetContentTypeFromFileExtension(url.substr(dot));
  mKnowsMimeType = mMimeType != QuadChar::kType_FILE;
}

void MimeEncodingReceiver::ConnectionDidReceiveResponse(QNURLConnection*, void* bytes, std::size_t size) {
  constexpr std::string_view kContentType = "content-type:";
  if (!mIsHTTP) return;
  std::string const line = LowerCase({static_cast<char const*>(bytes), size});
  if (line.starts_with("http/"))
    Reset();  // what a redirection said of its page doesn't hold for the next one
  std::size_t begin = line.find(kContentType);
  if (begin == line.npos) return;
  begin = line.find_first_not_of(' ', begin + kContentType.size());
  std::size_t const end = std::min(line.find(';', begin), line.find('\r', begin));
  if (begin == line.npos || end == line.npos) return;
  QuadChar const type = QuadChar::GetTypeFromMime(unistring::FromUTF8(line.substr(begin, end - begin)));
  bool const isKnown = type != QuadChar::kType_FILE;  // "text/csv" isn't, say
  if (isKnown) {
    mMimeType = type;
    mKnowsMimeType = true;
  }
  std::size_t const charset = line.find(kCharset, end), stop = line.find_first_of(";\r", charset);
  if ((isKnown && !type.IsPlainTextType()) || charset == line.npos || stop == line.npos) return;
  std::string name = line.substr(charset + kCharset.size(), stop - charset - kCharset.size());
  std::erase_if(name, [](char c) { return c == '"' || c == ' '; });
  if (SetEncoding(name, mEncoding)) mKnowsCharset = true;
}

void TextDataReceiver::ConnectionReset() {
  MimeEncodingReceiver::ConnectionReset();
  mData = {};
}

void TextDataReceiver::ConnectionDidReceiveData(QNURLConnection*, void* data, std::size_t size) {
  constexpr std::uint64_t kLongest = 1 << 30;  // a few bytes can unpack to any number
  if (mData.GetSize() + size > kLongest || mData.Append(data, size) != 0)
    throw std::bad_alloc();  // which ends the transfer
}

Error TextDataReceiver::GetText(Text& text, bool forceText) try {
  DataTypeDetector::UnicodeEncodingBOMType mark;
  DataTypeDetector::KnownDataFormatsType const type = DataTypeDetector::GuessDataType(mData, mark);
  if (forceText)
    mMimeType = QuadChar::kType_TEXT;
  else if (mKnowsMimeType ? !mMimeType.IsPlainTextType() : !DataTypeDetector::IsText(type))
    return kErrorNotValid;
  else if (!mKnowsMimeType)
    mMimeType = QuadChar::kType_TEXT;

  std::string bytes(static_cast<std::size_t>(mData.GetSize()), 0);
  if (bytes.empty() || mData.Get(0, bytes.size(), bytes.data()) != 0) return kErrorOutOfMemory;
  bool const isUTF16 = mark == DataTypeDetector::kUTF16 || mark == DataTypeDetector::kUTF16Swapped;
  if (isUTF16) {  // whatever the head said
    bytes.resize(bytes.size() / 2 * 2);
    for (std::size_t i = 0; mark == DataTypeDetector::kUTF16Swapped && i < bytes.size(); i += 2)
      std::swap(bytes[i], bytes[i + 1]);
    if (!mKnowsCharset) mEncoding = Unicode::kUTF16;
  } else if (!mKnowsCharset && mark == DataTypeDetector::kUTF8) {
    mEncoding = Unicode::kUTF8;
  } else if (!mKnowsCharset && mMimeType == QuadChar::kType_HTML) {  // <meta ... charset="utf-8">
    std::string const head = LowerCase(std::string_view(bytes).substr(0, 1024));
    if (std::size_t at = head.find(kCharset); at != head.npos) {
      at += kCharset.size();
      if (head.compare(at, 1, "\"") == 0) ++at;
      std::size_t const end = head.find("\">", at);
      if (end != head.npos) SetEncoding(head.substr(at, end - at), mEncoding);
    }
  }
  if (mark != DataTypeDetector::kNoBOM) bytes.erase(0, isUTF16 ? 2 : 3);  // no letter of the first value
  text.Reset();
  Unicode::Encoding const encoding = isUTF16 ? Unicode::kUTF16 : mEncoding;
  return text.ConvertFromNonUnichars(bytes, GetMeantEncoding(encoding)) ? 0 : kErrorOutOfMemory;
} catch (std::bad_alloc const&) {  // a few bytes can unpack to more than there is room for
  return kErrorOutOfMemory;
}

}  // namespace Velmar
