#include "daemon/sparks.h"

#include <set>

#include "base/async/wait.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "settings/earlier_layouts.h"
#include "sparks/bridges/spark_tools.h"
#include "sparks/built_ins/built_ins.h"
#include "sparks/commands/slide_page.h"
#include "sparks/commands/spark_commands.h"

namespace brask {

SparkServices::SparkServices(Services& services, const ItemLedger& items)
    : store(settle_sparks(services.roots)),
      bundles(store),
      workers(store, services.events),
      schedules(store, workers, services.events),
      bus(store, schedules, items, services.workspaces, services.events),
      surfaces(store, services.events),
      ai(store, services.config, services.models, services.events),
      // Some versions have put sessions among the data.
      agents(store,
             {services.roots.user_root / "spark-agent-sessions",
              services.roots.user_data_dir / "spark-agent-sessions"},
             services.config, services.models, services.usage, services.events) {
  services.follow_project.add(store);
  services.session_parts.extensions.push_back(
      [this, &events = services.events] { return spark_tools(store, surfaces, events); });
}

// What may take its time once the daemon runs. Where the disk is full it goes on as soon as there
// is room.
void SparkServices::prepare() const {
  bundles.tidy();
  std::set<std::string_view> missing;
  do {
    if (!missing.empty()) sleep_for(std::chrono::minutes(1));
    for (const BuiltInSpark& built_in : built_in_sparks()) {
      try {
        install_built_in(store, built_in);
        missing.erase(built_in.id);
      } catch (const std::exception& error) {
        if (!missing.insert(built_in.id).second) continue;
        log_warning("sparks",
                    fill_in("seed builtin spark '{}' failed: {}", built_in.id, error.what()));
      }
    }
  } while (!missing.empty());
}

void SparkServices::connect(Router& router, Lifecycle& lifecycle) {
  add_spark_commands(router, store, workers, [this](const std::string& id) {
    ai.cancel_all(id);
    agents.forget(id);
    bus.forget(id);
    databases.close(store.directory(id));
  });
  add_spark_manage_command(router, store, workers);
  add_spark_draft_command(router, store, workers);
  add_spark_worker_commands(router, store, workers);
  add_spark_storage_commands(router, store, databases);
  add_spark_copy_commands(router, store, workers, bundles);
  add_spark_bus_commands(router, store, bus, schedules);
  add_spark_surface_commands(router, surfaces);
  add_spark_ai_command(router, ai);
  add_spark_agent_commands(router, agents);
  add_picture_in_picture_commands(router, window);
  add_slide_page_command(router);
  lifecycle.last_requests.push_back([this] { workers.take_no_more(); });
  lifecycle.stop.push_back({"The workers of Sparks", [this] { workers.close(); }});
  lifecycle.stop.push_back({"Agents of Sparks", [this] { agents.close(); }});
  lifecycle.stop.push_back({"Answers of models to Sparks", [this] { ai.close(); }});
  lifecycle.later.push_back({"The bus of Sparks", [this] {
                               bus.start();
                               schedules.start();
                               preparing = spawn([this] { prepare(); });
                             }});
  lifecycle.stop.push_back({"The bus of Sparks", [this] {
                              preparing = {};
                              surfaces.mark_ready(false);
                              schedules.stop();
                              bus.stop();
                            }});
}

}  // namespace brask
