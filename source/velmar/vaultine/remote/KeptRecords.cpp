#include "vaultine/remote/KeptRecords.h"

#include "DBKeys.h"
#include "HBEncryptionInfo.h"
#include "HBFile.h"
#include "support/Directory.h"
#include "support/Encoding.h"
#include "support/KeyStorage.h"
#include "support/Random.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {

// The file has the records under the keys that they have in their database, and
//
//   02  how many edits the definitions had seen, 4 bytes

namespace {

// --- The file ----------------------------------------------------------------------------------------------

UniversalPath GetPath(KeptRecords::Place const& place) {
  return HBFile::GetCachesDirectoryForHostedFile(place.folder, true)
      .MakeUniversalPath(place.name + u"." + unistring(HBFile::kCacheFileExtension));
}

std::shared_ptr<HBFile> MakeFile(KeptRecords::Place const& place) {
  auto file = std::make_shared<HBFile>(GetPath(place), place.folder);
  // What was not closed cleanly isn't worth its verification.
  file->SetOpeningFlags(HBFile::kOpenRetryOnVerify | HBFile::kOpenNoTranLog);
  return file;
}

// The key is as long as the random number that it is made of, and in the user's keychain alone.
Error CreateEncrypted(HBFile& file, unistring const& name) {
  std::string random = UUniqueID::GenerateAsHex(false);
  unistring key = unistring::FromASCII(random);
  HBEncryptionInfo info;
  info.GenerateWithUserKeyAndType(key, HBEncryptionInfo::kAES256, HBEncryptionInfo::kFromPassPhrase);
  std::string text;
  Error error = ConversionUtils::ConvertToBase64(
      {reinterpret_cast<char const*>(key.data()), key.size() * sizeof(char16_t)}, text);
  unistring stored = unistring::FromASCII(text);
  if (error == 0) error = file.CreateOpen(nullptr, &info);
  if (error == 0)
    error = PasswordKeychain::AddOrUpdateEARPassword(PasswordKeychain::kCacheFileKeys, name,
                                                     unistringSecure(stored));
  key.SecureClear();
  stored.SecureClear();
  SecureClear(random);
  SecureClear(text);
  return error;
}

// Null when another process has it, or it can't be made.
std::shared_ptr<HBFile> OpenFile(KeptRecords::Place const& place, std::uint32_t edits) {
  std::shared_ptr<HBFile> file = MakeFile(place);
  std::uint32_t seen = 0;
  Error error = file->Open(File::kPermissionReadWrite);
  if (error == kErrorPermission) return nullptr;
  if (error == 0 && file->IsRootPageSane() && HBPosition(file.get(), KNull).GetSwapped(KStatus, seen) &&
      seen == edits)
    return file;
  // Emptied rather than deleted: another process may be about to open it.
  static_cast<void>(file->Close());
  File remains(file->GetPath());
  error = remains.Open(File::kPermissionReadWrite);
  if (error == 0) error = remains.SetEOF(0);
  static_cast<void>(remains.Close());
  file = MakeFile(place);
  if (error == 0) error = CreateEncrypted(*file, place.name);
  if (error != 0) return nullptr;
  HBPosition(file.get(), KNull).PutSwapped(KStatus, edits);
  return file;
}

// It may not take what others need.
bool HasRoom(HBFile& file) {
  constexpr std::uint64_t kMost = std::uint64_t{1} << 30;
  constexpr std::uint64_t kLeastFree = std::uint64_t{1} << 30;
  return std::uint64_t{file.CountPages()} * file.GetPageSize() < kMost &&
         file.GetFreeSpaceOnVol() >= kLeastFree;
}

// --- Records -----------------------------------------------------------------------------------------------

KeptRecords::Rows FindKept(HBPosition& kept, KeptRecords::Rows const& rows) {
  KeptRecords::Rows found;
  for (std::uint64_t const row : rows) {
    if (kept.NodeExists(HBSerialKey<9>(row))) found.push_back(row);
  }
  return found;
}

// Of the records that are here those that the host has, too, in the form in which they travel.
std::string ReadUnchanged(HBPosition& kept, HBAbstractKey const& records, KeptRecords::Rows const& rows,
                          KeptRecords::Host const& host) {
  HBTempPosition counts;
  HBPosition sent;
  sent.SetAnchor(counts, records);
  for (std::uint64_t const row : rows) {
    HBSerialKey<9> const key(row);
    HBKey<30> path(key);
    path.Append(KModCount);
    HBKey<10> count(KNull);
    kept.Get(path, count, 10);
    sent.Put(key, count);
  }
  HBTempPosition changed;
  if (host.compareCounts(counts, changed) != 0) return {};
  HBPosition different;
  bool const areAllSame = !different.GetAnchor(changed, records);
  std::string trees;
  for (std::uint64_t const row : rows) {
    HBSerialKey<9> const key(row);
    if (!areAllSame && different.NodeExists(key)) continue;
    HNode::OpenList(trees, HSubKey(key.GetKeyString() + 1));
    if (!kept.ReadTree(key, trees, SIZE_MAX)) return {};
    HNode::CloseList(trees);
  }
  // A damaged page closes it, and a full disk what the host has answered.
  return kept.GetFilePtr()->IsOpen() && changed.IsValid(true) ? trees : std::string();
}

std::uint64_t GetRow(std::string_view trees) {
  HBKey<255> key;
  HNode(reinterpret_cast<unsigned char const*>(trees.data())).GetKey(key);
  return key.GetSerialKeyValue();
}
std::string_view TakeTree(std::string_view& trees) {
  std::size_t const size =
      HNode::SizeOfTree(reinterpret_cast<unsigned char const*>(trees.data()), trees.size());
  std::string_view const first = trees.substr(0, size);
  trees.remove_prefix(size);
  return first;
}

// Of ascending rows those that are not among the trees, which are ascending, too.
KeptRecords::Rows FindMissing(KeptRecords::Rows const& rows, std::string_view trees) {
  KeptRecords::Rows missing;
  for (std::uint64_t const row : rows) {
    if (!trees.empty() && GetRow(trees) == row) {
      TakeTree(trees);
    } else {
      missing.push_back(row);
    }
  }
  return missing;
}

void Join(HBLooseNodes& come, std::string_view kept) {
  if (come.place) return PutTreesInOrder(*come.place, kept);
  std::string all;
  all.reserve(come.trees.size() + kept.size());
  for (std::string_view others = come.trees; !others.empty() || !kept.empty();) {
    bool const isKept = others.empty() || (!kept.empty() && GetRow(kept) < GetRow(others));
    all += TakeTree(isKept ? kept : others);
  }
  come.trees.swap(all);
}

void Put(HBPosition& kept, KeptRecords::Rows const& former, HBLooseNodes const& come) {
  for (std::uint64_t const row : former) kept.Delete(HBSerialKey<9>(row));
  if (!come.place) return PutTreesInOrder(kept, come.trees);
  HBPosition from(*come.place);
  HBKey<255> row;
  for (from.GetBegin(); from.GetNext(row) != HBPosition::kNoNode;) {
    if (!kept.CopyFrom(*come.place, row, 0, nullptr)) kept.Delete(row);
  }
}

}  // namespace

Error KeptRecords::Read(HBAbstractKey const& records, Rows const& rows, std::uint32_t edits, Host const& host,
                        HBLooseNodes& come) {
  constexpr std::size_t kFewest = 10;  // the host tells fewer as fast as whether they have changed
  std::uint32_t logins = 0;
  std::shared_ptr<HBFile> const file = Take(edits, logins);
  if (!file) return host.download(rows, come);
  HBPosition kept;
  kept.SetAnchor(file.get(), records);
  Rows const known = FindKept(kept, rows);
  std::string const same =
      known.size() >= kFewest ? ReadUnchanged(kept, records, known, host) : std::string();
  Rows const missing = FindMissing(rows, same);
  if (missing.empty()) {
    come.trees = same;
    return 0;
  }
  Error const error = host.download(missing, come);  // of some he may keep something back, and says so
  if (error == 0 && MayPut(logins) && HasRoom(*file)) Put(kept, FindKept(kept, missing), come);
  if (!same.empty()) Join(come, same);
  return error;
}

// --- Whose they are ----------------------------------------------------------------------------------------

void KeptRecords::BeginLogin() {
  std::lock_guard const lock(mMutex);
  ++mLogins;
  ++mLoggingIn;
}

void KeptRecords::EndLogin(Place const& place) {
  std::shared_ptr<HBFile> closed;  // without the mutex
  std::lock_guard const lock(mMutex);
  --mLoggingIn;
  if (place.name.empty()) return;
  if (mPlace.name.empty()) mPlace = place;
  if (mPlace == place) return;
  mHasEnded = true;
  closed.swap(mFile);
}

bool KeptRecords::MayPut(std::uint32_t logins) {
  std::lock_guard const lock(mMutex);
  return mLoggingIn == 0 && mLogins == logins && !mHasEnded;
}

// Whoever needs it first opens it, or makes it anew after an edit. Others do without it meanwhile.
std::shared_ptr<HBFile> KeptRecords::Take(std::uint32_t edits, std::uint32_t& logins) {
  std::shared_ptr<HBFile> former;
  Place place;
  {
    std::lock_guard const lock(mMutex);
    logins = mLogins;
    if (mPlace.name.empty() || mLoggingIn != 0 || mHasEnded) return nullptr;
    if (static_cast<std::int32_t>(edits - mEdits) <= 0) return edits == mEdits ? mFile : nullptr;
    mEdits = edits;
    former.swap(mFile);
    place = mPlace;
  }
  former.reset();
  std::shared_ptr<HBFile> file = OpenFile(place, edits);
  std::lock_guard const lock(mMutex);
  if (!mHasEnded && mEdits == edits) mFile = file;
  return file;
}

}  // namespace Velmar
