// Requests to a relay: patient with one that has a bad moment, strict about what comes back.
#pragma once

#include <string>
#include <string_view>

#include "base/net/http_client.h"

namespace brask {

// Redirects aren't followed, so that a token goes to the relay alone.
HttpClient relay_http_client();

struct BufferedRelayResponse {
  int status = 0;
  std::string body;  // up to 4 MiB

  bool is_success() const { return status / 100 == 2; }
};

// A request that may be sent twice is tried up to five times, but no longer than two minutes in
// all. `operation` says in errors and the log what it was for. Throws Failure; a status that is
// none of success is no failure here.
BufferedRelayResponse send_with_retry(const HttpRequest& request, std::string_view operation,
                                      bool replayable);

// How long to wait after a failed attempt, the first being 1.
std::chrono::milliseconds retry_delay(int attempt, const HttpHeaders& headers = {});

// The header that says who asks.
HttpHeaders bearer(std::string_view token);

}  // namespace brask
