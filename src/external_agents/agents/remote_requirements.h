// RemoteRequirements: which agents other machines had when somebody looked last. To look takes a
// while, and the application shows it often.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/files/saved_document.h"
#include "external_agents/agents/agent_requirements.h"

namespace brask {

struct RemoteAcpClientRequirementSnapshot {
  std::string connection_id;
  std::uint64_t last_probed_at = 0;  // in milliseconds since 1970
  std::vector<AcpClientRequirementProbe> probes = {};

  static void fields(auto& f, auto& it) {
    f("connectionId", it.connection_id, required);
    f("lastProbedAt", it.last_probed_at, required);
    f("probes", it.probes);
  }
};

// For any thread. All throw Failure when the file can't be read or written.
class RemoteRequirements {
 public:
  explicit RemoteRequirements(std::filesystem::path file) : snapshots_(std::move(file)) {}

  // Empty when nobody has looked there.
  std::vector<AcpClientRequirementProbe> of(const std::string& connection_id) const;
  void keep(const std::string& connection_id, std::vector<AcpClientRequirementProbe> probes);
  // For when the user has other settings than those that were looked for.
  void clear();

 private:
  SavedDocument<Json> snapshots_;
};

}  // namespace brask
