/*
 * Keeps a map of at most five workers, one for each key, and hands callers the one whose revision
 * fits. `take` lines up the callers of one key, waits for the turn of a former worker before it
 * retires that one, and starts the new one under a lock common to all keys. Who holds a worker's
 * turn can end it between two calls; `stop` doesn't ask for the turn and so cuts a call off.
 * Workers end outside the lock of the map, so a slow one holds up nobody who looks for another.
 */
#include "sparks/workers/worker_pool.h"

#include <utility>

#include "base/async/ticker.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

constexpr std::int64_t kIdleLimit = 180'000;  // milliseconds

// Who ends a worker between two calls holds its turn until it has ended, so that no call begins
// meanwhile.
using Turn = std::optional<FairMutex::Held>;

}  // namespace

// The first round runs at once, the next ones each minute. The task is the last member, so it is
// destroyed before the locks and entries that it uses.
WorkerPool::WorkerPool(MayRun may_run) : may_run_(std::move(may_run)) {
  const CancelShield shield;
  tidying_ = spawn([this] {
    for (Ticker minutes(std::chrono::minutes(1));; wait_for(minutes)) end_unused();
  });
}

WorkerPool::Taken WorkerPool::take(const std::string& key, const std::string& revision,
                                   const SparkWorker::Start& start) {
  const auto change = changing_.lock(key);
  if (Worker worker = running(key, revision)) return {std::move(worker)};
  if (const Worker former = find(key)) {
    // Its caller asked for what it does, and gets it.
    const auto turn = former->turn().lock();
    former->retire();
    remove(key, former);  // until then it can be stopped
  }
  // Held from the count to the new entry: with four workers, two keys that start together would
  // otherwise both find room and make six.
  const auto turn = starting_.lock();
  if (!make_room()) throw Failure("Spark worker pool is at capacity and all workers are busy");
  auto worker = std::make_shared<SparkWorker>(start);
  (*entries_.lock())[key] = {revision, worker};
  return {std::move(worker), true};
}

WorkerPool::Worker WorkerPool::running(const std::string& key, std::string_view revision) const {
  const auto entries = entries_.lock();
  const auto found = entries->find(key);
  const bool fits = found != entries->end() && found->second.revision == revision &&
                    found->second.worker->is_running();
  return fits ? found->second.worker : nullptr;
}

WorkerPool::Worker WorkerPool::find(const std::string& key) const {
  const auto entries = entries_.lock();
  const auto found = entries->find(key);
  return found == entries->end() ? nullptr : found->second.worker;
}

void WorkerPool::remove(const std::string& key, const Worker& worker) {
  const auto entries = entries_.lock();
  const auto found = entries->find(key);
  if (found != entries->end() && found->second.worker == worker) entries->erase(found);
}

bool WorkerPool::make_room() {
  std::string key;  // of the oldest
  // Declared before the turn, so that the worker outlives the lock taken on it.
  Worker oldest;
  Turn turn;      // of the oldest
  Entries ended;  // go when nothing is locked: they wait for their last lines
  {
    const auto entries = entries_.lock();
    for (auto at = entries->begin(); at != entries->end();) {
      const auto entry = at++;
      if (!entry->second.worker->is_running()) ended.insert(entries->extract(entry));
    }
    if (entries->size() < kMostWorkers) return true;
    auto chosen = entries->end();
    for (auto at = entries->begin(); at != entries->end(); ++at) {
      SparkWorker& worker = *at->second.worker;
      // A busy worker gives no turn and is passed over. With last activities of 30, 10 (busy) and
      // 20, the first is chosen, then the third.
      auto free = worker.turn().try_lock();
      const bool is_older = chosen == entries->end() ||
                            worker.last_activity() < chosen->second.worker->last_activity();
      if (!free || !is_older) continue;
      chosen = at;
      turn.reset();
      turn.emplace(*std::move(free));
    }
    if (chosen == entries->end()) return false;
    key = chosen->first;
    oldest = chosen->second.worker;
  }
  oldest->retire();
  remove(key, oldest);
  return true;
}

void WorkerPool::end_unused() {
  for (const std::string& key : running()) {
    if (may_run_ && !may_run_(key)) stop(key);
  }
  std::vector<std::pair<Worker, Turn>> ended;
  {
    const auto entries = entries_.lock();
    std::erase_if(*entries, [&](const auto& entry) {
      const Worker& worker = entry.second.worker;
      // Without the turn a call is going on, so the worker doesn't count as idle, however long ago
      // that call began. If its directory is gone, it ends even then.
      Turn turn = worker->turn().try_lock();
      const bool is_idle = turn && unix_milliseconds() - worker->last_activity() > kIdleLimit;
      if (worker->is_running() && !is_idle && worker->has_directory()) return false;
      // The turn goes along, so that no call begins before the worker is stopped below.
      ended.emplace_back(worker, std::move(turn));
      return true;
    });
  }
  for (const auto& [worker, turn] : ended) worker->stop();
}

void WorkerPool::stop(const std::string& key) {
  const Worker worker = find(key);
  if (!worker) return;
  // Out of the map first, so that the next `take` starts a new one instead of finding this one as
  // it ends.
  remove(key, worker);
  worker->stop();
}

void WorkerPool::finish(const std::string& key, Duration patience) {
  const Worker worker = find(key);
  if (!worker) return;
  worker->finish(patience);
  remove(key, worker);  // until then it can be stopped
}

std::vector<std::string> WorkerPool::finish_all(Duration patience) {
  const std::vector<std::string> keys = running();
  TaskGroup<> endings;
  for (const std::string& key : keys) {
    endings.spawn([this, key, patience] { finish(key, patience); });
  }
  while (!endings.empty()) wait_for(endings.next());
  return keys;
}

std::vector<std::string> WorkerPool::running() const {
  std::vector<std::string> keys;
  const auto entries = entries_.lock();
  for (const auto& [key, entry] : *entries) {
    // One that ended by itself may still have its entry, until its key is taken again or somebody
    // makes room or tidies up.
    if (entry.worker->is_running()) keys.push_back(key);
  }
  return keys;
}

}  // namespace brask
