// RelayClient: stays connected to a relay, and tells what other devices want.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/async/channel.h"
#include "base/async/guarded.h"
#include "base/async/task.h"
#include "base/async/watched.h"
#include "base/json/record.h"
#include "relay/relay_connection.h"

namespace brask {

// A device of the account that is connected now.
struct DevicePresenceEntry {
  std::string device_id;
  std::string device_name;
  std::optional<std::string> device_alias;
  std::optional<std::string> device_model;
  std::optional<std::string> device_os;
  std::optional<std::string> device_os_version;
  std::optional<std::string> device_client_version;
  std::optional<std::uint32_t> device_client_protocol;
  std::optional<bool> compatible;

  static void fields(auto& f, auto& it) {
    f("device_id", it.device_id, required);
    f("device_name", it.device_name, required);
    f("device_alias", it.device_alias);
    f("device_model", it.device_model);
    f("device_os", it.device_os);
    f("device_os_version", it.device_os_version);
    f("device_client_version", it.device_client_version, alias("clientVersion"),
      alias("client_version"));
    f("device_client_protocol", it.device_client_protocol, alias("clientProtocol"),
      alias("client_protocol"));
    f("compatible", it.compatible);
  }
};

// What another device says, still sealed.
class DeviceMessage {
 public:
  DeviceMessage(std::string source, Json params)
      : source_(std::move(source)), params_(std::move(params)) {}
  DeviceMessage(std::string source, Json params, std::shared_ptr<RelayConnection> connection,
                std::uint64_t number, Deadline deadline)
      : source_(std::move(source)),
        params_(std::move(params)),
        connection_(connection),
        number_(number),
        deadline_(deadline) {}

  const std::string& source() const { return source_; }
  // {"encrypted_data", "nonce", "accept_encoding"}, fetched if it lies elsewhere. Throws Failure.
  Json params() const;
  // Whether the other device waits for an answer.
  bool is_request() const { return number_.has_value(); }
  // Throws Failure when nobody waits any more.
  void answer(const Json& params) const;
  void reject(const std::string& reason) const;

 private:
  std::shared_ptr<RelayConnection> connection() const;

  std::string source_;
  Json params_;
  std::weak_ptr<RelayConnection> connection_;
  std::optional<std::uint64_t> number_;
  Deadline deadline_ = kNever;
};

struct RelayConnected {};  // again
struct RelayDisconnected {};
// The relay doesn't take the token any more. It's the last event.
struct RelayRejected {
  std::string message;
};
struct RelayPresence {
  std::vector<DevicePresenceEntry> devices;
};
using RelayEvent =
    std::variant<RelayConnected, RelayDisconnected, RelayRejected, RelayPresence, DeviceMessage>;

// For any number of tasks. A connection that is lost is made again, as often as it takes.
class RelayClient {
 public:
  // Throws as RelayConnection::open() does when the first connection fails.
  RelayClient(const RelayAccess& access, bool serves);
  // Ends the connection, and waits for that. Events that nobody has taken are lost.
  ~RelayClient() = default;

  const std::string& device_id() const { return device_id_; }
  bool serves() const { return serves_; }

  Channel<RelayEvent>& events() { return events_; }

  bool is_connected() const { return *connection_.lock() != nullptr; }
  // Throws PermanentAuthRejection, or Failure while there is none.
  std::shared_ptr<RelayConnection> connection() const;

 private:
  void stay_connected(std::shared_ptr<RelayConnection> connection);
  void listen(const std::shared_ptr<RelayConnection>& connection);
  void hear(const std::shared_ptr<RelayConnection>& connection, const SocketIo::Event& event);

  const RelayAccess access_;
  const bool serves_;
  std::string device_id_;
  Channel<RelayEvent> events_;
  Guarded<std::shared_ptr<RelayConnection>> connection_;
  Guarded<std::optional<PermanentAuthRejection>> rejection_;
  Task<> task_;
};

}  // namespace brask
