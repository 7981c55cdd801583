// WorkspaceCatalog: all known workspaces, and which of them are opened, current and recent.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"
#include "workspaces/catalog/workspace_record.h"

namespace brask {

// The document "workspace_data.json". The lists hold ids; each id has its record in
// `workspaces`.
struct WorkspaceCatalog {
  std::uint32_t format_version = 1;
  std::string product_id = "brask";
  std::map<std::string, WorkspaceInfoDto> workspaces;
  std::vector<std::string> opened_workspace_ids;  // in the order they were opened
  std::optional<std::string> current_workspace_id;
  std::vector<std::string> recent_workspaces;  // both with the latest first
  std::vector<std::string> recent_assistant_workspaces;
  std::optional<Json> primary_assistant_key;
  std::uint64_t assistant_name_sequence = 0;
  // Their directories are still there, and aren't to be found again.
  std::vector<std::string> deleted_assistants;
  // Where workspaces were before they were moved, with their ids.
  std::map<std::string, std::string> left_places;
  std::string saved_at;
  JsonObject others;

  // Brings everything in line with what this version knows.
  void repair();

  const WorkspaceInfoDto* find(const std::string& id) const;
  WorkspaceInfoDto* find(const std::string& id);
  const WorkspaceInfoDto* current() const;
  // Without the ids that have no record.
  std::vector<const WorkspaceInfoDto*> opened() const;
  std::vector<const WorkspaceInfoDto*> recent() const;
  // The latest used first, then those that never were in the list.
  std::vector<const WorkspaceInfoDto*> assistants() const;
  // The assistant that the application shows first.
  const WorkspaceInfoDto* primary_assistant() const;

  bool is_opened(const std::string& id) const;
  // These change the lists, not the records.
  void add_opened(const std::string& id);
  void record_recent(const std::string& id);
  void make_current(const std::string& id);   // also recent
  void remove_opened(const std::string& id);  // what was opened first takes its place
  // Removes the record and all that names it.
  void forget(const std::string& id);

  bool operator==(const WorkspaceCatalog&) const = default;

  static void fields(auto& f, auto& it) {
    f("format_version", it.format_version);
    f("product_id", it.product_id);
    f("workspaces", it.workspaces);
    f("opened_workspace_ids", it.opened_workspace_ids, alias("openedIds"));
    f("current_workspace_id", it.current_workspace_id, alias("activeId"), null_when_absent);
    f("recent_workspaces", it.recent_workspaces, alias("recentIds"));
    f("recent_assistant_workspaces", it.recent_assistant_workspaces);
    f("primary_assistant_key", it.primary_assistant_key, null_when_absent);
    f("assistant_name_sequence", it.assistant_name_sequence);
    f("deleted_assistants", it.deleted_assistants, omit_if(it.deleted_assistants.empty()));
    f("left_places", it.left_places, omit_if(it.left_places.empty()));
    f("saved_at", it.saved_at);
    f.others(it.others);
  }
};

// Whether a `primary_assistant_key` means that workspace.
bool matches_primary_assistant_key(const Json& key, const WorkspaceInfoDto& workspace);

// Now, as the catalogue notes it: "2024-05-01T09:03:07Z".
std::string current_iso8601_utc();

// A path as it is compared: doubled and trailing slashes and "." don't count.
std::string workspace_path_key(std::string_view path);

}  // namespace brask
