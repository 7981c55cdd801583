#include "daemon/phones.h"

#include "base/log/log.h"
#include "base/text/filled.h"
#include "base/text/utf8.h"
#include "daemon/register_commands.h"
#include "phones/gateway_commands.h"

namespace brask {

namespace {

SessionForPhones know_session(Services& services, const std::string& session_id) {
  SessionForPhones known;
  try {
    const auto session = services.sessions.find_metadata(session_id);
    if (!session) return known;
    for (const auto& id : {session->workspace_id, session->project_workspace_id}) {
      const auto workspace = id ? services.workspaces.find_workspace_any(*id) : std::nullopt;
      if (workspace && workspace->is_assistant() && !known.assistant) {
        known.assistant = filled(workspace->assistant_id).value_or(workspace->id);
      }
    }
    known.place = "In the chat “" + session->session_name + "”";
    if (const auto path = filled(session->workspace_path)) {
      known.place += ", " + to_utf8(std::filesystem::path(*path).filename().native());
    }
    if (const auto host = filled(session->remote_ssh_host)) known.place += " on " + *host;
  } catch (const Failure& failure) {
    log_warning("phones", "Nobody knows whose session " + session_id + " is: " + failure.what());
  }
  return known;
}

}  // namespace

void Phones::connect(Router& router, Lifecycle& lifecycle) {
  gateway.emplace(
      services.roots.user_root, kVersion, router, services.events,
      [this](const std::string& session_id) { return know_session(services, session_id); });
  gateway->hear_of(services.others);
  add_mobile_gateway_commands(router, *gateway);
  lifecycle.later.push_back({"Phones", [this] { gateway->start(); }});
  lifecycle.stop.push_back({"Phones", [this] { gateway->close(); }});
}

}  // namespace brask
