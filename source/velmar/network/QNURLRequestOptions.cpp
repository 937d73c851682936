#include <algorithm>
#include <charconv>
#include <limits>
#include <unordered_map>

#include "network/TransferOptions.h"

namespace Velmar {

struct QNURLRequest::TransferOptions::Option {
  std::string_view names;
  bool hasArgument;
  // `on` is false for a name with "no-" before it, which says something for switches alone.
  void (*take)(QNURLRequest& request, TransferOptions& to, bool on, std::string const& text);
};

namespace {

using Options = QNURLRequest::TransferOptions;
constexpr std::string_view kSpace = " \t\n\v\f\r";

// As far as it goes; 0 without one, or for one that is too large.
template <class Number>
Number Read(std::string_view text, std::string_view* rest = nullptr) {
  text.remove_prefix(std::min(text.size(), text.find_first_not_of(kSpace)));
  if (text.starts_with('+')) text.remove_prefix(1);
  Number number = 0;
  auto const [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (rest) *rest = {end, static_cast<std::size_t>(text.data() + text.size() - end)};
  return error == std::errc() ? number : 0;
}

// What goes to the server as a line, or within one, ends with that: the rest could add headers or commands.
std::string LineOf(std::string const& text) { return text.substr(0, text.find_first_of("\r\n")); }

// --- How options are taken ---

template <CURLoption kOption, long kBits = 1>
void On(QNURLRequest&, Options& to, bool on, std::string const&) {
  curl_off_t& number = to.numbers[kOption];
  number = on ? number | kBits : number & ~curl_off_t{kBits};
}
template <CURLoption kOption>
void Off(QNURLRequest& request, Options& to, bool on, std::string const& text) {
  On<kOption>(request, to, !on, text);
}
template <bool Options::*kFlag>
void Flag(QNURLRequest&, Options& to, bool on, std::string const&) {
  to.*kFlag = on;
}
template <CURLoption kOption, long kValue>
void Value(QNURLRequest&, Options& to, bool, std::string const&) {
  to.numbers[kOption] = kValue;
}
template <CURLoption kOption>
void String(QNURLRequest&, Options& to, bool, std::string const& text) {
  to.texts[kOption] = LineOf(text);
}
template <CURLoption kOption>
void Add(QNURLRequest&, Options& to, bool, std::string const& text) {
  Options::Append(to.lists[kOption], text);
}
template <CURLoption kOption>
void Seconds(QNURLRequest&, Options& to, bool, std::string const& text) {
  double const seconds = Read<double>(text);
  if (seconds >= 0)
    to.numbers[kOption] = static_cast<curl_off_t>(std::min(seconds, 1e9) * 1000);
  else
    to.numbers.erase(kOption);
}
template <CURLoption kOption, curl_off_t kLeast>
void Size(QNURLRequest&, Options& to, bool, std::string const& text) {
  curl_off_t const size = Read<curl_off_t>(text);
  if (size >= kLeast)
    to.numbers[kOption] = size;
  else
    to.numbers.erase(kOption);
}
template <long kType>
void Proxy(QNURLRequest&, Options& to, bool, std::string const& text) {
  to.texts[CURLOPT_PROXY] = text;
  to.numbers[CURLOPT_PROXYTYPE] = kType;
}

void TakeRate(QNURLRequest&, Options& to, bool, std::string const& text) {
  std::string_view rest;
  curl_off_t rate = Read<curl_off_t>(text, &rest);
  int const unit = rest.empty() ? 0 : rest[0] | 32;
  int const shift = unit == 'g' ? 30 : unit == 'm' ? 20 : unit == 'k' ? 10 : 0;
  if (__builtin_mul_overflow(rate, curl_off_t{1} << shift, &rate))
    rate = std::numeric_limits<curl_off_t>::max();
  to.numbers[CURLOPT_MAX_SEND_SPEED_LARGE] = to.numbers[CURLOPT_MAX_RECV_SPEED_LARGE] = rate;
}

void TakePorts(QNURLRequest&, Options& to, bool, std::string const& text) {  // "4000" or "4000-4010"
  std::string_view rest;
  long const first = Read<long>(text, &rest);
  long const last = rest.size() > 1 && rest[0] == '-' ? Read<long>(rest.substr(1)) : first;
  to.numbers[CURLOPT_LOCALPORT] = first;
  to.numbers[CURLOPT_LOCALPORTRANGE] = 1 + std::max(last - first, 0L);
}

void TakeCondition(QNURLRequest&, Options& to, bool,
                   std::string const& text) {  // "+date", "-date", "=date" or "date"
  constexpr std::string_view kSigns = "+-=";
  std::size_t const sign = text.empty() ? kSigns.npos : kSigns.find(text[0]);
  std::string const date = text.substr(sign == kSigns.npos ? 0 : 1);
  to.numbers[CURLOPT_TIMECONDITION] =
      static_cast<curl_off_t>(sign == kSigns.npos ? 0 : sign) + CURL_TIMECOND_IFMODSINCE;
  to.numbers[CURLOPT_TIMEVALUE_LARGE] = curl_getdate(date.c_str(), nullptr);
  if (to.numbers[CURLOPT_TIMEVALUE_LARGE] != -1) return;
  to.numbers.erase(CURLOPT_TIMECONDITION);
  to.numbers.erase(CURLOPT_TIMEVALUE_LARGE);
}

void TakeReferer(QNURLRequest&, Options& to, bool, std::string const& text) {
  constexpr std::string_view kAuto = ";auto";
  bool const isAuto = text.ends_with(kAuto);
  to.numbers[CURLOPT_AUTOREFERER] = isAuto;
  to.texts[CURLOPT_REFERER] = LineOf(text.substr(0, text.size() - (isAuto ? kAuto.size() : 0)));
}

void TakeCommand(QNURLRequest&, Options& to, bool,
                 std::string const& text) {  // before, "-" after, "+" in the folder
  if (text.starts_with('-'))
    Options::Append(to.lists[CURLOPT_POSTQUOTE], text.substr(1));
  else if (text.starts_with('+'))
    Options::Append(to.lists[CURLOPT_PREQUOTE], text.substr(1));
  else
    Options::Append(to.lists[CURLOPT_QUOTE], text);
}

}  // namespace

void QNURLRequest::TransferOptions::Append(List& list, std::string const& text) {
  if (curl_slist* const longer = curl_slist_append(list.get(), LineOf(text).c_str()); longer && !list)
    list.reset(longer);
}

void QNURLRequest::TransferOptions::Open(QNURLRequest& request, FileAccess access, std::string const& name,
                                         FilePtr& file) {
  file = nullptr;  // it may be the same
  if (name.empty()) return;
  std::string const path = request.MapCURLOptionFile(access, request.mOptions->encoding, name, nullptr);
  file.reset(std::fopen(path.c_str(), access == kWrite ? "wb" : "rb"));
}

auto QNURLRequest::TransferOptions::Find(std::string_view name) -> Option const* {
  using Request = QNURLRequest&;
  using Text = std::string const&;
  using To = TransferOptions&;
  constexpr bool kSwitch = false, kTakesText = true;
  // In terms of libcurl: https://curl.se/libcurl/c/curl_easy_setopt.html
  static constexpr Option kOptions[] = {
      {"4 ipv4", kSwitch, Value<CURLOPT_IPRESOLVE, CURL_IPRESOLVE_V4>},
      {"6 ipv6", kSwitch, Value<CURLOPT_IPRESOLVE, CURL_IPRESOLVE_V6>},
      {"anyauth", kSwitch,
       [](Request, To to, bool on, Text) {
         if (on) to.numbers[CURLOPT_HTTPAUTH] = static_cast<curl_off_t>(CURLAUTH_ANY);
       }},
      {"B use-ascii", kSwitch, On<CURLOPT_TRANSFERTEXT>},
      {"basic", kSwitch, On<CURLOPT_HTTPAUTH, CURLAUTH_BASIC>},
      {"compressed", kSwitch, Flag<&Options::isCompressed>},
      {"crlf", kSwitch, On<CURLOPT_CRLF>},
      {"digest", kSwitch, On<CURLOPT_HTTPAUTH, CURLAUTH_DIGEST>},
      {"disable-eprt", kSwitch, Off<CURLOPT_FTP_USE_EPRT>},
      {"eprt", kSwitch, On<CURLOPT_FTP_USE_EPRT>},
      {"disable-epsv", kSwitch, Off<CURLOPT_FTP_USE_EPSV>},
      {"epsv", kSwitch, On<CURLOPT_FTP_USE_EPSV>},
      {"f fail", kSwitch, On<CURLOPT_FAILONERROR>},
      {"ftp-create-dirs", kSwitch, On<CURLOPT_FTP_CREATE_MISSING_DIRS>},
      {"ftp-pasv", kSwitch, [](Request, To to, bool, Text) { to.texts.erase(CURLOPT_FTPPORT); }},
      {"ftp-skip-pasv-ip", kSwitch, On<CURLOPT_FTP_SKIP_PASV_IP>},
      {"ftp-pret", kSwitch, On<CURLOPT_FTP_USE_PRET>},
      {"ftp-ssl-ccc", kSwitch,
       [](Request, To to, bool on, Text) {
         to.clearsChannel = on;
         if (to.clearChannel == 0) to.clearChannel = CURLFTPSSL_CCC_PASSIVE;
       }},
      {"ftp-ssl-control", kSwitch, Flag<&Options::controlsTLS>},
      {"ignore-content-length", kSwitch, On<CURLOPT_IGNORE_CONTENT_LENGTH>},
      {"I head", kSwitch,
       [](Request, To to, bool on, Text) { to.numbers[CURLOPT_NOBODY] = to.numbers[CURLOPT_HEADER] = on; }},
      {"j junk-session-cookies", kSwitch, On<CURLOPT_COOKIESESSION>},
      {"l list-only", kSwitch, On<CURLOPT_DIRLISTONLY>},
      {"L location", kSwitch, On<CURLOPT_FOLLOWLOCATION>},
      {"location-trusted", kSwitch,
       [](Request, To to, bool on, Text) {
         to.numbers[CURLOPT_FOLLOWLOCATION] = to.numbers[CURLOPT_UNRESTRICTED_AUTH] = on;
       }},
      {"keepalive", kSwitch, On<CURLOPT_TCP_KEEPALIVE>},
      {"p proxytunnel", kSwitch, On<CURLOPT_HTTPPROXYTUNNEL>},
      {"path-as-is", kSwitch, On<CURLOPT_PATH_AS_IS>},
      {"post301", kSwitch, On<CURLOPT_POSTREDIR, CURL_REDIR_POST_301>},
      {"post302", kSwitch, On<CURLOPT_POSTREDIR, CURL_REDIR_POST_302>},
      {"post303", kSwitch, On<CURLOPT_POSTREDIR, CURL_REDIR_POST_303>},
      {"proxy-anyauth", kSwitch, Flag<&Options::proxyAny>},
      {"proxy-basic", kSwitch, Flag<&Options::proxyBasic>},
      {"proxy-digest", kSwitch, Flag<&Options::proxyDigest>},
      {"raw", kSwitch,
       [](Request, To to, bool on, Text) {
         to.numbers[CURLOPT_HTTP_CONTENT_DECODING] = to.numbers[CURLOPT_HTTP_TRANSFER_DECODING] = !on;
       }},
      {"S show-error", kSwitch, Flag<&Options::showsError>},
      {"ssl ftp-ssl", kSwitch, Flag<&Options::asksTLS>},
      {"ssl-reqd ftp-ssl-reqd", kSwitch, Flag<&Options::requiresTLS>},
      {"ssl-allow-beast", kSwitch, On<CURLOPT_SSL_OPTIONS, CURLSSLOPT_ALLOW_BEAST>},
      {"tcp-nodelay", kSwitch, On<CURLOPT_TCP_NODELAY>},
      {"tr-encoding", kSwitch, On<CURLOPT_TRANSFER_ENCODING>},
      {"trace-time", kSwitch, Flag<&Options::tracesTime>},
      {"QN-return-container-variable", kSwitch, Flag<&Options::returnsContainer>},

      {"A user-agent", kTakesText, String<CURLOPT_USERAGENT>},
      {"b cookie", kTakesText,
       [](Request request, To to, bool, Text text) {
         std::string const cookie = text.substr(text.starts_with('@') ? 1 : 0);
         to.texts.erase(CURLOPT_COOKIE);
         to.cookieFile.reset();
         if (cookie.find('=') != cookie.npos)
           to.texts[CURLOPT_COOKIE] = LineOf(cookie);
         else
           to.cookieFile = request.MapCURLOptionFile(kRead, to.encoding, cookie, nullptr);
       }},
      {"c cookie-jar", kTakesText,
       [](Request request, To to, bool, Text text) {
         to.texts[CURLOPT_COOKIEJAR] = request.MapCURLOptionFile(kWrite, to.encoding, text, nullptr);
       }},
      {"C continue-at", kTakesText, Size<CURLOPT_RESUME_FROM_LARGE, 0>},
      {"ciphers", kTakesText, String<CURLOPT_SSL_CIPHER_LIST>},
      {"connect-timeout", kTakesText, Seconds<CURLOPT_CONNECTTIMEOUT_MS>},
      {"d data data-ascii", kTakesText,
       [](Request request, To, bool, Text text) { request.AppendablePostData(text, kData); }},
      {"D dump-header", kTakesText,
       [](Request request, To to, bool, Text text) { Open(request, kWrite, text, to.headerFile); }},
      {"data-binary", kTakesText,
       [](Request request, To, bool, Text text) { request.AppendablePostData(text, kDataBinary); }},
      {"data-raw", kTakesText,
       [](Request request, To, bool, Text text) { request.AppendablePostData(text, kDataRaw); }},
      {"data-urlencode", kTakesText,
       [](Request request, To, bool, Text text) { request.AppendablePostData(text, kDataURLEncode); }},
      {"e referer", kTakesText, TakeReferer},
      {"expect100-timeout", kTakesText, Seconds<CURLOPT_EXPECT_100_TIMEOUT_MS>},
      {"F form", kTakesText,
       [](Request request, To, bool, Text text) { request.AppendFormData(text, false); }},
      {"QN-text-encoding", kTakesText,
       [](Request, To to, bool, Text text) {
         to.encoding = Unicode::GetEncodingFromIANAName(unistring::FromUTF8(text));
       }},
      {"ftp-account", kTakesText, String<CURLOPT_FTP_ACCOUNT>},
      {"ftp-alternative-to-user", kTakesText, String<CURLOPT_FTP_ALTERNATIVE_TO_USER>},
      {"ftp-method", kTakesText,
       [](Request, To to, bool, Text text) {
         to.numbers[CURLOPT_FTP_FILEMETHOD] = text == "singlecwd" ? CURLFTPMETHOD_SINGLECWD
                                              : text == "nocwd"   ? CURLFTPMETHOD_NOCWD
                                                                  : CURLFTPMETHOD_MULTICWD;
       }},
      {"ftp-ssl-ccc-mode", kTakesText,
       [](Request, To to, bool, Text text) {
         to.clearsChannel = true;
         to.clearChannel = text == "active" ? CURLFTPSSL_CCC_ACTIVE : CURLFTPSSL_CCC_PASSIVE;
       }},
      {"form-string", kTakesText,
       [](Request request, To, bool, Text text) { request.AppendFormData(text, true); }},
      {"H header", kTakesText, Add<CURLOPT_HTTPHEADER>},
      {"interface", kTakesText, String<CURLOPT_INTERFACE>},
      {"keepalive-time", kTakesText,
       [](Request, To to, bool, Text text) { to.keepAliveTime = Read<long>(text); }},
      {"limit-rate", kTakesText, TakeRate},
      {"local-port", kTakesText, TakePorts},
      {"m max-time", kTakesText, Seconds<CURLOPT_TIMEOUT_MS>},
      {"max-filesize", kTakesText, Size<CURLOPT_MAXFILESIZE_LARGE, 1>},
      {"noproxy", kTakesText, String<CURLOPT_NOPROXY>},
      {"o output", kTakesText, [](Request, To to, bool, Text text) { to.outputName = text; }},
      {"proxy-header", kTakesText, Add<CURLOPT_PROXYHEADER>},
      {"P ftp-port", kTakesText, String<CURLOPT_FTPPORT>},
      {"proxy1.0", kTakesText, Proxy<CURLPROXY_HTTP_1_0>},
      {"Q quote", kTakesText, TakeCommand},
      {"r range", kTakesText, String<CURLOPT_RANGE>},
      {"resolve", kTakesText, Add<CURLOPT_RESOLVE>},
      {"socks4", kTakesText, Proxy<CURLPROXY_SOCKS4>},
      {"socks4a", kTakesText, Proxy<CURLPROXY_SOCKS4A>},
      {"socks5-hostname", kTakesText, Proxy<CURLPROXY_SOCKS5_HOSTNAME>},
      {"socks5", kTakesText, Proxy<CURLPROXY_SOCKS5>},
      {"T upload-file", kTakesText,
       [](Request request, To to, bool, Text text) {
         Open(request, kRead, text, to.uploadFile);
         to.uploads = !text.empty();
       }},
      {"trace", kTakesText,
       [](Request request, To to, bool, Text text) {
         to.tracesHex = true;
         Open(request, kWrite, text, to.traceFile);
       }},
      {"trace-ascii", kTakesText,
       [](Request request, To to, bool, Text text) {
         to.tracesHex = false;
         Open(request, kWrite, text, to.traceFile);
       }},
      {"u user", kTakesText, String<CURLOPT_USERPWD>},
      {"U proxy-user", kTakesText, String<CURLOPT_PROXYUSERPWD>},
      {"x proxy", kTakesText, Proxy<CURLPROXY_HTTP>},
      {"X request", kTakesText, String<CURLOPT_CUSTOMREQUEST>},
      // Each of both has a usual value where only the other is given.
      {"y speed-time", kTakesText,
       [](Request, To to, bool, Text text) {
         to.numbers[CURLOPT_LOW_SPEED_TIME] = Read<long>(text);
         if (to.numbers[CURLOPT_LOW_SPEED_LIMIT] == 0) to.numbers[CURLOPT_LOW_SPEED_LIMIT] = 1;
       }},
      {"Y speed-limit", kTakesText,
       [](Request, To to, bool, Text text) {
         to.numbers[CURLOPT_LOW_SPEED_LIMIT] = Read<long>(text);
         if (to.numbers[CURLOPT_LOW_SPEED_TIME] == 0) to.numbers[CURLOPT_LOW_SPEED_TIME] = 30;
       }},
      {"z time-cond", kTakesText, TakeCondition},
      {"mail-from", kTakesText, String<CURLOPT_MAIL_FROM>},
      {"mail-rcpt", kTakesText, Add<CURLOPT_MAIL_RCPT>},
      {"mail-auth", kTakesText, String<CURLOPT_MAIL_AUTH>},
  };
  static std::unordered_map<std::string_view, Option const*> const byName = [] {
    std::unordered_map<std::string_view, Option const*> found;
    for (Option const& option : kOptions) {
      for (std::string_view rest = option.names; !rest.empty();) {
        std::string_view const one = rest.substr(0, rest.find(' '));
        found.emplace(one, &option);
        rest.remove_prefix(std::min(rest.size(), one.size() + 1));
      }
    }
    return found;
  }();
  auto const found = byName.find(name);
  return found == byName.end() ? nullptr : found->second;
}

namespace {

// An argument ends at white space, or in quotes at the next one without a backslash before it. Gives the place behind it.
std::size_t ReadArgument(std::string const& options, std::size_t at, std::string& argument) {
  if (options[at] != '"') {
    std::size_t const end = std::min(options.size(), options.find_first_of(kSpace, at));
    argument = options.substr(at, end - at);
    return end;
  }
  for (++at; at < options.size() && options[at] != '"'; ++at) {
    if (options[at] == '\\' && at + 1 < options.size() && (options[at + 1] == '\\' || options[at + 1] == '"'))
      ++at;
    argument += options[at];
  }
  return std::min(options.size(), at + 1);
}

// With "?" for each character that the encoding lacks. Where there is no such encoding, the argument stays in UTF-8.
std::string EncodeArgument(std::string const& argument, Unicode::Encoding encoding) {
  std::string bytes;
  if (!unistring(u"?").ConvertToStdString(bytes, encoding)) return argument;
  unistring text = unistring::FromUTF8(argument);
  if (text.ConvertToStdString(bytes, encoding)) return bytes;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] < 0x80) continue;
    std::size_t const units = Unicode::IsHighSurrogate(text[i]) ? 2 : 1;
    if (!unistring(text.substr(i, units)).ConvertToStdString(bytes, encoding))
      text.replace(i, units, u"?");
    else
      i += units - 1;
  }
  text.ConvertToStdString(bytes, encoding);
  return bytes;
}

}  // namespace

void QNURLRequest::SetCURLOptions(std::string const& options) {
  if (!mOptions) mOptions = std::make_shared<TransferOptions>();
  for (std::size_t at = 0; (at = options.find('-', at)) != options.npos;) {
    std::size_t const end = std::min(options.size(), options.find_first_of(kSpace, at));
    std::string_view name = std::string_view(options).substr(at, end - at);
    name.remove_prefix(name.starts_with("--") ? 2 : 1);
    bool const on = !name.starts_with("no-");
    if (!on) name.remove_prefix(3);
    at = end;
    TransferOptions::Option const* const option = TransferOptions::Find(name);
    if (!option) continue;
    std::string argument;
    if (option->hasArgument) {
      at = options.find_first_not_of(kSpace, at);
      if (at == options.npos) return;
      at = ReadArgument(options, at, argument);
      if (mOptions->encoding != Unicode::kUTF8) argument = EncodeArgument(argument, mOptions->encoding);
    }
    option->take(*this, *mOptions, on, argument);
  }
}

}  // namespace Velmar
