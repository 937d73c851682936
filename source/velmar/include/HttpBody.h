#pragma once

#include <rapidjson/document.h>
#include <istream>
#include <map>
#include <memory>
#include <ostream>
#include <vector>

#include "support/Unistring.h"

namespace io::swagger::client::model {

using Velmar::unistring;

// What a request sends: it writes itself as often as it is asked.
class VELMAR_EXPORT IHttpBody {
public:
  virtual ~IHttpBody() = default;
  virtual void writeTo(std::ostream& stream) = 0;
};

// The text of a JSON value, fixed when it is made.
class VELMAR_EXPORT JsonBody : public IHttpBody {
public:
  JsonBody(rapidjson::Value& json);  // takes the value over, and leaves null
  void writeTo(std::ostream& stream) override;

private:
  unistring mText;
};

// One part of a form. Copies share the stream of data, its reading position too.
class VELMAR_EXPORT HttpContent {
public:
  virtual ~HttpContent() = default;
  virtual unistring getContentDisposition() const { return mContentDisposition; }
  virtual void setContentDisposition(unistring const& value) { mContentDisposition = value; }
  virtual unistring getName() const { return mName; }
  virtual void setName(unistring const& value) { mName = value; }
  virtual unistring getFileName() const { return mFileName; }
  virtual void setFileName(unistring const& value) { mFileName = value; }
  virtual unistring getContentType() const { return mContentType; }
  virtual void setContentType(unistring const& value) { mContentType = value; }
  virtual std::shared_ptr<std::istream> getData() const { return mData; }
  virtual void setData(std::shared_ptr<std::istream> value) { mData = std::move(value); }
  virtual void writeTo(std::ostream& stream);  // all data from its beginning; nothing without any

private:
  unistring mContentDisposition, mName, mFileName, mContentType;
  std::shared_ptr<std::istream> mData;
};

// A body of type multipart/form-data (RFC 7578). A later part hides earlier ones of its name, but all are sent.
class VELMAR_EXPORT MultipartFormData : public IHttpBody {
public:
  MultipartFormData();  // with a random boundary
  MultipartFormData(unistring const& boundary) : mBoundary(boundary) {}
  void writeTo(std::ostream& stream) override;
  virtual void add(std::shared_ptr<HttpContent> content);
  virtual unistring getBoundary() { return mBoundary; }
  virtual std::shared_ptr<HttpContent> getContent(unistring const& name) const;
  virtual bool hasContent(unistring const& name) const { return mLookup.contains(name); }

private:
  std::vector<std::shared_ptr<HttpContent>> mParts;
  unistring mBoundary;
  std::map<unistring, std::shared_ptr<HttpContent>> mLookup;
};

}  // namespace io::swagger::client::model
