#include <cstdio>
#include <cstring>
#include <optional>
#include <vector>

#include <fcntl.h>
#include <unistd.h>

#include "HBEncryptionHandler.h"
#include "HBFile.h"
#include "vaultine/storage/BigEndian.h"
#include "vaultine/storage/FileDrafts.h"
#include "vaultine/storage/FlushJournalFile.h"
#include "vaultine/storage/HBBesideFile.h"
#include "vaultine/storage/HBFileHeader.h"
#include "vaultine/storage/HBTree.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {

using namespace HBFileHeader;

// Whole files between their plain and their encrypted form. The new file is written beside the old one, reaches
// the disk, and only then takes its place.

namespace {

constexpr std::int32_t kTrailer = HBEncryptionHandler::kTrailerSize;
constexpr std::size_t kFlagAt = kEncryptionAt + 314;

// A file beside another one, deleted unless it is put in a place of its own.
class NewFile {
public:
  explicit NewFile(UniversalPath const& place) : mFile(FileDrafts::MakePath(place)) {}
  ~NewFile() {
    if (!mIsMade) return;
    static_cast<void>(mFile.Close());
    FileDrafts::Delete(mFile.GetPath());
  }
  NewFile(NewFile const&) = delete;
  NewFile& operator=(NewFile const&) = delete;

  Error Create() {
    Error const error = mFile.Create();
    mIsMade = error == 0;
    return error != 0 ? error : mFile.Open(File::kPermissionExclusive);
  }
  File& Get() noexcept { return mFile; }
  UniversalPath const& GetPath() const noexcept { return mFile.GetPath(); }
  Error CloseOnDisk() {
    Error error = mFile.Flush(true);
    error.Set(mFile.Close());
    return error;
  }

  Error CopyFrom(File& file) {
    Error error = Create();
    if (error == 0) error = file.CopyData(mFile, 1 << 20, nullptr);
    return error == 0 ? CloseOnDisk() : error;
  }

  // `former`: which file this was made of, when it is to replace that alone. `open`: what the caller keeps others from changing.
  Error TakePlaceOf(UniversalPath const& path, File const* former, std::vector<File*> const& open) {
    if (former && File(path).GetFileIdentifier() != former->GetFileIdentifier()) return kErrorDoesNotExist;
    FileDrafts::CopyRights(path, GetPath());
    if (former) HBBesideFile::Replace(path, GetPath());
    Error const error = Rename(mFile, path, open);
    if (error == 0) KeepName(mFile);
    mIsMade = error != 0;
    return error;
  }
  // The backup is a copy: the former file itself, wherever somebody puts it, would still have what lies beside it, and that is the new
  // one's.
  // A process that is killed meanwhile leaves a whole file at the path.
  Error TakePlaceOf(UniversalPath const& path, UniversalPath const& backup, File& former,
                    std::vector<File*> const& open) {
    NewFile copy(path);
    Error error = copy.CopyFrom(former);
    if (error != 0) return error;
    FileDrafts::CopyRights(path, copy.GetPath());
    std::string const here = copy.GetPath().StdioPath();
    std::string const there = backup.StdioPath();
    auto const exchange = [&] {
      return ::renameat2(AT_FDCWD, here.c_str(), AT_FDCWD, there.c_str(), RENAME_EXCHANGE) == 0;
    };
    // What lay there comes back after an error. Not every file system can do that.
    bool const isExchanged = exchange();
    File kept(isExchanged ? backup : copy.GetPath());
    error = Rename(kept, backup, open);  // to its own name, too: so its folder comes to the disk
    if (error == 0) {
      KeepName(kept);
      error = TakePlaceOf(path, &former, open);
    }
    if (error != 0) {
      static_cast<void>(isExchanged ? exchange() : kept.Rename(copy.GetPath()) == 0);
      return error;
    }
    copy.mIsMade = false;
    // It may be in the clear, and no power cut is to bring it back.
    if (isExchanged && ::unlink(here.c_str()) == 0 && mFile.Rename(path) == 0) KeepName(mFile);
    return 0;
  }

private:
  // After a power cut, too: what is encrypted now would be there in the clear again.
  static void KeepName(File& file) {
    if (file.Open(File::kPermissionProbe) != 0) return;
    static_cast<void>(file.Flush(true));
    static_cast<void>(file.Close());
  }
  // Some disks of networks replace no file that is open, and yet it goes once it is closed: then there is only the new one.
  static Error Rename(File& file, UniversalPath const& path, std::vector<File*> const& open) {
    Error const error = file.Rename(path);
    if (error == 0) return error;
    for (File* const each : open) static_cast<void>(each->Close());
    return File(path).GetFileIdentifier() == 0 ? file.Rename(path) : error;
  }

  File mFile;
  bool mIsMade = false;
};

struct Form {
  char type = HBEncryptionInfo::kPlain;
  HBEncryptionInfo info;
  std::int32_t GetTrailer() const noexcept { return type == HBEncryptionInfo::kPlain ? 0 : kTrailer; }
};

// The free bytes of a page are counted without the trailer.
Error ConvertPage(unsigned char* block, std::uint32_t page, Form const& from, Form const& to) {
  if (from.type != HBEncryptionInfo::kPlain) {
    Error const error =
        HBEncryptionHandler::DecryptPage(from.type, block, HPage::kBlockSize, page, from.info);
    if (error != 0) return error;
  }
  std::int32_t const area =
      static_cast<std::int32_t>(HPage::kBlockSize - HPage::kHeaderSize) - from.GetTrailer();
  std::int32_t const free = GetBig16(block + 14);
  if (free > area) return kErrorDamaged;
  std::int32_t const stillFree = free + from.GetTrailer() - to.GetTrailer();
  if (stillFree < 0) return kErrorPageTooFull;
  PutBig16(block + 14, static_cast<std::uint16_t>(stillFree));
  unsigned char* const end = block + HPage::kHeaderSize + (area - free);
  std::memset(end, 0, block + HPage::kBlockSize - end);
  return to.type == HBEncryptionInfo::kPlain
             ? Error(0)
             : HBEncryptionHandler::EncryptPage(to.type, block, HPage::kBlockSize, page, to.info);
}

Error ConvertPages(File const& from, File& to, Form const& oldForm, Form const& newForm) {
  alignas(64) unsigned char block[HPage::kBlockSize];
  for (std::uint32_t page = 1;; ++page) {
    std::uint32_t count = 0;
    Error error = from.Read(block, HPage::kBlockSize, std::int64_t{HPage::kBlockSize} * page, count);
    if (error == kErrorEndOfFile && count == 0) return 0;
    if (error == 0) error = ConvertPage(block, page, oldForm, newForm);
    if (error == 0) error = to.Write(block, HPage::kBlockSize, std::int64_t{HPage::kBlockSize} * page, count);
    if (error != 0) return error;
  }
}

Error ReadHeader(File const& from, unsigned char (&header)[HPage::kBlockSize]) {
  std::uint32_t count = 0;
  if (Error const error = from.Read(header, HPage::kBlockSize, 0, count); error != 0) return error;
  if (std::memcmp(header + 15, "HBAM", 4) != 0 || GetBig32(header + 20) != HPage::kBlockSize)
    return kErrorNotADatabase;
  if (header[kCleanCloseAt] != kClean) return kErrorRetry;  // pages may wait beside the file
  return FlushJournalFile::CheckForRest(from);
}

Error ConvertFile(File const& from, File& to, Form const& oldForm, Form const& newForm, bool flag) {
  unsigned char header[HPage::kBlockSize];
  if (Error const error = ReadHeader(from, header); error != 0) return error;
  // Somebody else may have converted it since. A few pages of his could pass for plain ones, and be destroyed.
  if ((header[kFormatAt] == 'e') != (oldForm.type != HBEncryptionInfo::kPlain)) return kErrorDamaged;
  if (Error const error = ConvertPages(from, to, oldForm, newForm); error != 0) return error;
  EncryptionInfoRec record;
  if (newForm.type != HBEncryptionInfo::kPlain) newForm.info.ToDiskFormat(&record);
  std::memcpy(header + kEncryptionAt, record.bytes, sizeof record.bytes);
  if (newForm.type != HBEncryptionInfo::kPlain) header[kFlagAt] = flag;
  header[kFormatAt] = newForm.type == HBEncryptionInfo::kPlain ? '7' : 'e';
  std::uint32_t count = 0;
  return to.Write(header, HPage::kBlockSize, 0, count);
}

// A copy of a plain file in which each page has room for the trailer.
Error CopyWithRoom(File& from, NewFile& copy) {
  unsigned char header[HPage::kBlockSize];
  Error error = ReadHeader(from, header);
  if (error == 0) error = copy.CopyFrom(from);
  if (error != 0) return error;
  HBFile file(copy.GetPath());
  error = file.Open(File::kPermissionReadWrite);
  if (error == 0) error = HBTree::Get().MakeRoomInPages(file, kTrailer);
  Error const closed = file.Close();
  return error != 0 ? error : closed;
}

// Where links to a file lead that is to be replaced: else it would stay there as it was.
UniversalPath FindPlace(File const& file) {
  UniversalPath const place = file.GetResolvedPath();
  return File(place).GetFileIdentifier() == file.GetFileIdentifier() ? place : file.GetPath();
}

Error TryConvert(File const& file, NewFile& made, Form const& from, Form const& to, bool flag) {
  Error error = made.Create();
  if (error == 0) error = ConvertFile(file, made.Get(), from, to, flag);
  return error == 0 ? made.CloseOnDisk() : error;
}

// Two who replace the same file at once would both be told that theirs is there, and so might somebody who has worked in the first one's.
// But readers keep nobody from it.
Error OpenToReplace(File& file) {
  Error const error = file.Open(File::kPermissionReadWrite);
  return error == kErrorPermission ? file.Open(File::kPermissionRead) : error;
}

}  // namespace

Error HBEncryptionHandler::EncryptDecryptFile(UniversalPath const& source, UniversalPath const* backup,
                                              UniversalPath const* destination,
                                              HBEncryptionInfo const& sourceInfo, UUniqueID const*,
                                              char sourceType, char newType, unistring const* newPassPhrase,
                                              unistring const* newHint, unistring const* newSharedID,
                                              bool flag, int blockSize, std::int64_t headerSize) {
  if (blockSize != static_cast<int>(HPage::kBlockSize) || headerSize != HPage::kBlockSize)
    return kErrorOutOfRange;
  Form from{sourceType, sourceInfo};
  Form to;
  if (sourceType != HBEncryptionInfo::kPlain && !sourceInfo.HasKeys()) return kErrorKeyMissing;
  if (newType != HBEncryptionInfo::kPlain) {
    if (!newPassPhrase) return kErrorKeyMissing;
    to.type = newType;
    to.info.GenerateWithUserKeyAndType(*newPassPhrase, newType, HBEncryptionInfo::kFromPassPhrase);
    if (newHint) to.info.SetEncryptionHint(*newHint);
    if (newSharedID) to.info.SetSharedID(*newSharedID);
    if (!to.info.HasKeys()) return kErrorKeyMissing;
  }
  // Open to the end: whoever changed it meanwhile would do so in vain.
  File former(source);
  std::int64_t size = 0;
  Error error = destination ? former.Open(File::kPermissionRead) : OpenToReplace(former);
  if (error == 0) error = former.GetEOF(size);
  if (error != 0) return error;
  UniversalPath const place = destination ? *destination : FindPlace(former);
  std::uint64_t const room = FreeSpaceOnLocalVol(destination ? source : place);
  if (room <= 2 * static_cast<std::uint64_t>(size)) return kErrorNoRoomToEncrypt;

  // Whoever has the file that goes would write into one without a name.
  UniversalPath const* const replaced = destination ? destination : backup;
  std::optional<File> unused;
  std::uint64_t const goes = replaced ? File(*replaced).GetFileIdentifier() : 0;
  if (goes != 0 && goes != former.GetFileIdentifier()) {
    if (Error const inUse = unused.emplace(*replaced).Open(File::kPermissionRead); inUse != 0) return inUse;
  }
  FileDrafts::DeleteLeft(place);
  std::vector<File*> open{&former};
  if (unused) open.push_back(&*unused);
  auto const takePlace = [&](NewFile& made) {
    if (!destination && backup && File(*backup).GetFileIdentifier() != former.GetFileIdentifier())
      return made.TakePlaceOf(place, *backup, former, open);
    return made.TakePlaceOf(place, destination ? nullptr : &former, open);
  };
  {
    NewFile made(place);
    error = TryConvert(former, made, from, to, flag);
    if (error == 0) return takePlace(made);
  }
  if (error != kErrorPageTooFull || room <= 3 * static_cast<std::uint64_t>(size)) return error;
  NewFile made(place);
  {
    // It goes before the new file gets its name: else a power cut could leave it there, in the clear.
    NewFile copy(place);
    error = CopyWithRoom(former, copy);
    File roomy(copy.GetPath());
    if (error == 0) error = roomy.Open(File::kPermissionRead);
    if (error == 0) error = TryConvert(roomy, made, from, to, flag);
  }
  return error == 0 ? takePlace(made) : error;
}

Error HBEncryptionHandler::PrepareFileForEncryption(UniversalPath const& path) {
  char const type = HBEncryptionInfoFileReader().GetEncryptionType(path);
  if (type != 0 && type != static_cast<char>(-1)) return 0;
  {
    // What a crash has left beside the file belongs into it.
    HBFile file(path);
    Error error = file.Open(File::kPermissionReadWrite);
    if (error == 0) error = file.Close();
    if (error != 0) return error;
  }
  File former(path);  // open to the end, as above
  if (Error const error = OpenToReplace(former); error != 0) return error;
  bool isFull = false;
  unsigned char block[HPage::kHeaderSize];
  std::uint32_t count = 0;
  for (std::int64_t at = HPage::kBlockSize; !isFull && former.Read(block, sizeof block, at, count) == 0;
       at += HPage::kBlockSize)
    isFull = GetBig16(block + 14) < kTrailer;
  if (!isFull) return 0;
  UniversalPath const place = FindPlace(former);
  FileDrafts::DeleteLeft(place);
  NewFile copy(place);
  Error const error = CopyWithRoom(former, copy);
  return error == 0 ? copy.TakePlaceOf(place, &former, {&former}) : error;
}

Error HBEncryptionHandler::EncryptMultiPart(unsigned char* data, std::uint64_t length, int blockSize,
                                            int headerLength, unistring const& passPhrase,
                                            std::string const& sharedID, HBEncryptionInfo* info,
                                            int& remainder) {
  remainder = 0;
  if (!info) return -1;
  if (blockSize != static_cast<int>(HPage::kBlockSize) || (headerLength != 0 && headerLength != blockSize))
    return kErrorOutOfRange;
  if (length < HPage::kBlockSize) {
    remainder = static_cast<int>(length);
    return 0;
  }
  if (headerLength != 0) {
    info->GenerateWithUserKeyAndType(passPhrase, HBEncryptionInfo::kAES256,
                                     HBEncryptionInfo::kFromPassPhrase);
    info->SetEncryptionHint({});
    info->SetSharedID(unistring::FromUTF8(sharedID));
  }
  if (!info->HasKeys()) return kErrorKeyMissing;
  Form const plain;
  Form const encrypted{info->GetEncryptionType(), *info};
  std::uint64_t at = static_cast<std::uint64_t>(headerLength);
  for (; at + HPage::kBlockSize <= length; at += HPage::kBlockSize) {
    Error const error = ConvertPage(data + at, 0, plain, encrypted);
    if (error != 0) return error == kErrorPageTooFull ? Error(-1) : error;
  }
  remainder = static_cast<int>(length - at);
  if (headerLength == 0) return 0;
  EncryptionInfoRec record;
  info->ToDiskFormat(&record);
  std::memcpy(data + kEncryptionAt, record.bytes, sizeof record.bytes);
  data[kFlagAt] = 0;
  data[kFormatAt] = 'e';
  return 0;
}

}  // namespace Velmar
