// Seals: what a service signs or encrypts in its replies, to check it when it comes back. It
// refuses what another service, account or model has sealed.
#pragma once

#include <string>
#include <string_view>

#include "agent/history/session_tree.h"

namespace brask {

struct EngineSettings;

// Names the address, account and model that a configuration asks. Nobody can read a key out of it.
std::string seal_of(const EngineSettings& config);

// Whether something in an item of a conversation, in whatever format, is sealed.
bool has_seal(const Json& item);

// What other services take of an item; null when that is nothing.
Json without_seals(Json item);

// Leaves out of a conversation what others have sealed, and all seals up to an entry whose seals
// were refused, if one is named.
void drop_foreign_seals(ModelContext& context, const EngineSettings& config,
                        std::string_view refused_up_to = {});

}  // namespace brask
