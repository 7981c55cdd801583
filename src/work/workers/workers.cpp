#include "work/workers/workers.h"

#include <algorithm>
#include <filesystem>
#include <functional>
#include <ranges>
#include <set>
#include <tuple>
#include <utility>

#include "agent/modes/agent_modes.h"
#include "base/crypto/random.h"
#include "base/git/linked_tree.h"
#include "base/json/path_text.h"
#include "base/log/attempt.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/lines.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "base/time/rfc3339.h"
#include "changes/worktrees/add_worktree.h"
#include "models/engine_settings.h"
#include "sessions/records/session_id.h"
#include "work/workers/item_notes.h"
#include "work/workers/terminal_provider_error.h"

namespace brask {

namespace {

constexpr std::size_t kLongestTitle = 120;
constexpr const char* kOurEngine = "Standard";  // in the mode that the session has

std::string now() { return to_rfc3339_milliseconds(std::chrono::system_clock::now()); }

std::string title_of(const WorkerStartRequest& request) {
  if (auto title = filled(request.title)) return *std::move(title);
  const auto prompt = filled(request.prompt);
  if (!prompt) throw Failure("Worker title or prompt is required");
  return excerpt(split_lines(*prompt).front(), kLongestTitle);
}

void finish(WorkerSummaryView& view, const WatchedResult& last) {
  std::string report(trim(last.text));
  if (last.end == TurnResult::End::completed) {
    view.status = detect_terminal_provider_error(view.engine, report) ? "failed" : "completed";
    if (report.empty()) report = "Completed worker task: " + view.title;
  } else {
    view.status = last.may_pass ? "interrupted" : "failed";
  }
  view.last_report = worker_report(report);
}

constexpr const char* kUncommitted = "\n[What was done isn't committed on ";

// Whoever merges the branch of a worker who is done would get nothing of what isn't committed.
std::string tell_uncommitted(const WorkerSummaryView& worker) {
  if (!worker.worktree_id || !worker.worktree_path || worker.status != "completed") return "";
  try {
    if (worktree_differences(*worker.worktree_path, "HEAD").files.empty()) return "";
  } catch (const Failure&) {
    return "";  // there is no such tree any more
  }
  return fill_in("{}{}: it lies in {}]", kUncommitted, worker.branch.value_or(""),
                 *worker.worktree_path);
}

std::string own_session_of(const std::string& worker) { return "brask-bg-worker-" + worker; }

// In another window, after he was done here.
bool was_deleted(const StoredWorker& worker, const BraskWorkersFile& file) {
  return worker.view.is_over() && !file.find(worker.view.id);
}

// Takes out of the report what the worker had left uncommitted, if somebody has committed it since.
void forget_committed(WorkerSummaryView& worker) {
  const std::size_t told = worker.last_report.value_or("").rfind(kUncommitted);
  if (told != std::string::npos && tell_uncommitted(worker).empty()) {
    worker.last_report->resize(told);
  }
}

// Whether anybody can have committed what a worker has left since, or has removed the tree.
bool has_moved(const WorkerSummaryView& worker) {
  const std::filesystem::path tree = worker.worktree_path.value_or("");
  const auto git = git_directories(tree);
  const auto left = from_rfc3339(worker.updated_at);
  if (!git || git->top != tree || !left) return true;
  std::error_code error;
  const auto moved = std::filesystem::last_write_time(git->own / "logs/HEAD", error);
  return error || std::chrono::file_clock::to_sys(moved) > *left;
}

}  // namespace

WorkerSummaryView Workers::start(const WorkerStartRequest& request, bool begins_with_title) {
  Worker worker;
  WorkerSummaryView& view = worker.it.view;
  view.title = title_of(request);
  view.id = filled(request.worker_id).value_or(new_uuid());
  if (OtherWorkers::has(view.id)) {
    throw Failure("Super-Agent workers must be launched through the Super-Agent ledger");
  }
  worker.it.session_id = filled(request.session_id).value_or(own_session_of(view.id));
  worker.it.kept_by = errands_.queue().keeper();
  worker.it.part_of = request.part_of;
  validate_session_id(worker.it.session_id);
  view.engine = filled(request.engine).value_or(kOurEngine);
  if (has_agent_(view.engine)) view.engine = "acp:" + view.engine;
  if (request.local_model && view.engine.starts_with("acp:")) view.engine = kOurEngine;
  view.stays_here =
      request.local_model || (request.is_for_here && !view.engine.starts_with("acp:"));
  view.session_id = filled(request.session_id);
  view.item_id = filled(request.item_id);
  view.workspace_id = filled(request.workspace_id);
  view.worktree_path =
      path_text(request.worktree_path ? request.worktree_path : request.workspace_root);
  if (!view.worktree_path && view.workspace_id) {
    const auto workspace = workspaces_.find_workspace_any(*view.workspace_id);
    // The path of a workspace on another machine may be that of some other folder here.
    if (workspace && !workspace->has_remote_identity()) view.worktree_path = workspace->root_path;
  }
  view.branch = filled(request.branch);
  view.model = filled(request.model);
  view.started_at = view.updated_at = now();
  const auto prompt = filled(request.prompt);
  if (prompt) view.last_report = worker_report(*prompt);

  if (!view.engine.starts_with("acp:")) {
    EngineSettings place;
    if (view.worktree_path) place.workdir = *view.worktree_path;
    agent_mode(view.engine, place);  // refuses what is neither an agent nor a mode
    if (request.local_model) view.model = request.local_model;
  }

  const auto refuse_twice = [&] {
    throw Failure("Worker attempt is already registered: " + view.id);
  };
  if (workers_.lock()->contains(view.id) || file_.get()->find(view.id)) refuse_twice();
  std::optional<WorkerWorktree> worktree;
  if (request.isolate) {
    if (!view.worktree_path) {
      throw Failure("Isolated worker requires a Git 'workspaceRoot' or 'worktreePath'");
    }
    // A project on another machine would get a tree of what this one has at the same path.
    places_.local_root("An isolated worker", {{"workspaceId", view.workspace_id},
                                              {"workspacePath", *view.worktree_path}});
    worktree = worktrees_.create({.place = *view.worktree_path,
                                  .worker_id = view.id,
                                  .branch = view.branch.value_or(view.title),
                                  .base_ref = filled(request.base_ref)});
    worker.it.set_worktree(*worktree);
    worker.missed = worktree->missed;
  }
  const StoredWorker stored = worker.it;
  const WorkerSummaryView made = view;
  if (!workers_.lock()->try_emplace(made.id, std::move(worker)).second) {
    if (worktree) worktrees_.discard(*worktree);
    refuse_twice();
  }
  const auto gone = save(stored);
  events_.emit("brask://worker-updated", to_json(made));
  clean_up_after(gone);
  tell_item(items_, events_, made);
  if (prompt || begins_with_title) tell(made.id, prompt.value_or(made.title));
  return made;
}

bool Workers::are_at_work_in(const std::string& tree) const {
  const auto is_there = [&](const WorkerSummaryView& it) {
    return it.worktree_path == tree && it.status != "interrupted";
  };
  // The list lacks those of others where they can't be read.
  const bool may_be_of_others =
      std::filesystem::path(tree).parent_path().filename() == kWorkerFolder;
  return (others_ && may_be_of_others && std::ranges::any_of(others_->list(false), is_there)) ||
         std::ranges::any_of(list({.all = false}), is_there);
}

std::vector<WorkerSummaryView> Workers::list(const WorkerListFilter& filter) const {
  settle_left();
  const auto status = filled(filter.status), item = filled(filter.item_id);
  std::vector<WorkerSummaryView> found;
  // If that fails, those here are known all the same.
  attempt("workers", "", [&] {
    if (others_) found = others_->list(filter.all.value_or(true));
  });
  const auto is_meant = [&](const WorkerSummaryView& view) {
    return (filter.all != false || !view.is_over()) &&
           (!status || equal_ignoring_case(*status, view.status)) &&
           (!item || view.item_id == item);
  };
  std::erase_if(found, std::not_fn(is_meant));
  std::set<std::string> ours;
  const auto stored = file_.get();
  // There may be thousands that are over, with all that they have reported.
  for (const auto all = workers_.lock(); const auto& [id, worker] : *all) {
    const bool is_there = !was_deleted(worker.it, *stored);
    if (is_there && is_meant(worker.it.view)) found.push_back(worker.it.view);
    ours.insert(id);
  }
  for (const StoredWorker& other : stored->workers) {
    if (is_meant(other.view) && !ours.contains(other.view.id)) found.push_back(other.view);
  }
  // Many may be done, and the panel looks again and again: git would take seconds each time.
  for (WorkerSummaryView& it : found) {
    const bool tells = it.last_report.value_or("").find(kUncommitted) != std::string::npos;
    if (tells && has_moved(it)) forget_committed(it);
  }
  std::ranges::sort(found, {}, [](const auto& it) { return std::tie(it.started_at, it.id); });
  return found;
}

WorkerReadView Workers::read(const std::string& id, std::optional<std::uint64_t> tail) const {
  WorkerReadView read;
  std::optional<std::string> base;
  std::optional<std::string> session;  // of one who works where others do as well
  if (others_ && OtherWorkers::has(id)) {
    auto found = others_->read(id);
    if (!found) throw Failure("Worker not found: " + id);
    read = *std::move(found);
  } else {
    settle_left();
    const auto stored = file_.get();
    const auto all = workers_.lock();
    const auto found = all->find(id);
    const StoredWorker* const known = found == all->end() ? stored->find(id) : &found->second.it;
    if (!known || was_deleted(*known, *stored)) throw Failure("Worker not found: " + id);
    read.worker = known->view;
    base = known->base_commit;
    if (!known->worktree()) session = known->session_id;
    if (found != all->end()) {
      read.transcript = found->second.transcript.text;
      read.transcript_truncated = found->second.transcript.is_cut;
    }
  }
  forget_committed(read.worker);
  if (is_blank(read.transcript)) {
    read.transcript = read.worker.last_report.value_or("");
    read.transcript_truncated = false;
  }
  const auto lines = split_lines(read.transcript);
  if (tail.value_or(0) > 0 && lines.size() > *tail) {
    std::string last;
    for (std::size_t at = lines.size() - *tail; at < lines.size(); ++at) {
      if (!last.empty() || at > lines.size() - *tail) last += '\n';
      last += lines[at];
    }
    read.transcript = std::move(last);
    read.transcript_truncated = true;
  }
  if (!read.files_changed.empty() || read.diff_stats) return read;
  try {
    const std::string directory = read.worker.worktree_path.value_or("");
    auto differences =
        session ? files_of_(*session, directory) : worktree_differences(directory, base);
    read.files_changed = std::move(differences.files);
    if (!is_blank(differences.statistics)) read.diff_stats = std::move(differences.statistics);
  } catch (const Failure&) {
    // There is nothing to compare.
  }
  return read;
}

std::optional<WorkerSummaryView> Workers::send(const std::string& id, const std::string& content,
                                               const std::string& mode) {
  if (others_ && OtherWorkers::has(id)) return others_->send(id, content, mode);
  if (!take_over(id)) return std::nullopt;
  std::string session, errand;
  {
    const auto all = workers_.lock();
    const Worker& worker = all->at(id);
    session = worker.it.session_id;
    if (worker.run && !worker.it.view.is_over()) errand = worker.errand;
  }
  bool is_heard = false;
  try {
    // What is to follow a turn needs one that runs. One who waits for a job hears it at once.
    const bool waits = equal_ignoring_case(mode, "follow_up") && find_(session)->active_turn();
    is_heard = !errand.empty() && !waits && errands_.tell(errand, {content});
  } catch (const Failure& failure) {
    throw Failure(
        fill_in("Failed to {} kernel worker {}: {}", mode, id, std::string(failure.what())));
  }
  if (is_heard) {
    const auto all = workers_.lock();
    Worker& worker = all->at(id);
    if (worker.errand == errand) worker.it.words.push_back({content, errand});
  } else if (!tell(id, content)) {  // in a turn of its own
    return std::nullopt;
  }
  add_text(id, fill_in("\n[{}] {}\n", mode, content));
  return change(id, [&](WorkerSummaryView& view) {
    if (view.is_over()) return;  // it was quick
    view.status = "working";
    view.last_report = worker_report(content);
  });
}

bool Workers::stop(const std::string& id, const std::string& reason) {
  if (others_ && OtherWorkers::has(id)) return others_->stop(id, reason);
  // Whoever begins it is the only one who knows of the working tree.
  const CancelShield shield;
  if (!take_over(id)) return false;
  Task<> run;
  {
    const auto all = workers_.lock();
    Worker& worker = all->at(id);
    if (worker.it.view.is_over() || std::exchange(worker.is_stopping, true)) return false;
    run = std::move(worker.run);
  }
  run = {};  // has ended now
  put_away(id, reason);
  return true;
}

bool Workers::has_run_in(const std::string& session_id) const {
  const auto all = workers_.lock();
  return std::ranges::any_of(*all, [&](const auto& it) {
    const Worker& worker = it.second;
    return worker.it.session_id == session_id && worker.run && !worker.run.finished();
  });
}

void Workers::stop_in(const std::string& session_id) {
  const auto stored = file_.get();
  for (const StoredWorker& it : stored->workers) {
    if (it.session_id != session_id) continue;
    attempt("workers", fill_in("Worker {} isn't put away", it.view.id), [&] {
      if (!stop(it.view.id, "His conversation was deleted")) leave_tree(it.view.id);
    });
  }
}

// Of one who is done: nobody would find it without his record.
void Workers::leave_tree(const std::string& id) {
  if (!take_over(id)) return;
  Task<> run = std::move(workers_.lock()->at(id).run);
  run = {};  // has noted by now what he has left
  const StoredWorker worker = workers_.lock()->at(id).it;
  const auto tree = worker.worktree();
  if (!worker.view.is_over() || !tree) return;
  const std::string left = worktrees_.set_aside(*tree, worker.view.title);
  if (!left.empty()) change(id, [&](WorkerSummaryView& it) { it.last_report = left; });
}

void Workers::forget(const std::string& session_id) {
  const auto is_its = [&](const StoredWorker& it) { return it.session_id == session_id; };
  const auto stored = file_.get();
  if (std::ranges::none_of(stored->workers, is_its)) return;
  std::vector<All::node_type> gone;  // they end when nothing is locked
  for (const StoredWorker& it : stored->workers | std::views::filter(is_its)) {
    Task<> run;  // it needs the record until it has ended
    {
      const auto all = workers_.lock();
      if (const auto found = all->find(it.view.id); found != all->end()) {
        run = std::move(found->second.run);
      }
    }
    run = {};
    gone.push_back(workers_.lock()->extract(it.view.id));
  }
  file_.change([&](BraskWorkersFile& file) { std::erase_if(file.workers, is_its); });
}

// Nothing works on it any more.
void Workers::put_away(const std::string& id, std::string report) {
  const CancelShield shield;
  const StoredWorker worker = workers_.lock()->at(id).it;
  const std::string reason = report;
  if (const auto worktree = worker.worktree()) {
    try {
      if (!find_(worker.session_id)->hold()) {
        throw Failure("Its agent still works in " + worktree->path);
      }
      const std::string told = worktrees_.set_aside(*worktree, worker.view.title);
      if (!told.empty()) report += "\n" + told;
    } catch (const std::exception& failure) {
      report += std::string("\n") + failure.what();
    }
  }
  const auto stopped = change(id, [&](WorkerSummaryView& view) {
    view.status = "stopped";
    view.last_report = worker_report(report);
  });
  tell_item(items_, events_, *stopped);
  attempt("workers", fill_in("What worker {} has begun goes on", id), [&] {
    if (others_) others_->stop_parts_of(id, reason);
  });
}

// Why nobody wants the worker any more, if so. It finds out by itself, in whatever window it is.
std::optional<std::string> Workers::reason_to_stop(const StoredWorker& worker) const {
  if (is_cancelled(items_, worker.view.item_id)) return "Its item was cancelled";
  const auto stored = file_.get();
  const auto was_stopped = [&](const std::string& work) {
    const StoredWorker* const other = stored->find(work);
    if (other) return other->view.status == "stopped";
    return std::ranges::count(stored->stopped, work) > 0 || (others_ && others_->was_stopped(work));
  };
  if (std::ranges::none_of(worker.part_of, was_stopped)) return std::nullopt;
  return "The work that it belonged to was stopped";
}

bool Workers::has_parts_of(const std::string& work) const {
  const auto stored = file_.get();
  return std::ranges::any_of(stored->workers, [&](const StoredWorker& it) {
    return !it.view.is_over() && std::ranges::find(it.part_of, work) != it.part_of.end();
  });
}

void Workers::stop_parts_of(const std::string& work, const std::string& reason) {
  if (has_parts_of(work)) {
    file_.change([&](BraskWorkersFile& file) { file.stopped.push_back(work); });
  }
  if (others_) others_->stop_parts_of(work, reason);
}

void Workers::follow(const ProjectMove& move) {
  move.follow_in(file_.path());
  for (const auto all = workers_.lock(); auto& [id, worker] : *all) {
    for (auto* path : {&worker.it.view.worktree_path, &worker.it.project, &worker.it.directory}) {
      if (const auto now = move.follow(path->value_or(""))) *path = now;
    }
  }
}

void Workers::end() {
  std::vector<Task<>> runs;
  std::vector<StoredWorker> stopped;
  for (const auto all = workers_.lock(); auto& [id, worker] : *all) {
    if (!worker.run) continue;
    runs.push_back(std::move(worker.run));
    if (worker.it.view.is_over()) continue;
    worker.is_stopping = true;
    if (!worker.is_busy) continue;  // it notes by itself how it has ended
    worker.it.view.status = "interrupted";
    stopped.push_back(worker.it);
  }
  for (const Task<>& run : runs) run.cancel();
  for (const StoredWorker& worker : stopped) {
    clean_up_after(save(worker));
    tell_item(items_, events_, worker.view);
  }
}

std::vector<StoredWorker> Workers::save(const StoredWorker& worker) {
  const CancelShield shield;
  std::vector<StoredWorker> gone;
  // It works all the same.
  attempt("workers", "Not all is noted of workers",
          [&] { gone = file_.change([&](BraskWorkersFile& file) { return file.put(worker); }); });
  return gone;
}

// Without their records nothing lists the trees and conversations of workers.
void Workers::clean_up_after(const std::vector<StoredWorker>& gone) {
  const CancelShield shield;
  for (const StoredWorker& it : gone) {
    attempt("workers", "Something is left of " + it.view.id, [&] {
      if (const auto tree = it.worktree()) worktrees_.set_aside(*tree, it.view.title);
      // Deleting it would stop whom he has begun.
      const bool is_own = it.session_id == own_session_of(it.view.id);
      if (is_own && !has_parts_of(it.session_id)) delete_session_(it.session_id);
    });
  }
}

void Workers::settle_left() const {
  std::map<std::string, std::string> unwanted;  // why, by the ids of interrupted ones
  const auto is_left = [&](const StoredWorker& it) {
    return !it.view.is_over() &&
           (it.view.status != "interrupted" || unwanted.contains(it.view.id)) &&
           errands_.queue().is_gone(it.kept_by);
  };
  attempt("workers", "", [&] {
    const auto stored = file_.get();
    for (const StoredWorker& it : stored->workers) {
      const auto reason = it.view.is_over() ? std::nullopt : reason_to_stop(it);
      if (reason) unwanted.emplace(it.view.id, *reason);
    }
    if (std::ranges::none_of(stored->workers, is_left)) return;
    const auto left = file_.change([&](BraskWorkersFile& file) {
      std::vector<WorkerSummaryView> left;
      for (StoredWorker& it : file.workers) {
        if (!is_left(it)) continue;
        const auto reason = unwanted.find(it.view.id);
        // A worker that may go on keeps its last report.
        it.view.status = reason == unwanted.end() ? "interrupted" : "stopped";
        if (reason != unwanted.end()) it.view.last_report = reason->second;
        if (const auto tree = it.worktree(); tree && reason != unwanted.end()) {
          *it.view.last_report += "\nWhat was done lies in " + tree->path;
        }
        it.view.updated_at = now();
        left.push_back(it.view);
      }
      return left;
    });
    for (const WorkerSummaryView& view : left) {
      events_.emit("brask://worker-updated", to_json(view));
      tell_item(items_, events_, view);
    }
  });
}

// Whether this process runs the worker now, or has run it. Throws Failure when another one does.
bool Workers::take_over(const std::string& id) {
  std::optional<StoredWorker> ours;
  if (const auto all = workers_.lock(); all->contains(id)) ours = all->at(id).it;
  if (ours) return !ours->view.is_over() || !was_deleted(*ours, *file_.get());
  const auto stored = file_.get();
  std::optional<StoredWorker> taken;
  std::vector<StoredWorker> gone;
  if (!stored->find(id)) return false;
  file_.change([&](BraskWorkersFile& file) {
    const StoredWorker* const known = file.find(id);
    if (!known) return;
    taken = *known;
    if (known->view.is_over()) return;
    if (!errands_.queue().is_gone(known->kept_by)) {
      throw Failure("Another window of Brask runs the worker: " + id);
    }
    taken->kept_by = errands_.queue().keeper();
    taken->view.status = "interrupted";
    if (taken->session_id.empty()) {  // all that earlier versions have noted is what it was to do
      taken->session_id = own_session_of(id);
      if (const auto task = filled(taken->view.last_report)) taken->words = {{*task, "left"}};
    }
    gone = file.put(*taken);
  });
  if (taken) workers_.lock()->try_emplace(id, Worker{.it = *taken});
  clean_up_after(gone);
  return taken.has_value();
}

// Changes what is shown of a worker, and tells.
std::optional<WorkerSummaryView> Workers::change(const std::string& id, const auto& change) {
  StoredWorker changed;
  {
    const auto all = workers_.lock();
    const auto found = all->find(id);
    if (found == all->end()) return std::nullopt;
    changed = found->second.it;
    change(changed.view);
    changed.view.updated_at = now();
    if (changed.view.is_over()) changed.words.clear();
    found->second.it = changed;
  }
  const auto gone = save(changed);
  events_.emit("brask://worker-updated", to_json(changed.view));
  clean_up_after(gone);
  return changed.view;
}

void Workers::add_text(const std::string& id, std::string_view text) {
  const auto all = workers_.lock();
  const auto found = all->find(id);
  if (found != all->end()) found->second.transcript.add(text);
}

// Has the worker take a turn with the prompt, after all others. False when it is over.
bool Workers::tell(const std::string& id, const std::string& prompt) {
  const CancelShield shield;  // the worker outlives the request that wants it
  Task<> last;                // that has run out of prompts: it ends when nobody locks the workers
  const auto all = workers_.lock();
  Worker& worker = all->at(id);
  if (worker.it.view.is_over() || worker.is_stopping) return false;
  worker.it.words.push_back({prompt, ""});
  if (std::exchange(worker.is_busy, true)) return true;
  worker.it.view.session_id = worker.it.session_id;
  last = std::exchange(worker.run, spawn([this, id] { run(id); }));
  return true;
}

// What the worker is told next, when the last errand has ended like that and wasn't cancelled;
// nothing when it is over.
std::optional<ConversationPrompt> Workers::take_next(const std::string& id,
                                                     const WatchedResult& last) {
  ConversationPrompt prompt;
  std::vector<std::string> before;  // which an interrupted errand had
  std::string directory;
  std::optional<std::string> base;
  {
    // Locked until it is clear whether the worker goes on, so that nobody is promised that it hears
    // him when it is over.
    const auto all = workers_.lock();
    Worker& worker = all->at(id);
    if (worker.is_stopping) return std::nullopt;
    auto& words = worker.it.words;
    const std::string done = std::exchange(worker.errand, "");
    if (!last.may_pass && !done.empty()) {
      std::erase_if(words, [&](const WorkerWords& it) { return it.errand == done; });
    }
    const auto next = std::ranges::find(words, "", &WorkerWords::errand);
    if (next == words.end()) {
      worker.is_stopping = true;
      worker.is_busy = false;
      return std::nullopt;
    }
    prompt.input.text = next->text;
    worker.errand = next->errand = "turn_" + new_hex_id();
    for (WorkerWords& it : words) {
      if (it.errand.empty() || it.errand == worker.errand) continue;
      before.push_back(it.text);
      it.errand = worker.errand;
    }
    if (const auto tree = worker.it.worktree()) directory = tree->path;
    base = worker.it.base_commit;
  }
  if (!before.empty()) {
    prompt.shown_text = prompt.input.text;
    prompt.input.text += tell_interruption(directory, base, "", before);
  }
  return prompt;
}

void Workers::run(const std::string& id) {
  WatchedResult last;
  while (auto prompt = take_next(id, last)) {
    change(id, [](WorkerSummaryView& it) { it.status = "working"; });
    try {
      last = take_turn(id, *std::move(prompt));
    } catch (const std::exception& failure) {
      last = {{TurnResult::End::failed, failure.what()}};
    }
    if (last.end != TurnResult::End::cancelled) continue;
    const StoredWorker worker = workers_.lock()->at(id).it;
    if (!std::exchange(workers_.lock()->at(id).is_stopping, true)) {
      put_away(id, reason_to_stop(worker).value_or("Worker cancelled"));
    }
    return;
  }
  if (workers_.lock()->at(id).is_busy) return;  // whoever stops it tells
  const CancelShield shield;                    // he is done, and that has to be noted
  StoredWorker worker = workers_.lock()->at(id).it;
  finish(worker.view, last);
  // These wait, so nothing may be locked.
  std::string left = std::exchange(workers_.lock()->at(id).missed, "");
  if (const auto tree = worker.worktree()) {  // he is done all the same
    attempt("workers", "", [&] { left += worktrees_.take_out_others(*tree); });
  }
  left += tell_uncommitted(worker.view);
  tell_item(items_, events_, *change(id, [&](WorkerSummaryView& it) {
              it.status = worker.view.status;
              it.last_report = worker.view.last_report.value_or("") + left;
            }));
  workers_.lock()->at(id).is_stopping = false;  // an interrupted one may go on
}

// Has the worker's agent answer the prompt, with all that comes of it. Keeps what it says
// meanwhile.
WatchedResult Workers::take_turn(const std::string& id, ConversationPrompt turn) {
  std::string session;
  const auto tree = StoredWorker(workers_.lock()->at(id).it).worktree();
  if (tree) keep_apart(tree->path, tree->project);
  turn.terms.permission = DaemonPermissionMode::full_access;
  turn.metadata = Json{{"sessionRelationship", {{"kind", "subagent"}}}};
  {
    const auto all = workers_.lock();
    Worker& worker = all->at(id);
    session = worker.it.session_id;
    turn.scope = worker.it.scope();
    if (worker.it.view.engine != kOurEngine) turn.terms.agent_type = worker.it.view.engine;
    turn.terms.model = worker.it.view.model;
    turn.turn_id = worker.errand;
    turn.terms.part_of = worker.it.part_of;
    turn.terms.part_of.push_back(id);
  }
  const auto show = [&](const char* status) {
    change(id, [&](WorkerSummaryView& it) { it.status = status; });
  };
  ErrandWatcher watcher{.said = [&](std::string_view text) { add_text(id, text); }};
  watcher.waits = [&](const auto&, const auto&) { show("waiting"); };
  watcher.goes_on = [&] { show("working"); };
  watcher.may_go_on = [&] {
    const StoredWorker now = workers_.lock()->at(id).it;
    return !reason_to_stop(now);
  };
  // Another window may have done so.
  watcher.moved = [&](const ProjectMove& move) { follow(move); };
  std::optional<std::string> report;  // from before it had to wait
  watcher.held_up = [&](const std::string& what) {
    change(id, [&](WorkerSummaryView& it) {
      if (it.status != "waiting") report = it.last_report;
      it.status = what.empty() ? "working" : "waiting";
      it.last_report = what.empty() ? report : worker_report(what);
    });
  };
  return run_watched(errands_, events_, session, std::move(turn), watcher);
}

}  // namespace brask
