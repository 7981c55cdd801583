// The sessions of agents that have helped another one. They stand in no list of their own.
#pragma once

#include <functional>
#include <span>
#include <string>
#include <vector>

#include "sessions/records/session_metadata.h"

namespace brask {

// Those among `sessions` that have helped with turns of a session of which `helped` is true, and
// those that have helped them.
std::vector<std::string> helpers_of(const std::string& session_id,
                                    std::span<const SessionRecord> sessions,
                                    const std::function<bool(const std::string& turn_id)>& helped);

}  // namespace brask
