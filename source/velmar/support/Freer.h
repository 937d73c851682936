#pragma once

namespace Velmar {

// For std::unique_ptr: gives an object of a C library back by the library's own function.
template <auto function>
struct Freer {
  template <class T>
  void operator()(T* object) const noexcept {
    function(object);
  }
};

}  // namespace Velmar
