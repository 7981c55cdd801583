// What the settings of a model bring into the engine: functions that it calls around its requests.
#pragma once

#include <functional>
#include <optional>
#include <string_view>

#include "base/json/json.h"

namespace brask {

// Lets a model catalogue change the body of a request before it is sent. Throws Failure
// when the request can't be made.
using CatalogRequestPolicy = std::function<void(Json& body, std::optional<std::string_view>)>;

struct EngineSettings;
// Gives a configuration the way to its model as the settings have it now: a turn may outlast the
// address, the key or the proxy that it has begun with. False when the user has taken the model off
// them, or has given it an address where nobody may hear the text: it isn't asked any more.
using RenewRoute = std::function<bool(EngineSettings&)>;
struct ModelReply;
// Moves a configuration to another model.
using StandInModel = std::function<void(EngineSettings&)>;
// Hears what a request has used up that belongs to no session. `request` names it.
using CountReply =
    std::function<void(const EngineSettings&, const ModelReply&, std::string_view request)>;

}  // namespace brask
