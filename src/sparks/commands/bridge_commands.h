// The commands with which the pages of Sparks reach the rest of the application.
#pragma once

#include "base/rpc/router.h"
#include "sparks/agents/agent_runs.h"
#include "sparks/bridges/spark_ai.h"
#include "sparks/bridges/spark_bus.h"
#include "sparks/bridges/spark_schedules.h"
#include "sparks/bridges/surface_bridge.h"
#include "sparks/store/spark_store.h"

namespace brask {

void add_spark_bus_commands(Router& router, const SparkStore& store, SparkBus& bus,
                            SparkSchedules& schedules);

// With these the application answers for the pages, and anybody uses the tools of Sparks.
void add_spark_surface_commands(Router& router, SurfaceBridge& surfaces);

void add_spark_ai_command(Router& router, SparkAi& ai);

void add_spark_agent_commands(Router& router, SparkAgentRuns& runs);

}  // namespace brask
