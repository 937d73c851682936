#include "vaultine/btree/HBPieceReader.h"

#include <cstring>

#include "HBFile.h"
#include "HBSupplier.h"
#include "vaultine/btree/FileLock.h"
#include "vaultine/btree/HPosInfo.h"

namespace Velmar {

namespace {

class PieceWalker : HPosInfo {
public:
  explicit PieceWalker(HBAMSlot& slot) : HPosInfo(slot, Access::kReadPages) {}

  std::size_t Read(std::uint64_t number, std::uint32_t& length, char* to, std::size_t room) {
    if (!FindKey(HBSerialKey<5>(number)) || !IsValid()) return 0;
    std::uint16_t const level = mSlot.current.level;
    std::uint32_t index = mSlot.current.index;
    std::size_t size = 0;
    do {
      HPage const& page = GetPage();
      PrefetchNext(room - size);
      for (std::uint32_t const count = page.CountOf(level); index < count; ++index) {
        HNode const node = page.GetNode({level, static_cast<std::uint16_t>(index)});
        if (node.IsEnd()) return size;
        if (node.IsBegin()) continue;
        HBSerialKey<5> key;
        key.Set(node.KeyBytes(), static_cast<std::int32_t>(node.KeyLength()));
        std::uint32_t const part = node.DataLength();
        if (length == 0) length = part;
        if (key.GetValue() != number++ || part > length || part > room - size) return size;
        std::memcpy(to + size, node.Data(), part);
        size += part;
        if (part < length) return size;
      }
      index = 0;
    } while (size < room && NextPage());
    return size;
  }

  ~PieceWalker() { mCache.UnpinPage(2, mNext); }

private:
  // It comes from memory while this one is copied, which takes longer than all the rest.
  void PrefetchNext(std::size_t wanted) {
    mNext = wanted > HPage::kBlockSize ? PinNeighbour(true) : nullptr;
    if (!mNext) return;
    unsigned char const* const bytes = mNext->GetPage().GetImage();
    for (std::size_t at = 0; at < HPage::kBlockSize; at += 64) __builtin_prefetch(bytes + at);
  }
  bool NextPage() {
    if (!mNext) mNext = PinNeighbour(true);
    if (!mNext) return false;
    Hold(std::exchange(mNext, nullptr));
    return true;
  }

  HFrame* mNext = nullptr;
};

}  // namespace

std::size_t ReadPieces(HBPosition& pieces, std::uint64_t first, std::uint32_t& length, char* to,
                       std::size_t room) {
  if (!pieces.IsValid(true)) return 0;
  if (HBSupplier* const supplier = pieces.GetFilePtr()->GetSupplier())
    supplier->SupplyRows(pieces.GetAnchorPath(), first, room / (length == 0 ? 900 : length) + 2);
  FileShare const share(pieces.GetFilePtr());
  return PieceWalker(pieces.GetSlot()).Read(first, length, to, room);
}

}  // namespace Velmar
