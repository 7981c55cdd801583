// ByteStream: a connection whose bytes may be encrypted on their way.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#include "base/async/descriptor.h"

namespace brask {

// Nothing here waits, and all of it throws std::exception when the connection is broken. Used by
// one thread at a time.
class ByteStream {
 public:
  virtual ~ByteStream() = default;

  // How many bytes have come; 0 at the end. Nothing when there are none yet: only then it is time
  // to wait for the descriptor.
  virtual std::optional<std::size_t> read(std::span<char> into) = 0;

  // How many were taken. After nothing the same bytes have to be offered again, at the same place
  // in memory.
  virtual std::optional<std::size_t> write(std::string_view bytes) = 0;

  virtual int descriptor() const = 0;
};

// A socket as it is.
class SocketStream : public ByteStream {
 public:
  explicit SocketStream(Descriptor socket) : socket_(std::move(socket)) {}

  std::optional<std::size_t> read(std::span<char> into) override;
  std::optional<std::size_t> write(std::string_view bytes) override;
  int descriptor() const override { return socket_.get(); }

 private:
  const Descriptor socket_;
};

}  // namespace brask
