#include "support/ByteBuffer.h"
#include "support/Path.h"
#include "support/Streams.h"
#include "support/Text.h"

namespace Velmar {

// A stored list of paths: their number in 4 bytes, then for each the type, the folders and the name as
// compressed texts. The list of "file:/a/b.x" alone:
//     00 00 00 01   04 66 69 6C 65   03 2F 61 2F   03 62 2E 78

unistring UniversalPathListToUnistring(std::vector<UniversalPath> const& list, char16_t separator) {
  unistring text;
  for (UniversalPath const& path : list) {
    if (!text.empty()) text += separator;
    text += path.GetUserEntryFormat();
  }
  return text;
}

bool UnistringToUniversalPathList(std::u16string_view text, std::vector<UniversalPath>& list,
                                  char16_t separator) {
  list.clear();
  bool good = true;
  for (unistring const& entry : unistring(text).Tokenize({&separator, 1})) {
    UniversalPath path;
    if (path.SetUserEntryFormat(entry)) {
      list.push_back(std::move(path));
    } else {
      good = false;
    }
  }
  return good;
}

bool TextToUniversalPathList(TextBuffer const& text, std::vector<UniversalPath>& list) {
  return UnistringToUniversalPathList(text.View(), list);
}

void UniversalPathListToStream(std::vector<UniversalPath> const& list, SwapOStream& stream) {
  stream.Put(static_cast<std::uint32_t>(list.size()));
  for (UniversalPath const& path : list) stream.Put(path.GetType()).Put(path.GetPath()).Put(path.GetName());
}

bool StreamToUniversalPathList(SwapIStream& stream, std::vector<UniversalPath>& list) {
  list.clear();
  std::uint32_t const count = stream.Get<std::uint32_t>();
  for (std::uint32_t i = 0; i < count; ++i) {
    unistring type;
    unistring folders;
    unistring name;
    if (!stream.Get(type) || !stream.Get(folders) || !stream.Get(name)) return false;
    list.emplace_back(type, folders, name);
  }
  return !stream.HasFailed();
}

Error UniversalPathListToByteBuffer(std::vector<UniversalPath> const& list, ByteBuffer& buffer) {
  BufferSwapOStream stream;
  UniversalPathListToStream(list, stream);
  return buffer.Set(stream.GetBytes().data(), stream.GetBytes().size());
}

bool ByteBufferToUniversalPathList(ByteBuffer const& buffer, std::vector<UniversalPath>& list) {
  list.clear();
  ByteBuffer whole(buffer);
  std::string_view bytes;
  if (whole.GetWhole(bytes) != 0) return false;
  BufferSwapIStream stream(bytes.data(), bytes.size());
  return StreamToUniversalPathList(stream, list);
}

}  // namespace Velmar
