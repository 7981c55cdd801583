// Reads requests out of the bytes of a connection. For http_server.cpp alone.
#pragma once

#include <cstddef>
#include <memory>
#include <optional>
#include <string>

#include "base/net/http_server.h"

namespace brask {

// The bytes are no request, or not one that we take.
struct HttpRefusal {
  int status;
  std::string reason;
};

class HttpRequestParser {
 public:
  explicit HttpRequestParser(std::size_t most_body);
  ~HttpRequestParser();

  // Takes what it can use off the bytes. Throws HttpRefusal.
  void read(std::string& bytes);

  bool is_done() const;
  bool has_head() const;
  // What stands before a body that isn't there yet. Given once.
  std::optional<HttpCall> take_head();
  // Whether the client waits for a "100 Continue" before it sends the body. True once.
  bool wants_go_ahead();

  // Of a request that is done, or whose head was taken.
  bool keep_alive() const;
  bool knows_chunks() const;  // HTTP/1.0 doesn't
  HttpCall take();

 private:
  struct Impl;
  const std::unique_ptr<Impl> impl_;
};

}  // namespace brask
