// The shells of this machine: which there are, and which one a request means.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

// A kind of shell that we know, or any other by the name of its program.
class ShellType {
 public:
  // Nothing for names that we don't know.
  static std::optional<ShellType> parse(std::string_view name);
  static ShellType from_executable(const std::string& path);
  // Whatever another machine has.
  static ShellType remote() { return ShellType(nullptr, "Remote"); }

  std::string display_name() const;
  std::string wire_name() const;
  std::string slug() const;  // begins the ids of its programs

  // What it is started with to talk to a person, and to run one command line.
  std::vector<std::string> interactive_arguments() const;
  std::vector<std::string> command_arguments(std::string command) const;

  struct Known;

 private:
  explicit ShellType(const Known* known, std::string name = {})
      : known_(known), name_(std::move(name)) {}

  const Known* known_;
  std::string name_;  // when it isn't known
};

struct Shell {
  ShellType type;
  std::string path;
};

struct FoundShell : Shell {
  std::string id;
  const char* source;  // how it was found
};
std::vector<FoundShell> detect_available_shells();

// The shell with that id; or else the one of that name or path; or else the user's own. Blank
// texts count as missing. Throws Failure.
Shell resolve_shell(const std::optional<std::string>& id, const std::optional<std::string>& name);

// The directory that a request names, which has to exist, or else ours. Throws Failure.
std::filesystem::path resolve_working_directory(const std::optional<std::string>& asked);

// Where a command line goes that does nothing but "cd" to a directory that exists.
std::optional<std::string> maybe_resolve_simple_cd(const std::filesystem::path& from,
                                                   std::string_view command);

}  // namespace brask
