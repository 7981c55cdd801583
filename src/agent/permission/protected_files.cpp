#include "agent/permission/protected_files.h"

#include <algorithm>

#include "agent/permission/surroundings.h"
#include "agent/workspace/local_workspace.h"
#include "agent/workspace/written_path.h"
#include "base/files/is_within.h"
#include "base/git/run_git.h"
#include "base/text/trim.h"

namespace brask {

namespace {

using std::filesystem::path;

constexpr std::string_view kChanging[] = {"Write", "Edit", "Delete"};

std::vector<PermissionIntent> change_of(std::string_view tool, const path& file) {
  if (tool == "Delete") return {DeletePathIntent{file}};
  return {WritePathIntent{file}};
}

}  // namespace

std::vector<std::string> protected_files(const PermissionRuleLists& rules, const path& top) {
  constexpr std::size_t kMost = 1'000;
  std::vector<std::string> places;
  PermissionRuleLists lists = about_certain_files(rules);
  for (const auto& list : lists) {
    for (const PermissionRule& rule : list) {
      const bool protects = std::ranges::any_of(kChanging, [&](std::string_view tool) {
        return has_rules_about({rule}, tool, change_of(tool, "x")[0], true);
      });
      const path named = written_path(top, std::string(trim(rule.resource))).lexically_normal();
      if (!protects || means_all(rule.resource) || !is_within(named, top)) continue;
      // Git knows no braces.
      const std::string place = named.lexically_relative(top);
      places.push_back(place.find('{') == place.npos ? place : ".");
    }
  }
  std::vector<std::string> files;
  if (places.empty()) return files;
  std::vector<std::string> question = {"ls-files",           "-z", "--others", "--ignored",
                                       "--exclude-standard", "--"};
  question.insert(question.end(), places.begin(), places.end());
  const std::string found = surroundings_here().git(top, std::move(question)).value_or("");
  RealPaths paths(std::make_shared<LocalWorkspacePort>(top));
  for (const std::string_view file : split_records(found)) {
    const bool is_protected = std::ranges::any_of(kChanging, [&](std::string_view tool) {
      return effect_of(lists, tool, change_of(tool, top / file), paths)
                 .value_or(PermissionEffect::allow) != PermissionEffect::allow;
    });
    if (is_protected) files.emplace_back(file);
    if (files.size() == kMost) break;
  }
  return files;
}

}  // namespace brask
