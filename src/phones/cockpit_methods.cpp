/*
 * Answers what phones ask about missions, assistants, jobs and alerts by sending brask commands
 * through the PhoneCall and reshaping their loosely formed JSON into the members that phones know.
 * The cockpit gathers short summaries of everything at once; a job detail reads one worker or
 * background job with the end of its output; the other two calls act on a job or dismiss alerts.
 * Members are looked up under several spellings and most gaps get a default, but a mission, job or
 * alert without an id is left out of the cockpit. Nothing is kept here between calls.
 */
#include <algorithm>
#include <fstream>

#include "base/json/elements.h"
#include "base/text/filled.h"
#include "base/text/lines.h"
#include "base/text/lower_case.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "phones/loose_json.h"
#include "phones/phone_methods.h"

namespace brask {

namespace {

// Null means that no exit code was given, which phones must be able to tell from code 0.
std::optional<std::int32_t> exit_code_of(const Json& job) {
  const auto code = first_member(job, {"exitCode", "exit_code"}).integer();
  return code ? std::optional(static_cast<std::int32_t>(*code)) : std::nullopt;
}

// Null when none of these gives a time. The callers then differ: a list entry gets 0, while a
// detail gets the present moment.
std::optional<std::int64_t> job_time_of(const Json& job) {
  return seconds_of(job, {"updatedAt", "finishedAt", "startedAt", "createdAt"});
}

// The id is what a phone sends back to read or act on the job, so a job without one is dropped. A
// missing title becomes the id, and a missing status "unknown", which is_running_status does not
// count as running.
std::optional<MobileJobSummary> job_for_phones(const Json& job, MobileJobKind kind) {
  const OptionalText id = text_of(job, {"id", "jobId", "workerId"});
  if (!id) return std::nullopt;
  return MobileJobSummary{.id = *id,
                          .kind = kind,
                          .title = text_of(job, {"title", "name", "command"}).value_or(*id),
                          .status = text_of(job, {"status"}).value_or("unknown"),
                          .exit_code = exit_code_of(job),
                          .updated_at = job_time_of(job).value_or(0)};
}

std::vector<MobileJobSummary> jobs_for_phones(const Json& jobs, MobileJobKind kind) {
  std::vector<MobileJobSummary> summaries;
  for (const Json& job : elements(jobs)) {
    if (auto summary = job_for_phones(job, kind)) summaries.push_back(*std::move(summary));
  }
  return summaries;
}

std::optional<Json> mission_for_phones(const Json& mission) {
  const OptionalText id = text_of(mission, {"id", "missionId"});
  if (!id) return std::nullopt;
  JsonObject known = {{"missionId", *id},
                      {"title", text_of(mission, {"title"}).value_or("Mission")},
                      {"status", text_of(mission, {"status"}).value_or("unknown")},
                      {"updatedAt", seconds_of(mission, {"updatedAt", "createdAt"}).value_or(0)}};
  // The one member that is left out when absent, since no default could stand for an assistant.
  // The others have a value in every mission.
  const OptionalText lead = text_of(mission, {"leadAssistantId", "assistantId"});
  if (lead) known.set("leadAssistantId", *lead);
  return known;
}

// Without an id a phone could not name the alert to dismiss_phone_alert, so such an alert is not
// shown. Everything else has a default.
std::optional<Json> alert_for_phones(const Json& alert) {
  const OptionalText id = text_of(alert, {"id", "alertId"});
  if (!id) return std::nullopt;
  return Json{{"alertId", *id},
              {"kind", text_of(alert, {"kind"}).value_or("alert")},
              {"severity", text_of(alert, {"severity", "level"}).value_or("info")},
              {"title", text_of(alert, {"title"}).value_or("Alert")},
              {"message", text_of(alert, {"message", "summary", "detail"}).value_or("")},
              {"createdAt", seconds_of(alert, {"createdAt", "updatedAt"}).value_or(0)}};
}

// The last lines of a log, which may be large and is still written.
std::vector<std::string> read_log_tail(const std::filesystem::path& path, std::size_t lines) {
  // Bounds the memory and time for one call. Of a log of 600 KiB the first 88 KiB are skipped and
  // the last 512 KiB read, so very long lines can yield fewer than were asked for.
  constexpr std::streamoff kMostBytes = 512 * 1024;
  std::error_code error;
  if (!std::filesystem::is_regular_file(path, error)) return {};
  // Opened at its end, so that the position is the size. When opening fails the position is -1,
  // and the check below treats that like an empty file.
  std::ifstream file(path, std::ios::binary | std::ios::ate);
  const std::streamoff size = file.tellg();
  if (size <= 0) return {};
  const std::streamoff length = std::min(size, kMostBytes);
  std::string bytes(static_cast<std::size_t>(length), '\0');
  file.seekg(size - length);
  file.read(bytes.data(), length);
  // The file may have become shorter since its size was taken. Only what was really read is kept,
  // not the zeros that filled the rest.
  bytes.resize(static_cast<std::size_t>(file.gcount()));
  // The views in `all` point into this text, so it has to live until the return copies the chosen
  // lines.
  const std::string text = to_utf8(bytes);
  std::vector<std::string_view> all = split_lines(text);
  // A single line is kept even when its beginning is cut off, as otherwise nothing would be left
  // to show.
  if (length < size && all.size() > 1) all.erase(all.begin());  // the end of some line
  const std::size_t count = std::min(lines, all.size());
  return {all.end() - static_cast<std::ptrdiff_t>(count), all.end()};
}

// Those of the first name that has any, as a list or as one text.
std::vector<std::string> lines_in(const Json& value, MemberNames names) {
  std::vector<std::string> lines;
  // A name that yields no line is passed over, so an empty "recentLines" still lets "transcript"
  // be tried. Lines of two names are never mixed.
  for (const std::string_view name : names) {
    for (const std::string_view line : split_lines(value[name].text().value_or(""))) {
      lines.emplace_back(line);
    }
    for (const Json& item : elements(value[name])) {
      // An item is either the line itself or an object that holds it under one of these names;
      // other items are skipped. Unlike a plain text value, an item is not split at line breaks.
      const auto line =
          item.text() ? item.text() : deciding_text(item, {"text", "line", "message"});
      if (line) lines.emplace_back(*line);
    }
    if (!lines.empty()) break;
  }
  return lines;
}

MobileJobDetailResult worker_detail(const PhoneCall& call, const std::string& id,
                                    std::uint32_t tail) {
  const Json answer = call.ask_with("brask_worker_read", {{"workerId", id}, {"tail", tail}});
  // The worker may be wrapped in the answer or be the answer itself. The reference points into
  // `answer` either way, and the output lines are looked for in the answer, beside a wrapped
  // worker rather than inside it.
  const Json* const found = answer.find("worker");
  const Json& worker = found ? *found : answer;
  MobileJobDetailResult detail = {
      .job = {.id = text_of(worker, {"id", "workerId"}).value_or(id),
              .kind = MobileJobKind::worker,
              .title = text_of(worker, {"title", "name", "role"}).value_or(id),
              .exit_code = exit_code_of(worker)},
      .log_tail = lines_in(answer, {"recentLines", "transcript", "logTail", "lines"})};
  const OptionalText last = text_of(worker, {"summary", "lastMessage"});
  // A worker that gave no lines still shows what it said last, as one entry.
  if (detail.log_tail.empty() && last) detail.log_tail = {*last};
  detail.job.status = text_of(worker, {"status"}).value_or("unknown");
  detail.job.updated_at = job_time_of(worker).value_or(unix_seconds());
  return detail;
}

// The command gives the lines as people read them, but no more than 120 of them.
std::vector<std::string> job_output(const Json& job, std::uint32_t tail) {
  constexpr std::size_t kMostGiven = 120;
  std::vector<std::string> lines = lines_in(job, {"tailLines", "logTail", "recentLines", "tail"});
  const OptionalText log = text_of(job, {"logPath", "log_path"});
  // Tells whether the given lines suffice. With a tail of 50, 50 lines are enough. With a tail of
  // 300, 80 lines are the whole output, being fewer than 120, but exactly 120 may have been cut,
  // so the log is read instead. Without a log path the lines are returned as they are.
  const bool is_all = !lines.empty() && (lines.size() >= tail || lines.size() < kMostGiven);
  return log && !is_all ? read_log_tail(*log, tail) : lines;
}

MobileJobDetailResult background_job_detail(const PhoneCall& call, const std::string& id,
                                            std::uint32_t tail) {
  const Json job = call.ask_with("brask_bg_job_read", {{"jobId", id}, {"tailLines", tail}});
  // Null is how the command says that there is no such job. act_on_phone_job relies on this throw
  // to report an unknown id.
  if (job.is_null()) {
    throw JsonRpcError(JsonRpcError::kFailed, "Background job not found: " + id);
  }
  return {.job = {.id = text_of(job, {"id", "jobId"}).value_or(id),
                  .kind = MobileJobKind::bg_job,
                  .title = text_of(job, {"title", "command"}).value_or(id),
                  .status = text_of(job, {"status"}).value_or("unknown"),
                  .exit_code = exit_code_of(job),
                  .updated_at = job_time_of(job).value_or(unix_seconds())},
          .log_tail = job_output(job, tail)};
}

}  // namespace

// Case does not matter: "Running" counts like "running". A word that is not listed counts as not
// running.
bool is_running_status(std::string_view status) {
  constexpr std::string_view kRunning[] = {"queued",  "active",   "in_progress", "running",
                                           "pending", "starting", "working"};
  return std::ranges::find(kRunning, lower_case(status)) != std::end(kRunning);
}

Json phone_cockpit(const PhoneCall& call) {
  // Missions and alerts both come from this one answer. Assistants, background jobs and workers
  // are asked for separately, so the parts may stem from slightly different moments.
  const Json overview = call.try_ask("brask_super_agent_overview");
  JsonArray missions, alerts;
  for (const Json& mission : elements(overview["missions"])) {
    if (auto known = mission_for_phones(mission)) missions.push_back(*std::move(known));
  }
  for (const Json& alert : elements(first_member(overview, {"activeAlerts", "alerts"}))) {
    if (auto known = alert_for_phones(alert)) alerts.push_back(*std::move(known));
  }
  const auto jobs = [&](const char* command, MobileJobKind kind) {
    return to_json(jobs_for_phones(call.try_ask(command), kind));
  };
  return {{"missions", std::move(missions)},
          {"assistants", to_json(assistants_for_phones(call))},
          {"bgJobs", jobs("brask_bg_job_list", MobileJobKind::bg_job)},
          {"workers", jobs("brask_worker_list", MobileJobKind::worker)},
          {"alerts", std::move(alerts)},
          {"updatedAt", unix_seconds()}};
}

Json phone_job_detail(const PhoneCall& call) {
  const auto params = call.read<MobileJobDetailParams>();
  // A request without a number gets 100 lines, 0 becomes 1 and 5000 becomes 2000.
  const std::uint32_t tail = std::clamp(params.tail_lines.value_or(100), 1U, 2000U);
  // Both functions need the same signature, as one pointer stands for either.
  const auto detail = params.kind == MobileJobKind::worker ? worker_detail : background_job_detail;
  return to_json(detail(call, params.id, tail));
}

Json act_on_phone_job(const PhoneCall& call) {
  const auto params = call.read<MobileJobActionParams>();
  const bool sends = params.action == MobileJobAction::send;
  if (params.kind == MobileJobKind::worker && sends) {
    // Checked before the command goes out, so a refused request leaves the worker untouched.
    const OptionalText message = filled(params.message);
    if (!message) {
      throw JsonRpcError(PhoneCall::kRefused, "Worker 'send' action requires non-empty 'message'");
    }
    call.ask_with("brask_worker_send",
                  {{"workerId", params.id}, {"content", *message}, {"mode", "steer"}});
  } else if (params.kind == MobileJobKind::worker) {
    // For a worker, every action other than send ends up here and stops it.
    const Json stopped =
        call.ask_with("brask_worker_stop", {{"workerId", params.id}, {"reason", params.message}});
    // False alone does not say whether the worker is unknown or merely was not stopped. The read
    // settles it, and its result is dropped: a worker that exists still gives ok.
    if (stopped == false) worker_detail(call, params.id, 1);  // which fails when there is none
  } else if (sends) {
    throw JsonRpcError(PhoneCall::kRefused, "Background jobs do not support 'send' action");
  } else {
    const bool dismisses = params.action == MobileJobAction::dismiss;
    const Json job = call.ask_with(dismisses ? "brask_bg_job_dismiss" : "brask_bg_job_cancel",
                                   {{"jobId", params.id}});
    // As with workers, null is followed by a read that throws for an unknown id. A job that can be
    // read gives ok.
    if (job.is_null()) background_job_detail(call, params.id, 1);
  }
  return {{"ok", true}};
}

Json dismiss_phone_alert(const PhoneCall& call) {
  const auto params = call.read<MobileAlertDismissParams>();
  const bool all = params.dismiss_all.value_or(false);
  // The patrol comes before the dismissal, so that dismissing all comes after whatever it may
  // raise. An absent flag does not start it.
  if (params.run_patrol == true) call.ask("brask_super_agent_run_patrol");
  // With neither an id nor the wish to dismiss all, no dismissal is sent, and a call may ask for a
  // patrol alone.
  if (all || params.alert_id) {
    call.ask_with("brask_super_agent_dismiss_alert",
                  {{"alertId", params.alert_id}, {"dismissAll", all}});
  }
  return {{"ok", true}};
}

}  // namespace brask
