#include "external_agents/turns/tool_watches.h"

#include <utility>

#include "agent/tool_effects.h"
#include "base/async/cancel.h"
#include "base/log/log.h"

namespace brask {

std::shared_ptr<FileMutationPort::Watch> ToolWatches::watch(const std::string& name) const {
  const CancelShield shield;
  try {
    TurnOfTool by = turn_;
    by.tool = name;
    return port_->watch(by);
  } catch (const std::exception& failure) {
    log_warning("acp", "Can't watch what " + name + " changes: " + failure.what());
    return nullptr;
  }
}

void ToolWatches::see(const ToolEventData& step) {
  const ToolEventIdentity tool = step.tool();
  std::shared_ptr<FileMutationPort::Watch> watch;
  if (step.as<tool_events::Started>()) {
    // An edit may be told of in a way that nobody can record.
    if (effect_of(tool.tool_name) < ToolEffect::edits) return;
    {
      const auto tools = tools_.lock();
      const auto [known, is_new] = tools->try_emplace(tool.tool_id, Tool{tool.tool_name});
      if (!is_new) {
        known->second.name = tool.tool_name;
        if (known->second.is_paused || known->second.watch) return;
      }
    }
    watch = this->watch(tool.tool_name);
    const auto tools = tools_.lock();
    const auto known = tools->find(tool.tool_id);
    if (known != tools->end() && !known->second.is_paused) known->second.watch.swap(watch);
  } else if (step.as<tool_events::Completed>() || step.as<tool_events::Failed>()) {
    const auto tools = tools_.lock();
    if (const auto ended = tools->extract(tool.tool_id)) watch = std::move(ended.mapped().watch);
  }
  // What is left of it ends here, where nobody waits for the others.
}

std::shared_ptr<void> ToolWatches::pause(const std::string& tool_id) {
  std::shared_ptr<FileMutationPort::Watch> ended;
  {
    const auto tools = tools_.lock();
    Tool& tool = (*tools)[tool_id];
    tool.is_paused = true;
    ended = std::move(tool.watch);
  }
  ended = nullptr;
  return std::shared_ptr<void>(nullptr, [this, tool_id](void*) {
    std::string name;
    {
      const auto tools = tools_.lock();
      const auto known = tools->find(tool_id);
      if (known == tools->end()) return;
      name = known->second.name;
    }
    auto watch = this->watch(name);
    const auto tools = tools_.lock();
    const auto known = tools->find(tool_id);
    if (known == tools->end()) return;
    known->second.is_paused = false;
    known->second.watch.swap(watch);
  });
}

void ToolWatches::end() {
  Tools ended;
  tools_.lock()->swap(ended);
}

}  // namespace brask
