/*
 * Drops lines from the output of a shell search when they come from a file whose name looks
 * secret. The output is read line by line; a name is cut from the start of a line, and the verdict
 * on it is kept for later lines. The command line is parsed only once a suspicious name turns up,
 * to learn where its searches ran and which paths their words may name. The file is hidden if it
 * is found there and none of those paths makes its name harmless.
 */
#include "agent/tools/secret_matches.h"

#include <algorithm>
#include <map>
#include <optional>
#include <vector>

#include "agent/permission/line_walk.h"
#include "agent/permission/programs.h"
#include "agent/workspace/file_search.h"
#include "base/text/lines.h"
#include "settings/secret_places.h"

namespace brask {

namespace {

using std::filesystem::path;

struct Search {
  path directory;           // where it runs
  std::vector<path> asked;  // what its words may name there
};

std::vector<Search> searches_of(const ShellLine& line, const path& directory,
                                const Surroundings& around) {
  std::vector<Search> searches;
  LineWalk walk(line, directory, around);
  walk.run([&](const ShellCommand& command, const path& place) {
    const auto git = walk.git_call(command, place);
    if (git ? git->subcommand() != "grep" : !looks_for_texts(command)) return false;
    // "." is the search's own directory, so a name is judged from there even if the words name no
    // place.
    Search search{git ? git->directory : place, {"."}};
    for (const ShellWord& word : command.words) {
      // Who writes "*" names none.
      if (word.text.find_first_of("*?[") == word.text.npos) search.asked.emplace_back(word.text);
    }
    searches.push_back(std::move(search));
    return false;
  });
  return searches;
}

// The file of "FILE:12:text" and "HEAD:FILE:text", if it's one.
std::string_view file_of(std::string_view found) {
  const std::string_view first = take_until(':', found);
  if (first.find_first_of("/. ") != first.npos || found.find(':') == found.npos) return first;
  const std::string_view second = take_until(':', found);
  // In "Makefile:12:text" the second part is all digits, a line number, so "Makefile" is the file.
  return second.find_first_not_of("0123456789") == second.npos ? first : second;
}

}  // namespace

// A file below `asked` is judged by the rest of its path: from "/site/secrets",
// "/site/secrets/notes.txt" is just "notes.txt". Any other is judged by its whole path.
bool is_secret_match(const path& asked, const path& file) {
  return looks_secret(path_below(asked, file).value_or(file.native()));
}

std::string said_of_secret_matches(std::string_view first) {
  return "matches in files that are called like secrets aren't shown, such as " +
         std::string(first) + ": if the user means one, read it by its name";
}

void hide_secret_matches(std::string_view line, const path& directory, const Surroundings& around,
                         std::string& output) {
  std::optional<std::vector<Search>> searches;
  // The keys point into `output`, so it must stay unchanged until the loop below is done.
  std::map<std::string_view, bool> files;
  const auto is_secret = [&](std::string_view name) {
    const auto [file, is_new] = files.try_emplace(name);
    // A new name starts as false, and that stands unless the name looks secret.
    if (!is_new || !looks_secret(name)) return file->second;
    if (!searches) searches = searches_of(read_line(line), directory, around);
    file->second = std::ranges::any_of(*searches, [&](const Search& search) {
      return std::ranges::all_of(search.asked,
                                 [&](const path& asked) {
                                   return is_secret_match(
                                       (search.directory / asked).lexically_normal(),
                                       (search.directory / name).lexically_normal());
                                 }) &&
             around.look_at(search.directory / name, search.directory).is_file;
    });
    return file->second;
  };
  std::string shown;
  std::string_view secret;
  for (std::string_view rest = output; !rest.empty();) {
    const std::string_view whole = rest, text = take_until('\n', rest), file = file_of(text);
    // Lines around a match are "FILE-13-text".
    const bool is_around =
        !secret.empty() && text.starts_with(secret) && text.substr(secret.size()).starts_with('-');
    // Text without a colon is its own "file", so the sizes are equal and the line stays.
    if (is_around || (file.size() < text.size() && is_secret(file))) {
      if (secret.empty()) shown += "... (" + said_of_secret_matches(file) + ")\n";
      // Keeps the bare name, by which further lines around a match are known.
      if (!is_around) secret = file;
    } else {
      shown += whole.substr(0, whole.size() - rest.size());
    }
  }
  if (!secret.empty()) output = std::move(shown);
}

}  // namespace brask
