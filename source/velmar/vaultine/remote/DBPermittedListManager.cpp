#include "DBPermittedListManager.h"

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

DBPermittedListManager::Permission::Permission(RCNetAddress const& address, int error)
    : mKey(GetKey(address)), mIsGiven(error != 0) {
  if (!mIsGiven) return;
  mWasThere = TheManager().GetValue(mKey, mFormer);
  TheManager().SetValue(mKey, ToDigits(error));
}

DBPermittedListManager::Permission::~Permission() {
  if (!mIsGiven) return;
  if (mWasThere) {
    TheManager().SetValue(mKey, mFormer);
  } else {
    TheManager().DeleteKey(mKey);
  }
}

}  // namespace Velmar
