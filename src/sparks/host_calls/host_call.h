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

}  // namespace brask
