#include "settings/ssh_connection_id.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace brask {
namespace {

TEST(SshConnectionId, TellsThePortsOfAHostApart) {
  const std::vector<std::pair<std::string, std::optional<std::string>>> cases = {
      {"ssh-dev@buildbox#2222", "2222"},
      {" ssh-user@devbox#2222~1-abc ", "2222~1"},
      {"ssh-dev@buildbox#0022", "0022"},
      {"workspace-host-ssh-dev%40buildbox%232222~1-extra", "2222~1"},
      {"workspace-host-ssh-dev%40buildbox%232222%", std::nullopt},
      {"workspace-host-ssh-dev%40buildbox%232222-%4", std::nullopt},
      {"workspace-host-ssh-dev%40buildbox%232222-%ff", std::nullopt},
      {"ssh-dev@buildbox", std::nullopt},
      {"ssh-dev#22", std::nullopt},
      {"dev@buildbox#22", std::nullopt},
      {"ssh-dev@buildbox#70000", std::nullopt},
      {"ssh-dev@buildbox#+22", std::nullopt},
      {"ssh-dev@buildbox#", std::nullopt},
      {"ssh-dev@buildbox#22~", std::nullopt},
      {"ssh-dev@buildbox#22~x", std::nullopt},
      {"ssh-dev@buildbox#~1", std::nullopt},
  };
  for (const auto& [id, scope] : cases) {
    EXPECT_EQ(ssh_connection_id_port_scope(id), scope) << id;
    EXPECT_EQ(ssh_workspace_identity_host(" Box ", id), scope ? "Box#" + *scope : " Box ") << id;
  }
}

}  // namespace
}  // namespace brask
