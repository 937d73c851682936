#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "DBContainerCalls.h"
#include "DBContainerPlace.h"
#include "DBFieldSpec.h"
#include "HBKey.h"
#include "support/ByteBuffer.h"
#include "support/Coord.h"
#include "support/DateTime.h"
#include "support/Digest.h"
#include "support/DiskCache.h"
#include "support/Error.h"
#include "support/Path.h"
#include "support/QuadChar.h"

namespace Velmar {

class Directory;
struct AudioMetadata;
class DBCursor;
class DBFileUser;
class DBStoredContainer;
class DeferredJob;
class HBPosition;
class Image2D;
class Task;

// The value of a container: a picture, a sound or any other file as a set of streams, each with a four-character type.
// The master stream stands for the value, the others describe it: its name, its size, a picture of it. Free, or bound to
// the table that stores it; of a stored one each stream is read when it is asked for, and stays in the file as long as
// somebody has the value. One thread at a time, but copies may go to others.
//
// 10: there is no such stream, or its file isn't there.
class VELMAR_EXPORT DBBinaryData : public DBContainerCalls {
public:
  enum RCType : int { kNoStorage = 0, kOpenStorage = 1, kSecureStorage = 2, kEmbedded = 3 };
  enum DPIAdjustmentType : int { kAt72DPI = 0, kInPixels = 1 };
  // Who reads the file that a text names. Formulas of a file that somebody else shares get what lies below DBFileUser::GetDefaultParentPath
  // or in the folder of their session, and no other file of this machine.
  enum ReferenceReader : int { kApplication = 0, kFormula = 1 };

  DBBinaryData() noexcept : mTable(KUnknown), mKey(KUnknown) {}
  DBBinaryData(DBFileUser const* fileUser, HBSerialKey<5> const& table, HBAbstractKey const& key)
      : DBBinaryData() {
    Reset(fileUser, table, key);
  }
  DBBinaryData(DBBinaryData const& other) : DBBinaryData() { *this = other; }
  DBBinaryData& operator=(DBBinaryData const& other);
  DBBinaryData(DBBinaryData&&) noexcept = default;
  DBBinaryData& operator=(DBBinaryData&&) noexcept = default;

  void Reset(DBFileUser const* fileUser, HBSerialKey<5> const& table, HBAbstractKey const& key);
  void Bind(std::shared_ptr<DBStoredContainer> stored);  // to what somebody has in his hands already
  void RemoveAll() noexcept;

  std::uint32_t GetSourceFile() const noexcept { return mSourceFile; }  // the number of its opening
  HBSerialKey<5> const& GetSourceTable() const noexcept { return mTable; }
  // Where the table stores it; KUnknown when it does not.
  HBSerialKey<5> const& GetKey() const noexcept { return mKey; }

  // --- Streams. They stand in the order of their types; one that is added goes before others of its type. kType_main
  // stands for the master type, and so does kType_MAIN where nothing names it.
  std::int32_t GetCount() const noexcept { return static_cast<std::int32_t>(mStreams.size()); }
  QuadChar GetType(std::int32_t index) const noexcept;  // kType_None beyond the last
  std::uint32_t GetSize(std::int32_t index) const noexcept;
  std::int32_t GetIndex(QuadChar const& type) const noexcept;  // the first with data; -1 when there is none
  ByteBuffer& Add(QuadChar const& type);  // to be filled; it is there until the stream goes
  Error Add(QuadChar const& type, std::uint32_t length, void const* data) {
    return Add(type).Set(data, length);
  }
  void AddStreamFromByteBuffer(QuadChar const& type, ByteBuffer const& data) { Add(type) = data; }
  bool Remove(QuadChar const& type);
  void SetType(std::int32_t index, QuadChar const& type);  // which stays in its place
  Error GetData(std::int32_t index, ByteBuffer*& data);
  Error GetData(QuadChar const& type, ByteBuffer*& data);
  Error GetData(QuadChar::Type type, ByteBuffer*& data) { return GetData(QuadChar(type), data); }  // no index
  Error GetData(std::int32_t index, std::uint32_t offset, std::uint32_t length, void* to);

  // In pieces of any number, of which only a few lie in memory. 14: that stream is not being added.
  std::uint32_t BeginAdd(QuadChar const& type);
  Error AppendAdd(std::uint32_t index, std::uint32_t length, void const* data);
  Error FinishAdd(std::uint32_t index);

  // --- For those outside the engine, who don't see the value's own bookkeeping. A change takes the value out of its
  // table. 5: a type that the engine keeps for itself.
  std::int32_t GetPublishedCount() const noexcept;
  QuadChar GetPublishedType(std::int32_t index) const noexcept { return GetType(FindPublished(index)); }
  std::uint32_t GetPublishedSize(std::int32_t index) const noexcept { return GetSize(FindPublished(index)); }
  std::int32_t GetPublishedIndex(QuadChar const& type) const noexcept;
  Error GetPublishedData(std::int32_t index, std::uint32_t offset, std::uint32_t length, void* to) {
    return GetData(FindPublished(index), offset, length, to);
  }
  Error PublishedAdd(QuadChar const& type, std::uint32_t length, void const* data);
  bool PublishedRemove(QuadChar const& type);
  Error PublishedBeginAdd(QuadChar const& type, std::uint32_t& index);
  // The name tells what the bytes are, and FinishAdd makes the whole value of them.
  std::uint32_t PublishedConstructAdd(unistring const& fileName);

  // --- The whole value.
  QuadChar GetMasterType();    // of the stream that stands for the value
  QuadChar GetViewableType();  // of the one that can be shown
  std::uint32_t GetMasterSize(bool uncompressed = false);
  std::uint32_t GetPrimaryStreamSize() { return GetMasterSize(); }
  // What it would take outside, in units of the disk; 0: in bytes.
  std::uint32_t GetRemotableSize(std::uint32_t unit);
  void GetTotalSize(std::int64_t& embedded, std::int64_t& external, std::int16_t& externalFiles);
  std::uint64_t GetMemoryFootprint() const noexcept;
  int GetHostPlatform() const noexcept;
  unistring GetStorageType();  // for people
  RCType GetRCType();
  bool IsExportable();
  unistring ConvertToText();

  // Of all data; moving a value does not change it. What can't be read has none, and is equal to nothing.
  Error GetCRC(CRC& crc);
  unistring GetMasterMD5();
  static bool IsEqual(DBBinaryData& a, DBBinaryData& b);
  static int Compare(DBBinaryData& a, DBBinaryData& b);  // by the sizes of the master streams

  // --- Files. They are read when they are needed, and stay open until then.
  Error AddStreamFromFile(QuadChar const& type, UniversalPath const& path, Task* task = nullptr);
  Error AddStreamsFromFolder(Directory const& folder, std::vector<QuadChar> const& types);  // named like them
  Error WriteStreamToFile(QuadChar const& type, UniversalPath const& path,
                          Task* task = nullptr);  // a new one
  // At most 1 MB at a time, and the room must be as large.
  Error WriteStreamToBuffer(QuadChar const& type, char* buffer, std::uint32_t offset,
                            std::uint32_t bufferSize, std::uint32_t& written);
  Error GeStreamSize(std::uint32_t& size);  // of the master stream

  // Make the value anew, of a file or of a program's own bytes, ByteBuffer(data, length), by what the file's name says. `asFile` keeps
  // it as any file, and so is kept what the engine can't decode.
  Error LoadFromFile(UniversalPath const& path, bool asFile = false) {
    return LoadFromBytes(path, {}, nullptr, asFile);
  }
  Error LoadFromBytes(UniversalPath const& path, QuadChar const& type, ByteBuffer const* bytes, bool asFile);
  Error LoadFromByteBuffer(ByteBuffer const& bytes,
                           unistring const& name);  // of its file, or a list of paths
  Error LoadFromByteBuffer(ByteBuffer const& bytes, QuadChar const& type) {
    return LoadFromBytes({}, type, &bytes, false);
  }
  // The file that such a text names, see below. 20405: it names none, or none that this user may see.
  Error LoadFromFileReference(unistring const& text, DBFileUser const& fileUser, bool asFile,
                              UniversalPath& path, ReferenceReader reader = kApplication);
  Error GetContent(ByteBuffer& content);  // what its file would have: the master stream, unpacked
  Error GetFNAM(UniversalPath& path);
  Error GenerateFNAM(UniversalPath const& path, std::u16string_view kind);  // keeps only the name
  UniversalPath GetFileName(bool asItIs = false);  // one that files can have, unless it is wanted as it is
  unistring GetExtensionForStream(QuadChar const& type);
  UniversalPath GetStreamFilePath(QuadChar const& type) const;  // of a stream that is still read from a file

  // --- Pictures and media. 734: there is no picture in it. 8: there is nothing that could be described.
  Error LoadFromImage(Image2D const& image);  // adds to what is there
  Error LoadImageFromFile(UniversalPath const& path);
  Error LoadImageFromByteBuffer(ByteBuffer const& bytes, QuadChar const& type,
                                UniversalPath const* path = nullptr);
  Error LoadImageFromMemory(void const* data, std::uint32_t size, QuadChar const& type,
                            UniversalPath const* path = nullptr);
  std::unique_ptr<Image2D> LoadNativeImage();
  Error GenerateDimensions(Image2D const* image = nullptr);  // null: of its own picture
  Error GenerateFallbackImage(QuadChar const& type, Image2D const* image = nullptr);
  bool HasDimensions() const noexcept { return GetIndex(QuadChar::kType_SIZE) >= 0; }
  bool IsAnimatedGIF() const noexcept { return GetIndex(QuadChar::kType_FRAME_COUNT) >= 0; }
  bool GetDPI(std::uint32_t& horizontal, std::uint32_t& vertical);
  int GetOrientation();  // as in Image2D; 0 when it tells none
  CoordSize GetImageDimensions(DPIAdjustmentType adjust);
  std::unique_ptr<AudioMetadata> LoadAudioMetadata();  // null for what is no sound with tags
  Error AddMetadata(ByteBuffer const& metadata);       // a property list
  Error AddBarcode(unistring const& text, unistring const& type);
  unistring GetBarcodeText() { return GetStreamText(QuadChar::kType_BARCODE); }
  unistring GetBarcodeType() { return GetStreamText(QuadChar::kType_BARCODE_TYPE); }
  Error AddSignature();  // with the present time
  Error GetSignature(DateTime& when);

  // --- Thumbnails, which tables' values have in the cache of files once they were made. 5: nothing in the value can be
  // shown small; 734: it can't be decoded.
  enum ThumbnailStatus : std::uint32_t { kPlainThumbnail = 1, kEncryptedThumbnail = 2 };
  CoordSize GetExactThumbnailDimensions(CoordSize const& wanted);  // all of the picture, and no larger
  // One of few sizes, by halves, so that others find it again.
  CoordSize GetSuitableThumbnailDimensions(CoordSize const& wanted);
  QuadChar DetermineTypeToThumbnail() const noexcept;  // the stream that is shown; kType_None
  static QuadChar DetermineThumbnailType(QuadChar const& source) noexcept;
  bool ThumbnailMustBeUsed(QuadChar const& source);  // the picture itself would be shown wrong, or not at all
  bool ThumbnailCanBeUsed(CoordSize const& wanted, bool suitable);  // it is smaller, and the file wants them
  unistring GenerateRelativeThumbnailPath(bool web);
  static unistring GenerateThumbnailFileName(QuadChar const& type, bool encrypted, CoordSize const& size);
  // `exact` fits the picture into the size, which becomes that of the thumbnail.
  Error GetExactThumbnail(CoordSize& size, bool exact, DiskCache::Item& item, bool web = false);
  // The same as a host keeps and sends it: what lies in the database or is encrypted outside goes out encrypted
  // (GetEncrKeyData), unless it is wanted plain.
  Error GetExactThumbnailOnHost(CoordSize& size, bool exact, DiskCache::Item& item, bool wantPlain,
                                ThumbnailStatus& status);
  // For who shows many: 7100 when the session makes it later, and tells those whom DeferFieldLoading names.
  Error GetSuitableThumbnail(CoordSize const& wanted, DiskCache::Item& item);
  Error GetExactThumbnailData(CoordSize size, bool exact, DBBinaryData& thumbnail);  // as a value of its own
  // Takes an item out of the cache when nobody needs it any more.
  class WebCacheItemGrab : public RefCountedObj {
  public:
    explicit WebCacheItemGrab(DiskCache::Item cached = {}) : item(std::move(cached)) {}
    ~WebCacheItemGrab() override;
    DiskCache::Item item;
  };
  // Null for a free value.
  std::unique_ptr<DeferredJob> CreateDeferredThumbnailJob(CoordSize const& size,
                                                          RefCountedObjPtr<WebCacheItemGrab> grab) const;

  // --- Data outside of the database. 8: the value is not encrypted there, or has no key.
  struct DBBinaryFileInfo {
    UniversalPath path;
    std::string key;  // empty for open storage
    int encryptionType = 0;
    unistring extension;
  };
  bool GetPlace(DBContainerPlace& place);                                    // false: it lies in the file
  bool GetExternalFile(QuadChar const& type, DBContainerFile& file);         // of a stream's data
  bool IsStreamBacked(QuadChar const& type) const noexcept;                  // it lies outside
  unistring GetRemoteFilepath(QuadChar const& type, bool absolute);          // empty when it has none
  Error GetRemoteContainerFile(UniversalPath& path, DiskCache::Item& item);  // of the master stream
  Error GetFileForStreaming(DBBinaryFileInfo& file, DiskCache::Item& item, RCType& kind);
  Error GetAllStreamingFilesInfo(std::map<UniversalPath, DBBinaryFileInfo>& files, RCType& kind);
  Error GetEncryptionKey(std::string& key);
  Error SetEncryptionKey(std::string const& key);
  std::string GetEncrKeyData();  // what its thumbnails are encrypted with
  int GetThumbnailEncryptionType();
  // Whether the files are there with the right sizes, or also with the right contents. What lies in the database needs
  // no check: `warning` then gets 4 or 5.
  Error VerifyRemoteContainer(bool checkData, Error* warning = nullptr);
  bool IsDataRemotable() const noexcept;  // objects of other programs stay in the file
  bool CanBeTransferred() const noexcept { return GetCount() != 0 && IsDataRemotable(); }
  bool IsFromCistern();  // its database lies in the store of the cloud
  // What the host of its database answers; empty without one.
  unistring GetServerURL(RequyestType type);
  // Writes a decrypted copy of a file of secure storage.
  static bool DecryptFile(UniversalPath const& source, UniversalPath const& target, int encryptionType,
                          void const* key, std::uint32_t keyLength);

  // --- Texts that name storage and files.
  static void AppendForwardSlashIfNeeded(unistring& path);
  static void CleanupForURL(unistring& text);
  static void CleanupForHTML(unistring& text);
  static void CleanupOpenStoragePath(unistring& path);
  static Error IsBaseDirectoryValid(unistring const& path, bool& relative);  // 850: it is not
  static bool IsPathFromContainerCache(unistring const& path);
  // A value that only names a file has lines of a kind, ":" and a path.
  static bool IsFileReferenceValid(unistring const& text, unistring& kind);
  static CoordSize GetImageDimensionsFromFileReference(unistring const& text);
  static bool ResolveFileReference(unistring const& text, unistring const& kind, DBFileUser const& fileUser,
                                   UniversalPath& found, QuadChar& type,
                                   ReferenceReader reader = kApplication);

  // The key of a stream below that of the value.
  static HBKey<5> MakeDataKey(QuadChar const& type);
  static QuadChar ExtractDataType(HBKey<5> const& key) noexcept;

  // --- Stored values.
  bool IsStoredIn(DBFileUser const& fileUser, HBSerialKey<5> const& table) const noexcept;  // as it is now
  std::shared_ptr<DBStoredContainer> const& GetStored() const noexcept { return mStored; }
  bool IsFullyLoaded() const noexcept;    // whether all streams are open
  bool IsFullyUnloaded() const noexcept;  // of a stored one, whether none is
  Error LoadStream(std::int32_t index);   // opens it, and reads nothing yet
  Error LoadAll();
  Error LoadAllAndDisconnect();  // into memory, free of its table
  void Unload(std::int32_t index);
  void UnloadAll();
  // Puts it into the table's library, or finds it there. No record has it yet.
  Error Save(DBFileUser const& fileUser, HBSerialKey<5> const& table, HBAbstractKey const& field,
             DBCursor const* cursor, Task* task);
  // The same form below any other node: all data, or with `forTransfer` without what says where they lay outside.
  Error SaveToPosition(HBPosition& position, bool forTransfer);
  // A free value that reads its data there when they are needed, from the open file. 10: the form is cut off.
  Error Load(HBPosition const& position);
  // What is on its way from a host comes later: these hear of it then.
  bool IsDeferrable() const noexcept { return mDeferred != nullptr; }
  std::unique_ptr<DeferredJob> CreateDeferredLoadStreamJob(
      QuadChar const& type) const;  // null for a free value
  void DeferFieldLoading(HBSerialKey<9> const& row, DBFieldSpec const& field) const;
  void DeferLayoutObjectLoading(HBAbstractKey const& object, std::int16_t number) const;
  void ResetDeferredLoading() const noexcept { mDeferred = nullptr; }
  void AddNotifierTo(DeferredJob& job) const;
  static Error AdjustReferenceCount(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                    HBAbstractKey const& key, std::int32_t delta);
  // What the table has is shared then, wherever its field wants containers.
  void SetReuseLibraryObject(bool reuse) noexcept { mIsReused = reuse; }
  bool IsReuseLibraryObject() const noexcept { return mIsReused; }
  // The folder of open storage, for the next Save, by whoever has solved the field's formula already.
  void SetSolvedCalc(unistring const& path) { mSolvedPath = path; }
  unistring TakeSolvedCalc() noexcept { return std::exchange(mSolvedPath, {}); }

private:
  struct Addition;
  struct DeferredTarget {
    HBSerialKey<9> row;
    DBFieldSpec field;
    HBSerialKey<5> layoutObject;
    std::int16_t layoutObjectNumber = -1;
  };
  struct DataStream {
    QuadChar type;
    std::unique_ptr<ByteBuffer>
        buffer;              // null until it is open; it stays where it is, since callers write there
    std::uint32_t size = 0;  // until then
    bool isStored = false;   // the table has it
    std::shared_ptr<Addition> addition = nullptr;  // until it is finished
    std::uint64_t content = 0;                     // the number of what the digest and the table know

    bool IsEdited() const noexcept { return buffer && buffer->GetContentNumber() != content; }
    std::uint32_t GetSize() const noexcept {
      return buffer ? static_cast<std::uint32_t>(buffer->GetSize()) : size;
    }
  };

  std::int32_t FindPublished(std::int32_t index) const noexcept;
  void NoteChange(QuadChar const& type) noexcept;
  void NoteEdits() noexcept;  // of what callers have written into streams
  DataStream* FindAddition(std::uint32_t index) noexcept;
  std::uint32_t GetUncompressedSize(std::int32_t index);
  std::string ReadStart(QuadChar const& type, std::size_t length);  // empty when it has fewer bytes
  Error WriteMasterType();
  Error AddText(QuadChar const& type, unistring const& text);
  unistring GetStreamText(QuadChar const& type);
  bool FindFileOutside(QuadChar const& type, unistring& base, unistring& folder, unistring& name,
                       DBContainerFile& file, Error& error);

  std::vector<DataStream> mStreams;
  std::uint32_t mSourceFile = 0;
  HBSerialKey<5> mTable;
  HBSerialKey<5> mKey;
  std::shared_ptr<DBStoredContainer> mStored;
  unistring mSolvedPath;
  CRC mCRC;
  bool mCRCIsValid = false;
  bool mIsChanged = false;  // since it was stored
  bool mIsReused = false;
  mutable std::shared_ptr<DeferredTarget> mDeferred;
};

inline bool operator==(DBBinaryData& a, DBBinaryData& b) { return DBBinaryData::IsEqual(a, b); }

}  // namespace Velmar
