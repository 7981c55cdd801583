// What the user decides about the edits of a session. What is decided isn't up for review any more.
//
// Files on disk change only when an edit is taken back, and never when they hold anything that
// can't be told from it: then the file stays as it is, and the edit up for review. All throw
// Failure.
#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/rpc/event_bus.h"
#include "changes/review/review_store.h"

namespace brask {

void accept_session(OpenReview& review, const std::string& session_id);
void accept_file(OpenReview& review, const std::string& session_id, const std::string& file_path);
using EditsOfSessions = std::map<std::string, std::set<std::string>>;  // by their ids
void accept_edits(OpenReview& review, const EditsOfSessions& edits);
// Accepts an edit with all earlier ones on the same file. Gives the path of the file.
std::string accept_operation(OpenReview& review, const std::string& session_id,
                             const std::string& operation_id);

// Rejecting gives the file what it held before the edit.
struct Rejected {
  std::vector<std::string> files = {};
  bool has_whole = false;              // whether nothing is to be said of some of these
  std::string undo_id = {};            // by which what they held comes back; see undo()
  std::vector<std::string> left = {};  // why others stay; only where all edits are rejected
  // What else the user has to hear, such as of files that went back and may still have what
  // commands of the session have written.
  std::vector<std::string> remarks = {};
  bool is_missing = false;  // a new file that somebody has removed since, or moved
  // Of the files, by their paths in the workspace, those that he may have written as well.
  std::vector<std::string> perhaps_his = {};
};
Rejected reject_session(OpenReview& review, const std::string& session_id, bool forget_session);
Rejected reject_file(OpenReview& review, const std::string& session_id,
                     const std::string& file_path);
Rejected reject_operation(OpenReview& review, const std::string& session_id,
                          const std::string& operation_id);

// Brings back what was taken back, as Undos::bring_back() does. Edits that were rejected are up for
// review again.
Undos::BroughtBack undo(OpenReview& review, const std::string& session_id,
                        const std::string& undo_id, const EventBus& events);

// Some turns of the session are gone. Forgets their edits of the files that are `back`, or have
// otherwise got back what they held, and also what was noted of them since the moment
// `files_since`, when the files have gone back to it. The undo in the directory `kept` has them up
// for review again.
using IsGone =
    std::function<bool(const std::optional<std::string>& turn_id, std::uint64_t turn_index)>;
void forget_undone(OpenReview& review, const std::string& session_id, const IsGone& is_gone,
                   std::optional<std::uint64_t> files_since,
                   const std::set<std::filesystem::path>& back = {},
                   const std::filesystem::path& kept = {});

}  // namespace brask
