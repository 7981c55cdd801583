#include "daemon/background_work.h"

#include <algorithm>

#include "agent/subagents/helpers_in.h"
#include "agent/turn/kernel_ports.h"
#include "agent/turn/turn_lock.h"
#include "agent/workspace/running_commands.h"
#include "base/async/cancel.h"
#include "base/json/first_member.h"
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/time/rfc3339.h"
#include "base/time/wall_clock.h"
#include "changes/worktrees/project_git.h"
#include "chat/remote/agent_commands.h"
#include "models/engine_settings.h"
#include "orchestration/loopback_access.h"
#include "orchestration/tool_families.h"
#include "work/commands.h"
#include "work/items/item_commands.h"
#include "work/jobs/job_tools.h"
#include "work/workers/pushed_to.h"
#include "workspaces/catalog/assistants.h"

namespace brask {

namespace {

// The connection to the machine of a chat, if that isn't this one.
std::optional<std::string> connection_of(Services& services, const std::string& session) {
  const auto chat = services.sessions.find_metadata(session, {});
  return chat ? chat->remote_connection_id : std::nullopt;
}

// As end_left_running(), also for the agents that have helped.
std::optional<std::int64_t> end_all_left(const std::string& session,
                                         const SessionHold::Turns& turns,
                                         const std::vector<std::string>& helpers) {
  auto since = end_left_running(session, turns);
  for (const std::string& helper : helpers) {
    const auto begun = end_left_running(helper);
    if (begun) since = std::min(since.value_or(*begun), *begun);
  }
  return since;
}

std::uint64_t milliseconds(const std::string& time) {
  const Moment moment = from_rfc3339(time).value_or(Moment());
  return std::chrono::floor<std::chrono::milliseconds>(moment.time_since_epoch()).count();
}

std::uint64_t end_of(const DaemonBackgroundJobView& job) {
  return job.is_running() ? now_ms() : milliseconds(job.finished_at.value_or(job.updated_at));
}

std::vector<OwnWork::Span> jobs_of(const BackgroundJobs& jobs, const std::string& session) {
  std::vector<OwnWork::Span> spans;
  for (const auto& job : jobs.all()) {
    if (job->session_id == session) spans.push_back({milliseconds(job->started_at), end_of(*job)});
  }
  return spans;
}

}  // namespace

void BackgroundWork::end_left_there(const std::string& connection, const std::string& session,
                                    const SessionHold::Turns& turns,
                                    const std::vector<std::string>& helpers) {
  const CancelShield shield;
  std::vector<Task<>> over;  // they go when nothing is locked any more
  const auto all = endings.lock();
  std::erase_if(*all, [&](Task<>& it) {
    if (!it.finished()) return false;
    over.push_back(std::move(it));
    return true;
  });
  all->push_back(spawn([=, this] {
    attempt<Failure>("chat", "What '" + session + "' has left running may go on", [&] {
      const CommandTarget machine = ssh.target(connection);
      end_left_running_on(machine, session, turns);
      for (const std::string& helper : helpers) end_left_running_on(machine, helper);
    });
  }));
}

void BackgroundWork::end_schedules_of_deleted() {
  const auto is_deleted = [&](const CronJobTarget& target) {
    const auto* const chat = target.as<SessionTarget>();
    if (chat && sessions.was_deleted(chat->session_id) &&
        !sessions.find_metadata(chat->session_id)) {
      return true;
    }
    const CronWorkspaceRef& place = target.workspace();
    return !place.remote_connection_id &&
           was_deleted(workspaces, filled(place.workspace_id).value_or(place.workspace_path));
  };
  for (const CronJob& job : cron_jobs.list({})) {
    if (is_deleted(job.target)) cron_jobs.remove(job.id);
  }
  for (const StoredAutomation& it : automations.list()) {
    if (is_deleted(it.input.target)) automations.remove(it.id);
  }
}

// Stops the chats of an assistant, and the prompts that wait in them.
void BackgroundWork::dismiss(const std::string& assistant_root, const Router& router,
                             const EventBus& events) {
  end_schedules_of_deleted();
  for (const auto& chat : sessions.list_sessions({.workspace_path = assistant_root})) {
    turn_queue.forget(chat.session_id);
    if (!has_turn(engine.of(chat.session_id))) continue;
    router.dispatch("cancel_session", {{"sessionId", chat.session_id}}, events);
  }
}

BackgroundWork::BackgroundWork(Services& services)
    : worktrees(services.worktrees),
      reviews(services.reviews),
      follow_project(services.follow_project),
      ssh(services.ssh),
      workspaces(services.workspaces),
      sessions(services.sessions),
      models(services.models),
      turn_queue(services.turn_queue),
      engine(services.sessions.engine_sessions()),
      items(services.roots.user_data_dir / "brask_items.db"),
      jobs(services.roots.user_data_dir / "bg_jobs", services.sessions, services.errands,
           services.events),
      cron_jobs(services.roots.user_data_dir / "cron" / "jobs.json", services.events),
      automations(services.roots.user_data_dir / "automations.json", items, services.events),
      scheduler(services.roots.user_data_dir / "scheduler.lock", cron_jobs, automations,
                services.conversations, services.errands, services.sessions, services.events),
      own_work(services.sessions, services.checkpoints, services.reviews,
               std::bind_front(jobs_of, std::ref(jobs))),
      workers(services.roots.user_root / "chat_ai" / "workers.json", services.conversations,
              services.errands, services.workspaces, services.file_routing,
              services.worker_worktrees, items, services.events) {
  workers.connect_sessions([&services](const std::string& session) {
    services.sessions.delete_session(session, {}, services.events);
  });
  services.worker_worktrees.without_others = std::bind_front(&OwnWork::take_out_others, &own_work);
  services.worker_worktrees.pushed_to = std::bind_front(pushed_to, std::cref(services.sessions));
  services.session_parts.extensions.push_back([this, &sessions = services.sessions,
                                               &models = services.models] {
    return job_tools(jobs, [&sessions = sessions, &models](const std::filesystem::path& workspace,
                                                           const std::string& session) {
      return job_caller(sessions, models, canonical_root(workspace.native()).value_or(workspace),
                        session);
    });
  });
  // When the session is gone nobody knows its machine, and before that a turn may start something.
  services.sessions.add_closer([this, &services](const auto& session) -> std::shared_ptr<void> {
    const auto connection = connection_of(services, session);
    if (!connection) return nullptr;
    return {nullptr, [=, this, &services, helpers = helpers_in(engine.of(session))](void*) {
              // It may have stayed, since another window is at work there.
              if (!services.sessions.was_deleted(session)) return;
              end_left_there(*connection, session, {}, helpers);
            }};
  });
  services.sessions.when_all_deleted([this](const auto&) { end_schedules_of_deleted(); });
  services.sessions.add_closer([this](const std::string& session) {
    workers.stop_in(session);
    return nullptr;
  });
  // Each by itself, so that one that fails keeps none of the others from it.
  sessions.when_deleted([this](const std::string& session) { jobs.forget(session); });
  sessions.when_deleted([this](const std::string& session) { workers.forget(session); });
  sessions.when_deleted([this](const std::string& session) {
    workers.stop_parts_of(session, "The chat that had begun it was deleted");
  });
  sessions.when_deleted([this](const std::string& session) {
    end_all_left(session, {}, helpers_in(engine.of(session)));
  });
  using Turns = SessionHold::Turns;
  const auto runs_on = [this](const std::string& session, const Turns& turns) {
    const auto helpers = helpers_in(engine.of(session), turns);
    return std::ranges::any_of(jobs.all(),
                               [&](const auto& it) {
                                 return it->is_running() && it->session_id == session &&
                                        turns.contains(it->turn);
                               }) ||
           std::ranges::any_of(running_commands(), [&](const RunningCommand& it) {
             return (it.session_id == session && turns.contains(it.turn_id)) ||
                    std::ranges::count(helpers, it.session_id) > 0;
           });
  };
  services.hold.when_turns_go(runs_on, [this, &services](const std::string& session,
                                                         const Turns& turns) {
    const auto helpers = helpers_in(engine.of(session), turns);
    if (const auto connection = connection_of(services, session)) {
      end_left_there(*connection, session, turns, helpers);
    }
    std::vector<SessionHold::Span> spans;
    if (const auto since = end_all_left(session, turns, helpers)) {
      spans.push_back({.begin_ms = static_cast<std::uint64_t>(*since) * 1000, .end_ms = now_ms()});
    }
    jobs.end_turns(session, turns);
    for (const auto& job : jobs.all()) {
      const bool is_theirs = job->session_id == session && turns.contains(job->turn);
      spans.push_back({.begin_ms = milliseconds(job->started_at),
                       .end_ms = end_of(*job),
                       .folder_of_others = is_theirs ? "" : job->cwd,
                       .has_ended = job->status == BackgroundJobStatus::completed ||
                                    job->status == BackgroundJobStatus::failed});
    }
    return spans;
  });
  services.session_parts.ports.push_back(
      [this](const EngineSettings&, const EventBus&, KernelPorts& ports) {
        ports.will_be_woken = [this](const std::string& session) {
          return !jobs.active_wake_jobs(session).empty();
        };
      });
}

void BackgroundWork::connect(Router& router, Lifecycle& lifecycle) {
  worktrees.connect_workers([this](const std::string& path) {
    try {
      return workers.are_at_work_in(path);
    } catch (const std::exception& failure) {
      throw worktree_failure(
          "worktree_in_use",
          fill_in("Nobody can tell whether a worker is at work in {}: {}", path, failure.what()));
    }
  });
  workers.connect_files(std::bind_front(&OwnWork::changes_of, &own_work));
  follow_project.add(items);
  follow_project.add(jobs);
  follow_project.add(cron_jobs);
  follow_project.add(automations);
  follow_project.add(workers);
  lifecycle.last_requests.push_back([this] { workers.make_no_more(); });
  lifecycle.stop.push_back({"The background jobs", [&] { jobs.close(); }});
  add_item_commands(router, items);
  add_job_commands(router, jobs);
  add_cron_commands(router, cron_jobs);
  add_automation_commands(router, automations);
  router.wrap("delete_assistant_workspace", [this, &router](Call& call, const Handler& run) {
    const auto known = workspaces.find_workspace_any(
        first_text(call.params(), {"workspaceId", "workspace_id"}).value_or(""));
    Json answer = run(call);
    if (!known || workspaces.catalog_snapshot()->find(known->id)) return answer;
    // His files and chats may be the user's as well, who no longer sees them in any list.
    JsonArray chats;
    for (const auto& chat : sessions.list_sessions({.workspace_path = known->root_path})) {
      chats.push_back({{"sessionId", chat.session_id}, {"sessionName", chat.session_name}});
    }
    if (was_deleted(workspaces, known->id)) dismiss(known->root_path, router, call.events());
    call.events().emit("workspace-catalog-changed", {{"workspaceId", known->id},
                                                     {"reason", "deleted"},
                                                     {"remainingPath", known->root_path},
                                                     {"remainingChats", std::move(chats)}});
    return answer;
  });
  lifecycle.later.push_back({"Jobs that were cut off", [&] {
                               jobs.catch_up();
                               cut_off_jobs = spawn([&] { jobs.look_after_the_cut_off(); });
                             }});
  lifecycle.stop.push_back({"Jobs that were cut off", [&] { cut_off_jobs = {}; }});
  scheduler.connect_parts([this](const std::string& run) {
    workers.stop_parts_of(run, "The work that it belonged to was stopped");
  });
  lifecycle.later.push_back({"The schedules", [&] {
                               end_schedules_of_deleted();
                               scheduler.start();
                             }});
  lifecycle.stop.push_back({"The schedules", [&] { scheduler.stop(); }});
  add_worker_commands(router, workers, [this](const WorkerStartRequest& it) {
    const auto session = filled(it.session_id);
    const auto chat = session ? sessions.find_metadata(*session, {}) : std::nullopt;
    const auto usual = chat ? own_model_of(*chat) : std::optional<std::string>("");
    return models.hearers_in_chat(filled(it.model) ? it.model : usual).are_here_only();
  });
  lifecycle.start.push_back({"The workers", [this] { workers.settle_left(); }});
  lifecycle.stop.push_back({"The workers", [this] { workers.end(); }});
}

}  // namespace brask
