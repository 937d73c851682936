#include "DBError.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <string>

#include "DBResource.h"
#include "support/Digits.h"
#include "support/Unicode.h"
#include "vaultine/frame/ResourceKeys.h"
#include "vaultine/storage/HBEngine.h"

namespace Velmar {

namespace {

constexpr std::uint32_t kDescriptions = 159;

struct CodeText {
  std::int16_t code;
  std::uint16_t id;
};

constexpr char16_t kNotStarted[] = u"The engine has not started.";  // the other texts come with it

template <std::size_t n>
std::uint16_t FindId(CodeText const (&table)[n], int code, std::uint16_t otherwise) noexcept {
  auto const at = std::find_if(std::begin(table), std::end(table),
                               [&](CodeText const& entry) { return entry.code == code; });
  return at == std::end(table) ? otherwise : at->id;
}

constexpr CodeText kErrorTexts[] = {
    {100, 56}, {102, 60}, {103, 65}, {105, 63}, {106, 59}, {107, 61},  {108, 64},  {114, 57},  {117, 57},
    {200, 55}, {202, 55}, {309, 70}, {407, 65}, {416, 58}, {1224, 62}, {1413, 66}, {2055, 61}, {20603, 66},
};

// Why a file did not open.
constexpr CodeText kOpenReasons[] = {
    {806, 1215},   {809, 1221},   {812, 1218},   {8500, 1492},  {8501, 1493},  {8502, 1494},
    {8504, 1495},  {8505, 1496},  {8506, 1497},  {8507, 1498},  {8508, 1499},  {8509, 1500},
    {8510, 1501},  {8511, 1502},  {8512, 1503},  {8513, 1504},  {8514, 1281},  {8550, 1282},
    {20402, 1210}, {20404, 1211}, {20405, 1220}, {20406, 1214}, {20407, 1213}, {20410, 1216},
    {20414, 1217}, {20602, 1219}, {100, 1223},   {212, 1224},   {805, 1225},   {807, 1498},
};

DBFileError const* FileErrorOf(Error const& error) noexcept {
  return dynamic_cast<DBFileError const*>(ExtendedError::GetPtr(error));
}

}  // namespace

// --- Texts -------------------------------------------------------------------------------------------------

unistring DBError::GetErrorString(bool* found) const {
  int const code = GetCode();
  bool known = true;
  unistring text;
  switch (code) {
    case 0:
    case 8:
    case 101:
      break;
    case 1408:
    case 8309:
    case 8310:
      text = ErrorString(*this).GetText();
      break;
    case 3:
      known = !HBEngine::sEngine;
      if (known) text = kNotStarted;
      break;
    case 8311:
      text = u"The cursor is already open.";
      break;
    case 8312:
      text = u"The cursor is not open.";
      break;
    case 8313:
      text = u"The cursor has already been declared.";
      break;
    case 8314:
      text = u"The cursor is missing.";
      break;
    default: {
      std::uint16_t const id = FindId(kErrorTexts, code, 0);
      known = id != 0;
      if (known) text = GetMessageText(id);
    }
  }
  if (found) *found = known;
  return text;
}

unistring DBError::GetFileName() const {
  DBFileError const* const detail = FileErrorOf(*this);
  if (!detail) return u"?";
  UniversalPath const& path = detail->GetPath();
  std::uint32_t const count = path.CountPathElements();
  return path.GetName().empty() && count > 0 ? path.GetPathElement(count - 1) : path.GetName();
}

unistring DBError::GetFileErrorCode() const {
  DBFileError const* const detail = FileErrorOf(*this);
  if (!detail) return u"?";
  return ToDigits(static_cast<std::uint32_t>(detail->GetFileError().GetCode()));
}

unistring DBError::GetFileOpenErrorMessage() const {
  DBFileError const* const detail = FileErrorOf(*this);
  Error const cause = detail ? detail->GetFileError() : Error();
  // That of a file which another one refers to.
  if (FileErrorOf(cause)) return DBError(cause).GetFileOpenErrorMessage();
  int const code = detail && cause == 0 ? GetCode() : cause.GetCode();
  bool const lacksLog = code == kErrorDoesNotExist && !detail->GetMiscString().empty();
  unistring const reason =
      lacksLog ? Unicode::ParamText(GetMessageText(1222), {detail->GetMiscString(), {}, {}, {}})
               : GetMessageText(FindId(kOpenReasons, code, 1212));
  return Unicode::ParamText(GetMessageText(1209), {GetFileName(), reason, {}, {}});
}

unistring DBError::GetPlugInErrorString() const {
  if (GetCode() < 1552 || GetCode() > 1559) return {};
  unistring text = ErrorString(*this).GetText();
  if (text.empty())
    text = unistring(unistring::FromASCII("[" + std::to_string(GetCode()) + "] ") + GetMessageText(1049));
  return text;
}

unistring DBError::GetErrorDescriptionString(Error const& error) {
  if (error == kErrorNotAvailable && !HBEngine::sEngine) return kNotStarted;
  static std::mutex mutex;
  static auto& descriptions = *new std::map<std::int32_t, unistring>;  // sessions may outlive static objects
  std::lock_guard const lock(mutex);
  if (descriptions.empty() && DBResourceCacher::sDefaultResourceCacher) {
    std::uint32_t const count = DBResource::GetStringCount(kDescriptions);
    for (std::uint32_t row = 0; row < count; ++row) {
      std::int64_t const code = DBResource::GetResourceString(kDescriptions, row, 1).StringToNum();
      descriptions.emplace(static_cast<std::int32_t>(code),
                           DBResource::GetResourceString(kDescriptions, row, 2));
    }
  }
  auto const at = descriptions.find(error.GetCode());
  return at == descriptions.end() ? unistring() : at->second;
}

// --- Codes -------------------------------------------------------------------------------------------------

Error DBError::MapToPublishedError(Error const& error) {
  Error result(error);
  switch (error.GetCode()) {
    case 1636:
      result = 1634;
      break;
    case 20630:
      result = 1632;
      break;
    case 20631:
      result = 1633;
      break;
    case 20632:
      result = 1634;
      break;
    case 20633:
      result = 1635;
      break;
    default:
      break;
  }
  return result;
}

bool DBError::IsConnectionEncryptionError(Error const& error) noexcept {
  return error == kErrorWrongHost || (error.GetCode() >= 20630 && error.GetCode() <= 20647);
}

DBError DBError::GetFileBasedMappedError(DBError const& error, UniversalPath const* path) {
  int const code = error.GetCode();
  int published = 0;
  switch (code) {
    case 20402:
    case 20404:
    case 20406:
    case 20407:
      published = 300;
      break;
    case 20403:
    case 20405:
    case 20410:
    case 20500:
    case 20302:
      published = 100;
      break;
    case 20401:
      published = 10;
      break;
    case 805:
    case 807:
    case 824:
      published = 807;
      break;
    default:
      if (code != -1 && (code < 20400 || code > 20599)) return error;
      published = 5;
  }
  return DBFileError(published, Error(code), path ? *path : UniversalPath(), {});
}

// --- Fields ------------------------------------------------------------------------------------------------

DBFieldError const* DBFieldError::Retrieve(Error const& error) noexcept {
  return dynamic_cast<DBFieldError const*>(ExtendedError::GetPtr(error));
}

void ProcessFieldError(DBFileUser const& fileUser, DBFieldSpec const& field, InteractiveErrorHandler* handler,
                       DBError& error) {
  if (error == 0) return;
  if (!ExtendedError::GetPtr(error)) error.Set(DBFieldError(error.GetCode(), fileUser, field));
  if (handler) handler->Process(error);
}

}  // namespace Velmar
