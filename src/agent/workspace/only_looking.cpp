#include "agent/workspace/only_looking.h"

#include <re2/re2.h>

#include <cerrno>
#include <clocale>
#include <cstdlib>
#include <cstring>
#include <fstream>
#include <set>
#include <string>
#include <system_error>
#include <vector>

#include "agent/workspace/shell.h"
#include "agent/workspace/written_path.h"
#include "base/failure.h"
#include "base/files/is_within.h"
#include "base/git/git_setting.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/process/cage.h"
#include "base/process/find_program.h"
#include "base/text/contains_any.h"
#include "base/text/joined.h"
#include "settings/secret_places.h"
#include "settings/storage_roots.h"

namespace brask {

namespace {

using std::filesystem::path;

// What may be read, though it lies in a directory that the user hides at home. Keys stay keys.
class OpenPlaces {
 public:
  explicit OpenPlaces(const path& workspace)
      : keys_({}, SecretPlaces::Keys::users_too),
        all_({}, SecretPlaces::Keys::users_too, workspace) {
    // Who opens the whole home directory doesn't mean what is hidden there.
    const char* const home = std::getenv("HOME");
    std::error_code error;
    if (!home || !is_within(std::filesystem::canonical(home, error),
                            std::filesystem::canonical(workspace, error))) {
      add(workspace);
    }
    const path repository = workspace / ".git";
    if (const auto git = git_directories(workspace)) {
      add(git->shared);
    } else if (!std::filesystem::is_symlink(repository, error)) {
      add(repository);  // nobody trusts it, but it's a part of the project
    }
    const StorageRoots ours = StorageRoots::from_env();
    add(ours.user_root);
    add(ours.product_home_dir);
    for (const std::string_view place : kSkillPlaces) add_at_home(place);
    add_at_home(".brask");
  }

  void add(const path& place) {
    std::error_code error;
    const path real = std::filesystem::canonical(place, error);
    if (error || !open_.insert(real).second) return;
    for (path at = real; at.has_relative_path() && above_.insert(at.parent_path()).second;) {
      at = at.parent_path();
    }
  }
  void add_at_home(std::string_view place) {
    if (const char* const home = std::getenv("HOME"); home && *home) add(path(home) / place);
  }
  // Programs that users install for themselves are mostly links to where they lie.
  void add_programs(const std::string& search_path) {
    std::error_code error;
    for (const path& directory : split_search_path(search_path)) {
      const path real = std::filesystem::canonical(directory, error);
      if (error || !all_.hold_real(real.native())) continue;
      add(real.filename() == "shims" ? real.parent_path() : real);
      for (std::filesystem::directory_iterator at(real, error), end; !error && at != end;
           at.increment(error)) {
        if (at->is_symlink(error)) add(at->path());
      }
    }
  }

  Cage::Shown shown(const path& real) const {
    const SecretPlaces& secrets = is_open(real) ? keys_ : all_;
    if (secrets.hold_real(real.native())) {
      return above_.contains(real) ? Cage::Shown::some : Cage::Shown::none;
    }
    return secrets.lie_below_real(real.native()) ? Cage::Shown::some : Cage::Shown::all;
  }

 private:
  bool is_open(path place) const {
    for (; place.has_relative_path(); place = place.parent_path()) {
      if (open_.contains(place)) return true;
    }
    return false;
  }

  const SecretPlaces keys_, all_;
  std::set<path> open_, above_;
};

// The user's own settings for git, whichever files have them, as the text of one. What they name to
// be read is added to the places.
std::string settings_for_git(const path& directory, OpenPlaces& open) {
  Output all;
  try {
    all = run_git(directory, {"config", "--show-scope", "--includes", "-z", "--list"},
                  {.shell_path = false, .time = std::chrono::seconds(5)});
  } catch (const Failure&) {
    return "";
  } catch (const std::system_error&) {
    return "";  // there is no git
  }
  std::string text;
  const auto records = split_records(all.text);
  for (std::size_t i = 0; i + 1 < records.size(); i += 2) {
    if (records[i] != "global") continue;
    const std::size_t end = std::min(records[i + 1].find('\n'), records[i + 1].size());
    const std::string name(records[i + 1].substr(0, end));
    const bool has_value = end < records[i + 1].size();
    const std::string value(records[i + 1].substr(end + has_value));
    const std::size_t section = name.find('.'), key = name.rfind('.');
    // A login may stand in the name as well: "url.https://me:password@example.com/.insteadof".
    if (key == name.npos || name.starts_with("http.") || name.starts_with("include") ||
        without_keys({{name, value}, {"", name}}).size() < 2) {
      continue;
    }
    if (name == "core.excludesfile" || name == "core.attributesfile" || name == "mailmap.file") {
      open.add(written_path(directory, value));
    }
    text += "[" + name.substr(0, section);
    if (section < key) text += " " + quoted_for_git(name.substr(section + 1, key - section - 1));
    text += "]\n" + name.substr(key + 1);
    if (has_value) text += " = " + quoted_for_git(value);
    text += "\n";
  }
  return text;
}

}  // namespace

void only_let_look(Command& command, const path& workspace) {
  static const RE2 kGit(R"(\bgit\b)"), kTellOfProcesses(R"(\b(df|ps|pgrep|pidof)\b)");
  if (!Cage::exists()) return;
  const std::string line = command.program + " " + joined(command.arguments, " ");
  OpenPlaces open(workspace);
  open.add_programs(command.environment["PATH"]);
  std::string git;
  if (RE2::PartialMatch(line, kGit)) {
    for (const char* file : {".config/git/ignore", ".config/git/attributes"})
      open.add_at_home(file);
    git = settings_for_git(command.directory, open);
  }
  const auto cage = std::make_shared<Cage>([&](const path& place) { return open.shown(place); },
                                           RE2::PartialMatch(line, kTellOfProcesses));
  const std::string settings = cage->scratch() / "gitconfig";
  std::ofstream(settings) << git;
  command.environment["GIT_CONFIG_GLOBAL"] = settings;
  run_in(cage, command);
}

bool tells_of_refusal(std::string_view output, const Environment& environment) {
  std::vector<std::string> texts = {"Permission denied",      "Operation not permitted",
                                    "resolve host",           "name resolution",
                                    "lazy fetching disabled", "from promisor remote"};
  for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
    const auto wanted = environment.find(name);
    if (wanted == environment.end() || wanted->second.empty()) continue;
    const locale_t language = ::newlocale(LC_ALL_MASK, wanted->second.c_str(), nullptr);
    if (!language) break;
    for (const int error : {EACCES, EPERM}) texts.emplace_back(::strerror_l(error, language));
    ::freelocale(language);
    break;
  }
  return contains_any(output, texts);
}

}  // namespace brask
