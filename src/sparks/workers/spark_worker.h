// SparkWorker: the process that runs the worker of one Spark.
#pragma once

#include <sys/types.h>

#include <atomic>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/async/fair_mutex.h"
#include "base/async/watched.h"
#include "base/failure.h"
#include "base/process/child.h"
#include "base/rpc/json_rpc_peer.h"

namespace brask {

// The worker ended in the middle of a call, by itself.
struct WorkerCrashed : Failure {
  WorkerCrashed() : Failure("Worker dropped response") {}
};
// The worker had ended before the call, so nothing of that has happened.
struct WorkerGone : Failure {
  WorkerGone() : Failure("Worker stopped") {}
};

// For any number of tasks.
class SparkWorker {
 public:
  using EventListener = std::function<void(std::string_view event, const Json& data)>;

  struct Start {
    std::filesystem::path runtime;
    std::filesystem::path host_script;
    std::filesystem::path directory;   // of the Spark, or of its draft
    std::string policy;                // what the Spark may do, as JSON
    std::vector<std::string> options;  // of the runtime
    EventListener listener;            // while it waits, so does the worker
  };
  explicit SparkWorker(const Start& start);

  // One call after the other. Whoever is cancelled, or waits longer than `limit`, stops the worker:
  // an answer that comes later would fit nobody.
  Json call(std::string_view method, const Json& params, std::chrono::milliseconds limit);

  // Ends the process with all it has started, also in the middle of a call, which fails then.
  void stop();

  bool is_running() const;
  // False when the directory is gone, as that of a Spark is that another daemon has deleted.
  bool has_directory() const;
  std::int64_t last_activity() const { return last_activity_; }

  // Held while a call runs.
  FairMutex& turn() { return turn_; }

 private:
  void look_at(Json& message);
  Json answer_storage(const Json& request);

  const std::filesystem::path directory_;
  const ino_t inode_;  // of the directory: another one may take its place
  const EventListener listener_;
  std::atomic<std::int64_t> last_activity_;  // in milliseconds since 1970
  std::atomic<bool> stopped_ = false;
  FairMutex turn_;
  Guarded<std::unique_ptr<Child>> process_;
  Watched<bool> is_ready_;  // the first lines may come before the constructor has got any further
  std::optional<JsonRpcPeer> peer_;
};

}  // namespace brask
