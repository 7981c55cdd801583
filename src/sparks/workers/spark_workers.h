// SparkWorkers: calls to the workers of Sparks, and what the application hears of them.
#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/files/file_lock.h"
#include "base/rpc/event_bus.h"
#include "sparks/host_calls/host_call.h"
#include "sparks/store/spark_store.h"
#include "sparks/workers/js_runtime.h"
#include "sparks/workers/worker_pool.h"

namespace brask {

// All that is needed to call a Spark's worker, or that of a draft.
struct SparkWorkerSpec {
  std::string key;  // of the worker
  std::string id;
  std::string name;
  std::uint32_t version = 1;
  std::string code;  // another one when the worker or its packages have changed
  std::int64_t updated_at = 0;
  std::vector<NpmDep> packages;
  SparkRuntimeState runtime;
  HostCaller host;
  // What a new worker is told: where the Spark was made or, if nobody knows, where its caller is.
  // One that runs keeps what it knows, whichever window calls it.
  std::optional<std::filesystem::path> workspace;
};
SparkWorkerSpec worker_spec(const SparkStore& store, const SparkRecord& spark,
                            const std::optional<std::string>& workspace);
// With the rights that the Spark and its draft have now.
SparkWorkerSpec draft_worker_spec(const SparkStore& store, const std::string& id,
                                  const std::string& draft,
                                  const std::optional<std::string>& workspace);

std::string draft_worker_key(const std::string& id, const std::string& draft);

// For any number of tasks. Starts nothing before the first call.
//
// A Spark has one worker, whichever window calls it: who starts it holds the Spark's claim, and the
// daemons of other windows hand their calls over. Only drafts have a worker in each.
class SparkWorkers {
 public:
  SparkWorkers(const SparkStore& store, EventBus events)
      : store_(store), events_(std::move(events)) {}

  // How the daemon is asked that has a Spark's worker, with what "brask_spark_worker" takes. Gives
  // nothing when there is none. To be set before the start.
  using Elsewhere = std::function<std::optional<Json>(const Json& params)>;
  void reach_others_with(Elsewhere elsewhere) { elsewhere_ = std::move(elsewhere); }
  // Whether this daemon has what another one asks for with these: the Spark's worker, or that of a
  // draft which it wants stopped.
  bool has(const Json& params) const;

  // Calls a method of the worker, which is started if need be, with its packages. What the daemon
  // does itself needs no worker. One that somebody kills meanwhile is asked again, once. Throws
  // Failure.
  Json call(const SparkWorkerSpec& spec, const std::string& method, const Json& params);
  // The same for another window, which has asked for it with "callForWindow".
  Json call_for_window(const SparkWorkerSpec& spec, const std::string& method, const Json& params);

  // The first three tell the application, also when nothing ran. A worker that `may_finish` ends
  // what it does first.
  void stop(const std::string& id, std::string_view reason, bool may_finish = false);
  void stop_with_drafts(const std::string& id, std::string_view reason);
  Json restart(const SparkWorkerSpec& spec);
  // In all windows; all drafts of the Spark when none is named.
  void stop_draft(const std::string& id, const std::string& draft);
  void stop_draft_here(const std::string& id, const std::string& draft);
  // After a change of the Spark: ends its worker if that runs what is no more, and at once if the
  // Spark has lost a right.
  void follow(const SparkRecord& before, const SparkRecord& now);

  PackageInstall install(const SparkWorkerSpec& spec);

  Json runtime_status() const;
  Json status() const;
  std::vector<std::string> running() const;

  // Begins nothing more. What has begun may end, and then the daemons of other windows have the
  // Sparks.
  void take_no_more();
  // Ends all of them and tells so. None starts afterwards.
  void close();

 private:
  struct Runtime {
    Runtime(JsRuntime found, std::filesystem::path script, WorkerPool::MayRun may_run)
        : js(std::move(found)), host_script(std::move(script)), pool(std::move(may_run)) {}

    JsRuntime js;
    std::filesystem::path host_script;
    WorkerPool pool;
  };
  using Running = std::shared_ptr<Runtime>;

  Running runtime();  // finds it first
  Running known_runtime() const { return *runtime_.lock(); }
  std::filesystem::path host_script() const;
  bool may_run(const std::string& key) const;
  SparkWorkerSpec spec_of(const std::string& key) const;  // as it is stored now
  std::vector<std::string> running_drafts(const std::string& id, std::string_view draft) const;
  // Null when another daemon has it.
  using Claim = std::shared_ptr<const FileLock>;
  Claim claim(const std::string& id) const;
  Json ask_elsewhere(const std::string& id, const Json& request) const;
  Json call_here(Runtime& runtime, const SparkWorkerSpec& spec, const std::string& method,
                 const Json& params);
  SparkWorker::Start start_of(const Runtime& runtime, const SparkWorkerSpec& spec) const;
  WorkerPool::Taken take(Runtime& runtime, const SparkWorkerSpec& spec) const;
  // `is_new` turns true when a worker was started for the call.
  Json ask(Runtime& runtime, const SparkWorkerSpec& spec, const std::string& method,
           const Json& params, bool& is_new) const;
  bool install_missing(Runtime& runtime, const SparkWorkerSpec& spec);
  Json tell_restarted(const SparkWorkerSpec& spec, std::string_view reason);
  void tell_stopped(const std::string& id, std::string_view reason) const;
  void end_all(Duration patience);
  void forget_changes(const SparkWorkerSpec& spec);  // the worker has seen them

  const SparkStore& store_;
  const EventBus events_;
  FairMutex finding_;  // the runtime; who only asks for a known one needn't wait
  KeyedMutex<std::string> installing_;
  Guarded<Running> runtime_;
  Elsewhere elsewhere_;
  // What the worker of each Spark has told last, and how much before. Workers end after this.
  struct LastEvent {
    std::uint64_t number = 0;
    Json payload;
  };
  using LastEvents = Guarded<std::map<std::string, LastEvent>>;
  const std::shared_ptr<LastEvents> last_events_ = std::make_shared<LastEvents>();
  mutable Guarded<std::map<std::string, std::weak_ptr<const FileLock>>> claims_;
  Guarded<std::map<std::string, std::uint32_t>> restarts_;
  std::atomic<bool> closed_ = false;
  Task<> ending_;
};

}  // namespace brask
