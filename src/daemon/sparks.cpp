#include "daemon/sparks.h"

#include "settings/workspace_directories.h"
#include "sparks/commands/bridge_commands.h"
#include "sparks/commands/spark_commands.h"

namespace brask {

SparkServices::SparkServices(Services& services, const ItemLedger& items)
    : store(sparks_dir(services.roots)),
      workers(store, services.events),
      schedules(store, workers, services.events),
      bus(store, schedules, items, services.workspaces, services.events) {}

void SparkServices::connect(Router& router, Lifecycle& lifecycle) {
  add_spark_commands(router, store, workers, [this](const std::string& id) {
    bus.forget(id);
    databases.close(store.directory(id));
  });
  add_spark_manage_command(router, store, workers);
  add_spark_draft_command(router, store, workers);
  add_spark_worker_commands(router, store, workers);
  add_spark_storage_commands(router, store, databases);
  add_spark_bus_commands(router, store, bus, schedules);
  lifecycle.stop.push_back({"The workers of Sparks", [this] { workers.close(); }});
  lifecycle.start.push_back({"The bus of Sparks", [this] {
                               bus.start();
                               schedules.start();
                             }});
  lifecycle.stop.push_back({"The bus of Sparks", [this] {
                              schedules.stop();
                              bus.stop();
                            }});
}

}  // namespace brask
