/*
 * Packs what this process tells of itself into a byte sequence and unpacks what the other end
 * told. Write and Read go through the same fields in the same order, since nothing in the bytes
 * names a field; a change to one needs the same change in the other. Reader moves a single
 * position forward, checks each step against the end and throws BAD_PARAM when too little is left.
 */
#include "network/orb/RCInformation.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "CloudFactory.h"
#include "DBResource.h"
#include "RCNetworkStack.h"
#include "support/ApplicationInfo.h"
#include "support/Machine.h"
#include "support/Scsu.h"

namespace Velmar {

namespace {

constexpr std::size_t kMostText = 250;

void PutText(std::string& bytes, unistring const& text) {
  std::string compressed = SCSUCompressFromUnistring(text);
  // Cut after compression, so that the size fits the length byte.
  if (compressed.size() > kMostText) compressed.resize(kMostText);
  bytes += static_cast<char>(compressed.size());
  bytes += compressed;
}

Locale::Type GetOwnLanguage() {
  Locale::Type const type = DBResource::GetLocaleTypeOfResources();
  return type != Locale::kNone ? type : Locale(Locale::kSystem).GetType();
}

unistring GetOwnVersion() {
  unistring version;
  if (CloudFactory::IsCloud20()) version.append(RCInformation::kCloudEdition) += u"2.";
  return version += ApplicationInfo::GetVersionString();
}

struct Reader {
  std::uint8_t Byte() {
    if (at >= bytes.length()) throw CORBA::BAD_PARAM();
    return bytes[at++];
  }
  unistring Text() {
    std::uint32_t const length = Byte();
    // Byte has just made sure that at is not beyond the end, so the subtraction can't wrap; at
    // moves on only when the text is known to fit.
    if (length > bytes.length() - at) throw CORBA::BAD_PARAM();
    unistring text;
    SCSUExpandToUnistring({reinterpret_cast<char const*>(bytes.get_buffer()) + at, length}, text);
    at += length;
    return text;
  }
  OctetSeq const& bytes;
  std::uint32_t at;
};

}  // namespace

void RCInformation::Write(OctetSeq& to, std::uint32_t begin, bool isRefused) {
  RCNetworkStack& stack = RCNetworkStack::Get();
  unistring addresses;
  stack.GetMACAddresses(addresses);
  std::string bytes;
  bytes += static_cast<char>(ApplicationInfo::GetExecutableType());
  bytes += static_cast<char>(std::max(1, ApplicationInfo::GetApplicationType()));
  PutText(bytes, stack.GetHostName());
  // An empty text keeps this place in the order; Read passes over it.
  PutText(bytes, {});
  PutText(bytes, GetOwnVersion());
  PutText(bytes, addresses);
  bytes += static_cast<char>(GetOwnLanguage());
  bytes += static_cast<char>(isRefused ? 0 : kProtocol);
  PutText(bytes, Machine::GetPersistentID());
  PutText(bytes, RCConnection::GetWebServicesSettings());
  PutText(bytes, stack.GetStandbyAddress());
  // What stands before begin is kept; anything behind it is overwritten.
  to.length(begin + static_cast<std::uint32_t>(bytes.size()));
  std::memcpy(to.get_buffer() + begin, bytes.data(), bytes.size());
}

RCConnection::Peer RCInformation::Read(OctetSeq const& bytes, std::uint32_t begin) {
  Reader reader{bytes, begin};
  RCConnection::Peer peer;
  peer.executableType = reader.Byte();
  peer.applicationType = reader.Byte();
  peer.name = reader.Text();
  reader.Text();
  peer.version = reader.Text();
  peer.macAddress = reader.Text();
  peer.language = static_cast<Locale::Type>(reader.Byte());
  peer.protocol = reader.Byte();
  peer.persistentId = reader.Text();
  peer.webServices = reader.Text();
  peer.standbyAddress = reader.Text();
  return peer;
}

}  // namespace Velmar
