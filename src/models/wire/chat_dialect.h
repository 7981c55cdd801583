// ChatDialect: many vendors serve chat completions, and each has its own idea of
// reasoning. It is known by the host that is asked and the name of the model.
#pragma once

#include <string>

#include "models/wire/model_call.h"

namespace brask {

struct ChatDialect {
  ChatDialect(const EngineSettings& config, const WireItems& conversation);

  // The members of a request that switch reasoning on or off, and set its strength.
  JsonObject reasoning_members(const EngineSettings& config) const;

  std::string host;
  std::string model;            // without the names of its vendor and its account
  bool echo_reasoning = false;  // earlier reasoning goes back with the conversation
  bool fill_reasoning = false;  // and is expected wherever a tool was called
  bool mistral = false;         // ids of nine characters, and no user after a tool
  bool brief_ids = false;       // ids of calls have no more than 40 characters
  bool mark_for_cache = false;  // what the service may keep has to be marked
};

}  // namespace brask
