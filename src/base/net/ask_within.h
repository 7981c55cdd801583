// ask_within: a whole reply, for which the caller waits only so long.
#pragma once

#include <string>

#include "base/net/http_client.h"

namespace brask {

struct WholeReply {
  int status = 0;
  std::string text;

  bool is_good() const { return status / 100 == 2; }
};

// Throws HttpError, also when the reply isn't all there by then, or larger than `largest`.
WholeReply ask_within(Duration limit, const HttpClient& client, HttpRequest request,
                      std::size_t largest = 16 << 20);

}  // namespace brask
