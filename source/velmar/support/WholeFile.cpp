#include "support/WholeFile.h"

#include <limits>

#include "support/File.h"
#include "support/FileOwner.h"
#include "support/Random.h"

namespace Velmar {

Error ReadWholeFile(UniversalPath const& path, std::string& content) {
  content.clear();
  File file(path);
  std::int64_t size = 0;
  Error error = file.Open(File::kPermissionProbe);
  if (error == 0) error = file.GetEOF(size);
  if (error != 0) return error;
  if (size > std::numeric_limits<std::int32_t>::max()) return kErrorOutOfMemory;
  content.resize(static_cast<std::size_t>(size));
  std::uint32_t count = 0;
  return file.Read(content.data(), static_cast<std::uint32_t>(size), 0, count);
}

Error ReplaceWholeFile(UniversalPath const& path, std::string_view content, unsigned mode) {
  UniversalPath aside = path;
  aside.SetName(path.GetName() + u"." + unistring::FromASCII(UUniqueID::GenerateAsHex(false)));
  File file(aside);
  std::uint32_t count = 0;
  Error error = file.Create(mode);
  if (error != 0) return error;
  GiveToOwner(aside, path);
  error = file.Open(File::kPermissionWrite);
  if (error == 0) error = file.Write(content.data(), static_cast<std::uint32_t>(content.size()), 0, count);
  if (error == 0) error = file.Flush(true);
  if (error == 0) error = file.Rename(path);
  if (error != 0) {
    static_cast<void>(file.Delete());
    return error;
  }
  return file.Flush(true);
}

}  // namespace Velmar
