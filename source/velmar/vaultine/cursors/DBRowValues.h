#pragma once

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

  bool isWhole = false;  // there is no record yet that has the others

  bool IsEmpty() const noexcept { return mValues.empty(); }
  void Clear() noexcept {
    mValues.clear();
    mBytes.clear();
    mUnused = 0;
  }
  std::vector<Value> const& GetAll() const noexcept { return mValues; }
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
    std::string kept;
    for (Value& value : mValues) {
      std::string_view const bytes = GetBytes(value);
      value.offset = static_cast<std::uint32_t>(kept.size());
      kept += bytes;
    }
    mBytes.swap(kept);
    mUnused = 0;
  }

  std::vector<Value> mValues;
  std::string mBytes;  // of all values
  std::size_t mUnused = 0;
};

}  // namespace Velmar
