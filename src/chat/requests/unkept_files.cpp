/*
 * Finds out before a shell command runs which files without a checkpoint it could change, and
 * reports on them once it is over. UnkeptFiles::watch takes the list from at_turn, which remembers
 * it for one turn, and strikes out what lost_by already names. The function it returns holds the
 * rest and compares change times with the moment at which watch was called.
 */
#include "chat/requests/unkept_files.h"

#include <system_error>

#include "agent/permission/shown_files.h"
#include "base/files/change_time.h"
#include "base/git/linked_tree.h"
#include "base/log/attempt.h"
#include "changes/checkpoints/capture.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// Whether that holds for the place, or anything in it. Nobody waits for a look at very many files.
bool may_have_changed(const fs::path& place, std::uint64_t moment) {
  constexpr int kMostFiles = 20'000;
  std::error_code error;
  if (!fs::is_directory(place, error)) {
    const std::uint64_t changed = change_time(place);
    return changed == 0 || changed >= moment;  // or it is gone
  }
  int seen = 0;
  fs::recursive_directory_iterator it(place, error);
  for (const fs::recursive_directory_iterator end; !error && it != end; it.increment(error)) {
    // Directories count as entries too. After 20,000 of them the next one gives true without a
    // look at its time, so a huge place is rather reported than passed over.
    if (++seen > kMostFiles || change_time(it->path()) >= moment) return true;
  }
  return false;
}

}  // namespace

LeftOut UnkeptFiles::at_turn(const std::string& turn_id, const fs::path& top) {
  {
    // The lock is held only for this look, not while git works. Two calls that start a turn at
    // once may therefore both ask git, and the later result stays.
    const auto found = found_.lock();
    if (found->turn_id == turn_id) return found->files;
  }
  LeftOut files;
  attempt("changes", "Nobody can tell which files aren't kept",
          [&] { files = unkept_by_checkpoints(top).missed; });
  *found_.lock() = {turn_id, files};
  return files;
}

std::function<std::string()> UnkeptFiles::watch(const ExecShellIntent& command,
                                                const WorkingDirectory& root,
                                                const std::string& turn_id, bool runs_on) {
  const ShellLine line = read_line(command.command);
  const auto here = root.here();
  // The command is judged first, so one that can't change files costs no call to git.
  const auto git = here && may_change_any(line) ? git_directories(*here) : std::nullopt;
  if (!git || git->top != *here) return nullptr;  // where there are no checkpoints
  LeftOut files = at_turn(turn_id, git->top);
  if (files.empty()) return nullptr;
  // What its words may mean is kept right before it runs.
  for (const auto& it : lost_by(command, root, [&](const auto&) { return files; })) {
    files.erase(it.first);
  }
  // A command that goes on may write after the report, so its files are named without a look at
  // their times.
  const bool may_go_later = runs_on || line.runs_on;
  // `begun` is set here, before the command starts. The rest is captured by value, as the
  // references given to watch may be gone when the report is made.
  return [=, begun = change_time_from_now()] {
    Losses lost;
    for (const fs::path& it : files) {
      if (may_go_later || may_have_changed(it, begun)) lost[it];
    }
    return lost.empty() ? ""
                        : "\n[Nobody has kept what " + named_briefly(lost, root.text) +
                              " held before this command: what that does there can't be undone]";
  };
}

}  // namespace brask
