#pragma once

#include <cstdint>

#include "TextDataReceiver.h"

namespace Velmar {

class DBBinaryData;

// Gives a value for what a server sends, when it begins to come; null refuses it.
class IDBBinaryDataReceiverDataProvider {
public:
  virtual ~IDBBinaryDataReceiverDataProvider() = default;
  virtual void ProvideBinaryData(DBBinaryData*& value) = 0;
};

// Puts what a URL gives into a container, as one new stream. What has come before a failure stays there. It has neither a name
// nor a size then: DBBinaryData::GetContent and LoadFromByteBuffer, with the suggested name, make a picture of it.
class VELMAR_EXPORT DBBinaryDataReceiver : public MimeEncodingReceiver {
public:
  // The value or provider stays the caller's.
  DBBinaryDataReceiver(unistring const& url, DBBinaryData* value)
      : MimeEncodingReceiver(url), mValue(value) {}
  DBBinaryDataReceiver(unistring const& url, IDBBinaryDataReceiverDataProvider* provider)
      : MimeEncodingReceiver(url), mProvider(provider) {}

  // As the server says, in small letters, or the last part of the URL; empty until something has come.
  unistring const& GetSuggestedFileName() const noexcept { return mFileName; }

  void ConnectionDidReceiveResponse(QNURLConnection* connection, void* line, std::size_t size) override;
  void ConnectionDidReceiveData(QNURLConnection* connection, void* data, std::size_t size) override;
  void ConnectionDidFinishLoading(QNURLConnection* connection) override;
  void ConnectionDidFail(QNURLConnection* connection, Error const* error) override;

private:
  static constexpr std::uint32_t kClosed = 0xFFFFFFFF;
  void OpenStreamIfNeeded(QNURLConnection* connection);
  void CloseStream();

  IDBBinaryDataReceiverDataProvider* mProvider = nullptr;
  DBBinaryData* mValue = nullptr;
  std::uint32_t mStream = kClosed;
  unistring mFileName;
};

}  // namespace Velmar
