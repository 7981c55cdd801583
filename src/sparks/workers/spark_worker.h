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

// Somebody else has killed the worker in the middle of a call, such as the system.
struct WorkerKilled : Failure {
  WorkerKilled() : Failure("Worker dropped response") {}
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
    std::filesystem::path directory;              // of the Spark, or of its draft
    std::string policy;                           // what the Spark may do, as JSON
    std::vector<std::string> options;             // of the runtime
    EventListener listener;                       // while it waits, so does the worker
    std::shared_ptr<const void> claim = nullptr;  // kept as long as the worker is there
  };
  explicit SparkWorker(const Start& start);

  // How long a call may go on that nobody waits for any more: it may be saving something.
  static constexpr auto kLastWords = std::chrono::seconds(4);

  // One call after the other. Whoever is cancelled gets the answer all the same if it comes within
  // kLastWords. Then, and after `limit`, the worker is stopped: a later answer would fit nobody.
  // Throws Failure with its last words when it ends by itself.
  Json call(std::string_view method, const Json& params, std::chrono::milliseconds limit);

  // Ends the process with all it has started, also in the middle of a call, which fails then.
  void stop();
  // The same between two calls, for whoever holds turn(). What came of the last one may still be
  // saved, for kLastSaves at most.
  void retire();
  static constexpr auto kLastSaves = std::chrono::seconds(2);
  // The same, but the call that has begun may go on for `patience`. No other begins.
  void finish(Duration patience);

  bool is_running() const;
  // False when the directory is gone, as that of a Spark is that another daemon has deleted.
  bool has_directory() const;
  std::int64_t last_activity() const { return last_activity_; }

  // Held while a call runs.
  FairMutex& turn() { return turn_; }

 private:
  void look_at(Json& message);
  Json answer_storage(const Json& request);
  void hear_stray(std::string_view line);
  [[noreturn]] void fail_ended();

  const std::shared_ptr<const void> claim_;
  const std::filesystem::path directory_;
  const ino_t inode_;  // of the directory: another one may take its place
  const EventListener listener_;
  std::atomic<std::int64_t> last_activity_;  // in milliseconds since 1970
  std::atomic<bool> stopped_ = false;
  std::atomic<bool> takes_no_more_ = false;
  FairMutex turn_;
  Guarded<std::string> words_;  // what it has said last that was meant for people
  Guarded<std::unique_ptr<Child>> process_;
  Watched<bool> is_ready_;  // the first lines may come before the constructor has got any further
  std::optional<JsonRpcPeer> peer_;
};

}  // namespace brask
