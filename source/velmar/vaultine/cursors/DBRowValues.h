#pragma once

#include <cstring>
#include <map>
#include <memory_resource>
#include <string>
#include <string_view>
#include <vector>

#include "HBKey.h"

namespace Velmar {

// Values of a record in memory, as the bytes of their nodes and in the order of their keys. Those that need
// more than one node lie in a file, and here it says so. What it gives out is good until the next change.
class DBRowValues {
public:
  enum Kind : std::uint8_t { kBytes, kInFile, kDeleted };
  struct Value {
    HBKey<10> key;
    Kind kind;
    std::uint32_t offset;
    std::uint32_t length;
  };

  // With the memory of a transaction, which is given back as a whole.
  explicit DBRowValues(std::pmr::memory_resource* memory = std::pmr::new_delete_resource())
      : stale(memory), mValues(memory), mBytes(memory) {}

  bool hasFiles = false;  // some needed more than one node
  bool isWhole = false;   // there is no record yet that has the others
  // Calculations that follow from what was written, and are made when somebody reads them or the record is
  // left.
  struct Stale {
    HBSerialKey<5> field;
    std::int16_t repetition;  // 0: all
  };
  std::pmr::vector<Stale> stale;
  Stale const* FindStale(HBAbstractKey const& key) const noexcept {
    for (Stale const& entry : stale) {
      if (key.Length() >= entry.field.Length() &&
          std::memcmp(key.GetKeyString() + 2, entry.field.GetKeyString() + 2, entry.field.Length() - 1) == 0)
        return &entry;
    }
    return nullptr;
  }

  bool IsEmpty() const noexcept { return mValues.empty(); }
  void Clear() noexcept {
    mValues.clear();
    mBytes.clear();
    mUnused = 0;
  }
  std::pmr::vector<Value> const& GetAll() const noexcept { return mValues; }
  std::string_view GetBytes(Value const& value) const noexcept {
    return {mBytes.data() + value.offset, value.length};
  }

  Value const* Find(HBAbstractKey const& key) const noexcept {
    for (Value const& value : mValues) {
      if (value.key == key) return &value;
    }
    return nullptr;
  }
  void Set(HBAbstractKey const& key, Kind kind, std::string_view bytes = {}) {
    if (mValues.capacity() == 0) {
      mValues.reserve(12);
      mBytes.reserve(160);
    }
    hasFiles = hasFiles || kind == kInFile;
    // Mostly fields are written in their order.
    if (!mValues.empty() && key.Length() == 2 && mValues.back().key.Length() == 2 &&
        mValues.back().key[2] < key[2]) {
      Append(key, kind, bytes);
      return;
    }
    auto place = mValues.end();
    while (place != mValues.begin() && !((place - 1)->key < key)) --place;
    if (place == mValues.end() || !(place->key == key)) place = mValues.insert(place, {key, kind, 0, 0});
    place->kind = kind;
    if (bytes.size() > place->length) {
      mUnused += place->length;
      place->length = 0;
      if (mUnused > kMostUnused && mUnused > mBytes.size() / 2) Compact();
      place->offset = static_cast<std::uint32_t>(mBytes.size());
      mBytes += bytes;
    } else {
      mUnused += place->length - bytes.size();
      bytes.copy(mBytes.data() + place->offset, bytes.size());
    }
    place->length = static_cast<std::uint32_t>(bytes.size());
  }
  // Behind all others.
  void Append(HBAbstractKey const& key, Kind kind, std::string_view bytes) {
    mValues.push_back(
        {key, kind, static_cast<std::uint32_t>(mBytes.size()), static_cast<std::uint32_t>(bytes.size())});
    mBytes += bytes;
  }

private:
  static constexpr std::size_t kMostUnused = 4096;

  // A value that grows again and again leaves its former places behind.
  void Compact() {
    std::pmr::string kept(mBytes.get_allocator());
    for (Value& value : mValues) {
      std::string_view const bytes = GetBytes(value);
      value.offset = static_cast<std::uint32_t>(kept.size());
      kept += bytes;
    }
    mBytes.swap(kept);
    mUnused = 0;
  }

  std::pmr::vector<Value> mValues;
  std::pmr::string mBytes;  // of all values
  std::size_t mUnused = 0;
};

// A record that a transaction holds, and those of one table.
struct DBHeldRow {
  explicit DBHeldRow(std::pmr::memory_resource* memory) : values(memory) {}
  std::uint8_t state = 0;
  bool isFinished = false;  // it has what is entered at the commit
  DBRowValues values;
};
struct DBHeldRows {
  explicit DBHeldRows(std::pmr::memory_resource* memory) : rows(memory) {}
  std::pmr::map<std::uint64_t, DBHeldRow> rows;
  std::uint64_t made = 0;  // how many of them are new, and deleted
  std::uint64_t deleted = 0;
};

}  // namespace Velmar
