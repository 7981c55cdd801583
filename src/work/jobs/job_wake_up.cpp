#include "work/jobs/job_wake_up.h"

#include <algorithm>

#include "base/async/wait.h"
#include "base/crypto/random.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"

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

}  // namespace

std::string build_wake_prompt(const EndedJob& job) {
  constexpr const char* kHeaders[] = {"Update", "Completed", "Failed", "Cancelled"};
  const DaemonBackgroundJobView& view = job.view;
  std::string text = fill_in(
      "[Brask Background Job {}]\nTitle: {}\nJob ID: {}\nStatus: {} (exit code: {}, duration: {})\n"
      "Log file: {}\n",
      kHeaders[static_cast<std::size_t>(view.status)], view.title, view.id, to_word(view.status),
      view.exit_code ? std::to_string(*view.exit_code) : "unknown", format_job_duration(job.length),
      view.log_path);
  if (!job.last_lines.empty()) {
    text += "\nRecent output (tail):\n```\n";
    for (const std::string& line : job.last_lines) text += line + "\n";
    text += "```\n";
  }
  if (const auto instruction = filled(view.on_complete_prompt)) {
    text += "\nFollow-up instruction:\n" + *instruction + "\n";
  }
  return text +
         "\nHandle this background job completion naturally for the user (report the outcome "
         "concisely, and carry out the follow-up instruction if any). Do not echo the bracketed "
         "header verbatim.";
}

std::string build_wake_summary(const EndedJob& job) {
  const DaemonBackgroundJobView& view = job.view;
  const std::string length = format_job_duration(job.length);
  switch (view.status) {
    case Status::running:
      return "后台任务更新：" + view.title;
    case Status::completed:
      return fill_in("后台任务已完成：{}（{}）", view.title, length);
    case Status::failed:
      return fill_in("后台任务执行失败：{}（{}，{}）", view.title,
                     view.exit_code ? "exit " + std::to_string(*view.exit_code) : "失败", length);
    case Status::cancelled:
      break;
  }
  return "后台任务已停止：" + view.title;
}

JobWakeUps::Key JobWakeUps::key_of(const DaemonBackgroundJobView& job) {
  return {job.session_id, job.workspace_path, job.cwd,
          job.title,      job.command,        job.on_complete_prompt};
}

void JobWakeUps::expect(const DaemonBackgroundJobView& job) {
  expected_.lock()->jobs.insert_or_assign(key_of(job), job.id);
  cancelled_.lock()->erase(job.session_id);
}

void JobWakeUps::forget(const std::string& job) {
  const auto expected = expected_.lock();
  std::erase_if(expected->jobs, [&](const auto& it) { return it.second == job; });
}

void JobWakeUps::has_read(const DaemonBackgroundJobView& job) {
  forget(job.id);
  queue_.cancel_job(job.session_id, job.id);
}

void JobWakeUps::close() {
  const auto expected = expected_.lock();
  expected->jobs.clear();
  expected->closed = true;
}

bool JobWakeUps::claim(const DaemonBackgroundJobView& job) {
  const auto expected = expected_.lock();
  const auto found = expected->jobs.find(key_of(job));
  if (found == expected->jobs.end() || found->second != job.id) return false;
  expected->jobs.erase(found);
  return !expected->closed;
}

std::vector<std::string> JobWakeUps::expected_by(const std::string& session) const {
  std::vector<std::string> jobs;
  for (const auto expected = expected_.lock(); const auto& [key, job] : expected->jobs) {
    if (std::get<0>(key) == session) jobs.push_back(job);
  }
  for (const BraskTurnQueuePrompt& prompt : queue_.list(session)) {
    if (!prompt.is_active()) continue;
    jobs.insert(jobs.end(), prompt.bg_job_ids.begin(), prompt.bg_job_ids.end());
  }
  return jobs;
}

// Nothing when it is gone, or the user has put it away.
std::optional<SessionMetadata> JobWakeUps::find_session(const DaemonBackgroundJobView& job) const {
  try {
    auto session = sessions_.find_metadata(job.session_id, {.workspace_path = job.workspace_path});
    if (session && session->status == SessionStatus::active) return session;
  } catch (const Failure&) {
    // Nobody could tell the session anything.
  }
  return std::nullopt;
}

bool JobWakeUps::deliver(const EndedJob& job) {
  const DaemonBackgroundJobView& view = job.view;
  const auto session = find_session(view);
  if (!session) return false;
  std::string content = build_wake_prompt(job);
  if (view.status == Status::cancelled) content += kCancelledNotice;
  const BraskTurnQueuePrompt prompt{.id = new_uuid(),
                                    .session_id = view.session_id,
                                    .content = std::move(content),
                                    .mode = "queue",
                                    .created_at = job_time(),
                                    .origin = "brask_bg_job",
                                    .composer_draft = Json{{"value", build_wake_summary(job)},
                                                           {"contexts", JsonArray()},
                                                           {"pendingLargePastes", JsonObject()}},
                                    .workspace_id = session->workspace_id,
                                    .workspace_path = session->workspace_path,
                                    .bg_job_ids = {view.id}};
  try {
    return queue_.enqueue_if(prompt, [&] { return claim(view); }).has_value();
  } catch (const Failure& failure) {
    log_warning("jobs",
                fill_in("Daemon background job {} wakeup delivery failed for session {}: {}",
                        view.id, view.session_id, std::string(failure.what())));
    return false;
  }
}

void JobWakeUps::tell(const EndedJob& job) {
  const DaemonBackgroundJobView& view = job.view;
  const bool cancelled = view.status == Status::cancelled;
  if (!view.wake_on_complete || (cancelled && !job.stopped_by_somebody)) return forget(view.id);
  // So that no end of a turn is missed.
  std::optional<EventBus::Receiver> events;
  if (listener_.settled) events.emplace(events_.subscribe());
  const bool told = !view.dismissed && deliver(job);
  const bool was_expected = claim(view);
  if (cancelled && told) cancelled_.lock()->insert_or_assign(view.session_id, view.id);
  if (cancelled && !told) {
    if (was_expected && listener_.not_told) listener_.not_told(view.session_id, view.id);
    return;
  }
  if (!events) return;
  if (told) wait_for_turn_end(*events, view.session_id);
  std::optional<std::string> notice;
  if (auto known = cancelled_.lock()->extract(view.session_id)) notice = std::move(known.mapped());
  listener_.settled(view.session_id, notice);
}

void JobWakeUps::wait_for_turn_end(EventBus::Receiver& events, const std::string& session) const {
  constexpr std::string_view kEnds[] = {"agentic://dialog-turn-completed",
                                        "agentic://dialog-turn-failed",
                                        "agentic://dialog-turn-cancelled"};
  for (const Deadline enough = after(std::chrono::hours(2));;) {
    const auto first = wait_any(events, at(enough));
    const auto* received = std::get_if<0>(&first);
    if (!received || std::holds_alternative<Broadcast<HostEvent>::Closed>(*received)) return;
    const auto* event = std::get_if<Broadcast<HostEvent>::Value>(received);
    if (event && std::ranges::find(kEnds, (*event)->name) != std::end(kEnds) &&
        (*event)->payload["sessionId"].text() == session) {
      return;
    }
  }
}

}  // namespace brask
