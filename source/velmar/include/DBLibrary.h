#pragma once

#include <cstdint>

#include "DBBinaryData.h"
#include "DBCatalog.h"
#include "DBMemberOrdering.h"
#include "support/BlobProxy.h"

namespace Velmar {

class DBLibrary;
class DBLibraryMember;

// The members that stand for characters, by their keys.
class VELMAR_EXPORT M_DBGlyphIndex : public DBMemberOrdering {
public:
  HBKey<2> GetOrderedListKey() const override { return HBKey<2>(0x06); }
  bool Update(DBCatalogMember& member, bool deleting) override;

protected:
  explicit M_DBGlyphIndex(DBCatalog& catalog) : DBMemberOrdering(catalog) {}
};

// The containers of a table, each once, however many records have it; or with KUnknown those of the whole file. Values put
// theirs there by themselves (DBBinaryData::Save) and count with their records: this shows what is there. As short-lived as
// the question.
class VELMAR_EXPORT DBLibrary : public DBCatalog, public M_DBCrcIndex, public M_DBGlyphIndex {
public:
  DBLibrary(DBFileUser const& fileUser, HBSerialKey<5> const& table);

  HBSerialKey<5> const& GetTableKey() const noexcept { return mTable; }
  std::unique_ptr<DBCatalogMember> MakeMember(HBAbstractKey const& key) override;
  DBError Open(bool force = false) override;  // 5: its members change one by one

  // The first that has the same content; false when there is none.
  bool Lookup(DBBinaryData& value, HBSerialKey<5>& key) const;
  bool Lookup(CRC const& crc, HBSerialKey<5>& key) const;
  std::vector<HBSerialKey<5>> GetGlyphs() const;  // as an iterator in the order kByType has them
  void NotifyListChange() const;                  // to this file user, when others have changed the members

  // For those who keep a container elsewhere than in a record. At 0 the member goes, unless somebody has it in his hands.
  static DBError AdjustReferenceCount(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                      HBAbstractKey const& key, std::int32_t delta);

private:
  HBSerialKey<5> const mTable;
};

class VELMAR_EXPORT DBLibraryMember : public DBCatalogMember {
public:
  DBLibraryMember(DBLibrary& library, HBAbstractKey const& key);

  DBError Get(DBBinaryData& value) const;  // 10: there is no such member
  // For one that does not exist yet: puts the value into the library, or finds it there, and is its member then. The value
  // stays as long as this, and when AdjustReferenceCount has counted for somebody. 5: members never change.
  DBError Set(DBBinaryData const& value);
  DBError Duplicate(DBCatalogMember const& source) override;  // the same with the value of one in any library
  DBError GetDataIntoByteBuffer(QuadChar const& type, ByteBuffer& data) const;
  DBError GetDataIntoBlobProxy(QuadChar const& type, BlobProxy& data) const;
  bool HasFullyLoadedBinaryStream(QuadChar const& type) const;  // in the file

  std::uint32_t GetReferenceCount() const;
  std::uint32_t AdjustReferenceCount(std::int32_t delta);  // the new count
  bool IsGlyph() const { return GetPrivateMemberFlags() & 1; }
  DBError SetGlyph(bool isGlyph);

  DBError Open(bool ignoreCheckOut = false) override;                   // 5, as for the library
  DBError Delete(InteractiveErrorHandler* handler = nullptr) override;  // 13: records or values have it

private:
  DBLibrary& GetLibrary() const;
  std::shared_ptr<DBStoredContainer> mStored;  // that it has brought
};

}  // namespace Velmar
