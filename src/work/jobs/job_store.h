// JobStore: the records of all background jobs there ever were, and their logs. Each job has one
// file for either.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/files/file_lock.h"
#include "base/files/read_once.h"
#include "settings/project_move.h"
#include "work/jobs/job_record.h"

namespace brask {

// For any number of tasks and processes. Whoever runs a job, or changes its record, holds the lock
// of its log: so the job of a daemon that has died is known by its free lock.
class JobStore {
 public:
  using Record = std::shared_ptr<const DaemonBackgroundJobView>;

  explicit JobStore(std::filesystem::path directory) : directory_(std::move(directory)) {}

  const std::filesystem::path& directory() const { return directory_; }
  std::filesystem::path log_of(const std::string& id) const;

  // Nothing when somebody else holds the lock.
  std::optional<FileLock> try_lock(const std::string& id) const;

  // Never fails: a job doesn't end because nobody can write down how far it has got. A record that
  // may be lost goes to the disk when the system likes.
  void save(const DaemonBackgroundJobView& job, bool may_be_lost = false) const;

  // Removes all that there is of a job, unless somebody runs it.
  void remove(const std::string& id) const;

  // Brings the jobs of a project up to date whose folder was renamed, but for those that run.
  void follow(const ProjectMove& move) const;

  // Null when there is no such job. Throws Failure when its record can't be read. Here and in all()
  // a job whose daemon has died has failed.
  Record find(const std::string& id) const;
  // Without the jobs whose record can't be read.
  std::vector<Record> all() const;

 private:
  std::filesystem::path record_of(const std::string& id) const;
  Record read(const std::filesystem::path& path) const;
  Record settled(Record record) const;

  const std::filesystem::path directory_;
  mutable ReadOnce<Record> records_;
};

}  // namespace brask
