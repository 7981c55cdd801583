#include "agent/workspace/only_looking.h"

#include <re2/re2.h>

#include <algorithm>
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
#include "base/files/read_once.h"
#include "base/git/git_setting.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/process/cage.h"
#include "base/process/find_program.h"
#include "base/text/contains_any.h"
#include "base/text/joined.h"
#include "base/time/wall_clock.h"
#include "settings/secret_places.h"
#include "settings/storage_roots.h"

namespace brask {

namespace {

using std::filesystem::path;

// What may be read, though it lies in a directory that the user hides at home. Keys stay keys.
class OpenPlaces {
 public:
  // What we keep of all chats and projects is `ours`, and for agents as well.
  explicit OpenPlaces(const path& workspace, bool shows_ours = true)
      : keys_({}, SecretPlaces::Keys::users_too),
        all_({}, SecretPlaces::Keys::users_too, workspace) {
    add_project(workspace);
    of_workspace_ = {workspace};
    if (const auto git = git_directories(workspace)) {
      add(git->shared);
      of_workspace_.insert(of_workspace_.end(), {git->top, git->shared});
    }
    const StorageRoots ours = StorageRoots::from_env();
    for (const path& place : {ours.user_root, ours.product_home_dir}) {
      std::error_code missing;
      const path real = std::filesystem::canonical(place, missing);
      if (shows_ours) {
        add(place);
      } else if (!missing) {
        closed_.push_back(real);
      }
    }
    if (!shows_ours) return;
    for (const std::string_view place : kSkillPlaces) add_at_home(place);
    add_at_home(".brask");
  }

  // Who opens the whole home directory doesn't mean what is hidden there.
  void add_project(const path& place) {
    const char* const home = std::getenv("HOME");
    std::error_code error;
    if (!home || !is_within(std::filesystem::canonical(home, error),
                            std::filesystem::canonical(place, error))) {
      add(place);
    }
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

  const Cage::Places& of_workspace() const { return of_workspace_; }

  Cage::Shown shown(const path& real) const {
    const bool opened = is_open(real);
    const SecretPlaces& secrets = opened ? keys_ : all_;
    const auto is_closed = [&](const path& it) { return is_within(real, it); };
    if (secrets.hold_real(real.native()) || (!opened && std::ranges::any_of(closed_, is_closed))) {
      return above_.contains(real) ? Cage::Shown::some : Cage::Shown::none;
    }
    const auto has_closed = [&](const path& it) { return is_within(it, real); };
    return secrets.lie_below_real(real.native()) || std::ranges::any_of(closed_, has_closed)
               ? Cage::Shown::some
               : Cage::Shown::all;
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
  Cage::Places of_workspace_, closed_;
};

// The user's own settings for git, whichever files have them, as the text of one. What they name to
// be read is added to the places.
std::string settings_for_git(const path& directory, OpenPlaces& open) {
  // Git needs them for each command. What changes in a file that they include counts a little
  // later.
  using Stamp = std::pair<std::optional<JsonFileStamp>, std::int64_t>;
  static auto& known = *new ReadOnce<std::string, Stamp>(100);
  const char* const home = std::getenv("HOME");
  const path file = path(home ? home : "") / ".gitconfig";
  std::string all;
  try {
    all = known.get(directory, {json_file_stamp(file), unix_seconds() / 10}, [&] {
      return run_git(
                 directory, {"config", "--show-scope", "--includes", "-z", "--list"},
                 {.runs = ItsPrograms::all, .shell_path = false, .time = std::chrono::seconds(5)})
          .text;
    });
  } catch (const Failure&) {
    return "";
  } catch (const std::system_error&) {
    return "";  // there is no git
  }
  std::string text;
  const auto records = split_records(all);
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

void let_see(Command& command, OpenPlaces& open, const Cage::Places& reading,
             const Cage::Places& changing) {
  static const RE2 kGit(R"(\bgit\b)"), kTellOfProcesses(R"(\b(df|ps|pgrep|pidof)\b)");
  const std::string line = command.program + " " + joined(command.arguments, " ");
  open.add_programs(command.environment["PATH"]);
  std::string git;
  if (RE2::PartialMatch(line, kGit)) {
    for (const char* file : {".config/git/ignore", ".config/git/attributes"})
      open.add_at_home(file);
    git = settings_for_git(command.directory, open);
  }
  const auto cage =
      std::make_shared<Cage>([&](const path& place) { return open.shown(place); },
                             RE2::PartialMatch(line, kTellOfProcesses), reading, changing);
  const std::string settings = cage->scratch() / "gitconfig";
  std::ofstream(settings) << git;
  command.environment["GIT_CONFIG_GLOBAL"] = settings;
  command.environment["TMPDIR"] = cage->scratch();
  command.cage = cage;
}

}  // namespace

void only_let_look(Command& command, const path& workspace) {
  if (!Cage::exists()) return;
  OpenPlaces open(workspace);
  let_see(command, open, open.of_workspace(), {});
  // Git LFS writes down what it compares.
  add_settings(command.environment, {{"lfs.storage", command.cage->scratch() / "lfs"}});
}

void only_let_work(Command& git, const std::vector<path>& reading,
                   const std::vector<path>& changing) {
  git.environment = without_keys(std::move(git.environment));
  OpenPlaces open(git.directory, false);
  for (const path& it : reading) open.add_project(it);
  for (const path& it : changing) open.add(it);
  let_see(git, open, reading, changing);
}

bool tells_of_refusal(std::string_view output, const Environment& environment) {
  std::vector<std::string> texts = {"Permission denied", "Operation not permitted", "resolve host",
                                    "name resolution", "lazy fetching disabled"};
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
