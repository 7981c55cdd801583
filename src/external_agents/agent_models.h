// AgentModels: which models the agents of other programs offer, also while none of them runs.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/files/saved_document.h"
#include "external_agents/accounts/agent_logins.h"
#include "external_agents/external_sessions.h"
#include "models/catalog/model_catalog.h"

namespace brask {

// For any thread.
class AgentModels {
 public:
  // All have to outlive it. The file keeps what agents have offered.
  AgentModels(const AgentClients& clients, const ExternalSessions& sessions,
              const DaemonModelCatalog& models, const AgentLogins& logins,
              std::filesystem::path file)
      : clients_(clients),
        sessions_(sessions),
        models_(models),
        logins_(logins),
        kept_(std::move(file)) {}

  // Some are asked by starting their program. Throws Failure when there is no such client.
  std::vector<AcpSessionModelOption> of(const std::string& client_id) const;
  // What an agent has offered. Each account may have models of its own.
  void keep(const std::string& client_id, const std::optional<std::string>& account,
            const std::vector<AcpSessionModelOption>& models) const;

 private:
  std::vector<AcpSessionModelOption> configured() const;
  std::vector<AcpSessionModelOption> offered(const std::string& client_id,
                                             const std::optional<std::string>& account) const;

  const AgentClients& clients_;
  const ExternalSessions& sessions_;
  const DaemonModelCatalog& models_;
  const AgentLogins& logins_;
  mutable SavedDocument<JsonObject> kept_;  // lists by client, and account
};

}  // namespace brask
