// Surroundings: what a command line finds where it runs, on this machine or on another one. Whoever
// judges a line asks here, so that it's judged by the same table everywhere. They are for one
// decision.
#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "agent/workspace_port.h"
#include "base/process/environment.h"
#include "search/files/walk_files.h"

namespace brask {

// All paths are absolute. Asking another machine may throw WorkspaceError.
class Surroundings {
 public:
  using path = std::filesystem::path;

  virtual ~Surroundings() = default;

  virtual bool are_here() const = 0;
  // A line can name more than anybody waits for. After a while nobody looks any further, and who
  // can't tell of all then says so.
  bool are_too_many() const;

  // The variables whose values a line has for sure.
  virtual Environment environment() const = 0;
  // Where a line runs that was given this directory.
  path directory_of(const std::string& workdir, const WorkingDirectory& root) const;

  struct Place {
    path file;
    path real = {};  // without links; empty when nothing is there
    bool is_directory = false, is_file = false;
    // It belongs to a process, or a link through one leads there: it's another for the command.
    bool is_of_process = false;
  };
  // As a command finds them that runs in the directory.
  virtual std::vector<Place> look_at(const std::vector<path>& files,
                                     const path& directory) const = 0;
  Place look_at(const path& file, const path& directory) const {
    return look_at(std::vector{file}, directory).at(0);
  }

  // What a shell makes of patterns that begin at "/" or "~". Nothing when there is too much to look
  // at.
  virtual std::optional<std::vector<path>> matching(
      const std::vector<std::string>& patterns) const = 0;

  // Where a link leads, at the end of all others.
  struct Link {
    path target;
    bool is_directory = false;
  };
  // `link` is null for a file itself.
  using Visitor = std::function<bool(const search::WalkedFile& file, const Link* link)>;
  // As walk_files() does, from a directory. False when nobody can tell of all files there.
  virtual bool walk(const path& directory, const search::WalkOptions& options,
                    const Visitor& visitor) const = 0;

  // Of the working tree of git that a directory is in.
  virtual std::optional<path> top_of_tree(const path& directory) const = 0;
  // What git says there, also when it has found nothing. Nothing when it fails. It starts no
  // program that the repository names; but elsewhere "diff" does, unless somebody has looked
  // whether there are filters. Of a long answer another machine sends what `sieve` leaves: commands
  // of its shell behind a "|".
  virtual std::optional<std::string> git(const path& directory, std::vector<std::string> arguments,
                                         const std::string& input = {},
                                         const std::string& sieve = {}) const = 0;

  // What a line prints that is held to looking; see is_held_to_looking(). Nothing when it fails, or
  // prints more than anybody reads.
  virtual std::optional<std::string> output_of(const std::string& line,
                                               const path& directory) const = 0;

 private:
  static std::chrono::nanoseconds work_of_thread();

  const std::chrono::nanoseconds begun_ = work_of_thread();
};

std::shared_ptr<const Surroundings> surroundings_here();
// Of a workspace, which outlives them, wherever it lies. What has been asked of another machine
// isn't asked again.
std::shared_ptr<const Surroundings> surroundings_of(WorkspacePort& workspace);

}  // namespace brask
