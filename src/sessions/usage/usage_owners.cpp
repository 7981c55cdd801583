/*
 * Finds out whom a session's usage belongs to when its origin doesn't say, by way of two maps.
 * refresh() reads the catalogue that leads from workspaces to assistants, and find_sessions()
 * reads the session directories that lead from sessions to workspaces. complete() looks into both
 * maps without touching a file, so it knows only what the other two have loaded before.
 */
#include "sessions/usage/usage_owners.h"

#include "base/files/readable_json.h"
#include "base/json/first_member.h"
#include "base/log/attempt.h"
#include "base/log/log.h"

namespace brask {

namespace fs = std::filesystem;

UsageOwners::UsageOwners(const StorageRoots& roots)
    : roots_(roots), catalogue_(roots.user_data_dir / "workspace_data.json") {}

bool UsageOwners::refresh() {
  std::optional<JsonFileStamp> stamp;
  // If no stamp can be taken, it stays empty. That equals the initial stamp_, so a first refresh()
  // then reports no change.
  attempt<Failure>("sessions", "", [&] { stamp = json_file_stamp(catalogue_); });
  if (stamp == stamp_) return false;
  // The stamp is older than the content read below, so a change between the two is noticed by the
  // next refresh().
  stamp_ = stamp;
  assistants_.clear();
  const Json catalogue = readable_json(catalogue_);
  if (const JsonObject* workspaces = catalogue["workspaces"].object()) {
    for (const auto& [id, workspace] : *workspaces) {
      if (auto assistant = filled_deciding_text(workspace, {"assistantId", "assistant_id"})) {
        assistants_.emplace(std::string_view(id), *std::move(assistant));
      }
    }
  }
  return true;
}

void UsageOwners::find_sessions(const std::set<std::string>& session_ids) {
  if (session_ids.empty()) return;
  for (const fs::path& directory : all_session_directories(roots_)) {
    std::error_code error;
    for (fs::directory_iterator entry(directory, error), end; !error && entry != end;
         entry.increment(error)) {
      const std::string id = entry->path().filename();
      if (!session_ids.contains(id)) continue;
      const Json metadata = readable_json(entry->path() / "metadata.json");
      const auto workspace = filled_deciding_text(metadata, {"workspaceId", "workspace_id"});
      // Metadata that names another session than its directory does proves nothing about this one.
      if (!workspace || deciding_text(metadata, {"sessionId", "session_id"}) != id) continue;
      const auto [known, is_new] = workspaces_.try_emplace(id, workspace);
      // Once emptied, the entry stays so: a further directory differs from nothing as well.
      if (!is_new && known->second != workspace) known->second.reset();
    }
    if (error) log_warning("sessions", "Usage ownership metadata unavailable: " + error.message());
  }
}

void UsageOwners::complete(UsageOrigin& origin) const {
  if (!origin.workspace_id) {
    const auto found = workspaces_.find(origin.session_id);
    if (found != workspaces_.end()) origin.workspace_id = found->second;
  }
  // This comes second because the workspace that was just filled in may lead to the assistant.
  if (!origin.assistant_id && origin.workspace_id) {
    const auto found = assistants_.find(*origin.workspace_id);
    if (found != assistants_.end()) origin.assistant_id = found->second;
  }
}

}  // namespace brask
