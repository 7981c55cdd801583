#include "agent/permission/losses.h"

#include <algorithm>
#include <map>
#include <optional>
#include <ranges>
#include <system_error>
#include <utility>
#include <vector>

#include "agent/permission/foreign_programs.h"
#include "agent/permission/program_table.h"
#include "agent/permission/programs.h"
#include "agent/permission/shown_files.h"
#include "agent/permission/surroundings.h"
#include "agent/workspace/written_path.h"
#include "base/files/is_within.h"
#include "base/files/made_again.h"
#include "base/git/linked_tree.h"
#include "base/text/joined_briefly.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"
#include "search/files/ignore_rules.h"

namespace brask {

namespace {

namespace fs = std::filesystem;
using std::filesystem::path;

bool moves(const ShellCommand& command) { return program_name(command) == "mv"; }

// Whether a command may write files in their places, also such as weren't there before the line.
bool writes(const ShellCommand& command) {
  const auto touched = touched_by(command);
  return !moves(command) && (!command.outputs.empty() || may_change_any({.commands = {command}}) ||
                             (touched && !touched->changed.empty()));
}

// Whether it does nothing to a file that the line has moved before.
bool leaves_what_was_moved(const ShellCommand& command) {
  const auto touched = touched_by(command);
  return moves(command) || (touched && touched->only_reads) || program_name(command) == "mkdir";
}

// Whether it leaves alone what has a second name, as it gets to be kept.
bool refuses_second_names(const ShellCommand& command) {
  const ProgramRow* row = find_row(program_name(command));
  return row && row->names == kCompressors;
}

// What of a working tree is kept, found out only when somebody needs to know.
class Keeping {
 public:
  Keeping(const path& project, const FindLeftOut& find_left_out)
      : project_(project), find_left_out_(find_left_out), git_(git_directories(project)) {}

  const LeftOut& left_out() {
    if (left_out_) return *left_out_;
    left_out_.emplace();
    try {
      if (git_) left_out_ = find_left_out_(git_->top);
    } catch (const std::exception&) {
      keeps_nothing_ = true;  // then nothing counts as kept there
    }
    return *left_out_;
  }

  // There are no checkpoints of a part of a repository.
  bool is_any() {
    left_out();
    return !keeps_nothing_ && project_ == git_->top;
  }

  // What a file or folder is lost with: itself, or a folder around it that git ignores. Nothing
  // when it's kept. Going back brings nothing back from git where the project is a part of a
  // repository.
  std::optional<path> lost_with(const path& file) {
    if (!git_ || !is_within(file, git_->top)) return file;
    const LeftOut& unkept = left_out();
    // Nothing else has the commits and what is parked.
    if (keeps_nothing_ || loses_repository_ || file.filename() == ".git") return file;
    if (is_of_repository(file)) return file;
    for (path at = file; at.has_relative_path(); at = at.parent_path()) {
      if (unkept.contains(at)) return at;
    }
    return project_ == git_->top ? std::nullopt : std::optional(file);
  }

  // Whether git has its own data in the file. What only locks some is worth nothing.
  bool is_of_repository(const path& file) const {
    return git_ && is_within(file, git_->top / ".git") && file.extension() != ".lock";
  }
  // From now on git keeps nothing.
  void lose_repository() { loses_repository_ = true; }

  // Git may just have taken too long.
  bool is_unsure(const path& file) const {
    return git_ && keeps_nothing_ && is_within(file, git_->top);
  }

  bool is_passing(const path& file) {
    const bool is_of_git = git_ && is_within(file, git_->top);
    const auto unkept = is_of_git ? lost_with(file) : std::nullopt;
    if (is_of_git && (keeps_nothing_ || !unkept)) return false;
    for (path at = file; at != project_ && at.has_relative_path(); at = at.parent_path()) {
      if (is_cache(at) || (unkept && is_marked_by_builds(at))) return true;
      const bool is_of_build = unkept && is_made_again(at);
      if (is_of_build && (is_within(at, *unkept) || ignores_folder(*unkept) || ignores_all_in(at)))
        return true;
    }
    std::error_code error;
    const bool is_cached = std::ranges::find(file, path(".cache")) != file.end();
    return !is_of_git && !is_within(file, project_) &&
           (is_cached || is_within(file, "/tmp") ||
            is_within(file, fs::temp_directory_path(error)));
  }

  // In the place of all files in such a folder stands the folder.
  void join(Losses& lost) const {
    if (!left_out_) return;
    for (const path& folder : *left_out_) {
      const auto first = lost.upper_bound(folder);
      if (first == lost.end() || !is_within(first->first, folder) || !goes_whole(folder, lost)) {
        continue;
      }
      Loss whole{.is_unsure = true};
      for (auto it = first; it != lost.end() && is_within(it->first, folder); it = lost.erase(it)) {
        whole.is_written |= it->second.is_written;
        whole.is_unsure &= it->second.is_unsure;
      }
      lost.emplace(folder, whole);
    }
  }

 private:
  // As by "build/*". Who ignores just "vendor/a.csv" may have written all that is in "vendor".
  bool ignores_all_in(const path& folder) { return ignores(folder / "any name", false); }
  // Such as "vendor/bundle".
  bool ignores_folder(const path& place) {
    std::error_code error;
    return fs::is_directory(place, error) && ignores(place, true);
  }

  bool ignores(const path& place, bool is_directory) {
    const auto [known, is_new] = ignores_.try_emplace(place);
    if (is_new) {
      const auto rules = search::IgnoreRules::around(place);
      known->second = rules.git_ignores(place.native(), is_directory).value_or(false);
    }
    return known->second;
  }

  static bool goes_whole(const path& folder, const Losses& lost) {
    std::error_code error;
    for (fs::recursive_directory_iterator it(folder, error), end; !error && it != end;
         it.increment(error)) {
      if (!lost.contains(it->path()) && !fs::is_directory(it->symlink_status(error))) return false;
    }
    return !error;
  }

  const path project_;
  const FindLeftOut& find_left_out_;
  const std::optional<GitDirectories> git_;
  std::optional<LeftOut> left_out_;
  std::map<path, bool> ignores_;
  bool keeps_nothing_ = !git_, loses_repository_ = false;
};

struct Change {
  path file;
  bool is_written = false, is_moved = false;  // else it is removed
  bool is_unsure = false;
};

// What a command does by its own words. A folder that is lost as a whole is one thing.
std::vector<Change> changes_by(const std::string& command, const path& directory,
                               Keeping& keeping) {
  std::vector<Change> changes;
  // Keep no file back, and so hear of all of them.
  const auto hear = [&](bool is_written, bool is_moved) {
    return KeptFiles{
        .hold =
            [&, is_written, is_moved](const path& file) {
              changes.push_back({file.lexically_normal(), is_written, is_moved});
              return false;
            },
        .may_lie_below = [&](const path& it) { return !keeping.lost_with(it.lexically_normal()); },
        .note_unsure =
            [&, is_written, is_moved](const path& given) {
              const path place = directory_without_slashes(given.lexically_normal().native());
              std::error_code error;
              if (fs::is_regular_file(place, error)) {
                changes.push_back({place, is_written, is_moved, true});
                return;
              }
              for (const path& it : keeping.left_out()) {
                const bool is_inside = place.empty() || is_within(it, place);
                if (is_inside || is_within(place, it)) {
                  changes.push_back({is_inside ? it : place, is_written, is_moved, true});
                }
              }
            }};
  };
  const auto around = surroundings_here();
  auto lines = meant_by_aliases(command, directory, *around);
  lines.push_back(command);
  for (const std::string& line : lines) {
    kept_file_changed(read_line(line), directory, hear(true, false), hear(false, false),
                      hear(false, true), *around);
  }
  if (around->are_too_many()) hear(true, false).note_unsure({});
  return changes;
}

}  // namespace

Losses lost_by(const ExecShellIntent& command, const WorkingDirectory& root,
               const FindLeftOut& find_left_out, bool also_moved) {
  const auto known = root.here();
  Losses losses;
  if (!known) return losses;
  const path here = *known;
  Keeping keeping(here, find_left_out);
  // Files take the places of such that are lost. Who refuses that wants both back.
  bool takes_places = false;
  std::error_code no_project;
  const path top = fs::canonical(here, no_project);
  const auto note_one = [&](const path& given, Loss loss) {
    path file = directory_without_slashes(given.lexically_normal().native());
    std::error_code error;
    if (!fs::exists(fs::symlink_status(file, error))) return;
    // A folder may be a link, and what is behind it nobody keeps for the project.
    if (const path folder = fs::canonical(file.parent_path(), error); !error) {
      file = seen_from(here, folder, top) / file.filename();
    }
    const bool is_device = is_within(file, "/dev") && !is_within(file, here);
    if (is_device) return;
    if (!takes_places && !keeping.lost_with(file)) return;
    loss.is_unsure |= keeping.is_unsure(file);
    const auto [known, is_new] = losses.try_emplace(std::move(file), loss);
    known->second.is_written |= loss.is_written;
    known->second.is_unsure &= loss.is_unsure;
    known->second.is_moved &= loss.is_moved;
  };
  // SQLite has the newest rows of a database in a file beside it, and whoever opens that next takes
  // them up. So they are one thing.
  const auto note = [&](const path& file, const Loss& loss) {
    for (const char* const part : {"", "-wal", "-shm", "-journal"})
      note_one(path(file) += part, loss);
    std::error_code error;  // who writes to a link writes what it leads to
    if (!loss.is_written || !fs::is_symlink(file, error)) return;
    const path target = fs::canonical(file, error);
    if (fs::is_regular_file(target, error)) note_one(target, loss);
  };
  const ShellLine line = read_line(command.command);
  const path directory = command.workdir.empty() ? here : written_path(here, command.workdir);
  const std::vector<Change> changes = changes_by(command.command, directory, keeping);
  Loss gone{.is_written = std::ranges::any_of(line.commands, refuses_second_names)};
  const auto note_changes = [&](bool with_moved) {
    path whole;
    for (const auto& [file, is_written, is_moved, is_unsure] : changes) {
      if (is_moved && !with_moved) continue;
      std::error_code error;
      const bool is_folder = fs::is_directory(file, error);
      // What comes into a folder leaves the rest there as it is.
      if (is_written ? is_folder && !is_unsure : !whole.empty() && is_within(file, whole)) continue;
      note(file, {.is_written = is_written || gone.is_written, .is_unsure = is_unsure});
      if (is_folder && losses.contains(file)) whole = file;
    }
  };
  note_changes(false);
  const auto is_of_git = [&](const auto& it) { return keeping.is_of_repository(it.first); };
  if (std::ranges::any_of(losses, is_of_git)) {
    keeping.lose_repository();
    note_changes(false);
  }
  // What is only moved is still there, unless it has taken the place of another file, with which it
  // would go again.
  if (std::ranges::any_of(line.commands, moves) &&
      (!std::ranges::all_of(line.commands, leaves_what_was_moved) ||
       std::ranges::any_of(losses | std::views::values, &Loss::is_written))) {
    gone.is_written |= std::ranges::any_of(line.commands, writes);
    takes_places = std::ranges::all_of(line.commands, moves);
    note_changes(true);
  }
  for (const Change& it : changes) {
    if (also_moved && it.is_moved) {
      note(it.file, {.is_written = true, .is_unsure = true, .is_moved = true});
    }
  }
  keeping.join(losses);
  for (auto& [file, loss] : losses) loss.is_passing = keeping.is_passing(file);
  return losses;
}

bool may_lose_any(const ExecShellIntent& command, const WorkingDirectory& root,
                  const FindLeftOut& find_left_out) {
  const auto here = root.here();
  return here && may_change_any(read_line(command.command)) &&
         !Keeping(*here, find_left_out).is_any();
}

std::string named_briefly(const Losses& files, const path& directory) {
  std::vector<std::pair<path, Loss>> sorted(files.begin(), files.end());
  std::ranges::stable_sort(sorted, {}, [](const auto& it) {
    const bool is_last = it.second.is_passing;
    return std::pair(is_last, is_last && it.first.filename().native().starts_with('.'));
  });
  std::vector<std::string> names;
  for (const auto& [file, loss] : sorted | std::views::take(5)) {
    names.push_back(to_utf8(is_within(file, directory) ? file.lexically_relative(directory).native()
                                                       : file.native()));
  }
  names.resize(files.size());  // of the others only their number is told
  return joined_briefly(std::move(names));
}

}  // namespace brask
