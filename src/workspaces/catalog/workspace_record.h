// WorkspaceInfoDto: what the daemon knows of one workspace. It has the same form in the
// catalogue file and in answers to the application.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

// Whether that is the id of a workspace on another machine.
bool is_remote_workspace(const std::optional<std::string>& id);

struct WorkspaceInfoDto {
  std::string id;
  std::string name;
  std::string root_path;
  std::string workspace_type = "Other";
  std::string workspace_kind = "normal";
  bool is_available = true;
  std::optional<std::string> assistant_id;  // the first assistant has none
  std::optional<std::string> status;
  std::optional<std::string> harness_type;
  std::optional<std::string> harness_profile_dir;
  std::optional<std::string> harness_model_id;
  std::vector<std::string> languages;
  std::string opened_at;
  std::string last_accessed;
  std::optional<std::string> description;
  std::vector<std::string> tags;
  std::optional<Json> statistics;
  std::optional<Json> identity;
  std::optional<Json> worktree;
  std::vector<Json> related_paths;
  std::optional<Json> metadata;
  JsonObject others;

  bool is_assistant() const { return workspace_kind == "assistant"; }
  // Whether it stands for a directory on another machine.
  bool has_remote_identity() const;
  // The agent of another program that an assistant works with; nothing when that is our own engine.
  std::optional<std::string> external_agent() const;
  // Whether it is that of the Chief, who leads the other assistants.
  bool is_chief() const;

  bool operator==(const WorkspaceInfoDto&) const = default;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("name", it.name, required);
    f("rootPath", it.root_path, required);
    f("workspaceType", it.workspace_type);
    f("workspaceKind", it.workspace_kind);
    f("isAvailable", it.is_available);
    f("assistantId", it.assistant_id);
    f("status", it.status);
    f("harnessType", it.harness_type, alias("harness_type"));
    f("harnessProfileDir", it.harness_profile_dir, alias("harness_profile_dir"));
    f("harnessModelId", it.harness_model_id, alias("harness_model_id"));
    f("languages", it.languages);
    f("openedAt", it.opened_at, required);
    f("lastAccessed", it.last_accessed, required);
    f("description", it.description, null_when_absent);
    f("tags", it.tags);
    f("statistics", it.statistics, null_when_absent);
    f("identity", it.identity);
    f("worktree", it.worktree);
    f("relatedPaths", it.related_paths);
    f("metadata", it.metadata);
    f.others(it.others);
  }
};

}  // namespace brask
