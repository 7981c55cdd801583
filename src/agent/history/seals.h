// Seals: what a service signs or encrypts in its replies, to check it when it comes back. Any other
// service refuses that.
#pragma once

#include <optional>
#include <string>

#include "agent/history/session_tree.h"
#include "models/engine_config.h"

namespace brask {

// Whose service a model is behind.
std::optional<std::string> service_host(const CorvaleConfig& config);

// Of an item of a conversation, in whatever format.
bool has_seal(const Json& item);

// What other services take of it; null when that is nothing.
Json without_seals(Json item);

// Leaves the seals of other services out of a conversation.
void drop_foreign_seals(ModelContext& context, const CorvaleConfig& config);

}  // namespace brask
