// HttpDriver: moves the bytes of all HTTP transfers on one thread. For
// http_client.cpp alone.
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <vector>

#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/net/http_client.h"

namespace brask {

// What the driver and the reader of one reply share.
struct HttpTransfer {
  struct State {
    std::optional<HttpHead> head;
    std::deque<std::string> pieces;
    std::size_t size = 0;  // of all pieces
    bool paused = false;   // the reader has to catch up
    bool ended = false;
    std::optional<HttpError> error;
    Deadline silent_since;  // when the last bytes came
  };

  HttpRequest request;
  std::shared_ptr<const HttpSettings> settings;
  Guarded<State> state;
  Signal changed;
};

class HttpDriver {
 public:
  // The one of the process. It starts with the first request and never ends, so
  // nobody has to wait for that.
  static HttpDriver& shared();

  HttpDriver(const HttpDriver&) = delete;
  HttpDriver& operator=(const HttpDriver&) = delete;

  void start(std::shared_ptr<HttpTransfer> transfer) { order(Order::start, std::move(transfer)); }
  // The reader has room again.
  void resume(std::shared_ptr<HttpTransfer> transfer) { order(Order::resume, std::move(transfer)); }
  void drop(std::shared_ptr<HttpTransfer> transfer) { order(Order::drop, std::move(transfer)); }
  void drain(std::shared_ptr<HttpTransfer> transfer) { order(Order::drain, std::move(transfer)); }

 private:
  enum class Order { start, resume, drop, drain };
  class Exchange;

  HttpDriver();
  void order(Order order, std::shared_ptr<HttpTransfer> transfer);
  [[noreturn]] void drive();
  void carry_out_orders();
  void end_finished();

  void* const multi_;
  Guarded<std::vector<std::pair<Order, std::shared_ptr<HttpTransfer>>>> orders_;
  // Used on the driver's own thread only.
  std::map<const HttpTransfer*, std::unique_ptr<Exchange>> exchanges_;
};

}  // namespace brask
