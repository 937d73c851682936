#include "support/LockFreeStack.h"

#include <algorithm>
#include <bit>
#include <new>

#include "support/Memory.h"

namespace Velmar {

constinit thread_local unsigned LockFreeLane::sOfThisThread = LockFreeLane::kLanes;

unsigned LockFreeLane::ChooseForThisThread() noexcept {
  static constinit std::atomic<unsigned> next{0};
  return sOfThisThread = next.fetch_add(1, std::memory_order_relaxed) % kLanes;
}

// --- The store of items ------------------------------------------------------------------------------------

namespace {

// Memory comes in slabs of 64 KiB, each with places of one size behind its head; a larger item has one of its
// own. An item's slab begins at the multiple of 64 KiB below it.
constexpr std::size_t kSlabSize = 64 << 10;
constexpr std::size_t kUnit = 64;  // a cache line: threads do not disturb each other's items

struct alignas(kUnit) Slab {
  Slab* next;  // all of them hang together, so that leak checkers see what items point to
  unsigned sizeClass;
};

struct FreePlace : LockFreeStackItem {};

// Up to 8 KiB there is a class for each number of units, above it one for each power of two.
constexpr std::size_t kSmallClasses = 128;
constexpr unsigned kClasses = kSmallClasses + 57;

constexpr unsigned ClassOf(std::size_t size) noexcept {
  std::size_t const units = std::max<std::size_t>((size + kUnit - 1) / kUnit, 1);
  return static_cast<unsigned>(units <= kSmallClasses ? units - 1
                                                      : kSmallClasses - 8 + std::bit_width(units - 1));
}
constexpr std::size_t SizeOf(unsigned sizeClass) noexcept {
  return kUnit *
         (sizeClass < kSmallClasses ? sizeClass + 1 : std::size_t{1} << (sizeClass - kSmallClasses + 8));
}
static_assert(SizeOf(ClassOf(1)) == 64 && SizeOf(ClassOf(65)) == 128 && SizeOf(ClassOf(8192)) == 8192);
static_assert(SizeOf(ClassOf(8193)) == 16384 && SizeOf(ClassOf(16384)) == 16384 &&
              SizeOf(ClassOf(16385)) == 32768);

// Without constructor or destructor: items come and go before and after all other global objects.
constinit LockFreeLane sFree[kClasses][LockFreeLane::kLanes];
constinit std::atomic<Slab*> sSlabs{nullptr};

// Keeps one place for the caller and puts the others into his lane.
void* MakeSlab(unsigned sizeClass) {
  std::size_t const size = SizeOf(sizeClass);
  std::size_t const count = std::max<std::size_t>((kSlabSize - sizeof(Slab)) / size, 1);
  void* const memory = AllocateAligned(sizeof(Slab) + count * size, kSlabSize);
  if (!memory) throw std::bad_alloc();
  Slab* const slab = ::new (memory) Slab{sSlabs.load(std::memory_order_relaxed), sizeClass};
  while (
      !sSlabs.compare_exchange_weak(slab->next, slab, std::memory_order_release, std::memory_order_relaxed)) {
  }
  auto* const places = static_cast<unsigned char*>(memory) + sizeof(Slab);
  LockFreeLane& lane = sFree[sizeClass][LockFreeLane::OfThisThread()];
  for (std::size_t i = count - 1; i > 0; --i) lane.Push(*new (places + i * size) FreePlace);
  return places;
}

}  // namespace

void* LockFreeStackItem::operator new(std::size_t size) {
  unsigned const sizeClass = ClassOf(size);
  void* const place = LockFreeLane::PopFromAny(sFree[sizeClass]);
  return place ? place : MakeSlab(sizeClass);
}

void LockFreeStackItem::operator delete(void* item) noexcept {
  if (!item) return;
  auto const* const slab =
      reinterpret_cast<Slab const*>(reinterpret_cast<std::uintptr_t>(item) & ~(kSlabSize - 1));
  sFree[slab->sizeClass][LockFreeLane::OfThisThread()].Push(*new (item) FreePlace);
}

}  // namespace Velmar
