#include "work/jobs/job_wake_up.h"

#include <algorithm>

#include "agent/turn/late_words.h"
#include "base/containers/add_once.h"
#include "base/crypto/random.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/lines.h"
#include "sessions/records/session_id.h"
#include "settings/config/language.h"

namespace brask {

namespace {

using Status = BackgroundJobStatus;

constexpr std::string_view kCancelledNotice =
    "The job was cancelled before it finished while this session was still waiting on it. Decide "
    "explicitly whether to retry it (job_start) or wrap up without it; nothing downstream may "
    "assume it completed.\n";

std::string format_job_duration(std::chrono::seconds length) {
  const std::chrono::hh_mm_ss time(length);
  const auto hours = time.hours().count(), minutes = time.minutes().count();
  std::string text;
  if (hours > 0) text = std::to_string(hours) + "h ";
  if (hours > 0 || minutes > 0) {
    text += padded(static_cast<std::uint64_t>(minutes), hours > 0 ? 2 : 1) + "m ";
  }
  return text + padded(static_cast<std::uint64_t>(time.seconds().count()), text.empty() ? 1 : 2) +
         "s";
}

// What has ended, and how.
std::string build_header(const EndedJob& job) {
  constexpr const char* kHeaders[] = {"Update", "Completed", "Failed", "Cancelled"};
  const DaemonBackgroundJobView& view = job.view;
  return fill_in(
             "[Brask Background Job {}]\nTitle: {}\nJob ID: {}\nStatus: {} (exit code: {}, "
             "duration: {})\n"
             "Log file: {}\n",
             kHeaders[static_cast<std::size_t>(view.status)], view.title, view.id,
             to_word(view.status), view.exit_code ? std::to_string(*view.exit_code) : "unknown",
             format_job_duration(job.length), view.log_path) +
         (view.cut_off ? "Reason: " + *view.cut_off + "\n" : "");
}

std::string build_instruction(const EndedJob& job) {
  const auto instruction = filled(job.view.on_complete_prompt);
  if (!instruction) return "";
  if (job.view.status == Status::completed) {
    return "\nFollow-up instruction:\n" + *instruction + "\n";
  }
  std::string text = fill_in(
      "\nThe job has not succeeded. For its success this was planned, which {}:\n", kLookFirst);
  for (const std::string_view line : split_lines(*instruction)) text += fill_in("> {}\n", line);
  return text;
}

}  // namespace

std::string build_wake_prompt(const EndedJob& job) {
  std::string text = build_header(job);
  if (!job.last_lines.empty()) {
    text += "\nRecent output (tail):\n```\n";
    for (const std::string& line : job.last_lines) text += line + "\n";
    text += "```\n";
  }
  const char* then = job.view.status == Status::completed
                         ? "carry out the follow-up instruction if any"
                         : "do nothing that relies on its success";
  return text + build_instruction(job) +
         fill_in(
             "\nHandle this background job completion naturally for the user (report the "
             "outcome concisely, and {}). Do not echo the bracketed header verbatim.",
             then);
}

std::string build_wake_summary(const EndedJob& job) {
  constexpr Wording kRunning = {"Background job update: {}", "后台任务更新：{}",
                                "背景工作更新：{}"},
                    kCompleted = {"Background job completed: {} ({})", "后台任务已完成：{}（{}）",
                                  "背景工作已完成：{}（{}）"},
                    kFailed = {"Background job failed: {} ({}, {})",
                               "后台任务执行失败：{}（{}，{}）", "背景工作執行失敗：{}（{}，{}）"},
                    kNoCode = {"failed", "失败", "失敗"},
                    kStopped = {"Background job stopped: {}", "后台任务已停止：{}",
                                "背景工作已停止：{}"};
  const DaemonBackgroundJobView& view = job.view;
  const std::string length = format_job_duration(job.length);
  switch (view.status) {
    case Status::running:
      return fill_in(kRunning.in(), view.title);
    case Status::completed:
      return fill_in(kCompleted.in(), view.title, length);
    case Status::failed:
      return fill_in(kFailed.in(), view.title,
                     view.exit_code ? "exit " + std::to_string(*view.exit_code) : kNoCode.in(),
                     length);
    case Status::cancelled:
      break;
  }
  return fill_in(kStopped.in(), view.title);
}

JobWakeUps::Key JobWakeUps::key_of(const DaemonBackgroundJobView& job) {
  return {job.session_id, job.errand,  job.workspace_path,    job.cwd,
          job.title,      job.command, job.on_complete_prompt};
}

void JobWakeUps::expect(const DaemonBackgroundJobView& job) {
  expected_.lock()->jobs.insert_or_assign(key_of(job), job.id);
  stopped_.lock()->erase(job.errand);
}

void JobWakeUps::forget(const std::string& job) {
  {
    const auto expected = expected_.lock();
    std::erase_if(expected->jobs, [&](const auto& it) { return it.second == job; });
  }
  errands_.look_again();
}

void JobWakeUps::has_read(const DaemonBackgroundJobView& job) {
  forget(job.id);
  errands_.queue().cancel_job(job.session_id, job.id);
}

void JobWakeUps::close() {
  const auto expected = expected_.lock();
  expected->jobs.clear();
  expected->closed = true;
}

// Its folder may have another name by now.
bool JobWakeUps::is_expected(const DaemonBackgroundJobView& job) const {
  const auto expected = expected_.lock();
  const auto is_it = [&](const auto& it) { return it.second == job.id; };
  return !expected->closed && std::ranges::any_of(expected->jobs, is_it);
}

std::vector<std::string> JobWakeUps::expected_by(const std::string& session) const {
  std::vector<std::string> jobs;
  for (const auto expected = expected_.lock(); const auto& [key, job] : expected->jobs) {
    if (std::get<0>(key) == session) jobs.push_back(job);
  }
  for (const BraskTurnQueuePrompt& prompt : errands_.queue().list(session)) {
    if (!prompt.is_active()) continue;
    for (const std::string& job : prompt.bg_job_ids) add_once(jobs, job);
  }
  return jobs;
}

std::vector<std::string> JobWakeUps::expected_for(const std::string& errand) const {
  std::vector<std::string> jobs;
  for (const auto expected = expected_.lock(); const auto& [key, job] : expected->jobs) {
    if (std::get<1>(key) == errand) jobs.push_back(job);
  }
  return jobs;
}

std::optional<std::string> JobWakeUps::stopped_for(const std::string& errand) const {
  const auto stopped = stopped_.lock();
  const auto found = stopped->find(errand);
  return found == stopped->end() ? std::nullopt : std::optional(found->second);
}

// Where the session belongs; nothing when it is gone, or the user has put it away.
std::optional<SessionScope> JobWakeUps::find_session(const std::string& session,
                                                     const std::string& workspace_path) const {
  try {
    const auto place = filled(workspace_path);
    auto known = sessions_.find_metadata(session, {.workspace_path = place});
    if (!known) known = sessions_.find_metadata(session);
    if (known && known->status != SessionStatus::active) return std::nullopt;
    if (known) return SessionScope{known->workspace_id, known->workspace_path};
    validate_session_id(session);
    if (std::filesystem::exists(sessions_.engine_sessions().of(session).history())) {
      const bool is_place = place && std::filesystem::path(*place).is_absolute();
      return SessionScope{.workspace_path = is_place ? place : std::nullopt};
    }
  } catch (const Failure&) {
    // Nobody could tell the session anything.
  }
  return std::nullopt;
}

bool JobWakeUps::knows(const std::string& session) const {
  return find_session(session, "").has_value();
}

bool JobWakeUps::deliver(const EndedJob& job, const std::string& late_id) {
  const DaemonBackgroundJobView& view = job.view;
  const auto scope = find_session(view.session_id, view.workspace_path);
  if (!scope) return false;
  if (!late_id.empty() && errands_.queue().has(late_id)) return true;
  const bool is_cancelled = view.status == Status::cancelled || !late_id.empty();
  const std::string notice(is_cancelled ? kCancelledNotice : "");
  BraskTurnQueuePrompt prompt{.id = late_id.empty() ? new_uuid() : late_id,
                              .session_id = view.session_id,
                              .content = build_wake_prompt(job) + notice,
                              .mode = "queue",
                              .created_at = job_time(),
                              .origin = std::string(kJobOrigin),
                              .composer_draft = Json{{"value", build_wake_summary(job)},
                                                     {"contexts", JsonArray()},
                                                     {"pendingLargePastes", JsonObject()}},
                              .workspace_id = scope->workspace_id,
                              .workspace_path = scope->workspace_path,
                              .bg_job_ids = {view.id},
                              .brief = build_header(job) + build_instruction(job) + notice};
  if (const auto errand = errands_.find(view.errand)) prompt.set_errand(*errand);
  try {
    return errands_.queue().add_if(prompt, [&] { return !late_id.empty() || is_expected(view); });
  } catch (const Failure& failure) {
    log_warning("jobs",
                fill_in("Daemon background job {} wakeup delivery failed for session {}: {}",
                        view.id, view.session_id, std::string(failure.what())));
    return false;
  }
}

bool JobWakeUps::tell(const EndedJob& job) {
  const DaemonBackgroundJobView& view = job.view;
  const bool is_silent = view.status == Status::cancelled && !job.stopped_by_user;
  bool told = false;
  if (view.wake_on_complete && !is_silent && is_expected(view)) {
    told = !view.dismissed && deliver(job);
    if (view.status == Status::cancelled && !view.errand.empty()) {
      stopped_.lock()->insert_or_assign(view.errand, view.id);
    }
  }
  forget(view.id);  // now that the queue has it, or nobody will
  return told;
}

}  // namespace brask
