// The commands that make, show, change and delete Sparks.
#pragma once

#include <functional>

#include "base/rpc/router.h"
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

}  // namespace brask
