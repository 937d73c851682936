#include <mutex>

#include "OpenSSL.h"
#include "support/Debug.h"
#include "support/Digest.h"
#include "support/KeyStorage.h"
#include "support/WholeFile.h"

namespace Velmar {

namespace {

enum Folder : int { kProgram = 0, kShared = 2, kData = 13 };  // of Directory::GetDirectory

constexpr char const* kPemFiles[] = {"root.pem", "server.pem", "certifiedroot.pem"};
constexpr std::u16string_view kPasswordName = u"DefaultCertificatePassword";

// Follows from the user's key: so all his processes have the same, even where none can be stored. Empty as long as that key or
// the store can't be read.
unistring ReadPassword() {
  constexpr std::string_view kLetters = "abcdefghijkmnopqrstuvwxyzABCDEFGHJKLMNPQRSTUVWXYZ23456789-_.:+=!";
  static_assert(kLetters.size() == 64);
  KeyStorageProvider& secrets = *KeyStorageProvider::GetInstance();
  unistring password;
  PasswordHash key;
  Error const error = secrets.FindValue(unistring(kPasswordName), password);
  if (error != kErrorKeyMissing || UserKey::Get(key) != 0) return password;
  SHA256Context keyed(key.GetBytes(), key.GetSize());
  keyed.Update(kPasswordName);
  SHA256 const digest = keyed.Get();
  for (int i = 0; i < 16; ++i) password += static_cast<char16_t>(kLetters[digest.GetBytes()[i] % 64]);
  static_cast<void>(
      secrets.SetValue(unistring(kPasswordName), password, false));  // earlier versions look there
  return password;
}

}  // namespace

Directory OpenSSL::GetDefaultPemDirectory(int applicationType, unistring const& version) {
  if (applicationType == 3 || applicationType == 4 || applicationType == 7 || applicationType == 9) {
    Directory folder = Directory::GetDirectory(kProgram);
    int const levels = applicationType == 4 || applicationType == 9 ? 3 : 1;
    for (int i = 0; i < levels; ++i) folder.SetToParent();
    folder.SetToChild(u"CStore");
    return folder;
  }
  Directory folder = Directory::GetDirectory(kShared);
  folder.SetToChild(u"Quenlar");
  folder.SetToChild(applicationType == 0 || applicationType == 1 ? u"Quenlar Vex Tavrin"
                    : applicationType == 5                       ? u"iOS"
                                                                 : u"Shared");
  // "Server 18.0.3" has the folder "18.0".
  unistring const number = version.substr(version.rfind(u' ') + 1);
  folder.SetToChild(version.empty() ? unistring(u"Shared") : unistring(number.substr(0, number.rfind(u'.'))));
  return folder;
}

Directory OpenSSL::GetDefaultOpenSSLInstalledFileImage() {
  Directory folder = Directory::GetDirectory(kProgram);
  folder.SetToChild(u"Extensions");
  if (!folder.Exists()) folder = Directory::GetDirectory(kProgram);
  folder.SetToChild(u"OpenSSL");
  return folder;
}

std::string OpenSSL::GetDefaultCertificatePassword() {
  static std::mutex sMutex;
  static unistringSecure sPassword;
  std::lock_guard const lock(sMutex);
  if (sPassword.empty()) sPassword = ReadPassword();
  return sPassword.Get().ToUTF8();
}

void OpenSSL::UninstallLog(int applicationType, unistring const& version,
                           unistring const& certificateFolder) {
  static std::mutex sMutex;
  std::lock_guard const lock(sMutex);
  unistring folder = GetDefaultPemDirectory(applicationType, version).GetPath().GetCommandLineFormat();
  folder.ReplaceAll(Directory::GetDirectory(kShared).GetPath().GetCommandLineFormat(),
                    Directory::GetDirectory(kData).GetPath().GetCommandLineFormat());
  UniversalPath script;
  if (!CreateOrVerifyDirectoriesForPath(folder, true, script)) return;
  script.SetName(u"uninstall.bat");
  std::string content;
  if (script.Exists() && ReadWholeFile(script, content) != 0) {
    DebugPrint(10) << "OpenSSL::UninstallLog() failed to open script file " << script.GetCommandLineFormat();
    return;
  }
  std::string lines = content;
  if (!lines.empty() && lines.back() != '\n') lines += '\n';
  for (char const* const name : kPemFiles) {
    std::string const line = "del /f /q \"" + certificateFolder.ToUTF8() + name + "\"\n";
    if (('\n' + lines).find('\n' + line) == std::string::npos) lines += line;
  }
  if (lines != content && ReplaceWholeFile(script, lines) != 0)
    DebugPrint(10) << "OpenSSL::UninstallLog() cannot open the file " << script.GetCommandLineFormat();
}

}  // namespace Velmar
