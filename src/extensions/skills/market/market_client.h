// Asking marketplaces over the network.
#pragma once

#include <cstddef>
#include <string>

#include "base/async/deadline.h"
#include "base/net/ask_within.h"

namespace brask {

// The reply, of which no more than `most` bytes are read: then it is an HttpError, unless the rest
// doesn't matter. The token, if there is one, is for that host alone. Throws HttpError, also when
// it takes too long.
WholeReply ask_market(const std::string& url, const std::string& token, Duration limit,
                      std::size_t most, bool may_cut = false);

// What a skill's page says of it in a few words. Empty when it says nothing.
std::string description_on_page(const std::string& html);

}  // namespace brask
