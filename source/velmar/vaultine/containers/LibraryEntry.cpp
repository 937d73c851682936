#include "vaultine/containers/LibraryEntry.h"

#include <algorithm>
#include <mutex>

#include "DBBinaryData.h"
#include "DBFile.h"
#include "support/ErrorCodes.h"
#include "vaultine/containers/StoredStream.h"
#include "vaultine/storage/HBWholeChange.h"

namespace Velmar {

namespace {

using Key = LibraryEntry::Key;

HBKey<255> LoosePath(Key const& table) {
  HBKey<255> path;
  path.Concat(KLibrary, KIndex, KLoose);
  path.Append(table);
  return path;
}

HBKey<255> DigestPath(CRC const& crc) {
  HBKey<255> path;
  path.Concat(KGlobal, HBKey<17>(crc.GetBytes(), CRC::kSize));
  return path;
}

void ChangeMemberCount(HBPosition& index, int step) {
  std::uint32_t members = 0;
  index.GetSwapped(KCount, members);
  index.PutSwapped(KCount, members + static_cast<std::uint32_t>(step));
}

void AddToIndex(HBPosition& index, Key const& entry, CRC const& crc) {
  HBPosition same;
  same.SetAnchor(index, DigestPath(crc));
  same.Put(entry, nullptr, 0);
  HBPosition list;
  list.SetAnchor(index, KList);
  list.Put(entry, nullptr, 0);
  ChangeMemberCount(index, 1);
}

HBKey<255> ReservedPath() {
  HBKey<255> path;
  path.Concat(KLibrary, KIndex, KReserved);
  return path;
}

std::uint64_t GetNumber(HBPosition& node, HBAbstractKey const& key) {
  Key number;
  node.Get(key, number);
  return number.IsEmpty() ? 0 : number.GetValue();
}

std::vector<Key> GetKeys(HBPosition& entries) {
  std::vector<Key> keys;
  for (HBKey<255> key; entries.GetNext(key) != HBPosition::kNoNode;) {
    if (key.Length() <= 5) keys.emplace_back(key);
  }
  return keys;
}

}  // namespace

HBKey<255> LibraryEntry::GetPath(Key const& table, HBAbstractKey const& entry) {
  HBKey<255> path = GetItemsPath(table);
  path.Append(entry);
  return path;
}

HBKey<255> LibraryEntry::GetItemsPath(Key const& table) {
  HBKey<255> path = table == KUnknown ? HBKey<255>(KNull) : HBKey<255>(table);
  path.Append(KLibrary, KItems);
  return path;
}

HBKey<255> LibraryEntry::GetIndexPath(Key const& table) {
  HBKey<255> path = table == KUnknown ? HBKey<255>(KNull) : HBKey<255>(table);
  path.Append(KLibrary, KIndex);
  return path;
}

HBKey<255> LibraryEntry::GetLoosePath(Key const& table, Key const& entry) {
  HBKey<255> path = LoosePath(table);
  path.Append(entry);
  return path;
}

Key LibraryEntry::Create(HBFile* file, Key const& table, CRC const& crc) {
  HBWholeChange const change(file);
  HBPosition index;
  index.SetAnchor(file, GetIndexPath(table));
  std::uint64_t last = GetNumber(index, KSerNum);
  auto const canFollow = [&] { return Key(last + 1).GetValue() > last; };
  // A disk may have lost what was last written to the page of the counter. Another picture would get the place of one that is there.
  while (canFollow() && HBPosition(file, KNull).NodeExists(GetPath(table, Key(last + 1)))) ++last;
  if (!canFollow()) return KUnknown;  // there is no greater one
  Key const entry(last + 1);
  index.Put(KSerNum, entry);
  HBPosition loose;
  loose.SetAnchor(file, LoosePath(table));
  loose.Put(entry, nullptr, 0);
  HBPosition node;
  node.SetAnchor(file, GetPath(table, entry));
  node.Put(KCount, crc.GetBytes(), CRC::kSize);
  return entry;
}

Error LibraryEntry::Reserve(DBFile* file, Key const& table) {
  constexpr std::uint64_t kAtOnce = 512;
  std::lock_guard const lock(file->GetContainerUses()->reserving);
  {
    HBWholeChange const change(file);
    HBPosition index(file, GetIndexPath(table));
    std::uint64_t const last = GetNumber(index, KSerNum);
    HBPosition reserved;
    reserved.SetAnchor(file, ReservedPath());
    if (GetNumber(reserved, table) >= last + kAtOnce / 2 || file->IsFilePaused()) return 0;
    reserved.Put(table, Key(last + kAtOnce));
  }
  Error const error = file->Flush();
  return error == kErrorRetry ? Error() : error;  // it was paused meanwhile, and that has brought it there
}

void LibraryEntry::SkipReserved(HBFile* file) {
  HBPosition reserved;
  if (!reserved.GetAnchor(file, ReservedPath())) return;
  HBWholeChange const change(file);
  for (Key const& table : GetKeys(reserved)) {
    std::uint64_t const last = GetNumber(reserved, table);
    HBPosition index;
    if (index.GetAnchor(file, GetIndexPath(table)) && GetNumber(index, KSerNum) < last)
      index.Put(KSerNum, Key(last));
  }
}

void LibraryEntry::Complete(HBFile* file, Key const& table, Key const& entry, CRC const& crc,
                            std::vector<Stream> const& streams) {
  HBWholeChange const change(file);
  std::string const packed = DBStoredContainer::PackTable(streams);
  HBPosition(file, GetPath(table, entry))
      .Put(KType, packed.data(), static_cast<std::uint32_t>(packed.size()));
  HBPosition index(file, GetIndexPath(table));
  AddToIndex(index, entry, crc);
}

// From here on nobody finds it by its content, and what a kill leaves of it counts as one that was only begun.
bool LibraryEntry::Unlist(HBFile* file, Key const& table, Key const& entry) {
  HBWholeChange const change(file);
  HBPosition node;
  if (GetCount(file, table, entry) != 0 || !node.GetAnchor(file, GetPath(table, entry))) return false;
  node.Delete(KType);
  CRC crc;
  std::uint32_t size = 0;
  node.Get(KCount, crc.GetBytes(), size, CRC::kSize);
  HBPosition index;
  HBPosition same;
  if (!index.GetAnchor(file, GetIndexPath(table)) || !same.GetAnchor(index, DigestPath(crc)) ||
      !same.Delete(entry))
    return true;
  HBPosition(index, KList).Delete(entry);
  ChangeMemberCount(index, -1);
  HBKey<255> other;
  same.GetBegin();
  if (same.GetNext(other) == HBPosition::kNoNode) index.Delete(DigestPath(crc));
  HBPosition glyphs;
  if (glyphs.GetAnchor(index, KGlyphList)) glyphs.Delete(entry);
  return true;
}

void LibraryEntry::Delete(HBFile* file, Key const& table, Key const& entry) {
  if (Unlist(file, table, entry)) {
    std::vector<HBKey<255>> streams;
    HBPosition const node(file, GetPath(table, entry));
    node.VisitChildren([&](HBAbstractKey const& key, HBPosition::NodeState state, std::string_view) {
      if (state == HBPosition::kBranchNode) streams.emplace_back(key);
    });
    for (HBKey<255> const& stream : streams) StoredStream::Delete(node, stream);
  }
  HBWholeChange const change(file);
  HBPosition root;
  root.SetAnchorToRoot(file);
  if (GetCount(file, table, entry) == 0) root.Delete(GetPath(table, entry));
  HBPosition loose;
  if (loose.GetAnchor(file, LoosePath(table))) loose.Delete(entry);
}

std::optional<std::uint32_t> LibraryEntry::ChangeCount(HBFile* file, Key const& table,
                                                       HBAbstractKey const& entry, std::int32_t delta) {
  HBPosition node;
  if (!node.GetAnchor(file, GetPath(table, entry))) return std::nullopt;
  std::uint32_t count = 0;
  node.GetSwapped(KRefCount, count);
  auto const changed = static_cast<std::uint32_t>(std::max<std::int64_t>(std::int64_t{count} + delta, 0));
  if (changed == count) return count;
  HBWholeChange const change(file);
  node.PutSwapped(KRefCount, changed);
  if (count != 0 && changed != 0) return changed;
  HBPosition loose;
  loose.SetAnchor(file, LoosePath(table));
  if (changed == 0) {
    loose.Put(entry, nullptr, 0);
  } else {
    loose.Delete(entry);
  }
  return changed;
}

std::uint32_t LibraryEntry::GetCount(HBFile* file, Key const& table, HBAbstractKey const& entry) {
  HBPosition node;
  std::uint32_t count = 0;
  if (node.GetAnchor(file, GetPath(table, entry))) node.GetSwapped(KRefCount, count);
  return count;
}

std::vector<Key> LibraryEntry::FindByDigest(HBFile* file, Key const& table, CRC const& crc) {
  HBPosition index;
  HBPosition same;
  return index.GetAnchor(file, GetIndexPath(table)) && same.GetAnchor(index, DigestPath(crc))
             ? GetKeys(same)
             : std::vector<Key>();
}

std::vector<Key> LibraryEntry::GetAll(HBFile* file, Key const& table) {
  HBPosition entries;
  return entries.GetAnchor(file, GetItemsPath(table)) ? GetKeys(entries) : std::vector<Key>();
}

std::vector<Key> LibraryEntry::GetGlyphs(HBFile* file, Key const& table) {
  HBPosition index;
  HBPosition glyphs;
  return index.GetAnchor(file, GetIndexPath(table)) && glyphs.GetAnchor(index, KGlyphList)
             ? GetKeys(glyphs)
             : std::vector<Key>();
}

bool LibraryEntry::SetGlyph(HBFile* file, Key const& table, HBAbstractKey const& entry, bool isGlyph) {
  HBWholeChange const change(file);
  HBPosition node;
  if (!node.GetAnchor(file, GetPath(table, entry))) return false;
  HBPosition glyphs;
  glyphs.SetAnchor(HBPosition(file, GetIndexPath(table)), KGlyphList);
  if (isGlyph) {
    node.PutSwapped(KPrivateMemberFlags, std::uint64_t{1});
    glyphs.Put(entry, nullptr, 0);
  } else {
    node.Delete(KPrivateMemberFlags);
    glyphs.Delete(entry);
  }
  return true;
}

std::vector<DBContainerUses::Entry> LibraryEntry::GetLoose(HBFile* file) {
  std::vector<DBContainerUses::Entry> entries;
  HBKey<255> path;
  path.Concat(KLibrary, KIndex, KLoose);
  HBPosition tables;
  if (!tables.GetAnchor(file, path)) return entries;
  for (Key const& table : GetKeys(tables)) {
    HBPosition loose;
    if (!loose.GetAnchor(tables, table)) continue;
    for (Key const& entry : GetKeys(loose)) entries.emplace_back(table, entry);
  }
  return entries;
}

LibraryEntry::Recovered LibraryEntry::Rebuild(HBFile* file, Key const& table,
                                              DBContainerStore::Counts const& found) {
  Recovered recovered;
  std::vector<Key> const entries = GetAll(file, table);
  if (entries.empty() && found.empty()) return recovered;
  HBWholeChange const change(file);
  HBPosition index;
  index.SetAnchor(file, GetIndexPath(table));
  for (HBKey<2> const& list : {KGlobal, KList, KGlyphList}) index.Delete(list);
  index.PutSwapped(KCount, std::uint32_t{0});
  Key last;
  index.Get(KSerNum, last);
  // Records may still name what was lost, and must not get what comes next.
  for (Key const& key :
       {entries.empty() ? Key() : entries.back(), found.empty() ? Key() : found.rbegin()->first}) {
    if (!key.IsEmpty() && (last.IsEmpty() || last.GetValue() < key.GetValue())) last = key;
  }
  index.Put(KSerNum, last);
  HBPosition loose;
  loose.SetAnchor(file, LoosePath(table));
  recovered.lost = found.size();
  for (Key const& entry : entries) {
    HBPosition node(file, GetPath(table, entry));
    CRC crc;
    std::uint32_t size = 0;
    std::uint64_t flags = 0;
    bool const isWhole = node.NodeExists(KType) && node.Get(KCount, crc.GetBytes(), size, CRC::kSize) != 0 &&
                         size == CRC::kSize;
    if (isWhole) {
      AddToIndex(index, entry, crc);
      if (node.GetSwapped(KPrivateMemberFlags, flags) && (flags & 1) != 0) SetGlyph(file, table, entry, true);
    }
    std::uint32_t stored = 0;
    node.GetSwapped(KRefCount, stored);
    auto const uses = found.find(entry);
    if (uses != found.end() && isWhole) --recovered.lost;
    if (uses != found.end() && uses->second != stored) {
      recovered.changes.push_back(std::int64_t{uses->second} - stored);
      node.PutSwapped(KRefCount, uses->second);
    }
    if (uses == found.end() && (!isWhole || stored == 0)) {
      node.PutSwapped(KRefCount, std::uint32_t{0});
      loose.Put(entry, nullptr, 0);
      continue;
    }
    if (uses == found.end()) recovered.stranded.push_back(entry);
    loose.Delete(entry);
  }
  return recovered;
}

}  // namespace Velmar
