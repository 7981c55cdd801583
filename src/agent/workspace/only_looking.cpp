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

// What may be read. Keys stay keys.
class OpenPlaces {
 public:
  // What is added, and nothing else.
  OpenPlaces() = default;
  // All but what the user hides at home outside of the workspace, and what is added of that.
  explicit OpenPlaces(const path& workspace)
      : hidden_(std::in_place, nullptr, SecretPlaces::Keys::users_too, workspace) {
    // Who opens the whole home directory doesn't mean what is hidden there.
    const char* const home = std::getenv("HOME");
    std::error_code error;
    if (!home || !is_within(std::filesystem::canonical(home, error),
                            std::filesystem::canonical(workspace, error))) {
      add(workspace);
    }
    of_workspace_ = {workspace};
    if (const auto git = git_directories(workspace)) {
      add(git->shared);
      of_workspace_.insert(of_workspace_.end(), {git->top, git->shared});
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
      if (error || is_shown(real)) continue;
      add(real.filename() == "shims" ? real.parent_path() : real);
      if (real.filename() == "bin") add(real.parent_path() / "lib");
      for (std::filesystem::directory_iterator at(real, error), end; !error && at != end;
           at.increment(error)) {
        if (at->is_symlink(error)) add(at->path());
      }
    }
  }

  const Cage::Places& of_workspace() const { return of_workspace_; }
  const std::set<path>& places() const { return open_; }

  // The places that are shown whole, from this one on.
  void list(const path& place, Cage::Places& all) const {
    const Cage::Shown it = shown(place);
    if (it == Cage::Shown::all) all.push_back(place);
    if (it != Cage::Shown::some) return;
    std::error_code error;
    for (std::filesystem::directory_iterator at(place, error), end; !error && at != end;
         at.increment(error)) {
      if (!at->is_symlink(error)) list(at->path(), all);
    }
  }

  Cage::Shown shown(const path& real) const {
    if (!is_shown(real)) return above_.contains(real) ? Cage::Shown::some : Cage::Shown::none;
    const SecretPlaces& secrets = is_open(real) ? keys_ : *hidden_;
    return secrets.lie_below_real(real.native()) ? Cage::Shown::some : Cage::Shown::all;
  }

 private:
  bool is_shown(const path& real) const {
    return is_open(real) ? !keys_.hold_real(real.native())
                         : hidden_ && !hidden_->hold_real(real.native());
  }
  bool is_open(path place) const {
    for (; place.has_relative_path(); place = place.parent_path()) {
      if (open_.contains(place)) return true;
    }
    return false;
  }

  const SecretPlaces keys_{nullptr, SecretPlaces::Keys::users_too};
  const std::optional<SecretPlaces> hidden_;
  std::set<path> open_, above_;
  Cage::Places of_workspace_;
};

// The user's own settings for git, whichever files have them, as the text of one. What they name to
// be read is added to the places.
std::string settings_for_git(const path& directory, OpenPlaces& open) {
  for (const char* file : {".config/git/ignore", ".config/git/attributes"}) open.add_at_home(file);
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

void put_into(std::shared_ptr<const Cage> cage, Command& command, const std::string& git) {
  const std::string settings = cage->scratch() / "gitconfig";
  std::ofstream(settings) << git;
  command.environment["GIT_CONFIG_GLOBAL"] = settings;
  command.environment["TMPDIR"] = cage->scratch();
  command.cage = std::move(cage);
}

// Where the system has its programs, and the user his own.
Cage::Places places_of_programs(const std::string& search_path) {
  // Git runs all the time, and they stay where they are.
  static auto& known = *new ReadOnce<Cage::Places, std::int64_t>(10);
  return known.get(search_path, unix_seconds() / 10, [&] {
    OpenPlaces open;
    for (const char* place : {"/usr", "/bin", "/sbin", "/lib", "/lib32", "/lib64", "/libx32",
                              "/etc", "/opt", "/snap", "/nix", "/gnu", "/run/current-system"}) {
      open.add(place);
    }
    open.add_programs(search_path);
    Cage::Places all;
    for (const path& place : open.places()) open.list(place, all);
    std::ranges::sort(all);
    return all;
  });
}

}  // namespace

void only_let_look(Command& command, const path& workspace) {
  static const RE2 kGit(R"(\bgit\b)"), kTellOfProcesses(R"(\b(df|ps|pgrep|pidof)\b)");
  if (!Cage::exists()) return;
  const std::string line = command.program + " " + joined(command.arguments, " ");
  OpenPlaces open(workspace);
  open.add_programs(command.environment["PATH"]);
  const std::string git =
      RE2::PartialMatch(line, kGit) ? settings_for_git(command.directory, open) : "";
  put_into(
      std::make_shared<const Cage>([&](const path& place) { return open.shown(place); },
                                   RE2::PartialMatch(line, kTellOfProcesses), open.of_workspace()),
      command, git);
  // Git LFS writes down what it compares.
  add_settings(command.environment, {{"lfs.storage", command.cage->scratch() / "lfs"}});
}

void only_let_work(Command& git, const std::vector<path>& reading,
                   const std::vector<path>& changing) {
  git.environment = without_keys(std::move(git.environment));
  const Cage::Places programs = places_of_programs(git.environment["PATH"]);
  OpenPlaces open;
  for (const auto* places : {&reading, &changing}) {
    for (const path& place : *places) open.add(place);
  }
  const std::string settings = settings_for_git(git.directory, open);
  Cage::Places all = programs;
  all.insert(all.end(), open.places().begin(), open.places().end());
  const auto shows = [&](const path& place) {
    if (place == "/") return Cage::Shown::none;  // all that is shown is in the list
    return std::ranges::binary_search(programs, place) ? Cage::Shown::all : open.shown(place);
  };
  put_into(std::make_shared<const Cage>(shows, false, all, changing), git, settings);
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
