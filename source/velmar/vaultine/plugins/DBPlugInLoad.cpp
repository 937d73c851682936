#include <dlfcn.h>

#include <cerrno>
#include <filesystem>

#include "DBPlugIn.h"
#include "support/Characters.h"
#include "support/Debug.h"
#include "support/Directory.h"
#include "support/File.h"
#include "vaultine/plugins/DBPlugIns.h"
#include "vaultine/plugins/PlugInSignature.h"

namespace Velmar {

// A plug-in is a shared library Tools.qnx64, or a folder Tools.qnplugin that has one in
// Contents/Resources/Windows. Its string 131 tells what it is and what it wants, a character for each:
//
//     0..3  its id: letters and digits
//     4     a digit: the kind of its preferences
//     5     Y: it has preferences
//     7     Y: it wants to know when it is enabled and disabled
//     8     Y: it wants time when nothing happens
//     9     Y: it wants to know when sessions and files end
//     6, 10 anything

namespace {

constexpr std::u16string_view kBundleExt = u"qnplugin";
constexpr std::u16string_view kExtToMatch = u"qnx64";

std::int16_t NoScript(Text const*, Text const*, std::uint8_t, DBData*) { return kErrorFileClosed; }
std::int16_t NoEnvironment(DBExpressionEnv*) { return kErrorFileClosed; }
std::atomic<DBPlugIn::StartScript> sStartScript{NoScript};
std::atomic<DBPlugIn::CurrentEnvironment> sCurrentEnv{NoEnvironment};

// A library whose code can't leave memory would answer for a new file of its name: each load has a name of
// its own, for the same file.
std::string MakeFreshName(std::string const& path) {
  static std::atomic<unsigned> count{0};
  std::size_t const name = path.rfind('/');
  std::string detours;
  for (unsigned number = ++count; number != 0; number /= 2) detours += number % 2 ? "/." : "/";
  return path.substr(0, name) + detours + path.substr(name);
}

bool IsLetterOrNumber(char16_t c) { return IsLetter(c) || Unicode::IsNumber(c); }

bool AreOptionsValid(unistring const& options) {
  constexpr std::size_t kLeast = 11;
  return options.size() >= kLeast && std::all_of(options.begin(), options.begin() + 4, IsLetterOrNumber) &&
         Unicode::IsNumber(options[4]);
}

}  // namespace

void DBPlugIn::SetCallbacks(StartScript startScript, CurrentEnvironment currentEnvironment) {
  sStartScript = startScript ? startScript : NoScript;
  sCurrentEnv = currentEnvironment ? currentEnvironment : NoEnvironment;
}

DBPlugIn::DBPlugIn(UniversalPath const& path) : mPath(path) {
  if (ResolvePluginPath(path, mLibraryPath)) mStatus = kDisabled;
  mCall.startScript = sStartScript;
  mCall.currentEnvironment = sCurrentEnv;
}

DBPlugIn::~DBPlugIn() { Unload(); }

bool DBPlugIn::IsPluginFile(UniversalPath const& path) {
  UniversalPath library;
  return ResolvePluginPath(path, library);
}

bool DBPlugIn::ResolvePluginPath(UniversalPath const& path, UniversalPath& library) {
  std::error_code unreadable;
  std::filesystem::path const native = path.StdioPath();
  if (!std::filesystem::exists(native, unreadable)) return false;
  if (!std::filesystem::is_directory(native, unreadable)) {
    library = File(path).GetResolvedPath();
    return library.Exists() && path.GetExtension().CaseInsensitiveEqual(kExtToMatch);
  }
  std::filesystem::path const folder = native.has_filename() ? native : native.parent_path();
  library = UniversalPath(unistring::FromUTF8(folder.string()));
  if (!library.GetExtension().CaseInsensitiveEqual(kBundleExt)) return false;
  std::filesystem::path const file =
      folder / "Contents" / "Resources" / "Windows" / (folder.stem().string() + ".qnx64");
  library = UniversalPath(unistring::FromUTF8(file.string()));
  return std::filesystem::is_regular_file(file, unreadable);
}

DBError DBPlugIn::MakeError(int inner, std::string const& text) const {
  return DBFileError(kErrorCannotLoadPlugIn, Error(inner), mLibraryPath, unistring::FromUTF8(text));
}

// --- Code --------------------------------------------------------------------------------------------------

DBError DBPlugIn::LoadCode(int flags) {
  if (mCall.library) return 0;
  if (!mLibraryPath.GetExtension().CaseInsensitiveEqual(kExtToMatch))
    return MakeError(kErrorCannotLoadPlugIn, "Unrecognized plug-in file");
  // A name without a folder would be looked for where the system has its libraries.
  std::string const path = std::filesystem::absolute(mLibraryPath.StdioPath()).string();
  if (!(flags & kSkipSignature)) {
    PlugInSignature const signature = PlugInSignature::Check(path);
    if (signature.verdict == PlugInSignature::kMissing)
      return MakeError(kErrorNotSigned, "Plug-in not digitally signed");
    if (signature.verdict == PlugInSignature::kInvalid) {
      char reason[20];
      std::snprintf(reason, sizeof reason, "%lx", signature.reason);
      return MakeError(kErrorBadSignature, std::string("Invalid plug-in signature, Windows error: ") +
                                               reason + " Certificate name: " + signature.signer);
    }
  }
  errno = 0;
  void* const library = ::dlopen(MakeFreshName(path).c_str(), RTLD_NOW | RTLD_LOCAL);
  if (!library) {
    int const number = errno;
    DebugPrint(kShowsPlugIns) << "PlugInLoadCode LoadLibrary error " << number << " for " << path << ": "
                              << ::dlerror();
    return MakeError(kErrorCannotLoadPlugIn,
                     "Could not load plug-in code, GetLastError: " + std::to_string(number));
  }
  void* const entry = ::dlsym(library, "QNExternCallProc");
  if (!entry) {
    DebugPrint(kShowsPlugIns) << "PluginLoadCode no QNExternCallProc, error " << errno << " for " << path;
    ::dlclose(library);
    return MakeError(kErrorCannotLoadPlugIn, "Plug-in entry point not found");
  }
  mLoadFlags = flags;
  mCall.library = library;
  mCall.loadedMark = 0;
  mCall.entry = reinterpret_cast<void (*)(DBPlugInCallBlock*)>(entry);
  DebugPrint(kShowsPlugIns) << "PluginLoadCode instance ID " << library << " for " << path;
  return 0;
}

// Others are called meanwhile. So first nobody finds a way into its code any more, and then it goes, unless somebody is still inside.
// Functions that it registered stay known, without code: it registers them anew when it is enabled again, also when its code had to stay for
// a call.
bool DBPlugIn::Unload() {
  if (!mCall.library) return true;
  mIsLeaving = true;
  if (std::exchange(mWasEnabled, false)) ForgetFunctions(mId, true);
  bool const isUnused = sPluginCallLock.IsFree();
  if (isUnused) {
    DebugPrint(kShowsPlugIns) << "PluginUnload of " << mPath.GetCommandLineFormat();
    ::dlclose(mCall.library);
    ForgetFunctions(mId, false);
    mCall.loadedMark = -1;
    mCall.entry = nullptr;
    mCall.library = nullptr;
  }
  mIsLeaving = false;
  return isUnused;
}

// --- What it says of itself --------------------------------------------------------------------------------

DBError DBPlugIn::Load(int flags) {
  DBError error = LoadCode(flags);
  if (error != 0) {
    DebugPrint(kShowsPlugIns) << "DBPlugIn::LoadCode() failed.";
    DebugPrint(kShowsPlugIns) << "DBPlugIn::Load() failed. ";
    return error;
  }
  error = ReadStrings();
  if (error != 0) {
    Unload();
    DebugPrint(kShowsPlugIns) << "DBPlugin::Load(): failed and the plugin is unloaded.";
  }
  return error;
}

DBError DBPlugIn::ReadStrings() {
  unistring options;
  unistring name;
  LoadStringW(kOptionsString, options);
  if (!AreOptionsValid(options)) {
    DebugPrint(kShowsPlugIns) << "PluginLoad options check failed for " << mPath.GetCommandLineFormat();
    return MakeError(kErrorCannotLoadPlugIn, "Invalid plug-in options");
  }
  std::uint32_t id = 0;
  for (int i = 3; i >= 0; --i) id = id << 8 | (options[static_cast<std::size_t>(i)] & 0xFF);
  if (!(mId == QuadChar(id))) mId = QuadChar(id);  // who looks it up meanwhile reads it without a lock
  if (!LoadStringW(kNameString, name)) {
    DebugPrint(kShowsPlugIns) << "PluginLoad kQNXT_NameStr check failed for " << mPath.GetCommandLineFormat();
    return MakeError(kErrorCannotLoadPlugIn, "Missing plug-in name");
  }
  mPreferencesType = static_cast<DocPrefType>(options[4] - u'1');
  mHasPreferences = options[5] == u'Y';
  mWantsInit = options[7] == u'Y';
  mWantsIdle = options[8] == u'Y';
  mWantsNotifications = options[9] == u'Y';
  for (int string = kNameString; string <= kLastString; ++string)
    LoadStringW(string, mStrings[static_cast<std::size_t>(string - kNameString)]);
  return 0;
}

bool DBPlugIn::LoadStringW(int id, unistring& text) {
  constexpr std::size_t kRoom = 256;
  char16_t buffer[kRoom + 1] = {};
  int language = -1;
  Directory::GetLocalizedDirectory(0, language);
  auto const address = reinterpret_cast<std::intptr_t>(buffer);
  std::int64_t const result =
      MakeCall(kGetString, 0, static_cast<std::uint8_t>(id), language, kRoom, address);
  text = result == address ? unistring(static_cast<char16_t const*>(buffer)) : unistring();
  return !text.empty();
}

}  // namespace Velmar
