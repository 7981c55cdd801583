/*
 * Goes through a fixed list of directories and makes a SkillInfo of each folder with a readable
 * SKILL.md. The order of the list is the order of precedence: Scan collects the skills root by
 * root, drops folders and keys that it has met before, and at the end marks each later skill of
 * the same name as shadowed by the first. A document that can't be read or parsed becomes a
 * diagnostic, and the scan goes on. Only skills in our own directories are asked where they were
 * installed or imported from.
 */
#include "extensions/skills/find_skills.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/failure.h"
#include "base/files/canonical_text.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "extensions/skills/skill_document.h"
#include "extensions/skills/skill_folder.h"
#include "extensions/skills/skill_names.h"
#include "settings/secret_places.h"

namespace brask {

template struct RecordCode<SkillInfo>;

namespace {

namespace fs = std::filesystem;

// Of whom a directory is. We trust ours to hold what we have put there, so nothing in them, and on
// the way to them, may be a link.
enum class Owner { us, us_built_in, others };

// What the path of a root starts from. There may be no project and no home, and their roots are
// left out then.
enum class Base { project, user_root, home };

// The slot becomes part of a skill's key, so roots of one level that share a slot also share their
// keys. The two project roots with the slot marivex do: of a folder lint in both, only the one in
// .brask/skills is taken.
struct SkillScanRoot {
  Base base;
  const char* path;
  const char* slot;
  const char* source_id;
  const char* source_label;
  Owner owner = Owner::others;
};

// The first ones go before the others.
constexpr SkillScanRoot kRoots[] = {
    {Base::project, ".brask/skills", "marivex", "marivex", "Brask", Owner::us},
    {Base::project, ".marivex/skills", "marivex", "marivex", "Marivex", Owner::us},
    {Base::project, ".claude/skills", "claude", "claude-code", "Claude Code"},
    {Base::project, ".codex/skills", "codex", "codex", "Codex"},
    {Base::project, ".cursor/skills", "cursor", "cursor", "Cursor"},
    {Base::project, ".opencode/skills", "opencode", "opencode", "OpenCode"},
    {Base::project, ".agents/skills", "agents", "agent-skills", "Agent Skills"},
    {Base::project, ".dsh/skills", "dsh", "deepseek-harness", "DeepSeek Harness"},
    {Base::project, ".pi/skills", "pi", "pi", "PI"},
    {Base::user_root, "skills", "marivex", "marivex", "Brask", Owner::us},
    {Base::home, ".claude/skills", "home.claude", "claude-code", "Claude Code"},
    {Base::home, ".codex/skills", "home.codex", "codex", "Codex"},
    {Base::home, ".cursor/skills", "home.cursor", "cursor", "Cursor"},
    {Base::home, ".agents/skills", "home.agents", "agent-skills", "Agent Skills"},
    {Base::home, ".dsh/skills", "home.dsh", "deepseek-harness", "DeepSeek Harness"},
    {Base::home, ".pi/agent/skills", "home.pi", "pi", "PI"},
    {Base::user_root, "skills/.system", "marivex-system", "marivex", "Brask", Owner::us_built_in},
    {Base::home, ".opencode/skills", "home.opencode", "opencode", "OpenCode"},
};

// A new root in the home directory has to be entered in kSkillPlaces as well, or this doesn't
// compile.
static_assert(std::ranges::all_of(kRoots, [](const SkillScanRoot& root) {
  return root.base != Base::home ||
         std::ranges::find(kSkillPlaces, root.path) != kSkillPlaces.end();
}));

// Nothing when it can't be used.
std::optional<fs::path> directory_of(const SkillScanRoot& root, const fs::path& base) {
  // Other tools may have linked their directories to wherever they like, so these are taken as
  // they stand.
  if (root.owner == Owner::others) return base / root.path;
  std::error_code error;
  const bool is_clear = base.is_absolute() && std::ranges::find(base, "..") == base.end();
  if (!is_clear || !is_real_directory(base)) return std::nullopt;
  // Links above the base are resolved here. Those in root.path aren't, so that the check of the
  // chain still meets them.
  const fs::path directory = fs::canonical(base, error) / root.path;
  return !error && is_safe_real_directory_chain(directory) ? std::optional(directory)
                                                           : std::nullopt;
}

// A directory that is missing or can't be opened gives an empty list. Links to folders are
// included; look_at() sorts them out where they aren't allowed.
std::vector<fs::path> folders_in(const fs::path& directory) {
  std::vector<fs::path> folders;
  std::error_code error;
  fs::directory_iterator at(directory, error);
  for (; !error && at != fs::directory_iterator(); at.increment(error)) {
    // An error of its own, so that one entry that can't be examined doesn't end the loop.
    std::error_code unknown;
    if (at->is_directory(unknown)) folders.push_back(at->path());
  }
  // The system lists entries in no particular order, and of two skills with one name the first
  // wins, so without this the winner could change from scan to scan.
  std::ranges::sort(folders);
  return folders;
}

// Where an installed skill came from, as far as people know such places.
std::optional<std::string> installation_source_of(const std::string& id, const std::string& name) {
  const auto market = split_market_id(id);
  if (!market) return std::nullopt;
  // An id of this provider is given whole. Of any other, only the repository is given, and only if
  // the id ends with the skill's name: owner/repository@lint counts for a skill called lint, but
  // not for one called format.
  if (market->provider == "skillhub") return id;
  if (!id.ends_with("@" + name)) return std::nullopt;
  return std::string(repository_coordinate(market->item)->repository);
}

// Call look_into() in order of precedence, and take() once at the end, since it moves the results
// out.
class Scan {
 public:
  void look_into(const SkillScanRoot& root, const fs::path& base) {
    const auto directory = directory_of(root, base);
    if (!directory) return;
    for (const fs::path& folder : folders_in(*directory)) look_at(root, folder);
  }

  FoundSkills take() {
    // Names are compared in lower case, so Lint shadows lint. A third one points to the first as
    // well, not to the second. Shadowed skills stay in the list.
    std::map<std::string, std::string> names;
    for (SkillInfo& skill : found_.skills) {
      const auto [first, is_new] = names.emplace(to_lower(skill.name), skill.key);
      if (is_new) continue;
      skill.is_shadowed = true;
      skill.shadowed_by_key = first->second;
    }
    return std::move(found_);
  }

 private:
  void look_at(const SkillScanRoot& root, const fs::path& folder) {
    const bool is_ours = root.owner != Owner::others;
    std::error_code error;
    if (is_ours && !is_real_directory(folder)) return;
    if (!fs::is_regular_file(folder / "SKILL.md", error)) return;
    std::string path = canonical_text(folder);
    // Two roots can lead to one folder: if the project is the home directory itself,
    // .claude/skills is met twice, and its skills count as the project's, whose roots come first.
    if (!folders_.insert(path).second) return;
    const std::string name = folder.filename();
    if (!is_utf8(name) || is_blank(name)) return;
    // It also passes over .system, which lies in our skills directory and is a root of its own.
    if (root.owner == Owner::us && name.starts_with('.')) return;  // it isn't finished

    const SkillLocation level =
        root.base == Base::project ? SkillLocation::project : SkillLocation::user;
    std::string key = fill_in("{}::{}::{}", to_word(level), root.slot, name);
    // The key is taken before the document is read, so a folder whose document is broken still
    // keeps a later one with the same key out.
    if (!keys_.insert(key).second) return;
    const auto document = read_document(root, folder);
    if (!document) return;
    SkillInfo skill{.key = std::move(key),
                    .name = document->name,
                    .description = document->description,
                    .path = std::move(path),
                    .level = level,
                    .source_slot = root.slot,
                    .source_id = root.source_id,
                    .source_label = root.source_label,
                    .dir_name = name,
                    .is_builtin = root.owner == Owner::us_built_in,
                    .allow_user_invocation = document->allow_user_invocation,
                    .argument_hint = document->argument_hint};
    if (root.owner == Owner::us) add_provenance(folder, skill);
    found_.skills.push_back(std::move(skill));
  }

  std::optional<SkillDocument> read_document(const SkillScanRoot& root, const fs::path& folder) {
    const fs::path path = folder / "SKILL.md";
    // Gives the empty result that both failures return, once the reason is noted for the
    // application.
    const auto report = [&](const std::string& message) {
      found_.diagnostics.push_back(
          {{"path", canonical_text(path)}, {"sourceId", root.source_id}, {"message", message}});
      return std::nullopt;
    };
    std::string text;
    try {
      text = read_regular_text(path, kLargestSkillDocument);
    } catch (const Failure& failure) {
      return report(std::string("Failed to read SKILL.md: ") + failure.what());
    }
    try {
      return parse_skill_markdown(text);
    } catch (const Failure& failure) {
      return report(failure.what());
    }
  }

  static void add_provenance(const fs::path& folder, SkillInfo& skill) {
    const SkillProvenance provenance = read_skill_provenance(folder, skill.level);
    if (const auto* receipt = std::get_if<SkillReceipt>(&provenance)) {
      skill.installation_id = receipt->installation_id;
      // A skill that was installed from a local folder has a receipt without an id, and so no
      // source to show.
      if (receipt->installation_id) {
        skill.installation_source = installation_source_of(*receipt->installation_id, skill.name);
      }
    } else if (const auto* origin = std::get_if<SkillImportOrigin>(&provenance)) {
      skill.import_origin = *origin;
    } else {
      return;
    }
    // Reached only with a receipt or an origin; a folder that somebody has put there by hand stays
    // without it.
    skill.managed_folder = folder;
  }

  FoundSkills found_;
  std::set<std::string> folders_;
  std::set<std::string> keys_;
};

}  // namespace

FoundSkills find_skills(const UserPlaces& places, const std::optional<fs::path>& project) {
  Scan scan;
  // The bases take turns as the list has them. The built-in skills come after most roots in the
  // home directory, so one of the user's in .claude/skills shadows a built-in one of the same
  // name.
  for (const SkillScanRoot& root : kRoots) {
    if (root.base == Base::user_root) scan.look_into(root, places.user_root);
    if (root.base == Base::project && project) scan.look_into(root, *project);
    if (root.base == Base::home && places.home) scan.look_into(root, *places.home);
  }
  return scan.take();
}

std::vector<SkillInfo> find_unmanaged_skills(const UserPlaces& places) {
  // A scan of its own, so that these skills neither shadow those of find_skills() nor are shadowed
  // by them.
  Scan scan;
  if (places.home) {
    scan.look_into({Base::home, ".brask/skills", "home.brask", "brask", "Brask"}, *places.home);
  }
  return scan.take().skills;
}

}  // namespace brask
