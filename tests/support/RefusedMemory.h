#pragma once

#include <algorithm>
#include <cstdlib>
#include <new>

#include "Sanitized.h"

// For one source of a test program, which says in IsMemoryRefused whether a request finds nothing at first. The sanitizers ask for
// memory in their own way.

bool IsMemoryRefused() noexcept;

#ifndef VELMAR_SANITIZED
void* operator new(std::size_t size) {
  for (bool isRefused = IsMemoryRefused();; isRefused = false) {
    if (void* const memory = isRefused ? nullptr : std::malloc(std::max<std::size_t>(size, 1))) return memory;
    std::new_handler const handler = std::get_new_handler();
    if (!handler) throw std::bad_alloc();
    handler();
  }
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
#endif
