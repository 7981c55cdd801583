// What a Spark has done at certain times: "schedules.json" in its directory.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/json/readable_items.h"
#include "base/json/record.h"

namespace brask {

// By an expression such as "0 9 * * MON-FRI", in UTC when no zone is given.
struct SparkCronTrigger {
  static constexpr std::string_view tag = "cron";
  std::string expr;
  std::optional<std::string> timezone;

  static void fields(auto& f, auto& it) {
    f("expr", it.expr, required);
    f("timezone", it.timezone);
  }
  bool operator==(const SparkCronTrigger&) const = default;
};

struct SparkIntervalTrigger {
  static constexpr std::string_view tag = "interval";
  std::uint64_t every_secs = 0;

  static void fields(auto& f, auto& it) {
    f("every_secs", it.every_secs, required, alias("everySecs"));
  }
  bool operator==(const SparkIntervalTrigger&) const = default;
};

struct SparkScheduleTrigger : Tagged<"kind", SparkCronTrigger, SparkIntervalTrigger> {
  using Tagged::Tagged;
};

enum class SparkScheduleStatus { active, paused };
constexpr auto words(SparkScheduleStatus) { return std::array{"active", "paused"}; }

// All times are in milliseconds since 1970.
struct SparkScheduleJob {
  std::string id;
  std::string spark_id;
  std::string name;
  SparkScheduleTrigger trigger;
  std::string method = "onSchedule";
  Json params;
  SparkScheduleStatus status = SparkScheduleStatus::active;
  std::int64_t created_at = 0;
  std::int64_t updated_at = 0;
  std::optional<std::int64_t> last_run_at;
  std::optional<std::int64_t> next_run_at;
  std::uint64_t run_count = 0;
  std::uint32_t consecutive_failures = 0;
  std::optional<std::string> last_error;
  std::optional<Json> last_result_summary;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("sparkId", it.spark_id, required);
    f("name", it.name, required);
    f("trigger", it.trigger, required);
    f("method", it.method);
    f("params", it.params);
    f("status", it.status);
    f("createdAt", it.created_at);
    f("updatedAt", it.updated_at);
    f("lastRunAt", it.last_run_at);
    f("nextRunAt", it.next_run_at);
    f("runCount", it.run_count);
    f("consecutiveFailures", it.consecutive_failures);
    f("lastError", it.last_error);
    f("lastResultSummary", it.last_result_summary);
  }
};

struct SparkScheduleFile {
  std::uint32_t version = 1;
  ReadableItems<SparkScheduleJob> jobs;

  static void fields(auto& f, auto& it) {
    f("version", it.version);
    f("jobs", it.jobs);
  }
};

// What a page or worker asks for, as a job. Throws Failure with what is missing or wrong.
SparkScheduleJob read_schedule_request(const std::string& spark, const Json& params);

// The first time after that one. Throws Failure when there is none.
std::int64_t next_run_of(const SparkScheduleTrigger& trigger, std::int64_t after);

// Whether it can't be kept with a job: all jobs are read again and again.
bool is_too_long_for_schedule(const Json& value);

}  // namespace brask
