// What the agents of other programs say they have changed. Where nobody else knows what a file
// held, their words tell it.
#pragma once

#include <cstddef>
#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "agent/tool.h"

namespace brask {

class OpenReview;
struct TurnStep;

// Undoes what an agent says it has done. Nothing when nobody can say where the lines were.
std::optional<FileState> undo_told(const std::vector<ToldEdit>& told, const FileState& present);

// What an agent says it has done in its present turn to files of which only it knows what they
// held.
struct ToldInTurn {
  struct File {
    std::vector<ToldEdit> edits = {};          // since somebody else knew what it held
    std::vector<std::string> operations = {};  // that are on record for them
  };
  std::string turn_id;
  std::map<std::filesystem::path, File> files = {};
  std::size_t size = 0;  // of all texts

  void add(const OpenReview& review, const TurnOfTool& by, const std::filesystem::path& place,
           const std::vector<ToldEdit>& told);
};

// What the file held before an agent's edits, if only the agent knows; `undone` is without those of
// this tool. It may have made several before anybody could look at the file: then the earlier ones
// weren't found there, or all at once, and become one operation.
struct BeforeTold {
  FileState state;
  bool is_of_all = false;  // that the turn has on record of the file since somebody knew it
};
BeforeTold before_told(ToldInTurn::File& known, const OpenReview& review,
                       const std::string& session_id, const TurnStep* last,
                       const FileState& present, const FileState& undone,
                       const std::vector<ToldEdit>& told);

}  // namespace brask
