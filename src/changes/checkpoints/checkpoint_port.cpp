#include "changes/checkpoints/checkpoint_port.h"

#include <algorithm>
#include <utility>

#include "base/async/cancel.h"
#include "base/async/parallel.h"
#include "base/async/wait.h"
#include "base/files/change_time.h"
#include "base/files/is_within.h"
#include "base/git/apart_tree.h"
#include "base/git/linked_tree.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "changes/checkpoints/checkpoint_place.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace {

// A turn waits for its checkpoints, for the last one also when it was cancelled.
constexpr auto kLongestCapture = std::chrono::seconds(20);
// Where one has taken too long, the next will do so as well: git may be waiting for a named pipe.
constexpr auto kNextTry = std::chrono::seconds(1);
// Where none is made in that time before a tool, the tries may take a tenth of the time.
constexpr int kMostOfTime = 10;
// The same holds for other working trees that take longer than this.
constexpr auto kShortWait = std::chrono::milliseconds(300);

// Gives whether the work was done. The log says why it wasn't.
bool try_for(Duration limit, const std::string& complaint, const auto& work) {
  const auto is_done = within(limit, [&] { return attempt("changes", complaint, work); });
  if (!is_done) log_warning("changes", complaint + ": it took too long");
  return is_done.value_or(false);
}

}  // namespace

DaemonCheckpointPort::DaemonCheckpointPort(CheckpointStore& checkpoints,
                                           const WorkspaceStore& workspaces,
                                           std::string workspace_id, std::filesystem::path root)
    : checkpoints_(checkpoints),
      workspaces_(workspaces),
      workspace_id_(trim(workspace_id)),
      root_(std::move(root)) {}

std::optional<std::string> DaemonCheckpointPort::capture_boundary(const std::string& session_id,
                                                                  const std::string& turn_id,
                                                                  std::uint64_t turn,
                                                                  Boundary boundary) {
  std::error_code error;
  if (is_blank(session_id) || is_blank(turn_id)) return std::nullopt;
  if (!std::filesystem::is_directory(root_, error)) {
    log_debug("changes", [&] { return "no checkpoint: there is no directory " + root_.string(); });
    return std::nullopt;
  }
  look_after_apart_tree(root_);
  if (boundary == Boundary::before_turn) {
    within(kLongestCapture, [&] { hide_links_to_ignored(root_); });
    forget_apart_trees(root_);
  }
  CheckpointMoment moment =
      moment_of({std::string(trim(session_id)), std::string(trim(turn_id)), turn, ""});
  moment.boundary = boundary;
  if (moment.workspace_id.empty()) return std::nullopt;
  // Alone the second one is of no use, and would keep everybody waiting once more.
  if (boundary == Boundary::after_turn && *begun_.lock() != moment.turn_id) return std::nullopt;
  // This one has all that the last tool has left.
  *after_tool_.lock() = {};
  std::optional<TurnCheckpointRecord> made;
  const auto begin = Clock::now();
  const auto limit = takes_too_long_ ? kNextTry : kLongestCapture;
  try_for(limit, "No checkpoint of session " + moment.session_id + ", turn " + moment.turn_id,
          [&] { made = checkpoints_.create(moment, root_); });
  takes_too_long_ = !made && Clock::now() - begin >= limit;
  if (!made) return std::nullopt;
  *begun_.lock() = moment.turn_id;
  *kept_until_.lock() = made->snapshot.checkpoint_commit ? made->snapshot.whole_until() : 0;
  return made->checkpoint_id;
}

// Empty for one on another machine.
std::string DaemonCheckpointPort::workspace_of(const std::string& root) const {
  const auto found = named_workspace(workspaces_, workspace_id_, root);
  if (found && found->workspace_kind == "remote") return "";
  if (found) return found->id;
  return workspace_id_.empty() ? workspace_id_of(root) : workspace_id_;
}

CheckpointMoment DaemonCheckpointPort::moment_of(const TurnOfTool& tool) const {
  constexpr std::uint64_t kLast = 1UL << 32;  // turns are stored from 0 on
  return {.session_id = tool.session_id,
          .turn_id = tool.turn_id,
          .turn_index = static_cast<std::uint32_t>(std::clamp(tool.turn_number, 1UL, kLast) - 1),
          .workspace_id = workspace_of(to_utf8(root_.native()))};
}

bool DaemonCheckpointPort::capture_beside_tool(const TurnOfTool& tool, bool has_ended) {
  if (tool.begun_at_ms > 0) return true;  // nobody was asked, so it may have begun by now
  if (has_ended) look_after_apart_tree(root_);
  const auto after_tool = after_tool_.lock();
  if (*after_tool) after_tool->join();
  // A helper may still be at work for an earlier turn.
  if (kept_until() == 0 || Clock::now() < next_beside_tool_) return false;
  if (!has_ended) {
    auto other_trees = spawn([&] { keep_other_trees(tool); });
    const auto begin = Clock::now();
    const bool is_kept = keep_in_turn(tool);
    const auto end = Clock::now();
    if (!is_kept) next_beside_tool_ = end + kMostOfTime * (end - begin);
    other_trees.join();
    return is_kept;
  }
  const CancelShield shield;  // it outlives the tool
  *after_tool = spawn([this, tool] {
    // What the tool has written is older than this look, then. Else it might have changed once more
    // in the same moment, and the next tool would need another one. Nor does it seem to be still at
    // work.
    sleep_for(std::chrono::milliseconds(2 * kClockTick));
    keep_in_turn(tool);
  });
  return true;
}

bool DaemonCheckpointPort::keep_in_turn(const TurnOfTool& tool) {
  return try_for(kNextTry, "Nothing kept beside " + tool.tool,
                 [&] { checkpoints_.capture_in_turn(moment_of(tool), root_); });
}

void DaemonCheckpointPort::keep_other_trees(const TurnOfTool& tool) {
  const auto begin = Clock::now();
  if (begin < next_of_other_trees_) return;
  std::error_code error;
  const std::filesystem::path root = std::filesystem::canonical(root_, error);
  const auto git = error ? std::nullopt : git_directories(root);
  if (!git || git->top != root) return;
  auto others = linked_trees(git->shared);
  std::erase_if(others, [&](const auto& it) { return it == root || !is_within(it, root); });
  within(kNextTry, [&] {
    each_in_parallel(others.size(), others, [&](const std::filesystem::path& tree) {
      attempt("changes", "Nothing kept of " + tree.string(),
              [&] { checkpoints_.capture_in_turn(moment_of(tool), tree, true); });
    });
  });
  const auto end = Clock::now();
  if (end - begin > kShortWait) next_of_other_trees_ = end + kMostOfTime * (end - begin);
}

std::shared_ptr<void> DaemonCheckpointPort::announce(const std::string& session_id) {
  return std::make_shared<CheckpointStore::Coming>(
      checkpoints_.announce(std::string(trim(session_id))));
}

}  // namespace brask
