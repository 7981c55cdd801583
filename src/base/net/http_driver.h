// HttpDriver: moves the bytes of all HTTP transfers, in one task. For
// http_client.cpp alone.
#pragma once

#include <curl/curl.h>

#include <memory>
#include <utility>
#include <vector>

#include "base/async/guarded.h"
#include "base/net/http_transfer.h"

namespace brask {

class HttpDriver {
 public:
  // The one of the process. Its task starts with the first transfer, and ends when
  // there was none for as long as connections are kept.
  static HttpDriver& shared();

  HttpDriver(const HttpDriver&) = delete;
  HttpDriver& operator=(const HttpDriver&) = delete;

  enum class Order {
    start,
    resume,  // the reader has room again
    drop,
    drain,  // see HttpReply::finish()
  };

  // Returns at once.
  void order(Order order, std::shared_ptr<HttpTransfer> transfer);

 private:
  using Orders = std::vector<std::pair<Order, std::shared_ptr<HttpTransfer>>>;
  struct Inbox {
    Orders orders;
    CURLM* multi = nullptr;  // while the task runs
  };

  HttpDriver();
  void drive(CURLM* multi) noexcept;
  bool retire();

  Guarded<Inbox> inbox_;
};

}  // namespace brask
