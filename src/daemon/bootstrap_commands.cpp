#include <unistd.h>

#include <cstdlib>
#include <string>
#include <utility>

#include "base/async/watched.h"
#include "base/text/utf8.h"
#include "daemon/commands.h"
#include "daemon/frames.h"
#include "settings/host_platform.h"

namespace brask {

namespace {

Json home_directory() {
  for (const char* name : {"USERPROFILE", "HOME"}) {
    if (const char* value = std::getenv(name)) return to_utf8(value);
  }
  return nullptr;
}

Json emit_test_event(Call& call) {
  const Json& params = call.raw_params();
  const std::string event(params["event"].text().value_or("brask://daemon-test"));
  call.events().emit(event, params["payload"]);
  return {{"emitted", event}};
}

}  // namespace

void add_bootstrap_commands(Router& router, std::string version, Watched<bool>& ending) {
  router.add("daemon_ping", kImmediate, [](Call&) {
    return Json{{"pong", true}, {"protocolVersion", kProtocolVersion}, {"pid", ::getpid()}};
  });
  router.add("get_app_version", [version = std::move(version)](Call&) { return Json(version); });
  router.add("get_system_info", [](Call&) {
    return Json{{"platform", kPlatform},
                {"arch", kArchitecture},
                {"osVersion", nullptr},
                {"homeDir", home_directory()}};
  });
  router.add("daemon_emit_test_event", emit_test_event);
  router.add("daemon_shutdown", kImmediate, [&ending](Call& call) {
    call.events().emit("brask://daemon-shutdown", {{"reason", "rpc"}});
    ending.set(true);
    return Json{{"shuttingDown", true}};
  });
}

}  // namespace brask
