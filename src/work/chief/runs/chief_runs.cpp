#include "work/chief/runs/chief_runs.h"

#include <chrono>
#include <system_error>

#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "work/chief/ledger/local_missions.h"
#include "work/chief/runs/chief_delivery.h"
#include "work/chief/runs/follow_progress.h"
#include "work/chief/runs/waits.h"
#include "work/chief/runs/worker_views.h"

namespace brask {

ChiefRuns::ChiefRuns(ChiefCoordinator& chief, WorkerWorktrees& worktrees, Errands& errands,
                     SessionStore& sessions, BackgroundJobs& jobs, const ItemLedger& items,
                     const EventBus& events)
    : chief_(chief),
      store_(chief.store()),
      worktrees_(worktrees),
      errands_(errands),
      sessions_(sessions),
      jobs_(jobs),
      items_(items),
      events_(events) {
  chief_.connect({.start_worker =
                      [this](const ClaimedWorker& it) {
                        start(it.run.id, "wrk_turn_",
                              [this, it](Live& live) { run_worker(it, live); });
                      },
                  .start_delegation =
                      [this](const ledger::ClaimedDelegation& it) {
                        start(it.delegation.delegation_id, "dlg_turn_",
                              [this, it](Live& live) { run_delegation(it, live); });
                      },
                  .report = [this](const std::string& delegation) { report(delegation); }});
}

template <class Work>
void ChiefRuns::start(const std::string& id, const char* turn, Work work) {
  constexpr std::size_t kDigits = 12;
  auto live = std::make_shared<Live>();
  live->id = id;
  live->token = CancelToken().child();
  live->turn_id = turn + new_hex_id().substr(0, kDigits);
  (*live_.lock())[id] = live;
  const auto end = [this, live] {
    {
      const auto all = live_.lock();
      if (const auto it = all->find(live->id); it != all->end() && it->second == live) {
        all->erase(it);
      }
    }
    live->ended.set(true);
  };
  const auto run = [this, live, end, work = std::move(work)] {
    try {
      try {
        work(*live);
      } catch (const std::exception& failure) {
        give_up(*live, Failure::chain_of(failure));
      }
    } catch (const Cancelled&) {
      end();
      throw;
    }
    end();
  };
  try {
    tasks_.start(live->token, run);
  } catch (const std::system_error&) {
    end();  // or whoever stops the work would wait for a task that there isn't
    throw;
  }
}

// The ledger couldn't be read or written, as on a full disk. What has come of the work is noted as
// soon as that can be. Where nobody knows how far it is, somebody can go on there.
void ChiefRuns::give_up(const Live& live, const std::string& why) {
  const std::string& id = live.id;
  for (;; sleep_for(std::chrono::seconds(10))) {
    log_warning("chief", fill_in("Work on {} ended: {}", id, why));
    try {
      const bool is_worker = store_.read(ledger::find_worker, id).has_value();
      if (live.settle) {
        live.settle();
      } else if (is_worker) {
        chief_.settle_exit(id, WorkerRunStatus::interrupted, why);
      } else {
        chief_.transition(id, DelegationStatus::interrupted, why);
      }
      if (is_worker) chief_.runtime_finished(id);
      return tell(id);
    } catch (const std::exception&) {
      // It still can't.
    }
  }
}

ChiefRuns::LiveWork ChiefRuns::find_live(const std::string& id) const {
  const auto all = live_.lock();
  const auto found = all->find(id);
  return found == all->end() ? nullptr : found->second;
}

bool ChiefRuns::end_live(const std::string& id) {
  const LiveWork live = find_live(id);
  if (!live) return false;
  live->stopped = true;
  live->token.cancel();
  wait_for(live->ended.until(true));
  return true;
}

void ChiefRuns::wait_for_end(const std::string& id) const {
  if (const LiveWork live = find_live(id)) {
    within(std::chrono::seconds(5), [&] { wait_for(live->ended.until(true)); });
  }
}

std::shared_ptr<void> ChiefRuns::hold(const std::string& id) const {
  // Who has just stopped a turn isn't told that it still tidies up.
  for (const Deadline enough = after(std::chrono::seconds(2));;) {
    auto held = errands_.hold(WorkerRunRecord::session_of(id));
    if (held || Clock::now() > enough) return held;
    sleep_for(std::chrono::milliseconds(50));
  }
}

void ChiefRuns::report(const std::string& delegation) {
  tasks_.start(
      [this, delegation] { deliver_to_chief(store_, sessions_, errands_.queue(), delegation); });
}

void ChiefRuns::catch_up_on_reports() {
  for (const std::string& id : store_.look(ledger::list_open_chief_deliveries)) report(id);
}

void ChiefRuns::close() {
  const CancelShield shield;
  chief_.rest();
  tasks_.close();
}

void ChiefRuns::add_text(const std::string& id, std::string_view text) {
  const auto all = transcripts_.lock();
  WorkerTranscript* known = all->find(id);
  (known ? *known : all->put(id, {})).add(text);
}

void ChiefRuns::tell(const std::string& id) {
  attempt("chief", fill_in("Can't tell how {} stands", id), [&] {
    if (const auto run = store_.read(ledger::find_worker, id)) {
      events_.emit("brask://worker-updated", to_json(view_of(*run)));
      note_in_item(view_of(*run), to_word(run->status));
    } else if (const auto delegation = store_.read(ledger::find_delegation, id)) {
      WorkerSummaryView view = view_of(*delegation);
      events_.emit("brask://worker-updated", to_json(view));
      const auto mission = store_.read(ledger::find_mission, delegation->mission_id);
      if (mission) view.item_id = mission->item_id;
      note_in_item(std::move(view), to_word(delegation->status));
    }
  });
}

bool ChiefRuns::note_once(const std::string& id, std::string_view state) {
  const auto noted = noted_.lock();
  const std::string* const last = noted->find(id);
  if (last && *last == state) return false;
  noted->put(id, std::string(state));
  return true;
}

void ChiefRuns::note_in_item(WorkerSummaryView view, std::string_view state) {
  const bool is_news = view.is_over() || view.status == "starting" || view.status == "interrupted";
  if (!view.item_id || !is_news || !note_once(view.id, state)) return;
  view.stays_here = view.mission_id && is_for_here(store_, *view.mission_id);
  const std::string report = view.last_report.value_or("");
  if (state == to_word(WorkerRunStatus::merged)) view.last_report = "Merged: " + report;
  if (state == to_word(WorkerRunStatus::ready_for_approval)) {
    view.last_report = "Waits for the user's approval: " + report;
  }
  tell_item(items_, events_, view);
}

void ChiefRuns::follow_items() {
  for (const MissionRecord& it : store_.look(ledger::list_missions, false)) {
    if (is_cancelled(items_, it.item_id)) follow_item(it.id);
  }
}

std::vector<WorkerSummaryView> ChiefRuns::list(bool finished) {
  follow_items();
  std::vector<WorkerSummaryView> views;
  for (const WorkerRunRecord& run : store_.read(ledger::list_workers, finished)) {
    views.push_back(view_of(run));
  }
  for (const DelegationRecord& it : store_.read(ledger::list_delegations, finished)) {
    views.push_back(view_of(it));
  }
  for (const auto& [id, wait] : find_waits(store_)) {
    const auto waiting = std::ranges::find(views, id, &WorkerSummaryView::id);
    if (waiting != views.end()) waiting->last_report = wait;
  }
  return views;
}

std::optional<WorkerReadView> ChiefRuns::read(const std::string& id) {
  WorkerReadView view;
  if (const auto run = store_.read(ledger::find_worker, id)) {
    view.worker = view_of(*run);
    if (run->handoff) {
      view.files_changed = run->handoff->files_changed;
      view.diff_stats = run->handoff->diff_stats;
    }
  } else if (const auto delegation = store_.read(ledger::find_delegation, id)) {
    view.worker = view_of(*delegation);
  } else {
    return std::nullopt;
  }
  if (view.worker.status == "starting") {
    const auto waits = find_waits(store_);
    if (const auto found = waits.find(id); found != waits.end()) {
      view.worker.last_report = found->second;
    }
  }
  const auto all = transcripts_.lock();
  if (const WorkerTranscript* const said = all->find(id)) {
    view.transcript = said->text;
    view.transcript_truncated = said->is_cut;
  }
  return view;
}

std::optional<WorkerSummaryView> ChiefRuns::send(const std::string& id, const std::string& content,
                                                 const std::string& mode) {
  const auto known = read(id);
  if (!known) return std::nullopt;
  const WorkerSummaryView& worker = known->worker;
  const auto note = [&](bool is_heard) {
    return store_.change(ledger::add_words, id, content, is_heard);
  };
  if (equal_ignoring_case(mode, "resume") && worker.status == "interrupted") {
    note(true);  // by whoever goes on
    if (id.starts_with("dlg_")) {
      const DelegationRecord again = chief_.resume_delegation(id);
      events_.emit(kChiefUpdated, to_json(again));
      return view_of(again);
    }
    const WorkerRunRecord next = chief_.resume({.worker_id = id, .override_engine = {}});
    events_.emit(kChiefUpdated, to_json(next));
    return view_of(next);
  }
  const LiveWork live = find_live(id);
  try {
    const bool is_heard =
        live && !live->stopped && worker.session_id && errands_.tell(live->turn_id, {content});
    if (!note(is_heard) && !go_on(id, content)) return std::nullopt;
  } catch (const Failure& failure) {
    throw Failure(fill_in("Failed to {} kernel worker {}: {}", mode, id, failure.what()));
  }
  add_text(id, fill_in("\n[{}] {}\n", mode, content));
  tell(id);
  return read(id)->worker;
}

// A worker who has delivered changes his work as long as the user hasn't decided on it.
bool ChiefRuns::go_on(const std::string& id, const std::string& wish) {
  wait_for_end(id);
  const CancelShield shield;
  const auto run = store_.change(ledger::reopen_worker, id, store_.epoch(), wish);
  if (!run) return false;
  const ClaimedWorker claimed{*run, chief_.worktree_of(*run).project};
  try {
    start(id, "wrk_turn_", [this, claimed, wish](Live& live) { run_worker(claimed, live, wish); });
  } catch (const std::system_error&) {
    give_back(store_, id);
    throw;
  }
  events_.emit(kChiefUpdated, {{"workerId", id}, {"missionId", run->mission_id}});
  return true;
}

bool ChiefRuns::stop(const std::string& id, const std::string& reason) {
  const CancelShield shield;
  const LiveWork live = find_live(id);
  std::string work = id;           // as others know it who are part of it
  if (live) live->stopped = true;  // before its turn ends, so that nobody takes that for a failure
  Json payload;
  bool stopped = false;
  if (const auto run = store_.read(ledger::find_worker, id)) {
    stopped = chief_.cancel_worker(id, reason);
    // What he has delivered waits for the user, who alone rejects it.
    const auto now = store_.read(ledger::find_worker, id);
    if (now && now->status == WorkerRunStatus::ready_for_approval) return false;
    payload = {{"workerId", id}, {"missionId", run->mission_id}};
  } else if (const auto delegation = store_.read(ledger::find_delegation, id)) {
    stopped = chief_.transition(id, DelegationStatus::cancelled, reason);
    work = delegation->mission_id;
    payload = {
        {"delegationId", id}, {"missionId", delegation->mission_id}, {"status", "cancelled"}};
  } else {
    return false;
  }
  stopped |= live != nullptr;
  tear_down({id});
  if (stopped) {
    stop_parts_of(work, reason);
    events_.emit(kChiefUpdated, std::move(payload));
  }
  return stopped;
}

void ChiefRuns::stop_parts_of(const std::string& work, const std::string& reason) {
  tear_down(chief_.cancel_parts(work, reason));
}

bool ChiefRuns::was_stopped(const std::string& work) {
  return store_.read(ledger::was_stopped, work);
}

std::vector<std::string> ChiefRuns::work_of(const std::string& id) {
  const auto mission = store_.read(ledger::find_mission, id);
  std::vector<std::string> all = mission ? mission->part_of : std::vector<std::string>();
  all.push_back(id);
  return all;
}

void ChiefRuns::follow_item(const std::string& id) {
  const auto mission = store_.read(ledger::find_mission, id);
  if (!mission || is_closed(mission->status) || !is_cancelled(items_, mission->item_id)) return;
  try {
    for (const std::string& it :
         chief_.cancel_mission(id, "Its item was cancelled").cancelled_worker_ids) {
      tell(it);
    }
  } catch (const Failure& failure) {
    // Another window was faster, or a merge has to end first. Whoever looks next tries again.
    if (note_once(id, failure.what())) log_warning("chief", id + " goes on: " + failure.what());
  }
}

bool ChiefRuns::is_here(const std::string& id) {
  return find_live(id) || transcripts_.lock()->find(id);
}

void ChiefRuns::tear_down(const std::vector<std::string>& ids) {
  const CancelShield shield;
  for (const std::string& id : ids) {
    if (const LiveWork live = find_live(id)) {
      live->stopped = true;
      live->token.cancel();
    }
  }
  for (const std::string& id : ids) {
    attempt("chief", fill_in("Super-Agent cancel worktree cleanup warning for {}", id), [&] {
      end_live(id);
      if (const auto run = store_.read(ledger::find_worker, id)) {
        // Where another daemon's agent still works, that one removes the tree after him.
        if (run->status == WorkerRunStatus::stopped && !store_.read(ledger::is_runtime_live, id)) {
          chief_.end_worktree(*run);
        }
      }
    });
    tell(id);
  }
}

TurnTerms terms_of(const WorkerMandate& mandate, std::optional<std::string> agent_type) {
  ExecutionWish wish = mandate.wish.normalized();
  const bool is_ours = !agent_type.value_or("").starts_with("acp:");
  if (is_ours && wish.local_model) wish.model_id = std::move(wish.local_model);
  return {.agent_type = std::move(agent_type),
          .model = std::move(wish.model_id),
          .reasoning_preset = std::move(wish.reasoning_effort),
          .service_tier = std::move(wish.service_tier),
          .fast_mode = wish.fast_mode,
          .permission = mandate.readonly ? DaemonPermissionMode::read_only
                                         : DaemonPermissionMode::full_access};
}

ErrandWatcher ChiefRuns::watcher_for(const Live& live, const ConversationPrompt& prompt,
                                     DelegationProgress& progress) {
  const bool is_external = prompt.terms.agent_type.value_or("").starts_with("acp:");
  return {.said = [this, id = live.id](std::string_view text) { add_text(id, text); },
          .is_progress =
              [&progress, is_external](const HostEvent& event) {
                return follow_progress(progress, event, is_external);
              }};
}

}  // namespace brask
