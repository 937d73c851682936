// Small pictures of what a value shows. They know of files and sessions, and so stand above the rest of the class.

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <set>

#include "DBBaseDirectory.h"
#include "DBBinaryData.h"
#include "DBFileUser.h"
#include "DBSession.h"
#include "DeferredJob.h"
#include "support/CipherStreams.h"
#include "support/Image2D.h"
#include "support/Streams.h"
#include "vaultine/containers/StoredContainer.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/values/DBHostContainers.h"

namespace Velmar {

namespace {

constexpr double kQuality = 0.8;
constexpr Coord kUsualSide = 128;  // where nobody says what he wants

// Somebody else may be making the same one: then it is there when he has done it.
class OnlyMaker {
public:
  explicit OnlyMaker(unistring const& name) : mName(name) {
    std::unique_lock lock(sMutex);
    sChanged.wait(lock, [this] { return sMade.insert(mName).second; });
  }
  ~OnlyMaker() {
    std::lock_guard const lock(sMutex);
    sMade.erase(mName);
    sChanged.notify_all();
  }
  OnlyMaker(OnlyMaker const&) = delete;
  OnlyMaker& operator=(OnlyMaker const&) = delete;

private:
  static inline std::mutex sMutex;
  static inline auto& sChanged = *new std::condition_variable;
  static inline auto& sMade = *new std::set<unistring>;
  unistring const mName;
};

// What lies openly outside its database may lie so in the cache, too.
bool IsProtected(DBBinaryData& value) { return value.GetRCType() != DBBinaryData::kOpenStorage; }

Error Encrypt(DBBinaryData& value, ByteBuffer& bytes) {
  std::string const key = value.GetEncrKeyData();
  return bytes.Reset(
      new EncryptSwapIStream(bytes, value.GetThumbnailEncryptionType(), key.data(), key.size()));
}

// The padding tells how long it was.
Error Decrypt(DBBinaryData& value, ByteBuffer& bytes) {
  std::string content(static_cast<std::size_t>(bytes.GetSize()), '\0');
  std::string const key = value.GetEncrKeyData();
  if (Error const error = bytes.Get(0, content.size(), content.data()); error != 0) return error;
  Error const error = DecryptBufferAES(value.GetThumbnailEncryptionType(), content, key.data(), key.size());
  return error != 0 ? error : bytes.Set(content.data(), content.size());
}

// What was changed since its file has got it is no file's yet: a host would show what he has.
std::shared_ptr<DBFileUser> FindFileUser(DBBinaryData const& value) {
  std::shared_ptr<DBFileUser> fileUser =
      value.GetStored() ? value.GetStored()->FindFileUser(value.GetSourceFile()) : nullptr;
  if (fileUser && !value.IsStoredIn(*fileUser, value.GetSourceTable())) fileUser = nullptr;
  return fileUser;
}

// A place in the cache; values that no table has are not cached.
struct Place {
  unistring folder;
  unistring path;

  // After a power cut a file may have its name and nothing but zeros, or not even these.
  bool Find(unistring const& name, DiskCache::Item& item) const {
    if (folder.empty() || !gSharedCacheManager ||
        gSharedCacheManager->GetObject(folder, path, name, {}, item) != 0)
      return false;
    std::uint32_t beginning = 0;
    if (item->GetData().Get(0, sizeof beginning, &beginning) == 0 && beginning != 0) return true;
    item.reset();
    return false;
  }
  // Where the cache can't be written each one is made anew: a full disk keeps nobody from his pictures.
  Error Add(unistring const& name, ByteBuffer const& bytes, CacheItemPersistence persistence,
            DiskCache::Item& item) const {
    if (!folder.empty() && gSharedCacheManager &&
        gSharedCacheManager->AddObject(folder, path, name, bytes, persistence, &item) == 0)
      return 0;
    ByteBuffer own = bytes;
    Error const error = own.LoadFromStream();
    if (error == 0) item = new CacheItem({}, {}, {}, own);
    return error;
  }
};

}  // namespace

// --- Which size, and of what -------------------------------------------------------------------------------

CoordSize DBBinaryData::GetExactThumbnailDimensions(CoordSize const& wanted) {
  CoordSize const image = GetImageDimensions(kInPixels);
  if (image.IsEmpty())
    return {wanted.width < 0.5 ? kUsualSide : wanted.width, wanted.height < 0.5 ? kUsualSide : wanted.height};
  double const scale = std::min({1.0, wanted.width / image.width, wanted.height / image.height});
  CoordSize const size{std::max(1.0, std::round(image.width * scale)),
                       std::max(1.0, std::round(image.height * scale))};
  return Image2D::ConstrainThumbnailDimensions(size, DetermineTypeToThumbnail());
}

CoordSize DBBinaryData::GetSuitableThumbnailDimensions(CoordSize const& wanted) {
  if (GetMasterType() == QuadChar::kType_PDF) return wanted;
  CoordSize size = GetImageDimensions(kInPixels);
  if (size.IsEmpty())
    return {wanted.width > 0 ? wanted.width : kUsualSide, wanted.height > 0 ? wanted.height : kUsualSide};
  for (;;) {
    CoordSize const half{size.width / 2, size.height / 2};
    bool const isLargeEnough = half.width >= wanted.width || half.height >= wanted.height;
    if (!isLargeEnough || (half.width < kUsualSide && half.height < kUsualSide)) break;
    size = half;
  }
  return Image2D::ConstrainThumbnailDimensions(size, DetermineTypeToThumbnail());
}

// A JPEG may only stand for a picture that is better, and a document is drawn where nothing else shows it.
QuadChar DBBinaryData::DetermineTypeToThumbnail() const noexcept {
  QuadChar shown;
  for (DataStream const& stream : mStreams) {
    if (stream.GetSize() == 0) continue;
    bool const isDocument = stream.type == QuadChar::kType_PDF;
    if (stream.type == QuadChar::kType_JPEG || (isDocument && shown == QuadChar())) {
      shown = stream.type;
    } else if (stream.type.IsNativelySupportedImageType()) {
      return stream.type;
    }
  }
  return shown;
}

QuadChar DBBinaryData::DetermineThumbnailType(QuadChar const& source) noexcept {
  if (source == QuadChar::kType_EMBO || source == QuadChar()) return {};
  return source == QuadChar::kType_JPEG ? QuadChar::kType_JPEG : QuadChar::kType_PNG;
}

bool DBBinaryData::ThumbnailMustBeUsed(QuadChar const& source) {
  return IsAnimatedGIF() || GetOrientation() > 1 || source == QuadChar::kType_PDF;
}

bool DBBinaryData::ThumbnailCanBeUsed(CoordSize const& wanted, bool suitable) {
  CoordSize const size = suitable ? GetSuitableThumbnailDimensions(wanted) : wanted;
  CoordSize const image = GetImageDimensions(kInPixels);
  if (image.width <= std::floor(size.width + 0.5) && image.height <= std::floor(size.height + 0.5))
    return false;
  std::shared_ptr<DBFileUser> const fileUser = FindFileUser(*this);
  return !fileUser || fileUser->GetBaseDirectoryCatalog().GetGenerateThumbnails();
}

// --- Names in the cache ------------------------------------------------------------------------------------

// By the content, by the key of what is encrypted, and by the place in the database: ab\cd\01234567\89ABCDEF\01234567\89AB\. Somebody can
// make two pictures with one digest, but has them in two places.
unistring DBBinaryData::GenerateRelativeThumbnailPath(bool web) {
  constexpr std::size_t kEnds[] = {2, 4, 12, 20, 28, 32};
  CRC crc;
  static_cast<void>(GetCRC(crc));  // who can't read the value makes no thumbnail of it
  CRCContext context;
  context.Update(crc.GetBytes(), CRC::kSize);
  if (std::string key; GetEncryptionKey(key) == 0) context.Update(key.data(), key.size());
  for (HBAbstractKey const* const key : {&mTable, &mKey})
    context.Update(key->GetKeyString(), key->Length() + 1u);
  unistring const digits = context.Get().ConvertToBase16String();
  unistring path;
  std::size_t begin = 0;
  for (std::size_t const end : kEnds) {
    if (begin != 0) path += u'\\';
    path += digits.substr(begin, end - begin);
    begin = end;
  }
  return path + (web ? u"W\\" : u"\\");
}

unistring DBBinaryData::GenerateThumbnailFileName(QuadChar const& type, bool encrypted,
                                                  CoordSize const& size) {
  std::u16string_view const extension = type.GetFileExtension();
  unistring name =
      unistring::FromASCII(std::to_string(size.width.AsInt()) + "x" + std::to_string(size.height.AsInt()));
  return encrypted ? name + u"_" + unistring(extension.substr(1)) : name + unistring(extension);
}

// --- Making them -------------------------------------------------------------------------------------------

namespace {

struct Thumbnail {
  QuadChar source;
  QuadChar type;
  CoordSize size;
  bool isPage = false;  // which has no size of its own, and takes the one that is wanted

  unistring GetName(bool encrypted) const {
    return DBBinaryData::GenerateThumbnailFileName(type, encrypted, size);
  }
  // It is called after the size that was wanted, and has its own within.
  void GetSize(DiskCache::Item const& item, CoordSize& to) const {
    unsigned char header[24];
    to = size;
    if (isPage && item->GetData().Get(0, sizeof header, header) == 0)
      to = {static_cast<double>(GetBig32(header + 16)), static_cast<double>(GetBig32(header + 20))};
  }
};

Error Choose(DBBinaryData& value, CoordSize wanted, bool exact, Thumbnail& thumbnail) {
  constexpr double kMost = 1e6;  // formulas may ask for anything
  wanted = {std::clamp<double>(wanted.width, 0, kMost), std::clamp<double>(wanted.height, 0, kMost)};
  thumbnail.source = value.DetermineTypeToThumbnail();
  thumbnail.type = DBBinaryData::DetermineThumbnailType(thumbnail.source);
  thumbnail.isPage = !value.HasDimensions() && thumbnail.source == QuadChar::kType_PDF;
  if (thumbnail.type == QuadChar() || (!value.HasDimensions() && !thumbnail.isPage)) return kErrorNotPossible;
  thumbnail.size = Image2D::ConstrainThumbnailDimensions(
      exact || thumbnail.isPage ? value.GetExactThumbnailDimensions(wanted) : wanted, thumbnail.source);
  return 0;
}

Error Make(DBBinaryData& value, Thumbnail const& thumbnail, ByteBuffer& bytes) {
  ByteBuffer* picture = nullptr;
  if (Error const error = value.GetData(thumbnail.source, picture); error != 0) return error;
  CoordSize size = thumbnail.size;
  return Image2D::CreateThumbnail(*picture, thumbnail.source, value.GetOrientation(), thumbnail.type,
                                  kQuality, size, bytes);
}

Place GetHostPlace(DBBinaryData& value, DBFileUser const* fileUser) {
  return fileUser ? Place{fileUser->GetMainFile()->GetHostThumbNailPath(),
                          value.GenerateRelativeThumbnailPath(false)}
                  : Place();
}

Place GetClientPlace(DBBinaryData& value, DBFileUser const* fileUser, bool web) {
  return fileUser ? Place{fileUser->GetMainFile()->GetClientThumbNailPath(),
                          value.GenerateRelativeThumbnailPath(web)}
                  : Place();
}

// As a host keeps and sends them.
Error GetOnHost(DBBinaryData& value, Thumbnail const& thumbnail, DBFileUser const* fileUser, bool wantPlain,
                DiskCache::Item& item, DBBinaryData::ThumbnailStatus& status) {
  bool const isProtected = IsProtected(value);
  bool const encrypts = isProtected && !wantPlain;
  Place const place = GetHostPlace(value, fileUser);
  std::optional<OnlyMaker> one;
  if (fileUser) one.emplace(place.folder + place.path + thumbnail.GetName(false));
  auto const find = [&](bool isEncrypted) {
    status = isEncrypted ? DBBinaryData::kEncryptedThumbnail : DBBinaryData::kPlainThumbnail;
    return place.Find(thumbnail.GetName(isEncrypted), item);
  };
  if (find(encrypts) || (isProtected && !encrypts && find(true))) return 0;
  ByteBuffer bytes;
  if (encrypts && find(false)) {
    bytes = item->GetData();
  } else if (Error const error = Make(value, thumbnail, bytes); error != 0) {
    return error;
  }
  status = encrypts ? DBBinaryData::kEncryptedThumbnail : DBBinaryData::kPlainThumbnail;
  CacheItemPersistence persistence =
      fileUser ? fileUser->GetMainFile()->GetHostThumbnailPersistence() : kCacheInMemory;
  if (encrypts || (isProtected && persistence != kCacheInMemory)) {
    ByteBuffer encrypted = bytes;
    Error error = Encrypt(value, encrypted);
    if (error == 0) error = place.Add(thumbnail.GetName(true), encrypted, persistence, item);
    if (error != 0 || encrypts) return error;
    persistence = kCacheInMemory;  // only what nobody can read lies on the disk
  }
  return place.Add(thumbnail.GetName(false), bytes, persistence, item);
}

Error AskHost(DBBinaryData const& value, DBFileUser const& fileUser, CoordSize const& size, ByteBuffer& bytes,
              DBBinaryData::ThumbnailStatus& status) {
  bool isEncrypted = false;
  Error const error = DBHostContainers::Get().GetThumbnail(fileUser, {value.GetSourceTable(), value.GetKey()},
                                                           size, bytes, isEncrypted);
  status = isEncrypted ? DBBinaryData::kEncryptedThumbnail : DBBinaryData::kPlainThumbnail;
  return error;
}

}  // namespace

Error DBBinaryData::GetExactThumbnailOnHost(CoordSize& size, bool exact, DiskCache::Item& item,
                                            bool wantPlain, ThumbnailStatus& status) {
  item.reset();
  Thumbnail thumbnail;
  if (Error const error = Choose(*this, size, exact, thumbnail); error != 0) return error;
  std::shared_ptr<DBFileUser> const fileUser = FindFileUser(*this);
  Error const error = GetOnHost(*this, thumbnail, fileUser.get(), wantPlain, item, status);
  if (error == 0) thumbnail.GetSize(item, size);
  return error;
}

// That of a guest is made by his host, who has the picture.
Error DBBinaryData::GetExactThumbnail(CoordSize& size, bool exact, DiskCache::Item& item, bool web) {
  item.reset();
  Thumbnail thumbnail;
  if (Error const error = Choose(*this, size, exact, thumbnail); error != 0) return error;
  std::shared_ptr<DBFileUser> const fileUser = FindFileUser(*this);
  Place const place = GetClientPlace(*this, fileUser.get(), web);
  ThumbnailStatus status = kPlainThumbnail;
  if (!place.Find(thumbnail.GetName(false), item)) {
    ByteBuffer bytes;
    bool const isHosted = fileUser && fileUser->GetMainFile()->GetHost();
    Error error = isHosted ? AskHost(*this, *fileUser, thumbnail.size, bytes, status)
                           : GetOnHost(*this, thumbnail, fileUser.get(), true, item, status);
    if (error == 0 && (isHosted || web || status == kEncryptedThumbnail)) {
      if (!isHosted) bytes = item->GetData();
      if (status == kEncryptedThumbnail) error = Decrypt(*this, bytes);
      if (error == 0)
        error = place.Add(thumbnail.GetName(false), bytes,
                          web && !IsProtected(*this) ? kCacheOnDisk : kCacheInMemory, item);
    }
    if (error != 0) return error;
  }
  thumbnail.GetSize(item, size);
  return 0;
}

Error DBBinaryData::GetExactThumbnailData(CoordSize size, bool exact, DBBinaryData& thumbnail) {
  constexpr std::uint16_t kDPI = 72;
  DiskCache::Item item;
  if (Error const error = GetExactThumbnail(size, exact, item); error != 0) return error;
  UniversalPath name;
  Error const unnamed = GetFNAM(name);
  QuadChar const type = DetermineThumbnailType(DetermineTypeToThumbnail());
  thumbnail.Reset(nullptr, KUnknown, KUnknown);  // it may be this one
  thumbnail.Add(type) = item->GetData();
  auto const add = [&](QuadChar const& description, std::uint16_t horizontal, std::uint16_t vertical) {
    BufferSwapOStream stream;
    stream.Put(horizontal);
    stream.Put(vertical);
    return thumbnail.Add(description).Set(stream.GetBytes().data(), stream.GetBytes().size());
  };
  Error error = add(QuadChar::kType_SIZE, static_cast<std::uint16_t>(size.width.AsInt()),
                    static_cast<std::uint16_t>(size.height.AsInt()));
  if (error == 0) error = add(QuadChar::kType_DPI, kDPI, kDPI);
  if (error != 0 || unnamed != 0) return error;
  name.SetExtension(type.GetFileExtension());
  return thumbnail.GenerateFNAM(name, name.GetType());
}

// --- Later -------------------------------------------------------------------------------------------------

DBBinaryData::WebCacheItemGrab::~WebCacheItemGrab() {
  if (item && gSharedCacheManager)  // it may have gone by itself
    static_cast<void>(gSharedCacheManager->RemoveObject(item->GetFolder(), item->GetPath(), item->GetName()));
}

namespace {

class DeferredThumbnail final : public DeferredJob {
public:
  DeferredThumbnail(DBFileUser const& fileUser, HBSerialKey<5> const& table, HBSerialKey<5> const& key,
                    CoordSize const& size, RefCountedObjPtr<DBBinaryData::WebCacheItemGrab> grab)
      : DeferredJob(fileUser, table), mKey(key), mSize(size), mGrab(std::move(grab)) {}

  void Perform(DBFileUser& fileUser) override {
    DBBinaryData value(&fileUser, GetBaseTable(), mKey);
    CoordSize size = mSize;
    DiskCache::Item item;
    SetError(value.GetCount() == 0 ? Error(kErrorMissing)
                                   : value.GetExactThumbnail(size, false, item, bool(mGrab)));
    if (mGrab) mGrab->item = std::move(item);
  }
  bool operator==(DeferredJob const& other) const override {
    auto const* const job = dynamic_cast<DeferredThumbnail const*>(&other);
    return job && DeferredJob::operator==(other) && job->mKey == mKey && job->mSize == mSize &&
           bool(job->mGrab) == bool(mGrab);
  }

private:
  HBSerialKey<5> const mKey;
  CoordSize const mSize;
  RefCountedObjPtr<DBBinaryData::WebCacheItemGrab> const mGrab;
};

}  // namespace

std::unique_ptr<DeferredJob> DBBinaryData::CreateDeferredThumbnailJob(
    CoordSize const& size, RefCountedObjPtr<WebCacheItemGrab> grab) const {
  std::shared_ptr<DBFileUser> const fileUser = FindFileUser(*this);
  if (!fileUser) return nullptr;
  auto job = std::make_unique<DeferredThumbnail>(*fileUser, mTable, mKey, size, std::move(grab));
  AddNotifierTo(*job);
  return job;
}

Error DBBinaryData::GetSuitableThumbnail(CoordSize const& wanted, DiskCache::Item& item) {
  item.reset();
  Thumbnail thumbnail;
  CoordSize size = GetSuitableThumbnailDimensions(wanted);
  if (Choose(*this, size, false, thumbnail) != 0) return kErrorNotAvailable;
  if (std::shared_ptr<DBFileUser> const fileUser = FindFileUser(*this)) {
    Place const host = GetHostPlace(*this, fileUser.get());
    bool const isMade = GetClientPlace(*this, fileUser.get(), false).Find(thumbnail.GetName(false), item) ||
                        host.Find(thumbnail.GetName(false), item) || host.Find(thumbnail.GetName(true), item);
    DBError later;
    if (!isMade &&
        fileUser->GetSession().ScheduleJob(CreateDeferredThumbnailJob(size, nullptr), IsDeferrable(), later))
      return later;
  }
  return GetExactThumbnail(size, false, item);
}

}  // namespace Velmar
