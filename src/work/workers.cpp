/*
 * Runs workers in the background, each an agent in a session of its own. start() checks a request
 * and registers the worker, with a separate working tree if wanted; begin() spawns run(), which
 * calls work() to start the turn and follow its events until the session is idle. send() begins a
 * worker that waits or passes the message to its session, and stop() cancels it and removes its
 * tree. They share `workers_`, which is locked only briefly and not during slow calls. A worker's
 * `run` goes from waiting to running to ended, and what is shown of it is changed through
 * change(), which tells listeners.
 */
#include "work/workers.h"

#include <algorithm>
#include <tuple>

#include "base/crypto/random.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"
#include "sessions/records/session_id.h"

namespace brask {

namespace {

constexpr std::size_t kLongestReport = 1600;  // in characters
constexpr std::size_t kLongestTitle = 120;
// In bytes, unlike the two above.
constexpr std::size_t kLongestTranscript = 128 * 1024;

std::string now() { return to_rfc3339_milliseconds(std::chrono::system_clock::now()); }

// The ellipsis comes on top of `most`. Blanks at the cut go first: "one two" with 4 keeps "one "
// and becomes "one…". If only blanks are kept, find_last_not_of() gives npos, which plus 1 is 0,
// and the ellipsis stands alone.
std::string shortened(std::string_view text, std::size_t most) {
  const std::string_view kept = first_characters(text, most);
  if (kept.size() == text.size()) return std::string(text);
  return std::string(kept.substr(0, kept.find_last_not_of(" \t\r\n") + 1)) + "…";
}

// A given title is kept at full length; only one taken from the first line of the prompt is cut.
std::string title_of(const WorkerStartRequest& request) {
  if (auto title = filled(request.title)) return *std::move(title);
  const auto prompt = filled(request.prompt);
  if (!prompt) throw Failure("Worker title or prompt is required");
  return shortened(split_lines(*prompt).front(), kLongestTitle);
}

}  // namespace

// What can be checked is checked before a working tree is made, so that a refused request leaves
// none behind. Without a prompt the worker waits for send(), unless `begins_with_title` lets its
// title serve as the prompt.
WorkerSummaryView Workers::start(const WorkerStartRequest& request, bool begins_with_title) {
  Worker worker;
  WorkerSummaryView& view = worker.view;
  view.title = title_of(request);
  view.id = filled(request.worker_id).value_or(new_uuid());
  for (const char* other : {"wrk_", "dlg_"}) {
    if (view.id.starts_with(other)) {
      throw Failure("Super-Agent workers must be launched through the Super-Agent ledger");
    }
  }
  worker.session_id = filled(request.session_id).value_or("brask-bg-worker-" + view.id);
  // Also for the name made here, because the worker's id in it may come from the request.
  validate_session_id(worker.session_id);
  view.engine = filled(request.engine).value_or("Standard");
  if (view.engine.starts_with("acp:")) {
    throw Failure("External agent is not available: " + view.engine.substr(4));
  }
  // Shows a session only if the request names one. The name made up above is shown once begin()
  // has claimed the worker.
  view.session_id = filled(request.session_id);
  view.item_id = filled(request.item_id);
  view.workspace_id = filled(request.workspace_id);
  // Goes by whether `worktree_path` is present, not by whether it's blank.
  view.worktree_path =
      filled(request.worktree_path ? request.worktree_path : request.workspace_root);
  if (!view.worktree_path && view.workspace_id) {
    const auto workspace = workspaces_.find_workspace_any(*view.workspace_id);
    // The root of one on another machine only looks like a directory of ours.
    if (workspace && !workspace->has_remote_identity()) view.worktree_path = workspace->root_path;
  }
  view.branch = filled(request.branch);
  view.model = filled(request.model);
  view.started_at = view.updated_at = now();
  const auto prompt = filled(request.prompt);
  if (prompt) view.last_report = shortened(*prompt, kLongestReport);

  const auto refuse_twice = [&] {
    throw Failure("Worker attempt is already registered: " + view.id);
  };
  // Spares the making of a tree for an id that is taken. It can't settle the matter, as the lock
  // is gone again before the worker is put in.
  if (workers_.lock()->contains(view.id)) refuse_twice();
  if (request.isolate) {
    if (!view.worktree_path) {
      throw Failure("Isolated worker requires a Git 'workspaceRoot' or 'worktreePath'");
    }
    worker.worktree = worktrees_.create({.place = *view.worktree_path,
                                         .worker_id = view.id,
                                         .branch = view.branch.value_or(view.title),
                                         .base_ref = filled(request.base_ref)});
    // From here on the view tells what was really made, which may differ from what was asked for.
    view.worktree_path = worker.worktree->path;
    view.worktree_id = worker.worktree->id;
    view.branch = worker.worktree->branch;
  }
  // Copied before the worker moves into the map, since `view` refers into it and others may change
  // the entry from then on.
  const WorkerSummaryView made = view;
  const auto worktree = worker.worktree;
  // Decides between two requests with the same id that have both passed the check above. The loser
  // takes away the tree it has just made.
  if (!workers_.lock()->try_emplace(made.id, std::move(worker)).second) {
    if (worktree) worktrees_.remove(*worktree);
    refuse_twice();
  }
  // Before begin(), so that listeners hear of the worker before they hear of its work.
  events_.emit("brask://worker-updated", to_json(made));
  if (prompt || begins_with_title) begin(made.id, prompt.value_or(made.title));
  return made;
}

// Without `all` in the filter, finished workers are included. The status is compared regardless of
// case, the item exactly.
std::vector<WorkerSummaryView> Workers::list(const WorkerListFilter& filter) const {
  const auto status = filled(filter.status), item = filled(filter.item_id);
  std::vector<WorkerSummaryView> found;
  for (const auto all = workers_.lock(); const auto& [id, worker] : *all) {
    const WorkerSummaryView& view = worker.view;
    if ((filter.all.value_or(true) || !view.is_over()) &&
        (!status || equal_ignoring_case(*status, view.status)) && (!item || view.item_id == item)) {
      found.push_back(view);
    }
  }
  // Times are texts of one format, so they sort by time. The id settles it for those started in
  // the same millisecond.
  std::ranges::sort(found, {}, [](const auto& it) { return std::tie(it.started_at, it.id); });
  return found;
}

// Copies under the lock and compares the working tree afterwards, as that may take long and others
// need the workers.
WorkerReadView Workers::read(const std::string& id, std::optional<std::uint64_t> tail) const {
  WorkerReadView read;
  std::optional<std::string> base;
  {
    const auto all = workers_.lock();
    const auto found = all->find(id);
    if (found == all->end()) throw Failure("Worker not found: " + id);
    const Worker& worker = found->second;
    read.worker = worker.view;
    read.transcript = worker.transcript;
    read.transcript_truncated = worker.transcript_cut;
    if (worker.worktree) base = worker.worktree->base_commit;
  }
  // One that hasn't said anything yet shows its last report instead, which is complete as far as
  // it goes.
  if (is_blank(read.transcript)) {
    read.transcript = read.worker.last_report.value_or("");
    read.transcript_truncated = false;
  }
  const auto lines = split_lines(read.transcript);
  // A tail of 0 means everything, like none. Of 5 lines with a tail of 2, those at 3 and 4 are
  // kept.
  if (tail.value_or(0) > 0 && lines.size() > *tail) {
    std::string last;
    for (std::size_t at = lines.size() - *tail; at < lines.size(); ++at) {
      // The second half of the condition counts when the first kept lines are empty: "" and "b"
      // have to become "\nb", not "b".
      if (!last.empty() || at > lines.size() - *tail) last += '\n';
      last += lines[at];
    }
    read.transcript = std::move(last);
    read.transcript_truncated = true;
  }
  try {
    auto differences = worktree_differences(read.worker.worktree_path.value_or(""), base);
    read.files_changed = std::move(differences.files);
    if (!is_blank(differences.statistics)) read.diff_stats = std::move(differences.statistics);
  } catch (const Failure&) {
    // There is nothing to compare.
  }
  return read;
}

// Returns nothing if the worker is unknown, over or being stopped, and throws Failure if its
// session doesn't take the message.
std::optional<WorkerSummaryView> Workers::send(const std::string& id, const std::string& content,
                                               const std::string& mode) {
  std::string session;
  {
    const auto all = workers_.lock();
    const auto found = all->find(id);
    if (found == all->end() || found->second.view.is_over() || found->second.is_stopping) {
      return std::nullopt;
    }
    session = found->second.session_id;
  }
  // Of several messages to a worker that waits only one can be the first.
  if (!begin(id, content)) {
    // It may just be about to open its session.
    for (const Deadline enough = after(std::chrono::seconds(10));
         !sessions_.is_open(session) && Clock::now() < enough;
         sleep_for(std::chrono::milliseconds(20))) {
      // Nobody is left to open the session, so waiting on would be in vain. When the time runs out
      // instead, the message is tried all the same.
      if (!is_running(id) || is_stopping(id)) return std::nullopt;
    }
    try {
      // A follow-up waits for its turn. Any other mode tries to reach the current turn first, and
      // is queued only if that can't be done.
      if (equal_ignoring_case(mode, "follow_up") || !sessions_.try_steer(session, {content})) {
        sessions_.queue_follow_up(session, {content});
      }
    } catch (const Failure& failure) {
      throw Failure(
          fill_in("Failed to {} kernel worker {}: {}", mode, id, std::string(failure.what())));
    }
  }
  // Only now, so that a message that was refused doesn't show up in the transcript.
  add_text(id, fill_in("\n[{}] {}\n", mode, content));
  return change(id, [&](WorkerSummaryView& view) {
    if (view.is_over()) return;  // it was quick
    view.status = "working";
    view.last_report = shortened(content, kLongestReport);
  });
}

// Returns false if there is nothing to stop. Otherwise it returns true even if the tree couldn't
// be removed; the report then says why.
bool Workers::stop(const std::string& id, const std::string& reason) {
  // Whoever begins it is the only one who knows of the working tree.
  const CancelShield shield;
  std::string session;
  {
    const auto all = workers_.lock();
    const auto found = all->find(id);
    if (found == all->end() || found->second.view.is_over()) return false;
    // Set before anything is cancelled: run() and send() look at it, so that work doesn't start or
    // go on taking messages in the meantime.
    found->second.is_stopping = true;
    session = found->second.session_id;
  }
  // It may just be about to open its session.
  for (const Deadline enough = after(std::chrono::seconds(10)); Clock::now() < enough;) {
    // Again in each round, because a session that opens after one attempt would be missed by it. A
    // worker that only waits leaves after the first.
    sessions_.cancel_session(session);
    sessions_.close(session);
    if (!is_running(id)) break;
    sleep_for(std::chrono::milliseconds(20));
  }
  std::string report = reason;
  // Taking the tree out under the lock lets only one of several callers remove it. The lock is
  // gone at the end of this statement, so is_running() can take it below.
  if (const auto worktree = std::exchange(workers_.lock()->at(id).worktree, std::nullopt)) {
    try {
      // After 10 seconds without an end the directory has to stay, as the agent may still write
      // there. The tree is then put back into the worker.
      if (is_running(id)) throw Failure("Its agent still works in " + worktree->path);
      worktrees_.remove(*worktree);
    } catch (const std::exception& failure) {
      report += std::string("\n") + failure.what();
      workers_.lock()->at(id).worktree = worktree;
    }
  }
  change(id, [&](WorkerSummaryView& view) {
    view.status = "stopped";
    view.last_report = shortened(report, kLongestReport);
  });
  return true;
}

// Changes what is shown of a worker, and tells.
std::optional<WorkerSummaryView> Workers::change(const std::string& id, const auto& change) {
  std::optional<WorkerSummaryView> changed;
  {
    const auto all = workers_.lock();
    const auto found = all->find(id);
    if (found == all->end()) return std::nullopt;
    change(found->second.view);
    found->second.view.updated_at = now();
    changed = found->second.view;
  }
  events_.emit("brask://worker-updated", to_json(*changed));
  return changed;
}

void Workers::add_text(const std::string& id, std::string_view text) {
  const auto all = workers_.lock();
  const auto found = all->find(id);
  if (found == all->end()) return;
  std::string& transcript = found->second.transcript;
  transcript += text;
  if (transcript.size() <= kLongestTranscript) return;
  // Drops the oldest text. The cut moves on past bytes of the form 10xxxxxx, so that what is left
  // doesn't begin within a UTF-8 character: with 10 bytes too many and such bytes at 10 and 11, it
  // cuts 12.
  std::size_t cut = transcript.size() - kLongestTranscript;
  while (cut < transcript.size() && (transcript[cut] & 0xC0) == 0x80) ++cut;
  transcript.erase(0, cut);
  found->second.transcript_cut = true;
}

// An unknown worker counts as stopping, so that callers leave it alone.
bool Workers::is_stopping(const std::string& id) const {
  const auto all = workers_.lock();
  const auto found = all->find(id);
  return found == all->end() || found->second.is_stopping;
}

// Throws for an unknown id, so callers have to know that the worker exists.
bool Workers::is_running(const std::string& id) const {
  return workers_.lock()->at(id).run == Worker::running;
}

// Testing and setting `run` under one lock means that of several callers only one gets true and
// spawns the work. It's how start() and the first send() hand over their prompt.
bool Workers::begin(const std::string& id, const std::string& prompt) {
  {
    const auto all = workers_.lock();
    Worker& worker = all->at(id);
    if (worker.run != Worker::waiting) return false;
    worker.run = Worker::running;
    worker.view.session_id = worker.session_id;
  }
  // It outlives the request that wants it.
  const CancelShield shield;
  std::vector<Task<>> ended;  // go when nothing is locked
  // Declared after `ended`, so it's unlocked before the finished tasks go.
  const auto runs = runs_.lock();
  while (auto task = runs->next().try_take()) ended.push_back(*std::move(task));
  // Copies the id and the prompt, since the caller's texts may be gone while this runs.
  runs->spawn([this, id, prompt] {
    run(id, prompt);
    // Last, so that stop(), which waits for it, writes its status after run() has written its own.
    workers_.lock()->at(id).run = Worker::ended;
  });
  return true;
}

void Workers::run(const std::string& id, const std::string& prompt) {
  // stop() came first and sets the status itself.
  if (is_stopping(id)) return;
  const auto view = change(id, [](WorkerSummaryView& it) { it.status = "working"; });
  std::string status = "completed", report;
  try {
    report = work(id, prompt);
    if (is_blank(report)) report = "Completed worker task: " + view->title;
  } catch (const std::exception& failure) {
    report = failure.what();
    // Goes by the text that work() throws when a turn was cancelled. That isn't a failure, whoever
    // cancelled it.
    status = report == "cancelled" ? "stopped" : "failed";
    if (status == "stopped") report = "Worker cancelled";
  }
  // Whatever the agent made of its interrupted turn, a stop counts for more.
  if (is_stopping(id)) {
    status = "stopped";
    report = "Worker stopped";
  }
  change(id, [&](WorkerSummaryView& it) {
    it.status = status;
    it.last_report = shortened(trim(report), kLongestReport);
  });
}

// What the agent has said when it has nothing left to do. Throws Failure: "cancelled", or what went
// wrong.
std::string Workers::work(const std::string& id, const std::string& prompt) {
  EventBus::Receiver events = events_.subscribe();  // so that none is missed
  std::string session;
  SessionScope scope;
  std::optional<std::string> model;
  {
    const auto all = workers_.lock();
    const Worker& worker = all->at(id);
    session = worker.session_id;
    model = worker.view.model;
    scope = {.workspace_id = worker.view.workspace_id, .workspace_path = worker.view.worktree_path};
    if (worker.worktree) scope.project_workspace_path = worker.worktree->root;
  }
  // Others wait for those who don't listen, so this goes on beside it.
  Task<> starting = spawn([&] {
    sessions_.start_turn(
        {.session_id = session,
         .scope = scope,
         .agent_type = "standard",
         .model = model,
         .permission_policy = "full_access"},
        "", {prompt},
        {.user_input = prompt,
         .workspace_path = scope.workspace_path,
         .workspace_id = scope.workspace_id,
         .user_message_metadata = Json{{"sessionRelationship", {{"kind", "subagent"}}}}},
        events_);
  });

  std::string said;
  std::optional<std::string> fault;
  for (bool is_over = false;;) {
    // Looks often while the turn is being started, to notice soon that the start has finished or
    // failed. Later a second is enough, as events wake it anyway.
    const auto next_look = std::chrono::milliseconds(starting ? 20 : 1000);
    const auto won = wait_any(events, at(after(next_look)));
    // Empty when the time ran out. `value` is empty as well when something other than an event was
    // received.
    const auto* const received = std::get_if<0>(&won);
    const auto* const value = received ? std::get_if<0>(received) : nullptr;
    if (value && (*value)->payload["sessionId"].text() == session) {
      const std::string_view name = (*value)->name;
      const Json& payload = (*value)->payload;
      const auto text = [&](const char* member) {
        return std::string(payload[member].text().value_or(""));
      };
      if (name == "agentic://dialog-turn-started") {
        // A session may have several turns, after a follow-up for example. Only what the last one
        // says becomes the report, while the transcript keeps everything.
        said.clear();
        is_over = false;
      } else if (name == "agentic://text-chunk" && payload["contentType"] != "thinking") {
        said += text("text");
        add_text(id, text("text"));
      } else if (name == "agentic://dialog-turn-completed") {
        // Takes the final text only if no chunks came, or it would be in the transcript twice.
        if (is_blank(said)) add_text(id, said = text("finalText"));
        // A turn that completes makes up for an earlier one that failed.
        fault.reset();
        is_over = true;
      } else if (name == "agentic://dialog-turn-failed") {
        fault = is_blank(text("error")) ? "Kernel turn failed" : text("error");
        is_over = true;
      } else if (name == "agentic://dialog-turn-cancelled") {
        // The very word that run() looks for.
        fault = "cancelled";
        is_over = true;
      }
    }
    if (starting) {
      // Joining earlier would hold up the reading of events, which the start may depend on.
      if (!starting.finished()) continue;
      starting.join();
    }
    // Events may have been lost, and it may have been told more in the meantime.
    if (!is_over && value) continue;
    // The session has the last word: if it has more to do it stays open and the loop goes on, even
    // after the end of a turn was heard.
    if (sessions_.close_if_idle(session)) break;
  }
  if (fault) throw Failure(*fault);
  return said;
}

}  // namespace brask
