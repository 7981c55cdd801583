/*
 * Sends a table of commands to one router and compares the answers as text. The rows build on each
 * other, since the configuration and the clipboard carry over from one to the next.
 */
#include "desktop/host_commands.h"

#include <gtest/gtest.h>

#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"

namespace brask {
namespace {

TEST(HostCommands, PassOnWhatTheWindowIsToDo) {
  const TemporaryDirectory files;
  const EventBus events(64);
  ConfigStore config(files / "app.json");
  HostControls controls;
  Router router;
  add_host_commands(router, controls, config);
  // The order matters: a read shows what the write before it left. The blank base64 text gives way
  // to the bytes 1 and 2, which read back as "AQI=". The last two rows tell missing data from an
  // empty list.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"set_prevent_sleep_enabled", R"({"enabled": "true"})",
       "Missing 'enabled' boolean parameter"},
      {"get_prevent_sleep_enabled", "{}", "false"},
      {"set_prevent_sleep_enabled", R"({"request": {"enabled": true}})", "null"},
      {"get_prevent_sleep_enabled", "{}", "true"},
      {"get_clipboard_image", "{}", R"({"base64":null,"mimeType":null})"},
      {"write_clipboard_image", R"([137, 80, 300, "x", 78])", "null"},
      {"get_clipboard_image", "{}", R"({"base64":"iVBO","mimeType":"image/png"})"},
      {"write_clipboard_image", R"({"base64": " ", "bytes": [1, 2]})", "null"},
      {"get_clipboard_image", "{}", R"({"base64":"AQI=","mimeType":"image/png"})"},
      {"write_clipboard_image", "{}",
       "write_clipboard_image expects PNG bytes or base64 image data"},
      {"write_clipboard_image", "[]", "write_clipboard_image received an empty image"}};
  for (const auto& [command, params, answer] : cases) {
    // Printing the command and its parameters shows which row failed.
    EXPECT_EQ(answer_of(router, command, params, events), answer) << command << params;
  }
}

}  // namespace
}  // namespace brask
