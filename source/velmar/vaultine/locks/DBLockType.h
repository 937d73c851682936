#pragma once

#include <bit>
#include <cstdint>
#include <initializer_list>

namespace Velmar {

// How a place is locked. The intents stand on every level above a lock and say what lies below. The numbers
// travel to other machines.
enum DBLockType : std::uint8_t {
  kDBLockNone = 0,
  kDBLockIN = 1,   // intent notify
  kDBLockIR = 2,   // intent read
  kDBLockIW = 3,   // intent write
  kDBLockIX = 4,   // intent exclusive
  kDBLockN = 5,    // be told of changes here and below
  kDBLockR = 6,    // read
  kDBLockRIW = 7,  // read, and write below
  kDBLockRIX = 8,  // read, and exclusive below
  kDBLockW = 9,    // write: others may still read
  kDBLockX = 10,   // exclusive
  kDBLockXR = 11,  // exclusive, and for long: others are refused at once
  kDBLockRR = 12,  // beside everything but another RR
  kDBLockTypes = 13,
  kDBLockAny = 100  // where a held lock is looked up: whatever type its user has
};

// As a time-out of locks, which are seconds: waits as long as it takes. With 0 nobody waits.
inline constexpr std::uint32_t kNoTimeLimit = 0xFFFFFFFF;

// A set of lock types, such as all that others hold at one place.
class DBLockTypeSet {
public:
  constexpr DBLockTypeSet() noexcept = default;
  constexpr DBLockTypeSet(std::initializer_list<DBLockType> types) noexcept {
    for (DBLockType const type : types) Add(type);
  }
  constexpr void Add(DBLockType type) noexcept { mBits = static_cast<std::uint16_t>(mBits | 1u << type); }
  constexpr bool Has(DBLockType type) const noexcept { return (mBits >> type & 1) != 0; }
  constexpr bool IsEmpty() const noexcept { return mBits == 0; }
  // The one type that stands for all of them.
  DBLockType GetGroupType() const noexcept;
  // Whether any of them keeps a request from being granted.
  bool Conflicts(DBLockType requested) const noexcept;

private:
  std::uint16_t mBits = 0;
};

namespace Internal {

// The types beside which a request is refused. Not symmetric: reading may begin beside a writer's intent, but
// not the other way round.
inline constexpr DBLockTypeSet kDBLockReaders{kDBLockR, kDBLockRIW, kDBLockRIX, kDBLockW,
                                              kDBLockX, kDBLockXR,  kDBLockRR};
inline constexpr DBLockTypeSet kDBLockMixed{kDBLockIW, kDBLockIX, kDBLockR,  kDBLockRIW, kDBLockRIX,
                                            kDBLockW,  kDBLockX,  kDBLockXR, kDBLockRR};
inline constexpr DBLockTypeSet kDBLockAll{kDBLockIR,  kDBLockIW, kDBLockIX, kDBLockR,  kDBLockRIW,
                                          kDBLockRIX, kDBLockW,  kDBLockX,  kDBLockXR, kDBLockRR};
inline constexpr DBLockTypeSet kDBLockConflicts[kDBLockTypes] = {
    {},                                                                                        // none
    {},                                                                                        // IN
    {kDBLockX, kDBLockXR},                                                                     // IR
    kDBLockReaders,                                                                            // IW
    kDBLockReaders,                                                                            // IX
    {},                                                                                        // N
    {kDBLockIX, kDBLockRIX, kDBLockX, kDBLockXR},                                              // R
    kDBLockMixed,                                                                              // RIW
    kDBLockMixed,                                                                              // RIX
    {kDBLockIW, kDBLockIX, kDBLockRIW, kDBLockRIX, kDBLockW, kDBLockX, kDBLockXR, kDBLockRR},  // W
    kDBLockAll,                                                                                // X
    kDBLockAll,                                                                                // XR
    {kDBLockRR},                                                                               // RR
};

// Two types together, as one.
inline constexpr std::uint8_t kDBLockGroups[kDBLockTypes][kDBLockTypes] = {
    // none IN IR  IW  IX  N   R  RIW RIX  W   X   XR  RR
    {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12},            // none
    {1, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12},            // IN
    {2, 2, 2, 3, 4, 2, 6, 7, 8, 9, 10, 11, 12},            // IR
    {3, 3, 3, 3, 4, 3, 7, 7, 8, 9, 10, 11, 12},            // IW
    {4, 4, 4, 4, 4, 4, 8, 8, 8, 10, 10, 11, 12},           // IX
    {5, 5, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12},            // N
    {6, 6, 6, 7, 8, 6, 6, 7, 8, 9, 10, 11, 12},            // R
    {7, 7, 7, 7, 8, 7, 7, 7, 8, 10, 10, 11, 12},           // RIW
    {8, 8, 8, 8, 8, 8, 8, 8, 8, 10, 10, 11, 12},           // RIX
    {9, 9, 9, 9, 10, 9, 9, 10, 10, 9, 10, 11, 12},         // W
    {10, 10, 10, 10, 10, 10, 10, 10, 10, 10, 10, 11, 11},  // X
    {11, 11, 11, 11, 11, 11, 11, 11, 11, 11, 11, 11, 11},  // XR
    {12, 12, 12, 12, 12, 12, 12, 12, 12, 12, 11, 11, 12},  // RR
};

inline constexpr DBLockType kDBLockIntents[kDBLockTypes] = {
    kDBLockNone, kDBLockIN, kDBLockIR, kDBLockIW, kDBLockIX, kDBLockIN, kDBLockIR,
    kDBLockIW,   kDBLockIX, kDBLockIW, kDBLockIX, kDBLockIX, kDBLockIN,
};

}  // namespace Internal

// What a lock of a type takes on every level above its own.
constexpr DBLockType DBLockIntentOf(DBLockType type) noexcept { return Internal::kDBLockIntents[type]; }
constexpr bool DBLockConflicts(DBLockType requested, DBLockType held) noexcept {
  return Internal::kDBLockConflicts[requested].Has(held);
}
constexpr DBLockType DBLockGroupOf(DBLockType a, DBLockType b) noexcept {
  return static_cast<DBLockType>(Internal::kDBLockGroups[a][b]);
}
// Notify locks stand beside everything and wait for nothing.
constexpr bool DBLockIsNotify(DBLockType type) noexcept { return type == kDBLockN || type == kDBLockIN; }
char const* DBLockTypeName(DBLockType type) noexcept;

inline DBLockType DBLockTypeSet::GetGroupType() const noexcept {
  // The strongest first: a reader and a writer's intent beside a W add nothing to it, yet together they
  // would.
  DBLockType group = kDBLockNone;
  for (std::uint32_t bits = mBits; bits != 0;) {
    int const type = std::bit_width(bits) - 1;
    group = DBLockGroupOf(group, static_cast<DBLockType>(type));
    bits &= ~(1u << type);
  }
  return group;
}

inline bool DBLockTypeSet::Conflicts(DBLockType requested) const noexcept {
  return (mBits & Internal::kDBLockConflicts[requested].mBits) != 0;
}

}  // namespace Velmar
