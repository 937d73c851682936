#include "vaultine/storage/HSlotMemory.h"

#include <sys/mman.h>

#include <cassert>
#include <iterator>
#include <mutex>
#include <new>

#include "support/ForkLock.h"
#include "support/Locks.h"

namespace Velmar {

namespace {

constexpr std::size_t kSizes[] = {2 << 10, 3 << 10, 6 << 10, 12 << 10};  // what is larger, is rare
constexpr std::size_t kAlone = kSizes[std::size(kSizes) - 1] + 64;       // by which Give knows it
constexpr std::size_t kChunk = 2 << 20;                                  // a huge page, aligned to its size

struct Block {
  Block* next;
};

// Blocks of one size, behind this. Those that were never taken are not touched either.
struct alignas(64) Chunk {
  bool HasRoom(std::size_t size) const noexcept {
    return free || sizeof(Chunk) + (made + 1) * size <= kChunk;
  }
  Chunk* next = nullptr;  // of those with room
  Chunk* previous = nullptr;
  Block* free = nullptr;
  std::size_t made = 0;
  std::size_t used = 0;
};

MutexWord sChunksMutex;
ForkLock const sChunksAtFork{sChunksMutex};
Chunk* sChunks[std::size(kSizes)];  // with room
// Without blocks, for whatever size is asked for next: a file is closed, and another one filled.
constexpr std::size_t kMostEmpty = 8;
void* sEmpty[kMostEmpty];
std::size_t sEmptyCount = 0;

std::size_t KindOf(std::size_t size) noexcept {
  std::size_t kind = 0;
  while (kind < std::size(kSizes) && kSizes[kind] < size) ++kind;
  return kind;
}

void Enter(Chunk& chunk, std::size_t kind) noexcept {
  chunk.previous = nullptr;
  chunk.next = sChunks[kind];
  if (chunk.next) chunk.next->previous = &chunk;
  sChunks[kind] = &chunk;
}

void Leave(Chunk& chunk, std::size_t kind) noexcept {
  (chunk.previous ? chunk.previous->next : sChunks[kind]) = chunk.next;
  if (chunk.next) chunk.next->previous = chunk.previous;
}

// Twice as much as needed has an aligned part somewhere. Null: the system has no such piece.
void* MapChunk() noexcept {
  void* const mapping =
      ::mmap(nullptr, 2 * kChunk, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (mapping == MAP_FAILED) return nullptr;
  auto* const begin = static_cast<char*>(mapping);
  std::size_t const ahead = -reinterpret_cast<std::uintptr_t>(begin) & (kChunk - 1);
  if (ahead != 0) ::munmap(begin, ahead);
  ::munmap(begin + ahead + kChunk, kChunk - ahead);
  ::madvise(begin + ahead, kChunk, MADV_HUGEPAGE);
  return begin + ahead;
}

void KeepOrUnmap(void* chunk) noexcept {
  if (sEmptyCount < kMostEmpty) {
    sEmpty[sEmptyCount++] = chunk;
  } else {
    ::munmap(chunk, kChunk);
  }
}

}  // namespace

void* HSlotMemory::Take(std::size_t& size) {
  std::size_t const kind = KindOf(size);
  if (kind == std::size(kSizes)) return ::operator new(size);
  size = kSizes[kind];
  std::unique_lock lock(sChunksMutex);
  while (!sChunks[kind] && sEmptyCount == 0) {
    lock.unlock();  // others may have to give memory back first
    void* const made = MapChunk();
    // The engine's reserve has no piece as large as that, but many of this size, for which a change of pages would wait in vain.
    if (!made) return ::operator new(size = kAlone);
    lock.lock();
    KeepOrUnmap(made);
  }
  if (!sChunks[kind]) Enter(*new (sEmpty[--sEmptyCount]) Chunk, kind);
  Chunk& chunk = *sChunks[kind];
  void* block = chunk.free;
  if (block) {
    chunk.free = chunk.free->next;
  } else {
    block = reinterpret_cast<char*>(&chunk) + sizeof(Chunk) + chunk.made++ * size;
  }
  ++chunk.used;
  if (!chunk.HasRoom(size)) Leave(chunk, kind);
  return block;
}

void HSlotMemory::Give(void* block, std::size_t size) noexcept {
  std::size_t const kind = KindOf(size);
  if (kind == std::size(kSizes)) {
    ::operator delete(block);
    return;
  }
  assert(size == kSizes[kind]);  // else a full chunk would seem to have room, and stay out of its list
  std::lock_guard const lock(sChunksMutex);
  auto& chunk = *reinterpret_cast<Chunk*>(reinterpret_cast<std::uintptr_t>(block) & ~(kChunk - 1));
  if (!chunk.HasRoom(size)) Enter(chunk, kind);
  chunk.free = new (block) Block{chunk.free};
  if (--chunk.used != 0) return;
  Leave(chunk, kind);
  KeepOrUnmap(&chunk);
}

}  // namespace Velmar
