#include "remote/peer_host_policy.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(PeerHostPolicy, EveryHostServesWhatItCan) {
  using enum PeerHostVerdict::Kind;
  struct Case {
    const char* command;
    PeerHostVerdict::Kind on_desktop, on_command_line;
  };
  const Case cases[] = {
      {"", empty_name, empty_name},
      {"get_config", dispatch, dispatch},
      {"git_commit", dispatch, unsupported},
      {"get_workspace_info", unsupported, dispatch},
      {"account_login", controller_only, controller_only},
      {"peer_mode_ping", peer_control, peer_control},
      {"gen_ui_provider_call", retired, retired},
      {"lsp_start", retired, retired},
      {"lsp", unregistered, unregistered},
      {"Get_config", unregistered, unregistered},
  };
  for (const auto& [command, on_desktop, on_command_line] : cases) {
    EXPECT_EQ(peer_host_verdict(command, PeerHostKind::desktop).kind, on_desktop) << command;
    EXPECT_EQ(peer_host_verdict(command, PeerHostKind::command_line).kind, on_command_line)
        << command;
  }
  EXPECT_EQ(peer_host_verdict("ssh_connect", PeerHostKind::command_line).reason,
            "the CLI peer host does not run this desktop IDE surface");
}

}  // namespace
}  // namespace brask
