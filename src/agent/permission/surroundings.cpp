/*
 * Answers what a command line would find on this machine, from the file system, from git and by
 * running lines that are held to looking. Answers for patterns and printed lines are kept, so a
 * second question costs nothing and gets the same answer. Patterns and walks share one allowance
 * of computing time, which begins when the object is made, while git and printed lines get ten
 * seconds for each run. What fails or takes too long mostly comes back as nothing rather than as
 * an exception.
 */
#include "agent/permission/surroundings.h"

#include <time.h>

#include <map>
#include <system_error>
#include <utility>

#include "agent/permission/foreign_programs.h"
#include "agent/workspace/only_looking.h"
#include "agent/workspace/shell.h"
#include "agent/workspace/written_path.h"
#include "base/files/leads_through_process.h"
#include "base/files/matching_files.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "settings/secret_places.h"

namespace brask {

namespace {

using std::filesystem::path;

class SurroundingsHere : public Surroundings {
 public:
  bool are_here() const override { return true; }
  Environment environment() const override { return without_keys(own_environment()); }

  // The directory isn't needed here, as the paths are absolute. There is one place for each file,
  // in the same order, which callers rely on to match them up.
  std::vector<Place> look_at(const std::vector<path>& files, const path&) const override {
    std::vector<Place> places;
    for (const path& file : files) {
      // With an error code a missing file doesn't throw: both flags stay false and the canonical
      // path is empty, which is how a Place says that nothing is there.
      std::error_code error;
      Place place{.file = file, .is_of_process = leads_through_process(file)};
      const auto status = std::filesystem::status(file, error);
      place.is_directory = std::filesystem::is_directory(status);
      place.is_file = std::filesystem::is_regular_file(status);
      place.real = std::filesystem::canonical(file, error);
      places.push_back(std::move(place));
    }
    return places;
  }

  std::optional<std::vector<path>> matching(
      const std::vector<std::string>& patterns) const override {
    // An answer of nothing is kept as well, so patterns that were too many aren't tried again.
    const auto [known, is_new] = matching_.try_emplace(patterns);
    if (is_new) known->second = files_matching(patterns, [&] { return !are_too_many(); });
    return known->second;
  }

  bool walk(const path& directory, const search::WalkOptions& options,
            const Visitor& visitor) const override {
    const search::FileVisitor visit = [&](const search::WalkedFile& file) {
      if (are_too_many()) return false;
      std::error_code error;
      if (!options.links || !std::filesystem::is_symlink(file.path, error)) {
        return visitor(file, nullptr);
      }
      // A link that leads nowhere gets an empty target and counts as no directory.
      const Link link{std::filesystem::canonical(file.path, error),
                      std::filesystem::is_directory(file.path, error)};
      return visitor(file, &link);
    };
    try {
      walk_files(directory, {&visit, 1}, options);
    } catch (const std::system_error&) {
      // The directory has just gone, and the command won't find it either.
    }
    // A visitor that ends the walk itself still gets true, since false only means that the time is
    // used up.
    return !are_too_many();
  }

  std::optional<path> top_of_tree(const path& directory) const override {
    std::error_code missing;
    // A directory that isn't there yet has no canonical path, so its text has to do.
    const path real = std::filesystem::canonical(directory, missing);
    // Also of one that nobody trusts: what git would show or publish there nobody can tell then.
    const auto found = named_directories(missing ? directory.lexically_normal() : real);
    return found ? std::optional(found->top) : std::nullopt;
  }

  std::optional<std::string> git(const path& directory, std::vector<std::string> arguments,
                                 const std::string& input, const std::string&) const override {
    const GitOptions options{.input = input, .shell_path = false, .time = std::chrono::seconds(10)};
    try {
      Output output = run_git(directory, std::move(arguments), options);
      // "git grep" ends with 1 when nothing matches, which is an answer too. Git's fatal errors
      // end with 128.
      const bool has_answered = output.status.success() || (output.status.code == 1);
      return has_answered ? std::optional(std::move(output.text)) : std::nullopt;
    } catch (const std::exception&) {
      return std::nullopt;  // there is no git, or no such directory
    }
  }

  std::optional<std::string> output_of(const std::string& line,
                                       const path& directory) const override {
    const auto [known, is_new] = outputs_.try_emplace({line, directory});
    if (is_new) known->second = printed_by(line, directory);
    return known->second;
  }

 private:
  static std::optional<std::string> printed_by(const std::string& line, const path& directory) {
    Environment environment = without_keys(own_environment());
    // Otherwise git would print "Löhne.key" in quotes, with octal numbers for the "ö", and nobody
    // would find a file of that name.
    add_settings(environment, {{"core.quotepath", "false"}});
    forbid_foreign_programs(environment);
    // The environment isn't inherited, or the keys that were taken out above would come back from
    // this process. Errors have a pipe of their own because they decide below whether a 1 is a
    // failure.
    Command command{.program = "sh",
                    .arguments = {"-c", without_foreign_programs(line)},
                    .directory = directory,
                    .environment = std::move(environment),
                    .inherit_environment = false,
                    .pipe_output = true,
                    .pipe_errors = true};
    try {
      // This has to come before run(), which takes the command over.
      only_let_look(command, directory);
      const Output output =
          run(std::move(command),
              {.time = std::chrono::seconds(10), .output = 4 << 20, .kill_beyond_output = true});
      // Searches that find nothing end with 1 as well.
      const bool has_told =
          output.status.success() || (output.status.code == 1 && output.errors.empty());
      return has_told ? std::optional(output.text) : std::nullopt;
    } catch (const std::exception&) {
      return std::nullopt;  // the line makes the directory before, or the disk is full
    }
  }

  mutable std::map<std::vector<std::string>, std::optional<std::vector<path>>> matching_;
  mutable std::map<std::pair<std::string, path>, std::optional<std::string>> outputs_;
};

}  // namespace

// With the root "/w", "src" gives "/w/src", while "/tmp" stays "/tmp" because an absolute path
// replaces what is before it. With "/home/u" as HOME, "~/x" loses its "~" and gives "/home/u/x".
path Surroundings::directory_of(const std::string& workdir, const WorkingDirectory& root) const {
  if (workdir.empty()) return root.text;
  if (!begins_at_home(workdir)) return path(root.text) / workdir;
  return environment()["HOME"] + workdir.substr(1);
}

// Counts only the time in which this thread computes, not the time it waits. Each thread has its
// own clock, so the surroundings have to be asked on the thread that made them, or the difference
// to `begun_` means nothing.
std::chrono::nanoseconds Surroundings::work_of_thread() {
  struct timespec work = {};
  ::clock_gettime(CLOCK_THREAD_CPUTIME_ID, &work);
  return std::chrono::seconds(work.tv_sec) + std::chrono::nanoseconds(work.tv_nsec);
}

// A search through 50,000 files takes a third of it. What a busy machine does besides doesn't
// count.
bool Surroundings::are_too_many() const {
  return work_of_thread() - begun_ > std::chrono::seconds(5);
}

// Each call makes a new object, with nothing remembered and the whole time still to spend.
std::shared_ptr<const Surroundings> surroundings_here() {
  return std::make_shared<SurroundingsHere>();
}

}  // namespace brask
