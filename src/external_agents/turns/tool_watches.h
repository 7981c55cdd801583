// ToolWatches: has the review watch while the tools of another program's agent are at work. They
// change files by themselves, and not always with a word.
#pragma once

#include <map>
#include <memory>
#include <string>

#include "agent/tool.h"
#include "base/async/guarded.h"
#include "sessions/events/tool_event.h"

namespace brask {

// Of one turn. For any thread.
class ToolWatches {
 public:
  ToolWatches(std::shared_ptr<FileMutationPort> port, TurnOfTool turn)
      : port_(std::move(port)), turn_(std::move(turn)) {}

  // Hears of every step of every tool.
  void see(const ToolEventData& step);

  // Until the result is dropped the user is asked whether the tool may run, and it does nothing.
  std::shared_ptr<void> pause(const std::string& tool_id);

  // No tool is at work any more.
  void end();

 private:
  struct Tool {
    std::string name;
    bool is_paused = false;
    std::shared_ptr<FileMutationPort::Watch> watch = {};
  };
  using Tools = std::map<std::string, Tool>;
  std::shared_ptr<FileMutationPort::Watch> watch(const std::string& name) const;

  const std::shared_ptr<FileMutationPort> port_;
  const TurnOfTool turn_;
  Guarded<Tools> tools_;
};

}  // namespace brask
