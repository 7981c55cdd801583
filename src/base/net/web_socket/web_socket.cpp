/*
 * Lets many tasks share one WebSocketWire. Link locks it for each action and wakes the waiting
 * tasks when the action has moved its revision. The sources do their work in try_take() and name
 * in wake() what to wait for: Incoming reads and writes, while Sent and Received only push output,
 * so an answer to a ping needs somebody who reads. Faults are copied out under the lock and thrown
 * once it is released.
 */
#include "base/net/web_socket/web_socket.h"

#include "base/async/guarded.h"
#include "base/net/web_socket/wire.h"

namespace brask {

namespace {

// For the other side to hear a goodbye.
constexpr auto kFarewell = std::chrono::seconds(1);

}  // namespace

// On the heap, so that the address of `changed` in a Wake stays good when the WebSocket is moved.
struct WebSocket::Link {
  Guarded<std::unique_ptr<WebSocketWire>> wire;
  Signal changed;

  // Does something with the wire, and tells those who wait for something else when that has
  // changed.
  template <class Action>
  auto use(Action action) {
    // Made before the lock is taken and so destroyed after it is released: whoever wakes up
    // doesn't run into a lock that is still held.
    struct Tell {
      const Signal& changed;
      bool needed = false;
      ~Tell() {
        if (needed) changed.notify();
      }
    } tell{changed};
    const auto locked = wire.lock();
    const std::uint64_t before = (*locked)->revision();
    // The result is kept in a variable, so an action has to return something; those with nothing
    // to say return true.
    auto result = action(**locked);
    tell.needed = (*locked)->revision() != before;
    return result;
  }

  Wake wake(Wake (WebSocketWire::*of)() const = &WebSocketWire::wake) {
    // The lock lasts for this line only. The signal is added because another task may change the
    // wire while this one waits.
    Wake wake = (**wire.lock().*of)();
    wake.signal = &changed;
    return wake;
  }

  // Ready when `done` says so.
  template <class Done>
  std::optional<std::monostate> wait_for_output(Done done) {
    std::optional<std::string> fault;
    const bool is_done = use([&](WebSocketWire& wire) {
      wire.flush();
      // Asked before the fault, so what is already done succeeds even if the connection has broken
      // since.
      if (done(wire)) return true;
      fault = wire.output_fault();
      return false;
    });
    if (fault) throw WebSocketError(*fault);
    if (!is_done) return std::nullopt;
    return std::monostate();
  }
};

WebSocket::WebSocket(std::unique_ptr<ByteStream> stream, Side side, std::string received,
                     const WebSocketSettings& settings)
    : link_(std::make_unique<Link>()) {
  *link_->wire.lock() =
      std::make_unique<WebSocketWire>(std::move(stream), side, std::move(received), settings);
}

WebSocket::WebSocket(WebSocket&&) noexcept = default;
WebSocket& WebSocket::operator=(WebSocket&&) noexcept = default;
WebSocket::~WebSocket() = default;

std::optional<std::optional<WebSocket::Message>> WebSocket::Incoming::try_take() const {
  std::optional<std::string> fault;
  auto taken = socket.link_->use([&](WebSocketWire& wire) {
    // Empty means wait on; a value that holds an empty optional means that the other side has
    // left.
    std::optional<std::optional<Message>> taken;
    wire.exchange();
    // Messages come before a fault or the end, so what arrived ahead of them is still handed out.
    if (auto message = wire.take()) {
      taken.emplace(std::move(message));
    } else if (wire.fault()) {
      fault = wire.fault();
    } else if (wire.has_ended()) {
      taken.emplace();
    }
    return taken;
  });
  if (fault) throw WebSocketError(*fault);
  return taken;
}

Wake WebSocket::Incoming::wake() const { return socket.link_->wake(); }

void WebSocket::put(std::string_view data, Kind kind) const {
  link_->use([&](WebSocketWire& wire) {
    wire.put(data, kind == Kind::text ? WSLAY_TEXT_FRAME : WSLAY_BINARY_FRAME);
    return true;
  });
}

std::optional<std::monostate> WebSocket::Sent::try_take() const {
  return socket.link_->wait_for_output(
      [](const WebSocketWire& wire) { return wire.has_sent_all(); });
}

Wake WebSocket::Sent::wake() const { return socket.link_->wake(&WebSocketWire::output_wake); }

WebSocket::Received WebSocket::received() const {
  return {*this, link_->use([](WebSocketWire& wire) { return wire.ping(); })};
}

std::optional<std::monostate> WebSocket::Received::try_take() const {
  return socket.link_->wait_for_output(
      [this](const WebSocketWire& wire) { return wire.was_answered(ping); });
}

// No descriptor here: the answer is read by whoever waits for what comes in, and that change
// raises the signal.
Wake WebSocket::Received::wake() const { return {.signal = &socket.link_->changed}; }

void WebSocket::close(int code, std::string_view reason) const {
  // Until the other side leaves as well. Bytes that nobody has read would break the connection, and
  // our last words with it.
  struct Left {
    Link& link;
    std::optional<std::monostate> try_take() const {
      const bool left = link.use([](WebSocketWire& wire) {
        wire.exchange();
        return wire.has_ended();
      });
      if (!left) return std::nullopt;
      return std::monostate();
    }
    Wake wake() const { return link.wake(); }
  };
  link_->use([&](WebSocketWire& wire) {
    wire.close(code, reason);
    return true;
  });
  // The result is dropped: when the second is over, close() returns all the same.
  within(kFarewell, [&] { wait_for(Left{*link_}); });
}

}  // namespace brask
