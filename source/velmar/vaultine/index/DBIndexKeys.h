#pragma once

#include <algorithm>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "DBData.h"
#include "DBField.h"
#include "DBIndexTree.h"
#include "DBMetaTree.h"

namespace Velmar {

class DBRecordValues;

// Entries of one index to be filed or withdrawn, many at a time: each row under each key that its values
// give. They are brought into the order of the index before they are written, so that neighbours are written
// together.
class DBIndexChanges {
public:
  struct Change {
    std::uint64_t prefix;  // the first bytes of kind and key, which mostly decide
    std::uint64_t row;
    std::uint64_t offset : 40;  // the keys of a large import take more than 4 GB
    std::uint64_t length : 8;
    std::uint64_t kind : 8;
    std::uint64_t adds : 8;
  };

  void Add(DBIndexTree::IndexKind kind, std::string_view key, std::uint64_t row, bool adds);
  void Add(DBIndexChanges const& later);
  void Sort();  // those of one row under one key keep their order
  void Clear() noexcept {
    mChanges.clear();
    mBytes.clear();
  }
  bool IsEmpty() const noexcept { return mChanges.empty(); }
  std::size_t GetMemory() const noexcept { return mChanges.size() * sizeof(Change) + mBytes.size(); }
  std::span<Change const> GetAll() const noexcept { return mChanges; }
  std::string_view GetKey(Change const& change) const noexcept {
    return {mBytes.data() + change.offset, change.length};
  }
  // Whether one stands before another, which may belong to other changes.
  static bool IsBefore(DBIndexChanges const& a, Change const& x, DBIndexChanges const& b,
                       Change const& y) noexcept;

private:
  std::vector<Change> mChanges;
  std::vector<char> mBytes;
};

// Makes the keys under which the values of one field of a record are filed: those of each value, which is a
// line of its text, and of each word.
class DBIndexKeys {
public:
  DBIndexKeys(DBField const& field, std::uint8_t kinds, Locale const& locale);

  void Clear() noexcept {
    mKeys.clear();
    mBytes.clear();
  }
  void Add(DBData const& value);
  void Read(DBRecordValues const& values);      // begins anew, with all that the field has in a record
  bool Owns(HBAbstractKey const& value) const;  // whether that is a value of the field
  void Finish();  // brings them into order, each once; a record without any value has a key for that

  // Whether some key passes a test, which gets its bytes.
  template <class Test>
  bool Any(Test&& test) const {
    return std::any_of(mKeys.begin(), mKeys.end(), [&](Key const& key) { return test(GetBytes(key)); });
  }

  // Files all of them, or withdraws them.
  void AddTo(DBIndexChanges& changes, std::uint64_t row, bool adds) const;
  // What it takes to come from other keys to these. Nobody knows whether the others were filed: then it has all of these.
  void AddDifferenceTo(DBIndexChanges& changes, std::uint64_t row, DBIndexKeys const& before,
                       bool isKnown = true) const;

private:
  struct Key {
    std::uint32_t offset;
    std::uint8_t length;
    std::uint8_t kind;
  };
  bool Has(DBIndexTree::IndexKind kind) const noexcept { return mKinds >> kind & 1; }
  std::string_view GetBytes(Key const& key) const noexcept {
    return {mBytes.data() + key.offset, key.length};
  }
  int Compare(Key const& key, DBIndexKeys const& other, Key const& with) const noexcept;
  void Add(DBIndexTree::IndexKind kind, HBAbstractKey const& key);
  void AddText(std::u16string_view text);
  void AddWords(DBIndexTree::IndexKind kind, TextIterator& value);

  HBSerialKey<5> const mField;
  bool const mRepeats;
  DBDataType const mType;
  std::uint8_t const mKinds;  // only texts have words
  Locale const mLocale;       // by which texts become keys
  std::vector<Key> mKeys;
  std::vector<char> mBytes;
};

}  // namespace Velmar
