// DispatchJobStore: the jobs that the user has sent somewhere, their logs, and what the application
// keeps of their conversations.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "base/files/file_lock.h"
#include "base/files/saved_document.h"
#include "remote/dispatch/dispatch_records.h"
#include "settings/project_move.h"

namespace brask {

// For any number of tasks and daemons. A job that this version can't read stays as it is.
class DispatchJobStore {
 public:
  explicit DispatchJobStore(std::filesystem::path directory);

  // As they are stored, the latest last.
  JsonArray list() const;
  std::optional<DispatchJob> find(const std::string& job_id) const;
  // In place of the one with the same id.
  void put(const DispatchJob& job);
  // Nothing when there is no such job, or `change` says no.
  std::optional<DispatchJob> change(const std::string& job_id,
                                    const std::function<bool(DispatchJob&)>& change);
  // Gives it the state, unless it has that already.
  std::optional<DispatchJob> set_state(const std::string& job_id, const std::string& state);

  // Brings the jobs of a project up to date whose folder was renamed.
  void follow(const ProjectMove& move) { move.follow_in(jobs_.path()); }

  DispatchJobEventLog log(const std::string& job_id) const;
  // Adds to the log, with the present time.
  void note_state(const std::string& job_id, const std::string& state,
                  const std::optional<std::string>& message = {});
  void note_action(const std::string& job_id, const std::string& action, const Json& details);
  void set_error(const std::string& job_id, const std::optional<std::string>& error);

  // Null when there is none. Throws Failure.
  Json transcript(const std::string& job_id) const;
  // Null removes it. False for one that is too long, which leaves the one before.
  bool save_transcript(const std::string& job_id, const Json& transcript);

  // What was prepared for a job on another machine, until that has confirmed it. Throws Failure
  // when nobody can tell.
  std::optional<PreparedDispatch> prepared(const std::string& job_id) const;
  bool is_prepared(const std::string& job_id) const;
  void save_prepared(const PreparedDispatch& prepared);
  void forget_prepared(const std::string& job_id);

  // Held by all who run the job on this machine, from before it says that it has begun until it
  // has ended. So one that nobody holds, and that has no final state, was left by a dead process.
  FileLock hold(const std::string& job_id) const;
  // Nothing while somebody runs it.
  std::optional<FileLock> hold_alone(const std::string& job_id) const;

 private:
  SavedDocument<DispatchJobEventLog> log_file(const std::string& job_id) const;
  void add(const std::string& job_id, Json event);
  std::filesystem::path preparation(const std::string& job_id) const;
  std::filesystem::path lock_file(const std::string& job_id) const;

  const std::filesystem::path directory_;
  SavedDocument<Json> jobs_;
};

}  // namespace brask
