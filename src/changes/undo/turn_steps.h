// TurnSteps: what the turns of a session have done to the files of a workspace. Unlike the edits in
// a review it stays, whatever the user decides on them. What the user writes himself is on record
// in the same way: he is one more writer.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/files/change_time.h"
#include "base/files/file_lock.h"
#include "base/files/is_within.h"
#include "base/json/record.h"
#include "base/time/wall_clock.h"
#include "settings/project_move.h"

namespace brask {

// When somebody may have written any file in a folder, or anywhere if that is empty. Whoever takes
// back what a command has done asks by this whether others may have had a part in it.
struct AtWork {
  std::uint64_t begin = 0;
  std::uint64_t end = 0;
  std::string folder = {};

  bool on(const std::filesystem::path& file, std::uint64_t from, std::uint64_t to) const {
    return from <= end + kClockTick && begin <= to + kClockTick &&
           (folder.empty() || is_within(file, folder));
  }
};

// When a tool ran that may have changed any file without a word, such as a command.
struct ToolSpan {
  std::uint64_t begin = 0;
  std::uint64_t end = 0;
  // Whether what was done meanwhile to edited files is among the edits.
  bool is_watched = false;
  bool is_late = false;    // as a TurnStep has it
  bool is_unkept = false;  // likewise
};

// An edit of one file, or a tool that may have changed any. The user's steps have no turn.
struct TurnStep {
  std::optional<std::string> turn_id;
  std::uint64_t turn_index = 0;
  std::uint64_t begun_at_ms = 0;
  std::uint64_t ended_at_ms = 0;  // 0 while the tool runs, and when it has died with its daemon
  std::optional<std::string> file_path;
  // Where any file may have changed, when it isn't about one; everywhere, if that isn't known.
  std::optional<std::string> directory = {};
  std::uint64_t found_at_ms = 0;  // when what was there before had come, if that's known
  std::string before;             // as digest_of() has it, like the next
  std::string after;
  // The permissions of both, if anybody knew them, and those of the folder from which the file was
  // removed: that may go as well.
  std::optional<std::uint32_t> mode_before = {}, mode_after = {}, folder_mode = {};
  std::string identity = {};  // which file was left there; see file_identity()
  // Where a command or the user had taken the file from; `before` is what it held there.
  std::string moved_from = {};
  // Whether it may have begun before anybody heard of it, as the tools of agents do that ask
  // nobody. Nothing is kept right before these.
  bool is_late = false;
  // Whether no checkpoint was made right before it, as where that takes too long.
  bool is_unkept = false;
  // Whether what it did was taken back. It still tells who was at work. Without a turn it's what
  // the user has done to a file of the session: he has rejected edits, or moved it.
  bool is_gone = false;
  std::uint64_t lost_at_ms = 0;  // when another daemon began and hadn't heard of its end
  bool is_running = false;       // as it was read; it may be in another daemon

  // When it was over at the latest.
  std::uint64_t end() const;
  ToolSpan span() const { return {begun_at_ms, end(), ended_at_ms > 0, is_late, is_unkept}; }
  // Whether it's what somebody has found in a file when a tool was over that had run between these
  // times and names no file, such as a command.
  bool was_left_by_tool(std::uint64_t begin, std::uint64_t end) const {
    return begin <= begun_at_ms && begun_at_ms <= end + kClockTick && end <= this->end();
  }
  // Whether somebody has staged or committed the file as it is.
  bool is_claim() const { return after == before && !after.empty(); }

  static void fields(auto& f, auto& it) {
    f("turn_id", it.turn_id);
    f("turn_index", it.turn_index, required);
    f("begun_at_ms", it.begun_at_ms, required);
    f("ended_at_ms", it.ended_at_ms);
    f("file_path", it.file_path);
    f("directory", it.directory);
    f("found_at_ms", it.found_at_ms, omit_if(it.found_at_ms == 0));
    f("before", it.before, omit_if(!it.file_path));
    f("after", it.after, omit_if(!it.file_path));
    f("mode_before", it.mode_before);
    f("mode_after", it.mode_after);
    f("folder_mode", it.folder_mode);
    f("identity", it.identity, omit_if(it.identity.empty()));
    f("moved_from", it.moved_from, omit_if(it.moved_from.empty()));
    f("late", it.is_late, omit_if(!it.is_late));
    f("unkept", it.is_unkept, omit_if(!it.is_unkept));
    f("gone", it.is_gone, omit_if(!it.is_gone));
    f("lost_at_ms", it.lost_at_ms, omit_if(it.lost_at_ms == 0));
  }
};

// What a review calls the text with a digest, and all texts that some steps have found or left.
inline std::string content_of(const std::string& digest) { return "blob-" + digest; }
std::set<std::string> contents_of(const std::vector<TurnStep>& steps);

// Tells all daemons that a tool of the session runs, until it is dropped or the daemon has ended.
[[nodiscard]] FileLock note_running(const std::filesystem::path& review,
                                    const std::string& session_id);

struct TurnSteps {
  std::string session_id;
  std::vector<TurnStep> steps;  // in order

  // Each session has a file in the directory of the review. Whoever calls these has the review
  // open. What can't be read is set aside.
  static std::filesystem::path path(const std::filesystem::path& review,
                                    const std::string& session_id);
  static TurnSteps read(const std::filesystem::path& review, const std::string& session_id);
  // The steps of all sessions that have done anything since that moment, or are doing it.
  static std::vector<TurnSteps> read_since(const std::filesystem::path& review,
                                           std::uint64_t moment);
  // Those of all chats that haven't been deleted.
  static std::vector<TurnSteps> read_of_chats(const std::filesystem::path& review);
  void save(const std::filesystem::path& review) const;
  // The user has renamed or moved files, or folders. The sessions that have edited them have done
  // so under their old names, and know them under the new ones from now on.
  static void follow(const std::filesystem::path& review, const std::vector<ProjectMove>& moves);
  // The session is gone. What it has done stays known: another one that goes back must not take it
  // for its own.
  static void retire(const std::filesystem::path& review, const std::string& session_id);
  // Forgets such sessions some months after their last step.
  static void forget_retired(const std::filesystem::path& review);

  // Adds the step, and forgets those that are too old to go back to.
  void add(TurnStep step);
  // Says of what has died with an earlier daemon that this one has outlived it. Else it would still
  // seem to run when the next one begins. To be called before anything is added.
  void note_lost();

  static void fields(auto& f, auto& it) {
    f("session_id", it.session_id, required);
    f("steps", it.steps);
  }
};

}  // namespace brask
