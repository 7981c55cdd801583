/*
 * Answers one command with a catalog of the instruction files that exist for the user and for the
 * project of the call. The handler walks fixed tables of candidate paths, and a Catalog made for
 * that one call keeps those that are regular files, with the patterns read from the settings above
 * their text. Each real path is kept once and the first to reach it wins, so the order user root,
 * home, project, rule directories decides the name and scope that a file found twice is shown
 * with.
 */
#include <algorithm>
#include <array>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/canonical_text.h"
#include "base/text/ascii.h"
#include "base/text/definition_file.h"
#include "base/text/trim.h"
#include "extensions/commands.h"
#include "extensions/project_roots.h"
#include "extensions/user_places.h"
#include "settings/project_files.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

struct Candidate {
  const char* path;
  const char* ecosystem;
};
// Relative to the home directory. The catalog shows these by their file name alone.
constexpr Candidate kInHome[] = {{".brask/AGENTS.md", "brask"},
                                 {".marivex/AGENTS.md", "marivex"},
                                 {".claude/CLAUDE.md", "claude_code"},
                                 {".codex/AGENTS.md", "codex"},
                                 {".config/opencode/AGENTS.md", "opencode"}};
constexpr Candidate kInProject[] = {{"AGENTS.override.md", "agents"},
                                    {"AGENTS.md", "agents"},
                                    {"CLAUDE.md", "claude_code"},
                                    {".claude/CLAUDE.md", "claude_code"},
                                    {"CLAUDE.local.md", "claude_code"},
                                    {".cursorrules", "cursor"},
                                    {".github/copilot-instructions.md", "copilot"},
                                    {".windsurfrules", "windsurf"}};
// Whole directories.
constexpr Candidate kRules[] = {{".claude/rules", "claude_code"}, {".cursor/rules", "cursor"}};

// Case doesn't matter, so "Style.MD" is a rule for both, while "b.mdc" is one for cursor alone.
bool is_rule(const fs::path& file, std::string_view ecosystem) {
  const std::string extension = to_lower(file.extension().native());
  return extension == ".md" || (ecosystem == "cursor" && extension == ".mdc");
}

// Of the files that the instructions are about; all without any. "a, b" and lists are the same
// here; any list goes before any text.
std::vector<std::string> path_patterns(const std::string& text) {
  DefinitionFile file;
  try {
    file = read_definition(text);
  } catch (const Failure&) {
    return {};  // most have nothing above their text
  }
  // The order is a ranking: within lists, and then within texts, an earlier name hides the later
  // ones.
  constexpr std::array kNames = {"paths", "globs", "applyTo"};
  for (const char* name : kNames) {
    // With "paths: a, b" and "globs: [c]" the result is just c, because no text is looked at
    // before all three names have been tried as lists.
    if (const auto* patterns = file.list(name)) return *patterns;
  }
  std::vector<std::string> patterns;
  for (const char* name : kNames) {
    const auto found = file.scalars.find(std::string_view(name));
    if (found == file.scalars.end()) continue;
    // For "a, ,b" this takes "a", then a blank piece that is dropped, then "b". The last piece has
    // no comma after it, so std::min keeps the cut from going past the end.
    for (std::string_view rest = found->second; !rest.empty();) {
      const std::string_view pattern = rest.substr(0, rest.find(','));
      rest.remove_prefix(std::min(pattern.size() + 1, rest.size()));
      if (!is_blank(pattern)) patterns.emplace_back(trim(pattern));
    }
    // Leaves after the first name that has a text, even if that held nothing but commas.
    return patterns;
  }
  return patterns;
}

class Catalog {
 public:
  explicit Catalog(const std::optional<fs::path>& project) : files_(project) {}

  void add(const char* ecosystem, const std::string& name, const fs::path& file,
           const char* scope) {
    std::error_code error;
    // With an error code the check returns false instead of throwing, so a missing candidate is
    // just passed over.
    if (!fs::is_regular_file(file, error)) return;
    const std::string path = canonical_text(file);
    // Goes by the canonical path, so a link to a file that is already listed adds nothing.
    if (!seen_.insert(path).second) return;
    // One that can't be read is there all the same.
    const auto patterns = path_patterns(files_.read(file).value_or(""));
    entries_.push_back({{"ecosystemId", ecosystem},
                        {"name", name},
                        {"path", path},
                        {"scope", scope},
                        {"pathPatterns", JsonArray(patterns.begin(), patterns.end())}});
  }

  void add_rules(const Candidate& rules, const fs::path& project) {
    for (const fs::path& file : ProjectFiles::list(project / rules.path)) {
      if (!is_rule(file, rules.ecosystem)) continue;
      // The name is put together from the table's relative path, for example
      // ".cursor/rules/b.mdc", and not from the absolute one.
      add(rules.ecosystem, to_utf8((fs::path(rules.path) / file.filename()).native()), file,
          "project");
    }
  }

  Json answer() const {
    return {{"schemaVersion", 1}, {"entries", entries_}, {"failedEcosystems", JsonArray()}};
  }

 private:
  const ProjectFiles files_;
  std::set<std::string> seen_;
  JsonArray entries_;
};

}  // namespace

void add_instruction_commands(Router& router, const UserPlaces& places,
                              const ProjectRoots& projects) {
  // The handler keeps references to `places` and `projects`, which therefore have to outlive the
  // router.
  router.add("get_instruction_source_catalog", [&](Call& call) {
    const auto project = projects.of(call);
    Catalog catalog(project);
    catalog.add("brask", "AGENTS.md", places.user_root / "AGENTS.md", "user");
    for (const auto& [path, ecosystem] : kInHome) {
      if (!places.home) break;
      catalog.add(ecosystem, fs::path(path).filename(), *places.home / path, "user");
    }
    // Without a project the answer has the user's files alone.
    if (project) {
      for (const auto& [path, ecosystem] : kInProject) {
        catalog.add(ecosystem, path, *project / path, "project");
      }
      for (const Candidate& rules : kRules) catalog.add_rules(rules, *project);
    }
    return catalog.answer();
  });
}

}  // namespace brask
