// ChangeRecorder: learns of every edit of an agent, with the contents before and after, so that
// the user can look at it and take it back.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "agent/tool.h"
#include "base/rpc/event_bus.h"
#include "changes/review/review_store.h"

namespace brask {

struct Edit {
  std::string session_id;
  std::optional<std::string> turn_id = {};
  std::uint64_t turn_index = 0;  // from 0
  std::string tool = "Edit";
  std::string file_path;  // absolute, or from the root of the workspace
  FileState before;
  FileState after;
  std::optional<std::string> type = {};  // else what the states say
  std::optional<std::string> id = {};
};

// Records an edit and tells the application. Gives what the application gets to know of it.
// Throws Failure.
Json record_edit(OpenReview& review, const Edit& edit, const EventBus& events);

// Notes how many lines an operation has changed.
void count_lines(OperationRecord& operation, std::string_view before, std::string_view after);

// What is at a path of this machine, at the end of its links. A folder is no file.
FileState state_on_disk(const std::filesystem::path& path);

// A digest of what a file holds; nothing where there is no file, and "?" where nobody can read it.
std::string digest_of(const FileState& state);
inline std::string digest_at(const std::filesystem::path& path) {
  return digest_of(state_on_disk(path));
}

// An operation as the application knows it.
Json summary_of(const OperationRecord& operation);

// What the agents of one session change.
class ChangeRecorder final : public FileMutationPort {
 public:
  // Hears of each file of this machine that has changed.
  using Heard = std::function<void(const std::filesystem::path& file)>;
  // Comes right before and right after each tool that may change files without a word.
  using BesideTool = std::function<void(const TurnOfTool& tool)>;

  // `root` is where relative paths begin. The store has to outlive it.
  ChangeRecorder(
      ReviewStore& store, ReviewScope scope, std::filesystem::path root, EventBus events,
      Heard heard = [](const auto&) {}, BesideTool beside_tool = [](const auto&) {})
      : store_(store),
        scope_(std::move(scope)),
        root_(std::move(root)),
        events_(std::move(events)),
        heard_(std::move(heard)),
        beside_tool_(std::move(beside_tool)) {}

  void record(const TurnOfTool& by, const FileMutation& mutation) override;
  // What the tool does to files that the session has edited counts as one more edit of them.
  std::unique_ptr<Watch> watch(const TurnOfTool& by) override;

 private:
  ReviewStore& store_;
  const ReviewScope scope_;
  const std::filesystem::path root_;
  const EventBus events_;
  const Heard heard_;
  const BesideTool beside_tool_;
};

}  // namespace brask
