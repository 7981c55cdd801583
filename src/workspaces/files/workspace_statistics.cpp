/*
 * Walks a directory tree with a stack of waiting directories and adds each regular file to one
 * Scan, until the stack is empty or the file limit is reached. Scan keeps the totals and the
 * counts by extension and language. At the end these become the JSON counts and a list of
 * languages in order of their files.
 */
#include "workspaces/files/workspace_statistics.h"

#include <algorithm>
#include <cstdint>
#include <map>
#include <string_view>
#include <system_error>
#include <utility>

#include "base/async/cancel.h"
#include "base/failure.h"
#include "base/files/read_file.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"
#include "workspaces/files/without_text.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// The extensions are in small letters and parted by single spaces, as has_word needs. Each is in
// one row only: the loop in Scan doesn't stop at a match, so a repeated one would count for two
// languages.
constexpr std::pair<std::string_view, std::string_view> kLanguages[] = {
    {"C", "c h"},
    {"C++", "cc hh cpp cxx hpp"},
    {"C#", "cs"},
    {"Go", "go"},
    {"Rust", "rs"},
    {"TypeScript", "ts tsx mts cts"},
    {"JavaScript", "js jsx mjs cjs"},
    {"Python", "py pyi"},
    {"Kotlin", "kt kts"},
    {"Java", "java"},
    {"Ruby", "rb"},
    {"PHP", "php"},
    {"Swift", "swift"},
    {"Shell", "sh zsh bash"},
    {"PowerShell", "ps1"},
    {"HTML", "html htm"},
    {"CSS", "css scss sass less"},
    {"JSON", "json"},
    {"YAML", "yaml yml"},
    {"TOML", "toml"},
    {"Markdown", "md mdx"},
    {"SQL", "sql"},
    {"LaTeX", "tex"},
};
constexpr std::uint64_t kMostFiles = 25'000;
constexpr std::uint64_t kLargestText = 512 * 1024;

// Finds whole words only. "htm" in "html htm" is first met at 0, where an "l" follows, and then
// accepted at 5. An empty word is never found.
bool has_word(std::string_view words, std::string_view word) {
  for (std::size_t at = 0; (at = words.find(word, at)) != words.npos; ++at) {
    const std::size_t end = at + word.size();
    if ((at == 0 || words[at - 1] == ' ') && (end == words.size() || words[end] == ' ')) {
      return !word.empty();
    }
  }
  return false;
}

std::uint64_t lines_of(const fs::path& file) {
  const auto text = readable_file(file);
  if (!text || text->empty() || !is_utf8(*text)) return 0;
  // A last line without a line break counts too: "a\nb" has one break and gives 2, while "a\n"
  // gives 1.
  return static_cast<std::uint64_t>(std::ranges::count(*text, '\n')) + !text->ends_with('\n');
}

using Counts = std::map<std::string, std::uint64_t, std::less<>>;

struct Scan {
  Counts extensions;
  Counts languages;
  std::uint64_t files = 0;
  std::uint64_t lines = 0;
  std::uint64_t size = 0;

  // A file whose size can't be read still counts as a file, but adds neither size nor lines.
  // Larger texts than kLargestText add their size without being read.
  void count(const fs::directory_entry& file) {
    std::error_code error;
    const std::uint64_t bytes = file.file_size(error);
    ++files;
    if (!error) size += bytes;
    // "A.CPP" becomes "cpp", and ".gitignore" has no extension at all. One that isn't UTF-8 is
    // dropped, because it would become a name in the JSON.
    std::string extension = to_lower(file.path().extension().native());
    if (!extension.empty()) extension.erase(0, 1);
    if (!is_utf8(extension)) extension.clear();
    if (!extension.empty()) ++extensions[extension];
    for (const auto& [language, own] : kLanguages) {
      if (has_word(own, extension)) ++languages[std::string(language)];
    }
    if (!error && bytes <= kLargestText && !is_binary_extension(extension)) {
      lines += lines_of(file.path());
    }
  }
};

Json to_json(const Counts& counts) {
  JsonObject members;
  for (const auto& [name, count] : counts) members.set(name, count);
  return members;
}

}  // namespace

WorkspaceStatistics scan_workspace_statistics(const fs::path& root) {
  std::error_code error;
  if (!fs::is_directory(root, error)) {
    throw Failure(fill_in("Workspace directory does not exist: '{}'", root.string()));
  }
  Scan scan;
  std::vector<fs::path> waiting = {root};
  while (!waiting.empty() && scan.files < kMostFiles) {
    const fs::path directory = std::move(waiting.back());
    waiting.pop_back();
    fs::directory_iterator entry(directory, error);
    // An error ends this directory only; opening the next one sets the variable anew.
    for (; !error && entry != fs::directory_iterator(); entry.increment(error)) {
      throw_if_cancelled();
      if (scan.files == kMostFiles) break;
      std::error_code ignored;
      // Looks at the link itself, not at its target. Links are thus neither counted nor entered,
      // which keeps the walk out of cycles.
      const auto type = entry->symlink_status(ignored).type();
      if (type == fs::file_type::regular) scan.count(*entry);
      if (type != fs::file_type::directory) continue;
      const std::string name = entry->path().filename();
      if (!is_filled_by_tools(name)) waiting.push_back(entry->path());
    }
  }
  WorkspaceStatistics statistics;
  for (const auto& [language, files] : scan.languages) statistics.languages.push_back(language);
  // The names come out of the map in alphabetical order, and the stable sort keeps that order
  // among languages with equally many files.
  std::ranges::stable_sort(statistics.languages, std::greater(),
                           [&](const std::string& name) { return scan.languages[name]; });
  statistics.counts = {{"filesByExtension", to_json(scan.extensions)},
                       {"filesByLanguage", to_json(scan.languages)},
                       {"lastUpdated", rfc3339_now()},
                       {"totalFiles", scan.files},
                       {"totalLines", scan.lines},
                       {"totalSize", scan.size}};
  return statistics;
}

}  // namespace brask
