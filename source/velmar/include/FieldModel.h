#pragma once

#include "ModelBase.h"

namespace io::swagger::client::model {

// One model or a list of them, of whatever class, as conversions see it.
class ModelSlot {
public:
  virtual std::size_t Count() const = 0;
  virtual std::shared_ptr<ModelBase> At(std::size_t index) const = 0;
  virtual void Clear() = 0;
  virtual ModelBase& Add() = 0;

protected:
  ~ModelSlot() = default;
};

// A conversion. A model shows it its fields, one after the other; `isSet` is null for a field that is always there.
class FieldVisitor {
public:
  virtual void Text(char const* key, unistring& value, bool* isSet) = 0;
  virtual void Flag(char const* key, bool& value, bool* isSet) = 0;
  virtual void Number(char const* key, std::int32_t& value, bool* isSet) = 0;
  virtual void Texts(char const* key, std::vector<unistring>& list) = 0;
  template <class Model>
  void Nested(char const* key, std::shared_ptr<Model>& model, bool* isSet);
  template <class Model>
  void List(char const* key, std::vector<std::shared_ptr<Model>>& list);

protected:
  ~FieldVisitor() = default;
  virtual void NestedModel(char const* key, ModelSlot& model, bool* isSet) = 0;
  virtual void ModelList(char const* key, ModelSlot& list) = 0;
};

// A model that is made of fields. Its class lists them once, and all conversions work from that.
class VELMAR_EXPORT FieldModel : public ModelBase {
public:
  void validate() override {}
  using ModelBase::toJson;
  void toJson(rapidjson::Value& value, rapidjson::Document& document) const override;
  void fromJson(rapidjson::Document& document) override;
  void toMultipart(std::shared_ptr<MultipartFormData> form, unistring const& namePrefix) const override;
  void fromMultiPart(std::shared_ptr<MultipartFormData> form, unistring const& namePrefix) override;

private:
  virtual void VisitFields(FieldVisitor& visitor) = 0;
};

template <class Model>
void FieldVisitor::Nested(char const* key, std::shared_ptr<Model>& model, bool* isSet) {
  struct Slot final : ModelSlot {
    std::shared_ptr<Model>& model;
    explicit Slot(std::shared_ptr<Model>& m) : model(m) {}
    std::size_t Count() const override { return 1; }
    std::shared_ptr<ModelBase> At(std::size_t) const override { return model; }
    void Clear() override { model.reset(); }
    ModelBase& Add() override { return *(model = std::make_shared<Model>()); }
  } slot(model);
  NestedModel(key, slot, isSet);
}

template <class Model>
void FieldVisitor::List(char const* key, std::vector<std::shared_ptr<Model>>& list) {
  struct Slot final : ModelSlot {
    std::vector<std::shared_ptr<Model>>& list;
    explicit Slot(std::vector<std::shared_ptr<Model>>& l) : list(l) {}
    std::size_t Count() const override { return list.size(); }
    std::shared_ptr<ModelBase> At(std::size_t index) const override { return list[index]; }
    void Clear() override { list.clear(); }
    ModelBase& Add() override { return *list.emplace_back(std::make_shared<Model>()); }
  } slot(list);
  ModelList(key, slot);
}

}  // namespace io::swagger::client::model
