/*
 * Decides what a Spark's host call may do and hands it on by the part of the method before the
 * dot. call_host first refuses methods of other areas, then applies the stricter rules for
 * isolated Sparks. It answers "os" itself; for the rest host_policy turns the declared permissions
 * into a HostPolicy, which goes to call_files, call_shell or call_net. The policy is made anew for
 * each call, so it follows the permissions and the workspace in the given HostCaller.
 */
#include "sparks/host_calls/host_call.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "base/json/elements.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"

namespace brask {

namespace {

std::string home_directory() {
  const char* home = std::getenv("HOME");
  return home ? home : "";
}

// A place that a declaration names.
std::string place_of(const std::string& declared, const HostCaller& caller) {
  // An empty answer means that there is no such place, for instance without a workspace or HOME;
  // places_of then drops the entry. Other texts count as paths as they stand.
  if (declared == "{appdata}") return caller.directory;
  if (declared == "{workspace}") return caller.workspace.value_or("");
  if (declared == "{home}") return home_directory();
  if (declared == "{user-selected}") return "";
  return declared;
}

std::vector<std::string> places_of(const std::optional<std::vector<std::string>>& declared,
                                   const HostCaller& caller) {
  std::vector<std::string> places;
  if (!declared) return places;
  for (const std::string& entry : *declared) {
    // Slashes at the end go, so that "/Docs//" and "/Docs" are the same folder. Entries that are
    // empty or not UTF-8 are left out, and the others still count.
    std::string place(directory_without_slashes(place_of(entry, caller)));
    if (!place.empty() && is_utf8(place)) places.push_back(std::move(place));
  }
  return places;
}

constexpr auto kInterpreters =
    std::to_array<std::string_view>({"sh", "zsh", "cmd", "bun", "bash", "fish", "pwsh", "node",
                                     "deno", "ruby", "perl", "python", "python3", "powershell"});

// A reviewed Spark runs the programs that its review has seen, and no code of its own.
void check_isolated(const HostCaller& caller, std::string_view method, const Json& params) {
  if (method == "os.info" && !(caller.permissions.host && caller.permissions.host->system_info)) {
    throw Failure("This reviewed Spark does not have system-info permission.");
  }
  if (method != "shell.exec") return;
  // A blank command is let through, as the args below are what counts then.
  if (!is_blank(params["command"].text().value_or(""))) {
    throw Failure("Isolated Sparks must use shell.exec args and cannot execute command strings.");
  }
  const auto arguments = elements(params["args"]);
  if (arguments.empty()) {
    throw Failure("Isolated Sparks must use a non-empty shell.exec args array.");
  }
  // Checked for the whole array, which also makes sure that the first element has a text to take
  // below.
  if (!std::ranges::all_of(arguments, [](const Json& it) { return it.text().has_value(); })) {
    throw Failure("Isolated shell.exec args must all be strings.");
  }
  const std::string_view path = *arguments[0].text();
  // The bare name is compared, whatever folder or case it came in: "C:\bin\Bash.EXE" becomes
  // "bash.exe" and then "bash". Without a slash find_last_of gives npos, and npos + 1 is 0, the
  // whole text.
  std::string program = to_lower(path.substr(path.find_last_of("/\\") + 1));
  while (program.ends_with(".exe")) program.resize(program.size() - 4);
  if (std::ranges::find(kInterpreters, program) != kInterpreters.end()) {
    throw Failure("Shells and general-purpose interpreters are forbidden for isolated Sparks.");
  }
}

// The number of processors is at least 1, even if sysconf answers -1. The memory sizes are fixed
// zeros and say nothing about the machine.
Json system_information(std::string_view operation) {
  if (operation != "info") throw Failure(fill_in("unknown os method: {}", operation));
  // Pages know this platform only.
  return {{"platform", "darwin"},
          {"homedir", home_directory()},
          {"tmpdir", std::filesystem::temp_directory_path().string()},
          {"cpus", std::max(1L, ::sysconf(_SC_NPROCESSORS_ONLN))},
          {"totalmem", 0},
          {"freemem", 0}};
}

}  // namespace

HostPolicy host_policy(const HostCaller& caller) {
  const SparkPermissions& declared = caller.permissions;
  HostPolicy policy;
  if (declared.fs) {
    policy.read = places_of(declared.fs->read, caller);
    policy.write = places_of(declared.fs->write, caller);
  }
  // A declared permission without a list gives an empty one, the same as no permission at all.
  if (declared.shell) policy.programs = declared.shell->allow.value_or(std::vector<std::string>());
  if (declared.net) policy.hosts = declared.net->allow.value_or(std::vector<std::string>());
  return policy;
}

// The dot is required: "fs" alone is no host method, and "fsx.read" has the area "fsx". The
// operation isn't checked, so "fs.nothing" passes here and fails in call_files.
bool is_host_method(std::string_view method) {
  const std::size_t dot = method.find('.');
  const std::string_view area = method.substr(0, dot);
  return dot != method.npos && (area == "fs" || area == "shell" || area == "os" || area == "net");
}

Json call_host(const HostCaller& caller, std::string_view method, const Json& params) {
  if (!is_host_method(method)) {
    throw Failure(
        fill_in("method '{}' is not a host primitive (only fs.*/shell.*/os.*/net.* are supported)",
                method));
  }
  if (caller.is_isolated) check_isolated(caller, method, params);
  const std::string_view area = method.substr(0, method.find('.'));
  // The check above guarantees the dot, so the start is never past the end. "fs.readFile" splits
  // into "fs" and "readFile".
  const std::string_view operation = method.substr(area.size() + 1);
  if (area == "os") return system_information(operation);
  const HostPolicy policy = host_policy(caller);
  if (area == "fs") return call_files(caller, policy, operation, params);
  if (area == "shell") return call_shell(caller, policy, operation, params);
  // What is left can only be "net". A new area in is_host_method needs its own branch above, or it
  // would end up here.
  return call_net(policy, operation, params);
}

}  // namespace brask
