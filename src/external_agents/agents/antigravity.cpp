#include "external_agents/agents/antigravity.h"

#include <algorithm>

#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/semantic_version.h"
#include "base/text/trim.h"
#include "external_agents/client/agent_failure.h"

namespace brask {

template struct RecordCode<AntigravityCapabilities>;

bool is_antigravity(std::string_view client_id, std::string_view command) {
  const std::string_view program = command.substr(command.find_last_of("/\\") + 1);
  return client_id == "antigravity" || program == "agy" || program == "agy.exe";
}

std::vector<std::string> antigravity_arguments(const AcpClientConfig& config) {
  const auto refuse = [](const char* why) { throw AgentFailure(AgentFault::configuration, why); };
  for (const std::string& argument : config.args) {
    const std::string_view option = std::string_view(argument).substr(0, argument.find('='));
    const auto is = [&](auto... names) { return ((option == names) || ...); };
    if (is("--gemini-dir", "--gemini_dir", "-gemini-dir", "-gemini_dir")) {
      refuse(
          "Set Antigravity's geminiDir in the ACP client config instead of passing --gemini-dir in "
          "args.");
    }
    if (is("--dangerously-skip-permissions", "-dangerously-skip-permissions")) {
      refuse(
          "Remove --dangerously-skip-permissions from Antigravity args and use permissionMode: "
          "allow_once instead, so questions still reach the user.");
    }
  }
  if (config.gemini_dir && is_blank(*config.gemini_dir)) {
    refuse("Antigravity geminiDir cannot be empty.");
  }
  std::vector<std::string> arguments = config.args;
  if (config.gemini_dir) {
    arguments.insert(arguments.end(), {"--gemini-dir", *config.gemini_dir});
  }
  return arguments;
}

bool is_google_key(std::string_view variable) {
  return std::ranges::any_of(kGoogleKeys,
                             [&](auto key) { return equal_ignoring_case(variable, key); });
}

void drop_google_keys(Command& command) {
  Environment all = command.inherit_environment ? own_environment() : Environment();
  for (auto& [name, value] : command.environment) all.insert_or_assign(name, std::move(value));
  std::erase_if(all, [](const auto& it) { return is_google_key(it.first); });
  command.environment = std::move(all);
  command.inherit_environment = false;
}

AntigravityCapabilities antigravity_capabilities(std::string_view version) {
  constexpr std::string_view kOldest = "1.5.5";
  constexpr std::string_view kPrefix = "agy_acp_server_";
  version = trim(version);
  version.remove_prefix(version.starts_with(kPrefix) ? kPrefix.size() : version.starts_with('v'));
  const auto parsed = SemanticVersion::parse(version);
  if (!parsed) {
    throw Failure(
        fill_in("Antigravity reported an invalid version ({}). Install agy {} or newer "
                "and verify `agy --version`.",
                write_json(version), kOldest));
  }
  if (*parsed < *SemanticVersion::parse(kOldest)) {
    throw Failure(
        fill_in("Antigravity {} is too old. Upgrade agy to {} or newer for isolated "
                "credentials.",
                version, kOldest));
  }
  return {.prompt_steering = true, .full_model_list = true};
}

}  // namespace brask
