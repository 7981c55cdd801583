// What commands of agents destroy by their own words, and neither git nor a checkpoint has: it is
// kept before they run. Where a file has changed or gone afterwards, that is on record as an edit.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "agent/permission/losses.h"
#include "base/files/change_time.h"
#include "base/files/json_file.h"
#include "changes/review/change_recorder.h"

namespace brask {

// What of it nobody keeps, since there is no room, or since programs make it anew. The user has to
// hear of that before he allows the command. Only a blank path when nothing is kept where it runs,
// and nobody can tell what it does. What a command writes while it `runs_on` behind its call
// nobody keeps.
Losses unkept_by(const ExecShellIntent& command, const WorkingDirectory& root,
                 bool runs_on = false);

// Why something can't come back that is sure to be gone, for who has allowed all commands and reads
// none. Empty when there is nothing.
std::string surely_lost_by(const ExecShellIntent& command, const WorkingDirectory& root);

// What goes with a folder that a tool deletes, and can be kept, and what can't. Nothing goes with a
// link.
struct SortedLosses {
  std::map<std::filesystem::path, Loss> kept;  // files and links
  Losses unkept;
};
SortedLosses lost_with(const std::filesystem::path& folder);

class CommandLosses final : public FileMutationPort::Watch {
 public:
  // Right before the command. Throws Failure or std::system_error when there was room, but
  // something can't be kept all the same.
  CommandLosses(std::shared_ptr<const ChangeRecording> recording, const TurnOfTool& by,
                const ExecShellIntent& command);
  // What the files held goes when they are as before.
  ~CommandLosses() override;

  std::string lost() const override { return lost_; }

 private:
  void record();

  struct File {
    std::filesystem::path place;
    FileState before;  // without the content
    FileMutationPort::Kept kept;
    std::optional<JsonFileStamp> stamp;  // when it had been kept
    bool is_written = false;             // or removed
    bool is_moved = false;               // and still there
    bool may_go_later = false;           // the command runs on behind its call
  };

  const std::shared_ptr<const ChangeRecording> recording_;
  const TurnOfTool by_;
  const std::uint64_t begun_at_ms_ = change_time_from_now();
  std::vector<File> files_;
  std::string lost_;
};

}  // namespace brask
