#include <mutex>

#include "OpenSSL.h"
#include "support/Debug.h"
#include "support/FileTurn.h"
#include "support/KeyStorage.h"
#include "support/Random.h"
#include "support/WholeFile.h"

namespace Velmar {

namespace {

enum Folder : int { kProgram = 0, kShared = 2, kData = 13 };  // of Directory::GetDirectory

constexpr char const* kPemFiles[] = {"root.pem", "server.pem", "certifiedroot.pem"};
constexpr std::u16string_view kPasswordName = u"DefaultCertificatePassword";

unistring ReadPassword() {
  constexpr std::string_view kLetters = "abcdefghijkmnopqrstuvwxyzABCDEFGHJKLMNPQRSTUVWXYZ23456789-_.:+=!";
  static_assert(kLetters.size() == 64);
  KeyStorageProvider& secrets = *KeyStorageProvider::GetInstance();
  unistring password;
  auto const isThere = [&] {
    return secrets.GetValue(unistring(kPasswordName), password, false) && !password.empty();
  };
  if (isThere()) return password;
  // Whoever else makes one at the same time would lock his keys with what nobody knows afterwards.
  Directory shared = Directory::GetDirectory(kShared);
  static_cast<void>(shared.CreateIfNotExists());
  FileTurn const turn(shared.MakeUniversalPath(u"password.lock"));
  if (isThere()) return password;
  unsigned char bytes[16];
  if (!Random_Bytes(bytes, sizeof bytes)) return {};
  for (unsigned char const byte : bytes) password += static_cast<char16_t>(kLetters[byte % 64]);
  static_cast<void>(secrets.SetValue(unistring(kPasswordName), password, false));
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
  static unistringSecure const password = ReadPassword();
  return password.Get().ToUTF8();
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
