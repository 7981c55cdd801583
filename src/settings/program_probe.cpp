/*
 * Looks for the file of a command in a list of directories that is put together once, when the
 * probe is made: those of PATH first, then the usual places. A later change of PATH needs a new
 * probe. The JSON answer builds on the same search and turns to the managed runtimes only when it
 * finds nothing.
 */
#include "settings/program_probe.h"

#include <cstdlib>

#include "base/process/tools.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

bool looks_like_a_path(std::string_view command) {
  return command.starts_with('.') || command.find_first_of("/\\") != std::string_view::npos;
}

}  // namespace

ProgramProbe::ProgramProbe() : directories_(split_search_path(own_search_path())) {
  Directories usual = {"/opt/homebrew/bin", "/usr/local/bin", "/usr/bin", "/bin"};
  // With an empty HOME the two paths would be relative, and programs would be looked for below the
  // working directory.
  if (const char* home = std::getenv("HOME"); home && *home) {
    usual.push_back(std::filesystem::path(home) / ".cargo" / "bin");
    usual.push_back(std::filesystem::path(home) / ".local" / "bin");
  }
  for (const auto& directory : existing_once(usual)) directories_.push_back(directory);
}

std::optional<std::string> ProgramProbe::find(std::string_view command) const {
  command = trim(command);
  // A path is tested as it stands, and the directories aren't searched for it.
  if (looks_like_a_path(command)) {
    return is_program(command) ? std::optional<std::string>(command) : std::nullopt;
  }
  auto found = find_program(command, directories_);
  // What a version manager has installed only the user's shell knows, and our servers find it.
  if (!found) found = find_tool(command);
  return found ? std::optional(to_utf8(found->native())) : std::nullopt;
}

// A null path means that nothing was found, and "available" is derived from it. The source is then
// null too.
Json ProgramProbe::capability(const std::string& command, const ManagedRuntimes& runtimes) const {
  const auto answer = [&](const Json& source, const Json& path) {
    return Json{{"command", command},  // as it was asked for
                {"available", !path.is_null()},
                {"source", source},
                {"resolvedPath", path}};
  };
  if (const auto path = find(command)) return answer("system", path);
  // Something like "./node" names one certain file, so a runtime with a program of the same name
  // is no answer to it.
  const auto managed = looks_like_a_path(command) ? std::nullopt : runtimes.find(trim(command));
  return managed ? answer("managed", to_utf8(managed->native())) : answer({}, {});
}

}  // namespace brask
