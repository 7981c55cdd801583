// What the reader of a reply and the driver share. For this folder alone.
#pragma once

#include "base/async/guarded.h"
#include "base/net/http_client.h"

namespace brask {

// How long a connection that nobody uses is kept.
inline constexpr auto kKeepIdle = std::chrono::seconds(35);

struct HttpTransfer {
  struct State {
    std::optional<HttpHead> head;
    std::string body;     // what came of it and the reader hasn't taken
    bool paused = false;  // the reader has to catch up
    bool ended = false;
    std::optional<HttpError> error;
    Deadline silent_since = Clock::now();  // when the last bytes came
  };

  HttpRequest request;
  std::shared_ptr<const HttpSettings> settings;
  Guarded<State> state;
  Signal changed;
};

}  // namespace brask
