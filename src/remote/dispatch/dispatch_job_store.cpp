#include "remote/dispatch/dispatch_job_store.h"

#include <algorithm>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/text/sanitize_identifier.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

std::string file_name(const std::string& job_id) {
  const std::string name = plain_name(to_utf8(trim(job_id)), "-.");
  return (name.empty() || name == "." || name == ".." ? "item" : name) + ".json";
}

auto find_in(auto& jobs, const std::string& job_id) {
  return std::ranges::find_if(jobs, [&](const Json& job) { return job["jobId"] == job_id; });
}

}  // namespace

DispatchJobStore::DispatchJobStore(fs::path directory)
    : directory_(std::move(directory)), jobs_(directory_ / "dispatch_jobs.json") {}

JsonArray DispatchJobStore::list() const {
  const auto stored = jobs_.get();
  return stored->array() ? *stored->array() : JsonArray();
}

std::optional<DispatchJob> DispatchJobStore::find(const std::string& job_id) const {
  const auto stored = jobs_.get();
  if (!stored->array()) return std::nullopt;
  const auto found = find_in(*stored->array(), job_id);
  if (found == stored->array()->end()) return std::nullopt;
  return from_json<DispatchJob>(*found);
}

void DispatchJobStore::put(const DispatchJob& job) {
  if (const auto now = jobs_.get(); !now->is_null() && !now->array()) {
    set_aside(jobs_.path(), "it holds no list of jobs");
  }
  jobs_.change([&](Json& stored) {
    if (!stored.array()) stored = JsonArray();
    std::erase_if(*stored.array(), [&](const Json& it) { return it["jobId"] == job.job_id; });
    stored.array()->push_back(to_json(job));
  });
}

std::optional<DispatchJob> DispatchJobStore::change(
    const std::string& job_id, const std::function<bool(DispatchJob&)>& change) {
  return jobs_.change([&](Json& stored) -> std::optional<DispatchJob> {
    if (!stored.array()) return std::nullopt;
    const auto found = find_in(*stored.array(), job_id);
    if (found == stored.array()->end()) return std::nullopt;
    auto now = from_json<DispatchJob>(*found);
    if (!change(now)) return std::nullopt;
    now.updated_at = rfc3339_now();
    *found = to_json(now);
    return now;
  });
}

std::optional<DispatchJob> DispatchJobStore::set_state(const std::string& job_id,
                                                       const std::string& state) {
  // Most of the time it's as it was.
  if (const auto job = find(job_id); job && job->last_state == state) return std::nullopt;
  return change(job_id,
                [&](DispatchJob& job) { return std::exchange(job.last_state, state) != state; });
}

SavedDocument<DispatchJobEventLog> DispatchJobStore::log_file(const std::string& job_id) const {
  return SavedDocument<DispatchJobEventLog>(directory_ / "dispatch_events" / file_name(job_id));
}

DispatchJobEventLog DispatchJobStore::log(const std::string& job_id) const {
  return *log_file(job_id).get();
}

void DispatchJobStore::add(const std::string& job_id, Json event) {
  event.set("timestamp", rfc3339_now());
  log_file(job_id).change(
      [&](DispatchJobEventLog& log) { log.events.push_back(std::move(event)); });
}

void DispatchJobStore::note_state(const std::string& job_id, const std::string& state,
                                  const std::optional<std::string>& message) {
  Json event = {{"type", "jobState"}, {"state", state}};
  if (message) event.set("message", *message);
  add(job_id, std::move(event));
}

void DispatchJobStore::note_action(const std::string& job_id, const std::string& action,
                                   const Json& details) {
  add(job_id, {{"type", "audit"}, {"action", action}, {"details", details}});
}

void DispatchJobStore::set_error(const std::string& job_id,
                                 const std::optional<std::string>& error) {
  log_file(job_id).change([&](DispatchJobEventLog& log) { log.last_error = error; });
}

Json DispatchJobStore::transcript(const std::string& job_id) const {
  try {
    return read_json_file(directory_ / "dispatch_transcripts" / file_name(job_id)).value_or(Json());
  } catch (const MalformedJsonFile& malformed) {
    throw Failure(std::string("Corrupt dispatch transcript: ") + malformed.what());
  }
}

bool DispatchJobStore::save_transcript(const std::string& job_id, const Json& transcript) {
  constexpr std::size_t kLongest = 16 << 20;
  const fs::path file = directory_ / "dispatch_transcripts" / file_name(job_id);
  if (transcript.is_null()) {
    std::error_code ignored;
    fs::remove(file, ignored);
    return true;
  }
  if (write_json(transcript).size() > kLongest) return false;
  write_json_text(file, write_json_pretty(transcript) + "\n");
  return true;
}

fs::path DispatchJobStore::preparation(const std::string& job_id) const {
  return directory_ / "dispatch_preparations" / (to_hex(sha256(job_id)) + ".json");
}

std::optional<PreparedDispatch> DispatchJobStore::prepared(const std::string& job_id) const {
  try {
    return read_json_file<PreparedDispatch>(preparation(job_id));
  } catch (const MalformedJsonFile& malformed) {
    throw Failure(std::string("Invalid dispatch preparation; not resubmitting: ") +
                  malformed.what());
  }
}

bool DispatchJobStore::is_prepared(const std::string& job_id) const {
  return fs::exists(fs::symlink_status(preparation(job_id)));
}

void DispatchJobStore::save_prepared(const PreparedDispatch& prepared) {
  write_json_text(preparation(prepared.record.job_id), write_json_pretty(to_json(prepared)) + "\n");
}

void DispatchJobStore::forget_prepared(const std::string& job_id) {
  std::error_code ignored;
  fs::remove(preparation(job_id), ignored);
}

fs::path DispatchJobStore::lock_file(const std::string& job_id) const {
  const fs::path directory = directory_ / "dispatch_events";
  fs::create_directories(directory);
  return directory / (file_name(job_id) + ".running");
}

FileLock DispatchJobStore::hold(const std::string& job_id) const {
  return FileLock::acquire(lock_file(job_id), FileLockMode::shared);
}

std::optional<FileLock> DispatchJobStore::hold_alone(const std::string& job_id) const {
  return FileLock::try_acquire(lock_file(job_id));
}

}  // namespace brask
