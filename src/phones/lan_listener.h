// LanListener: the door for phones in the same network.
#pragma once

#include <cstdint>
#include <optional>

#include "base/async/permits.h"
#include "base/net/http_server.h"
#include "base/net/web_socket/web_socket.h"
#include "phones/phone_host.h"

namespace brask {

class LanListener {
 public:
  // Port 0 is any that is free. Throws std::system_error when the port can't be had.
  LanListener(PhoneHost& host, std::uint16_t port);
  // Tells the phones that it ends, for two seconds at most.
  ~LanListener();

  std::uint16_t port() const { return server_->port(); }

 private:
  HttpAnswer answer(const HttpCall& call);
  void serve(WebSocket& socket, std::optional<Permit> stranger);

  PhoneHost& host_;
  Permits strangers_;  // places for those who haven't said who they are
  Watched<bool> ending_;
  std::optional<HttpServer> server_;
};

}  // namespace brask
