#pragma once

#include <curl/curl.h>

#include <cstdio>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "QNURLRequest.h"
#include "support/Freer.h"

namespace Velmar {

using FilePtr = std::unique_ptr<std::FILE, Freer<std::fclose>>;

// What the options of a request say: settings of libcurl by their numbers, and what needs more than a setting.
struct QNURLRequest::TransferOptions {
  using List = std::unique_ptr<curl_slist, Freer<curl_slist_free_all>>;
  struct FormPart {
    struct File {
      std::string path, name, type;
    };
    std::string name, content, type;
    std::vector<File> files;     // which are sent in place of the content
    bool isFileContent = false;  // the file's bytes alone are the content
  };
  struct Option;
  static Option const* Find(std::string_view name);
  static void Open(QNURLRequest& request, FileAccess access, std::string const& name, FilePtr& file);
  static void Append(List& list, std::string const& text);  // up to its line's end
  // An error when there is no file to upload: it can't be read, or went with an earlier run.
  static Error CheckUpload(QNURLRequest const& request);

  std::map<CURLoption, curl_off_t> numbers{{CURLOPT_TCP_KEEPALIVE, 1}};
  std::map<CURLoption, std::string> texts;  // an empty one takes back what the connection sets
  std::map<CURLoption, List> lists;
  std::optional<std::string> postData;  // an empty one is sent, too
  std::vector<FormPart> form;
  Unicode::Encoding encoding = Unicode::kUTF8;  // of arguments, and of names of files
  // Of several such switches the strongest counts.
  bool asksTLS = false, requiresTLS = false, controlsTLS = false;
  bool proxyAny = false, proxyDigest = false, proxyBasic = false;
  long clearChannel = 0, keepAliveTime = 0;
  bool isCompressed = true, clearsChannel = false, showsError = false, tracesTime = false, tracesHex = false;
  bool returnsContainer = false, returnsNoData = false;
  std::string outputName;
  std::optional<std::string> cookieFile;
  char errorText[CURL_ERROR_SIZE] = "";
  FilePtr headerFile, traceFile, uploadFile;
  bool uploads = false;  // whether or not there is the file
  curl_off_t uploadSize = 0;
  CURL* handle = nullptr;                                  // of what runs
  List headersForAll;                                      // those that other hosts get, too
  std::unique_ptr<curl_mime, Freer<curl_mime_free>> mime;  // while it runs
};

}  // namespace Velmar
