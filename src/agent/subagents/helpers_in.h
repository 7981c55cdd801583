// helpers_in: who has helped in a chat.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "agent/engine_session.h"

namespace brask {

// The sessions of agents that have helped in these turns, or in all without any, with those that
// have helped them.
std::vector<std::string> helpers_in(const EngineSession& session,
                                    const std::set<std::string, std::less<>>& turns = {});

}  // namespace brask
