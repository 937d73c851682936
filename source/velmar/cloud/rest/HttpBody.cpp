#include "HttpBody.h"

#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>
#include <boost/uuid/random_generator.hpp>
#include <boost/uuid/uuid_io.hpp>
#include <cmath>

namespace io::swagger::client::model {

namespace {

// A number that isn't finite has no form in JSON; the plain writer would stop there, in the middle of the text.
struct Writer : rapidjson::Writer<rapidjson::StringBuffer> {
  using rapidjson::Writer<rapidjson::StringBuffer>::Writer;
  bool Double(double value) {
    return std::isfinite(value) ? rapidjson::Writer<rapidjson::StringBuffer>::Double(value) : Null();
  }
};

// Names come from files and users: what ends the quotes or the line must not.
std::string Quoted(unistring const& text) {
  std::string out = "\"";
  for (char const c : text.ToUTF8()) {
    if (c == '"')
      out += "%22";
    else if (c == '\r')
      out += "%0D";
    else if (c == '\n')
      out += "%0A";
    else
      out += c;
  }
  return out + '"';
}

}  // namespace

JsonBody::JsonBody(rapidjson::Value& json) {
  rapidjson::StringBuffer buffer;
  Writer writer(buffer);
  json.Accept(writer);
  json.SetNull();
  mText = unistring::FromUTF8({buffer.GetString(), buffer.GetSize()});
}

void JsonBody::writeTo(std::ostream& stream) {
  std::string const text = mText.ToUTF8();
  stream.write(text.data(), static_cast<std::streamsize>(text.size()));
}

void HttpContent::writeTo(std::ostream& stream) {
  if (!mData) return;
  mData->clear();  // a stream that was read to its end doesn't go back otherwise
  mData->seekg(0);
  char bytes[16384];
  while (mData->read(bytes, sizeof bytes), mData->gcount() > 0) stream.write(bytes, mData->gcount());
}

MultipartFormData::MultipartFormData()
    : mBoundary(unistring::FromASCII(boost::uuids::to_string(boost::uuids::random_generator()()))) {}

void MultipartFormData::add(std::shared_ptr<HttpContent> content) {
  mLookup[content->getName()] = content;
  mParts.push_back(std::move(content));
}

std::shared_ptr<HttpContent> MultipartFormData::getContent(unistring const& name) const {
  auto const found = mLookup.find(name);
  return found == mLookup.end() ? nullptr : found->second;
}

void MultipartFormData::writeTo(std::ostream& stream) {
  std::string const boundary = mBoundary.ToUTF8();
  for (auto const& part : mParts) {
    stream << "\r\n--" << boundary << "\r\nContent-Disposition: " << part->getContentDisposition().ToUTF8();
    if (!part->getName().empty()) stream << "; name=" << Quoted(part->getName());
    if (!part->getFileName().empty()) stream << "; filename=" << Quoted(part->getFileName());
    if (!part->getContentType().empty()) stream << "\r\nContent-Type: " << part->getContentType().ToUTF8();
    stream << "\r\n\r\n";
    part->writeTo(stream);
  }
  stream << "\r\n--" << boundary << "--\r\n";
}

}  // namespace io::swagger::client::model
