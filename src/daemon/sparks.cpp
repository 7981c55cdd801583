#include "daemon/sparks.h"

#include "settings/workspace_directories.h"
#include "sparks/commands/spark_commands.h"

namespace brask {

SparkServices::SparkServices(Services& services)
    : store(sparks_dir(services.roots)), workers(store, services.events) {}

void SparkServices::connect(Router& router, Lifecycle& lifecycle) {
  add_spark_commands(router, store, workers,
                     [this](const std::string& id) { databases.close(store.directory(id)); });
  add_spark_manage_command(router, store, workers);
  add_spark_draft_command(router, store, workers);
  add_spark_worker_commands(router, store, workers);
  add_spark_storage_commands(router, store, databases);
  lifecycle.stop.push_back({"The workers of Sparks", [this] { workers.close(); }});
}

}  // namespace brask
