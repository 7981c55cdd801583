// brask-corvale: our own small agent, for any program that speaks the Agent Client Protocol.

#include <signal.h>
#include <unistd.h>

#include <cstdio>
#include <exception>
#include <string>

#include "base/log/log.h"
#include "base/process/stop_signals.h"
#include "external_agents/corvale/corvale_server.h"
#include "settings/half_written_records.h"
#include "settings/missing_home.h"
#include "settings/secret_places.h"
#include "settings/storage_roots.h"

namespace brask {
namespace {

int run_corvale() {
  // A client that closes its end makes writes fail instead of killing the agent.
  ::signal(SIGPIPE, SIG_IGN);
  // So does a file that grows beyond the limit for its size.
  ::signal(SIGXFSZ, SIG_IGN);
  provide_home();
  const auto roots = StorageRoots::from_env();
  export_storage_roots(roots);
  record_half_written(roots);
  keep_trust_at(roots);
  const ConfigStore settings(config_path(roots));
  const PublicCatalogService known(roots.user_root / "cache" / "models-dev" / "catalog.json");
  const DaemonModelCatalog models(settings, known);
  const StoredRules rules(roots, settings);
  MemoryEngine memory(roots);
  const CorvaleHost host{models, settings, rules.all, memory,
                         roots.user_data_dir / "corvale" / "sessions"};
  const StopSignals stop;
  const auto serving = spawn([&] {
    serve_corvale(host, Descriptor(::dup(STDIN_FILENO)), Descriptor(::dup(STDOUT_FILENO)));
  });
  wait_any(serving.end(), stop);
  return 0;
}

}  // namespace
}  // namespace brask

int main(int count, char** arguments) {
  // "acp" is the only way to use it, and may be left out.
  if (count > 2 || (count == 2 && std::string(arguments[1]) != "acp")) {
    std::fputs("Usage: brask-corvale [acp]\n", stderr);
    return 2;
  }
  try {
    return brask::run_corvale();
  } catch (const std::exception& error) {
    brask::log_line(error.what());
    return 1;
  }
}
