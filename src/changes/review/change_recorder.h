// ChangeRecorder: learns of every edit of an agent, with the contents before and after, so that
// the user can look at it and take it back.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "agent/tool.h"
#include "base/async/guarded.h"
#include "base/files/change_time.h"
#include "base/rpc/event_bus.h"
#include "changes/review/review_store.h"
#include "changes/undo/turn_steps.h"

namespace brask {

class RememberedFolder;

// What a session has done, put on record in one go however many files it's about. The review is
// open for as long as this lives. Throws Failure.
//
// Whoever adds an edit says whose it is, by which tool, and of which file; the rest follows from
// the states of that, also the id and the type unless they are given.
class NewEdits {
 public:
  // A file may be older than the command by which it got there, which `began` then if anybody
  // knows.
  NewEdits(OpenReview& review, const std::string& session_id, std::uint64_t began = 0)
      : review_(review), noted_(TurnSteps::read(review.directory(), session_id)), began_(began) {}

  // Gives the edit as it is on record, until the next one is added.
  const OperationRecord& add(OperationRecord edit, const FileState& before, const FileState& after);
  // Notes for good what was done to a file just now. `before` is the digest of what it held, and
  // `found_at_ms` when that had come, if anybody knows.
  void note(OperationRecord& edit, std::string before, std::uint64_t found_at_ms,
            const FileState& after);
  // Whatever the session has done so far.
  TurnSteps& steps() { return noted_; }
  // Nothing is on record before, and the application hears of nothing.
  void save(const EventBus& events);

 private:
  OpenReview& review_;
  TurnSteps noted_;
  const std::uint64_t began_;
  std::vector<OperationRecord> added_;
};
// The same for one edit. Gives what the application gets to know of it.
Json record_edit(OpenReview& review, OperationRecord edit, const FileState& before,
                 const FileState& after, const EventBus& events);

// Notes how many lines an operation has changed.
void count_lines(OperationRecord& operation, const FileState& before, const FileState& after);

// An operation as the application knows it.
Json summary_of(const OperationRecord& operation);

// What those have in common who record the changes of a session.
struct ChangeRecording {
  // Comes right before and right after each tool that may change files without a word. Whether the
  // workspace was kept as it was then.
  using BesideTool = std::function<bool(const TurnOfTool& tool, bool has_ended)>;
  using Path = std::filesystem::path;

  ReviewStore& store;  // has to outlive it
  ReviewScope scope;
  Path root;  // where relative paths begin
  EventBus events;
  // Hears of each file of this machine that has changed.
  std::function<void(const Path&)> heard = [](const auto&) {};
  BesideTool beside_tool = [](const auto&, bool) { return true; };
  // Until when all files were kept for sure, which counts where they weren't right before a tool.
  std::function<std::uint64_t()> kept_until = [] { return 0; };
  // What was there when the turn began, for tools that may run before anybody hears of them.
  std::shared_ptr<const RememberedFolder> beginning = nullptr;
  // What a file held when the turn began, if anybody knows.
  std::function<std::optional<FileState>(const TurnOfTool&, const Path& file)> before_turn =
      [](const auto&, const auto&) { return std::nullopt; };
};

// What the agents of one session change.
class ChangeRecorder final : public FileMutationPort {
 public:
  explicit ChangeRecorder(ChangeRecording recording)
      : recording_(std::make_shared<const ChangeRecording>(std::move(recording))) {
    if (!recording_->scope.is_remote) has_exact_times(recording_->root);
  }

  Kept keep(const TurnOfTool& by, const std::string& path,
            const std::optional<std::string_view>& content,
            const std::function<std::string()>& read) override;
  void record(const TurnOfTool& by, FileMutation mutation) override;
  // What the tool does to files that the session has edited counts as one more edit of them.
  std::unique_ptr<Watch> watch(const TurnOfTool& by) override;
  std::unique_ptr<Watch> keep_lost_by(const TurnOfTool& by,
                                      const ExecShellIntent& command) override;

 private:
  const std::shared_ptr<const ChangeRecording> recording_;
};

}  // namespace brask
