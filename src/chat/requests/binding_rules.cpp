#include "chat/requests/binding_rules.h"

#include <algorithm>
#include <map>

#include "agent/tool_effects.h"
#include "agent/workspace/written_path.h"
#include "base/files/canonical_text.h"
#include "base/files/is_within.h"
#include "base/git/linked_tree.h"
#include "base/text/escaped.h"
#include "base/text/trim.h"
#include "settings/config/config_store.h"
#include "settings/config/global_config.h"
#include "workspaces/files/file_catalog.h"

namespace brask {

namespace {

using std::filesystem::path;

// The directory of a project as whoever works at a place has it: a working tree has its own.
path root_seen_from(const WorkingDirectory& place, const path& root) {
  const auto here = place.here();
  if (!here) return ownership_key(root.native());
  const path known = canonical_text(root);
  const auto tree = git_directories(canonical_text(*here));
  // The tree may lie in the project itself, and the project may be a linked one.
  const auto own = tree && !is_within(known, tree->top) ? git_directories(known) : std::nullopt;
  return own && own->is_of(tree->shared) ? seen_from(tree->top, known, own->top) : known;
}

bool is_about_files(std::string_view action) {
  using enum ToolEffect;
  const ToolEffect effect = effect_of(action);
  return reads_workspace(effect) || effect == edits || action == ReadPathIntent::tag ||
         action == WritePathIntent::tag || action == DeletePathIntent::tag;
}

// The rules of a project for somebody who works elsewhere: "db/*" is below its directory.
std::vector<PermissionRule> for_elsewhere(const std::vector<PermissionRule>& rules,
                                          const path& root) {
  const path directory = escaped(root.native(), "*?[]{}\\");
  std::vector<PermissionRule> all;
  for (const PermissionRule& rule : rules) {
    const std::string_view files = trim(rule.resource), action = trim(rule.action);
    const bool names_files = is_about_files(action);
    const bool is_whole = files.starts_with('/') || begins_at_home(files);
    if (!names_files || is_whole) all.push_back(rule);
    // One for several tools may mean either.
    if (is_whole || (!names_files && action.find('*') == action.npos)) continue;
    const path there = files.empty() || files == "*" ? directory : directory / files;
    all.push_back({rule.action, there.lexically_normal(), rule.effect});
  }
  return all;
}

// Where a directory of another machine lies at the end of all links: by that name the user may have
// rules for it.
std::string real_directory(const FileRouting& files, const std::string& connection,
                           const std::string& directory) {
  try {
    const auto machine = files.machine_of({{"connectionId", connection}, {"path", directory}});
    return machine ? machine->real_paths({directory}).front() : directory;
  } catch (const Failure&) {
    return directory;  // what can't be asked runs no tool either
  }
}

}  // namespace

PermissionRuleLists BindingRules::of(std::string_view agent, const WorkPlace& place,
                                     const std::string& session) const {
  std::map<std::string, path> roots;  // by the ids under which the user may have rules for them
  const auto add_around = [&](const std::string& machine, const std::string& directory) {
    // The user may have rules for the project by another way to the same machine.
    for (const std::string& way : files_.ways_to_machine_of(machine)) {
      for (const auto& [id, root] : files_.workspaces_around(way, directory)) {
        roots.emplace(id, root);
      }
    }
  };
  const auto add = [&](const std::string& machine, const Project& project) {
    roots.emplace(project.id, project.root);
    add_around(machine, project.root);
  };
  if (place.assistant) roots.emplace(place.assistant->id, place.root.text);
  const auto here = place.root.here();
  const path directory = here ? canonical_text(*here) : place.root.text;
  add_around(place.connection, directory);
  // The user may have opened a working tree from which we have made this one.
  for (const path& from : here ? made_from(directory) : std::vector<path>()) add_around("", from);
  add(place.connection, place.project);
  // Every call of a tool would wait for the machine, and most people have no such rules.
  const auto projects = permissions_.get();
  const bool has_rules = std::ranges::any_of(
      projects->projects, [](const auto& project) { return !project.second.rules.empty(); });
  if (!place.connection.empty() && has_rules) {
    add_around(place.connection, real_directory(files_, place.connection, place.root.text));
  }
  if (place.assistant && orders && !session.empty()) {
    for (const std::string& project : orders(session)) add("", project_of(workspaces_, project));
  }

  PermissionRuleLists lists = {config_.config()->permission_rules.of(agent)};
  for (const auto& [id, root] : roots) {
    auto rules = strict_rules(permissions_, id);
    if (rules.empty()) continue;
    const path there = root_seen_from(place.root, root);
    const bool is_there = there == root_seen_from(place.root, place.root.text);
    lists.push_back(is_there ? std::move(rules) : for_elsewhere(rules, there));
  }
  return lists;
}

PermissionRuleLists BindingRules::of(std::string_view agent, const path& directory,
                                     const std::string& session) const {
  WorkPlace place{.root = directory, .project = project_of(workspaces_, directory)};
  place.assistant = workspaces_.find_workspace_any(place.project.id);
  if (place.assistant && !place.assistant->is_assistant()) place.assistant.reset();
  return of(agent, place, session);
}

}  // namespace brask
