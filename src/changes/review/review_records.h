// What is kept of the edits that agents make in one workspace. The contents of the files lie beside
// it as blobs.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/json/record.h"

namespace brask {

// What stood at a path at one moment. Of a file that nobody could read there is no blob.
struct RecordedState {
  bool existed = false;
  std::optional<std::string> blob_id = {};
  std::optional<std::string> link = {};    // where it led, if it was itself a link
  std::optional<std::uint32_t> mode = {};  // its permissions, if anybody knew them
};

struct OperationRecord {
  std::string operation_id;
  std::string session_id;
  std::optional<std::string> turn_id;  // of what the engine has recorded
  std::uint64_t turn_index = 0;
  std::uint64_t seq_in_turn = 0;
  std::string file_path;  // absolute, or as the caller gave it
  // Where a command had taken the file from, if that is all that has become of it or the rest is
  // the command's doing as well.
  std::optional<std::string> moved_from = {};
  // The permissions of the folder from which it was removed, since that may go as well.
  std::optional<std::uint32_t> folder_mode = {};
  std::string operation_type;
  std::string tool_name;
  RecordedState before;
  RecordedState after;
  std::uint64_t timestamp_secs = 0;
  std::uint32_t timestamp_nanos = 0;
  std::uint64_t lines_added = 0;
  std::uint64_t lines_removed = 0;
  std::uint64_t lines_modified = 0;  // how many places have changed
  bool accepted = false;

  auto time() const { return std::pair(timestamp_secs, timestamp_nanos); }
  std::uint64_t time_ms() const { return timestamp_secs * 1000 + timestamp_nanos / 1'000'000; }

  static void fields(auto& f, auto& it) {
    f("accepted", it.accepted);
    f("after_blob_id", it.after.blob_id, null_when_absent);
    f("after_existed", it.after.existed, required);
    f("after_link", it.after.link);
    f("after_mode", it.after.mode);
    f("before_blob_id", it.before.blob_id, null_when_absent);
    f("before_existed", it.before.existed, required);
    f("before_link", it.before.link);
    f("before_mode", it.before.mode);
    f("file_path", it.file_path, required);
    f("folder_mode", it.folder_mode);
    f("lines_added", it.lines_added, required);
    f("lines_modified", it.lines_modified, required);
    f("lines_removed", it.lines_removed, required);
    f("moved_from", it.moved_from);
    f("operation_id", it.operation_id, required);
    f("operation_type", it.operation_type, required);
    f("seq_in_turn", it.seq_in_turn, required);
    f("session_id", it.session_id, required);
    f("timestamp_nanos", it.timestamp_nanos, required);
    f("timestamp_secs", it.timestamp_secs, required);
    f("tool_name", it.tool_name, required);
    f("turn_id", it.turn_id);
    f("turn_index", it.turn_index, required);
  }
};

// The names of all contents that edits have.
std::set<std::string> contents_of(const std::vector<OperationRecord>& edits);

// What a session has changed and the user hasn't decided on yet, in the order it was done.
struct SessionEdits {
  std::string session_id;
  std::uint64_t updated_at_ms = 0;
  std::vector<OperationRecord> operations;
  std::string undo_id = {};  // of the last decision that has changed files

  static void fields(auto& f, auto& it) {
    f("operations", it.operations);
    f("session_id", it.session_id, required);
    f("updated_at_ms", it.updated_at_ms, required);
    f("undo_id", it.undo_id, omit_if(it.undo_id.empty()));
  }
};

struct ReviewIndex {
  std::string workspace_id;
  std::string workspace_path;                    // where relative paths begin
  std::optional<std::string> connection_id;      // to the machine it's on, if not this one
  std::map<std::string, SessionEdits> sessions;  // by id; see ReviewFiles

  static void fields(auto& f, auto& it) {
    f("connection_id", it.connection_id);
    f("sessions", it.sessions);
    f("workspace_id", it.workspace_id, required);
    f("workspace_path", it.workspace_path, required);
  }
};

}  // namespace brask
