// How files become values, and values files.

#include <zlib.h>

#include <algorithm>
#include <functional>

#include "DBBinaryData.h"
#include "DBResource.h"
#include "support/Directory.h"
#include "support/File.h"
#include "support/Image2D.h"
#include "support/Streams.h"
#include "support/Task.h"
#include "support/Unicode.h"
#include "vaultine/frame/ResourceKeys.h"
#include "vaultine/values/CollectedBytes.h"

namespace Velmar {

namespace {

// In a value a packed stream is a gzip file, and a drawing has no head:
//
//   type  in the value                                  in a file
//   ZLIB  gzip                                          the plain bytes
//   PICT  the drawing                                   512 zeros, the drawing
//   else  the bytes                                     the same
//
// Some packed streams begin with 8 bytes of something else. FORK holds what only other systems have beside a file.

constexpr std::uint32_t kUnit = 1 << 20;
constexpr std::uint32_t kFileWindow = 64 << 10;
constexpr std::uint64_t kDrawingHead = 512;

using Sink = std::function<Error(void const* bytes, std::uint32_t size)>;

// Hands all bytes from there on to the sink.
Error ForEachUnit(ByteBuffer const& data, std::uint64_t from, Task* task, Sink const& sink) {
  std::uint64_t at = from;
  auto const takePart = [&](unsigned char const* bytes, std::uint32_t size) -> Error {
    if (Error const error = sink(bytes, size); error != 0) return error;
    at += size;
    return task && !task->Continue(static_cast<std::int64_t>(at)) ? Error(kErrorCancelled) : Error();
  };
  return data.ForEachPart(takePart, from);
}

// One stream of zlib, in either direction.
class Packer {
public:
  explicit Packer(std::string const* name) : mPacks(name != nullptr), mOut(kUnit) {
    constexpr int kGzip = 15 + 16;
    constexpr int kEither = 15 + 32;
    constexpr int kUnix = 3;
    if (!mPacks) {
      mIsReady = inflateInit2(&mStream, kEither) == Z_OK;
      return;
    }
    mHeader.os = kUnix;
    mHeader.name = reinterpret_cast<Bytef*>(const_cast<char*>(name->c_str()));
    mIsReady = deflateInit2(&mStream, Z_BEST_COMPRESSION, Z_DEFLATED, kGzip, 8, Z_DEFAULT_STRATEGY) == Z_OK &&
               deflateSetHeader(&mStream, &mHeader) == Z_OK;
  }
  ~Packer() { mPacks ? deflateEnd(&mStream) : inflateEnd(&mStream); }
  Packer(Packer const&) = delete;
  Packer& operator=(Packer const&) = delete;

  bool IsReady() const noexcept { return mIsReady; }
  bool IsComplete() const noexcept { return mIsComplete; }
  void Reset() noexcept { inflateReset(&mStream); }
  // What comes out goes to the sink. The result is that of zlib.
  int Run(void const* bytes, std::uint32_t size, bool isLast, Sink const& sink, Error& error) {
    mStream.next_in = static_cast<Bytef*>(const_cast<void*>(bytes));
    mStream.avail_in = size;
    int result = Z_OK;
    if (mIsComplete) return result;  // what stands behind it is nobody's
    do {
      mStream.next_out = mOut.data();
      mStream.avail_out = kUnit;
      result = mPacks ? deflate(&mStream, isLast ? Z_FINISH : Z_NO_FLUSH) : inflate(&mStream, Z_NO_FLUSH);
      if ((result < 0 && result != Z_BUF_ERROR) || result == Z_NEED_DICT) return result;
      if (std::uint32_t const size = kUnit - mStream.avail_out; size != 0) error = sink(mOut.data(), size);
      mIsComplete = result == Z_STREAM_END;
    } while (error == 0 && mStream.avail_out == 0);
    return Z_OK;
  }

private:
  bool const mPacks;
  bool mIsReady = false;
  bool mIsComplete = false;
  z_stream mStream{};
  gz_header mHeader{};
  std::vector<Bytef> mOut;
};

Error Pack(ByteBuffer const& data, std::string const& name, Task* task, Sink const& sink) {
  Packer packer(&name);
  if (!packer.IsReady()) return kErrorOutOfMemory;
  std::uint64_t done = 0;
  return ForEachUnit(data, 0, task, [&](void const* bytes, std::uint32_t size) {
    Error error;
    done += size;
    return packer.Run(bytes, size, done == data.GetSize(), sink, error) == Z_OK ? error
                                                                                : Error(kErrorMissing);
  });
}

Error Unpack(ByteBuffer const& data, Task* task, Sink const& sink) {
  constexpr std::uint64_t kOtherBegin = 8;
  Packer packer(nullptr);
  if (!packer.IsReady()) return kErrorOutOfMemory;
  bool mayBeginLater = false;
  bool isFirst = true;
  auto const add = [&](void const* bytes, std::uint32_t size) {
    Error error;
    int const result = packer.Run(bytes, size, false, sink, error);
    mayBeginLater = std::exchange(isFirst, false) && result == Z_DATA_ERROR;
    return result == Z_OK ? error : Error(kErrorMissing);
  };
  Error error = ForEachUnit(data, 0, task, add);
  if (mayBeginLater) {
    packer.Reset();
    error = ForEachUnit(data, kOtherBegin, task, add);
  }
  bool const isCutOff = data.GetSize() != 0 && !packer.IsComplete();
  return error == 0 && isCutOff ? Error(kErrorMissing) : error;
}

// The first path of a list; a plain name is one, too.
UniversalPath ReadPath(unistring const& text) {
  std::vector<UniversalPath> paths;
  if (UnistringToUniversalPathList(text, paths) && !paths.empty()) return paths.front();
  UniversalPath path;
  path.SetName(text);
  return path;
}

}  // namespace

// --- In ----------------------------------------------------------------------------------------------------

Error DBBinaryData::AddStreamFromFile(QuadChar const& type, UniversalPath const& path, Task* task) {
  if (type == QuadChar::kType_FORK) return kErrorNotPossible;
  auto file = std::make_shared<File>(path);
  if (!file->Exists()) return kErrorDoesNotExist;
  if (Error const error = file->Open(File::kPermissionRead); error != 0) return error;
  ByteBuffer data;
  if (Error const error = data.Reset(new FileBackedIStream(std::move(file), kFileWindow)); error != 0)
    return error;
  if (!(type == QuadChar::kType_ZLIB) && !(type == QuadChar::kType_PICT)) {
    Add(type) = std::move(data);
    return 0;
  }

  std::uint64_t const from = type == QuadChar::kType_PICT ? kDrawingHead : 0;
  if (task) task->Reset(0, static_cast<std::int64_t>(data.GetSize()), static_cast<std::int64_t>(from), {});
  CollectedBytes changed;
  Sink const keep = [&](void const* bytes, std::uint32_t size) { return changed.Add(bytes, size); };
  std::string const name = path.GetName().ToUTF8().substr(0, 255);
  Error error =
      type == QuadChar::kType_ZLIB ? Pack(data, name, task, keep) : ForEachUnit(data, from, task, keep);
  if (error == 0) error = changed.MoveTo(data);
  if (error == 0) Add(type) = std::move(data);
  return error;
}

Error DBBinaryData::AddStreamsFromFolder(Directory const& folder, std::vector<QuadChar> const& types) {
  Error first;
  for (QuadChar const& type : types) {
    Remove(type);
    first.Set(AddStreamFromFile(type, folder.MakeUniversalPath(type.GetQuadAsText())));
  }
  return first;
}

Error DBBinaryData::LoadFromBytes(UniversalPath const& path, QuadChar const& type, ByteBuffer const* bytes,
                                  bool asFile) {
  ByteBuffer const content = bytes ? *bytes : ByteBuffer();  // they may be of this value
  RemoveAll();
  QuadChar chosen = QuadChar::kType_FILE;
  if (!asFile) {
    chosen = type == QuadChar() ? QuadChar::GetTypeFromFileExtension(path.GetExtension()) : type;
    Error error;
    if (chosen.IsAudioType() || chosen.IsVideoType()) {
      error = GenerateFNAM(path, kType_Movie);
    } else if (chosen == QuadChar::kType_PDF) {
      error = GenerateFNAM(path, kType_Image);
    } else if (chosen.IsImageType()) {
      if (chosen.IsNativelySupportedImageType()) {
        std::unique_ptr<Image2D> const image =
            bytes ? Image2D::LoadImage(content, chosen, path) : Image2D::LoadImage(path);
        if (image && LoadFromImage(*image) == 0) return 0;
        RemoveAll();
      }
      chosen = QuadChar::kType_FILE;
    } else if (chosen == QuadChar()) {
      chosen = QuadChar::kType_FILE;
    }
    if (error != 0) return error;
  }
  Error error;
  if (bytes) {
    Add(chosen) = content;
  } else {
    error = AddStreamFromFile(chosen, path);
  }
  if (error == 0 && GetIndex(QuadChar::kType_FNAM) < 0) error = GenerateFNAM(path, kType_File);
  if (error != 0) RemoveAll();
  return error;
}

Error DBBinaryData::LoadFromByteBuffer(ByteBuffer const& bytes, unistring const& name) {
  return LoadFromBytes(ReadPath(name), {}, &bytes, false);
}

Error DBBinaryData::LoadFromFileReference(unistring const& text, DBFileUser const& fileUser, bool asFile,
                                          UniversalPath& path, ReferenceReader reader) {
  unistring kind;
  QuadChar type;
  if (!IsFileReferenceValid(text, kind) || !ResolveFileReference(text, kind, fileUser, path, type, reader))
    return kErrorDoesNotExist;
  return LoadFromFile(path, asFile || type == QuadChar::kType_FILE);
}

// --- Out ---------------------------------------------------------------------------------------------------

Error DBBinaryData::WriteStreamToFile(QuadChar const& type, UniversalPath const& path, Task* task) {
  if (type == QuadChar::kType_FORK) return kErrorNotPossible;
  ByteBuffer* data = nullptr;
  if (Error const error = GetData(type, data); error != 0) return error;
  if (!path.IsValid()) return kErrorDoesNotExist;  // a file without a name would go at once
  File file(path);
  Error error = file.Create(0666);
  if (error != 0) return error;
  error = file.Open(File::kPermissionReadWrite);
  std::int64_t at = 0;
  Sink const write = [&](void const* bytes, std::uint32_t size) {
    std::uint32_t count = 0;
    Error const failure = file.Write(bytes, size, at, count);
    at += count;
    return failure;
  };
  if (task) {
    unistring const text = DBResource::SetParamText(kMessageTexts, 994, 1, path.GetName(), 0);
    task->Reset(0, static_cast<std::int64_t>(data->GetSize()), 0, text);
  }
  if (error == 0 && type == QuadChar::kType_PICT) {
    char const head[kDrawingHead] = {};
    error = write(head, sizeof head);
  }
  if (error == 0)
    error = type == QuadChar::kType_ZLIB ? Unpack(*data, task, write) : ForEachUnit(*data, 0, task, write);
  if (error == 0) error = file.Flush(false);
  if (error != 0) static_cast<void>(file.Delete());
  return error;
}

Error DBBinaryData::GetContent(ByteBuffer& content) {
  ByteBuffer* data = nullptr;
  if (Error const error = GetData(QuadChar::kType_main, data); error != 0) return error;
  if (!(GetMasterType() == QuadChar::kType_ZLIB)) {
    content = *data;
    return 0;
  }
  constexpr std::uint64_t kMost =
      0xFFFFFFFF;  // as much as any stream has; a few bytes can unpack to any number
  CollectedBytes unpacked;
  std::uint64_t done = 0;
  Error const error = Unpack(*data, nullptr, [&](void const* bytes, std::uint32_t size) {
    return (done += size) > kMost ? Error(kErrorDamaged) : unpacked.Add(bytes, size);
  });
  return error != 0 ? error : unpacked.MoveTo(content);
}

Error DBBinaryData::WriteStreamToBuffer(QuadChar const& type, char* buffer, std::uint32_t offset,
                                        std::uint32_t bufferSize, std::uint32_t& written) {
  written = 0;
  if (!buffer) return kErrorEmpty;
  if (bufferSize < kUnit) return kErrorOutOfMemory;
  ByteBuffer* data = nullptr;
  if (Error const error = GetData(type, data); error != 0) return error;
  if (offset >= data->GetSize()) return kErrorEndOfFile;
  auto const size = static_cast<std::uint32_t>(std::min<std::uint64_t>(data->GetSize() - offset, kUnit));
  if (Error const error = data->Get(offset, size, buffer); error != 0) return error;
  written = size;
  return 0;
}

Error DBBinaryData::GeStreamSize(std::uint32_t& size) {
  ByteBuffer* data = nullptr;
  Error const error = GetData(QuadChar::kType_main, data);
  size = error == 0 ? static_cast<std::uint32_t>(data->GetSize()) : 0;
  return error;
}

UniversalPath DBBinaryData::GetStreamFilePath(QuadChar const& type) const {
  auto const stream = std::find_if(mStreams.begin(), mStreams.end(),
                                   [&](DataStream const& candidate) { return candidate.type == type; });
  if (stream == mStreams.end() || !stream->buffer) return {};
  auto const* const source = dynamic_cast<FileBackedIStream const*>(stream->buffer->GetStream().get());
  if (!source) return {};
  File const& file = *source->GetFile();
  // Programs that save a file often put a new one in its place. The stream is that of the former one.
  bool const isThere = File(file.GetPath()).GetFileIdentifier() == file.GetFileIdentifier();
  return isThere ? file.GetPath() : UniversalPath();
}

// --- Names -------------------------------------------------------------------------------------------------

Error DBBinaryData::GetFNAM(UniversalPath& path) {
  path.Clear();
  ByteBuffer* data = nullptr;
  if (Error const error = GetData(GetIndex(QuadChar::kType_FNAM), data); error != 0) return error;
  std::vector<UniversalPath> paths;
  if (ByteBufferToUniversalPathList(*data, paths) && !paths.empty()) path = paths.front();
  return 0;
}

Error DBBinaryData::GenerateFNAM(UniversalPath const& path, std::u16string_view kind) {
  Remove(QuadChar::kType_FNAM);
  if (path.GetName().empty()) return 0;
  UniversalPath name;
  name.SetName(path.GetName());
  name.SetType(kind);
  return UniversalPathListToByteBuffer({name}, Add(QuadChar::kType_FNAM));
}

UniversalPath DBBinaryData::GetFileName(bool asItIs) {
  UniversalPath path;
  if (GetFNAM(path) != 0 || path.GetName().empty()) {
    QuadChar const type = GetMasterType();
    bool const isKnown = !(type == QuadChar()) && !(type == QuadChar::kType_FILE);
    unistring name = GetMessageText(110);
    name += GetCount() == 0 ? u".txt" : isKnown ? type.GetFileExtension() : u".dat";
    path.Clear();
    path.SetType(kType_File);
    path.SetName(name);
  }
  if (!asItIs) path.SetName(CleanupFileName(path.GetName()));
  return path;
}

unistring DBBinaryData::GetExtensionForStream(QuadChar const& type) {
  unistring const usual(type.GetFileExtension());
  if (type == QuadChar::kType_PICT) return u"._pct";
  UniversalPath path;
  if ((!(type == QuadChar::kType_ZLIB) && !(type == QuadChar::kType_META)) || GetFNAM(path) != 0)
    return usual;
  unistring const own = path.GetExtension().empty() ? unistring() : u"." + path.GetExtension();
  if (type == QuadChar::kType_ZLIB) return own + usual;
  return own.CaseInsensitiveEqual(u".emf") ? unistring(u".emf") : usual;
}

}  // namespace Velmar
