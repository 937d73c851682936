#pragma once

#include <cstdint>

#include "support/Export.h"
#include "support/Unistring.h"

namespace Velmar {

// "protocol://account:password@address:port/path/object" in its parts. Nothing in them is decoded.
class VELMAR_EXPORT QNURLParser {
public:
  QNURLParser() = default;
  explicit QNURLParser(unistring const& url) { SetWithURLString(url); }
  QNURLParser(unistring const& protocol, unistring const& address, unistring const& object)
      : mProtocol(protocol), mAddress(address), mObject(object) {}

  // Also reads "<URL:...>". False without a protocol, or where neither an address nor a path follows it; the parts are then
  // what could be told, and the path is that of the whole text.
  bool SetWithURLString(unistring const& url);
  bool GetURLString(unistring& url) const;  // false, and nothing changed, for parts that are not valid
  bool IsValid() const noexcept {
    return !mProtocol.empty() && (!mAddress.empty() || mObject.starts_with(u'/'));
  }
  bool HasPath() const noexcept { return !mPath.empty(); }
  bool HasObject() const noexcept { return !mObject.empty(); }

  void GetProtocol(unistring& text) const { text = mProtocol; }
  void GetAccount(unistring& text) const { text = mAccount; }
  void GetPassword(unistring& text) const { text = mPassword; }
  void GetAddress(unistring& text) const;  // an IPv6 address in its brackets
  void GetPort(unistring& text) const { text = mPort; }
  void GetPath(unistring& text) const { text = mPath; }
  void GetObjectName(unistring& text) const { text = mObject; }
  unistring const& GetAccount() const noexcept { return mAccount; }
  unistring const& GetPassword() const noexcept { return mPassword; }
  unistring const& GetAddress() const noexcept { return mAddress; }  // without brackets
  unistring const& GetObjectName() const noexcept { return mObject; }

  void SetProtocol(unistring const& text) { mProtocol = text; }
  void SetAccount(unistring const& text) { mAccount = text; }
  void SetPassword(unistring const& text) { mPassword = text; }
  void SetAddress(unistring const& text) { mAddress = text; }
  void SetPort(unistring const& text) { mPort = text; }
  void SetPath(unistring const& text) { mPath = text; }
  void SetObject(unistring const& text) { mObject = text; }
  void ClearAllDataMembers() { *this = QNURLParser(); }

  static void InsureProtocolExists(unistring& url);  // "http" where there is none
  // Decodes what stands before the query, whose bytes are UTF-8 or else Latin-1.
  static unistring URLCleaner(unistring const& url, bool utf8);

private:
  bool ReadAddress(unistring& rest);
  bool ReadBrackets(unistring const& authority);

  unistring mProtocol, mAccount, mPassword, mAddress, mPort, mPath, mObject;
  std::uint32_t mIPVersion = 0;  // 1 for an address in brackets
};

}  // namespace Velmar
