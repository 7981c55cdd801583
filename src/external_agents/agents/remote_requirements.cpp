/*
 * Keeps what was found on other machines in one saved JSON list, with an entry for each
 * connection. keep() replaces a connection's entry, of() reads it, and clear() empties the list.
 * Entries that can't be understood count as absent.
 */
#include "external_agents/agents/remote_requirements.h"

#include "base/json/elements.h"
#include "base/json/record.h"
#include "base/time/wall_clock.h"
#include "external_agents/agents/agent_requirements.h"

namespace brask {

Json RemoteRequirements::of(const std::string& connection_id) const {
  const auto known = snapshots_.get();
  for (const Json& each : elements(*known)) {
    if (each["connectionId"] != connection_id) continue;
    try {
      JsonArray probes;
      for (const Json& it : elements(each["probes"])) {
        // Through the record and back, so that the caller gets the present form. One probe that
        // doesn't fit gives up the entry.
        probes.push_back(to_json(from_json<AcpClientRequirementProbe>(it)));
      }
      return probes;
    } catch (const JsonError&) {
      // Another version has kept it.
    }
  }
  return JsonArray();
}

void RemoteRequirements::keep(const std::string& connection_id, Json probes) {
  snapshots_.change([&](Json& now) {
    // Otherwise array() would have nothing to point to below.
    if (!now.array()) now = JsonArray();
    std::erase_if(*now.array(),
                  [&](const Json& it) { return it["connectionId"] == connection_id; });
    now.array()->push_back({{"connectionId", connection_id},
                            {"lastProbedAt", unix_milliseconds()},
                            {"probes", std::move(probes)}});
  });
}

void RemoteRequirements::clear() {
  snapshots_.change([](Json& now) { now = JsonArray(); });
}

}  // namespace brask
