#include "remote/dispatch/local_dispatch_jobs.h"

#include <algorithm>

#include "base/crypto/random.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/filled.h"
#include "base/text/joined.h"
#include "base/text/utf8.h"
#include "remote/dispatch/dispatch_rules.h"
#include "remote/dispatch/remote_dispatch_jobs.h"

namespace brask {

namespace {

SessionScope scope_of(const DispatchJob& job) {
  return {.workspace_id = filled(job.source_workspace_id),
          .workspace_path = filled(job.source_workspace_path)};
}

constexpr const char* kLeft = "The daemon ended before the job did";

// What its turns may do without asking, when nobody is to be asked. Nothing where the user is.
std::optional<DaemonPermissionMode> permission_of(const DispatchJob& job) {
  if (job.approval_policy == "auto") return DaemonPermissionMode::full_access;
  if (job.approval_policy == "reject-and-report") return DaemonPermissionMode::read_only;
  return std::nullopt;
}

// The calls of the latest turn that weren't allowed, for whoever reads the log of the job.
std::optional<std::string> refused_in(LiveSessions& chats, const std::string& session) {
  constexpr std::size_t kLongest = 200;
  const auto journal = chats.journals().find(session);
  if (!journal) return std::nullopt;
  std::vector<std::string> lines{"Refused, since nobody was to be asked:"};
  std::map<std::string, std::string> calls;
  for (const SharedEvent& event : journal->snapshot(session).events) {
    const Json& tool = event->payload["toolEvent"];
    std::string& call = calls[std::string(tool["tool_id"].text().value_or(""))];
    if (tool["event_type"] == "Started") {
      call = std::string(tool["tool_name"].text().value_or("")) + " " + write_json(tool["params"]);
    } else if (tool["event_type"] == "Rejected") {
      lines.emplace_back(first_characters(call, kLongest));
    }
  }
  return lines.size() > 1 ? std::optional(joined(lines, "\n")) : std::nullopt;
}

// Somebody who hasn't heard that it has arrived says the same again, under the same id.
bool has_come_before(const DispatchJobEventLog& log, std::string_view action, const char* id_name,
                     const std::string& id) {
  return std::ranges::any_of(log.events, [&](const Json& event) {
    return event["action"] == action && event["details"][id_name] == id;
  });
}

Json receipt_of(const DispatchJob& job) {
  return {{"accepted", true},
          {"jobId", job.job_id},
          {"sessionId", job.session_id},
          {"state", job.last_state}};
}

}  // namespace

void LocalDispatchJobs::recover() {
  const auto settle = [](const auto& work) { attempt("dispatch", "Jobs stay as they are", work); };
  recovering_ = spawn([this, settle] {
    settle([&] {
      for (const Json& stored : jobs_.list()) {
        settle([&] {
          const auto job = from_json<DispatchJob>(stored);
          if (!job.target.is_local() || is_final_state(job.last_state)) return;
          if (const auto alone = jobs_.hold_alone(job.job_id)) tell(job.job_id, "failed", kLeft);
        });
      }
    });
  });
}

void LocalDispatchJobs::close() {
  recovering_ = {};
  const std::list<Run> runs = std::exchange(*runs_.lock(), {});
  for (const Run& run : runs) run.task.cancel();
}

Json LocalDispatchJobs::submit(const DispatchSubmitRequest& request) {
  const auto turn = changing_.lock(request.job_id);
  const std::string fingerprint = submit_fingerprint(request);
  const auto known = jobs_.find(request.job_id);
  if (known && known->submit_fingerprint == fingerprint && !is_final_state(known->last_state) &&
      !jobs_.hold_alone(request.job_id)) {
    return receipt_of(*known);  // somebody hasn't heard that it has begun
  }
  FileLock running = jobs_.hold(request.job_id);
  DispatchJob job = DispatchJob::of(request);
  job.submit_fingerprint = fingerprint;
  const WorkPlace place = place_of(job);
  job.workspace_path = place.root.text;
  if (!scope_of(job).names_workspace()) {
    // The user may look at another project when the job goes on.
    job.source_workspace_path = place.root.text;
    if (place.project.is_listed) job.source_workspace_id = place.project.id;
  }
  job.base_commit = request.base_ref;
  job.last_cursor = 1;
  job.last_state = "queued";
  jobs_.put(job);
  jobs_.note_state(job.job_id, job.last_state, "Job submitted to daemon dispatch queue");
  jobs_.set_error(job.job_id, std::nullopt);
  announce_job(events_, job.job_id, job.last_state);
  start(job, "dispatch_" + new_hex_id(),
        {.text = request.prompt,
         .images = extract_image_parts({{"attachments", request.attachments}})},
        std::move(running));
  return receipt_of(job);
}

DispatchSubmitRequest LocalDispatchJobs::with_source(DispatchSubmitRequest request) const {
  const SessionScope source{.workspace_id = filled(request.source_workspace_id),
                            .workspace_path = filled(request.source_workspace_path)};
  if (!source.names_workspace()) return request;
  const auto place = work_place(sessions_.workspaces(), chats_.files(), source, {}, "");
  if (place.root.is_remote) {
    throw Failure("Select a local Git workspace for the dispatch baseline");
  }
  request.source_workspace_path = place.root.text;
  return request;
}

WorkPlace LocalDispatchJobs::place_of(const DispatchJob& job) const {
  const auto place = [&](const SessionScope& scope, const std::optional<SessionMetadata>& session) {
    return work_place(sessions_.workspaces(), chats_.files(), scope, session,
                      sessions_.engine_sessions().of(job.session_id).scratch());
  };
  const auto session = sessions_.find_metadata(job.session_id, scope_of(job));
  const bool is_bound = session && (session->workspace_id || session->workspace_path);
  if (is_bound && scope_of(job).names_workspace()) {
    const WorkPlace own = place({}, session), wanted = place(scope_of(job), {});
    if (own.project.id != wanted.project.id || own.connection != wanted.connection) {
      throw Failure("Session does not belong to the selected workspace");
    }
  }
  return place(scope_of(job), session);
}

std::shared_ptr<WorkspacePort> LocalDispatchJobs::workspace_of(const DispatchJob& job) const {
  return chats_.workspace_at(place_of(job), job.session_id);
}

void LocalDispatchJobs::start(const DispatchJob& job, const std::string& turn_id, UserInput input,
                              FileLock running) {
  const Turn turn{turn_id, std::make_shared<Watched<bool>>()};
  const Turn before = std::exchange((*latest_turns_.lock())[job.job_id], turn);
  ConversationPrompt prompt{.turn_id = turn_id,
                            .input = std::move(input),
                            .scope = scope_of(job),
                            .terms = {.agent_type = filled(job.agent_type),
                                      .model = filled(job.model),
                                      .reasoning_preset = filled(job.reasoning_preset),
                                      .permission = permission_of(job),
                                      .is_alone = permission_of(job).has_value()}};
  const CancelShield shield;  // it outlives the request that wants it
  std::list<Run> ended;
  const auto runs = runs_.lock();
  for (auto it = runs->begin(); it != runs->end();) {
    const auto run = it++;
    if (run->task.finished()) ended.splice(ended.end(), *runs, run);
  }
  runs->push_back({job.job_id, spawn([this, job, prompt = std::move(prompt), before, turn,
                                      running = std::move(running)]() mutable {
                     run(job, std::move(prompt), before, turn);
                   })});
}

void LocalDispatchJobs::run(const DispatchJob& job, ConversationPrompt prompt, const Turn& before,
                            const Turn& turn) {
  const std::shared_ptr<void> ended(nullptr, [&](void*) { turn.is_said->set(true); });
  const auto tell = [&](const char* state, const std::optional<std::string>& message = {}) {
    tell_of_turn(job.job_id, turn.id, state, message);
  };
  try {
    if (before.is_said) wait_for(before.is_said->until(true));
    constexpr std::size_t kLongestName = 60;
    if (!sessions_.find_metadata(job.session_id, prompt.scope)) {
      sessions_.create_session(prompt.scope,
                               {.session_id = job.session_id,
                                .session_name = filled(job.title).value_or(std::string(
                                    first_characters(job.prompt_preview, kLongestName))),
                                .agent_type = prompt.terms.agent_type.value_or("Standard"),
                                .model_name = prompt.terms.model.value_or("")},
                               events_);
    }
    const auto accepted = [&] {
      tell("running");
      turn.is_said->set(true);
    };
    const TurnResult result =
        errands_.run(job.session_id, std::move(prompt), {.accepted = accepted});
    switch (result.end) {
      case TurnResult::End::completed:
        return tell("succeeded",
                    permission_of(job) ? refused_in(chats_, job.session_id) : std::nullopt);
      case TurnResult::End::failed:
        return tell("failed", result.text);
      case TurnResult::End::cancelled:
        return tell("cancelled");
    }
  } catch (const Cancelled&) {
    const CancelShield shield;
    tell("failed", kLeft);
    throw;
  } catch (const std::exception& failure) {
    tell("failed", failure.what());
  }
}

void LocalDispatchJobs::tell_of_turn(const std::string& job_id, const std::string& turn_id,
                                     const std::string& state,
                                     const std::optional<std::string>& message) {
  const auto turn = changing_.lock(job_id);
  const auto is_latest = [&] {
    const auto turns = latest_turns_.lock();
    const auto latest = turns->find(job_id);
    return latest != turns->end() && latest->second.id == turn_id;
  };
  if (!is_latest()) return;
  tell(job_id, state, message);
  if (is_final_state(state)) latest_turns_.lock()->erase(job_id);
}

void LocalDispatchJobs::tell(const std::string& job_id, const std::string& state,
                             const std::optional<std::string>& message) {
  const auto changed = jobs_.change(job_id, [&](DispatchJob& job) {
    if (is_final_state(job.last_state)) return false;
    job.last_state = state;
    return true;
  });
  if (!changed) return;
  jobs_.note_state(job_id, state, message);
  jobs_.set_error(job_id, state == "failed" ? message : std::nullopt);
  announce_job(events_, job_id, state);
}

bool LocalDispatchJobs::runs(const std::string& job_id) const {
  const auto runs = runs_.lock();
  return std::ranges::any_of(
      *runs, [&](const Run& run) { return run.job_id == job_id && !run.task.finished(); });
}

Json LocalDispatchJobs::status(const DispatchJob& job, std::uint64_t cursor) const {
  const DispatchJobEventLog log = jobs_.log(job.job_id);
  const bool is_reset = cursor > log.events.size();
  const auto first = log.events.begin() + static_cast<std::ptrdiff_t>(is_reset ? 0 : cursor);
  JsonArray pending;
  for (const auto& request : chats_.permissions().pending(job.session_id)) {
    pending.push_back(request.to_flowchat_value());
  }
  return {{"state", job.last_state},
          {"cursor", log.events.size()},
          {"events", JsonArray(first, log.events.end())},
          {"pendingPermissions", std::move(pending)},
          {"cursorReset", is_reset},
          {"historyTruncated", false},
          {"eventLogComplete", true},
          {"omittedEventCount", 0},
          {"lastError", log.last_error}};
}

std::uint64_t LocalDispatchJobs::count_turns(const DispatchJob& job) const {
  const auto session = sessions_.find_metadata(job.session_id, scope_of(job));
  return session ? session->turn_count : 0;
}

Json LocalDispatchJobs::cancel(const DispatchJob& job) {
  const auto turn = changing_.lock(job.job_id);
  const auto now = jobs_.find(job.job_id);
  if (!now || is_final_state(now->last_state)) return {{"cancelled", false}};
  if (!runs(job.job_id) && !jobs_.hold_alone(job.job_id)) {
    throw Failure("The job runs in another window of the application, which doesn't answer");
  }
  tell(job.job_id, "cancelled", "Cancelled by controller");
  const auto runs = runs_.lock();
  for (const Run& run : *runs) {
    if (run.job_id == job.job_id) run.task.cancel();
  }
  return {{"cancelled", true}};
}

Json LocalDispatchJobs::answer(const DispatchJob& job, const std::string& request_id,
                               const std::string& reply,
                               const std::optional<std::string>& feedback) {
  const auto word = parse_permission_reply(reply);
  const bool resolved = word && chats_.permissions().resolve({request_id, job.session_id, true},
                                                             *word, feedback.value_or(""));
  jobs_.note_action(job.job_id, "permission_reply",
                    {{"requestId", request_id},
                     {"reply", reply},
                     {"feedback", feedback},
                     {"resolved", resolved}});
  return {{"resolved", resolved}};
}

Json LocalDispatchJobs::append(const DispatchJob& job, const std::string& message_id,
                               const UserInput& message) {
  std::string errand;  // none as long as the session doesn't have what was said before
  {
    const auto turns = latest_turns_.lock();
    const auto latest = turns->find(job.job_id);
    if (latest != turns->end() && latest->second.is_said->get()) errand = latest->second.id;
  }
  const bool is_heard =
      has_come_before(jobs_.log(job.job_id), "append_message", "messageId", message_id) ||
      errands_.tell(errand, message);
  // The log has no words that couldn't be passed on: they may be said again.
  jobs_.note_action(job.job_id, "append_message",
                    {{"messageId", message_id}, {"content", message.text}});
  if (!is_heard) {
    const auto turn = changing_.lock(job.job_id);
    begin_turn(job.job_id, "dispatch_" + new_hex_id(), message);
  }
  return {{"accepted", true}, {"messageId", message_id}};
}

Json LocalDispatchJobs::continue_job(const DispatchJob& job, const NextTurn& next) {
  constexpr std::size_t kPreview = 120;
  const auto turn = changing_.lock(job.job_id);
  const auto note = [&] {
    jobs_.note_action(
        job.job_id, "continue_turn",
        {{"turnId", next.id}, {"promptPreview", first_characters(next.prompt, kPreview)}});
  };
  const Json receipt = {{"accepted", true},
                        {"jobId", job.job_id},
                        {"sessionId", job.session_id},
                        {"turnId", next.id},
                        {"state", "queued"}};
  if (has_come_before(jobs_.log(job.job_id), "continue_turn", "turnId", next.id)) {
    note();
    return receipt;
  }
  jobs_.change(job.job_id, [&](DispatchJob& it) {
    if (next.model) it.model = next.model;
    if (next.reasoning_preset == "auto") {
      it.reasoning_preset.reset();
    } else if (next.reasoning_preset) {
      it.reasoning_preset = next.reasoning_preset;
    }
    if (next.approval_policy) it.approval_policy = next.approval_policy;
    return true;
  });
  note();
  begin_turn(job.job_id, next.id, {.text = next.prompt});
  return receipt;
}

void LocalDispatchJobs::begin_turn(const std::string& job_id, const std::string& turn_id,
                                   UserInput input) {
  FileLock running = jobs_.hold(job_id);
  const auto job = jobs_.change(job_id, [](DispatchJob& it) {
    it.last_state = "queued";
    return true;
  });
  if (!job) throw Failure("Dispatch job '" + job_id + "' not found");
  jobs_.note_state(job_id, "queued");
  jobs_.set_error(job_id, std::nullopt);
  announce_job(events_, job_id, "queued");
  start(*job, turn_id, std::move(input), std::move(running));
}

}  // namespace brask
