// PhoneHost: what all phones share that are connected to this machine, whichever way they came.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>

#include "base/async/background_tasks.h"
#include "base/async/channel.h"
#include "base/async/watched.h"
#include "base/rpc/router.h"
#include "phones/event_hub.h"
#include "phones/gateway_store.h"
#include "phones/session_cipher.h"
#include "relay/device_deeds.h"

namespace brask {

enum class ClientTransportKind { lan, relay };
constexpr auto words(ClientTransportKind) { return std::array{"lan", "relay"}; }

// A phone that has proved who it is.
struct ActiveClient {
  std::string client_id;
  ClientTransportKind transport;
  SessionCipher cipher;

  // Why it has to go; empty while it may stay.
  Watched<std::string> closing = {};
  // Whose texts it wants to see.
  Guarded<std::optional<MobileSessionSubscribeParams>> subscription = {};
  // One for each frame that may need an answer; nothing where there is none to give.
  struct Reply {
    std::optional<ProtocolFrame> frame;
    std::uint64_t seq = 0;  // what has happened until then the phone knows when it has this
  };
  Channel<Reply> replies = {};
  // The number of the last event that the phone knows of, whatever it says now. It doesn't forget
  // that with its connection.
  using Seen = std::shared_ptr<std::atomic<std::uint64_t>>;
  Seen seen = std::make_shared<std::atomic<std::uint64_t>>();
};

class PhoneHost {
 public:
  PhoneHost(const std::filesystem::path& data_dir, std::string version, const Router& router,
            const EventBus& events)
      : store(data_dir),
        deeds(data_dir),
        version(std::move(version)),
        router(router),
        events(events) {}

  // The name of this machine, as phones and the user see it.
  std::string name() const;

  // A phone has one connection: an earlier one has to go.
  void admit(const std::shared_ptr<ActiveClient>& client);
  void release(const ActiveClient& client);
  // These give how many had to go.
  std::size_t disconnect(const std::string& client_id, const std::string& why);
  std::size_t disconnect_all(const std::string& why);
  std::map<std::string, ClientTransportKind> connected() const;

  // False when the phone has used that nonce before, so somebody else may have recorded it. Nonces
  // are remembered until `until`.
  bool take_nonce(const std::string& client_id, const std::string& nonce, std::int64_t until,
                  std::int64_t now);

  MobileGatewayStore store;
  DeviceDeeds deeds;
  MobileEventHub hub;
  const std::string version;
  const Router& router;
  const EventBus events;
  // Called when a phone has come or gone. It can't be cancelled.
  std::function<void()> changed = [] {};
  // What phones say to one chat is taken as it came.
  RequestOrder order{std::chrono::seconds(10)};
  // What phones have asked for. It goes on when they lose their connection.
  BackgroundTasks requests;

 private:
  using Clients = std::map<std::string, std::shared_ptr<ActiveClient>>;
  Guarded<Clients> clients_;
  Guarded<std::map<std::string, ActiveClient::Seen>> seen_;
  Guarded<std::map<std::string, std::int64_t>> nonces_;  // with their ends
};

}  // namespace brask
