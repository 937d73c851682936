#include <fcntl.h>
#include <poll.h>
#include <signal.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <string>

#include "support/ImageFormats.h"

namespace Velmar {

namespace {

constexpr std::size_t kMostBytes = 256 << 20;  // of the picture
constexpr rlim_t kMostSeconds = 10;
constexpr rlim_t kRendererMemory = rlim_t{1} << 30;

struct Descriptor {
  ~Descriptor() {
    if (number >= 0) ::close(number);
  }
  int number = -1;
};

bool WriteAll(int file, std::string_view bytes) {
  while (!bytes.empty()) {
    ssize_t const count = ::write(file, bytes.data(), bytes.size());
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    bytes.remove_prefix(static_cast<std::size_t>(count));
  }
  return ::lseek(file, 0, SEEK_SET) == 0;
}

// To its end, or false when that doesn't come in time.
bool ReadAll(int pipe, std::string& bytes) {
  auto const end = std::chrono::steady_clock::now() + std::chrono::seconds(kMostSeconds);
  char buffer[64 << 10];
  for (;;) {
    auto const left =
        std::chrono::duration_cast<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
    pollfd waiting{pipe, POLLIN, 0};
    int const ready = left.count() > 0 ? ::poll(&waiting, 1, static_cast<int>(left.count())) : 0;
    if (ready < 0 && errno == EINTR) continue;
    if (ready <= 0) return false;
    ssize_t const count = ::read(pipe, buffer, sizeof buffer);
    if (count == 0) return true;
    if (count < 0 && errno == EINTR) continue;
    if (count < 0 || bytes.size() + static_cast<std::size_t>(count) > kMostBytes) return false;
    bytes.append(buffer, static_cast<std::size_t>(count));
  }
}

}  // namespace

bool RenderPDF(std::string_view bytes, std::uint32_t size, std::string& png) {
  Descriptor document;
  Descriptor in;
  Descriptor out;
  int pipe[2];
  document.number = ::memfd_create("page", MFD_CLOEXEC);
  if (document.number < 0 || !WriteAll(document.number, bytes) || ::pipe2(pipe, O_CLOEXEC) != 0) return false;
  in.number = pipe[0];
  out.number = pipe[1];

  std::string const scale = size == 0 ? "-r" : "-scale-to";
  std::string const number = std::to_string(size == 0 ? 72 : size);
  char const* const arguments[] = {"pdftoppm",    "-f",           "1", "-singlefile", "-png",
                                   scale.c_str(), number.c_str(), "-", nullptr};
  posix_spawn_file_actions_t files;
  posix_spawn_file_actions_init(&files);
  posix_spawn_file_actions_adddup2(&files, document.number, 0);
  posix_spawn_file_actions_adddup2(&files, out.number, 1);
  posix_spawn_file_actions_addopen(&files, 2, "/dev/null", O_WRONLY, 0);
  pid_t child = 0;
  int const failure =
      ::posix_spawnp(&child, arguments[0], &files, nullptr, const_cast<char* const*>(arguments), environ);
  posix_spawn_file_actions_destroy(&files);
  ::close(std::exchange(out.number, -1));
  if (failure != 0) return false;
  rlimit const seconds{kMostSeconds, kMostSeconds};
  rlimit const memory{kRendererMemory, kRendererMemory};
  ::prlimit(child, RLIMIT_CPU, &seconds, nullptr);
  ::prlimit(child, RLIMIT_AS, &memory, nullptr);

  bool const isWhole = ReadAll(in.number, png);
  if (!isWhole) ::kill(child, SIGKILL);
  int status = 0;
  while (::waitpid(child, &status, 0) < 0 && errno == EINTR) {
  }
  return isWhole && WIFEXITED(status) && WEXITSTATUS(status) == 0 && !png.empty();
}

}  // namespace Velmar
