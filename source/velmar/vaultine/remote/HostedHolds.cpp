#include "vaultine/remote/HostedHolds.h"

#include <algorithm>

#include "DBFileUser.h"
#include "DBKeys.h"
#include "RCConnection.h"
#include "vaultine/containers/ContainerStore.h"
#include "vaultine/remote/DBHostedFile.h"
#include "vaultine/remote/RCContainerCalls.h"

namespace Velmar {

namespace {

using Key = HostedHolds::Key;

void TranslateValues(DBFileUser const& fileUser, Key const& table, std::map<Key, Key> const& keysAtHost,
                     HBPosition values) {
  auto const fields = ContainerStore::GetFields(fileUser, table);
  std::vector<HBKey<15>> keys;
  values.VisitChildren([&](HBAbstractKey const& key, HBPosition::NodeState, std::string_view) {
    if (key.Length() <= 15 &&
        std::find(fields->begin(), fields->end(), DBFieldSpec(HBKey<15>(key)).GetFieldKey()) != fields->end())
      keys.emplace_back(key);
  });
  for (HBKey<15> const& key : keys) {
    DBTempDataPtr value;
    Key entry;
    if (value->Load(fileUser, HBPosition(values), key, kDataText, DBData::kAllParts, table) != 0 ||
        !DBData::ReadContainerKey(value->GetAsText(), entry))
      continue;
    auto const found = keysAtHost.find(entry);
    if (found == keysAtHost.end()) continue;
    DBData picture;
    std::string tree;
    picture.Clear(kDataContainer);
    picture.GetBinaryData(true).Reset(nullptr, table, found->second);
    picture.SaveReference(key, tree);
    values.Delete(key);
    values.PutTrees(tree);
  }
}

}  // namespace

// From the end of those that there are, which no library reaches.
HostedHolds::Key HostedHolds::MakeOwnKey(Entry const& atHost) {
  std::lock_guard const lock(mMutex);
  Key const own(Key(UINT64_MAX).GetValue() - ++mOwnKeys);
  mKeysAtHost[{atHost.first, own}] = atHost.second;
  return own;
}

void HostedHolds::Add(Entry const& entry, std::uint32_t session, Sent sent) {
  std::lock_guard const lock(mMutex);
  auto const [place, isNew] = mHolds.try_emplace(entry);
  Hold& hold = place->second;
  ++hold.sessions[session];
  // It is the same content. What is there already somebody may be reading.
  if (sent.value ? !hold.sent.value : isNew) hold.sent = std::move(sent);
}

std::function<void()> HostedHolds::Release(DBHostedFile& hosted, Entry const& entry) {
  Hold hold;
  Key key = entry.second;
  {
    std::lock_guard const lock(mMutex);
    if (auto const there = mKeysAtHost.extract(entry)) key = there.mapped();
    auto const found = mHolds.find(entry);
    if (found == mHolds.end()) return [] {};
    hold = std::move(found->second);
    mHolds.erase(found);
  }
  return [&hosted, hold, path = LibraryEntry::GetLoosePath(entry.first, key)] {
    DBFile const& file = hosted;
    for (auto const& [session, count] : hold.sessions)
      RCAdjustReferenceCount(RCConnectionPtr(file.GetConnection()), session, file.GetRemoteSerialNumber())
          .Call(path, -count);
  };
}

HBKey<255> HostedHolds::FindSent(Entry const& entry) const {
  std::lock_guard const lock(mMutex);
  auto const found = mHolds.find(entry);
  return found != mHolds.end() && found->second.sent.value ? found->second.sent.value->GetAnchorPath()
                                                           : HBKey<255>(KNull);
}

CRC HostedHolds::GetDigest(Entry const& entry) const {
  std::lock_guard const lock(mMutex);
  auto const found = mHolds.find(entry);
  return found != mHolds.end() ? found->second.sent.digest : CRC();
}

void HostedHolds::Clear() {
  std::map<Entry, Hold> holds;
  std::lock_guard const lock(mMutex);
  holds.swap(mHolds);
}

// What the host doesn't take any more makes him refuse the commit.
void HostedHolds::Renew(DBHostedFile& hosted, bool isSameOpening, std::uint32_t onlySession) {
  DBFile const& file = hosted;
  RCConnectionPtr const connection(file.GetConnection());
  std::vector<std::pair<Entry, Hold>> holds;
  {
    std::lock_guard const lock(mMutex);
    holds.assign(mHolds.begin(), mHolds.end());
  }
  for (auto const& [entry, hold] : holds) {
    if (!isSameOpening && onlySession == 0 && hold.sent.value) {
      std::lock_guard const lock(mMutex);
      mKeysAtHost[entry] = entry.second;  // somebody else's may have the other one there
    }
    for (auto const& [session, count] : hold.sessions) {
      if (onlySession != 0 && session != onlySession) continue;
      auto const keep = [&, session = session, &entry = entry](std::int32_t more) {
        return RCAdjustReferenceCount(connection, session, file.GetRemoteSerialNumber())
            .Call(LibraryEntry::GetLoosePath(entry.first, Translate(entry)), more);
      };
      std::uint32_t const kept = isSameOpening || !hold.sent.value ? keep(count) : 0;
      bool const isThere = kept != 0 && kept != RCAdjustReferenceCount::kFailed;
      Key key;
      if (isThere || !hold.sent.value ||
          RCUploadBinaryData(connection, session, file.GetRemoteSerialNumber())
                  .Call(*hold.sent.value, entry.first, hold.sent.field, hold.sent.folder, key) != 0)
        continue;
      {
        std::lock_guard const lock(mMutex);
        mKeysAtHost[entry] = key;
      }
      if (count > 1) keep(count - 1);
    }
  }
}

// --- Keys --------------------------------------------------------------------------------------------------

HostedHolds::Key HostedHolds::Translate(Entry const& entry) const {
  std::lock_guard const lock(mMutex);
  auto const found = mKeysAtHost.find(entry);
  return found == mKeysAtHost.end() ? entry.second : found->second;
}

std::map<HostedHolds::Key, HostedHolds::Keys> HostedHolds::GetKeysAtHost() const {
  std::map<Key, Keys> keys;
  std::lock_guard const lock(mMutex);
  for (auto const& [entry, key] : mKeysAtHost) keys[entry.first][entry.second] = key;
  return keys;
}

void HostedHolds::Translate(DBFileUser const& fileUser, HBPosition const& records) const {
  for (auto const& [table, keys] : GetKeysAtHost()) {
    HBKey<255> path(table);
    path.Append(KItems);
    HBPosition rows;
    HBKey<255> row;
    for (bool more = rows.GetAnchor(records, path); more && rows.GetNext(row) != HBPosition::kNoNode;) {
      if (HBPosition values; values.GetAnchor(rows, row)) TranslateValues(fileUser, table, keys, values);
    }
  }
}

void HostedHolds::TranslateGlobals(DBFileUser const& fileUser, Key const& table,
                                   HBPosition const& values) const {
  auto const keys = GetKeysAtHost();
  if (auto const found = keys.find(table); found != keys.end())
    TranslateValues(fileUser, table, found->second, values);
}

}  // namespace Velmar
