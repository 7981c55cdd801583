// Running git: one way for everybody, without questions to the user, and with the answers
// that callers need.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/git/linked_tree.h"
#include "base/process/command.h"
#include "base/process/run.h"
#include "base/process/run_to_its_end.h"

namespace brask {

// Which programs of the user and his repository git may start.
enum class ItsPrograms {
  filters,  // without which it can't tell what a file is in git
  all,      // hooks, file monitors and the like as well: for a command that the user has asked for
  all_but_hooks,  // the same where he hasn't said yes to those
  for_looks,      // what starts in a terminal for who only looks, such as programs for differences
  none,           // files come and go as git stores them: for where the filters fail
};

struct GitOptions {
  // For commands that change the repository or talk to others: all that git writes is whole on the
  // disk when it ends, also after a power cut. The rest only look: they take no lock that
  // somebody's commit could meet.
  bool changes = false;
  // Whether files of a working tree come or go with it: then these are on the disk as well. All
  // that the user asks for may do so.
  bool fills_tree = false;
  ItsPrograms runs = ItsPrograms::filters;
  // Whether git is let finish, also when nobody waits for it any more and when we end. For what
  // would leave half of a change in the user's own files.
  bool to_its_end = false;
  // What git then keeps locked as long as it runs.
  LockedFiles locked = {};
  // Whether git fetches what a partial clone lacks, for somebody who has asked to see just that.
  // It does so as the user, so he has to have said yes, and never where the settings of the
  // repository name programs. All others who look do without.
  bool fetches = false;
  // What the command is about, put behind "--". Each means that file or directory alone,
  // whatever characters are in it. For commands that take pathspecs.
  std::vector<std::string> paths = {};
  std::string input = {};
  // An index for this command alone. The repository's own stays as it is, so no hook hears of it.
  std::string index_file = {};
  // A directory for new objects, which the repository doesn't get. Its "info/alternates" says where
  // git finds all others.
  std::string objects = {};
  // Where else it writes than into the repository, such as a working tree that it is to make.
  std::vector<std::filesystem::path> writes = {};
  // Git, and hooks and filters behind it, find programs as in the user's shell. The first
  // time this asks the shell, which may take seconds.
  bool shell_path = true;

  Duration time = std::chrono::minutes(10);
  std::size_t output = std::size_t{1} << 30;
};

// A command that shows differences as git itself sees them: the programs that the user or a
// repository has for that don't run.
inline std::vector<std::string> plain_diff(std::vector<std::string> arguments) {
  arguments.insert(arguments.begin(), {"diff", "--no-ext-diff", "--no-textconv"});
  return arguments;
}

// What git answers doesn't depend on the user's settings for colours, prefixes and new files.
// An empty directory is ours. Variables by which somebody else's git tells its children
// where they work, as hooks and editors get them, don't reach this one. An argument from
// outside that begins with "-" is an option to git: refuse it, or put "--end-of-options"
// before it. Of `options`, time and output are the business of whoever runs the command.
Command git_command(std::string directory, std::vector<std::string> arguments,
                    const GitOptions& options = {});

// Has git, of any version, and what it starts, take these settings before all others. A name has no
// "=" in it.
using GitSettings = std::vector<std::pair<std::string, std::string>>;
void add_settings(Environment& environment, const GitSettings& settings);

// Puts a command into a cage, where git and all others have a place for what they only write down.
void run_in(const std::shared_ptr<const Cage>& cage, Command& command);

// With these no program runs that a repository names for whoever comes along, but for filters.
inline const GitSettings kOnlyLooking = {{"core.fsmonitor", "false"},
                                         {"core.hooksPath", "/dev/null"},
                                         // Changes in submodules would be shown by their programs.
                                         {"diff.submodule", "short"},
                                         // They would look at signatures.
                                         {"gpg.program", "false"},
                                         {"gpg.x509.program", "false"},
                                         {"gpg.ssh.program", "false"},
                                         // A stranger's may lie at the place of one.
                                         {"submodule.recurse", "false"}};

// What git wrote and how it ended, well or not. Throws std::system_error when it can't be
// started, TimedOut, and a Failure when it writes more than it may: no answer is ever cut
// short. When it has to stop, it may remove its locks first.
Output run_git(std::string directory, std::vector<std::string> arguments,
               const GitOptions& options = {});

// What "git config" says to that. It starts nothing that a repository brings along, so it needs
// neither a cage nor anybody's yes.
Output ask_for_settings(std::vector<std::string> arguments);

// What git said about a failure: its errors, or else its output, as trimmed text.
std::string git_complaint(const Output& output);

// Both give what git wrote, and throw a GitError when anything went wrong. git_text() makes
// it valid text, and tells when git refuses the repository because of its owner. To
// git_bytes() that is a failed command like all others.
std::string git_text(const std::string& directory, std::vector<std::string> arguments,
                     const GitOptions& options = {});
std::string git_bytes(const std::string& directory, std::vector<std::string> arguments,
                      const GitOptions& options = {});

// The records that a command with "-z" has written. They live as long as the output.
std::vector<std::string_view> split_records(std::string_view output);
// The same of what "cat-file --batch" says of objects; nothing where there is none.
std::vector<std::optional<std::string_view>> split_objects(std::string_view output);

// Lists the files that differ, with "--no-renames". "--name-only" also names those that were only
// touched, unless git may lock the index to note that.
inline constexpr const char* kListChanged = "--numstat";
// The paths in what a command with that and "-z" has written. They live as long as the output.
std::vector<std::string_view> split_changed(std::string_view output);

}  // namespace brask
