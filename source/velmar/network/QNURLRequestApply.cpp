#include <strings.h>
#include <sys/time.h>

#include <algorithm>
#include <ctime>
#include <fstream>

#include "network/TransferOptions.h"

namespace Velmar {

namespace {

using Options = QNURLRequest::TransferOptions;

// The form as libcurl sends it. Several files of one part lie in a part of their own.
curl_mime* MakeForm(CURL* handle, std::vector<Options::FormPart> const& form) {
  auto const setType = [](curl_mimepart* part, std::string const& type) {
    if (!type.empty()) curl_mime_type(part, type.c_str());
  };
  auto const addFile = [&](curl_mimepart* part, Options::FormPart::File const& file) {
    curl_mime_filedata(part, file.path.c_str());
    if (!file.name.empty()) curl_mime_filename(part, file.name.c_str());
    setType(part, file.type);
  };
  curl_mime* const mime = curl_mime_init(handle);
  for (Options::FormPart const& one : form) {
    curl_mimepart* const part = curl_mime_addpart(mime);
    curl_mime_name(part, one.name.c_str());
    if (one.files.empty()) curl_mime_data(part, one.content.data(), one.content.size());
    if (one.files.size() == 1) addFile(part, one.files[0]);
    if (one.isFileContent) curl_mime_filename(part, nullptr);  // else it is a file like any other
    if (one.files.size() > 1) {
      curl_mime* const files = curl_mime_init(handle);
      for (Options::FormPart::File const& file : one.files) addFile(curl_mime_addpart(files), file);
      curl_mime_subparts(part, files);
    }
    setType(part, one.type);
  }
  return mime;
}

// The server waits for all that was announced, also when somebody has cut the file, and takes for another request what was
// added to it meanwhile.
std::size_t ReadUpload(char* to, std::size_t size, std::size_t count, void* from) {
  auto const& options = *static_cast<Options const*>(from);
  std::FILE* const file = options.uploadFile.get();
  curl_off_t const left = std::max<curl_off_t>(options.uploadSize - ftello(file), 0);
  std::size_t const read = std::fread(to, 1, std::min(size * count, static_cast<std::size_t>(left)), file);
  return read == 0 && left != 0 ? std::size_t{CURL_READFUNC_ABORT} : read;
}

int SeekUpload(void* file, curl_off_t offset, int origin) {
  return fseeko(static_cast<std::FILE*>(file), offset, origin) == 0 ? CURL_SEEKFUNC_OK
                                                                    : CURL_SEEKFUNC_CANTSEEK;
}

// "<= Recv data, 18 bytes (0x12)", and the bytes behind their offsets.
void Dump(Options const& options, char const* label, std::string_view bytes) {
  std::FILE* const out = options.traceFile.get();
  std::size_t const width = options.tracesHex ? 16 : 64;
  std::fprintf(out, "%s, %zu bytes (0x%zx)\n", label, bytes.size(), bytes.size());
  for (std::size_t at = 0; at < bytes.size();) {
    std::string_view line = bytes.substr(at, width);
    std::size_t next = at + line.size();
    if (std::size_t const end = options.tracesHex ? line.npos : bytes.substr(at, width + 1).find("\r\n");
        end != line.npos) {
      line = line.substr(0, end);
      next = at + end + 2;
    }
    std::fprintf(out, "%04zx: ", at);
    for (std::size_t i = 0; options.tracesHex && i < width; ++i) {
      if (i < line.size())
        std::fprintf(out, "%02x ", static_cast<unsigned char>(line[i]));
      else
        std::fputs("   ", out);
    }
    for (char const c : line) std::fputc(c >= 0x20 && c < 0x7F ? c : '.', out);
    std::fputc('\n', out);
    at = next;
  }
  std::fflush(out);
}

int Trace(CURL*, curl_infotype type, char* data, std::size_t size, void* to) {
  auto const& options = *static_cast<Options const*>(to);
  if (!options.traceFile) return 0;
  auto const begin = [&] {
    if (!options.tracesTime) return;
    timeval now{};
    tm local{};
    gettimeofday(&now, nullptr);
    localtime_r(&now.tv_sec, &local);
    std::fprintf(options.traceFile.get(), "%02d:%02d:%02d.%06ld ", local.tm_hour, local.tm_min, local.tm_sec,
                 static_cast<long>(now.tv_usec));
  };
  auto const dump = [&](char const* label, std::string_view bytes) {
    begin();
    Dump(options, label, bytes);
  };
  std::string_view const bytes(data, size);
  std::size_t const end = std::min(size, bytes.find("\r\n\r\n") + 4);
  switch (type) {
    case CURLINFO_TEXT:
      begin();
      std::fprintf(options.traceFile.get(), "== Info: %.*s", static_cast<int>(size), data);
      break;
    case CURLINFO_HEADER_IN:
      dump("<= Recv header", bytes);
      break;
    case CURLINFO_HEADER_OUT:  // its last piece may hold the body's first
      dump("=> Send header", end < 4 ? bytes : bytes.substr(0, end));
      if (end >= 4 && end < size) dump("=> Send data", bytes.substr(end));
      break;
    case CURLINFO_DATA_IN:
      dump("<= Recv data", bytes);
      break;
    case CURLINFO_DATA_OUT:
      dump("=> Send data", bytes);
      break;
    case CURLINFO_SSL_DATA_IN:
      dump("<= Recv SSL data", bytes);
      break;
    case CURLINFO_SSL_DATA_OUT:
      dump("=> Send SSL data", bytes);
      break;
    default:
      break;
  }
  return 0;
}

// Where a line of a reply's head leads to; empty for all others.
std::string ReadLocation(std::string_view line) {
  constexpr std::string_view kName = "location:";
  if (line.size() < kName.size() || strncasecmp(line.data(), kName.data(), kName.size()) != 0) return {};
  line.remove_prefix(std::min(line.size(), line.find_first_not_of(' ', kName.size())));
  return std::string(line.substr(0, line.find_first_of("\r\n")));
}

// Of the headers that somebody gives these tell what is asked for, and nothing of who asks.
bool IsForEverybody(std::string_view line) {
  constexpr std::string_view kNames[] = {"accept",           "accept-charset", "accept-encoding",
                                         "accept-language",  "cache-control",  "content-encoding",
                                         "content-language", "content-type",   "if-modified-since",
                                         "if-none-match",    "pragma",         "user-agent"};
  std::string_view const name = line.substr(0, line.find_first_of(":;"));
  return std::any_of(std::begin(kNames), std::end(kNames), [&](std::string_view one) {
    return one.size() == name.size() && strncasecmp(one.data(), name.data(), name.size()) == 0;
  });
}

// Whether a host to which one is led is another, or hears in the clear what was encrypted.
bool LeadsElsewhere(std::string const& place, CURL* handle) {
  std::unique_ptr<CURLU, Freer<curl_url_cleanup>> const url(curl_url());
  auto const partOf = [&](CURLUPart part) {
    char* found = nullptr;
    curl_url_get(url.get(), part, &found, 0);
    std::string const text = found ? found : "";
    curl_free(found);
    return text;
  };
  char const* from = nullptr;
  curl_easy_getinfo(handle, CURLINFO_EFFECTIVE_URL, &from);
  curl_url_set(url.get(), CURLUPART_URL, from, 0);
  std::string const host = partOf(CURLUPART_HOST), scheme = partOf(CURLUPART_SCHEME);
  bool const isKnown = curl_url_set(url.get(), CURLUPART_URL, place.c_str(), 0) == CURLUE_OK;
  bool const isSafe = partOf(CURLUPART_SCHEME) == "https" || partOf(CURLUPART_SCHEME) == scheme;
  return !isKnown || !isSafe || strcasecmp(partOf(CURLUPART_HOST).c_str(), host.c_str()) != 0;
}

// libcurl keeps passwords from other hosts, but neither the text of a cookie nor headers that may hold a key.
void KeepSecrets(Options& options) {
  curl_easy_setopt(options.handle, CURLOPT_COOKIE, nullptr);
  options.headersForAll = nullptr;
  for (curl_slist const* line = options.lists[CURLOPT_HTTPHEADER].get(); line; line = line->next) {
    if (IsForEverybody(line->data)) Options::Append(options.headersForAll, line->data);
  }
  curl_easy_setopt(options.handle, CURLOPT_HTTPHEADER, options.headersForAll.get());
}

}  // namespace

// Without it the URL would be fetched, and that taken for a successful upload.
Error QNURLRequest::TransferOptions::CheckUpload(QNURLRequest const& request) {
  TransferOptions* const options = request.mOptions.get();
  if (!options || !options->uploads || options->uploadFile) return 0;
  std::snprintf(options->errorText, sizeof options->errorText, "%s", curl_easy_strerror(CURLE_READ_ERROR));
  return kErrorTransferFailed;
}

void QNURLRequest::ApplyCURLOptions(void* curlHandle) {
  if (!mOptions) return;
  TransferOptions& options = *mOptions;
  options.handle = curlHandle;
  auto const set = [&](CURLoption option, auto value) { curl_easy_setopt(curlHandle, option, value); };
  for (auto const& [option, number] : options.numbers) {
    if (option >= CURLOPTTYPE_OFF_T)
      set(option, number);
    else
      set(option, static_cast<long>(number));
  }
  for (auto const& [option, text] : options.texts) set(option, text.empty() ? nullptr : text.c_str());
  for (auto const& [option, list] : options.lists) set(option, list.get());
  set(CURLOPT_ACCEPT_ENCODING, options.isCompressed ? "" : nullptr);  // all that libcurl knows
  if (options.numbers[CURLOPT_HTTPAUTH] == 0) set(CURLOPT_HTTPAUTH, long{CURLAUTH_BASIC});
  if (options.requiresTLS || options.asksTLS || options.controlsTLS) {
    set(CURLOPT_USE_SSL, long{options.requiresTLS ? CURLUSESSL_ALL
                              : options.asksTLS   ? CURLUSESSL_TRY
                                                  : CURLUSESSL_CONTROL});
  }
  if (options.proxyAny || options.proxyDigest || options.proxyBasic) {
    set(CURLOPT_PROXYAUTH, static_cast<long>(options.proxyAny      ? CURLAUTH_ANY
                                             : options.proxyDigest ? CURLAUTH_DIGEST
                                                                   : CURLAUTH_BASIC));
  }
  if (options.clearsChannel) set(CURLOPT_FTP_SSL_CCC, options.clearChannel);
  if (options.keepAliveTime > 0 && options.numbers[CURLOPT_TCP_KEEPALIVE] != 0) {
    set(CURLOPT_TCP_KEEPIDLE, options.keepAliveTime);
    set(CURLOPT_TCP_KEEPINTVL, options.keepAliveTime);
  }
  if (options.showsError) set(CURLOPT_ERRORBUFFER, options.errorText);

  if (options.cookieFile) {       // CURLOPT_COOKIEFILE leaks where a handle is reset
    set(CURLOPT_COOKIELIST, "");  // what comes is kept, also without that file: redirections want it
    std::ifstream file(*options.cookieFile);
    for (std::string line; std::getline(file, line);) set(CURLOPT_COOKIELIST, line.c_str());
    if (options.numbers[CURLOPT_COOKIESESSION] != 0)
      set(CURLOPT_COOKIELIST, "SESS");  // forgets those without an end
  }

  // Of several bodies the last one counts.
  options.mime.reset(options.form.empty() ? nullptr : MakeForm(curlHandle, options.form));
  if (options.mime) set(CURLOPT_MIMEPOST, options.mime.get());
  if (options.postData) {
    set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(options.postData->size()));
    set(CURLOPT_POSTFIELDS, options.postData->c_str());
  }
  // Where a redirection leads on over the same connection, libcurl sends a request once more when no answer comes, and an order would be
  // there twice.
  if (HasPOSTData() || options.mime || options.postData || options.texts.contains(CURLOPT_CUSTOMREQUEST))
    set(CURLOPT_FORBID_REUSE, 1L);
  if (std::FILE* const file = options.uploadFile.get()) {
    fseeko(file, 0, SEEK_END);
    options.uploadSize = ftello(file);
    set(CURLOPT_INFILESIZE_LARGE, options.uploadSize);
    std::rewind(file);
    set(CURLOPT_UPLOAD, 1L);
    set(CURLOPT_READFUNCTION, &ReadUpload);
    set(CURLOPT_READDATA, &options);
    set(CURLOPT_SEEKFUNCTION, &SeekUpload);
    set(CURLOPT_SEEKDATA, file);
  }
  if (options.traceFile) {
    set(CURLOPT_DEBUGFUNCTION, &Trace);
    set(CURLOPT_DEBUGDATA, &options);
    set(CURLOPT_VERBOSE, 1L);
  }
  options.returnsNoData = options.uploadFile || options.numbers[CURLOPT_NOBODY] != 0;
}

void QNURLRequest::FinalizeCURLOptions() {
  if (!mOptions) return;
  for (FilePtr* const file : {&mOptions->headerFile, &mOptions->traceFile, &mOptions->uploadFile})
    file->reset();
  mOptions->mime = nullptr;
}

void QNURLRequest::AppendHeaderDataIfNeeded(void const* data, std::size_t size, std::size_t count) {
  if (!mOptions) return;
  std::string const place = ReadLocation({static_cast<char const*>(data), size * count});
  if (!place.empty() && mOptions->numbers[CURLOPT_UNRESTRICTED_AUTH] == 0 &&
      LeadsElsewhere(place, mOptions->handle))
    KeepSecrets(*mOptions);
  if (!mOptions->headerFile) return;
  std::FILE* const file = mOptions->headerFile.get();
  if (std::fwrite(data, size, count, file) != count || std::fflush(file) != 0) mOptions->headerFile = nullptr;
}

}  // namespace Velmar
