// Writing: a tool is about to change files. In the end what it has done is on record, as the doing
// of its session.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/files/change_time.h"
#include "changes/checkpoints/moved_files.h"
#include "changes/review/change_recorder.h"

namespace brask {

// How it is put on record that a tool edits the file that it names. NewEdits adds the rest.
OperationRecord edit_by(const ChangeRecording& recording, const TurnOfTool& by,
                        const std::string& named);

// Whether a recorded path leads where it did at the edit. If not, there is another file.
bool leads_there(const RemoteHost* machine, const std::string& root, const OperationRecord& edit);

// Looks at the files that the session has edited before, and at those that the tool names, when it
// begins and when it ends. What somebody else has on record meanwhile, or may have done by a tool
// of his, is not its doing.
class Writing final : public FileMutationPort::Watch {
 public:
  Writing(std::shared_ptr<const ChangeRecording> recording, TurnOfTool by);
  ~Writing() override { end({}); }

  void name(const std::string& path) override { see(path, true); }
  void unname() override;
  std::string lost() const override { return *lost_.lock(); }
  std::optional<std::string> end(const std::vector<ToldEdit>& told) override;

 private:
  struct Found {
    FileState state;  // without the content while the last edit has it
    std::string digest;
    std::string identity = {};  // see file_identity()
    FileMutationPort::Kept kept = {};
    std::uint64_t last_edit_ms = 0;              // when the session had edited it last
    std::optional<OperationRecord> named = {};   // the edit of it, if the tool has named it
    std::optional<FileState> at_beginning = {};  // of the turn, if it's named
  };

  void see(const std::string& path, bool is_alone);
  std::optional<std::string> record_all(const std::vector<ToldEdit>& told);
  bool record(OpenReview& review, NewEdits& edits, const RemoteHost* machine,
              const std::filesystem::path& place, const TurnStep* last,
              const std::vector<ToldEdit>& told);
  bool has_found_done(OpenReview& review, NewEdits& edits, const std::filesystem::path& place,
                      const std::vector<ToldEdit>& told) const;
  std::optional<FileState> before(const OpenReview& review, const std::filesystem::path& place,
                                  const TurnStep* last, const FileState& present, bool is_told,
                                  const std::optional<FileState>& undone);
  std::vector<TurnStep> others_on(const OpenReview& review,
                                  const std::filesystem::path& place) const;
  bool is_theirs(const OpenReview& review, const std::filesystem::path& place,
                 const FileState& present) const;
  void record_moved();
  // When the tool may have begun to write.
  std::uint64_t earliest() const { return by_.begun_at_ms > 0 ? by_.begun_at_ms : begun_at_ms_; }
  // Whether what was found is perhaps its work already. Nobody knows exactly when one began that
  // hasn't asked.
  bool may_have_written(const FileState& found) const {
    return found.changed_at_ms + (by_.begun_at_ms > 0 ? kClockTick : 0) >= earliest();
  }
  void end_step(TurnSteps& noted) const;

  const std::shared_ptr<const ChangeRecording> recording_;
  const TurnOfTool by_;
  // What was there right before the tool, or before the turn if nobody was asked for leave.
  std::shared_ptr<const RememberedFolder> remembered_;
  std::uint64_t begun_at_ms_ = 0, ended_at_ms_ = 0;
  std::map<std::filesystem::path, Found> found_;
  struct Gone {
    std::string identity;
    FileState before;
  };
  std::map<std::filesystem::path, Gone> gone_;  // edited files that the tool has removed
  bool has_ended_ = false;
  bool waits_ = false;       // for leave, and has done nothing
  bool is_all_told_ = true;  // by the agent: exactly what the tool has changed
  Guarded<std::string> lost_;
  std::optional<FileLock> running_;
  // What all have done since the tool began, as it was read for the first file.
  mutable std::optional<std::vector<TurnSteps>> steps_;
};

}  // namespace brask
