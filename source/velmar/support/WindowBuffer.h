#pragma once

#include <cstdint>
#include <streambuf>

namespace Velmar {

// Bytes that are looked at through a window: who derives from it moves that in underflow, to GetNext. Going to another place costs
// nothing before somebody reads there.
class WindowBuffer : public std::streambuf {
public:
  virtual std::uint64_t SizeOf() const = 0;

protected:
  std::uint64_t GetPlace() const noexcept { return mOffset + static_cast<std::uint64_t>(gptr() - eback()); }
  std::uint64_t GetNext() const noexcept { return mOffset + static_cast<std::uint64_t>(egptr() - eback()); }
  // The window shows these bytes, which begin at `offset`; `place` is among them, and read next.
  void Show(std::uint64_t offset, char* bytes, std::size_t size, std::uint64_t place) {
    mOffset = offset;
    setg(bytes, bytes + (place - offset), bytes + size);
  }
  void ShowNothing(std::uint64_t place) {
    mOffset = place;
    setg(nullptr, nullptr, nullptr);
  }

  pos_type seekoff(off_type offset, std::ios_base::seekdir from, std::ios_base::openmode) override {
    off_type const size = static_cast<off_type>(SizeOf());
    off_type const target = offset + (from == std::ios_base::beg   ? 0
                                      : from == std::ios_base::cur ? static_cast<off_type>(GetPlace())
                                                                   : size);
    if (target < 0 || target > size) return pos_type(off_type(-1));
    off_type const begin = static_cast<off_type>(mOffset);
    if (target >= begin && target <= static_cast<off_type>(GetNext())) {
      setg(eback(), eback() + (target - begin), egptr());
    } else {
      ShowNothing(static_cast<std::uint64_t>(target));
    }
    return target;
  }
  pos_type seekpos(pos_type target, std::ios_base::openmode mode) override {
    return seekoff(target, std::ios_base::beg, mode);
  }

private:
  std::uint64_t mOffset = 0;  // of the window
};

}  // namespace Velmar
