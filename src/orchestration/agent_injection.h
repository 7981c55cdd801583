// How an agent of another program gets to know the tool server: by its environment, or by an entry
// in its own settings.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "orchestration/tool_server.h"

namespace brask {

// The kinds of agents that we know. Their names are those that `injection` takes and gives.
struct AgentHarness {
  std::string_view name;
  std::string_view settings_file;  // empty when it has none for servers
  std::string_view format;         // of that file
};

// The kind of agent that goes by that name, which may be any that people use. Null for others.
const AgentHarness* find_harness(std::string_view name);
// The kind of a client that the user has set up; null for one that isn't known.
const AgentHarness* harness_of_client(std::string_view client_id, std::string_view command);

// The variables by which an agent finds the server. Over its own pipes it needs no address.
std::map<std::string, std::string> injected_environment(const AgentHarness& harness,
                                                        const std::string& root,
                                                        const McpEndpoint& server, bool over_http);
// What the application writes into the settings of an agent.
Json injection(const AgentHarness& harness, const std::string& root, const McpEndpoint& server,
               bool over_http);

}  // namespace brask
