#include "external_agents/agents/antigravity.h"

#include <algorithm>
#include <chrono>
#include <set>

#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/semantic_version.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "external_agents/client/agent_failure.h"

namespace brask {

namespace {

constexpr std::string_view kOldest = "1.5.5";
constexpr std::array kSkillRoots = {".gemini/skills", ".agents/skills", "antigravity-cli/skills"};

// The names of the skills that it finds, wherever they lie.
std::set<std::string> find_skills(const AcpClientConfig& config, const CommandTarget& machine,
                                  const std::string& directory) {
  constexpr auto kPatience = std::chrono::seconds(5);
  const std::string home = config.gemini_dir ? shell_quote(*config.gemini_dir) : "~/.gemini";
  const Output found = machine.run(
      fill_in("cd {} && for skill in {}/*/SKILL.md {}/*/SKILL.md {}/{}/*/SKILL.md; do\n"
              "  [ -f \"$skill\" ] && skill=${skill%/*} && echo \"${skill##*/}\"\n"
              "done; :",
              shell_quote(directory), kSkillRoots[0], kSkillRoots[1], home, kSkillRoots[2]),
      "", kPatience);
  if (!found.status.success()) throw Failure(found.errors);
  std::set<std::string> names;
  for (const std::string_view name : split_lines(found.text)) names.emplace(name);
  return names;
}

}  // namespace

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

void run_beside_chats(Command& command) {
  drop_google_keys(command);
  command.environment["AGY_CLI_DISABLE_AUTO_UPDATE"] = "true";
  // So it takes the user for one who sits at another machine.
  std::string& connection = command.environment["SSH_CONNECTION"];
  if (is_blank(connection)) connection = "127.0.0.1 0 127.0.0.1 0";
}

Json antigravity_capabilities(std::string_view version) {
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
  return {{"promptSteering", true}, {"fullModelList", true}};
}

JsonObject greet_antigravity(const acp::InitializeResponse& answer, const AcpClientConfig& config,
                             const CommandTarget& machine, const std::string& directory) {
  constexpr const char* kName = "Antigravity ACP Server";
  const auto refuse = [](const std::string& why) {
    throw AgentFailure(AgentFault::configuration, why);
  };
  if (!answer.agent_info || answer.agent_info->name != kName) {
    refuse(fill_in(
        "Expected {} from `agy acp`. Verify the configured executable is Google Antigravity "
        "CLI {} or newer.",
        kName, kOldest));
  }
  if (answer.protocol_version != acp::kProtocolVersion) {
    refuse("Antigravity did not negotiate ACP protocol version 1.");
  }
  JsonObject told;
  try {
    told.set("antigravityCapabilities", antigravity_capabilities(answer.agent_info->version));
  } catch (const Failure& failure) {
    refuse(failure.what());
  }
  told.set("antigravitySkillRoots", JsonArray(kSkillRoots.begin(), kSkillRoots.end()));
  try {
    const auto skills = find_skills(config, machine, directory);
    told.set("antigravitySkills", JsonArray(skills.begin(), skills.end()));
  } catch (const Failure& failure) {
    log(LogLevel::debug, "acp",
        fill_in("Antigravity skill discovery did not complete: {}", failure.what()));
  }
  return told;
}

}  // namespace brask
