// Which automations an event from elsewhere sets off.
#pragma once

#include "work/schedules/automation_records.h"

namespace brask {

// An event, ready to be compared with many triggers. It has to outlive this.
class MatchableEvent {
 public:
  explicit MatchableEvent(const AutomationEvent& event);

  // A trigger that waits for a time matches none.
  bool matches(const EventTrigger& trigger) const;

 private:
  bool fits(const WebhookTrigger& trigger) const;
  bool fits(const GithubTrigger& trigger) const;
  bool fits(const WaitTrigger&) const { return false; }
  bool holds(const EventCondition& condition) const;
  const Json* find(std::string_view path) const;

  const AutomationEvent& event_;
  const Json members_;
};

}  // namespace brask
