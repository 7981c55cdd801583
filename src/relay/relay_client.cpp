#include "relay/relay_client.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/json/elements.h"
#include "base/json/record_code.h"
#include "base/log/log.h"

namespace brask {

template struct RecordCode<DevicePresenceEntry>;

namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;

constexpr milliseconds kFirstPause = 1s;
constexpr milliseconds kLongestPause = 5s;
constexpr milliseconds kUsualPatience = 120s;
// More than that, and whoever takes them is in trouble: then the other devices have to wait as
// well.
constexpr std::size_t kMostEvents = 128;

bool is_sealed(const Json& params) {
  return params["encrypted_data"].text() && params["nonce"].text();
}

Deadline reply_deadline(const Json& request) {
  const auto wanted = request["timeoutMs"].natural().value_or(0);
  return after(wanted > 0 ? std::chrono::duration<double, std::milli>(wanted) : kUsualPatience);
}

}  // namespace

std::shared_ptr<RelayConnection> DeviceMessage::connection() const {
  auto connection = connection_.lock();
  if (!connection) throw Failure("RPC acknowledgement is no longer pending");
  if (Clock::now() >= deadline_) throw Failure("RPC response owner expired");
  return connection;
}

Json DeviceMessage::params() const {
  if (!params_.find("$relayPayload")) return params_;
  return connection()->payloads().receive(params_, RelayPayloads::WhenBusy::refuse);
}

void DeviceMessage::answer(const Json& params) const { connection()->answer(*number_, params); }

void DeviceMessage::reject(const std::string& reason) const {
  connection()->reject(*number_, reason);
}

RelayClient::RelayClient(const RelayAccess& access, bool serves)
    : access_(access), serves_(serves) {
  auto connection = RelayConnection::open(access_, serves_);
  device_id_ = connection->device_id();
  *connection_.lock() = connection;
  const CancelShield outliving_the_caller;
  task_ = spawn([this, connection = std::move(connection)]() mutable {
    stay_connected(std::move(connection));
  });
}

std::shared_ptr<RelayConnection> RelayClient::connection() const {
  if (const auto rejection = rejection_.lock(); *rejection) throw **rejection;
  auto connection = *connection_.lock();
  if (!connection) throw Failure("Relay is disconnected; request was not submitted");
  return connection;
}

void RelayClient::stay_connected(std::shared_ptr<RelayConnection> connection) {
  milliseconds pause = kFirstPause;
  for (;;) {
    try {
      if (!connection) {
        connection = RelayConnection::open(access_, serves_);
        *connection_.lock() = connection;
        events_.send(RelayConnected());
      }
      pause = kFirstPause;
      listen(connection);
      throw Failure("Relay disconnected");
    } catch (const PermanentAuthRejection& rejection) {
      *rejection_.lock() = rejection;
      events_.send(RelayRejected{rejection.what()});
      return;
    } catch (const std::exception& error) {
      log_warning("relay",
                  std::string("Relay connection lost; scheduling reconnect: ") + error.what());
    }
    if (connection) {
      connection_.lock()->reset();
      connection.reset();
      events_.send(RelayDisconnected());
    }
    // Not all devices at once, when a relay has been away.
    sleep_for(pause / 2 + milliseconds(random_value<std::uint32_t>() % (pause.count() + 1)));
    pause = std::min(pause * 2, kLongestPause);
  }
}

void RelayClient::listen(const std::shared_ptr<RelayConnection>& connection) {
  while (const auto event = wait_for(connection->incoming())) {
    while (events_.size() >= kMostEvents) sleep_for(10ms);
    hear(connection, *event);
  }
}

void RelayClient::hear(const std::shared_ptr<RelayConnection>& connection,
                       const SocketIo::Event& event) {
  const Json& said = event.payload;
  const auto source = said["sourceDeviceId"].text();
  const Json& params = said["params"];
  if (event.name == "rpc-request") {
    if (!event.number) return;
    if (!source || !(is_sealed(params) || params.find("$relayPayload"))) {
      log_warning("relay", "Dropped malformed relay RPC request frame");
      return;
    }
    events_.send(DeviceMessage(std::string(*source), params, connection, *event.number,
                               reply_deadline(said)));
  } else if (event.name == "ephemeral" && said["type"].text() == "device-event") {
    if (!source || !is_sealed(params)) {
      log_warning("relay", "Dropped malformed relay device event frame");
      return;
    }
    events_.send(DeviceMessage(std::string(*source), params));
  } else if (event.name == "ephemeral" && said["type"].text() == "device-presence") {
    try {
      RelayPresence presence;
      if (!said["devices"].array()) throw JsonError("expected a sequence");
      for (const Json& device : elements(said["devices"])) {
        presence.devices.push_back(from_json<DevicePresenceEntry>(device));
      }
      events_.send(std::move(presence));
    } catch (const JsonError& error) {
      log_warning("relay",
                  std::string("Dropped malformed relay device presence frame: ") + error.what());
    }
  }
}

}  // namespace brask
