/*
 * Keeps files with secret-looking names from being shown to someone who hasn't named them, in two
 * places that complement each other. secret_shown_unnamed() looks at a line and finds such a file
 * behind a pattern, leaving out commands that search for texts. hide_secret_matches() takes care
 * of those: it goes through the output of a search and cuts out the lines from such files. Both
 * walk the line command by command, so that names are resolved in the directory where each command
 * works, and both leave the decision to is_unnamed_secret().
 */
#include "agent/permission/unnamed_secrets.h"

#include <algorithm>
#include <array>
#include <iterator>
#include <set>
#include <utility>
#include <vector>

#include "agent/permission/line_walk.h"
#include "agent/permission/programs.h"
#include "agent/workspace/file_search.h"
#include "base/async/cancel.h"
#include "base/text/lines.h"
#include "settings/secret_places.h"

namespace brask {

namespace {

using std::filesystem::path;

// Where a pattern for names begins; npos when it is a plain name.
std::size_t pattern_in(const std::string& name) { return name.find_first_of("*?["); }

// One of them is the file in "FILE:12:text" and "HEAD:FILE:text".
std::array<std::string_view, 2> names_in(std::string_view found) {
  // "a.txt:12:text" gives "a.txt" and "12", "HEAD:a.txt:text" gives "HEAD" and "a.txt". A name
  // without a colon behind it stays empty. The views point into the line itself, which
  // hide_secret_matches() needs to measure from the line's beginning to the name's end.
  std::array<std::string_view, 2> names;
  for (std::string_view& name : names) {
    if (found.find(':') != found.npos) name = take_until(':', found);
  }
  return names;
}

// Which of the names are files where a command has searched, and unnamed there.
std::set<std::string_view> unnamed_among(const std::set<std::string_view>& names,
                                         const ExecShellIntent& command, WorkspacePort& workspace) {
  const auto around = surroundings_of(workspace);
  const ShellLine line = read_line(command.command);
  std::set<std::string_view> unnamed;
  LineWalk walk(line, around->directory_of(command.workdir, workspace.root()), *around);
  // A line may hold several searches. One of them is enough to make a name count as unnamed, even
  // if another search has named the file.
  walk.run([&](const ShellCommand& search, const path& place) {
    if (!looks_for_texts(search)) return false;
    const auto git = walk.git_call(search, place);
    // The names in the output are resolved from git's own directory when it is a git call, which
    // needn't be the one the shell is in.
    const path& from = git ? git->directory : place;
    // Each word without a pattern counts as a possible name, options and the searched text
    // included. "grep -rn x secrets" gives the directory itself and "grep", "-rn", "x" and
    // "secrets" in it.
    std::vector<path> named = {from}, files;
    for (const ShellWord& word : search.words) {
      if (pattern_in(word.text) == word.text.npos) named.push_back(from / word.text);
    }
    for (const std::string_view name : names) files.push_back((from / name).lexically_normal());
    const auto places = around->look_at(files, from);
    // Walks the names and the places side by side, so look_at() has to give one place for each
    // file, in the same order.
    for (auto found = places.begin(); const std::string_view name : names) {
      const Surroundings::Place& it = *found++;
      const bool may_be_file = it.is_file || it.is_of_process;
      // The file must look secret from every path named. For "secrets/c.md" the directory alone
      // would leave "secrets/c.md" to judge, but once "secrets" is named just "c.md" is left, and
      // its matches stay.
      if (may_be_file && std::ranges::all_of(named, [&](const path& whole) {
            return is_unnamed_secret(whole.lexically_normal(), it.file);
          })) {
        unnamed.insert(name);
      }
    }
    return false;
  });
  return unnamed;
}

}  // namespace

bool is_unnamed_secret(const path& named, const path& file) {
  // Only what lies below the named path is judged, as the user knows the folders above. A file
  // that isn't below it is judged by its full path.
  return looks_secret(path_below(named, file).value_or(file.native()));
}

std::optional<path> secret_shown_unnamed(const ShellLine& line, const path& directory,
                                         const Surroundings& around) {
  std::optional<path> found;
  LineWalk walk(line, directory, around);
  walk.run([&](const ShellCommand& command, const path& place) {
    const auto touched = touched_by(command);
    // Searches are left out here because their output is filtered afterwards.
    if (!touched || !touched->shows_files || looks_for_texts(command)) return false;
    for (const ShellWord& word : touched->shown) {
      const std::size_t pattern = pattern_in(word.text);
      if (pattern == word.text.npos) continue;
      const path named = place / word.text.substr(0, word.text.rfind('/', pattern) + 1);
      auto files = walk.files_of(word, place).value_or(std::vector<path>());
      std::erase_if(files, [&](const path& file) { return !is_unnamed_secret(named, file); });
      for (const auto& it : around.look_at(files, place)) {
        // A pattern can match folders too, which don't count. The last file found in a command is
        // the one reported.
        if (it.is_file) found = it.file;
      }
    }
    return found.has_value();
  });
  return found;
}

std::string said_of_secret_matches(std::string_view first) {
  return "matches in files that are called like secrets aren't shown, such as " +
         std::string(first) + ": if the user means one, read it by its name";
}

bool hide_secret_matches(const ExecShellIntent& command, WorkspacePort& workspace,
                         std::string& output) {
  // Both sets hold views into `output`, so it must not change before the last step.
  std::set<std::string_view> known, secrets;
  for (std::string_view rest = output; !rest.empty();) {
    for (const std::string_view name : names_in(take_until('\n', rest))) {
      // Each distinct name is judged once, however many matches its file has.
      if (known.insert(name).second && looks_secret(name)) secrets.insert(name);
    }
  }
  if (secrets.empty()) return false;
  try {
    // Assigned only if the call returns. After an exception the set still has every name that
    // looks secret, so more is hidden rather than less.
    secrets = unnamed_among(secrets, command, workspace);
  } catch (const Failure&) {
    // Nobody can look there any more, so their names decide.
  } catch (const Cancelled&) {
    // The same; whoever waits next hears of it.
  }
  std::string shown;
  std::string_view secret;  // with which the last one begins
  for (std::string_view rest = output; !rest.empty();) {
    const std::string_view whole = rest, text = take_until('\n', rest);
    const auto names = names_in(text);
    const auto* const found =
        std::ranges::find_if(names, [&](std::string_view name) { return secrets.contains(name); });
    if (found != names.end()) {
      // The note stands once, where the first hidden line was.
      if (secret.empty()) shown += "... (" + said_of_secret_matches(*found) + ")\n";
      // Reaches from the beginning of the line, so a revision is included: after "HEAD:FILE:text"
      // the line "HEAD:FILE-13-text" is recognised as well.
      secret = {text.begin(), found->end()};
      // Lines around a match are "FILE-13-text".
    } else if (secret.empty() || !text.starts_with(secret) ||
               !text.substr(secret.size()).starts_with('-')) {
      // The difference in size includes the line break, which `text` lacks.
      shown += whole.substr(0, whole.size() - rest.size());
    }
  }
  const bool hides = !secret.empty();
  if (hides) output = std::move(shown);
  return hides;
}

}  // namespace brask
