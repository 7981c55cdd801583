// The Pellwick bundle: a program for Node that drives browsers for agents, if the application has
// brought it along.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <vector>

#include "base/async/deadline.h"
#include "base/files/read_once.h"
#include "base/process/environment.h"
#include "base/process/run.h"

namespace brask {

// Where the bundle is: BRASK_PELLWICK_ROOT, else beside the application that `program` belongs to.
std::optional<std::filesystem::path> find_pellwick_root(const std::filesystem::path& program);
std::optional<std::string> read_bundle_version(const std::filesystem::path& root);

struct NodeRuntime {
  std::filesystem::path program;
  std::string version;  // "v22.11.0"
  std::uint32_t major = 0;
};
std::optional<std::uint32_t> parse_node_major(std::string_view version);

// The user's Node. It is asked for its version once, as long as it stays the same program.
class NodeFinder {
 public:
  std::optional<NodeRuntime> find();

 private:
  ReadOnce<NodeRuntime> known_{1};
};

// A program couldn't be started, or had to be ended.
struct PellwickCutShort : Failure {
  using Failure::Failure;
};

// Runs a command of the bundle and gives what it has answered. What it leaves running stays: that
// may be what holds a browser. Throws PellwickCutShort, or another Failure when the bundle says
// that it has failed; `label` is what people call the command.
Json run_pellwick(const std::filesystem::path& root, const NodeRuntime& node,
                  const std::vector<std::string>& arguments, const Environment& environment,
                  const std::string& label, std::chrono::milliseconds limit);

}  // namespace brask
