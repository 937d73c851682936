#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "DBBinaryData.h"
#include "support/File.h"
#include "support/Streams.h"

namespace Velmar {

// The files from which a value is read. Others may write them meanwhile: then what was read first and what comes later
// don't belong together.
class SourceFiles {
public:
  // With `takesShort` the value has short ones in memory from here on.
  SourceFiles(DBBinaryData& value, bool takesShort) {
    constexpr std::uint64_t kShort = 1 << 20;
    for (std::int32_t i = 0; i < value.GetCount(); ++i) {
      ByteBuffer* data = nullptr;
      if (value.GetData(i, data) != 0) continue;  // who reads it finds out why
      auto const* const stream = dynamic_cast<FileBackedIStream const*>(data->GetStream().get());
      if (!stream || stream->GetFile()->IsDeleteOnClose()) continue;
      std::shared_ptr<File> const file = stream->GetFile();
      if (takesShort && data->GetSize() <= kShort && data->LoadFromStream() == 0) continue;
      mFiles.push_back({file, data->GetSize(), file->GetWriteTime()});
    }
  }
  bool HaveChanged() const {
    for (Source const& source : mFiles) {
      std::int64_t size = 0;
      if (source.file->GetFileSize(size) != 0 || static_cast<std::uint64_t>(size) != source.size ||
          source.file->GetWriteTime() != source.written)
        return true;
    }
    return false;
  }

private:
  struct Source {
    std::shared_ptr<File> file;
    std::uint64_t size;
    std::int64_t written;
  };
  std::vector<Source> mFiles;
};

}  // namespace Velmar
