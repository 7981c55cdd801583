// The commands with which the pages of Sparks reach the rest of the application.
#pragma once

#include "base/rpc/router.h"
#include "sparks/bridges/spark_bus.h"
#include "sparks/bridges/spark_schedules.h"
#include "sparks/store/spark_store.h"

namespace brask {

void add_spark_bus_commands(Router& router, const SparkStore& store, SparkBus& bus,
                            SparkSchedules& schedules);

}  // namespace brask
