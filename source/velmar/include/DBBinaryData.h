#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "HBKey.h"
#include "support/ByteBuffer.h"
#include "support/Digest.h"
#include "support/Error.h"
#include "support/QuadChar.h"

namespace Velmar {

class DBCursor;
class DBFileUser;
class Task;

// The value of a container: a picture, a sound or any other file as a set of streams, each with a
// four-character type. Bound to the table that stores it, or free. One thread at a time.
class VELMAR_EXPORT DBBinaryData {
public:
  DBBinaryData() noexcept : mTable(KUnknown), mKey(KUnknown) {}
  DBBinaryData(DBFileUser const* fileUser, HBSerialKey<5> const& table, HBAbstractKey const& key)
      : DBBinaryData() {
    Reset(fileUser, table, key);
  }

  void Reset(DBFileUser const* fileUser, HBSerialKey<5> const& table, HBAbstractKey const& key);
  void RemoveAll() noexcept;

  std::uint32_t GetSourceFile() const noexcept { return mSourceFile; }  // the number of its opening
  HBSerialKey<5> const& GetSourceTable() const noexcept { return mTable; }
  // Where the table stores it; KUnknown when it does not.
  HBSerialKey<5> const& GetKey() const noexcept { return mKey; }

  // Streams stand in the order of their types; one that is added goes before others of its type.
  std::int32_t GetCount() const noexcept { return static_cast<std::int32_t>(mStreams.size()); }
  QuadChar GetType(std::int32_t index) const noexcept;  // kType_None beyond the last
  std::uint32_t GetSize(std::int32_t index) const noexcept;
  std::int32_t GetIndex(QuadChar const& type) const noexcept;  // the first with data; -1 when there is none
  ByteBuffer& Add(QuadChar const& type);
  Error Add(QuadChar const& type, std::uint32_t length, void const* data) {
    return Add(type).Set(data, length);
  }
  bool Remove(QuadChar const& type);
  Error GetData(std::int32_t index, ByteBuffer*& data);  // 10 beyond the last
  Error GetData(QuadChar const& type, ByteBuffer*& data);
  Error GetData(QuadChar::Type type, ByteBuffer*& data) { return GetData(QuadChar(type), data); }  // no index

  QuadChar GetMasterType();  // of the stream that stands for the value
  std::uint32_t GetMasterSize();
  bool IsExportable();
  unistring ConvertToText();
  CRC const& GetCRC();  // of all data; moving a value does not change it
  std::uint64_t GetMemoryFootprint() const noexcept;

  // By the sizes of the master streams; equality is that of the contents.
  static int Compare(DBBinaryData& a, DBBinaryData& b);
  static bool IsEqual(DBBinaryData& a, DBBinaryData& b) { return a.GetCRC() == b.GetCRC(); }

  // Values that a table stores. NOT BUILT YET: without the library of binary objects these answer 5.
  Error LoadAll();
  Error Save(DBFileUser const& fileUser, HBSerialKey<5> const& table, HBAbstractKey const& field,
             DBCursor const* cursor, Task* task);
  static Error AdjustReferenceCount(DBFileUser const& fileUser, HBSerialKey<5> const& table,
                                    HBAbstractKey const& key, std::int32_t delta);

private:
  struct DataStream {
    QuadChar type;
    ByteBuffer buffer;
  };

  std::vector<DataStream> mStreams;
  std::uint32_t mSourceFile = 0;
  HBSerialKey<5> mTable;
  HBSerialKey<5> mKey;
  CRC mCRC;
  bool mCRCIsValid = false;
};

}  // namespace Velmar
