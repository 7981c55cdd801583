// Lifecycle: what runs when the daemon starts and when it ends.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "base/async/watched.h"

namespace brask {

struct Lifecycle {
  struct Step {
    std::string name;  // for the log, when the step takes too long
    std::function<void()> run;
  };

  // Before the daemon is ready, in this order. A step that throws ends the start.
  std::vector<Step> start;
  // The same for what no request has to wait for, right after the daemon has said that it is ready.
  std::vector<Step> later;
  // When no more requests come, before those that run are waited for. None may wait.
  std::vector<std::function<void()>> last_requests;
  // After the last request, the last of them first, each whatever became of the others: so what
  // stands on others ends before them.
  std::vector<Step> stop;

  // Turns true once, when the daemon is to end.
  Watched<bool> ending;
};

}  // namespace brask
