#pragma once

#include <cstddef>
#include <memory_resource>

namespace VQL {

// All that the grammar's runtime asks for. It never looks whether it got any, so a lack of memory leaves it as
// std::bad_alloc, wherever it is. What it has made may be half there then: it frees nothing, all goes with this object.
class GrammarMemory {
public:
  static constexpr std::size_t kAtStart = 1200 << 10;  // for the runtime and some statements

  explicit GrammarMemory(std::size_t most) noexcept : mMost(most) {}
  std::size_t GetSize() const noexcept { return mSize; }
  void* Take(std::size_t size);

  // Within one of these the runtime takes its thread's memory here, and without from the C library: applications may
  // have a lexer and a parser of their own.
  class Use {
  public:
    explicit Use(GrammarMemory& memory) noexcept;
    ~Use();
    Use(Use const&) = delete;
    Use& operator=(Use const&) = delete;
  };

private:
  std::size_t const mMost;
  std::size_t mSize = 0;
  std::pmr::monotonic_buffer_resource mBuffers{kAtStart, std::pmr::new_delete_resource()};
};

}  // namespace VQL

// In place of the C library's: the runtime is linked with them, and generated code calls them by these names.
extern "C" {
void* GrammarMalloc(std::size_t size);
void* GrammarCalloc(std::size_t count, std::size_t size);
void* GrammarRealloc(void* memory, std::size_t size);
void GrammarFree(void* memory);
}
#define ANTLR3_CALLOC GrammarCalloc
#define ANTLR3_FREE GrammarFree
