// Secret: a key in memory.
#pragma once

#include <string>
#include <string_view>

namespace brask {

// Bytes that are overwritten when nobody needs them any more, so that neither a core dump nor a
// stray read finds them.
class Secret {
 public:
  explicit Secret(std::string bytes) : bytes_(std::move(bytes)) {}
  Secret(const Secret&) = default;
  Secret(Secret&&) = default;
  Secret& operator=(Secret other) {
    bytes_.swap(other.bytes_);
    return *this;
  }
  ~Secret();

  operator std::string_view() const { return bytes_; }

 private:
  std::string bytes_;
};

}  // namespace brask
