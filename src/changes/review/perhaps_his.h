// Files that the user may have saved in another program while a command ran: he leaves no trace
// then. Whoever takes back what the command has done names them.
#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "changes/review/turn_steps.h"
#include "sessions/records/dialog_turn.h"

namespace brask {

// Whether the tool may change files without a word, as commands do: only checkpoints know that.
bool is_unseen(const ToolItemData& tool);

// What the commands of some turns name, and when they ran.
class NamedByCommands {
 public:
  void add(const DialogTurnData& turn);

  // Whether one of them ran then.
  bool ran_at(std::uint64_t moment) const;
  // Those of the files, by their paths in the workspace, that no command names. Where many have
  // changed that are alike, a command has done it. Of a folder that it names he may have a file.
  std::vector<std::string> leave_out(std::vector<std::string> files) const;

 private:
  void add(std::string_view said);

  std::set<std::string> files_;
  std::vector<AtWork> commands_;
};

}  // namespace brask
