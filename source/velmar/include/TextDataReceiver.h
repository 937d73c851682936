#pragma once

#include "QNURLConnection.h"
#include "support/ByteBuffer.h"
#include "support/QuadChar.h"
#include "support/Unicode.h"
#include "support/Unistring.h"

namespace Velmar {

class Text;

// Learns from a URL's extension and from the reply's head what is fetched.
class VELMAR_EXPORT MimeEncodingReceiver : public IQNURLConnectionDelegate {
public:
  explicit MimeEncodingReceiver(unistring const& url) : mURL(url) { Reset(); }
  QuadChar GetMimeType() const noexcept { return mMimeType; }  // kType_FILE when nobody says it
  Unicode::Encoding GetEncoding() const noexcept { return mEncoding; }

  void ConnectionReset() override { Reset(); }
  void ConnectionDidReceiveResponse(QNURLConnection*, void* line, std::size_t size) override;

protected:
  unistring mURL;
  QuadChar mMimeType;
  Unicode::Encoding mEncoding;
  bool mKnowsMimeType, mKnowsCharset, mIsHTTP;

private:
  void Reset();
};

// Keeps what is fetched, and makes a text of it.
class VELMAR_EXPORT TextDataReceiver : public MimeEncodingReceiver {
public:
  using MimeEncodingReceiver::MimeEncodingReceiver;
  // 507 for what is no text, unless told that it is one; 2 for nothing and for what its encoding can't be.
  Error GetText(Text& text, bool forceText);

  void ConnectionReset() override;
  void ConnectionDidReceiveData(QNURLConnection*, void* data, std::size_t size) override;

private:
  ByteBuffer mData;
};

}  // namespace Velmar
