// RelayConnection: one device's place at a relay, from signing in to the loss of the connection.
#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <string>

#include "base/async/deadline.h"
#include "base/failure.h"
#include "relay/relay_payloads.h"
#include "relay/socket_io.h"

namespace brask {

// The relay has refused the token for good: only signing in anew helps.
class PermanentAuthRejection : public Failure {
 public:
  explicit PermanentAuthRejection(const std::string& reason)
      : Failure("Relay authentication rejected: " + reason + "; sign in again") {}
};

struct RelayAccess {
  std::string relay_url;
  std::string token;
};

// Used like a SocketIo: one task waits for what comes in.
class RelayConnection {
 public:
  // `serves` lets other devices ask this one. Takes no longer than 15 seconds. Throws
  // PermanentAuthRejection, or another Failure when it's worth another try.
  static std::shared_ptr<RelayConnection> open(const RelayAccess& access, bool serves);
  RelayConnection(const RelayAccess& access, bool serves);

  // Which device the relay takes us for.
  const std::string& device_id() const { return device_id_; }

  struct Incoming {
    RelayConnection& connection;
    std::optional<std::optional<SocketIo::Event>> try_take();
    Wake wake() const { return connection.io_.incoming().wake(); }
  };
  Incoming incoming() { return {*this}; }

  // Asks another device, which answers with a value of its own. It may have got the question
  // whatever goes wrong here, unless the text says that it wasn't submitted.
  Json call(const std::string& device_id, const Json& params, std::chrono::milliseconds limit);
  // Tells another device something. Returns when the relay has taken it.
  void tell(const std::string& device_id, const Json& params);
  // To a request that came in under that number.
  void answer(std::uint64_t number, const Json& value);
  void reject(std::uint64_t number, const std::string& reason);

  const RelayPayloads& payloads() const { return payloads_; }

 private:
  Json acknowledged(std::string_view event, const Json& payload, Duration limit);

  SocketIo io_;
  RelayPayloads payloads_;
  std::string device_id_;
  std::deque<SocketIo::Event> early_;  // which came while we were still entering
};

}  // namespace brask
