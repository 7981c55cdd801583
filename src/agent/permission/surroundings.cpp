#include "agent/permission/surroundings.h"

#include <dirent.h>
#include <glob.h>
#include <sys/stat.h>

#include <span>
#include <system_error>

#include "agent/permission/foreign_programs.h"
#include "agent/workspace/only_looking.h"
#include "agent/workspace/shell.h"
#include "agent/workspace/written_path.h"
#include "base/async/cancel.h"
#include "base/files/leads_through_process.h"
#include "base/git/linked_tree.h"
#include "base/git/run_git.h"
#include "base/text/utf8_locale.h"
#include "settings/secret_places.h"

namespace brask {

namespace {

using std::filesystem::path;

// Looks at no more entries of directories than that, and ends with its task.
class BoundedGlob {
 public:
  explicit BoundedGlob(const std::string& pattern) {
    left = 100'000;
    found_.gl_opendir = [](const char* name) -> void* { return ::opendir(name); };
    found_.gl_closedir = [](void* directory) { ::closedir(static_cast<DIR*>(directory)); };
    found_.gl_readdir = [](void* directory) -> dirent* {
      const bool goes_on = --left > 0 && !CancelToken::current().cancelled();
      return goes_on ? ::readdir(static_cast<DIR*>(directory)) : nullptr;
    };
    found_.gl_stat = ::stat;
    found_.gl_lstat = ::lstat;
    constexpr int kFlags = GLOB_BRACE | GLOB_TILDE | GLOB_ALTDIRFUNC;
    has_found_ = ::glob(pattern.c_str(), kFlags, nullptr, &found_) == 0;
  }
  ~BoundedGlob() { ::globfree(&found_); }
  BoundedGlob(const BoundedGlob&) = delete;
  BoundedGlob& operator=(const BoundedGlob&) = delete;

  // Whether there was more to look at.
  bool has_given_up() const { return left <= 0; }
  std::span<char* const> paths() const {
    return {found_.gl_pathv, has_found_ ? found_.gl_pathc : 0};
  }

 private:
  static thread_local int left;
  glob_t found_ = {};
  bool has_found_ = false;
};
thread_local int BoundedGlob::left = 0;

class SurroundingsHere : public Surroundings {
 public:
  bool are_here() const override { return true; }
  Environment environment() const override { return without_keys(own_environment()); }

  std::vector<Place> look_at(const std::vector<path>& files, const path&) const override {
    std::vector<Place> places;
    for (const path& file : files) {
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
    std::vector<path> files;
    const auto find = [&](const std::string& pattern) {
      const BoundedGlob found(pattern);
      files.insert(files.end(), found.paths().begin(), found.paths().end());
      throw_if_cancelled();
      return !found.has_given_up();
    };
    for (const std::string& pattern : patterns) {
      if (!find(pattern)) return std::nullopt;
      if (pattern.find_first_of("?[") == pattern.npos) continue;
      // To a shell without a language one character is one byte, to all others it may be several.
      const Utf8Locale locale;
      if (!find(pattern)) return std::nullopt;
    }
    return files;
  }

  bool walk(const path& directory, const search::WalkOptions& options,
            const Visitor& visitor) const override {
    const search::FileVisitor visit = [&](const search::WalkedFile& file) {
      std::error_code error;
      if (!options.links || !std::filesystem::is_symlink(file.path, error)) {
        return visitor(file, nullptr);
      }
      const Link link{std::filesystem::canonical(file.path, error),
                      std::filesystem::is_directory(file.path, error)};
      return visitor(file, &link);
    };
    try {
      walk_files(directory, {&visit, 1}, options);
    } catch (const std::system_error&) {
      // The directory has just gone, and the command won't find it either.
    }
    return true;
  }

  std::optional<path> top_of_tree(const path& directory) const override {
    std::error_code missing;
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
      const bool has_answered = output.status.success() || (output.status.code == 1);
      return has_answered ? std::optional(std::move(output.text)) : std::nullopt;
    } catch (const Failure&) {
      return std::nullopt;
    } catch (const std::system_error&) {
      return std::nullopt;  // there is no git, or no such directory
    }
  }

  std::optional<std::string> output_of(const std::string& line,
                                       const path& directory) const override {
    Environment environment = without_keys(own_environment());
    add_settings(environment, {{"core.quotepath", "false"}});
    forbid_foreign_programs(environment);
    Command command{.program = "sh",
                    .arguments = {"-c", without_foreign_programs(line)},
                    .directory = directory,
                    .environment = std::move(environment),
                    .inherit_environment = false,
                    .pipe_output = true,
                    .pipe_errors = true};
    try {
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
};

}  // namespace

path Surroundings::directory_of(const std::string& workdir, const WorkingDirectory& root) const {
  if (workdir.empty()) return root.text;
  if (!begins_at_home(workdir)) return path(root.text) / workdir;
  return environment()["HOME"] + workdir.substr(1);
}

const Surroundings& surroundings_here() {
  static const SurroundingsHere here;
  return here;
}

}  // namespace brask
