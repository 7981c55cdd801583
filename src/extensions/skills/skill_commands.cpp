/*
 * Answers requests about skills with JSON or a text. Each call gets a Place of its own, through
 * which a handler searches for skills afresh, so that keys from the caller are looked up in what
 * is there now. Switches are changed through SkillSwitches, while folders are added and removed by
 * functions that get a checked request. After a change has succeeded the handler emits an event; a
 * Failure on the way leaves the event out.
 */
#include <algorithm>
#include <set>

#include "base/files/canonical_text.h"
#include "base/json/texts_in.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "extensions/commands.h"
#include "extensions/extension_call.h"
#include "extensions/project_roots.h"
#include "extensions/skills/find_skills.h"
#include "extensions/skills/skill_document.h"
#include "extensions/skills/skill_folder.h"
#include "extensions/skills/skill_import.h"
#include "extensions/skills/skill_names.h"
#include "extensions/skills/skill_switches.h"
#include "settings/config/config_store.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// What a handler needs for one call. Nothing is kept between calls of find(): each searches again,
// so a handler calls it once and stays with that list.
struct Place : ExtensionCall {
  FoundSkills find() const { return find_skills(places, project()); }
  SkillSwitches switches() const { return {settings, project()}; }
};

// Called after the change is made, so that a listener who asks again at once gets the new state.
void tell_change(const Call& call, const char* action, Json about) {
  about.set("action", action);
  call.events().emit("extensions://skills-changed", std::move(about));
}

// Anything but a plain true counts as no, a missing value too.
bool wants_diagnostics(const Call& call) {
  return call.value("includeDiagnostics", "include_diagnostics").boolean() == true;
}

// Points into the given list, or is null when no skill has the key. The list has to outlive the
// pointer, which is why callers keep what find() returns in a variable.
const SkillInfo* skill_with_key(const std::vector<SkillInfo>& skills, const std::string& key) {
  const auto found = std::ranges::find(skills, key, &SkillInfo::key);
  return found == skills.end() ? nullptr : &*found;
}

// The shape of the answer depends on the request: a bare array, or with diagnostics an object that
// has this array under "skills".
Json get_skill_configs(const Call& call, const Place& place) {
  const FoundSkills found = place.find();
  if (!wants_diagnostics(call)) return to_json(found.skills);
  return {{"skills", to_json(found.skills)},
          {"diagnostics", found.diagnostics},
          {"importOperationsVersion", 3}};
}

// Has three shapes: the states alone, an object with diagnostics, and that object with counts for
// several modes. The counts need both the wish for diagnostics and an array of modes.
Json get_mode_skill_configs(const Call& call, const Place& place) {
  const std::string mode = call.filled_text("modeId", "mode_id");
  const FoundSkills found = place.find();
  const SkillSwitches switches = place.switches();
  Json skills = switches.states(mode, found.skills);
  if (!wants_diagnostics(call)) return skills;
  Json answer = {{"skills", std::move(skills)}, {"diagnostics", found.diagnostics}};
  const Json& summary = call.value("summaryModeIds", "summary_mode_ids");
  if (!summary.array()) return answer;
  std::vector<std::string> modes = texts_in(summary);
  // The mode asked for is counted even if the caller's list is empty or leaves it out.
  modes.push_back(mode);
  JsonObject counts;
  for (const auto& [id, count] : switches.count_enabled(modes, found.skills)) counts.set(id, count);
  answer.set("enabledSkillCounts", std::move(counts));
  answer.set("skillCountsVersion", 1);
  return answer;
}

Json set_global_skill_disabled(const Call& call, const Place& place) {
  const std::string key = call.filled_text("skillKey", "skill_key");
  const bool disabled = call.flag("disabled");
  // The search is needed for the skill's level, which set_disabled() takes beside the key. An
  // unknown key fails here, before anything is changed.
  const FoundSkills found = place.find();
  const SkillInfo* skill = skill_with_key(found.skills, key);
  if (!skill) throw Failure(fill_in("Skill '{}' was not found", key));
  SkillSwitches switches = place.switches();
  switches.set_disabled(skill->level, key, disabled, call.events());
  tell_change(call, "set_global_disabled", {{"skillKey", key}, {"disabled", disabled}});
  return switches.global_settings();
}

Json set_mode_skill_disabled(const Call& call, const Place& place) {
  const std::string mode = call.filled_text("modeId", "mode_id");
  const std::string key = call.filled_text("skillKey", "skill_key");
  const bool disabled = call.flag("disabled");
  // The level is read off the key and no search is made, so a skill that can't be found just now
  // can be switched too. "user::a" belongs to the user, "project::a" to the project, and any other
  // beginning is refused.
  const bool is_users = key.starts_with("user::");
  if (!is_users && !key.starts_with("project::")) {
    throw Failure(fill_in("Unsupported skill key '{}'", key));
  }
  place.switches().set_disabled_in_mode(
      mode, is_users ? SkillLocation::user : SkillLocation::project, key, disabled, call.events());
  tell_change(call, "set_mode_disabled",
              {{"modeId", mode}, {"skillKey", key}, {"disabled", disabled}});
  return fill_in("Mode '{}' skill '{}' updated successfully", mode, key);
}

// Checks all keys before it writes, so one unknown key leaves the selection as it was. An empty
// array is accepted and passes on an empty set.
Json replace_mode_skill_selection(const Call& call, const Place& place) {
  const std::string mode = call.filled_text("modeId", "mode_id");
  const Json& wanted = call.value("enabledSkillKeys", "enabled_skill_keys");
  if (!wanted.array()) throw Failure("Missing 'enabledSkillKeys' parameter");
  const FoundSkills found = place.find();
  std::set<std::string> keys;
  std::string unknown;
  for (const std::string& text : texts_in(wanted)) {
    const std::string key(trim(text));
    // Skips blank and repeated keys. Of " user::a ", "user::a" and "" one key remains, and an
    // unknown key that is given twice is named once in the failure.
    if (key.empty() || !keys.insert(key).second) continue;
    if (!skill_with_key(found.skills, key)) unknown += (unknown.empty() ? "" : ", ") + key;
  }
  if (!unknown.empty()) {
    throw Failure(fill_in("Unknown skill keys for mode '{}': {}", mode, unknown));
  }
  place.switches().select_in_mode(mode, found.skills, keys, call.events());
  tell_change(call, "replace_mode_selection", {{"modeId", mode}});
  return fill_in("Mode '{}' skill selection updated successfully", mode);
}

Json reset_mode_skill_selection(const Call& call, const Place& place) {
  const std::string mode = call.filled_text("modeId", "mode_id");
  place.switches().reset_mode(mode, call.events());
  tell_change(call, "reset_mode_selection", {{"modeId", mode}});
  return fill_in("Mode '{}' skill selection reset successfully", mode);
}

// What is in a folder that the user points at.
Json validate_folder(const fs::path& path) {
  // A refusal is an ordinary answer here and no Failure. It has the same four fields as a success,
  // so the caller reads both alike.
  const auto refuse = [](const std::string& why) -> Json {
    return {{"valid", false}, {"name", nullptr}, {"description", nullptr}, {"error", why}};
  };
  std::error_code error;
  // Follows links, so a link to a directory is accepted as one.
  const auto status = fs::status(path, error);
  if (!fs::exists(status)) return refuse("Path does not exist");
  if (!fs::is_directory(status)) return refuse("Path is not a directory");
  // This test follows links but read_regular_text() doesn't: a SKILL.md that is a link passes here
  // and is refused as unreadable below.
  if (!fs::is_regular_file(path / "SKILL.md", error)) {
    return refuse("Directory is missing SKILL.md file");
  }
  std::string text;
  try {
    text = read_regular_text(path / "SKILL.md", kLargestSkillDocument);
  } catch (const Failure& failure) {
    return refuse(std::string("Failed to read SKILL.md: ") + failure.what());
  }
  try {
    const SkillDocument document = parse_skill_markdown(text);
    return {{"valid", true},
            {"name", document.name},
            {"description", document.description},
            {"error", nullptr}};
  } catch (const Failure& failure) {
    return refuse(failure.what());
  }
}

// Without a source key the folder is judged by itself. With one, the path has to be that of the
// skill found under the key, and the answer adds a preview. Its fingerprint is what add_skill()
// takes as "expectedSourceFingerprint".
Json validate_skill_path(const Call& call, const Place& place) {
  const std::string path = call.filled_text("path");
  const auto key = call.optional_filled_text("sourceKey", "source_key");
  if (!key) return validate_folder(path);
  const FoundSkills found = place.find();
  const SkillInfo* skill = skill_with_key(found.skills, *key);
  if (!skill) throw Failure(kStaleSkill);
  if (skill->path != canonical_text(path)) {
    throw Failure("External Skill path does not match the selected source");
  }
  const auto [fingerprint, file_count] = fingerprint_skill_folder(path);
  return {{"valid", true},
          {"name", skill->name},
          {"description", skill->description},
          {"error", nullptr},
          {"importPreview",
           {{"fingerprint", fingerprint},
            {"fileCount", file_count},
            {"name", skill->name},
            {"description", skill->description}}}};
}

// A text as it stands. Blank ones, and anything else, mean nothing good.
std::optional<std::string> exact_text(const Call& call, const char* name, const char* older_name) {
  const Json& value = call.value(name, older_name);
  // Missing is allowed, but a value that is there and can't be used fails. Going on without it
  // would silently drop a condition that the caller has set.
  if (value.is_null()) return std::nullopt;
  if (!trimmed_text(value)) throw Failure(fill_in("Invalid {}", name));
  // Not trimmed, though the test above trims: " a" stays " a".
  return std::string(*value.text());
}

// The skill of another tool that has the key, and lies there.
SkillInfo import_source(const Place& place, const std::string& key, const fs::path& source) {
  const FoundSkills found = place.find();
  const SkillInfo* skill = skill_with_key(found.skills, key);
  std::error_code error;
  // A skill that is built in, or has this source id, can't be imported. It gets the same text as a
  // key that is gone.
  if (!skill || skill->is_builtin || skill->source_id == "marivex") throw Failure(kStaleSkill);
  // The caller has resolved its path already. With both resolved, a link on the way to either
  // doesn't make them differ.
  const fs::path path = fs::canonical(skill->path, error);
  if (error) throw Failure(kStaleSkill);
  if (path != source) {
    throw Failure("External Skill path does not match the selected source");
  }
  return *skill;
}

// Gathers a NewSkill and checks it piece by piece; nothing is written before the call of
// brask::add_skill(). With a source key it imports a skill that was found under that key, without
// one it adds any folder.
Json add_skill(const Call& call, const Place& place) {
  const fs::path given = call.filled_text("sourcePath", "source_path");
  const std::string level = call.optional_filled_text("level").value_or("user");
  if (level != "user" && level != "project") throw Failure("Invalid Skill target scope");
  const auto key = exact_text(call, "sourceKey", "source_key");
  const auto name = exact_text(call, "targetName", "target_name");
  NewSkill wanted{
      .level = level == "user" ? SkillLocation::user : SkillLocation::project,
      .fingerprint = exact_text(call, "expectedSourceFingerprint", "expected_source_fingerprint")};
  // A name or a fingerprint from the caller refers to a certain source, so neither is taken
  // without the key that says which.
  if (!key && (name || wanted.fingerprint)) {
    throw Failure("Reviewed or renamed Skill imports require their source identity");
  }
  // A path that ends with a slash has no filename. For "/a/tool/" the parent "/a/tool" is taken,
  // which gives "tool".
  const fs::path folder = given.has_filename() ? given : given.parent_path();
  // Taken from the path as given, before links are resolved: a link "tool" to "/x/v2" is added as
  // "tool", not "v2".
  wanted.folder_name = name.value_or(folder.filename());
  if (wanted.folder_name.empty()) throw Failure("Unable to get folder name");
  try {
    validate_slug(wanted.folder_name);
  } catch (const Failure&) {
    throw Failure(fill_in("Invalid skill folder name '{}'", wanted.folder_name));
  }
  std::error_code error;
  // Fails for a path that doesn't exist. import_source() relies on this resolved form.
  wanted.source = fs::canonical(given, error);
  if (error) throw Failure("Invalid Skill source: " + error.message());
  if (key) wanted.origin = import_source(place, *key, wanted.source);
  wanted.base = place.places.user_root;
  if (wanted.level == SkillLocation::project) {
    const auto project = place.project();
    if (!project) throw Failure("No workspace open, cannot add project-level Skill");
    wanted.base = *project;
  }

  // The qualified name means the function of the namespace itself and not this handler.
  const AddedSkill added = brask::add_skill(wanted);
  tell_change(call, key ? "import" : "add",
              {{"name", added.name}, {"level", level}, {"path", canonical_text(added.folder)}});
  return key ? "External Skill imported successfully"
             : fill_in("Skill '{}' added successfully", added.name);
}

Json delete_skill(const Call& call, const Place& place) {
  const std::string key = call.filled_text("skillKey", "skill_key");
  const auto import_id = exact_text(call, "expectedImportId", "expected_import_id");
  const FoundSkills found = place.find();
  const SkillInfo* skill = skill_with_key(found.skills, key);
  if (!skill) throw Failure(fill_in("Skill '{}' not found", key));
  // The list was made before the removal and isn't changed by it, so the name is still at hand for
  // the event and the answer.
  remove_skill(*skill, import_id);
  tell_change(call, "delete", {{"skillKey", key}, {"name", skill->name}});
  return fill_in("Skill '{}' deleted successfully", skill->name);
}

Json get_skill(const Call& call, const Place& place) {
  auto key = call.optional_filled_text("skillKey", "skill_key");
  // The second choice also takes a name, under either parameter.
  if (!key) key = call.optional_filled_text("key", "name");
  if (!key) throw Failure("Missing 'skillKey' parameter");
  const FoundSkills found = place.find();
  // A key has to match exactly, a name in any case. The first that fits either way is taken, so
  // among skills of the same name the order of the list decides.
  const auto skill = std::ranges::find_if(found.skills, [&](const SkillInfo& it) {
    return it.key == *key || equal_ignoring_case(it.name, *key);
  });
  if (skill == found.skills.end()) throw Failure(fill_in("Skill '{}' not found", *key));
  Json answer = to_json(*skill);
  try {
    answer.set("content",
               read_regular_text(fs::path(skill->path) / "SKILL.md", kLargestSkillDocument));
  } catch (const Failure&) {
    answer.set("content", "");  // it may have gone just now
  }
  return answer;
}

}  // namespace

void add_skill_commands(Router& router, ConfigStore& settings, const UserPlaces& places,
                        const ProjectRoots& projects) {
  // "add_skill" means two functions here, and the type of "run" picks the handler.
  // saves("settings") stands with the commands that change switches.
  constexpr struct {
    const char* name;
    Json (*run)(const Call&, const Place&);
    Taking taking = {};
  } kCommands[] = {
      {"get_skill_configs", get_skill_configs},
      {"get_mode_skill_configs", get_mode_skill_configs},
      {"get_global_skill_settings",
       [](const Call&, const Place& place) { return place.switches().global_settings(); }},
      {"set_global_skill_disabled", set_global_skill_disabled, saves("settings")},
      {"set_mode_skill_disabled", set_mode_skill_disabled, saves("settings")},
      {"replace_mode_skill_selection", replace_mode_skill_selection, saves("settings")},
      {"reset_mode_skill_selection", reset_mode_skill_selection, saves("settings")},
      {"validate_skill_path", validate_skill_path},
      {"add_skill", add_skill},
      {"delete_skill", delete_skill},
      {"get_skill", get_skill},
  };
  for (const auto& it : kCommands) {
    // The three references are kept in the router's handlers and have to live as long as those.
    // "run" is copied, because the table ends with this function.
    router.add(it.name, it.taking, [&settings, &places, &projects, run = it.run](Call& call) {
      return run(call, {{settings, places, projects, call}});
    });
  }
}

}  // namespace brask
