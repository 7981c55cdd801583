// The profile that makes the DeepSeek Harness speak the Agent Client Protocol. It comes with the
// application and has to stand among the harness's own, in the version that we bring.
#pragma once

#include <string>

#include "external_agents/agents/client_configs.h"
#include "ssh/command_target.h"

namespace brask {

// Throws AgentFailure when the application hasn't brought that profile along.
void require_harness_profile(const std::string& name);

// Both do nothing when the profile is there already. They throw AgentFailure, also when the harness
// is too old for it. What a crash leaves half done is done again.
void install_harness_profile(const std::string& name);
// On another machine, where the client's harness has to be installed.
void install_harness_profile(const std::string& name, const CommandTarget& machine,
                             const AcpClientConfig& client);

}  // namespace brask
