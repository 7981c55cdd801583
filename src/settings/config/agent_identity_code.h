// How an AgentId reads and writes itself. For the .cpp files of records that hold one.
#pragma once

#include "base/json/record_code.h"
#include "settings/config/agent_identity.h"

namespace brask {

template <>
struct JsonForm<AgentId> {
  static AgentId read(JsonInput& in) {
    auto id = JsonForm<std::string>::read(in);
    return {is_legacy_agent_id(id) ? std::string(kStandardAgent) : std::move(id)};
  }
  static void write(JsonOutput& out, const AgentId& id) { out.text(id.text); }
};

}  // namespace brask
