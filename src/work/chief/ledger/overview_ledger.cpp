/*
 * Reads an overview of missions, runs, delegations, approvals and alerts, and counts for the
 * worker pool. read_overview takes approvals, alerts and threads first, because find_visible
 * follows the ids that they name. An id found gets a rank: 0 for open or referenced work,
 * otherwise a place among the latest that are over. The records are then read, shortened and
 * weighed by rank, and the ranks of finished work that exceed the byte budget are dropped. Asked
 * for one mission, it gives all runs and delegations of that mission and drops none.
 */
#include "work/chief/ledger/overview_ledger.h"

#include <algorithm>
#include <map>
#include <set>

#include "base/json/elements.h"
#include "base/sqlite/columns.h"
#include "base/text/first_bytes.h"
#include "work/chief/ledger/alert_ledger.h"
#include "work/chief/ledger/approval_ledger.h"
#include "work/chief/ledger/profile_ledger.h"

namespace brask::ledger {

namespace {

constexpr std::uint32_t kWindow = 20;  // of each kind, the latest that are over
constexpr std::size_t kMostBytes = 65'536;
constexpr std::size_t kLong = 320, kShort = 256;

// 0 for what is open, or belongs to it; else the place of what is over, counted from the latest.
using Ranks = std::map<std::string, std::uint32_t>;

// An id can be found in several ways; the lowest rank wins, so open work is not pushed out by its
// place among what is over.
void see(Ranks& ranks, const std::string& id, std::uint32_t rank) {
  const auto [place, is_new] = ranks.try_emplace(id, rank);
  if (!is_new) place->second = std::min(place->second, rank);
}

void see_all(Ranks& ranks, Query&& ids) {
  while (ids.next()) see(ranks, ids.text(0), 0);
}

// Whoever builds on something shows that as well.
void follow_dependencies(Database& database, Ranks& ranks, const std::string& table) {
  // Passes each rank on to what is needed. If a has rank 0, b has rank 3 and both need c, then a
  // is taken first and c gets 0; when b comes up, c is done and keeps its 0.
  Query row(database, "SELECT depends_on_json FROM " + table + " WHERE id = ?");
  std::vector<std::pair<std::uint32_t, std::string>> rest;
  for (const auto& [id, rank] : ranks) rest.emplace_back(rank, id);
  // The lowest ranks first, so that each is looked at once.
  std::ranges::sort(rest, std::greater());
  std::set<std::string> done;
  while (!rest.empty()) {
    const auto [rank, id] = std::move(rest.back());
    rest.pop_back();
    if (!done.insert(id).second) continue;
    row.bind_all(id);
    // An id without a row stays in the ranks; read_ranked finds nothing for it later.
    if (!row.next()) continue;
    for (const std::string& needed : column_as<std::vector<std::string>>(row, 0)) {
      see(ranks, needed, rank);
      if (!done.contains(needed)) rest.emplace_back(rank, needed);
    }
  }
}

// Ranks begin at 1, as 0 is for open work. Rows changed at the same time are ordered by their key,
// so that equal times do not shuffle the ranks between calls.
void see_latest(Database& database, Ranks& ranks, const std::string& table, const std::string& key,
                const std::string& over) {
  Query rows(database,
             "SELECT " + key + " FROM " + table + " WHERE status IN " + over +
                 " ORDER BY updated_at DESC, " + key + " DESC LIMIT ?",
             kWindow);
  for (std::uint32_t rank = 1; rows.next(); ++rank) see(ranks, rows.text(0), rank);
}

// What an alert proposes to do names those that it is about.
void add_named(const Json& action, std::set<std::string>& ids) {
  // Goes down through nested objects and lists, but takes only a text that stands directly under
  // one of these names. Texts within a list have no name, so referenced_ids reads the lists of ids
  // itself.
  constexpr std::string_view kNames[] = {"workerId", "missionId", "upstreamMissionId",
                                         "delegationId", "approvalId"};
  if (const JsonObject* members = action.object()) {
    for (const auto& [name, value] : *members) {
      const auto text = value.text();
      if (text && std::ranges::find(kNames, std::string_view(name)) != std::end(kNames)) {
        ids.emplace(*text);
      }
      add_named(value, ids);
    }
  }
  for (const Json& each : elements(action)) add_named(each, ids);
}

// For json_each().
std::string id_list(const std::set<std::string>& ids) {
  return column_value(std::vector(ids.begin(), ids.end()));
}

// Ids of different kinds land in one list without their kind, so find_visible tries it against
// several tables and columns. The lists below are looked for only at the top of the draft action.
std::string referenced_ids(const ChiefOverview& runs) {
  std::set<std::string> ids;
  for (const ProactiveAlert& alert : runs.active_alerts) {
    ids.insert(alert.related_item_ids.begin(), alert.related_item_ids.end());
    if (!alert.draft_action) continue;
    add_named(*alert.draft_action, ids);
    for (const char* list :
         {"workerIds", "upstreamMissionIds", "cancelledMissionIds", "approvalIds"}) {
      for (std::string& id : texts_in((*alert.draft_action)[list])) ids.insert(std::move(id));
    }
  }
  for (const ActiveThreadEntry& thread : runs.active_threads) {
    ids.insert(thread.item_ids.begin(), thread.item_ids.end());
  }
  return id_list(ids);
}

struct Visible {
  Ranks missions, workers, delegations;
};

// Workers and delegations come first, because missions take over their ranks: a run of rank 3 in a
// mission of rank 7 lifts the mission to 3, so the mission is not cut while its run is kept.
// Dependencies of missions are followed last, when the other ways to a mission have been tried.
Visible find_visible(Database& database, const ChiefOverview& runs) {
  const std::string named = referenced_ids(runs);
  const std::string in_named = " IN (SELECT value FROM json_each(?1))";
  Visible seen;
  std::set<std::string> missions;
  const auto see_approval = [&](const std::string& mission,
                                const std::optional<std::string>& worker) {
    missions.insert(mission);
    if (worker) see(seen.workers, *worker, 0);
  };
  for (const ApprovalItem& it : runs.pending_approvals) see_approval(it.mission_id, it.worker_id);
  Query approvals(database,
                  "SELECT mission_id, worker_id FROM approval_queue WHERE id" + in_named +
                      " OR item_id" + in_named,
                  named);
  while (approvals.next()) see_approval(approvals.text(0), approvals.optional_text(1));

  // One condition each, so that each has its index.
  const auto see_open = [&](Ranks& ranks, const std::string& table, const std::string& key,
                            const std::string& open) {
    see_all(ranks,
            Query(database, "SELECT " + key + " FROM " + table + " WHERE status IN " + open));
    see_all(ranks, Query(database, "SELECT " + key + " FROM " + table + " WHERE " + key + in_named,
                         named));
  };
  see_open(seen.workers, "worker_runs", "id",
           "('queued', 'starting', 'running', 'waiting', 'ready_for_approval', 'interrupted')");
  // A run can be over while its runtime is still marked as live; it then ranks with the open ones.
  see_all(seen.workers, Query(database, "SELECT id FROM worker_runs WHERE runtime_live = 1"));
  see_all(seen.workers,
          Query(database, "SELECT id FROM worker_runs WHERE item_id" + in_named, named));
  see_latest(database, seen.workers, "worker_runs", "id",
             "('merged', 'completed', 'failed', 'stopped')");
  follow_dependencies(database, seen.workers, "worker_runs");

  const std::string over = "('completed', 'failed', 'cancelled')";
  see_open(seen.delegations, "delegations", "delegation_id",
           "('queued', 'starting', 'running', 'waiting', 'interrupted')");
  see_all(
      seen.delegations,
      Query(database, "SELECT delegation_id FROM delegations WHERE mission_id" + in_named, named));
  // Bound as ?1 in place of the named ids, so the same condition finds the delegations of missions
  // that have approvals.
  const std::string of_approvals = id_list(missions);
  see_all(seen.delegations,
          Query(database, "SELECT delegation_id FROM delegations WHERE mission_id" + in_named,
                of_approvals));
  see_latest(database, seen.delegations, "delegations", "delegation_id", over);

  see_open(seen.missions, "missions", "id",
           "('planned', 'running', 'needs_approval', 'interrupted')");
  see_all(seen.missions,
          Query(database, "SELECT id FROM missions WHERE item_id" + in_named, named));
  for (const std::string& id : missions) see(seen.missions, id, 0);
  see_latest(database, seen.missions, "missions", "id", over);
  const auto see_missions_of = [&](const Ranks& ranks, const std::string& table,
                                   const std::string& key) {
    Query row(database, "SELECT mission_id FROM " + table + " WHERE " + key + " = ?");
    for (const auto& [id, rank] : ranks) {
      row.bind_all(id);
      if (row.next()) see(seen.missions, row.text(0), rank);
    }
  };
  see_missions_of(seen.workers, "worker_runs", "id");
  see_missions_of(seen.delegations, "delegations", "delegation_id");
  follow_dependencies(database, seen.missions, "missions");
  return seen;
}

template <class Record>
auto read_ranked(Database& database, const Ranks& ranks, const std::string& table,
                 const std::string& key) {
  std::vector<std::pair<Record, std::uint32_t>> rows;
  Query row(database,
            "SELECT " + columns_of<Record>() + " FROM " + table + " WHERE " + key + " = ?");
  for (const auto& [id, rank] : ranks) {
    row.bind_all(id);
    for (auto& record : readable_rows<Record>(row)) rows.emplace_back(std::move(record), rank);
  }
  return rows;
}

void shorten(std::string& text, std::size_t most) { text = text_preview(text, most); }
void shorten(std::optional<std::string>& text, std::size_t most) {
  if (text) shorten(*text, most);
}
void shorten(MissionRecord& mission) {
  shorten(mission.summary, kLong);
  for (MissionArtifact& artifact : mission.artifacts) shorten(artifact.summary, kShort);
}
void shorten(DelegationRecord& delegation) {
  shorten(delegation.summary, kLong);
  shorten(delegation.last_report, kShort);
}
// Changes only the copy that goes into the overview. Files beyond the twentieth are dropped
// without a mark.
void shorten(WorkerRunRecord& run) {
  shorten(run.mandate.goal, kLong);
  shorten(run.mandate.summary, kLong);
  shorten(run.mandate.done_means, kLong);
  if (!run.handoff) return;
  constexpr std::size_t kMostFiles = 20;
  shorten(run.handoff->summary, kShort);
  shorten(run.handoff->diff_stats, kShort);
  if (run.handoff->files_changed.size() > kMostFiles) run.handoff->files_changed.resize(kMostFiles);
}

// The sides are swapped to put the latest first, and the key decides between equal times. It is
// captured by copy, since the comparison outlives this call.
auto latest_first(const auto& key) {
  return [key](const auto& a, const auto& b) {
    return std::tie(b.updated_at, b.*key) < std::tie(a.updated_at, a.*key);
  };
}

}  // namespace

// Gives about two thirds of the room to the beginning and one third to the end, with five bytes of
// UTF-8 between them. For 320 that is 210 + 105 + 5 = 320, for 256 it is 167 + 83 + 5 = 255. The
// limit must be at least 5, as the sizes are unsigned.
std::string text_preview(const std::string& text, std::size_t most) {
  if (text.size() <= most) return text;
  return std::string(first_bytes(text, (2 * most - 10) / 3)) + " … " +
         std::string(last_bytes(text, (most - 5) / 3));
}

ChiefOverview read_overview(Database& database, const std::optional<std::string>& mission_id) {
  ChiefOverview runs;
  const auto count = [&](const char* table) {
    return static_cast<std::uint64_t>(
        database.number(std::string("SELECT COUNT(*) FROM ") + table).value_or(0));
  };
  // Counts all rows, also those that are left out below.
  runs.history_totals = {.missions = count("missions"),
                         .workers = count("worker_runs"),
                         .delegations = count("delegations")};
  for (const auto status :
       {ApprovalStatus::pending, ApprovalStatus::applying, ApprovalStatus::needs_review}) {
    for (auto& it : list_approvals(database, status)) {
      shorten(it.diff_stats, kLong);
      runs.pending_approvals.push_back(std::move(it));
    }
  }
  runs.active_alerts = list_alerts(database, ProactiveAlertStatus::active);
  runs.active_threads = list_open_threads(database);

  Visible seen;
  // All get rank 0 and no budget applies, so these records are neither cut nor shortened.
  if (mission_id) {
    seen.missions.emplace(*mission_id, 0);
    see_all(seen.workers,
            Query(database, "SELECT id FROM worker_runs WHERE mission_id = ?", *mission_id));
    see_all(
        seen.delegations,
        Query(database, "SELECT delegation_id FROM delegations WHERE mission_id = ?", *mission_id));
  } else {
    seen = find_visible(database, runs);
  }
  auto missions = read_ranked<MissionRecord>(database, seen.missions, "missions", "id");
  auto workers = read_ranked<WorkerRunRecord>(database, seen.workers, "worker_runs", "id");
  auto delegations =
      read_ranked<DelegationRecord>(database, seen.delegations, "delegations", "delegation_id");

  std::uint32_t window = kWindow;
  if (!mission_id) {
    // Slot 0 is for open work, slots 1 to 20 for what is over. No rank is higher, as see_latest
    // reads at most kWindow rows and the other steps only pass ranks on.
    std::array<std::size_t, kWindow + 1> sizes{};
    const auto measure = [&](auto& ranked) {
      for (auto& [record, rank] : ranked) {
        // Shortened before it is weighed, so the sizes are those of what is kept.
        shorten(record);
        sizes[rank] += 1 + write_record(record).size();
      }
    };
    measure(missions);
    measure(workers);
    measure(delegations);
    // Open work is kept whatever its size. With 60,000 bytes at rank 0, 4,000 at rank 1 and 3,000
    // at rank 2, the sum reaches 64,000; rank 2 would make it 67,000, above 65,536, so the window
    // ends at 1. The first rank that does not fit ends it, even if a later one is smaller.
    std::size_t sum = sizes[0];
    for (window = 0; window < kWindow && sum + sizes[window + 1] <= kMostBytes; ++window) {
      sum += sizes[window + 1];
    }
    runs.history_totals.recent_terminal_window = window;
  }
  // The same window cuts all three kinds, so a mission that took over the rank of its run stays
  // with it.
  const auto keep = [&](auto& ranked, auto& kept) {
    for (auto& [record, rank] : ranked) {
      if (rank <= window) kept.push_back(std::move(record));
    }
  };
  keep(missions, runs.missions);
  keep(workers, runs.workers);
  keep(delegations, runs.delegations);
  std::ranges::sort(runs.missions, latest_first(&MissionRecord::id));
  std::ranges::sort(runs.delegations, latest_first(&DelegationRecord::delegation_id));
  std::ranges::sort(runs.workers, {}, [](const WorkerRunRecord& it) {
    return std::tie(it.layer, it.started_at, it.id);
  });
  return runs;
}

// A lead assistant is counted once, however many runs it has, and also while these await approval
// or were interrupted, unlike in the counts of active workers.
GlobalPoolStats read_pool_stats(Database& database) {
  const auto count = [&](const std::string& from) {
    return static_cast<std::uint64_t>(database.number("SELECT COUNT(*) FROM " + from).value_or(0));
  };
  // Ends with AND, so a further condition must follow wherever it is used.
  const std::string active = "worker_runs WHERE status IN ('starting', 'running', 'waiting') AND ";
  return {.active_write_workers = count(active + "uses_worktree != 0"),
          .max_concurrent_write_workers = read_chief_config(database).max_concurrent_write_workers,
          .active_readonly_workers = count(active + "uses_worktree = 0"),
          .active_lead_assistants =
              count("(SELECT DISTINCT lead_assistant_id FROM worker_runs WHERE status IN "
                    "('starting', 'running', 'waiting', 'ready_for_approval', 'interrupted'))"),
          .interrupted_workers = count("worker_runs WHERE status = 'interrupted'"),
          .pending_approvals = count("approval_queue WHERE status = 'pending'"),
          .active_alerts = count("proactive_alerts WHERE status = 'active'")};
}

}  // namespace brask::ledger
