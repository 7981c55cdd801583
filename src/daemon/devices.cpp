/*
 * Joins the relay to other machines with the jobs that run here or there. connect works in a fixed
 * order: the relay is made first, then the remote jobs that refer to it, then the commands that
 * refer to both. Jobs are recovered at the start, and the relay follows among the later steps.
 */
#include "daemon/devices.h"

#include <cstdlib>

#include "base/text/ascii.h"
#include "remote/control/relay_commands.h"

namespace brask {

namespace {

// Restoring is on unless the variable is "1" or "true" in any case: "TRUE" turns it off, while
// "0", "yes" or an empty value leave it on.
bool may_restore_session() {
  const char* off = std::getenv("BRASK_DISABLE_RELAY_AUTO_RESTORE");
  return !off || (std::string_view(off) != "1" && !equal_ignoring_case(off, "true"));
}

}  // namespace

void Devices::connect(Router& router, Lifecycle& lifecycle) {
  services.follow_project.add(jobs);
  relay.emplace(PeerHost{router, services.sessions, services.workspaces, services.config, device,
                         deeds, services.events});
  services.account.set_relay({.sign_out = [this] { return relay->sign_out(); },
                              .is_rejected = [this] { return relay->is_rejected(); }});
  add_remote_connect_commands(router, *relay);
  add_account_device_commands(router, *relay);
  add_peer_commands(router, *relay);
  jobs_elsewhere.emplace(jobs, job_worktrees, services.ssh, *relay, services.events);
  add_dispatch_commands(router,
                        {jobs, jobs_here, *jobs_elsewhere, services.ssh, *relay, services.usage});
  lifecycle.start.push_back({"Jobs", [this] { jobs_here.recover(); }});
  lifecycle.stop.push_back({"Jobs", [this] { jobs_here.close(); }});
  lifecycle.later.push_back({"The relay", [this] { relay->start(may_restore_session()); }});
  lifecycle.stop.push_back({"The relay", [this] { relay->close(); }});
}

}  // namespace brask
