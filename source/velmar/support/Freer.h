#pragma once

namespace Velmar {

// For std::unique_ptr: gives an object of a C library back by the library's own function.
template <class T, auto Free>
struct Freer {
  void operator()(T* object) const noexcept { Free(object); }
};

}  // namespace Velmar
