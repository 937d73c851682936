#include "DBResource.h"

#include <dlfcn.h>
#include <link.h>

#include <algorithm>
#include <filesystem>
#include <mutex>

#include "HBFile.h"
#include "HBPosition.h"
#include "support/Digits.h"
#include "support/Directory.h"
#include "vaultine/frame/ResourceKeys.h"

namespace Velmar {

namespace {

// The strings of a category in key order.
class CategoryWalk {
public:
  CategoryWalk(HBPosition const* root, std::uint32_t category) {
    if (!root) return;
    mFound = mPosition.GetAnchor(*root, MakeTextListKey(category));
    mRead = mPosition;
    if (mFound) mPosition.GetBegin();
  }
  explicit operator bool() const noexcept { return mFound; }
  bool Next() { return mFound && mPosition.GetNext(mKey) != HBPosition::kNoNode; }
  bool Get(std::uint32_t variant, unistring& text) {
    HBKey<30> key;
    key.Concat(mKey, HBSerialKey<5>(variant));
    text.clear();
    return mRead.Get(key, text) != HBPosition::kNoNode;
  }
  bool IsNumbered(std::uint32_t variant, std::uint16_t filter) {
    unistring number;
    return Get(variant, number) &&
           static_cast<std::uint16_t>(number.StringToNum()) == static_cast<std::uint16_t>(filter + 1);
  }
  // Variants 1 to 4. False when one of the first two is missing.
  bool GetRow(DBResource::Row& row, bool numberSignIsMissing) {
    row.assign(4, unistring());
    for (std::uint32_t variant = 1; variant <= 4; ++variant) {
      unistring& text = row[variant - 1];
      if (Get(variant, text) && numberSignIsMissing && !text.empty() && text[0] == u'#') text.clear();
    }
    return !row[0].empty() && !row[1].empty();
  }

private:
  HBPosition mPosition;
  HBPosition mRead;  // texts are read beside the walk
  HBKey<15> mKey;
  bool mFound = false;
};

International const& ResourceLanguage() {
  return Locale::FixedInternationals(DBResource::GetLocaleTypeOfResources());
}

void InsertSorted(std::vector<unistring>& texts, unistring const& text, International const& language) {
  texts.insert(std::find_if(texts.begin(), texts.end(),
                            [&](unistring const& other) { return language.Compare(text, other) <= 0; }),
               text);
}

void SortRows(std::vector<DBResource::Row>& rows) {
  International const& language = ResourceLanguage();
  std::stable_sort(rows.begin(), rows.end(),
                   [&](auto const& a, auto const& b) { return language.Compare(a[1], b[1]) < 0; });
}

class VectorRetriever : public DBResourceStringRetriever {
public:
  explicit VectorRetriever(std::vector<unistring>& texts) : mTexts(texts) {}
  bool operator()(unistring const& text, std::int32_t) override {
    mTexts.push_back(text);
    return true;
  }

private:
  std::vector<unistring>& mTexts;
};

class IdMapRetriever : public DBResourceStringRetriever {
public:
  explicit IdMapRetriever(std::map<unistring, std::int32_t>& ids) : mIds(ids) {}
  bool operator()(unistring const& text, std::int32_t position) override {
    mIds.emplace(text, position);
    return true;
  }

private:
  std::map<unistring, std::int32_t>& mIds;
};

class FirstMatchRetriever : public DBResourceStringRetriever {
public:
  explicit FirstMatchRetriever(unistring const& target) : mTarget(target) {}
  bool operator()(unistring const& text, std::int32_t) override { return text != mTarget; }

private:
  unistring const& mTarget;
};

// The folder of the file that this code was loaded from.
Directory OwnFolder() {
  Dl_info info;
  link_map* module = nullptr;
  if (!dladdr1(reinterpret_cast<void*>(&OwnFolder), &info, reinterpret_cast<void**>(&module),
               RTLD_DL_LINKMAP))
    return {};
  std::error_code error;
  // The program itself has no name there.
  std::filesystem::path const file =
      std::filesystem::canonical(*module->l_name ? module->l_name : "/proc/self/exe", error);
  return error ? Directory() : Directory(UniversalPath(unistring::FromUTF8(file.string())));
}

// An application can bring texts of its own in its folders of resources. The engine's lie beside the library,
// and for a program of the build that contains the library one folder up.
std::vector<Directory> FoldersOfTexts() {
  std::vector<Directory> folders = {Directory::GetDirectory(4), Directory::GetDirectory(1)};
  for (Directory folder = OwnFolder(); folder.IsSet() && folders.size() < 4; folder.SetToParent()) {
    folders.push_back(folder);
    folders.back().SetToChild(u"vaultine");
  }
  return folders;
}

}  // namespace

unistring const DBResource::kResourceFileName = u"QNStrs.dls";
// Threads still read them while an exit() ends the process.
std::unique_ptr<HBFile>& DBResource::sResourceFile = *new std::unique_ptr<HBFile>;
std::unique_ptr<HBPosition>& DBResource::sResourceRootPosition = *new std::unique_ptr<HBPosition>;
std::unique_ptr<DBResourceCacher>& DBResourceCacher::sDefaultResourceCacher =
    *new std::unique_ptr<DBResourceCacher>;

bool DBResource::OpenResource() {
  for (Directory const& folder : FoldersOfTexts()) {
    if (!folder.IsSet()) continue;
    sResourceFile = std::make_unique<HBFile>(folder.MakeUniversalPath(kResourceFileName));
    if (sResourceFile->Open(File::kPermissionRead) == 0) break;
    sResourceFile.reset();
  }
  if (sResourceFile) sResourceRootPosition = std::make_unique<HBPosition>(sResourceFile.get(), KNull);
  DBResourceCacher::sDefaultResourceCacher = std::make_unique<DBResourceCacher>();
  return sResourceFile != nullptr;
}

bool DBResource::CloseResource() {
  DBResourceCacher::sDefaultResourceCacher.reset();
  if (!sResourceFile) return false;
  sResourceRootPosition.reset();
  Error const error = sResourceFile->Close();
  sResourceFile.reset();
  return error == 0;
}

// --- Single texts ------------------------------------------------------------------------------------------

unistring DBResource::GetResourceString(std::uint32_t category, std::uint64_t id, std::uint32_t variant) {
  unistring text;
  if (!sResourceRootPosition) return text;
  HBPosition position(*sResourceRootPosition);  // a position serves one thread at a time
  position.Get(MakeTextKey(category, id, variant), text);
  return text;
}

unistring DBResource::GetWpfLabelString(std::uint32_t category, std::uint64_t id, std::uint32_t variant) {
  unistring text = GetResourceString(category, id, variant);
  text.ReplaceAll(u"&", u"_");
  return text;
}

unistring DBResource::GetCategoryName(std::uint32_t category, std::uint32_t variant, std::int16_t id) {
  return GetResourceString(category, static_cast<std::uint64_t>(id), variant);
}

Locale::Type DBResource::GetLocaleTypeOfResources() {
  return Locale::GetTypeFromNonLocalizedLanguage(GetResourceString(kMessageTexts, 0, 1));
}

// --- Categories --------------------------------------------------------------------------------------------

std::int32_t DBResource::WalkCategory(std::uint32_t category, std::uint32_t variant,
                                      DBResourceStringRetriever& retriever) {
  CategoryWalk walk(sResourceRootPosition.get(), category);
  if (!walk) return -1;
  unistring text;
  std::int32_t position = 0;
  for (; walk.Next(); ++position) {
    walk.Get(variant, text);
    if (!retriever(text, position)) break;
  }
  return position;
}

std::uint32_t DBResource::GetStringCount(std::uint32_t category) {
  CategoryWalk walk(sResourceRootPosition.get(), category);
  std::uint32_t count = 0;
  while (walk.Next()) ++count;
  return count;
}

bool DBResource::GetResourceStrings(std::uint32_t category, std::uint32_t variant,
                                    std::vector<unistring>& texts) {
  VectorRetriever retriever(texts);
  return WalkCategory(category, variant, retriever) > 0;
}

bool DBResource::GetResourceStringToIdMap(std::uint32_t category, std::uint32_t variant,
                                          std::map<unistring, std::int32_t>& ids) {
  IdMapRetriever retriever(ids);
  return WalkCategory(category, variant, retriever) > 0;
}

std::int32_t DBResource::GetIdOfFirstMatchingResourceString(std::uint32_t category, std::uint32_t variant,
                                                            unistring const& text) {
  FirstMatchRetriever retriever(text);
  return WalkCategory(category, variant, retriever);
}

void DBResource::GetSortedStringsByCategory(std::uint32_t category, std::uint32_t numberVariant,
                                            std::uint32_t textVariant, std::uint16_t filter,
                                            std::vector<unistring>& texts, bool needsName) {
  CategoryWalk walk(sResourceRootPosition.get(), category);
  International const& language = ResourceLanguage();
  unistring text;
  while (walk.Next()) {
    if (!walk.IsNumbered(numberVariant, filter)) continue;
    if (needsName && textVariant != 2 && !walk.Get(2, text)) continue;
    if (walk.Get(textVariant, text)) InsertSorted(texts, text, language);
  }
}

void DBResource::GetSortedStringsByCategory(std::uint32_t category, std::uint32_t numberVariant,
                                            std::uint16_t filter, std::vector<Row>& rows, bool sort) {
  CategoryWalk walk(sResourceRootPosition.get(), category);
  Row row;
  while (walk.Next()) {
    if (walk.IsNumbered(numberVariant, filter) && walk.GetRow(row, false)) rows.push_back(row);
  }
  if (sort) SortRows(rows);
}

// --- Names of functions ------------------------------------------------------------------------------------

void DBResource::GetCalcFunctStrings(std::uint32_t category, std::vector<unistring>& names) {
  CategoryWalk walk(sResourceRootPosition.get(), category);
  International const& language = ResourceLanguage();
  unistring name;
  while (walk.Next()) {
    if (walk.Get(2, name) && !name.empty()) InsertSorted(names, name, language);
  }
}

void DBResource::GetCalcFunctStrings(std::uint32_t category, std::vector<Row>& rows, bool sort, bool strict) {
  CategoryWalk walk(sResourceRootPosition.get(), category);
  std::vector<Row> found;
  Row row;
  while (walk.Next()) {
    if (!walk.GetRow(row, true)) continue;
    if (strict && std::any_of(row.begin(), row.end(),
                              [](unistring const& text) { return text.empty() || text == u"18"; }))
      continue;
    found.push_back(row);
  }
  if (sort) SortRows(found);
  rows.insert(rows.end(), found.begin(), found.end());
}

namespace {
constexpr std::uint32_t kFunctionCategories[] = {130, 131, 139, 140, 142, 143, 144, 145, 141};
}

void DBResource::GetAllCalcFunctStrings(std::vector<unistring>& names) {
  for (std::uint32_t const category : kFunctionCategories) GetCalcFunctStrings(category, names);
  GetSortedStringsByCategory(134, 3, 2, 18, names, false);
  GetSortedStringsByCategory(156, 3, 2, 19, names, false);
}

void DBResource::GetAllCalcFunctStrings(std::vector<Row>& rows, bool sort) {
  for (std::uint32_t const category : kFunctionCategories)
    GetCalcFunctStrings(category, rows, sort, category == 130);
  GetSortedStringsByCategory(134, 3, 18, rows, sort);
  GetSortedStringsByCategory(156, 3, 19, rows, sort);
}

// --- Parameters --------------------------------------------------------------------------------------------

void DBResource::SetParamText(unistring& text, unistring const& parameter, std::int16_t number) {
  unistring place(u"\x7F");
  place += ToDigits(number);
  text.ReplaceAll(place, parameter);
}

void DBResource::SetParamText(unistring& text, std::vector<unistring> const& parameters) {
  // In one pass, so that a placeholder within a parameter stays as it is, and 10 is not taken for 1.
  unistring result;
  for (std::size_t at = 0; at < text.size();) {
    std::size_t end = at + 1;
    std::size_t number = 0;
    while (text[at] == 0x7F && end < text.size() && text[end] >= u'0' && text[end] <= u'9' &&
           number * 10 + (text[end] - u'0') < std::max<std::size_t>(parameters.size(), 1)) {
      number = number * 10 + (text[end++] - u'0');
    }
    if (end > at + 1 && number < parameters.size()) {
      result += parameters[number];
    } else {
      result.append(text, at, end - at);
    }
    at = end;
  }
  text = std::move(result);
}

unistring DBResource::SetParamText(std::uint32_t category, std::uint64_t id, std::uint32_t variant,
                                   unistring const& parameter, std::int16_t number) {
  unistring text = GetResourceString(category, id, variant);
  SetParamText(text, parameter, number);
  return text;
}

unistring DBResource::SetParamText(std::uint32_t category, std::uint64_t id, std::uint32_t variant,
                                   std::vector<unistring> const& parameters) {
  unistring text = GetResourceString(category, id, variant);
  SetParamText(text, parameters);
  return text;
}

// --- DBResourceCacher --------------------------------------------------------------------------------------

unistring const& DBResourceCacher::GetResourceString(std::uint32_t category, std::uint64_t id,
                                                     std::uint32_t variant) {
  static std::mutex mutex;  // one for all: what is stored never moves, so callers need it no longer
  std::lock_guard const lock(mutex);
  std::uint32_t const key = (static_cast<std::uint32_t>(id) * 1000 + category) * 10 + variant;
  auto const [at, isNew] = mTexts.try_emplace(key);
  if (isNew) at->second = DBResource::GetResourceString(category, id, variant);
  return at->second;
}

unistring DBResourceCacher::SetParamText(std::uint32_t category, std::uint64_t id, std::uint32_t variant,
                                         unistring const& parameter, std::int16_t number) {
  unistring text = GetResourceString(category, id, variant);
  DBResource::SetParamText(text, parameter, number);
  return text;
}

unistring DBResourceCacher::SetParamText(std::uint32_t category, std::uint64_t id, std::uint32_t variant,
                                         std::vector<unistring> const& parameters) {
  unistring text = GetResourceString(category, id, variant);
  DBResource::SetParamText(text, parameters);
  return text;
}

}  // namespace Velmar
