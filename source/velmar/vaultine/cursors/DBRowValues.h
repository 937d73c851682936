#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "HBKey.h"

namespace Velmar {

// Values of a record in memory, as the bytes of their nodes and in the order of their keys. Those that need
// more than one node lie in a file, and here it says so.
class DBRowValues {
public:
  enum Kind : std::uint8_t { kBytes, kInFile, kDeleted };
  struct Value {
    HBKey<10> key;
    Kind kind;
    std::string bytes;
  };

  bool isWhole = false;  // there is no record yet that has the others

  bool IsEmpty() const noexcept { return mValues.empty(); }
  void Clear() noexcept { mValues.clear(); }
  std::vector<Value> const& GetAll() const noexcept { return mValues; }

  Value const* Find(HBAbstractKey const& key) const noexcept {
    for (Value const& value : mValues) {
      if (value.key == key) return &value;
    }
    return nullptr;
  }
  void Set(HBAbstractKey const& key, Kind kind, std::string_view bytes = {}) {
    auto place = mValues.end();
    while (place != mValues.begin() && !((place - 1)->key < key)) --place;
    if (place == mValues.end() || !(place->key == key))
      place = mValues.insert(place, Value{HBKey<10>(key), kind, {}});
    place->kind = kind;
    place->bytes = bytes;
  }
  void Append(HBAbstractKey const& key, Kind kind, std::string_view bytes) {
    mValues.push_back({HBKey<10>(key), kind, std::string(bytes)});
  }

private:
  std::vector<Value> mValues;
};

}  // namespace Velmar
