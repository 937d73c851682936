#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string_view>
#include <utility>
#include <vector>

#include "HBKey.h"
#include "vaultine/storage/HPage.h"

namespace Velmar {

// Memory for many small pieces, given back as a whole or in blocks that nothing uses any more. The piece that
// was taken last grows where it is, so that records which are filled one after the other leave no gaps.
class DBRowMemory {
public:
  DBRowMemory() = default;
  ~DBRowMemory() { Release(0); }
  DBRowMemory(DBRowMemory const&) = delete;
  DBRowMemory& operator=(DBRowMemory const&) = delete;

  void* Take(std::uint32_t size);  // aligned for anything
  // Makes a piece larger, and moves it when it must; a null one is new.
  char* Grow(char* piece, std::uint32_t& capacity, std::uint32_t used, std::uint32_t wanted) {
    if (!piece || piece + capacity != mEnd || wanted > static_cast<std::uint64_t>(mLimit - piece))
      return Move(piece, capacity, used, wanted);
    mEnd = piece + wanted;
    capacity = wanted;
    return piece;
  }
  void Give(char const* piece) noexcept;  // one that Grow has made
  void Release() noexcept {
    Release(1);
    mKept.clear();
  }
  // What the pieces refer to stays until all are released.
  void Keep(std::shared_ptr<void const> object) { mKept.push_back(std::move(object)); }
  bool HasKept() const noexcept { return !mKept.empty(); }

private:
  struct Block {
    char* bytes;
    std::uint32_t size;
    std::uint32_t pieces;
  };
  char* Move(char* piece, std::uint32_t& capacity, std::uint32_t used, std::uint32_t wanted);
  void AddBlock(std::uint32_t wanted);
  static void Free(Block& block) noexcept;
  void Release(std::size_t kept) noexcept;

  std::vector<std::shared_ptr<void const>> mKept;
  std::vector<Block> mBlocks;  // the last one is in use
  std::size_t mLastGiven = 0;
  char* mEnd = nullptr;  // of what is taken
  char* mLimit = nullptr;
};

// Values of one record in memory: nodes in the order of their keys, each with what lies below it, as HNode
// has them outside of pages. So a record goes to its page as it is. What a transaction changed is noted with
// data that no branch has:
//   none        the value is long, and lies in a file
//   one byte    it is deleted
// What it gives out is good until the next change.
class DBRowValues {
public:
  enum Kind : std::uint8_t { kBytes, kBranch, kInFile, kDeleted };

  class Value {
  public:
    Value() noexcept = default;
    Value(char const* at, std::size_t room) noexcept
        : mAt(at), mSize(HNode::SizeOfTree(reinterpret_cast<unsigned char const*>(at), room)) {}
    explicit operator bool() const noexcept { return mAt != nullptr; }
    HNode GetNode() const noexcept { return HNode(reinterpret_cast<unsigned char const*>(mAt)); }
    Kind GetKind() const noexcept {
      HNode const node = GetNode();
      if (!node.HasChildren()) return kBytes;
      if (mSize != node.Size()) return kBranch;
      return node.DataLength() == 0 ? kInFile : kDeleted;
    }
    HBKey<10> GetKey() const noexcept {
      HBKey<10> key;
      key.Set(GetNode().KeyBytes(), static_cast<std::int32_t>(GetNode().KeyLength()));
      return key;
    }
    std::string_view GetBytes() const noexcept {
      return {reinterpret_cast<char const*>(GetNode().Data()), GetNode().DataLength()};
    }
    std::string_view GetTree() const noexcept { return {mAt, mSize}; }

  private:
    char const* mAt = nullptr;
    std::uint32_t mSize = 0;
  };
  class Iterator {
  public:
    Iterator(char const* at, char const* end) noexcept : mAt(at), mEnd(end) {}
    Value operator*() const noexcept { return {mAt, static_cast<std::size_t>(mEnd - mAt)}; }
    Iterator& operator++() noexcept {
      mAt += (**this).GetTree().size();
      return *this;
    }
    friend bool operator==(Iterator const& a, Iterator const& b) noexcept { return a.mAt == b.mAt; }

  private:
    char const* mAt;
    char const* mEnd;
  };

  DBRowValues() noexcept = default;  // to look at nodes elsewhere
  explicit DBRowValues(DBRowMemory& memory) noexcept : mMemory(&memory) {}

  bool IsEmpty() const noexcept { return mLength == 0; }
  Iterator begin() const noexcept { return {mBytes, mBytes + mLength}; }
  Iterator end() const noexcept { return {mBytes + mLength, mBytes + mLength}; }
  std::string_view GetNodes() const noexcept { return {mBytes, mLength}; }
  Value Find(HBAbstractKey const& key) const noexcept {
    bool found = false;
    std::uint32_t const at = Seek(key, found);
    return found ? ValueAt(at) : Value();
  }

  void Clear() noexcept {
    mLength = mLast = mTail = 0;
    hasFiles = false;
  }
  void LookAt(std::string_view nodes) noexcept {
    mBytes = const_cast<char*>(nodes.data());  // which only those with memory change
    mLength = static_cast<std::uint32_t>(nodes.size());
    mLast = 0;
  }
  void Set(HBAbstractKey const& key, Kind kind, std::string_view bytes = {});
  void SetTree(HBAbstractKey const& key, std::string_view tree);
  void Keep(std::shared_ptr<void const> object) {
    if (object) mMemory->Keep(std::move(object));
  }
  void Delete(HBAbstractKey const& key);  // without a note when there is no record yet that has it
  void Forget(HBAbstractKey const& key) { MakeRoom(key, 0); }  // the record keeps what it has there

private:
  Value ValueAt(std::uint32_t at) const noexcept { return {mBytes + at, mLength - at}; }
  std::uint32_t Seek(HBAbstractKey const& key, bool& found) const noexcept;  // where it is, or would be
  char* MakeRoom(HBAbstractKey const& key, std::uint32_t size);
  bool Append(HBAbstractKey const& key, std::string_view bytes);

  DBRowMemory* mMemory = nullptr;
  char* mBytes = nullptr;
  std::uint32_t mLength = 0;
  std::uint32_t mCapacity = 0;
  static constexpr std::uint32_t kUnknown = 0xFFFFFFFF;
  mutable std::uint32_t mLast = 0;  // the node that was asked for last: mostly the next one follows it
  std::uint32_t mTail = 0;          // the last one of all, when that is known

public:
  bool isWhole : 1 = false;   // there is no record yet that has others
  bool hasFiles : 1 = false;  // of its notes
};

class DBHeldRows;
struct DBHeldRow;

// A calculation that is still to be made for a record.
struct DBStaleValue {
  DBHeldRow* held;
  HBKey<10> key;  // of its field, with the repetition
  bool allRepetitions;
};

// A record that a transaction holds.
struct DBHeldRow : DBRowValues {
  DBHeldRow(DBHeldRows& rows, DBRowMemory& memory, std::uint64_t row) noexcept
      : DBRowValues(memory), rows(rows), row(row) {}

  // Whether its user has it as it is here.
  bool IsWorking() const noexcept { return (state == 1 || state == 2) && !isLeaving; }
  void Set(HBAbstractKey const& key, Kind kind, std::string_view bytes = {}) {
    NoteValue(key);
    DBRowValues::Set(key, kind, bytes);
  }
  void SetTree(HBAbstractKey const& key, std::string_view tree) {
    NoteValue(key);
    DBRowValues::SetTree(key, tree);
  }
  void Delete(HBAbstractKey const& key) {
    NoteValue(key);
    DBRowValues::Delete(key);
  }
  void NoteValue() noexcept;  // it gets another one
  void NoteValue(HBAbstractKey const& key) noexcept;

  // The calculation to which a value belongs, while it is still to be made.
  DBStaleValue const* FindStale(HBAbstractKey const& key) const noexcept;
  void NoteStale(HBAbstractKey const& key, bool allRepetitions);
  // The first one: formulas may set variables for those behind them.
  DBStaleValue const& GetFirstStale() const noexcept;
  DBStaleValue Take(DBStaleValue const& stale) noexcept;
  void Clear() noexcept;
  void ForgetStale() noexcept;
  void ForgetMissing() noexcept;
  void TakeFromHost(HBAbstractKey const& value) noexcept;
  void NoteChange() noexcept;  // by somebody, rather than by a commit
  // The field's formula calls a function that isn't here.
  void NoteMissingFunction(HBAbstractKey const& field);
  // What such a formula enters its host does with the commit, unless somebody enters something there before.
  void LeaveToHost(HBAbstractKey const& value);
  std::set<HBKey<10>> const& GetLeftToHost() const;

  DBHeldRows& rows;
  std::uint8_t state = 0;
  bool hasStale : 1 = false;        // calculations that wait
  bool isFinished : 1 = false;      // nothing is entered at the commit: that was done elsewhere
  bool isEntered : 1 = false;       // a refused commit has done it, and nobody has changed the record since
  bool hasNumbers : 1 = false;      // from that commit, or given to it, which it keeps
  bool isStored : 1 = false;        // its values have gone into the file
  bool isUnlocked : 1 = false;      // others may change or delete it meanwhile
  bool isToDelete : 1 = false;      // its user may delete it; whether he may change it was not asked
  bool lacksFunctions : 1 = false;  // for values of `rows.uncalculated`
  bool isChecked : 1 = false;       // by a commit, and nobody has changed the record since
  bool isLeaving : 1 = false;       // a new one that is being given up: only its values are still asked for
  bool isNoted : 1 = false;         // in the list of `rows.noted`
  bool isImported : 1 = false;      // its commit calculates, and enters nothing
  std::uint32_t login = 0;          // by whose rights it was opened; see DBTransaction::Table
  std::uint64_t const row;
  std::uint64_t source = 0;  // the stored record of which a new one was made
  DBHeldRow* nextNoted = nullptr;
};

// Those of one table, in the order of their numbers. They stay where they are until they are removed.
class DBHeldRows {
public:
  // Values grow where they are, and so records lie elsewhere.
  DBHeldRows(DBRowMemory& rows, DBRowMemory& values) noexcept : mMemory(rows), mValueMemory(values) {}

  // Some may come and go meanwhile.
  class Iterator {
  public:
    Iterator(DBHeldRows const& rows, std::size_t block) noexcept : mRows(&rows), mBlock(block) { Look(); }
    DBHeldRow& operator*() const noexcept { return *mHeld; }
    Iterator& operator++() noexcept {
      if (mChanges != mRows->mChanges)
        mRows->FindPlace(mHeld->row + 1, mBlock, mAt);
      else
        ++mAt;
      Look();
      return *this;
    }
    friend bool operator==(Iterator const& a, Iterator const& b) noexcept { return a.mHeld == b.mHeld; }

  private:
    void Look() noexcept {
      auto const& blocks = mRows->mBlocks;
      if (mBlock < blocks.size() && mAt == blocks[mBlock].size()) {
        ++mBlock;
        mAt = 0;
      }
      mHeld = mBlock < blocks.size() ? blocks[mBlock][mAt] : nullptr;
      mChanges = mRows->mChanges;
    }
    DBHeldRows const* mRows;
    std::size_t mBlock;
    std::size_t mAt = 0;
    DBHeldRow* mHeld = nullptr;
    std::uint64_t mChanges = 0;
  };
  Iterator begin() const noexcept { return {*this, 0}; }
  Iterator end() const noexcept { return {*this, mBlocks.size()}; }
  bool IsEmpty() const noexcept { return mBlocks.empty(); }
  std::size_t GetCount() const noexcept { return mCount; }
  std::uint64_t CountChanges() const noexcept { return mChanges; }  // grows as records come, change and go

  template <class Action>
  void ForEachBackwards(Action&& action) const {
    for (auto block = mBlocks.rbegin(); block != mBlocks.rend(); ++block) {
      for (auto held = block->rbegin(); held != block->rend(); ++held) action((*held)->row);
    }
  }
  // The first one whose calculations wait.
  DBHeldRow* GetStale() const noexcept { return mStale.empty() ? nullptr : mStale.front().held; }
  bool HasSeveralStale() const noexcept {
    return !mStale.empty() && mStale.front().held != mStale.back().held;
  }
  DBHeldRow* Find(std::uint64_t row) const noexcept;
  DBHeldRow& Add(std::uint64_t row);  // or the one that is there
  void Remove(std::uint64_t row);

  // What a higher floor knows of their values, and those that have got others since. Some of these may have been removed.
  struct Known {
    virtual ~Known() = default;
  };
  std::unique_ptr<Known> known;
  DBHeldRow* noted = nullptr;

  std::uint64_t made = 0;  // how many of them are new, and deleted
  std::uint64_t deleted = 0;
  std::vector<HBSerialKey<5>> uncalculated;  // fields whose formulas call functions that aren't here
  std::map<std::uint64_t, std::set<HBKey<10>>> leftToHost;  // by their records, see DBHeldRow::LeaveToHost

private:
  friend struct DBHeldRow;
  static constexpr std::size_t kMostInBlock = 512;
  using Block = std::vector<DBHeldRow*>;
  std::size_t FindBlock(std::uint64_t row) const noexcept;  // the last one that begins with it or before it
  static std::size_t FindPlace(Block const& block, std::uint64_t row) noexcept;
  void FindPlace(std::uint64_t row, std::size_t& block, std::size_t& place) const noexcept;

  DBRowMemory& mMemory;
  DBRowMemory& mValueMemory;
  std::vector<Block> mBlocks;  // none of them is empty
  std::size_t mCount = 0;
  std::uint64_t mChanges = 0;
  std::vector<DBStaleValue> mStale;  // by their records, mostly only one, and keys
};

inline void DBHeldRow::NoteValue() noexcept {
  if (isNoted) return;
  isNoted = true;
  nextNoted = std::exchange(rows.noted, this);
}

inline void DBHeldRow::NoteValue(HBAbstractKey const& key) noexcept {
  NoteValue();
  if (lacksFunctions) TakeFromHost(key);
}

inline void DBHeldRow::NoteChange() noexcept {
  isEntered = isChecked = false;
  ++rows.mChanges;
}

}  // namespace Velmar
