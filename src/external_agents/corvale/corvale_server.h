// Corvale, our own small agent, behind the Agent Client Protocol: for the application in this
// process, and for any other client on the pipes of `brask-corvale`.
#pragma once

#include "external_agents/client/agent_connection.h"
#include "external_agents/corvale/corvale_session.h"

namespace brask {

// Answers one client, and returns when it has gone. Its sessions end then, and can be loaded again.
// `judges_all` and `chat` are the CorvaleClient's.
void serve_corvale(const CorvaleHost& host, Descriptor input, Descriptor output,
                   std::function<bool()> judges_all = {}, const std::string& chat = {});

// The same for a client in this process. The host has to outlive what comes back.
AgentTransport corvale_in_process(const CorvaleHost& host, std::function<bool()> judges_all = {},
                                  const std::string& chat = {});

}  // namespace brask
