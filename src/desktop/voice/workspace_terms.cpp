/*
 * Collects words that are likely to be spoken about a workspace and ranks them by score. The
 * folder's own name, the names in package.json and Cargo.toml, and mixed-case or hyphenated names
 * found on a bounded walk go into one Candidates, where a word met again gains weight. The best
 * ones are taken out at the end, once all sources have been read.
 */
#include "desktop/voice/workspace_terms.h"

#include <algorithm>
#include <array>
#include <map>
#include <system_error>

#include "base/files/readable_json.h"
#include "base/json/json.h"
#include "base/text/ascii.h"
#include "base/text/letters.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// Compared with texts already in lower case, so an entry with a capital would never match.
constexpr std::array<std::string_view, 35> kCommonWords = {
    "src",     "dist",    "build",    "target", "node_modules", "tests",      "test",
    "docs",    "scripts", "assets",   "public", "static",       "components", "utils",
    "types",   "index",   "main",     "mod",    "lib",          "readme",     "license",
    "package", "cargo",   "tsconfig", "vite",   "config",       "common",     "shared",
    "styles",  "images",  "icons",    "fonts",  "locales",      "default",    "internal"};
constexpr std::array<std::string_view, 7> kPassedOver = {
    "dist", ".git", "build", "target", "vendor", "__pycache__", "node_modules"};

constexpr std::size_t kMostEntries = 599;
constexpr int kDeepest = 4;

bool has_mixed_case(std::string_view text) {
  return std::ranges::any_of(text, [](char c) { return c >= 'A' && c <= 'Z'; }) &&
         std::ranges::any_of(text, [](char c) { return c >= 'a' && c <= 'z'; });
}

class Candidates {
 public:
  // Weights of the same word add up whatever its case, and the spelling that came first is kept. A
  // folder "notes" (5) whose package.json says "Notes" (6) ends as "notes" with 11.
  void add(std::string_view text, int weight) {
    text = trim(text);
    const bool is_word =
        text.size() >= 3 && text.size() <= 40 && std::ranges::any_of(text, is_letter) &&
        std::ranges::all_of(text,
                            [](char c) { return is_letter_or_digit(c) || c == '-' || c == '_'; });
    const std::string key = to_lower(text);
    if (!is_word || std::ranges::count(kCommonWords, key) > 0) return;
    const auto [place, is_new] = found_.try_emplace(key, Candidate{std::string(text), 0});
    place->second.score += weight;
  }

  std::vector<std::string> best(std::size_t limit) const {
    std::vector<Candidate> sorted;
    for (const auto& [key, candidate] : found_) sorted.push_back(candidate);
    std::ranges::sort(sorted, [](const Candidate& a, const Candidate& b) {
      // Equal scores go by text, so their order doesn't hang on how the directories were read.
      return a.score != b.score ? a.score > b.score : a.text < b.text;
    });
    std::vector<std::string> texts;
    for (std::size_t at = 0; at < std::min(limit, sorted.size()); ++at) {
      texts.push_back(sorted[at].text);
    }
    return texts;
  }

 private:
  struct Candidate {
    std::string text;
    int score;
  };
  std::map<std::string, Candidate> found_;  // by their texts in lower case
};

void add_package_names(const fs::path& workspace, Candidates& candidates) {
  constexpr int kWeight = 6;
  constexpr std::size_t kLargest = 4 << 20;
  const Json package = readable_json(workspace / "package.json", kLargest);
  std::string_view name = package["name"].text().value_or("");
  // "@scope/app" becomes "scope/app" and then "app". Without a slash, rfind gives npos, and npos +
  // 1 is 0, which keeps the whole name. A missing name stays empty and is turned down by add.
  name.remove_prefix(std::min(name.size(), name.find_first_not_of('@')));
  candidates.add(name.substr(name.rfind('/') + 1), kWeight);

  constexpr std::string_view kName = "name = ";
  const std::string cargo = readable_file(workspace / "Cargo.toml", kLargest).value_or("");
  auto lines = split_lines(cargo);
  // Names of other sections count too if they stand within these lines.
  lines.resize(std::min<std::size_t>(lines.size(), 80));
  for (std::string_view line : lines) {
    line = trim(line);
    if (!line.starts_with(kName)) continue;
    line = trim(line.substr(kName.size()));
    while (line.starts_with('"')) line.remove_prefix(1);
    while (line.ends_with('"')) line.remove_suffix(1);
    candidates.add(line, kWeight);
  }
}

void add_file_names(const fs::path& workspace, Candidates& candidates) {
  std::vector<std::pair<fs::path, int>> directories = {{workspace, 0}};
  std::size_t seen = 0;
  while (!directories.empty()) {
    // A copy, since pop_back destroys the element.
    const auto [directory, depth] = directories.back();
    directories.pop_back();
    if (depth > kDeepest) continue;
    std::error_code error;
    // A directory that can't be read ends only its own loop; the others on the stack still get
    // their turn.
    for (fs::directory_iterator at(directory, error), end; !error && at != end;
         at.increment(error)) {
      // Hidden entries count as well. The 600th one ends the whole walk, and what was found until
      // then stays.
      if (seen++ == kMostEntries) return;
      const fs::path& entry = at->path();
      const std::string name = entry.filename();
      std::error_code unknown;
      if (name.starts_with('.')) continue;
      // Links to directories are followed, so a link back to a parent is only stopped by the depth
      // and the number of entries.
      if (!at->is_directory(unknown)) {
        const std::string stem = entry.stem();
        // WavReader.h and WavReader.cpp give "WavReader" 2 points together. A stem with a dot left
        // in it, as of Card.test.ts, fails in add.
        if (stem.size() >= 5 && has_mixed_case(stem)) candidates.add(stem, 1);
      } else if (std::ranges::count(kPassedOver, to_lower(name)) == 0) {
        // A plain name such as "src" isn't offered, but the directory is still walked.
        if (name.find_first_of("-_") != name.npos || has_mixed_case(name)) candidates.add(name, 2);
        directories.emplace_back(entry, depth + 1);
      }
    }
  }
}

}  // namespace

std::vector<std::string> scan_workspace_terms(const fs::path& given, std::size_t limit) {
  std::error_code error;
  if (!fs::is_directory(given, error)) return {};
  // A path that ends in a slash has an empty filename; its parent_path is the same folder without
  // the slash.
  const fs::path workspace = given.has_filename() ? given : given.parent_path();
  Candidates candidates;
  candidates.add(workspace.filename().native(), 5);
  add_package_names(workspace, candidates);
  add_file_names(workspace, candidates);
  return candidates.best(limit);
}

}  // namespace brask
