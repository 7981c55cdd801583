// Descriptor: an owned file descriptor, and reading and writing that can be
// cancelled without O_NONBLOCK.
#pragma once

#include <cstddef>
#include <span>
#include <string_view>
#include <utility>

namespace brask {

class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(int number) : number_(number) {}
  Descriptor(Descriptor&& other) noexcept : number_(std::exchange(other.number_, -1)) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    const Descriptor replaced(std::exchange(number_, other.release()));
    return *this;
  }
  ~Descriptor() { close(); }

  explicit operator bool() const { return number_ >= 0; }
  int get() const { return number_; }
  int release() { return std::exchange(number_, -1); }
  void close();

 private:
  int number_ = -1;
};

struct Pipe {
  Descriptor read;
  Descriptor write;
};

// Both ends close on exec.
Pipe make_pipe();

// Both throw std::system_error, and can be cancelled at any moment as long as
// nobody else reads from, or writes to, the same end at the same time: whoever
// comes second may block until it is ready again.

// Waits for bytes and gives how many were read; 0 at the end.
std::size_t read_some(int descriptor, std::span<char> into);

// Waits until all is written. A cancelled write may have written a part.
void write_all(int descriptor, std::string_view bytes);

}  // namespace brask
