#include "DBPermittedListManager.h"

#include <algorithm>

#include "DBResource.h"
#include "support/Digits.h"
#include "support/Directory.h"

namespace Velmar {

namespace {

UniversalPath GetStorePath() {
  Directory folder = Directory::GetDirectory(2);
  folder.SetToChild(u"Quenlar/Shared");
  static_cast<void>(folder.CreateIfNotExists());  // else nothing is remembered
  return folder.MakeUniversalPath(u"permittedlist.txt");
}

}  // namespace

DBPermittedListManager& DBPermittedListManager::TheManager() {
  static auto* const manager = new DBPermittedListManager;
  return *manager;
}

DBPermittedListManager::DBPermittedListManager() : mStore(GetStorePath(), {}) {}

// Other processes may have changed it.
bool DBPermittedListManager::DeleteAll() { return mStore.Reload(), mStore.DeleteAll(); }
bool DBPermittedListManager::DeleteKey(unistring const& key) {
  return mStore.Reload(), mStore.DeleteKey(key);
}
bool DBPermittedListManager::SetValue(unistring const& key, unistring const& value) {
  return mStore.Reload(), mStore.SetValue(key, value);
}
bool DBPermittedListManager::GetValue(unistring const& key, unistring& value) {
  return mStore.Reload(), mStore.GetValue(key, value);
}
std::map<std::string, std::string> DBPermittedListManager::GetDecryptedMap() {
  return mStore.Reload(), mStore.GetDecryptedKeyMap();
}

unistring DBPermittedListManager::GetErrorMessage(std::pair<std::string const, std::string> const& entry) {
  static constexpr struct {
    int error;
    std::uint32_t group;
    std::uint32_t text;
  } kTexts[] = {{20630, 161, 1}, {20631, 161, 3},   {20632, 161, 2},
                {20633, 161, 0}, {1503, 129, 1276}, {8552, 129, 1593}};
  int const error = std::atoi(entry.second.c_str());
  for (auto const& text : kTexts) {
    if (text.error == error) return DBResource::GetResourceString(text.group, text.text, 1);
  }
  return DBResource::GetResourceString(161, 2, 1);
}

unistring DBPermittedListManager::GetKey(RCNetAddress const& address) {
  return address.GetAddressString() + u":" + ToDigits(address.GetPort());
}

// Whoever has accepted one hasn't accepted that of a machine which takes the host's place.
static bool IsFor(unistring const& accepted, int error, Certificate const& shown) {
  if (accepted.StringToNum() != error) return false;
  std::size_t const fingerprint = accepted.find(u' ');
  return fingerprint == unistring::npos || !shown.IsValid() ||
         accepted.substr(fingerprint + 1) == shown.GetFingerprint();
}

bool DBPermittedListManager::IsPermitted(unistring const& key, int error, Certificate const& shown) {
  {
    std::lock_guard const lock(mMutex);
    if (std::any_of(mPermissions.begin(), mPermissions.end(), [&](auto const& permitted) {
          return permitted.first == key && IsFor(permitted.second, error, shown);
        }))
      return true;
  }
  unistring accepted;
  return GetValue(key, accepted) && IsFor(accepted, error, shown);
}

DBPermittedListManager::Permission::Permission(RCNetAddress const& address, int error,
                                               Certificate const& shown)
    : mPermitted(GetKey(address), error == 0        ? unistring()
                                  : shown.IsValid() ? ToDigits(error) + u" " + shown.GetFingerprint()
                                                    : ToDigits(error)) {
  if (error == 0) return;
  std::lock_guard const lock(TheManager().mMutex);
  TheManager().mPermissions.insert(mPermitted);
}

// Others may have the same one.
DBPermittedListManager::Permission::~Permission() {
  DBPermittedListManager& manager = TheManager();
  std::lock_guard const lock(manager.mMutex);
  auto const own = manager.mPermissions.find(mPermitted);
  if (own != manager.mPermissions.end()) manager.mPermissions.erase(own);
}

void DBPermittedListManager::Permission::Keep() {
  auto const& [key, accepted] = mPermitted;
  if (!accepted.empty()) TheManager().SetValue(key, accepted);
}

}  // namespace Velmar
