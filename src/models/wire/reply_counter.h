// reply_counter: what a call of a model costs, counted for whoever has asked.
#pragma once

#include <string>
#include <utility>

#include "models/engine_settings.h"
#include "models/wire/model_call.h"

namespace brask {

// Is to hear of each reply, also of one that has broken off. `config` has to outlive it; `user` is
// what the call has in the place of a session.
inline auto reply_counter(const EngineSettings& config, std::string user) {
  return [&config, user = std::move(user)](const ModelReply& reply) {
    if (config.count_reply) config.count_reply(config, reply, user);
  };
}

}  // namespace brask
