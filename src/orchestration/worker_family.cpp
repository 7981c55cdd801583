/*
 * Lets agents start, message, list, read and stop background workers within the bounds of their
 * workspace. The five tools share one VisibleWorkers, so a worker that start() notes in started_
 * is known to the others. list() shows what visible() lets through, while read(), send() and
 * stop() reach a worker by find(), which searches the same selection. Two rules meet there: the
 * worker must have to do with the caller's workspace, and one that is for models on this machine
 * is hidden from a caller whose words may be heard elsewhere.
 */
#include <algorithm>
#include <map>
#include <memory>
#include <set>

#include "base/async/guarded.h"
#include "base/containers/once_each.h"
#include "base/json/first_member.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/utf8.h"
#include "orchestration/tool_families.h"
#include "orchestration/workspace_scope.h"
#include "work/chief/ledger/local_missions.h"
#include "work/chief/ledger/worker_ledger.h"

namespace brask {

namespace {

// The words that agents know for how a worker fares.
std::string_view status_word(std::string_view status) {
  // Several words for one state are made one: "done" becomes "completed", and "error" becomes
  // "failed". A word that isn't in the table becomes "starting" and so counts as active.
  constexpr std::pair<std::string_view, std::string_view> kWords[] = {
      {"working", "working"},        {"running", "working"}, {"waiting", "waiting"},
      {"completed", "completed"},    {"done", "completed"},  {"failed", "failed"},
      {"error", "failed"},           {"stopped", "stopped"}, {"cancelled", "stopped"},
      {"interrupted", "interrupted"}};
  const auto found = std::ranges::find(kWords, status, [](const auto& it) { return it.first; });
  return found == std::end(kWords) ? "starting" : found->second;
}

// Expects a word from status_word(). The raw status "running" would count as inactive here.
bool is_active(std::string_view status) {
  return status == "starting" || status == "working" || status == "waiting";
}

Json shown(const WorkerSummaryView& worker) {
  Json view = to_json(worker);
  for (const char* ours : {"workspaceId", "worktreeId", "kind", "missionId", "staysHere"}) {
    // These members are for the daemon's own use and aren't shown to agents.
    view.object()->erase(ours);
  }
  view.set("status", status_word(worker.status));
  view.set("cargoExclusive", false);  // there is no such slot to claim
  return view;
}

// The agent of another program has a service of its own, which reads what he is told.
std::vector<PermissionIntent> start_intents(const ToolCaller&, const Json& arguments) {
  auto intents = usual_intents("worker_start", arguments);
  if (const auto engine = trimmed_text(arguments["engine"])) {
    // An intent of its own for the engine, so that leave to pass on a prompt isn't at once leave
    // to give it to any engine. Without an engine in the arguments there is none.
    intents.push_back(CustomIntent{"have_agent", *engine});
  }
  return intents;
}

class VisibleWorkers {
 public:
  VisibleWorkers(const WorkspaceStore& workspaces, Workers& workers, ChiefStore& chief)
      : workspaces_(workspaces), workers_(workers), chief_(chief) {}

  Json start(const ToolCaller& caller, const Json& arguments) {
    auto request = read_arguments<WorkerStartRequest>(arguments);
    if (!filled(request.prompt)) refuse_arguments("prompt must not be empty");
    // Taken out of the request because an existing worktree is used as the workspace root below,
    // not as a worktree to be set up.
    const auto worktree = std::exchange(request.worktree_path, std::nullopt);
    if (request.isolate && worktree) {
      refuse_arguments("isolate=true creates a worktree; omit worktreePath");
    }
    const WorkspaceScope scope = workspace_scope(workspaces_, caller);
    // worktreePath goes before workspaceRoot, and the caller's own root serves when neither is
    // given. With "/a/wt" and "/a" the worker is to run in "/a/wt". A path that the agent names
    // has to be authorized; the root of his scope needs no such check.
    const auto wanted = worktree ? worktree : request.workspace_root;
    const auto root =
        wanted ? authorize_workspace_root(workspaces_, scope, *wanted, scope.is_assistant)
               : scope.root;
    request.workspace_root = to_utf8(root.native());
    if (const auto record = workspaces_.find_workspace_by_path(*request.workspace_root)) {
      request.workspace_id = record->id;
    }
    request.local_model = caller.model;
    // The work that the caller's session is part of, to which the session itself is added.
    request.part_of = workers_.work_in(caller.session);
    if (caller.session) request.part_of.push_back(*caller.session);  // he ends with the chat
    // The worker is noted only after this returns, so a start that throws leaves no entry in
    // started_. The entry goes under the caller's root, even if the worker runs in another
    // directory.
    const WorkerSummaryView worker = workers_.start(request, false);
    (*started_.lock())[caller.root].insert(worker.id);
    return shown(worker);
  }

  Json list(const ToolCaller& caller, const Json& arguments) {
    const bool all = arguments["all"].boolean().value_or(false);
    const auto status = arguments["status"].text(), item = arguments["itemId"].text();
    JsonArray found;
    for (const WorkerSummaryView& worker : visible(caller)) {
      const std::string_view word = status_word(worker.status);
      // The filters only narrow the list: finished workers are left out unless all is true, even
      // with the status "completed". The status asked for is compared with the word from
      // status_word(), not with the raw one.
      if ((all || is_active(word)) && (!status || word == *status) &&
          (!item || worker.item_id == *item)) {
        found.push_back(shown(worker));
      }
    }
    return {{"workers", std::move(found)}};
  }

  Json read(const ToolCaller& caller, const Json& arguments) {
    // find() throws for a worker that the caller may not reach, before any of the transcript is
    // read.
    const WorkerReadView read =
        workers_.read(find(caller, arguments).id, arguments["tail"].natural());
    return {{"worker", shown(read.worker)},
            {"transcript", read.transcript},
            {"transcriptTruncated", read.transcript_truncated}};
  }

  Json send(const ToolCaller& caller, const Json& arguments) {
    // value() relies on the schema check in ToolHost::call(), which requires content.
    const std::string content(arguments["content"].text().value());
    if (is_blank(content)) refuse_arguments("content must not be empty");
    const WorkerSummaryView meant = find(caller, arguments);
    const std::string& id = meant.id;
    // The reverse of the rule in visible(): there a local worker is kept from callers with outside
    // hearers, here the words of a caller heard only on this machine are kept from a worker that
    // may be elsewhere.
    if (caller.hearers().are_here_only() && !stays_here(meant)) {
      throw JsonRpcError(
          ToolCode::kForbidden,
          fill_in("Worker {} may be with a service that isn't to hear what is said here", id));
    }
    const auto worker =
        workers_.send(id, content, std::string(arguments["mode"].text().value_or("steer")));
    // Nothing comes back when the worker has ended since find() saw it, or isn't running.
    if (!worker) {
      throw JsonRpcError(ToolCode::kNotFound, "Worker not found or not running: " + id);
    }
    return shown(*worker);
  }

  // Whether an agent of the same workspace has begun it.
  bool has_started(const ToolCaller& caller, const Json& arguments) const {
    // Serves the question whether a stop is the agent's own work, so it doesn't throw: an unknown
    // root or a missing id simply gives false.
    const auto started = started_.lock();
    const auto here = started->find(caller.root);
    return here != started->end() &&
           here->second.contains(std::string(arguments["workerId"].text().value_or("")));
  }

  Json stop(const ToolCaller& caller, const Json& arguments) {
    const std::string id = find(caller, arguments).id;
    // A blank reason counts as none and gets the default text.
    const auto reason = filled(std::string(arguments["reason"].text().value_or("")));
    if (!workers_.stop(id, reason.value_or("Stopped by an agent"))) {
      throw JsonRpcError(ToolCode::kNotFound, "Worker not found or already terminal: " + id);
    }
    // Looked up again, since the summary from before the stop has the old status.
    return shown(find(caller, arguments));
  }

 private:
  // Whether an order from a chat with a model on this machine has begun it.
  bool stays_here(const WorkerSummaryView& worker) {
    // The worker's own mark is tried first; the Chief's store is asked only without it, and only
    // if there is a mission.
    return worker.stays_here || (worker.mission_id && is_for_here(chief_, *worker.mission_id));
  }

  // The workers that the caller has to do with and may hear of, the oldest first.
  std::vector<WorkerSummaryView> visible(const ToolCaller& caller) {
    const WorkspaceScope scope = workspace_scope(workspaces_, caller);
    std::set<std::string> known;
    {
      // The ids are copied in a block of their own, so that the lock isn't held while the stores
      // are read below.
      const auto started = started_.lock();
      if (const auto here = started->find(caller.root); here != started->end()) {
        known = here->second;
      }
    }
    // Only a scope with assistants needs the Chief's records: the workers they lead are added by
    // id, wherever those work.
    if (!scope.assistant_names.empty()) {
      const auto& names = scope.assistant_names;
      for (const auto& run : chief_.read(ledger::list_workers, true)) {
        if (std::ranges::find(names, run.lead_assistant_id) != names.end()) known.insert(run.id);
      }
    }
    auto is_here = once_each(
        [&](const std::string& place) { return may_work_in(workspaces_, scope, place, false); });
    auto workers = workers_.list({});
    std::erase_if(workers, [&](const WorkerSummaryView& worker) {
      const auto place = filled(worker.worktree_path);
      // A worker goes if it is neither known by id nor in a place where the caller may work. One
      // started from "/a" that runs in "/b/wt" stays for callers of "/a"; one without a worktree
      // path can stay only by its id. The second part removes local workers for callers with
      // outside hearers, even if they started them.
      return (!known.contains(worker.id) && !(place && is_here(*place))) ||
             (!caller.hearers().are_here_only() && stays_here(worker));
    });
    return workers;
  }

  WorkerSummaryView find(const ToolCaller& caller, const Json& arguments) {
    const std::string id(arguments["workerId"].text().value());
    if (is_blank(id)) refuse_arguments("workerId must not be empty");
    const auto is_it = [&](const WorkerSummaryView& worker) { return worker.id == id; };
    const auto workers = visible(caller);
    if (const auto found = std::ranges::find_if(workers, is_it); found != workers.end()) {
      return *found;
    }
    // A second search without the limits tells a worker that is out of reach, which is forbidden,
    // from one that doesn't exist.
    const auto all = workers_.list({});
    if (const auto known = std::ranges::find_if(all, is_it); known != all.end()) {
      // The rule on hearers is named first: a local worker of another workspace gets the message
      // about models on this machine.
      const bool may_hear = caller.hearers().are_here_only() || !stays_here(*known);
      throw JsonRpcError(ToolCode::kForbidden,
                         fill_in(may_hear ? "Worker {} belongs to another workspace"
                                          : "Worker {} is for models on this machine alone",
                                 id));
    }
    throw JsonRpcError(ToolCode::kNotFound, "Worker not found: " + id);
  }

  const WorkspaceStore& workspaces_;
  Workers& workers_;
  ChiefStore& chief_;
  // Under "/a" are the ids of workers that callers with the root "/a" started. It is kept in
  // memory only, so after a restart a worker is reached by its place or its lead. Calls may run at
  // the same time, hence the lock.
  Guarded<std::map<std::filesystem::path, std::set<std::string>>> started_;  // by where from
};

}  // namespace

ToolFamily worker_family(const WorkspaceStore& workspaces, Workers& workers, ChiefStore& chief) {
  using namespace schema;
  // Each tool's function holds a share, so the object lives as long as any copy of a tool.
  const auto all = std::make_shared<VisibleWorkers>(workspaces, workers, chief);
  const auto call = [&](Json (VisibleWorkers::*run)(const ToolCaller&, const Json&)) {
    // Copies the pointer: the outer lambda only borrows it and ends with this function.
    return [all, run](const ToolCaller& caller, const Json& arguments) {
      return (*all.*run)(caller, arguments);
    };
  };
  // What follows a tool's function goes by position: the completion, the intents, then the test
  // for own work. A nullptr keeps the place of one that isn't given.
  return {{"worker_start",
           "Start an isolated background worker. Isolated workers get their own git worktree; "
           "cargoExclusive claims the single-cargo build slot.",
           members({{"title", kText},
                    {"prompt", kFilledText},
                    {"itemId", kText},
                    {"engine", kText},
                    {"model", kText},
                    {"isolate", kYesOrNo},
                    {"worktreePath", kText},
                    {"branch", kText},
                    {"baseRef", kText},
                    {"workspaceRoot", kText},
                    {"cargoExclusive", kYesOrNo}},
                   {"prompt"}),
           call(&VisibleWorkers::start), nullptr, start_intents},
          {"worker_send", "Send a steer, follow-up, or resume message to a running worker.",
           members({{"workerId", kFilledText},
                    {"content", kFilledText},
                    {"mode", one_of({"steer", "follow_up", "resume"})}},
                   {"workerId", "content"}),
           call(&VisibleWorkers::send)},
          {"worker_list", "List background workers and their current status.",
           members({{"status", kText}, {"itemId", kText}, {"all", kYesOrNo}}),
           call(&VisibleWorkers::list)},
          {"worker_read", "Read a worker's status and recent transcript lines.",
           members({{"workerId", kFilledText}, {"tail", kCount}}, {"workerId"}),
           call(&VisibleWorkers::read)},
          {"worker_stop", "Stop a background worker and preserve its report.",
           members({{"workerId", kFilledText}, {"reason", kText}}, {"workerId"}),
           call(&VisibleWorkers::stop), nullptr, nullptr,
           [all](const ToolCaller& caller, const Json& arguments) {
             // ToolHost::call() passes this on with the question, so that whoever decides can
             // treat the stopping of such a worker differently.
             return all->has_started(caller, arguments);
           }}};
}

}  // namespace brask
