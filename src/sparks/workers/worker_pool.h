// WorkerPool: the workers that run, a few at a time.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/async/fair_mutex.h"
#include "base/async/task.h"
#include "sparks/workers/spark_worker.h"

namespace brask {

// For any number of tasks. Each minute it ends those that nobody needs any more, and those that
// mustn't run any more.
class WorkerPool {
 public:
  static constexpr std::size_t kMostWorkers = 5;

  using MayRun = std::function<bool(const std::string& key)>;
  explicit WorkerPool(MayRun may_run = nullptr);

  using Worker = std::shared_ptr<SparkWorker>;
  struct Taken {
    Worker worker;
    bool is_new = false;
  };
  // The worker of that key, as long as it was started for the same revision. Another one ends
  // first, when it has finished its call and saved what came of it. Throws Failure when all are
  // busy.
  Taken take(const std::string& key, const std::string& revision, const SparkWorker::Start& start);

  // The worker of that key, if it runs and was started for that revision.
  Worker running(const std::string& key, std::string_view revision) const;

  // Ends the worker of that key, if there is one; the call that it is doing fails.
  void stop(const std::string& key);
  // The same, but what they have begun may go on for a while. The next one of that key starts
  // afterwards.
  void finish(const std::string& key, Duration patience);
  std::vector<std::string> finish_all(Duration patience);

  std::vector<std::string> running() const;

  // Ends those that nobody has used for 3 minutes, those whose directory is gone, and those that
  // mustn't run.
  void end_unused();

 private:
  struct Entry {
    std::string revision;
    Worker worker;
  };
  using Entries = std::map<std::string, Entry>;

  Worker find(const std::string& key) const;
  // Takes the worker out, unless another one has that key by now.
  void remove(const std::string& key, const Worker& worker);
  bool make_room();

  const MayRun may_run_;
  KeyedMutex<std::string> changing_;  // one key
  FairMutex starting_;                // any worker: the number of them counts
  Guarded<Entries> entries_;
  Task<> tidying_;
};

}  // namespace brask
