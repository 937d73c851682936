#include "FieldModel.h"

namespace io::swagger::client::model {

namespace {

using rapidjson::Document;
using rapidjson::Value;

void ReadModel(ModelBase& model, Value const& value) {
  Document document;  // of its own: a model may keep what it reads
  document.CopyFrom(value, document.GetAllocator());
  model.fromJson(document);
}

void ReadList(ModelSlot& list, Value const& array) {
  if (!array.IsArray()) return;
  for (Value const& element : array.GetArray()) ReadModel(list.Add(), element);
}

void ReadTexts(std::vector<unistring>& list, Value& array) {
  if (!array.IsArray()) return;
  for (Value& element : array.GetArray()) list.push_back(ModelBase::stringFromJson(element));
}

Value ListToJson(ModelSlot const& list, JsonAllocator& allocator) {
  Value array(rapidjson::kArrayType);
  for (std::size_t i = 0; i < list.Count(); ++i)
    array.PushBack(ModelBase::toJson(list.At(i), allocator), allocator);
  return array;
}

Value TextsToJson(std::vector<unistring> const& list, JsonAllocator& allocator) {
  Value array(rapidjson::kArrayType);
  for (unistring const& text : list) array.PushBack(ModelBase::toJson(text, allocator), allocator);
  return array;
}

bool IsWritten(bool const* isSet) { return !isSet || *isSet; }

struct JsonWriter final : FieldVisitor {
  Value& object;
  JsonAllocator& allocator;
  JsonWriter(Value& o, JsonAllocator& a) : object(o), allocator(a) {}

  void Put(char const* key, Value value) { object.AddMember(rapidjson::StringRef(key), value, allocator); }
  void Text(char const* key, unistring& value, bool* isSet) override {
    if (IsWritten(isSet)) Put(key, ModelBase::toJson(value, allocator));
  }
  void Flag(char const* key, bool& value, bool* isSet) override {
    if (IsWritten(isSet)) Put(key, Value(value));
  }
  void Number(char const* key, std::int32_t& value, bool* isSet) override {
    if (IsWritten(isSet)) Put(key, Value(value));
  }
  void NestedModel(char const* key, ModelSlot& model, bool* isSet) override {
    if (IsWritten(isSet)) Put(key, ModelBase::toJson(model.At(0), allocator));
  }
  // Lists go by what they hold, whether they were set or not.
  void Texts(char const* key, std::vector<unistring>& list) override {
    if (!list.empty()) Put(key, TextsToJson(list, allocator));
  }
  void ModelList(char const* key, ModelSlot& list) override {
    if (list.Count() != 0) Put(key, ListToJson(list, allocator));
  }
};

struct JsonReader final : FieldVisitor {
  Value& root;
  explicit JsonReader(Value& r) : root(r) {}

  // Calls `read` with the member; with null for a required field that is missing.
  template <class Read>
  void Get(char const* key, bool* isSet, Read read) {
    Value null;
    Value* const member = Find(key);
    if (member || !isSet) read(member ? *member : null);
    if (member && isSet) *isSet = true;
  }
  Value* Find(char const* key) {
    if (!root.IsObject()) return nullptr;
    auto const found = root.FindMember(key);
    return found.operator==(root.MemberEnd()) ? nullptr : &found->value;
  }
  void Text(char const* key, unistring& value, bool* isSet) override {
    Get(key, isSet, [&](Value& member) { value = ModelBase::stringFromJson(member); });
  }
  void Flag(char const* key, bool& value, bool* isSet) override {
    Get(key, isSet, [&](Value& member) { value = ModelBase::boolFromJson(member); });
  }
  void Number(char const* key, std::int32_t& value, bool* isSet) override {
    Get(key, isSet, [&](Value& member) { value = ModelBase::int32_tFromJson(member); });
  }
  void NestedModel(char const* key, ModelSlot& model, bool* isSet) override {
    Value* const member = Find(key);
    if (!member) return;
    ReadModel(model.Add(), *member);
    if (isSet) *isSet = true;
  }
  void Texts(char const* key, std::vector<unistring>& list) override {
    list.clear();
    if (Value* const member = Find(key)) ReadTexts(list, *member);
  }
  void ModelList(char const* key, ModelSlot& list) override {
    list.Clear();
    if (Value* const member = Find(key)) ReadList(list, *member);
  }
};

struct FormWriter final : FieldVisitor {
  MultipartFormData& form;
  unistring const& prefix;
  FormWriter(MultipartFormData& f, unistring const& p) : form(f), prefix(p) {}

  void Text(char const* key, unistring& value, bool* isSet) override {
    if (IsWritten(isSet)) form.add(ModelBase::toHttpContent(PartName(prefix, key), value));
  }
  void Flag(char const* key, bool& value, bool* isSet) override {
    if (IsWritten(isSet)) form.add(ModelBase::toHttpContent(PartName(prefix, key), int{value}));
  }
  void Number(char const* key, std::int32_t& value, bool* isSet) override {
    if (IsWritten(isSet)) form.add(ModelBase::toHttpContent(PartName(prefix, key), value));
  }
  void NestedModel(char const*, ModelSlot&, bool*) override {}  // forms have none
  void Texts(char const* key, std::vector<unistring>& list) override {
    Document document;
    if (!list.empty()) Put(key, TextsToJson(list, document.GetAllocator()));
  }
  void ModelList(char const* key, ModelSlot& list) override {
    Document document;
    if (list.Count() != 0) Put(key, ListToJson(list, document.GetAllocator()));
  }
  void Put(char const* key, Value const& array) {
    form.add(ModelBase::toHttpContent(PartName(prefix, key), array, u"application/json"));
  }
};

struct FormReader final : FieldVisitor {
  MultipartFormData& form;
  unistring const& prefix;
  FormReader(MultipartFormData& f, unistring const& p) : form(f), prefix(p) {}

  template <class T>
  void Get(char const* key, T& value, bool* isSet, T (*read)(std::shared_ptr<HttpContent>)) {
    auto const part = form.getContent(PartName(prefix, key));
    if (part || !isSet) value = part ? read(part) : T();
    if (part && isSet) *isSet = true;
  }
  void Text(char const* key, unistring& value, bool* isSet) override {
    Get(key, value, isSet, ModelBase::stringFromHttpContent);
  }
  void Flag(char const* key, bool& value, bool* isSet) override {
    Get(key, value, isSet, ModelBase::boolFromHttpContent);
  }
  void Number(char const* key, std::int32_t& value, bool* isSet) override {
    Get(key, value, isSet, ModelBase::int32_tFromHttpContent);
  }
  void NestedModel(char const*, ModelSlot&, bool*) override {}
  void Texts(char const* key, std::vector<unistring>& list) override {
    list.clear();
    Document document;
    if (Parse(key, document)) ReadTexts(list, document);
  }
  void ModelList(char const* key, ModelSlot& list) override {
    list.Clear();
    Document document;
    if (Parse(key, document)) ReadList(list, document);
  }
  bool Parse(char const* key, Document& document) {
    auto const part = form.getContent(PartName(prefix, key));
    if (!part) return false;
    std::string const text = ModelBase::stringFromHttpContent(part).ToUTF8();
    return !document.Parse(text.data(), text.size()).HasParseError();
  }
};

}  // namespace

// Both writers only read the fields, but visitors see them all alike.
void FieldModel::toJson(Value& value, Document& document) const {
  value.SetObject();
  JsonWriter writer(value, document.GetAllocator());
  const_cast<FieldModel*>(this)->VisitFields(writer);
}

void FieldModel::fromJson(Document& document) {
  JsonReader reader(document);
  VisitFields(reader);
}

void FieldModel::toMultipart(std::shared_ptr<MultipartFormData> form, unistring const& namePrefix) const {
  FormWriter writer(*form, namePrefix);
  const_cast<FieldModel*>(this)->VisitFields(writer);
}

void FieldModel::fromMultiPart(std::shared_ptr<MultipartFormData> form, unistring const& namePrefix) {
  FormReader reader(*form, namePrefix);
  VisitFields(reader);
}

}  // namespace io::swagger::client::model
