// ToolWatches: has the review watch while the tools of another program's agent are at work. They
// change files by themselves, not always with a word, and tell of it when they like.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "agent/tool.h"
#include "base/async/guarded.h"
#include "base/files/change_time.h"
#include "external_agents/turns/turn_stream.h"

namespace brask {

// Of one turn. For any thread.
class ToolWatches {
 public:
  ToolWatches(std::shared_ptr<FileMutationPort> port, TurnOfTool turn);

  // Hears of every step of every tool. Marks the result of one whose edits are on record. A tool
  // that is told late counts from the last step told before it, or from the beginning of the turn.
  void see(ToolStep& step, const ToldWith& told = {});

  // What can't come back if the tool runs, in words for the user; nothing where all can.
  std::string lost(const std::string& tool_id) const;

  // Until the result is dropped the user is asked whether the tool may run, and it does nothing.
  // What its `commands` destroy by their own words is kept then. Null for one that isn't watched,
  // such as one that only reads.
  std::shared_ptr<void> pause(const std::string& tool_id,
                              std::vector<ExecShellIntent> commands = {});

  // No tool is at work any more.
  void end();

 private:
  using Watch = std::shared_ptr<FileMutationPort::Watch>;
  struct Tool {
    std::string name;
    std::vector<std::string> files = {};  // that it edits
    std::optional<ToldEdit> edit = {};    // as its arguments have it
    bool is_paused = false;
    bool was_asked = false;
    Watch watch = {};
    std::vector<Watch> lost = {};  // by its commands; on record before the rest
  };
  using Tools = std::map<std::string, Tool>;
  Watch watch(const std::string& name, const std::vector<std::string>& files,
              std::uint64_t begun_at_ms) const;
  void begin(const ToolStep& step, const ToldWith& told);

  const std::shared_ptr<FileMutationPort> port_;
  const TurnOfTool turn_;
  const std::uint64_t begun_at_ms_ = change_time_from_now();  // no tool of the turn ran before
  Guarded<Tools> tools_;
  Guarded<std::uint64_t> last_step_at_ms_;  // of any tool
};

}  // namespace brask
