// MobileGatewayManager: phones of the user that watch and steer this machine, from the same network
// or through a relay, if he has allowed that.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/async/fair_guarded.h"
#include "base/containers/bounded_lru_map.h"
#include "base/files/role.h"
#include "base/rpc/other_daemons.h"
#include "phones/host_projection.h"
#include "phones/lan_listener.h"
#include "phones/phone_host.h"
#include "phones/relay_tunnel.h"

namespace brask {

// Of several daemons one serves all phones. The others only keep the settings; commands are for the
// one that has the role.
//
// For any number of tasks. All of it may throw Failure when the identity of this machine can't be
// read.
class MobileGatewayManager {
 public:
  MobileGatewayManager(const std::filesystem::path& data_dir, std::string version,
                       const Router& router, const EventBus& events, KnowSession know_session = {});
  MobileGatewayManager(const MobileGatewayManager&) = delete;
  MobileGatewayManager& operator=(const MobileGatewayManager&) = delete;

  // Lets phones hear of the turns of all daemons. To be called before the start; `others` has to
  // outlive this.
  void hear_of(OtherDaemons& others);
  // Lets phones in, if the user has said so and no other daemon does. Returns at once.
  void start();
  bool serves_phones() const { return role_.is_mine(); }
  // Ends all connections.
  void close();

  // As the application shows it.
  Json status() const;
  // Gives the status, in which also stands what can't be had, such as a port. Throws Failure when
  // the settings can't be kept.
  Json configure(const ConfigureGatewayRequest& changes);
  // A new code, for `ttl_secs`. Throws Failure when phones aren't let in.
  Json create_pairing_qr(std::optional<std::uint64_t> ttl_secs, bool include_relay);
  // False when the phone wasn't trusted.
  bool revoke_device(const std::string& client_id);
  std::size_t disconnect_all_clients() { return host_.disconnect_all(kByHost); }

 private:
  static constexpr auto kByHost = "disconnected_by_host";

  struct Transports {
    std::optional<LanListener> lan;
    std::string relay_url;  // of the tunnel that there is
    std::optional<RelayTunnel> relay;
  };
  // What the application is told of the transports.
  struct State {
    std::optional<std::uint16_t> lan_port;  // while it listens
    bool relay_connected = false;
    std::optional<std::string> lan_error;
    std::optional<std::string> relay_error;
  };

  std::vector<std::string> lan_urls() const;
  void apply_config();
  void stop(Transports& transports);
  void listen(Transports& transports, std::uint16_t port);
  void connect_relay(Transports& transports, const std::string& url);
  void emit_status_changed();
  void run_event_pump(EventBus::Receiver host_events, EventBus::Receiver elsewhere);
  void hear_elsewhere(const HostEvent& event);
  void tell_phones(const HostEvent& event);
  void look_at_questions_soon();
  bool look_at_questions();

  PhoneHost host_;
  OtherDaemons* others_ = nullptr;
  EventBus elsewhere_{0};  // what the others tell
  const KnowSession know_session_;
  // By session; of the event pump alone.
  BoundedLruMap<std::string, SessionForPhones> known_sessions_{256};
  std::map<std::string, std::string> turns_elsewhere_;
  Guarded<State> state_;
  FairMutex telling_;  // so that the last event has the last state
  FairGuarded<Transports> transports_;
  Role role_;
  Task<> pump_;
};

}  // namespace brask
