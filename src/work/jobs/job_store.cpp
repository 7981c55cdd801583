/*
 * Keeps each job as a JSON record beside its log, and finds out which jobs have lost their daemon.
 * find() and all() pass what they read through settled(), which tries the lock of a job said to be
 * running: if it is free, nobody runs the job, and the record is rewritten as failed.
 */
#include "work/jobs/job_store.h"

#include <fcntl.h>

#include "base/files/atomic_write_json.h"
#include "base/log/attempt.h"
#include "base/text/sanitize_identifier.h"
#include "base/text/trim.h"

namespace brask {

namespace fs = std::filesystem;

// Whatever somebody calls a job, its files lie in the directory.
fs::path JobStore::record_of(const std::string& id) const {
  return directory_ / (plain_name(trim(id), "-") + ".json");
}
fs::path JobStore::log_of(const std::string& id) const {
  return directory_ / (plain_name(trim(id), "-") + ".log");
}

std::optional<FileLock> JobStore::try_lock(const std::string& id) const {
  return FileLock::try_acquire(log_of(id));
}

void JobStore::save(const DaemonBackgroundJobView& job, bool may_be_lost) const {
  attempt("jobs", "The record of a job isn't saved", [&] {
    atomic_write_json(record_of(job.id), to_json(job),
                      {.mode = kOwnerOnly, .may_be_lost = may_be_lost});
  });
}

void JobStore::remove(const std::string& id) const {
  // Held until both files are gone, so nobody can take up the job in between.
  const auto alone = try_lock(id);
  if (!alone) return;
  std::error_code ignored;
  fs::remove(record_of(id), ignored);
  fs::remove(log_of(id), ignored);
}

JobStore::Record JobStore::read(const fs::path& path) const {
  const auto stamp = json_file_stamp(path);
  // No file means no such job, which is no failure.
  if (!stamp) return nullptr;
  return records_.get(path, stamp, [&] {
    auto view = read_json_file<DaemonBackgroundJobView>(path);
    return view ? std::make_shared<const DaemonBackgroundJobView>(*std::move(view)) : nullptr;
  });
}

JobStore::Record JobStore::settled(Record record) const {
  if (!record || !record->is_running()) return record;
  const auto lock = try_lock(record->id);
  // Somebody holds the lock, so the job really runs.
  if (!lock) return record;
  record = read(record_of(record->id));  // it may just have ended
  if (!record || !record->is_running()) return record;
  DaemonBackgroundJobView ended = *record;
  ended.status = BackgroundJobStatus::failed;
  // Has to come before updated_at is set anew: a job last heard of at 10:00 and found at 12:00
  // finished at 10:00.
  ended.finished_at = ended.updated_at;  // nobody knows of it any later
  ended.updated_at = job_time();
  ended.cut_off = "Brask has ended while it ran";
  ended.is_untold = true;
  // A record without wakesLate wakes nobody; its end waits for the user's next words.
  ended.waits_for_user |= !ended.wakes_late;
  save(ended);
  // Callers get the ended job even if it couldn't be saved.
  return std::make_shared<const DaemonBackgroundJobView>(std::move(ended));
}

JobStore::Record JobStore::find(const std::string& id) const {
  return settled(read(record_of(id)));
}

std::vector<JobStore::Record> JobStore::all() const {
  std::vector<Record> records;
  std::error_code error;
  // With the error code a missing directory gives an empty list instead of an exception.
  for (fs::directory_iterator entry(directory_, error), end; !error && entry != end;
       entry.increment(error)) {
    if (entry->path().extension() != ".json") continue;
    try {
      if (auto record = settled(read(entry->path()))) records.push_back(std::move(record));
    } catch (const Failure&) {
      // The others are there all the same.
    }
  }
  return records;
}

void JobStore::follow(const ProjectMove& move) const {
  std::error_code error;
  for (fs::directory_iterator entry(directory_, error), end; !error && entry != end;
       entry.increment(error)) {
    if (entry->path().extension() != ".json") continue;
    // The lock lasts until follow_in is done, and a running job is passed over.
    if (const auto lock = try_lock(entry->path().stem())) move.follow_in(entry->path());
  }
}

}  // namespace brask
