#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "DBKeys.h"
#include "HBPosition.h"
#include "support/Digest.h"
#include "support/QuadChar.h"
#include "vaultine/values/DBContainerStore.h"
#include "vaultine/values/DBContainerUses.h"

namespace Velmar {

// The library of table T lies under T / 1F and has the form of a catalog; see DBCatalog.cpp. Numbers are big-endian.
// Entry K has under 05 / K:
//   02      its streams: how many, 2 bytes, and for each its type and its size, 4 bytes each
//   04      the digest of all that counts, 16 bytes
//   12      how many records have it, 4 bytes
//   13      which file has made those outside, 8 bytes: a copy of the database doesn't delete them
//   F1      flags, 8 bytes: 1 for a picture that stands for a character
//   type    the bytes of a stream, under the 4 bytes of its type
// Under 01 / 08 / digest / K stands what has a digest, and under 01 / 06 / K what stands for a character.
//
// 1F / 01 / 09 / T / K notes, for the whole file, an entry that no record has: it is being written, or is to go. Counts
// change together with their records. So whatever a killed process leaves, the next one finds noted what belongs to none.
//
// 1F / 01 / 0D / T has the last key that guests may have got, which they remember when the host has forgotten it by a kill.

inline constexpr HBKey<2> KRefCount(0x12);
inline constexpr HBKey<2> KOwner(0x13);
inline constexpr HBKey<2> KLoose(0x09);
inline constexpr HBKey<2> KReserved(0x0D);
inline constexpr HBKey<2> KGlyphList(0x06);

class DBFile;

class LibraryEntry {
public:
  using Key = HBSerialKey<5>;
  using Stream = DBStoredContainer::Stream;

  static HBKey<255> GetPath(Key const& table, HBAbstractKey const& entry);
  static HBKey<255> GetItemsPath(Key const& table);  // KUnknown: the library of the whole file, at its root
  static HBKey<255> GetIndexPath(Key const& table);
  static HBKey<255> GetLoosePath(Key const& table, Key const& entry);  // of the note that no record has it

  // The rest takes the file, or expects its caller to have it.
  // Notes it as one without records. KUnknown: all keys have been given, and none is given twice.
  static Key Create(HBFile* file, Key const& table, CRC const& crc);
  // Before a guest gets one, while nobody has the file: the disk knows of the next keys. After a kill they are left out.
  static Error Reserve(DBFile* file, Key const& table);
  static void SkipReserved(HBFile* file);
  static void Complete(HBFile* file, Key const& table, Key const& entry, CRC const& crc,
                       std::vector<Stream> const& streams);
  static void Delete(HBFile* file, Key const& table, Key const& entry);  // unless a record has it again
  // Answers the new count, never below 0; nothing when there is no such entry.
  static std::optional<std::uint32_t> ChangeCount(HBFile* file, Key const& table, HBAbstractKey const& entry,
                                                  std::int32_t delta);
  static std::uint32_t GetCount(HBFile* file, Key const& table, HBAbstractKey const& entry);

  static std::vector<Key> FindByDigest(HBFile* file, Key const& table, CRC const& crc);
  static std::vector<DBContainerUses::Entry> GetLoose(HBFile* file);  // of all tables
  static std::vector<Key> GetAll(HBFile* file, Key const& table);

  // See DBContainerStore::Recover.
  struct Recovered {
    std::vector<std::int64_t> changes;  // of counts
    std::vector<Key> stranded;          // that no record has
    std::size_t lost = 0;               // that records have
  };
  static Recovered Rebuild(HBFile* file, Key const& table, DBContainerStore::Counts const& found);
  static std::vector<Key> GetGlyphs(HBFile* file, Key const& table);
  static bool SetGlyph(HBFile* file, Key const& table, HBAbstractKey const& entry, bool isGlyph);

private:
  static bool Unlist(HBFile* file, Key const& table, Key const& entry);
};

}  // namespace Velmar
