#include "sparks/bridges/schedule_records.h"

#include <algorithm>
#include <limits>

#include "base/crypto/random.h"
#include "base/json/first_member.h"
#include "base/json/record_code.h"
#include "base/or_say.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/letters.h"
#include "base/time/wall_clock.h"
#include "work/schedules/cron_expression.h"

template struct brask::RecordCode<brask::SparkScheduleTrigger>;
template struct brask::RecordCode<brask::SparkScheduleJob>;
template struct brask::RecordCode<brask::SparkScheduleFile>;

namespace brask {

namespace {

using std::chrono::milliseconds;

constexpr std::uint64_t kShortestInterval = 10;  // seconds

CronExpression read_cron(std::string_view expression) {
  const std::string_view text = trim(expression);
  if (text.empty()) throw Failure("Cron expression must not be empty");
  return or_say(fill_in("Invalid cron expression '{}'", text),
                [&] { return CronExpression(normalize_cron_expression(text)); });
}

TimeZone zone_of(const SparkCronTrigger& trigger) {
  const std::string name = filled(trigger.timezone).value_or("UTC");
  const auto zone = TimeZone::find(name);
  if (!zone) throw Failure(fill_in("Invalid IANA timezone '{}'", name));
  return *zone;
}

std::int64_t next_run(const SparkIntervalTrigger& trigger, std::int64_t after) {
  constexpr std::uint64_t kLongest = std::numeric_limits<std::int64_t>::max() / 2000;
  return after +
         static_cast<std::int64_t>(std::clamp<std::uint64_t>(trigger.every_secs, 1, kLongest)) *
             1000;
}

std::int64_t next_run(const SparkCronTrigger& trigger, std::int64_t after) {
  const auto next =
      read_cron(trigger.expr).next_after(Moment(milliseconds(after)), zone_of(trigger));
  if (!next) {
    throw Failure(fill_in("Cron expression '{}' has no upcoming fire time", trigger.expr));
  }
  return std::chrono::floor<milliseconds>(*next).time_since_epoch().count();
}

SparkScheduleTrigger trigger_of(const Json& params) {
  if (const auto expression = trimmed_text(params["cron"])) {
    return SparkCronTrigger{*expression, trimmed_text(params["timezone"])};
  }
  const auto seconds =
      first_member(params, {"everySecs", "every_secs", "intervalSecs", "interval_secs"}).natural();
  if (seconds) return SparkIntervalTrigger{*seconds};
  const Json* trigger = params.find("trigger");
  if (!trigger) {
    throw Failure("Missing schedule trigger: provide 'everySecs', 'cron', or 'trigger'");
  }
  return or_say("Invalid schedule trigger",
                [&] { return from_json<SparkScheduleTrigger>(*trigger); });
}

// Letters and digits, and what else may stand in such a name.
void check_name(std::string_view what, std::string_view name, std::string_view others,
                std::string_view shown) {
  if (name.size() > 64) throw Failure(fill_in("Schedule {} must be 1..=64 characters", what));
  if (!is_plain_word(name, others)) {
    throw Failure(fill_in("Schedule {} may only contain ASCII letters, digits, {}", what, shown));
  }
}

}  // namespace

std::int64_t next_run_of(const SparkScheduleTrigger& trigger, std::int64_t after) {
  return std::visit([&](const auto& kind) { return next_run(kind, after); }, trigger);
}

bool is_too_long_for_schedule(const Json& value) {
  constexpr std::size_t kMostBytes = 256 * 1024;
  return write_json(value).size() > kMostBytes;
}

SparkScheduleJob read_schedule_request(const std::string& spark, const Json& params) {
  SparkScheduleJob job = {.spark_id = spark, .trigger = trigger_of(params)};
  job.id = trimmed_text(first_member(params, {"id", "jobId", "job_id"}))
               .value_or("job-" + new_hex_id().substr(0, 8));
  job.name = trimmed_text(params["name"]).value_or(job.id);
  job.method = trimmed_text(params["method"]).value_or(job.method);
  const Json* given = params.find("params");
  if (!given) given = params.find("payload");
  job.params = given ? *given : Json(JsonObject());
  if (is_too_long_for_schedule(job.params)) throw Failure("Schedule params are too large");
  check_name("id", job.id, "-_.", "'-', '_', or '.'");
  check_name("method", job.method, "_$.", "'_', '$', or '.'");
  const auto* interval = job.trigger.as<SparkIntervalTrigger>();
  if (interval && interval->every_secs < kShortestInterval) {
    throw Failure(fill_in("Schedule interval must be at least {} seconds", kShortestInterval));
  }
  job.created_at = job.updated_at = unix_milliseconds();
  // Also of one that is paused: so its trigger is checked.
  const std::int64_t next = next_run_of(job.trigger, job.created_at);
  if (params["paused"].boolean() == true) {
    job.status = SparkScheduleStatus::paused;
  } else {
    job.next_run_at = next;
  }
  return job;
}

}  // namespace brask
