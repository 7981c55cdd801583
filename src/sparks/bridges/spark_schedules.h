// SparkSchedules: the jobs that Sparks want done at set times, and their runs.
#pragma once

#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "base/async/permits.h"
#include "base/async/task.h"
#include "base/async/watched.h"
#include "base/files/role.h"
#include "base/rpc/event_bus.h"
#include "sparks/bridges/schedule_records.h"
#include "sparks/store/spark_store.h"
#include "sparks/workers/spark_workers.h"

namespace brask {

// For any number of tasks. Of several daemons one fires what is due; the others take over when it
// is gone. What was missed while nobody was there runs once. Everything throws Failure.
class SparkSchedules {
 public:
  SparkSchedules(const SparkStore& store, SparkWorkers& workers, EventBus events)
      : store_(store),
        workers_(workers),
        events_(std::move(events)),
        role_(store.root() / ".runtime" / "schedules.lock") {}

  void start() {
    role_.start([this] { keep_time(); });
  }
  void stop() { role_.stop(); }
  // Whether it's this daemon that fires what is due. Others begin new jobs up to 30 seconds late.
  bool keeps_time() const { return role_.is_mine(); }

  std::vector<SparkScheduleJob> list(const std::string& spark) const;
  // Replaces the job with that id, but keeps what has become of it so far, and its next run as long
  // as it has the same trigger: pages register their jobs whenever they open. One that is paused
  // stays so unless `sets_status`.
  SparkScheduleJob add(const SparkScheduleJob& job, bool sets_status);
  SparkScheduleJob set_status(const std::string& spark, const std::string& id,
                              SparkScheduleStatus status);
  bool remove(const std::string& spark, const std::string& id);
  std::size_t remove_all(const std::string& spark);

  // Runs a job now, unless it runs already or too many others do. The answer says so.
  Json run(const std::string& spark, const std::string& id);

 private:
  using Key = std::pair<std::string, std::string>;  // the ids of a Spark and its job
  struct Due {
    std::vector<SparkScheduleJob> jobs;
    std::int64_t next = 0;
  };
  struct Retry {
    Deadline at;
    Duration pause;
  };

  std::filesystem::path file(const std::string& spark) const;
  SparkScheduleFile read(const std::string& spark) const;
  auto change(const std::string& spark, auto change);
  void keep_time();
  Due find_due();
  std::vector<SparkScheduleJob> list_complete(const std::string& spark, std::int64_t now);
  Json run(const SparkScheduleJob& job);
  Json run_alone(const SparkScheduleJob& job);
  SparkRecord allowed_spark(const SparkScheduleJob& job) const;
  Json call(const SparkScheduleJob& job, const SparkRecord& spark, std::int64_t now);
  void record(const SparkScheduleJob& job, std::int64_t ran_at, std::optional<std::int64_t> next,
              const std::optional<std::string>& error, const Json& result);
  void tell(const SparkScheduleJob& job, std::string_view type, JsonObject payload) const;
  void tell_projections(const SparkScheduleJob& job, const Json& result) const;

  const SparkStore& store_;
  SparkWorkers& workers_;
  const EventBus events_;
  Permits runs_{4};
  Guarded<std::set<Key>> running_;
  // Runs that couldn't be noted leave their jobs due. These wait, each time longer.
  Guarded<std::map<Key, Retry>> unrecorded_;
  Watched<bool> changes_;  // whenever it is set, something has changed
  Role role_;
};

}  // namespace brask
