/*
 * Registers the commands that search marketplaces and install from them, and turns their
 * parameters into calls of search_skill_markets and install_skill. Both ways of searching share
 * one function and differ in what a missing query means. Installing picks the target directory
 * from the level and tells listeners once the skill is in place. The handlers keep references to
 * the settings, places and projects, which must therefore outlive the router.
 */
#include <algorithm>

#include "base/text/ascii.h"
#include "extensions/commands.h"
#include "extensions/project_roots.h"
#include "extensions/skills/market/install_skill.h"
#include "extensions/skills/market/skill_market.h"
#include "extensions/user_places.h"
#include "settings/config/config_store.h"
#include "settings/config/global_config.h"
#include "settings/managed_runtimes.h"

namespace brask {

namespace {

Json search(const Call& call, const ConfigStore& settings,
            const std::optional<std::string>& query) {
  constexpr std::uint64_t kUsual = 12, kMost = 500;
  const auto limit = call.params()["limit"].natural();
  // No limit, or one above 32 bits, gives 12. Anything else is held between 1 and 500, so 0
  // becomes 1 and 1000 becomes 500.
  const SkillMarketResults results = search_skill_markets(
      settings.config()->app.skill_market, query,
      std::clamp<std::uint64_t>(limit && *limit <= UINT32_MAX ? *limit : kUsual, 1, kMost));
  if (call.value("includeDiagnostics", "include_diagnostics").boolean() == true) {
    return to_json(results);
  }
  std::string faults;
  for (const std::string& fault : results.source_errors) {
    faults += (faults.empty() ? "" : "\n") + fault;
  }
  // A bare list has no place for faults, so a single failing source fails the call, even when
  // others have found skills.
  if (!faults.empty()) throw Failure(faults);
  return to_json(results)["skills"];
}

// The directory of the project that the call names, or else of the open one.
std::filesystem::path project_of(const Call& call, const ProjectRoots& projects) {
  const bool is_named = ProjectRoots::is_named(call);
  bool is_remote = false;
  try {
    const auto project = is_named ? projects.of(call) : projects.current();
    if (project) return *project;
    // A named project that yields no directory is taken as a remote one. When of() throws, this
    // stays false and the other message is given.
    is_remote = is_named;
  } catch (const Failure&) {
    // A workspace that can't be found counts as none.
  }
  throw Failure(is_remote ? "Downloading project skills into remote workspaces is not supported yet"
                          : "No workspace open, cannot add project-level Skill");
}

Json download(const Call& call, const ConfigStore& settings, const UserPlaces& places,
              const ProjectRoots& projects, const ManagedRuntimes& runtimes) {
  const auto package = first_text(call.params(), {"package", "packageId", "package_id"});
  if (!package) throw Failure("Missing 'package' parameter");
  const std::string level = to_lower(first_text(call.params(), {"level"}).value_or("project"));
  if (level != "user" && level != "project") throw Failure("Invalid Skill installation level");
  std::filesystem::path directory = places.user_root / "skills";
  if (level == "project") {
    directory = project_of(call, projects);
    // The check is on the project's own directory, before the folder for skills is added.
    projects.require(directory);
    directory /= ".brask/skills";
  }
  const InstalledSkill installed = install_skill(
      *package, directory, level == "user" ? SkillLocation::user : SkillLocation::project,
      settings.config()->app.skill_market, runtimes);
  // A failed installation has thrown by now, so listeners hear only of skills that are in place.
  const JsonArray skills = {installed.name};
  call.events().emit("extensions://skills-changed",
                     {{"installedSkills", skills}, {"package", installed.package}});
  return {{"package", installed.package},
          {"level", level},
          {"installedSkills", skills},
          {"output", installed.output}};
}

}  // namespace

void add_skill_market_commands(Router& router, const ConfigStore& settings,
                               const UserPlaces& places, const ProjectRoots& projects,
                               const ManagedRuntimes& runtimes) {
  // A missing query is passed on as none, and each kind of marketplace then gets its own default.
  router.add("list_skill_market", [&](Call& call) {
    return search(call, settings, trimmed_text(call.params()["query"]));
  });
  router.add("search_skill_market", [&](Call& call) {
    const auto query = trimmed_text(call.params()["query"]);
    // Without a query no marketplace is asked, but the empty answer still has the shape that the
    // caller chose.
    if (query) return search(call, settings, query);
    const bool with_faults =
        call.value("includeDiagnostics", "include_diagnostics").boolean() == true;
    return with_faults ? to_json(SkillMarketResults()) : Json(JsonArray());
  });
  // They come in the language that their makers have written them in.
  router.add("localize_skills_metadata", [](Call& call) {
    const Json& skills = call.params()["skills"];
    return Json{
        {"items", skills.array() ? skills : Json(JsonArray())},
        {"locale", call.optional_filled_text("targetLocale", "target_locale").value_or("en-US")}};
  });
  // `runtimes` is copied, unlike the others, so the caller may pass a temporary.
  router.add("download_skill_market", [&settings, &places, &projects, runtimes](Call& call) {
    return download(call, settings, places, projects, runtimes);
  });
}

}  // namespace brask
