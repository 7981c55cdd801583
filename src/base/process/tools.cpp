#include "base/process/tools.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "base/async/fair_guarded.h"
#include "base/files/entries_in.h"
#include "base/process/run.h"
#include "base/text/trim.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// "node" and "node@20" of a package manager that keeps several versions, the newest first.
Directories node_directories() {
  Directories found;
  for (const fs::path root : {"/opt/homebrew/opt", "/usr/local/opt"}) {
    found.push_back(root / "node" / "bin");
    Directories versions = entries_in(root);
    std::erase_if(versions,
                  [](const fs::path& it) { return !it.filename().string().starts_with("node@"); });
    // The longer number is the larger one.
    std::ranges::sort(versions, std::greater(),
                      [](const fs::path& it) { return std::pair(it.native().size(), it); });
    for (const fs::path& version : versions) found.push_back(version / "bin");
  }
  return found;
}

Directories ask_login_shell() {
  Directories shells;
  if (const char* own = std::getenv("SHELL")) shells.emplace_back(trim(own));
  add_new(shells, {"/bin/zsh", "/bin/bash"});
  const Deadline deadline = after(std::chrono::seconds(5));
  for (const auto& shell : shells) {
    try {
      // Its start-up files may leave an agent running that holds the output open. Some have locks,
      // which would stay for ever if they were killed at once.
      Output output = run({.program = shell, .arguments = {"-lc", "printf '%s' \"$PATH\""}},
                          {.time = deadline - Clock::now(),
                           .leave_rest_after = std::chrono::milliseconds(100),
                           .grace = std::chrono::seconds(5)});
      if (!output.status.success()) continue;
      // They may also have printed something of their own before.
      std::ranges::replace(output.text, '\n', ':');
      auto directories = split_search_path(trim(output.text));
      if (!existing_once(directories).empty()) return directories;
    } catch (const std::exception&) {
      // This shell can't tell; the next one may.
    }
  }
  return {};
}

// Found out by the first who asks. The others wait for it, and can be cancelled: waiting for a
// static variable could not. A shell that has failed, as a slow one does right after the machine
// has started, is asked again.
Directories of_login_shell() {
  struct Answer {
    Directories directories;
    Deadline next;
  };
  static FairGuarded<Answer> known;
  const auto answer = known.lock();
  if (answer->directories.empty() && answer->next <= Clock::now()) {
    const Deadline start = Clock::now();
    answer->directories = ask_login_shell();
    answer->next = Clock::now() + 2 * (Clock::now() - start);
  }
  return answer->directories;
}

}  // namespace

Directories tool_directories() {
  Directories directories = {"/opt/homebrew/bin", "/opt/homebrew/sbin", "/usr/local/bin",
                             "/usr/local/sbin",   "/opt/local/bin",     "/opt/local/sbin"};
  add_new(directories, node_directories());
  add_new(directories, of_login_shell());
  return existing_once(directories);
}

std::optional<fs::path> find_tool(std::string_view name) {
  if (const auto found = find_program(name, split_search_path(own_search_path()))) return found;
  return find_program(name, tool_directories());
}

Command tool(std::string program, std::vector<std::string> arguments) {
  Command command{.program = std::move(program), .arguments = std::move(arguments)};
  Directories directories;
  add_new(directories, split_search_path(own_search_path()));
  add_new(directories, tool_directories());
  if (!directories.empty()) command.environment["PATH"] = join_search_path(directories);
  return command;
}

}  // namespace brask
