/*
 * Decides which queued workers may begin now and marks them as starting, and reports where writers
 * get in each other's way. Git is asked about workspaces outside the database, and the answers are
 * then used within one change that checks, picks and marks. Writers are compared by repository, so
 * two worktrees of one repository count as the same place. Workers that don't write to a worktree
 * pass without these checks. A claim carries the store's epoch, and give_back undoes it as long as
 * the worker hasn't got beyond starting.
 */
#include "work/chief/ledger/worker_claims.h"

#include <set>

#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/sqlite/columns.h"
#include "base/text/fill_in.h"
#include "base/text/in_quotes.h"
#include "work/chief/ledger/mission_ledger.h"
#include "work/chief/ledger/profile_ledger.h"
#include "work/chief/ledger/write_scope.h"
#include "work/chief/records/ledger_time.h"

namespace brask {

namespace {

// What git says of workspaces; nothing where it can't tell.
using Repositories = std::map<std::string, std::optional<ScopeRepository>>;

// The conditions below use the names w and m from here and work only in queries built on this
// join.
const std::string kRuns = " FROM worker_runs AS w JOIN missions AS m ON m.id = w.mission_id ";
// Something works there, or may still do so.
const std::string kIsLive =
    "(w.runtime_live = 1 OR w.status IN ('starting', 'running', 'waiting'))";
// Each need must be met by a run of the same mission that is merged or completed and not itself
// replaced; an unknown id therefore blocks. Needs that aren't valid JSON count as none. A run that
// replaces another waits until the old one is no longer live.
const std::string kMayBegin =
    "(w.status = 'queued' AND w.superseded_by IS NULL AND m.status NOT IN ('completed', 'failed', "
    "'cancelled') AND NOT EXISTS (SELECT 1 FROM json_each(CASE WHEN json_valid(w.depends_on_json) "
    "THEN w.depends_on_json ELSE '[]' END) AS need WHERE NOT EXISTS (SELECT 1 FROM worker_runs AS "
    "o WHERE o.id = need.value AND o.mission_id = w.mission_id AND o.superseded_by IS NULL AND "
    "o.status IN ('merged', 'completed'))) AND NOT EXISTS (SELECT 1 FROM worker_runs AS o WHERE "
    "o.superseded_by = w.id AND o.runtime_live = 1) AND " +
    ledger::kMissionMayBegin + ")";

void look_up(Repositories& repositories, const std::string& workspace, const char* complaint) {
  if (repositories.contains(workspace)) return;
  std::optional<ScopeRepository> found;
  attempt("chief", fill_in(complaint, workspace),
          [&] { found = resolve_git_common_dir(workspace); });
  // A failure is remembered too, as an empty value. Without that, claim_runnable_workers would ask
  // for the same workspace forever.
  repositories.emplace(workspace, std::move(found));
}

// Who writes where, among those that work.
class Writers {
 public:
  Writers(Database& database, const Repositories& repositories) : repositories_(repositories) {
    Query live(database, "SELECT w.id, m.workspace_path, w.mandate_json" + kRuns +
                             "WHERE w.uses_worktree = 1 AND " + kIsLive);
    while (live.next()) {
      // Counted before anything is checked, so writers with an unknown place or a broken mandate
      // use up the limit as well.
      ++count_;
      const std::string id = live.text(0);
      const ScopeRepository* const repository = find(live.optional_text(1));
      if (!repository) {
        // With one such writer at work, admit lets nobody else begin, since the two might share a
        // repository.
        somewhere_ = true;
        continue;
      }
      try {
        add(id, *repository, parse_worker_mandate(live.text(2)));
      } catch (const Failure& failure) {
        log_warning("chief",
                    fill_in("Invalid scope on active write worker {}: {}", id, failure.chain()));
        // Here the repository is known, so others can still begin elsewhere.
        blocked_.insert(repository->common_directory);
      }
    }
  }

  std::uint64_t count() const { return count_; }

  // Whether the worker can begin beside all others; from then on it counts as one of them. Throws
  // Failure when nobody can tell where it writes.
  bool admit(const WorkerRunRecord& run, const std::optional<std::string>& workspace) {
    const ScopeRepository* const repository = find(workspace);
    if (!repository) throw Failure("Write scope requires a resolvable Git workspace");
    const WriteScope scope = scope_of(*repository, run.mandate);
    // This comes after the scope is made, so a worker whose own scope is unusable fails with its
    // reason even while others block it.
    if (somewhere_ || blocked_.contains(repository->common_directory)) return false;
    for (const auto& [other, theirs] : scopes_[repository->common_directory]) {
      const auto shared = theirs.intersections(scope);
      if (shared.empty()) continue;
      log_debug("chief", [&] {
        return fill_in("Deferring worker {}: worker {} owns overlapping path {} in {}", run.id,
                       other, in_quotes(shared[0]),
                       in_quotes(repository->common_directory.string()));
      });
      return false;
    }
    // Candidates that come later in the same round are compared with this one too.
    add(run.id, *repository, run.mandate);
    ++count_;
    return true;
  }

 private:
  static WriteScope scope_of(const ScopeRepository& repository, const WorkerMandate& mandate) {
    return {repository, mandate.allowed_paths, mandate.forbidden_paths};
  }
  void add(const std::string& id, const ScopeRepository& repository, const WorkerMandate& mandate) {
    scopes_[repository.common_directory].emplace_back(id, scope_of(repository, mandate));
  }
  // Gives nullptr both for a workspace that was never looked up and for one where git had no
  // answer.
  const ScopeRepository* find(const std::optional<std::string>& workspace) const {
    const auto found = repositories_.find(workspace.value_or(""));
    return found == repositories_.end() || !found->second ? nullptr : &*found->second;
  }

  const Repositories& repositories_;
  std::map<std::filesystem::path, std::vector<std::pair<std::string, WriteScope>>> scopes_;
  std::set<std::filesystem::path> blocked_;  // where somebody writes who knows where
  bool somewhere_ = false;                   // the same, in any repository
  std::uint64_t count_ = 0;
};

// Whether a project was moved or deleted. Whoever still wrote there may have left a folder in its
// place.
bool is_gone(const std::filesystem::path& project) {
  std::error_code error;
  // An error means that nobody can tell, and then the project doesn't count as gone.
  if (!std::filesystem::exists(project, error)) return !error;
  // Climbs to the root in search of a repository: for /work/app it tries /work/app, /work and /. A
  // folder that is there but lies in no repository counts as gone.
  for (std::filesystem::path at = project;; at = at.parent_path()) {
    if (std::filesystem::exists(at / ".git", error) || error) return false;
    if (!at.has_relative_path()) return true;
  }
}

// The workspaces that matter to writers who could begin. None when there are no such writers.
std::set<std::string> workspaces_of_writers(Database& database) {
  std::set<std::string> workspaces;
  const auto add = [&](const std::string& condition) {
    Query paths(database, "SELECT DISTINCT m.workspace_path" + kRuns +
                              "WHERE w.uses_worktree = 1 AND m.workspace_path IS NOT NULL AND " +
                              condition);
    while (paths.next()) workspaces.insert(paths.text(0));
  };
  add(kMayBegin);
  // Writers at work matter just as a hindrance to others, so without a candidate git needn't be
  // asked about them.
  if (!workspaces.empty()) add(kIsLive);
  return workspaces;
}

std::vector<ClaimedWorker> claim_workers(Database& database, const std::string& epoch,
                                         const Repositories& repositories) {
  const auto limit = ledger::read_chief_config(database).max_concurrent_write_workers;
  // The oldest come first and so get the free places; rowid settles equal times.
  Query rows(database, "SELECT m.workspace_path, w.mandate_json, " +
                           columns_of<WorkerRunRecord>("w") + kRuns + "WHERE " + kMayBegin +
                           " ORDER BY w.started_at, w.rowid");
  std::vector<ClaimedWorker> candidates = readable_rows(rows, [](Query& row) {
    try {
      // The result is dropped: parsing is the check. The two columns in front of the record are
      // why it is read from 2 on.
      parse_worker_mandate(row.text(1));
    } catch (const Failure& failure) {
      throw Failure(
          fill_in("Not claiming worker {} with invalid mandate: {}", row.text(2), failure.chain()));
    }
    return ClaimedWorker{read_row<WorkerRunRecord>(row, 2), row.optional_text(0)};
  });
  if (candidates.empty()) return {};

  Writers writers(database, repositories);
  const auto may_begin = [&](const ClaimedWorker& it) {
    // The limit holds for writers alone. With a limit of 2 and one at work, one more is admitted
    // and the others stay queued.
    if (!it.run.uses_worktree) return true;
    if (writers.count() >= limit) return false;
    // Nobody would ever see why it waits. So it begins, and fails with the reason.
    if (it.workspace_path && is_gone(*it.workspace_path)) return true;
    try {
      return writers.admit(it.run, it.workspace_path);
    } catch (const Failure& failure) {
      log_warning("chief", fill_in("Not claiming write worker {}: {}", it.run.id, failure.chain()));
      return false;
    }
  };
  // The test has a memory: whoever is admitted takes a place and a scope from those behind, so the
  // order of the candidates decides.
  std::erase_if(candidates, [&](const ClaimedWorker& it) { return !may_begin(it); });
  const std::string now = ledger_time();
  for (ClaimedWorker& it : candidates) {
    it.run.status = WorkerRunStatus::starting;
    it.run.updated_at = now;
    // No check of the status is needed, as the rows were picked within the same change. The epoch
    // is what give_back looks for later.
    database.run(
        "UPDATE worker_runs SET status = 'starting', execution_epoch = ?, updated_at = ? "
        "WHERE id = ?",
        epoch, now, it.run.id);
    database.run(
        "UPDATE missions SET status = 'running', updated_at = ? WHERE id = ? AND status = "
        "'planned'",
        now, it.run.mission_id);
  }
  return candidates;
}

}  // namespace

std::vector<ClaimedWorker> claim_runnable_workers(ChiefStore& store) {
  const std::string epoch = store.epoch();
  // Git is asked while nobody waits for the database; so what there is may have changed since.
  for (Repositories repositories;;) {
    std::set<std::string> unknown;
    auto claimed = store.change([&](Database& database) -> std::vector<ClaimedWorker> {
      unknown = workspaces_of_writers(database);
      std::erase_if(unknown, [&](const auto& path) { return repositories.contains(path); });
      // Nothing is claimed while a workspace is unknown: its writer would be taken for one that
      // could be anywhere and hold back the rest.
      if (!unknown.empty()) return {};
      return claim_workers(database, epoch, repositories);
    });
    if (unknown.empty()) return claimed;
    for (const std::string& path : unknown) {
      look_up(repositories, path, "Cannot preflight worker workspace {}");
    }
  }
}

void give_back(ChiefStore& store, const std::string& id) {
  const std::string epoch = store.epoch();
  store.change([&](Database& database) {
    // The id may be that of a worker or of a delegation, so both tables are tried. What has moved
    // on from starting, or was claimed under another epoch, stays as it is. A mission that the
    // claim set to running isn't set back.
    for (const char* row : {"worker_runs SET status = 'queued' WHERE id",
                            "delegations SET status = 'queued' WHERE delegation_id"}) {
      database.run(std::string("UPDATE ") + row +
                       " = ? AND status = 'starting' AND "
                       "execution_epoch = ?",
                   id, epoch);
    }
  });
}

// Takes in queued writers that could begin as well as those at work, so a conflict shows before
// one of them is held back. Git is asked after the read has ended.
std::map<std::string, WriteConflict> find_write_conflicts(ChiefStore& store) {
  struct Writer {
    WriteOwner owner;
    std::string workspace;
    std::string mandate;
  };
  const auto writers = store.read([](Database& database) {
    Query rows(database,
               "SELECT w.id, w.lead_assistant_id, w.item_id, m.workspace_path, "
               "w.mandate_json" +
                   kRuns + "WHERE w.uses_worktree = 1 AND m.workspace_path IS NOT NULL AND (" +
                   kIsLive + " OR " + kMayBegin + ") ORDER BY w.id");
    return readable_rows(rows, [](Query& row) {
      return Writer{{row.text(0), row.text(1), row.optional_text(2)}, row.text(3), row.text(4)};
    });
  });

  std::map<std::string, WriteConflict> conflicts;
  if (writers.size() < 2) return conflicts;
  Repositories repositories;
  std::map<std::filesystem::path, std::vector<std::pair<WriteOwner, WriteScope>>> known;
  for (const Writer& writer : writers) {
    look_up(repositories, writer.workspace, "Cannot inspect write scope in {}");
    const auto& repository = repositories.at(writer.workspace);
    if (!repository) continue;
    auto& others = known[repository->common_directory];
    attempt<Failure>(
        "chief", fill_in("Cannot inspect write scope for {}", writer.owner.worker_id), [&] {
          const WorkerMandate mandate = parse_worker_mandate(writer.mandate);
          const WriteScope scope(*repository, mandate.allowed_paths, mandate.forbidden_paths);
          // Each pair is compared once: of three writers in one repository, the second meets the
          // first, and the third meets both.
          for (const auto& [other, theirs] : others) {
            for (const std::string& path : theirs.intersections(scope)) {
              conflicts.try_emplace(
                  fill_in("scope:{}+{}:{}", other.worker_id, writer.owner.worker_id, path),
                  WriteConflict{other, writer.owner, repository->common_directory, path});
            }
          }
          // Added last, so a writer isn't compared with itself, and one with an unreadable mandate
          // never gets into the list.
          others.emplace_back(writer.owner, scope);
        });
  }
  return conflicts;
}

}  // namespace brask
