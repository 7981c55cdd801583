// OtherWorkers: agents in the background that somebody else keeps. The user sees them among his
// own.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "work/workers/worker_records.h"

namespace brask {

// Whether an agent of another program can run on this machine, by its id.
using HasAgent = std::function<bool(const std::string& id)>;

// For any number of tasks. Everything may throw Failure.
class OtherWorkers {
 public:
  virtual ~OtherWorkers() = default;

  // The workers who are at work or, with `finished`, all.
  virtual std::vector<WorkerSummaryView> list(bool finished) = 0;
  // Nothing when there is no such worker. The text is whole, and changes are those that the worker
  // has told of.
  virtual std::optional<WorkerReadView> read(const std::string& id) = 0;
  // Nothing when the worker won't hear it.
  virtual std::optional<WorkerSummaryView> send(const std::string& id, const std::string& content,
                                                const std::string& mode) = 0;
  // False when there was nothing to stop.
  virtual bool stop(const std::string& id, const std::string& reason) = 0;
  // Whether this process runs the worker, or has run it.
  virtual bool is_here(const std::string& id) = 0;
  // Stops all that was begun for a worker who was stopped.
  virtual void stop_parts_of(const std::string& work, const std::string& reason) = 0;
  // Whether somebody has stopped that mission or worker.
  virtual bool was_stopped(const std::string& work) = 0;

  static bool has(const std::string& id) {
    return id.starts_with("wrk_") || id.starts_with("dlg_");
  }
};

}  // namespace brask
