// Ids of saved SSH connections: "ssh-USER@HOST", and behind it "#PORT", "#PORT~NUMBER"
// or ":PORT". One that begins with "workspace-host-" holds such an id in percent-encoding.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace brask {

// What stands behind the "#", such as "2222" or "2222~1".
std::optional<std::string> ssh_connection_id_port_scope(std::string_view id);

// The host that a workspace belongs to. Two ports of one machine may lead to two
// systems, so a port scope in the connection's id becomes part of it: "devbox#2222".
std::string ssh_workspace_identity_host(std::string_view host,
                                        std::optional<std::string_view> connection_id);

}  // namespace brask
