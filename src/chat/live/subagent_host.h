// What the agents that help others have here: models, a place for each, and an audience.
#pragma once

#include "agent/subagents/subagents.h"
#include "base/rpc/event_bus.h"
#include "chat/live/running_helpers.h"
#include "models/catalog/model_catalog.h"
#include "sessions/events/journal_directory.h"
#include "sessions/usage/token_usage.h"
#include "settings/config/config_store.h"

namespace brask {

// All have to outlive what it is given to.
SubagentHost subagent_host(const ConfigStore& settings, const DaemonModelCatalog& models,
                           KernelJournalDirectory& journals, RunningHelpers& running,
                           TokenUsage& usage, const EventBus& events);

}  // namespace brask
