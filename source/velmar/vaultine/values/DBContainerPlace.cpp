#include "DBContainerPlace.h"

#include <algorithm>
#include <cstring>

namespace Velmar {

namespace {

// Numbers stand with their lowest byte first, texts in UTF-8 with a zero behind them.
//
// REMO    0      u32  encryption type; 0: open storage
//         4      i32  number of the base folder; -1: none
//         8      text the path of open storage, unless it is empty
//
// second  0      u32  size of the data
// type    4      u32  0
//         8      16   digest of the file
//         24     text its name

void PutNumber(std::string& bytes, std::uint32_t value) {
  for (int i = 0; i < 4; ++i) bytes += static_cast<char>(value >> (8 * i));
}
std::uint32_t GetNumber(std::string const& bytes, std::size_t at) {
  std::uint32_t value = 0;
  for (int i = 3; i >= 0; --i) value = value << 8 | static_cast<unsigned char>(bytes[at + i]);
  return value;
}
unistring GetText(std::string const& bytes, std::size_t at) {
  return at < bytes.size() ? unistring::FromUTF8(bytes.c_str() + at) : unistring();
}

std::string GetBytes(ByteBuffer const& buffer) {
  std::string bytes(static_cast<std::size_t>(std::min<std::uint64_t>(buffer.GetSize(), 4096)), '\0');
  if (!bytes.empty() && buffer.Get(0, bytes.size(), bytes.data()) != 0) bytes.clear();
  return bytes;
}

}  // namespace

DBContainerPlace DBContainerPlace::Read(ByteBuffer const& remo) {
  std::string const bytes = GetBytes(remo);
  DBContainerPlace place;
  if (bytes.size() >= 4) place.encryptionType = bytes[0] & 7;
  if (bytes.size() >= 8) place.baseFolder = static_cast<std::int32_t>(GetNumber(bytes, 4));
  if (!place.IsSecure()) place.path = GetText(bytes, 8);
  return place;
}

Error DBContainerPlace::Write(ByteBuffer& remo) const {
  std::string bytes;
  PutNumber(bytes, static_cast<std::uint32_t>(encryptionType & 7));
  PutNumber(bytes, static_cast<std::uint32_t>(baseFolder));
  if (!IsSecure() && !path.empty()) bytes += path.ToUTF8() + '\0';
  return remo.Set(bytes.data(), bytes.size());
}

void DBContainerPlace::GetRelativeFolder(unistring& folder, unistring& prefix) const {
  folder = IsSecure() ? unistring(u"Secure/") : path;
  std::replace(folder.begin(), folder.end(), u'/', u'\\');
  prefix.clear();
  if (folder.empty() || folder.back() != u':') return;
  std::size_t const begin = folder.rfind(u'\\') + 1;  // 0 when there is none
  prefix = folder.substr(begin, folder.size() - 1 - begin);
  folder.resize(begin);
}

unistring DBContainerPlace::GenerateSecureString(CRC const& crc, QuadChar const& type) {
  CRCContext context;
  context.Update(crc.GetBytes(), CRC::kSize);
  std::string code;
  PutNumber(code, type.GetValue());
  context.Update(code.data(), code.size());
  return context.Get().ConvertToBase16String();
}

void DBContainerPlace::GenerateSecureName(CRC const& crc, QuadChar const& type, unistring& folder,
                                          unistring& name) {
  unistring const text = GenerateSecureString(crc, type);
  std::size_t at = 0;
  for (std::size_t const length : {2, 2, 8, 8, 8}) {
    folder += text.substr(at, length);
    folder += u'\\';
    at += length;
  }
  name += text.substr(at);
}

bool DBContainerFile::Read(ByteBuffer const& reference, DBContainerFile& file) {
  std::string const bytes = GetBytes(reference);
  file = {};
  if (bytes.size() >= 4) file.size = GetNumber(bytes, 0);
  if (bytes.size() < 24) return false;
  std::memcpy(file.digest.GetBytes(), &bytes[8], CRC::kSize);
  file.name = GetText(bytes, 24);
  return true;
}

Error DBContainerFile::Write(ByteBuffer& reference) const {
  std::string bytes;
  PutNumber(bytes, size);
  PutNumber(bytes, 0);
  bytes.append(reinterpret_cast<char const*>(digest.GetBytes()), CRC::kSize);
  bytes += name.ToUTF8() + '\0';
  return reference.Set(bytes.data(), bytes.size());
}

}  // namespace Velmar
