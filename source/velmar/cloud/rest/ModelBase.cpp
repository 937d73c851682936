#include "ModelBase.h"

#include <openssl/evp.h>
#include <rapidjson/stringbuffer.h>
#include <rapidjson/writer.h>
#include <sstream>
#include <stdexcept>

namespace io::swagger::client::model {

namespace {

std::shared_ptr<HttpContent> FormPart(unistring const& name, std::string const& bytes,
                                      unistring const& contentType) {
  auto part = std::make_shared<HttpContent>();
  part->setName(name);
  part->setContentDisposition(u"form-data");
  part->setContentType(contentType);
  part->setData(std::make_shared<std::stringstream>(bytes));
  return part;
}

template <class Number>
std::string Decimal(Number value) {
  std::ostringstream out;
  out.imbue(std::locale::classic());
  out << value;
  return out.str();
}

std::string Bytes(std::istream& stream) {
  stream.clear();
  stream.seekg(0);
  return {std::istreambuf_iterator<char>(stream), {}};
}

template <class Number>
Number ReadNumber(std::shared_ptr<HttpContent> const& content) {
  std::istringstream in(ModelBase::stringFromHttpContent(content).ToUTF8());
  in.imbue(std::locale::classic());
  Number value{};
  in >> value;  // "2" as a bool is true, although the stream then says that it failed
  return value;
}

std::string Base64(std::string const& bytes) {
  std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');
  text.resize(static_cast<std::size_t>(EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()),
                                                       reinterpret_cast<unsigned char const*>(bytes.data()),
                                                       static_cast<int>(bytes.size()))));
  return text;
}

int Sextet(char16_t c) {
  if (c >= u'A' && c <= u'Z') return c - u'A';
  if (c >= u'a' && c <= u'z') return c - u'a' + 26;
  if (c >= u'0' && c <= u'9') return c - u'0' + 52;
  return c == u'+' ? 62 : c == u'/' ? 63 : -1;
}

}  // namespace

unistring PartName(unistring const& prefix, char const* key) {
  unistring name = prefix;
  if (!name.empty() && name.back() != u'.') name += u'.';
  return name += unistring::FromASCII(key);
}

rapidjson::Value ModelBase::toJson(unistring const& value, JsonAllocator& allocator) {
  std::string const text = value.ToUTF8();
  return rapidjson::Value(text.data(), static_cast<rapidjson::SizeType>(text.size()), allocator);
}

rapidjson::Value ModelBase::toJson(std::shared_ptr<HttpContent> content, JsonAllocator& allocator) {
  rapidjson::Value value(rapidjson::kObjectType);
  value.AddMember("ContentDisposition", toJson(content->getContentDisposition(), allocator), allocator);
  value.AddMember("ContentType", toJson(content->getContentType(), allocator), allocator);
  value.AddMember("FileName", toJson(content->getFileName(), allocator), allocator);
  value.AddMember("InputStream", toJson(toBase64(content->getData()), allocator), allocator);
  return value;
}

rapidjson::Value ModelBase::toJson(std::shared_ptr<ModelBase> model, JsonAllocator& allocator) {
  rapidjson::Value value;
  rapidjson::Document document(&allocator);
  if (model) model->toJson(value, document);
  return value;
}

rapidjson::Value ModelBase::valueFromHttpContent(std::shared_ptr<HttpContent> content,
                                                 JsonAllocator& allocator) {
  rapidjson::Value value(rapidjson::kObjectType);
  value.AddMember("HttpContent", toJson(stringFromHttpContent(std::move(content)), allocator), allocator);
  return value;
}

unistring ModelBase::stringFromJson(rapidjson::Value& value) {
  return value.IsString() ? unistring::FromUTF8(value.GetString()) : unistring();  // to the first NUL
}

std::shared_ptr<HttpContent> ModelBase::toHttpContent(unistring const& name, unistring const& value,
                                                      unistring const& contentType) {
  return FormPart(name, value.ToUTF8(), contentType);
}

std::shared_ptr<HttpContent> ModelBase::toHttpContent(unistring const& name, rapidjson::Value const& value,
                                                      unistring const& contentType) {
  if (value.IsString()) return FormPart(name, {value.GetString(), value.GetStringLength()}, contentType);
  rapidjson::StringBuffer buffer;
  rapidjson::Writer<rapidjson::StringBuffer> writer(buffer);
  value.Accept(writer);
  return FormPart(name, {buffer.GetString(), buffer.GetSize()}, contentType);
}

std::shared_ptr<HttpContent> ModelBase::toHttpContent(unistring const& name, int value,
                                                      unistring const& contentType) {
  return FormPart(name, Decimal(value), contentType);
}
std::shared_ptr<HttpContent> ModelBase::toHttpContent(unistring const& name, std::int64_t value,
                                                      unistring const& contentType) {
  return FormPart(name, Decimal(value), contentType);
}
std::shared_ptr<HttpContent> ModelBase::toHttpContent(unistring const& name, double value,
                                                      unistring const& contentType) {
  return FormPart(name, Decimal(value), contentType);
}
std::shared_ptr<HttpContent> ModelBase::toHttpContent(unistring const& name,
                                                      std::shared_ptr<HttpContent> value) {
  auto part = std::make_shared<HttpContent>(*value);
  part->setName(name);
  return part;
}

unistring ModelBase::stringFromHttpContent(std::shared_ptr<HttpContent> content) {
  auto const data = content ? content->getData() : nullptr;
  return data ? unistring::FromUTF8(Bytes(*data)) : unistring();
}
bool ModelBase::boolFromHttpContent(std::shared_ptr<HttpContent> content) {
  return ReadNumber<bool>(content);
}
std::int32_t ModelBase::int32_tFromHttpContent(std::shared_ptr<HttpContent> content) {
  return ReadNumber<std::int32_t>(content);
}
std::int64_t ModelBase::int64_tFromHttpContent(std::shared_ptr<HttpContent> content) {
  return ReadNumber<std::int64_t>(content);
}
float ModelBase::floatFromHttpContent(std::shared_ptr<HttpContent> content) {
  return ReadNumber<float>(content);
}
double ModelBase::doubleFromHttpContent(std::shared_ptr<HttpContent> content) {
  return ReadNumber<double>(content);
}

unistring ModelBase::toBase64(std::shared_ptr<std::istream> stream) {
  return unistring::FromASCII(Base64(stream ? Bytes(*stream) : std::string()));
}
unistring ModelBase::toBase64(unistring value) { return unistring::FromASCII(Base64(value.ToUTF8())); }

std::shared_ptr<std::istream> ModelBase::fromBase64(unistring const& value) {
  std::string bytes;
  for (std::size_t i = 0; i < value.size(); i += 4) {
    unsigned bits = 0;
    std::size_t count = 0;
    for (; count < 4; ++count) {
      char16_t const c = i + count < value.size() ? value[i + count] : u'\0';
      int const sextet = Sextet(c);
      if (sextet >= 0) {
        bits |= static_cast<unsigned>(sextet) << (18 - 6 * count);
        continue;
      }
      if (c != u'=') throw std::invalid_argument("Non-Valid Character in Base 64!");
      bool const padded = count >= 2 && i + 4 == value.size() && value.back() == u'=';
      if (!padded) throw std::invalid_argument("Invalid Padding in Base 64!");
      break;
    }
    for (std::size_t byte = 0; byte + 1 < count; ++byte) bytes += static_cast<char>(bits >> (16 - 8 * byte));
  }
  return std::make_shared<std::stringstream>(bytes);
}

Object& Object::operator=(Object& other) {
  if (this == &other) return *this;
  mValue.CopyFrom(other.mValue, mValue.GetAllocator());
  other.mValue.SetNull();
  return *this;
}

void Object::toJson(rapidjson::Value& value, rapidjson::Document& document) const {
  value.CopyFrom(mValue, document.GetAllocator());
}

void Object::fromJson(rapidjson::Document& document) {
  rapidjson::Document fresh;
  fresh.CopyFrom(document, fresh.GetAllocator());
  mValue.Swap(fresh);
}

void Object::toMultipart(std::shared_ptr<MultipartFormData> form, unistring const& namePrefix) const {
  form->add(toHttpContent(PartName(namePrefix, "object"), mValue, u"application/json"));
}

void Object::fromMultiPart(std::shared_ptr<MultipartFormData> form, unistring const& namePrefix) {
  auto const part = form->getContent(PartName(namePrefix, "object"));
  if (!part) return;
  rapidjson::Document fresh;
  static_cast<rapidjson::Value&>(fresh) = valueFromHttpContent(part, fresh.GetAllocator());
  mValue.Swap(fresh);
}

unistring Object::getValue(unistring const& key) const {
  if (!mValue.IsObject()) return {};
  std::string const name = key.ToUTF8();
  auto const found = mValue.FindMember(rapidjson::Value(rapidjson::StringRef(name.data(), name.size())));
  if (found == mValue.MemberEnd() || !found->value.IsString()) return {};
  return unistring::FromUTF8({found->value.GetString(), found->value.GetStringLength()});
}

void Object::setValue(unistring const& key, rapidjson::Value value, rapidjson::Document) {
  auto& allocator = mValue.GetAllocator();
  if (!mValue.IsObject()) mValue.SetObject();
  rapidjson::Value copy(value, allocator);  // its memory goes with the document that came along
  mValue.AddMember(ModelBase::toJson(key, allocator), copy, allocator);
}

}  // namespace io::swagger::client::model
