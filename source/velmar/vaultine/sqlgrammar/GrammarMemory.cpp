#include "vaultine/sqlgrammar/GrammarMemory.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <new>

namespace VQL {

namespace {
constinit thread_local GrammarMemory* sUsed = nullptr;

// Stands before each piece, for who wants a larger one.
struct alignas(std::max_align_t) Size {
  std::size_t size;
};
}  // namespace

GrammarMemory::Use::Use(GrammarMemory& memory) noexcept { sUsed = &memory; }
GrammarMemory::Use::~Use() { sUsed = nullptr; }

void* GrammarMemory::Take(std::size_t size) {
  std::size_t const all = sizeof(Size) + size;
  if (all > mMost - mSize) throw std::bad_alloc();
  mSize += all;
  return new (mBuffers.allocate(all, alignof(Size))) Size{size} + 1;
}

}  // namespace VQL

extern "C" {

void* GrammarMalloc(std::size_t size) { return VQL::sUsed ? VQL::sUsed->Take(size) : std::malloc(size); }
void* GrammarCalloc(std::size_t count, std::size_t size) {
  if (!VQL::sUsed) return std::calloc(count, size);
  return std::memset(VQL::sUsed->Take(count * size), 0, count * size);
}
void* GrammarRealloc(void* memory, std::size_t size) {
  if (!VQL::sUsed) return std::realloc(memory, size);
  void* const larger = VQL::sUsed->Take(size);
  if (memory) std::memcpy(larger, memory, std::min(size, (static_cast<VQL::Size*>(memory) - 1)->size));
  return larger;
}
void GrammarFree(void* memory) {
  if (!VQL::sUsed) std::free(memory);
}

// The runtime's archive can't reach that of another library.
std::FILE* GrammarErrors = stderr;

}  // extern "C"
