// CustomAgentDetail: an agent that a user has described in a file: a mode in which the main agent
// works, or a helper that it hands tasks to.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"

namespace brask {

struct CustomAgentDetail {
  std::string agent_id;
  std::string kind = "subagent";  // or "mode"
  std::string name;
  std::string description;
  std::string prompt;
  std::vector<std::string> tools;
  bool readonly = true;
  bool review = false;  // then it only reads, too
  std::string model;
  std::string path;
  std::string level;  // "user" or "project"
  std::vector<std::string> user_context_policy;

  // The application isn't told of the rest.
  bool model_is_explicit = false;  // and not just the usual one
  std::map<std::string, std::string> other_texts;
  std::map<std::string, std::vector<std::string>> other_lists;
  std::vector<std::string> left_out;  // tools that the user doesn't want in this mode

  bool is_mode() const { return kind == "mode"; }

  static void fields(auto& f, auto& it) {
    f("agentId", it.agent_id);
    f("kind", it.kind);
    f("name", it.name);
    f("description", it.description);
    f("prompt", it.prompt);
    f("tools", it.tools);
    f("readonly", it.readonly);
    f("review", it.review);
    f("model", it.model);
    f("path", it.path);
    f("level", it.level);
    f("userContextPolicy", it.user_context_policy);
  }
};

// Where the files of new agents go.
std::filesystem::path user_agents(const std::filesystem::path& user_root);
std::filesystem::path project_agents(const std::filesystem::path& project);

// The agents of the user, and then those of the project, each id once whatever the case of its
// letters. A file that describes none is passed over.
std::vector<CustomAgentDetail> scan_custom_agents(
    const std::filesystem::path& user_root, const std::optional<std::filesystem::path>& project);

// The content of the file that describes the agent.
std::string render_custom_agent_markdown(const CustomAgentDetail& agent);

// Whether an agent with these tools changes files or runs commands.
bool names_writing_tool(const std::vector<std::string>& tools);

// What an agent gets whose file doesn't say.
std::vector<std::string> default_tools_for_kind(std::string_view kind);
// The tools but for the others, by whatever names these go.
std::vector<std::string> tools_without(std::vector<std::string> tools,
                                       const std::vector<std::string>& others);
// What users could choose among earlier, for a mode. Such a choice says nothing about other tools.
std::vector<std::string> formerly_offered_tools();
// What somebody has left out who could choose among these: also what does the same by a newer tool.
std::vector<std::string> formerly_left_out(const std::vector<std::string>& chosen);
// The user's choice for this agent.
void choose_tools(CustomAgentDetail& agent, std::vector<std::string> tools);
std::vector<std::string> default_user_context_policy(std::string_view kind);
std::string default_model_for_kind(std::string_view kind);
// Whether the policy has the agent told what the project wants of those who work there.
bool wants_instructions(const std::vector<std::string>& user_context_policy);
// The policy without words that mean nothing.
std::vector<std::string> known_user_context_policy(std::vector<std::string> policy);

}  // namespace brask
