#include "DBBinaryDataReceiver.h"

#include <algorithm>
#include <new>
#include <string>
#include <utility>

#include "DBBinaryData.h"

namespace Velmar {

namespace {

char ToSmall(char c) noexcept { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }

std::string_view TrimFront(std::string_view text) {
  return text.substr(std::min(text.find_first_not_of(' '), text.size()));
}

// attachment; filename="report.pdf". False for a line that tells no name.
bool ReadFileName(std::string_view line, std::string& name) {
  constexpr std::string_view kName = "filename=";
  bool const isMeant = line.find("inline;") != line.npos || line.find("attachment;") != line.npos;
  std::size_t const at = line.find(kName);
  if (!isMeant || at == line.npos) return false;
  std::string_view value = TrimFront(line.substr(at + kName.size()));
  if (value.empty()) return false;
  if (char const mark = value[0]; mark == '"' || mark == '\'') {
    std::size_t end = 1;
    while (end < value.size() && !(value[end] == mark && value[end - 1] != '\\')) ++end;
    if (end == value.size()) return false;
    value = value.substr(1, end - 1);
  }
  name = value;
  std::replace(name.begin(), name.end(), '/', '_');
  return true;
}

// The last part, without a question; what stands behind an "@" there.
unistring GetNameFromURL(unistring url) {
  if (!url.empty() && url.back() == u'/') url.pop_back();
  url.erase(std::min(url.find(u'?'), url.size()));
  for (char16_t const separator : {u'/', u'@'}) {
    std::size_t const at = url.rfind(separator);
    if (at == url.npos) continue;
    if (at + 1 < url.size()) {
      url.erase(0, at + 1);
    } else if (separator == u'@') {
      return {};
    }
  }
  return url;
}

}  // namespace

void DBBinaryDataReceiver::ConnectionDidReceiveResponse(QNURLConnection* connection, void* line,
                                                        std::size_t size) {
  constexpr std::string_view kHeader = "content-disposition:";
  MimeEncodingReceiver::ConnectionDidReceiveResponse(connection, line, size);
  if (!mIsHTTP || !mFileName.empty()) return;
  std::string head(static_cast<char const*>(line), size);
  std::transform(head.begin(), head.end(), head.begin(), ToSmall);
  std::size_t at = head.find(kHeader);
  if (at == head.npos) return;
  std::string name;
  for (at += kHeader.size();;) {
    std::size_t const end = head.find('\r', at);
    if (end == head.npos) return;
    if (ReadFileName(std::string_view(head).substr(at, end - at), name)) break;
    at = end + 1;
  }
  mFileName = unistring::FromUTF8(name);
}

void DBBinaryDataReceiver::OpenStreamIfNeeded(QNURLConnection* connection) {
  if (mStream != kClosed) return;
  bool const isShown = !mMimeType.IsImageType() || mMimeType.IsNativelySupportedImageOrPDF();
  if (!mMimeType.IsRemotableType() || !isShown) mMimeType = QuadChar::kType_FILE;
  mKnowsMimeType = true;
  if (mFileName.empty()) mFileName = GetNameFromURL(mURL);
  if (!mValue && mProvider) mProvider->ProvideBinaryData(mValue);
  if (mValue) {
    // One of this type that has come before is still there, and the first with data; the new one stands before it.
    static_cast<void>(mValue->BeginAdd(mMimeType));
    for (mStream = 0; !(mValue->GetType(static_cast<std::int32_t>(mStream)) == mMimeType);) ++mStream;
  } else if (connection) {
    connection->CancelByClient();
  }
}

void DBBinaryDataReceiver::ConnectionDidReceiveData(QNURLConnection* connection, void* data,
                                                    std::size_t size) {
  OpenStreamIfNeeded(connection);
  if (mStream != kClosed && mValue->AppendAdd(mStream, static_cast<std::uint32_t>(size), data) != 0)
    throw std::bad_alloc();  // which ends the transfer
}

void DBBinaryDataReceiver::ConnectionDidFinishLoading(QNURLConnection* connection) {
  OpenStreamIfNeeded(connection);
  // Its end is written only now, and the disk may be full.
  if (std::uint32_t const stream = std::exchange(mStream, kClosed);
      stream != kClosed && mValue->FinishAdd(stream) != 0)
    throw std::bad_alloc();
  // What has come before, of another type, could still stand for the value.
  if (mValue && mValue->GetIndex(mMimeType) >= 0 && !(mValue->GetMasterType() == mMimeType)) {
    mValue->Remove(QuadChar::kType_MAIN);
    if (mValue->Add(QuadChar::kType_MAIN, 4, DBBinaryData::MakeDataKey(mMimeType).GetKeyString() + 2) != 0)
      throw std::bad_alloc();
  }
}

void DBBinaryDataReceiver::ConnectionDidFail(QNURLConnection*, Error const*) { CloseStream(); }

// What can't be kept leaves an empty stream.
void DBBinaryDataReceiver::CloseStream() {
  if (mStream != kClosed) static_cast<void>(mValue->FinishAdd(mStream));
  mStream = kClosed;
}

}  // namespace Velmar
