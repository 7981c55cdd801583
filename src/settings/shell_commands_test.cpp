#include <gtest/gtest.h>

#include <fstream>

#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"
#include "settings/commands.h"
#include "settings/storage_roots.h"

namespace brask {
namespace {

class ShellCommandsTest : public testing::Test {
 protected:
  ShellCommandsTest() {
    add_shell_commands(router_, StorageRoots::from_user_root(files_.path()), "1.2.0");
  }

  // The answer and the event, or the failure.
  std::string call(const std::string& method, const std::string& params) {
    auto heard = events_.subscribe();
    const std::string answer = answer_of(router_, method, params, events_);
    const auto event = heard.try_take();
    if (!event) return answer;
    const HostEvent& heard_one = *std::get<0>(*event);
    return answer + " " + heard_one.name + " " + write_json(heard_one.payload);
  }

  const TemporaryDirectory files_;
  const EventBus events_{64};
  Router router_;
};

TEST_F(ShellCommandsTest, PassesCheckedRequestsOn) {
  std::filesystem::create_directory(files_ / "d.html");
  std::ofstream(files_ / "a.HTM");
  const std::string root = files_.path().string();
  const std::vector<std::array<std::string, 3>> cases = {
      {"open_html_file_in_browser", R"({"path":")" + root + R"(/a.HTM"})",
       R"(null brask://open-html-file {"path":")" + root + R"(/a.HTM"})"},
      {"open_html_file_in_browser", R"({"path":")" + root + R"(/d.html"})",
       "HTML path is not a file"},
      {"open_html_file_in_browser", R"({"path":"/no/such.html"})",
       "Failed to read HTML file metadata: No such file or directory"},
      {"open_html_file_in_browser", R"({"path":"/etc/passwd"})",
       "Only HTML files can be opened in the browser"},
      {"set_macos_edit_menu_mode", R"({"mode":"Renderer"})",
       "Unsupported edit menu mode: 'Renderer'"},
      {"send_system_notification", R"({"request":{"title":"T","body":7}})",
       R"(null brask://system-notification {"body":null,"title":"T"})"},
      {"set_tray_unread_count", R"({"count":4294967295})",
       R"(null brask://tray-unread-count {"count":4294967295})"},
      {"set_tray_unread_count", R"({"count":4294967296})", "Tray unread 'count' exceeds u32::MAX"},
      {"set_tray_unread_count", R"({"count":2.5})", "Missing numeric 'count' parameter"},
      {"quit_app", "null", "null brask://app-quit {}"},
      {"update_app_status", R"({"status":" Running "})",
       R"(null app://status-changed {"hasError":false,"isInitialized":true})"},
      {"update_app_status", R"({"status":"Crashed"})", "Unsupported app status string: 'crashed'"},
      {"update_app_status", R"({"status":{"isInitialized":true}})",
       "Invalid 'status' parameter: missing field `hasError`"},
  };
  for (const auto& [method, params, outcome] : cases) {
    EXPECT_EQ(call(method, params), outcome) << method << params;
  }
}

TEST_F(ShellCommandsTest, TheWindowIsMaximizedAgainAfterFullscreen) {
  const std::pair<const char*, const char*> steps[] = {
      {"toggle_maximize", R"({"isMaximized":true})"},
      {"", R"({"isFullscreen":true,"isMaximized":false})"},
      {"get_state", R"({"isMaximized":false})"},
      {"", R"({"isFullscreen":false,"isMaximized":true})"},
      {"minimize", R"({"isMaximized":true})"},
  };
  for (const auto& [action, answer] : steps) {
    const std::string method = *action ? "startup_window_control" : "toggle_main_window_fullscreen";
    EXPECT_TRUE(call(method, write_json({{"action", action}})).starts_with(answer)) << action;
  }
}

}  // namespace
}  // namespace brask
