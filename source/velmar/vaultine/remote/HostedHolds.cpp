#include "vaultine/remote/HostedHolds.h"

#include <algorithm>

#include "DBFileUser.h"
#include "DBKeys.h"
#include "RCConnection.h"
#include "vaultine/containers/ContainerStore.h"
#include "vaultine/remote/DBHostedFile.h"
#include "vaultine/remote/RCContainerCalls.h"

namespace Velmar {

void HostedHolds::Add(Entry const& entry, std::uint32_t session, Sent sent) {
  std::lock_guard const lock(mMutex);
  Hold& hold = mHolds[entry];
  ++hold.sessions[session];
  // It is the same content. What is there already somebody may be reading.
  if (!hold.sent.value) hold.sent = std::move(sent);
}

std::function<void()> HostedHolds::Release(DBHostedFile& hosted, Entry const& entry) {
  Hold hold;
  Key key = entry.second;
  {
    std::lock_guard const lock(mMutex);
    auto const found = mHolds.find(entry);
    if (found == mHolds.end()) return [] {};
    hold = std::move(found->second);
    mHolds.erase(found);
    // By its former key the host may know another one by now.
    if (auto const renewed = mNewKeys.extract(entry)) key = renewed.mapped();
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
        mNewKeys[entry] = key;
      }
      if (count > 1) keep(count - 1);
    }
  }
}

// --- New keys ----------------------------------------------------------------------------------------------

HostedHolds::Key HostedHolds::Translate(Entry const& entry) const {
  std::lock_guard const lock(mMutex);
  auto const found = mNewKeys.find(entry);
  return found == mNewKeys.end() ? entry.second : found->second;
}

void HostedHolds::Translate(DBFileUser const& fileUser, HBPosition const& records) const {
  std::map<Entry, Key> newKeys;
  {
    std::lock_guard const lock(mMutex);
    newKeys = mNewKeys;
  }
  if (newKeys.empty()) return;
  HBKey<255> table;
  for (HBPosition tables(records); tables.GetNext(table) != HBPosition::kNoNode;) {
    auto const fields = ContainerStore::GetFields(fileUser, Key(table));
    HBKey<255> path(table);
    path.Append(KItems);
    HBPosition rows;
    HBKey<255> row;
    for (bool more = !fields->empty() && rows.GetAnchor(records, path);
         more && rows.GetNext(row) != HBPosition::kNoNode;) {
      HBPosition values;
      std::vector<HBKey<15>> keys;
      if (!values.GetAnchor(rows, row)) continue;
      values.VisitChildren([&](HBAbstractKey const& key, HBPosition::NodeState, std::string_view) {
        if (key.Length() <= 15 && std::find(fields->begin(), fields->end(),
                                            DBFieldSpec(HBKey<15>(key)).GetFieldKey()) != fields->end())
          keys.emplace_back(key);
      });
      for (HBKey<15> const& key : keys) {
        DBTempDataPtr value;
        Key entry;
        if (value->Load(fileUser, HBPosition(values), key, kDataText, DBData::kAllParts, Key(table)) != 0 ||
            !DBData::ReadContainerKey(value->GetAsText(), entry))
          continue;
        auto const found = newKeys.find({Key(table), entry});
        if (found == newKeys.end()) continue;
        DBData picture;
        std::string tree;
        picture.Clear(kDataContainer);
        picture.GetBinaryData(true).Reset(&fileUser, Key(table), found->second);
        picture.SaveReference(key, tree);
        values.Delete(key);
        values.PutTrees(tree);
      }
    }
  }
}

}  // namespace Velmar
