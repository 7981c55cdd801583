/*
 * Collects presets from JSON files, looking in the workspace before the home directory. Each file
 * is parsed, its id is brought into the checked lower-case form, and the preset is kept only if no
 * earlier one has that id, so the order of the roots decides which one wins. A file whose id is
 * refused adds nothing.
 */
#include "agent/modes/custom_modes.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "base/containers/add_once.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "settings/project_files.h"

namespace brask {

namespace fs = std::filesystem;

template struct RecordCode<CustomPresetSpec>;

namespace {

std::vector<fs::path> preset_roots(const std::optional<fs::path>& workspace) {
  std::vector<fs::path> roots;
  if (workspace) roots.push_back(*workspace / ".brask" / "presets");
  if (const char* home = std::getenv("HOME"); home && *home) {
    // A workspace that is itself the home directory gives this same path again.
    add_once(roots, fs::path(home) / ".brask" / "presets");
  }
  return roots;
}

}  // namespace

std::string validate_preset_id(std::string_view text) {
  constexpr std::array kReserved = {"standard", "plan",      "verify", "debug",
                                    "swarm",    "autopilot", "code",   "corvale",
                                    "research", "review",    "creator"};
  const std::string_view id = trim(text);
  if (id.empty() || id.size() > 48) throw Failure("preset id must be 1..=48 characters");
  if (!is_plain_word(id, "-_")) {
    throw Failure("preset id may only contain ASCII letters, digits, `-`, and `_`");
  }
  std::string lower = to_lower(id);
  // Compared in lower case, so "Plan" is refused just as "plan" is.
  if (std::ranges::find(kReserved, lower) != kReserved.end()) {
    throw Failure(fill_in("preset id `{}` is reserved for a built-in preset", id));
  }
  return lower;
}

std::vector<CustomPresetSpec> discover_custom_presets(const std::optional<fs::path>& workspace) {
  std::vector<CustomPresetSpec> found;
  const ProjectFiles files(workspace);
  for (const fs::path& root : preset_roots(workspace)) {
    for (const fs::path& path : ProjectFiles::list(root)) {
      const auto text = path.extension() == ".json" ? files.read(path) : std::nullopt;
      if (!text) continue;
      attempt<Failure>("agent", path.string() + " is no mode", [&] {
        auto spec = parse_record<CustomPresetSpec>(*text);
        spec.id = validate_preset_id(spec.id);
        // This needs the id in its final form: "My-Mode" in the workspace hides "my-mode" in the
        // home directory.
        if (std::ranges::find(found, spec.id, &CustomPresetSpec::id) == found.end()) {
          found.push_back(std::move(spec));
        }
      });
    }
  }
  return found;
}

}  // namespace brask
