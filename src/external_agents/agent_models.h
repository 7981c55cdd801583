// AgentModels: which models the agents of other programs offer, also while none of them runs.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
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
  // The account that a client's agents would work with now, if they have any.
  using Account = std::function<std::optional<std::string>(const std::string& client_id)>;

  // All have to outlive it. The file keeps what agents have offered.
  AgentModels(const AgentClients& clients, const ExternalSessions& sessions,
              const DaemonModelCatalog& models, Account account, std::filesystem::path file)
      : clients_(clients),
        sessions_(sessions),
        models_(models),
        account_(std::move(account)),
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
  const Account account_;
  mutable SavedDocument<JsonObject> kept_;  // lists by client, and account
};

}  // namespace brask
