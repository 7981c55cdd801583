// RunningAnswers: what models are just saying beside the chats, by the ids of the requests.
#pragma once

#include <functional>
#include <map>
#include <string>

#include "base/async/guarded.h"
#include "base/async/task.h"

namespace brask {

// For any thread.
class RunningAnswers {
 public:
  // An older answer of that id is cancelled first.
  void start(const std::string& id, std::function<void()> answer);
  // Does nothing when there is none.
  void cancel(const std::string& id);
  void cancel_all();
  std::size_t count() const;

 private:
  using Tasks = std::map<std::string, Task<>>;
  Guarded<Tasks> tasks_;
};

}  // namespace brask
