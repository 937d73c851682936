#pragma once

#include "HttpBody.h"

namespace io::swagger::client::model {

using JsonAllocator = rapidjson::Document::AllocatorType;

// What a request sends or a reply brings, as JSON or as a form. Reading never fails: what is missing or of another
// kind leaves a field empty.
class VELMAR_EXPORT ModelBase {
public:
  virtual ~ModelBase() = default;
  virtual void validate() = 0;
  // The value lives as long as the document.
  virtual void toJson(rapidjson::Value& value, rapidjson::Document& document) const = 0;
  virtual void fromJson(rapidjson::Document& document) = 0;
  virtual void toMultipart(std::shared_ptr<MultipartFormData> form, unistring const& namePrefix) const = 0;
  virtual void fromMultiPart(std::shared_ptr<MultipartFormData> form, unistring const& namePrefix) = 0;

  static rapidjson::Value toJson(unistring const& value, JsonAllocator& allocator);
  static rapidjson::Value toJson(int value) { return rapidjson::Value(value); }
  static rapidjson::Value toJson(std::int64_t value) { return rapidjson::Value(value); }
  static rapidjson::Value toJson(double value) { return rapidjson::Value(value); }
  static rapidjson::Value toJson(bool value) { return rapidjson::Value(value); }
  static rapidjson::Value toJson(std::shared_ptr<HttpContent> content, JsonAllocator& allocator);
  static rapidjson::Value toJson(std::shared_ptr<ModelBase> model,
                                 JsonAllocator& allocator);  // null without one
  static rapidjson::Value valueFromHttpContent(std::shared_ptr<HttpContent> content,
                                               JsonAllocator& allocator);

  static bool boolFromJson(rapidjson::Value& value) { return value.IsTrue(); }
  static std::int32_t int32_tFromJson(rapidjson::Value& value) { return value.IsInt() ? value.GetInt() : 0; }
  static std::int64_t int64_tFromJson(rapidjson::Value& value) {
    return value.IsInt64() ? value.GetInt64() : 0;
  }
  static double doubleFromJson(rapidjson::Value& value) { return value.IsNumber() ? value.GetDouble() : 0; }
  static float floatFromJson(rapidjson::Value& value) { return static_cast<float>(doubleFromJson(value)); }
  static unistring stringFromJson(rapidjson::Value& value);

  static std::shared_ptr<HttpContent> toHttpContent(unistring const& name, unistring const& value,
                                                    unistring const& contentType = {});
  static std::shared_ptr<HttpContent> toHttpContent(unistring const& name, rapidjson::Value const& value,
                                                    unistring const& contentType = {});
  static std::shared_ptr<HttpContent> toHttpContent(unistring const& name, int value,
                                                    unistring const& contentType = {});
  static std::shared_ptr<HttpContent> toHttpContent(unistring const& name, std::int64_t value,
                                                    unistring const& contentType = {});
  static std::shared_ptr<HttpContent> toHttpContent(unistring const& name, double value,
                                                    unistring const& contentType = {});
  static std::shared_ptr<HttpContent> toHttpContent(unistring const& name,
                                                    std::shared_ptr<HttpContent> value);

  static unistring stringFromHttpContent(std::shared_ptr<HttpContent> content);
  static bool boolFromHttpContent(std::shared_ptr<HttpContent> content);
  static std::int32_t int32_tFromHttpContent(std::shared_ptr<HttpContent> content);
  static std::int64_t int64_tFromHttpContent(std::shared_ptr<HttpContent> content);
  static float floatFromHttpContent(std::shared_ptr<HttpContent> content);
  static double doubleFromHttpContent(std::shared_ptr<HttpContent> content);

  static unistring toBase64(std::shared_ptr<std::istream> stream);
  static unistring toBase64(unistring value);
  static std::shared_ptr<std::istream> fromBase64(unistring const& value);  // throws std::invalid_argument
};

// A JSON object of any form.
class VELMAR_EXPORT Object : public ModelBase {
public:
  Object() { mValue.SetObject(); }
  Object& operator=(Object& other);  // takes the other's value, and leaves null there
  void validate() override {}
  void toJson(rapidjson::Value& value, rapidjson::Document& document) const override;
  void fromJson(rapidjson::Document& document) override;
  void toMultipart(std::shared_ptr<MultipartFormData> form, unistring const& namePrefix) const override;
  void fromMultiPart(std::shared_ptr<MultipartFormData> form, unistring const& namePrefix) override;
  unistring getValue(unistring const& key) const;
  void setValue(unistring const& key, rapidjson::Value value, rapidjson::Document document);

private:
  rapidjson::Document mValue;
};

unistring PartName(unistring const& prefix, char const* key);  // prefix.key

}  // namespace io::swagger::client::model
