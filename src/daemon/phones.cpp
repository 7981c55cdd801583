#include "daemon/phones.h"

#include "base/log/log.h"
#include "base/text/filled.h"
#include "daemon/register_commands.h"
#include "phones/gateway_commands.h"

namespace brask {

namespace {

// The assistant of a session, by the id under which phones know him.
std::optional<std::string> assistant_of(Services& services, const std::string& session_id) {
  try {
    const auto session = services.sessions.find_metadata(session_id);
    if (!session) return std::nullopt;
    for (const auto& id : {session->workspace_id, session->project_workspace_id}) {
      const auto workspace = id ? services.workspaces.find_workspace_any(*id) : std::nullopt;
      if (workspace && workspace->is_assistant()) {
        return filled(workspace->assistant_id).value_or(workspace->id);
      }
    }
  } catch (const Failure& failure) {
    log_warning("phones", "Nobody knows whose session " + session_id + " is: " + failure.what());
  }
  return std::nullopt;
}

}  // namespace

void Phones::connect(Router& router, Lifecycle& lifecycle) {
  gateway.emplace(
      services.roots.user_root, kVersion, router, services.events,
      [this](const std::string& session_id) { return assistant_of(services, session_id); });
  gateway->hear_of(services.others);
  add_mobile_gateway_commands(router, *gateway);
  lifecycle.later.push_back({"Phones", [this] { gateway->start(); }});
  lifecycle.stop.push_back({"Phones", [this] { gateway->close(); }});
}

}  // namespace brask
