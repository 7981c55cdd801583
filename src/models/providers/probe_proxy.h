// The proxy that probes go through.
#pragma once

#include <string>

#include "models/catalog/configured_models.h"

namespace brask {

// What the settings say of a proxy; nothing when it is off. Throws Failure with this text when
// they say something that can't be read: a probe that goes around the proxy would mislead.
ParsedProxy probe_proxy(const Json& settings, const std::string& fault);

}  // namespace brask
