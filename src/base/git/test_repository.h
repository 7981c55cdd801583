// For tests: a new repository in a directory of its own.
#pragma once

#include <filesystem>
#include <fstream>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/files/temporary_directory.h"
#include "base/git/trusted.h"
#include "base/process/run.h"
#include "base/text/trim.h"

namespace brask {

// What tests trust, they forget at their end.
inline const bool kKeepsTrust = [] {
  static const TemporaryDirectory notes;
  keep_trust_in(notes.path(), {});
  return true;
}();

// On the branch "main", without a commit. Whatever the user's own git is told to do doesn't
// matter here.
class TestRepository {
 public:
  TestRepository() {
    std::filesystem::create_directory(path());
    git({"init", "-q", "-b", "main"});
    trust(path());  // it may never have a file
  }

  // Neither symbolic links nor a slash at the end.
  std::filesystem::path path() const {
    return std::filesystem::canonical(directory_.path()) / "repository";
  }
  std::filesystem::path operator/(const std::filesystem::path& name) const { return path() / name; }

  // Gives what it wrote, trimmed.
  std::string git(std::vector<std::string> arguments) const {
    Command command{.program = "git", .arguments = std::move(arguments), .directory = path()};
    command.environment = {{"GIT_CONFIG_GLOBAL", "/dev/null"}, {"GIT_CONFIG_NOSYSTEM", "1"},
                           {"GIT_AUTHOR_NAME", "A"},           {"GIT_AUTHOR_EMAIL", "a@b"},
                           {"GIT_COMMITTER_NAME", "A"},        {"GIT_COMMITTER_EMAIL", "a@b"}};
    const Output output = run(command);
    if (!output.status.success()) throw std::runtime_error("git: " + output.errors);
    return std::string(trim(output.text));
  }

  // Also makes the directories on the way.
  void write(const std::filesystem::path& name, std::string_view text) const {
    std::filesystem::create_directories((path() / name).parent_path());
    std::ofstream(path() / name) << text;
  }

  // To be committed.
  void add_submodule(const TestRepository& part, const std::string& name) const {
    git({"-c", "protocol.file.allow=always", "submodule", "--quiet", "add", part.path(), name});
  }

  // All there is. Gives the commit's id.
  std::string commit() const {
    git({"add", "-A"});
    git({"commit", "-q", "--allow-empty", "-m", "More"});
    return git({"rev-parse", "HEAD"});
  }

 private:
  TemporaryDirectory directory_;
};

}  // namespace brask
