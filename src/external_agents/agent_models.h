// AgentModels: which models the agents of other programs offer, also while none of them runs.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "base/files/saved_document.h"
#include "external_agents/agents/client_configs.h"
#include "external_agents/external_sessions.h"
#include "models/catalog/model_catalog.h"

namespace brask {

// For any thread.
class AgentModels {
 public:
  // All have to outlive it. The file keeps what agents have offered.
  AgentModels(const AgentClients& clients, const ExternalSessions& sessions,
              const DaemonModelCatalog& models, std::filesystem::path file)
      : clients_(clients), sessions_(sessions), models_(models), kept_(std::move(file)) {}

  // Some are asked by starting their program. Throws Failure when there is no such client.
  std::vector<AcpSessionModelOption> of(const std::string& client_id) const;

 private:
  std::vector<AcpSessionModelOption> configured() const;
  std::vector<AcpSessionModelOption> offered(const std::string& client_id) const;

  const AgentClients& clients_;
  const ExternalSessions& sessions_;
  const DaemonModelCatalog& models_;
  mutable SavedDocument<Json> kept_;  // lists by client
};

}  // namespace brask
