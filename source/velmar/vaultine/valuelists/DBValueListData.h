#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "HBPosition.h"
#include "support/RefCounted.h"
#include "vaultine/valuelists/DBValueOrder.h"

namespace Velmar {

// The values of a list as they were at one moment, in the order in which people see them. They lie in the
// engine's temporary file, some to a node, so that a list of any length takes little memory and outlives the
// file that it came from. Once it is filled any number of threads may read it, each through a Reader.
class DBValueListData : public RefCountedObj {
public:
  struct Value {
    unistring primary;
    unistring secondary;
  };

  class Reader {
  public:
    explicit Reader(RefCountedObjPtr<DBValueListData> const& data) : mData(data), mNode(data->mNode) {}
    DBValueListData const& GetData() const noexcept { return *mData; }
    // Counted from 0. False beyond the last one.
    bool Get(std::uint32_t place, Value& value);

  private:
    RefCountedObjPtr<DBValueListData> const mData;
    HBPosition mNode;
    std::uint32_t mLoaded = ~0u;
    std::vector<char16_t> mUnits;
  };

  enum Shown : std::uint8_t { kByPrimary, kBySecondary, kAsTyped };
  DBValueListData(DBValueOrder const& primary, DBValueOrder const& secondary, Shown shown);

  // Filling.
  void Append(Value const& value);
  void Finish();

  std::uint32_t GetCount() const noexcept { return mCount; }
  // An error of the disk may have closed the engine's temporary file since. The next list comes into another one.
  bool IsReadable() const noexcept;
  std::uint64_t GetSerialNumber() const noexcept { return mSerialNumber; }
  DBValueOrder const& GetOrder() const noexcept { return mShown == kBySecondary ? mSecondary : mPrimary; }
  DBValueOrder const& GetPrimaryOrder() const noexcept { return mPrimary; }
  DBValueOrder const& GetSecondaryOrder() const noexcept { return mSecondary; }
  bool IsShownAsTyped() const noexcept { return mShown == kAsTyped; }
  bool IsSortedBySecondary() const noexcept { return mShown == kBySecondary; }

  // The first place of a value, or -1.
  static std::int64_t Find(Reader& reader, std::u16string_view primary);
  // The first place whose value begins with the text or sorts behind it. Not for those that stand as they
  // were typed.
  static std::uint32_t FindBeginning(Reader& reader, DBTypedBeginning const& typed);
  static std::uint32_t FindEnd(Reader& reader,
                               DBTypedBeginning const& typed);  // behind those that begin with it

private:
  static constexpr std::uint32_t kValuesInNode = 16;
  void Store();

  DBValueOrder const mPrimary;
  DBValueOrder const mSecondary;
  Shown const mShown;
  std::uint64_t const mSerialNumber;
  HBTempPosition mNode;
  std::uint32_t mCount = 0;
  // Without the "?" at the end that stands for texts of which no sign counts: as a text it belongs further up.
  std::uint32_t mSortedCount = 0;
  std::vector<char16_t> mUnits;  // of the node that is being filled
  std::vector<std::uint32_t>
      mByPrimary;  // the places in the order of their first values, unless they stand in it
  std::vector<unistring> mPrimaryTexts;  // until it is filled, for that order

  static inline std::atomic<std::uint64_t> sLastSerialNumber{0};
};

}  // namespace Velmar
