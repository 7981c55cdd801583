// SparkServices: mini apps that agents make and people use.
#pragma once

#include "base/async/task.h"
#include "base/rpc/router.h"
#include "daemon/lifecycle.h"
#include "daemon/services.h"
#include "sparks/agents/agent_runs.h"
#include "sparks/bridges/spark_ai.h"
#include "sparks/bridges/spark_bus.h"
#include "sparks/bridges/spark_schedules.h"
#include "sparks/bridges/surface_bridge.h"
#include "sparks/commands/picture_in_picture.h"
#include "sparks/store/spark_bundles.h"
#include "sparks/store/spark_databases.h"
#include "sparks/store/spark_store.h"
#include "sparks/workers/spark_workers.h"

namespace brask {

struct SparkServices {
  SparkServices(Services& services, const ItemLedger& items);

  void connect(Router& router, Lifecycle& lifecycle);

  const SparkStore store;
  SparkDatabases databases;
  SparkBundles bundles;
  SparkWorkers workers;
  SparkSchedules schedules;
  SparkBus bus;
  SurfaceBridge surfaces;
  SparkAi ai;
  SparkAgentRuns agents;
  OpenSparkWindow window;  // picture in picture
  Task<> preparing;

 private:
  void prepare() const;
};

}  // namespace brask
