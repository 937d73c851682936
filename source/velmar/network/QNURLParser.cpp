#include "QNURLParser.h"

#include "support/Unicode.h"

namespace Velmar {

namespace {

// Takes off what stands before a place, and one unit more.
unistring CutAt(unistring& text, std::size_t at) {
  unistring const front(text.substr(0, at));
  text.erase(0, at + 1);
  return front;
}

}  // namespace

bool QNURLParser::SetWithURLString(unistring const& url) {
  ClearAllDataMembers();
  unistring rest = url;
  Unicode::StripLeadingSpaces(rest);
  Unicode::StripTrailingSpaces(rest);
  if (rest.starts_with(u'<')) Unicode::StripLeadingCharacter(rest, u'<');
  if (rest.ends_with(u'>')) Unicode::StripTrailingCharacter(rest, u'>');
  if (unistring(rest.substr(0, 4)).CaseInsensitiveEqual(u"URL:")) rest.erase(0, 4);

  bool valid = false;
  if (std::size_t const colon = rest.find(u':'); colon != rest.npos && rest.compare(colon, 3, u"://") == 0) {
    mProtocol = rest.substr(0, colon);
    rest.erase(0, colon + 3);
    valid = ReadAddress(rest);
  }
  if (std::size_t const slash = rest.rfind(u'/'); slash != rest.npos) {
    mPath = rest.substr(0, slash);
    rest.erase(0, slash + (slash > 0 ? 1 : 0));
  }
  mObject = rest;
  return valid;
}

bool QNURLParser::ReadAddress(unistring& rest) {
  if (rest.find(u'/') == rest.npos) rest += u'/';
  if (mProtocol == u"file") {
    mAddress.swap(rest);
    return true;
  }
  std::size_t const slash = rest.find(u'/');
  unistring authority = slash == 0 ? unistring() : CutAt(rest, slash);
  std::size_t const bracket = authority.find(u'[');
  mIPVersion = bracket != authority.npos && authority.find(u']', bracket) != authority.npos;
  if (std::size_t const at = authority.rfind(u'@'); at != authority.npos) {
    mAccount = CutAt(authority, at);
    if (std::size_t const colon = mAccount.find(u':'); colon != mAccount.npos) {
      mPassword = mAccount.substr(colon + 1);
      mAccount.erase(colon);
    }
  }
  if (mIPVersion != 0) {
    if (!ReadBrackets(authority)) return false;
  } else if (std::size_t const colon = authority.find(u':'); colon != authority.npos) {
    mAddress = CutAt(authority, colon);
    mPort = authority;
  } else {
    mAddress = authority;
  }
  return !mAddress.empty() || rest.starts_with(u'/');
}

// "[::1]:80", or with a version as "[v6.::1]".
bool QNURLParser::ReadBrackets(unistring const& authority) {
  std::size_t begin = authority.find(u'[') + 1;
  std::size_t const end = authority.find(u']', begin);
  if (begin == 0 || end == authority.npos) return false;
  if ((authority[begin] | 32) == u'v') {
    std::size_t const dot = authority.find(u'.', begin), colon = authority.find(u':', begin);
    if (colon == authority.npos || dot > colon) return false;
    begin = dot + 1;
  }
  if (begin > end) return false;
  mAddress = authority.substr(begin, end - begin);
  if (authority.compare(end + 1, 1, u":") == 0) mPort = authority.substr(end + 2);
  return true;
}

void QNURLParser::GetAddress(unistring& text) const {
  text = mIPVersion == 1 ? unistring(u'[' + mAddress + u']') : mAddress;
}

bool QNURLParser::GetURLString(unistring& url) const {
  if (!IsValid()) return false;
  unistring address;
  GetAddress(address);
  url = mProtocol + u"://" + mAccount;
  if (!mPassword.empty()) url += u':' + mPassword;
  if (!mAccount.empty() || !mPassword.empty()) url += u'@';
  url += address;
  if (!mPort.empty()) url += u':' + mPort;
  if (mPath.empty() && mObject.empty() && mAddress.find(u'\\') == mAddress.npos) url += u'/';
  if (!mPath.empty()) url += u'/' + mPath;
  if (!mObject.empty()) url += u'/' + mObject;
  return true;
}

void QNURLParser::InsureProtocolExists(unistring& url) {
  if (url.find(u"://") == url.npos && url.find(u"mailto:") == url.npos) url.insert(0, u"http://");
}

unistring QNURLParser::URLCleaner(unistring const& url, bool utf8) {
  std::size_t const query = std::min(url.size(), url.find(u'?'));
  std::string bytes;
  unistring decoded;
  unistring(url.substr(0, query)).ConvertToStdString(bytes, utf8 ? Unicode::kUTF8 : Unicode::kISO8859_1);
  decoded.ConvertFromUTF8URL(bytes);
  return decoded + url.substr(query);
}

}  // namespace Velmar
