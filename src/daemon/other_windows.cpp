/*
 * Ties the commands of this daemon to the daemons of the user's other windows. A command about
 * something that lives in one process, such as a running turn, a job or an open question, gets a
 * test that tells whether that is here; other commands are repeated in each daemon or have their
 * answers gathered. A task listens to what the others tell, and from it repeats commands and takes
 * in settings and refused keys. A separate test picks the events that concern all windows. The
 * wiring needs the commands to be in the router already, and leaves steps in the lifecycle for
 * start and stop.
 */
#include "daemon/other_windows.h"

#include <algorithm>
#include <string_view>

#include "agent/turn/turn_lock.h"
#include "base/async/ticker.h"
#include "base/json/first_member.h"
#include "base/json/texts_in.h"
#include "base/log/attempt.h"
#include "changes/git/git_actions.h"
#include "changes/git/git_commands.h"
#include "chat/commands.h"
#include "daemon/capabilities.h"
#include "daemon/open_questions.h"
#include "models/wire/refused_keys.h"

namespace brask {

namespace {

using IsHere = OtherDaemons::IsHere;

// Params may name the same thing in several spellings, such as "sessionId" and "session_id". When
// none is there the result is an empty string, so each test below has to decide what an empty id
// means for it.
std::string text_in(const Call& call, MemberNames names) {
  return first_text(call.params(), names).value_or("");
}

// All commands of a family are for the one daemon that has its role.
void share_family(Router& router, OtherDaemons& others, std::string_view prefix,
                  const IsHere& is_here) {
  // Goes by the names the router has at this moment, so a command of the family that is added
  // later stays unshared.
  for (const std::string& name : router.names()) {
    if (name.starts_with(prefix)) others.share(router, name, is_here);
  }
}

// What daemons tell only each other.
constexpr const char* kRepeat = "daemon://repeat";
constexpr const char* kRefusedKey = "daemon://refused-key";
// Set on params that come from another daemon. Without it a repeated command would be told again
// by each daemon that carries it out, without end.
constexpr const char* kIsRepeated = "isRepeated";

// What each daemon carries out for itself: whoever has got the command has all others do the same.
void repeat_everywhere(Router& router, OtherDaemons& others,
                       std::initializer_list<const char*> names) {
  // Each pointer becomes a string of its own, and the handler below keeps a copy of it, as the
  // list is gone by the time a command is called.
  for (const std::string name : names) {
    router.wrap(name, [&others, name](Call& call, const Handler& run) {
      const Json& params = call.raw_params();
      // Params that are no object can't carry the mark, so such a call stays in this daemon.
      if (params.object() && params[kIsRepeated] != true) {
        // The others are told before the command runs here, so they do their part even if it fails
        // in this window. Take "stop_mcp_server": this daemon tells its params, another adds
        // isRepeated = true and dispatches them, and there this test fails, so nothing is told a
        // second time.
        others.tell({kRepeat, {{"command", name}, {"params", params}}});
      }
      return run(call);
    });
  }
}

// In the order in which it is told.
void heed_others(Router& router, EventBus::Receiver told, Services& services,
                 Collaboration* rooms) {
  // Runs without an exit of its own, for as long as the task that holds it. One loop waits for
  // three things: the end of a repeated command, news from another daemon, and a tick every five
  // seconds.
  const EventBus& events = services.events;
  const ConfigStore& config = services.config;
  // Repeated commands run beside the loop, so a slow start of a server doesn't keep it from
  // hearing the next event.
  TaskGroup<> under_way;
  Task<> taking_back;
  for (Ticker often(std::chrono::seconds(5));;) {
    // The order of the arguments gives the index: 0 is a finished command, 1 something told, 2 the
    // tick. Whoever adds one has to adapt the numbers below.
    const auto next = wait_any(under_way.next(), told, often);
    if (next.index() == 2) {
      // Whoever is too busy to be told of new settings finds them all the same.
      config.document();
      // Another window may have died in the middle of taking something back. Whoever looks waits
      // for one that is still at it, and one who waits is enough.
      if (!taking_back || taking_back.finished()) {
        // Started as a task, since it may wait for another window. The handle is kept outside the
        // loop, so the next ticks see that it is still going and start no second one.
        taking_back = spawn([&] { services.rollbacks.recover(); });
      }
    }
    const auto* const received = std::get_if<1>(&next);
    const auto* const event =
        received ? std::get_if<Broadcast<HostEvent>::Value>(received) : nullptr;
    // Finished commands and ticks end here, and so does anything the receiver yields that isn't an
    // event.
    if (!event) continue;
    // The language and what is logged hold for the whole program once the settings have been read.
    if ((*event)->name == "config://changed") config.document();
    const Json& payload = (*event)->payload;
    if ((*event)->name == kRefusedKey) {
      // A missing answer is kept apart from an empty one: it is passed on as nullopt, while a text
      // goes on as it is.
      const auto answer = payload["answer"].text();
      hear_refused_key(std::string(payload["modelId"].text().value_or("")),
                       answer ? std::optional<std::string>(*answer) : std::nullopt);
    } else if ((*event)->name == kRepeat) {
      const std::string command(payload["command"].text().value_or(""));
      // A copy, because the payload is shared and const, and the mark has to be added.
      Json params = payload["params"];
      params.set(kIsRepeated, true);
      // The place in line is taken here in the loop, before the task exists. If each task took its
      // own, a stop told after a start could overtake it.
      auto turn = std::make_shared<Router::Turn>(router.line_up(command, params));
      // The task keeps its own copies of command and params, as those of the loop are gone in the
      // next round. The turn is held by pointer, so it can be moved out although the lambda itself
      // is const.
      under_way.spawn([=, &router] { router.dispatch(command, params, events, std::move(*turn)); });
    } else if ((*event)->name.starts_with("collab://") && rooms) {
      rooms->speak_for_others(std::string(payload["roomId"].text().value_or("")));
    }
  }
}

}  // namespace

// Tests go from the name alone to the payload: first whole areas, then single names, then events
// whose content decides. The first rule that fits ends the search, so the order of the later ones
// matters.
bool concerns_all_windows(const HostEvent& event) {
  constexpr std::string_view kAreas[] = {"collab://",         "config://",     "cron://",
                                         "desktop-card://",   "dispatch://",   "extensions://",
                                         "mobile-gateway://", "model_pool://", "permission://",
                                         "relay://",          "snapshot://",   "ssh://",
                                         "token_usage://"};
  constexpr std::string_view kNames[] = {"account-identity-changed",
                                         "account://device-presence",
                                         "account://login-state",
                                         "agentic://acp-permission-resolved",
                                         "agentic://dialog-queue-updated",
                                         "agentic://session-created",
                                         "agentic://session-deleted",
                                         "agentic://session-history-changed",
                                         "agentic://session-model-fallback-applied",
                                         "agentic://session-state-changed",
                                         "agentic://thread-goal-updated",
                                         "agentic://tool-confirmation-required",
                                         "agentic://user-question-required",
                                         "backend-event-acppermissionrequest",
                                         "backend-event-backgroundcommandlifecycle",
                                         "backend-event-mcpinteractionended",
                                         "backend-event-mcpinteractionrequest",
                                         "backend-event-toolawaitinguserinput",
                                         "brask-kernel://permission-request",
                                         "brask-memory2://updated",
                                         "brask://automations-changed",
                                         "brask://bg-job-updated",
                                         "brask://chief-alert",
                                         "brask://item-updated",
                                         "brask://kernel-permission-requested",
                                         "brask://kernel-user-question",
                                         "brask://sparks-changed",
                                         "brask://super-agent-updated",
                                         "brask://turn-queue-updated",
                                         "brask://voice-preparation-progress",
                                         "brask://worker-updated",
                                         "diff://saved",
                                         "file_accepted",
                                         "file_rejected",
                                         "mcp://servers-changed",
                                         "memory://updated",
                                         "operation_accepted",
                                         "operation_rejected",
                                         "remote-connect://status-changed",
                                         "session_accepted",
                                         "session_rolled_back",
                                         "session_title_generated",
                                         "spark-worker-restarted",
                                         "spark-worker-stopped",
                                         "spark-created",
                                         "spark-deleted",
                                         "spark-recompiled",
                                         "spark-updated",
                                         "spark://surface-projection",
                                         "workspace-catalog-changed",
                                         "workspace-identity-changed",
                                         "workspace://persona-reset",
                                         "worktree://changed"};
  const std::string_view name = event.name;
  const auto begins = [&](std::string_view area) { return name.starts_with(area); };
  if (std::ranges::any_of(kAreas, begins)) return true;
  if (std::ranges::find(kNames, name) != std::end(kNames)) return true;
  // How a question has ended only its tool tells.
  if (name == "agentic://tool-event") {
    // Other tools' events return false right here and don't reach the test for other devices at
    // the end.
    return event.payload["toolEvent"]["tool_name"] == "AskUserQuestion";
  }
  // A Spark may be open in any window, and only one daemon keeps time for it and has its worker.
  const auto type = event.payload["type"].text().value_or("");
  // A type of "schedule." and anything after it concerns all windows; any other type, or none,
  // ends here with false.
  if (name.starts_with("spark://bus-event:")) return type.starts_with("schedule.");
  if (name.starts_with("spark://worker-event:")) return true;
  // One window does what another device asks for, or it would be done twice.
  if (name == "account://execute-on-device") return false;
  // What other devices tell comes to one daemon only.
  return event.payload.find("__marivexSourceDeviceId") != nullptr;
}

// The handlers keep references to the services and capabilities, so both have to outlive the
// router and the lifecycle's steps. Predicates that are local to this function are copied where a
// handler of its own uses them.
void connect_other_daemons(Router& router, Lifecycle& lifecycle, Services& services,
                           Capabilities& all) {
  OtherDaemons& others = services.others;
  // The test reaches into the gateway without asking whether there is one, so it has to be in
  // place before any such command is called.
  share_family(router, others, "mobile_gateway_",
               [&](const Call&) { return all.phones.gateway->serves_phones(); });
  share_family(router, others, "desktop_external_control",
               [&](const Call&) { return all.desktop.external_control.is_in_charge(); });
  if (auto& rooms = all.rooms.collaboration) {
    share_family(router, others, "collab_", [&](const Call&) { return rooms->is_in_charge(); });
  }

  // Whatever is said to a turn, or done about it, is for the daemon that runs it.
  const IsHere has_worker = [&](const Call& call) {
    return all.work.workers.has(text_in(call, {"workerId", "worker_id"}));
  };
  for (const char* name :
       {"brask_worker_read", "brask_worker_send", "brask_worker_steer", "brask_worker_stop"}) {
    others.share(router, name, has_worker);
  }
  for (const char* name : {"brask_bg_job_cancel", "brask_bg_job_dismiss"}) {
    others.share(router, name, [&](const Call& call) {
      return all.work.jobs.runs(text_in(call, {"jobId", "job_id", "id"}));
    });
  }

  // Whether the turn that is meant runs in this daemon. Without a session there is nobody to look
  // for, and the call stays here. With session "s1" alone the chat has to be at work here; with
  // "s1" and turn "t7" it has to have just that turn, even if t7 is still waiting.
  const IsHere runs_turn = [&](const Call& call) {
    const std::string session = text_in(call, {"sessionId", "session_id"});
    if (session.empty()) return true;
    const auto chat = services.conversations(session);
    // One that waits here for the turn of another window is meant only when it is named.
    const std::string turn = text_in(call, {"dialogTurnId", "dialog_turn_id", "turnId", "turn_id"});
    return turn.empty() ? chat->is_at_work() : chat->has_turn(turn);
  };
  // The lock of a turn tells that it runs, also on another machine, where nobody can be asked.
  for (const char* name :
       {"cancel_dialog_turn", "interrupt_dialog_turn", "cancel_session", "cancel_acp_dialog_turn",
        "delete_acp_flow_session", "delete_session", "delete_persisted_session"}) {
    // Refuses only if three things hold together: the turn isn't here, its lock is held, and there
    // are daemons that can't be asked. Going on would report a chat as stopped, or delete it,
    // while it is still being written elsewhere. The lambda copies runs_turn, a local of this
    // function, and refers to the longer-lived objects.
    router.wrap(name, [&services, &others, runs_turn](Call& call, const Handler& run) {
      const auto engine =
          services.sessions.engine_sessions().of(text_in(call, {"sessionId", "session_id"}));
      if (!runs_turn(call) && has_turn(engine) && others.has_strangers()) {
        throw Failure(
            "This chat is at work in a window that doesn't answer, or on another machine");
      }
      return run(call);
    });
  }
  for (const char* name :
       {"cancel_dialog_turn", "interrupt_dialog_turn", "steer_dialog_turn", "cancel_session",
        "cancel_acp_dialog_turn", "steer_acp_dialog_turn", "delete_acp_flow_session",
        "set_session_permission_mode", "update_session_permission_mode",
        "update_active_turn_permission_mode", "update_session_mode", "brask_kernel_switch_preset",
        "grant_session_permission", "list_session_permissions",
        // It alone knows what has happened in the turn, and what that asks the user.
        "restore_session_view", "load_session_event_backfill", "get_session_interaction_snapshot",
        "get_session_interaction_mailbox", "get_pending_permission_requests",
        "list_pending_permission_requests",
        // The agent at work tells at its end what it was set to.
        "set_acp_session_model", "set_acp_session_config_option", "get_acp_session_options",
        "get_acp_session_commands", "get_acp_available_commands"}) {
    others.share(router, name, runs_turn);
  }
  for (const char* name : {"delete_session", "delete_persisted_session"}) {
    // These two aren't in the list above because a second reason can make this the right daemon.
    // Here runs_turn says false for a chat whose worker has finished, and has_run_in still claims
    // it.
    others.share(router, name, [&, runs_turn](const Call& call) {
      // After his last turn a worker still notes where his work is.
      return runs_turn(call) ||
             all.work.workers.has_run_in(text_in(call, {"sessionId", "session_id"}));
    });
  }
  for (const char* name : {"get_pending_permission_requests", "list_pending_permission_requests"}) {
    // Only a call without a session is gathered from all windows. One that names a session has a
    // single daemon to go to, by the sharing above.
    others.gather(router, name, [](const Call& call) {
      return text_in(call, {"sessionId", "session_id"}).empty();
    });
  }
  // Has to come before the loop below, which takes "list_open_questions" as a command that is
  // already there.
  add_open_questions(router, services, all.external_agents.sessions);
  const IsHere always = [](const Call&) { return true; };
  for (const char* name : {"list_waiting_sessions", "list_open_questions"}) {
    // Both sides are needed: this daemon answers the others' requests for the list, and its own
    // callers get the lists of the others along with its own.
    others.answer_others(router, name, always);
    others.gather(router, name, always);
  }
  // What is said to a chat at work waits where that works: so all goes on in its order, and stops
  // together.
  for (const char* name :
       {"start_dialog_turn", "manage_dialog_queue", "brask_turn_enqueue_or_steer",
        "brask_kernel_submit_turn", "brask_kernel_steer_turn", "brask_kernel_queue_follow_up"}) {
    // Unlike runs_turn this looks at no turn id: what is submitted is new, and only where the chat
    // is at work counts.
    others.share(router, name, [&](const Call& call) {
      const std::string session = text_in(call, {"sessionId", "session_id"});
      return session.empty() || services.conversations(session)->is_at_work();
    });
  }
  // Whoever takes over what a dead window had accepted there is at work only then.
  for (const char* name : {"start_dialog_turn", "brask_turn_enqueue_or_steer",
                           "brask_kernel_submit_turn", "brask_kernel_queue_follow_up"}) {
    router.wrap(name, [&services](Call& call, const Handler& run) {
      // Has to come before the command, so that messages left over from a window that died go
      // ahead of the new one.
      services.turn_queue.go_on_with_left(text_in(call, {"sessionId", "session_id"}));
      return run(call);
    });
  }
  // Says which events would bring to a close what another daemon has told. A session state such as
  // "Processing" leaves something open, and its close is "Idle" for the same session followed by a
  // change of its history. "Idle" itself, and events of other names, leave nothing to be expected.
  others.expect_end([](const HostEvent& told) -> std::vector<HostEvent> {
    if (told.name != "agentic://session-state-changed" || told.payload["newState"] == "Idle") {
      return {};
    }
    const Json& session = told.payload["sessionId"];
    return {{told.name, {{"sessionId", session}, {"newState", "Idle"}}},
            {"agentic://session-history-changed",
             {{"sessionId", session}, {"settledTurnId", nullptr}}}};
  });
  // The window that has shown a turn stores it so, and the others show it the same way.
  router.wrap("save_session_turn", [&others](Call& call, const Handler& run) {
    // The turn is stored before anybody is told, or the others would read the history again and
    // find the old state.
    Json answer = run(call);
    const Json& turn = first_member(call.params(), {"turn_data", "turnData"});
    // Only a turn that is still in progress is kept quiet, as it is saved again and again. A turn
    // without a status counts as settled and is shown.
    if (first_text(turn, {"status"}) != "inprogress") {
      others.show({"agentic://session-history-changed",
                   {{"sessionId", first_text(turn, {"sessionId", "session_id"})},
                    {"settledTurnId", nullptr}}});
    }
    return answer;
  });
  // What is staged or committed in one window has changed for the git panels of all.
  for (const GitActionCommand& command : git_action_commands()) {
    // The handler keeps a reference to the entry of the command table, so the table has to live as
    // long as the router.
    router.wrap(command.name, [&others, &services, &command](Call& call, const Handler& run) {
      // Worked out first: if the directory can't be found, the failure comes before git has
      // changed anything, and the others are told only after a run that succeeded.
      const std::string tree = git_directory(command.name, call.params(), services.file_routing);
      Json answer = run(call);
      others.show({"worktree://changed", {{"projectWorkspacePath", tree}}});
      return answer;
    });
  }
  // A chat may wait for jobs in several windows.
  constexpr const char* kLetJobsGo = "brask_bg_jobs_let_go";
  // Answers only while this daemon still has jobs that would wake the chat. The loop below counts
  // on that turning false once they have been let go.
  others.answer_others(router, kLetJobsGo, [&](const Call& call) {
    return !all.work.jobs.active_wake_jobs(text_in(call, {"sessionId"})).empty();
  });
  all.work.jobs.reach_others_with([&](const std::string& session) {
    // One request is answered by one window, so it is repeated until nobody takes it. With jobs in
    // two other windows, the first two requests are answered and the third ends the loop. A
    // handler that answered without letting its jobs go would keep it running forever.
    while (others.ask(kLetJobsGo, {{"sessionId", session}})) {
    }
  });
  constexpr const char* kEndJobs = "brask_bg_jobs_end";
  others.answer_others(router, kEndJobs, [&](const Call& call) {
    const auto turns = texts_in(call.params()["turnIds"]);
    // Takes apart what is packed below: the ids travel as a JSON array and are compared here as
    // texts.
    return all.work.jobs.has_turns(text_in(call, {"sessionId"}), {turns.begin(), turns.end()});
  });
  all.work.jobs.reach_others_with([&](const std::string& session, const auto& turns) {
    const JsonArray ids(turns.begin(), turns.end());
    // The same loop as for letting go, narrowed to given turns: it ends when no other window has
    // jobs of these turns any more.
    while (others.ask(kEndJobs, {{"sessionId", session}, {"turnIds", ids}})) {
    }
  });
  for (const char* name :
       {"brask_kernel_resolve_permission", "confirm_tool_execution", "reject_tool_execution",
        "respond_permission", "respond_permission_batch", "respond_to_permission_request",
        "submit_acp_permission_response", "submit_user_answer", "submit_user_answers"}) {
    // A question may come from a chat of this daemon or from an agent of another program, and the
    // same commands answer both. The second test goes by the permission id alone.
    others.share(router, name, [&](const Call& call) {
      return is_asked_here(call.params(), services.chats) ||
             all.external_agents.sessions.questions().is_open(
                 text_in(call, {"permissionId", "permission_id"}));
    });
  }

  others.share(router, "submit_mcp_interaction_response", [&](const Call& call) {
    return services.mcp.interactions().is_open(text_in(call, {"interactionId", "interaction_id"}));
  });

  // Each window has processes of its own for the user's MCP servers, and its own grants.
  repeat_everywhere(
      router, others,
      {"start_mcp_server", "restart_mcp_server", "stop_mcp_server", "revoke_session_permission"});
  router.wrap("ssh_delete_connection", [&others](Call& call, const Handler& run) {
    // Deletes here first, and a failure keeps the others from being told. They are told to
    // disconnect, not to delete: the stored connection is shared and already gone, but each daemon
    // may still hold a live one.
    Json answer = run(call);
    others.tell({kRepeat, {{"command", "ssh_disconnect"}, {"params", call.raw_params()}}});
    return answer;
  });
  // Shared by the start and the stop step, which both outlive this function: one fills it with the
  // task, the other empties it.
  const auto heeding = std::make_shared<Task<>>();
  lifecycle.start.push_back(
      {"What other windows tell", [=, &router, &others, &services, &all] {
         *heeding = spawn([&router, &services, &all, told = others.heard().subscribe()]() mutable {
           auto& rooms = all.rooms.collaboration;
           heed_others(router, std::move(told), services, rooms ? &*rooms : nullptr);
         });
         share_refused_keys([&others](const auto& model, const auto& answer) {
           others.tell({kRefusedKey, {{"modelId", model}, {"answer", answer}}});
         });
       }});
  lifecycle.stop.push_back({"What other windows tell", [=] {
                              // The callback refers to the other daemons, so it is taken away
                              // before the listening ends.
                              share_refused_keys(nullptr);
                              *heeding = {};
                            }});

  // Taken as present, unlike the rooms above, so the relay has to exist when this is called.
  const RelayBridge& relay = *all.devices.relay;
  share_family(router, others, "remote_connect_",
               [&](const Call&) { return relay.is_in_charge(); });
  share_family(router, others, "account_", [&](const Call& call) {
    // What is to happen on this machine happens in the window that says so.
    const std::string target = text_in(call, {"targetDeviceId", "target_device_id"});
    // With a target device, the daemons on that very device may run the call themselves. For any
    // other target it goes to the one that is in charge of the relay.
    return relay.is_in_charge() || target == relay.host().device.get().device_id;
  });
  const IsHere reaches_target = [&](const Call& call) {
    // Only a target of kind "device" needs the relay. Any other kind, and a call without a target,
    // can be handled in any window.
    return relay.is_in_charge() || call.params()["target"]["kind"] != "device";
  };
  for (const char* name : {"dispatch_submit", "dispatch_probe_target"}) {
    others.share(router, name, reaches_target);
  }
  const IsHere has_job = [&](const Call& call) {
    // An unknown job stays here, so the command itself gives the answer. A local one belongs to
    // the daemon that runs it, one on another device to whoever has the relay, and for the
    // remaining kinds any daemon will do.
    const auto job = all.devices.jobs.find(text_in(call, {"jobId", "job_id"}));
    if (!job) return true;
    if (job->target.is_local()) return all.devices.jobs_here.runs(job->job_id);
    return relay.is_in_charge() || !job->target.is_device();
  };
  for (const char* name : {"dispatch_status", "dispatch_cancel", "dispatch_answer",
                           "dispatch_append", "dispatch_continue", "dispatch_query"}) {
    others.share(router, name, has_job);
  }
  constexpr const char* kStopBrowser = "fingerprint_browser_stop_profile";
  others.share(router, kStopBrowser, [&](const Call& call) {
    return all.desktop.browsers.has_browser(text_in(call, {"profileId", "profile_id"}));
  });
  all.desktop.browsers.reach_others_with([&](const std::string& profile, bool spares_login) {
    // Only an answer of exactly true counts as stopped. No answer, or any other one, gives false.
    return others.ask(kStopBrowser, {{"profileId", profile}, {"sparesLogin", spares_login}}) ==
           Json(true);
  });

  for (const char* name :
       {"brask_voice_prepare_model", "brask_voice_cancel_download", "brask_voice_remove_model"}) {
    // Preparing, cancelling and removing a model have to meet in the one daemon that is busy with
    // it.
    others.share(router, name, [&](const Call& call) {
      return all.desktop.dictation.models.is_at(text_in(call, {"modelId", "model_id"}));
    });
  }

  constexpr const char* kSparkWorker = "brask_spark_worker";
  // The whole params are the key here, not a single id, and the caller below hands them on
  // unchanged.
  others.answer_others(router, kSparkWorker,
                       [&](const Call& call) { return all.sparks.workers.has(call.params()); });
  all.sparks.workers.reach_others_with(
      [&](const Json& params) { return others.ask(kSparkWorker, params); });

  others.share(router, "brask_spark_bus_call", [&](const Call& call) {
    const std::string method = text_in(call, {"method"});
    // Registering or resuming a schedule needs the daemon that keeps time. "bus.schedule.register"
    // is thus sent there, while any other method runs where it was called.
    const bool begins_job = method == "bus.schedule.register" || method == "bus.schedule.resume";
    return !begins_job || all.sparks.schedules.keeps_time();
  });

  lifecycle.later.push_back(
      {"The daemons of other windows",
       [&] { attempt("daemon", "Other windows can't be asked", [&] { others.start(); }); }});
  lifecycle.stop.push_back({"The requests of other windows", [&] { others.hide(); }});
  // They hear how everything has ended here.
  lifecycle.stop.insert(lifecycle.stop.begin(),
                        {"The daemons of other windows", [&] { others.close(); }});
  // They hear how their calls have ended.
  lifecycle.stop.push_back({"Calls of Sparks", [&] {
                              // Schedules stop first, so that none comes due while the workers are
                              // being closed.
                              all.sparks.schedules.stop();
                              all.sparks.workers.close();
                            }});
}

}  // namespace brask
