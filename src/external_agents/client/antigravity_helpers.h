// AntigravityHelpers: the agents and tasks that Antigravity's agent has at work for it. It says
// nothing of them but in what its tools answer.
#pragma once

#include <compare>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/async/wait.h"
#include "base/json/json.h"

namespace brask {

class AntigravityHelpers {
 public:
  struct Id {
    bool is_task = false;
    std::string text;
    auto operator<=>(const Id&) const = default;
  };
  using Seen = std::map<Id, Clock::time_point>;

  // A call of a tool that begins, ends or lists helpers. What it answers is read when it's there.
  struct Step {
    void (AntigravityHelpers::*read)(const Step& step, std::string_view answer) = nullptr;
    std::string owner;  // the helper that has called it; empty for the agent itself
    Seen known;         // those that it is about, and when they were last heard of by then
  };
  // Nothing for other calls. Also notes that the caller is alive.
  std::optional<Step> see(const Json& update);
  void finish(const Step& step, const Json& update);

  // How many helpers were heard of since then. Forgets the others.
  std::size_t count(Clock::time_point since);

 private:
  struct Helper {
    std::string owner;
    Clock::time_point seen;
  };

  Seen known_to(const std::string& owner, bool tasks) const;
  void put(const Step& step, Id id);
  void remove_with_helpers(const std::string& agent);
  void remove_unlisted(const Seen& known);

  void read_new_agents(const Step& step, std::string_view answer);
  void read_agents(const Step& step, std::string_view answer);
  void read_ended_agents(const Step& step, std::string_view answer);
  void read_tasks(const Step& step, std::string_view answer);
  void read_ended_task(const Step& step, std::string_view answer);
  void read_task(const Step& step, std::string_view answer);
  void read_schedule(const Step& step, std::string_view answer);

  std::map<Id, Helper> helpers_;
};

}  // namespace brask
