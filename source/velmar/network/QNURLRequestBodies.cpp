#include <algorithm>

#include "network/TransferOptions.h"
#include "support/Encoding.h"

namespace Velmar {

namespace {

std::string ReadFile(std::string const& path) {
  FilePtr const file(std::fopen(path.c_str(), "rb"));
  std::string content;
  char piece[65536];
  for (std::size_t size; file && (size = std::fread(piece, 1, sizeof piece, file.get())) > 0;)
    content.append(piece, size);
  return content;
}

// A value in a form: up to "," or ";", or in quotes, where a backslash takes the next letter as it is.
std::string ReadToken(std::string const& text, std::size_t& at) {
  std::string token;
  if (at >= text.size() || text[at] != '"') {
    std::size_t const end = std::min(text.size(), text.find_first_of(",;", at));
    token = text.substr(std::min(at, end), end - std::min(at, end));
    at = end;
    return token;
  }
  for (++at; at < text.size() && text[at] != '"'; ++at) {
    if (text[at] == '\\' && at + 1 < text.size()) ++at;
    token += text[at];
  }
  at = std::min(text.size(), at + 1);
  return token;
}

bool ReadAttribute(std::string const& text, std::string_view name, std::size_t& at, std::string& value) {
  if (text.compare(at, name.size(), name) != 0) return false;
  at += name.size();
  value = ReadToken(text, at);
  return true;
}

constexpr std::string_view kType = ";type=", kFileName = ";filename=";

}  // namespace

void QNURLRequest::AppendablePostData(std::string const& argument, Opt option) {
  auto const read = [&](std::string const& name) {
    return ReadFile(MapCURLOptionFile(kRead, mOptions->encoding, name, nullptr));
  };
  std::string content, name;
  if (option == kDataURLEncode) {
    // "name=text", "name@file", or either without a name, or only a text.
    std::size_t mark = argument.find('=');
    if (mark == argument.npos) mark = argument.find('@');
    content = argument.substr(mark == argument.npos ? 0 : mark + 1);
    if (mark != argument.npos && argument[mark] == '@') content = read(content);
    if (mark != argument.npos && mark > 0) name = argument.substr(0, mark) + '=';
    content = ConversionUtils::ConvertToURL(content);  // libcurl's own gives nothing for more than 8 MB
  } else if (option != kDataRaw && argument.size() >= 3 && argument[0] == '@') {
    content = read(argument.substr(1));
    if (option == kData) std::erase_if(content, [](char c) { return c == '\r' || c == '\n'; });
  } else {
    content = argument;
  }
  std::string& all = mOptions->postData ? *mOptions->postData : mOptions->postData.emplace();
  if (!all.empty()) all += '&';
  all += name + content;
}

void QNURLRequest::AppendFormData(std::string const& argument, bool isLiteral) {
  std::size_t const mark = argument.find('=');
  if (mark == argument.npos) return;
  std::size_t at = mark + 1;
  TransferOptions::FormPart part;
  part.name = argument.substr(0, mark);
  char const kind = isLiteral || at == argument.size() ? 0 : argument[at];
  if (kind == '<') {  // name=<file
    std::string const name = ReadToken(argument, ++at);
    part.files.push_back({MapCURLOptionFile(kRead, mOptions->encoding, name, nullptr), {}, {}});
    part.isFileContent = true;
    ReadAttribute(argument, kType, at, part.type);
  } else if (kind == '@') {  // name=@file;filename=shown;type=a/b,file
    do {
      TransferOptions::FormPart::File file;
      std::string const name = ReadToken(argument, ++at);
      file.path = MapCURLOptionFile(kRead, mOptions->encoding, name, &file.name);
      while (ReadAttribute(argument, kFileName, at, file.name) ||
             ReadAttribute(argument, kType, at, file.type)) {
      }
      part.files.push_back(std::move(file));
    } while (at < argument.size() && argument[at] == ',');
  } else {
    std::size_t type = isLiteral ? argument.npos : argument.find(kType, at);
    part.content = argument.substr(at, type == argument.npos ? type : type - at);
    if (type != argument.npos) ReadAttribute(argument, kType, type, part.type);
  }
  mOptions->form.push_back(std::move(part));
}

}  // namespace Velmar
