// What the daemon does for a Spark under its permissions: files, programs and requests, each by a
// method such as "fs.readFile".
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "sparks/records/permissions.h"

namespace brask {

// Who asks, and where it is at home.
struct HostCaller {
  SparkPermissions permissions;
  std::filesystem::path directory;    // of the Spark, or of its draft
  std::filesystem::path sparks_root;  // where all Sparks lie
  std::optional<std::filesystem::path> workspace;
  bool is_isolated = false;  // a reviewed Spark, which may do less
};

// The permissions with real places in them.
struct HostPolicy {
  std::vector<std::string> read;
  std::vector<std::string> write;
  std::vector<std::string> programs;
  std::vector<std::string> hosts;
};
HostPolicy host_policy(const HostCaller& caller);

bool is_host_method(std::string_view method);

// Throws Failure for what is refused and for what goes wrong. A cancel ends programs and requests.
Json call_host(const HostCaller& caller, std::string_view method, const Json& params);

// The three kinds, for call_host: "fs.readFile" and its like; "shell.exec", which is one program
// and never a shell; "net.fetch", a request to a host that the Spark may reach, and never into a
// local network.
Json call_files(const HostCaller& caller, const HostPolicy& policy, std::string_view operation,
                const Json& params);
Json call_shell(const HostCaller& caller, const HostPolicy& policy, std::string_view operation,
                const Json& params);
Json call_net(const HostPolicy& policy, std::string_view operation, const Json& params);

// Ends the programs of the Spark in that directory, and of its drafts, whichever window has them.
// What earlier ones have left running stays: that may be the user's browser or editor.
void end_shell_calls(const std::filesystem::path& spark);

// What a program has written, as Sparks read it.
std::string program_text(const std::string& output, bool is_cut);

}  // namespace brask
