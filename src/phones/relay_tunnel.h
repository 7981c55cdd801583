// RelayTunnel: the way to phones that aren't in the same network. A relay that the user has chosen
// carries their frames.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>

#include "base/async/task.h"
#include "phones/phone_host.h"
#include "phones/phone_session.h"
#include "phones/relay_frames.h"

namespace brask {

// The address at which a relay expects this host. Throws Failure when the URL is none.
std::string host_relay_url(const std::string& relay_url, const std::string& host_id);

class RelayTunnel {
 public:
  // Called whenever the state may have changed, with what is wrong. It must not wait for the end of
  // the tunnel.
  using Report = std::function<void(bool connected, const std::optional<std::string>& error)>;

  // Connects in the background, and again whenever the connection is lost.
  RelayTunnel(PhoneHost& host, std::string relay_url, Report report);
  // Lets the relay and the phones know, for three seconds at most.
  ~RelayTunnel();

 private:
  class Line;
  struct Peer;

  void run();
  // Returns when the tunnel is to end. Throws Failure with what has gone wrong.
  void run_once(const std::string& url);
  void sign_in(WebSocket& relay);
  void serve(WebSocket& relay);
  void take(WebSocket& relay, std::map<std::string, Peer>& peers, const RelayForwardFrame& forward);

  PhoneHost& host_;
  const std::string relay_url_;
  const Report report_;
  Watched<bool> ending_;
  Watched<bool> connected_;
  Task<> task_;
};

}  // namespace brask
