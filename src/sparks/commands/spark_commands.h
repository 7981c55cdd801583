// The commands about Sparks: those that make, show, change and delete them, and those with which
// their pages reach the rest of the application.
#pragma once

#include <functional>

#include "base/rpc/router.h"
#include "sparks/agents/agent_runs.h"
#include "sparks/bridges/spark_ai.h"
#include "sparks/bridges/spark_bus.h"
#include "sparks/bridges/spark_schedules.h"
#include "sparks/bridges/surface_bridge.h"
#include "sparks/store/spark_bundles.h"
#include "sparks/store/spark_databases.h"
#include "sparks/store/spark_store.h"
#include "sparks/workers/spark_workers.h"

namespace brask {

// `end_all` ends whatever goes on for a Spark that is to be deleted, and may keep files open. It is
// called under the Spark's lock.
void add_spark_commands(Router& router, const SparkStore& store, SparkWorkers& workers,
                        std::function<void(const std::string& id)> end_all);

void add_spark_manage_command(Router& router, const SparkStore& store, SparkWorkers& workers);
void add_spark_draft_command(Router& router, const SparkStore& store, SparkWorkers& workers);
void add_spark_worker_commands(Router& router, const SparkStore& store, SparkWorkers& workers);
void add_spark_storage_commands(Router& router, const SparkStore& store, SparkDatabases& databases);

void add_spark_copy_commands(Router& router, const SparkStore& store, SparkWorkers& workers,
                             SparkBundles& bundles);

void add_spark_bus_commands(Router& router, const SparkStore& store, SparkBus& bus,
                            SparkSchedules& schedules);

// With these the application answers for the pages, and anybody uses the tools of Sparks.
void add_spark_surface_commands(Router& router, SurfaceBridge& surfaces);

void add_spark_ai_command(Router& router, SparkAi& ai);

void add_spark_agent_commands(Router& router, SparkAgentRuns& runs);

}  // namespace brask
