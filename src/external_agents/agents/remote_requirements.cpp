#include "external_agents/agents/remote_requirements.h"

#include "base/json/record_code.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

using Snapshot = RemoteAcpClientRequirementSnapshot;

// Without those that can't be read.
std::vector<Snapshot> read_snapshots(const Json& all) {
  std::vector<Snapshot> read;
  const JsonArray* const snapshots = all.array();
  for (const Json& each : snapshots ? *snapshots : JsonArray()) {
    try {
      read.push_back(from_json<Snapshot>(each));
    } catch (const JsonError&) {
    }
  }
  return read;
}

}  // namespace

std::vector<AcpClientRequirementProbe> RemoteRequirements::of(
    const std::string& connection_id) const {
  for (Snapshot& it : read_snapshots(*snapshots_.get())) {
    if (it.connection_id == connection_id) return std::move(it.probes);
  }
  return {};
}

void RemoteRequirements::keep(const std::string& connection_id,
                              std::vector<AcpClientRequirementProbe> probes) {
  snapshots_.change([&](Json& now) {
    auto all = read_snapshots(now);
    std::erase_if(all, [&](const Snapshot& it) { return it.connection_id == connection_id; });
    all.push_back(
        {connection_id, static_cast<std::uint64_t>(unix_milliseconds()), std::move(probes)});
    now = to_json(all);
  });
}

void RemoteRequirements::clear() {
  snapshots_.change([](Json& now) { now = JsonArray(); });
}

}  // namespace brask
