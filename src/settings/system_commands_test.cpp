#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"
#include "settings/commands.h"
#include "settings/storage_roots.h"

namespace brask {
namespace {

// The family with an empty place for managed runtimes.
class SystemCommandsTest : public testing::Test {
 protected:
  SystemCommandsTest() {
    add_system_commands(router_, StorageRoots::from_user_root(files_.path()));
  }

  std::string call(const std::string& method, const std::string& params) {
    return answer_of(router_, method, params, events_);
  }

  const TemporaryDirectory files_;
  const EventBus events_{0};
  Router router_;
};

TEST_F(SystemCommandsTest, RunsAProgramWithWhatTheRequestSays) {
  const std::vector<std::pair<std::string, std::string>> cases = {
      {R"({"command":" sh ","args":["-c","echo $A; pwd; echo no >&2; exit 3"],"cwd":"/",)"
       R"("env":[{"key":"A","value":"1"},{"key":"A","value":"2"}]})",
       R"({"exitCode":3,"stderr":"no\n","stdout":"2\n/\n","success":false})"},
      {R"({"request":{"command":"printf","args":["\\377"]}})",
       R"({"exitCode":0,"stderr":"","stdout":"�","success":true})"},
      {R"({"command":"sh","args":["-c","kill -9 $$"]})",
       R"({"exitCode":-1,"stderr":"","stdout":"","success":false})"},
      {R"({"command":"  "})", "Command must not be empty"},
      {R"({"command":"no-such-program"})",
       "Failed to execute command 'no-such-program': No such file or directory"},
      {R"({"command":"ls","args":"-l"})",
       R"(Invalid run_system_command request: invalid type: string "-l", expected a sequence)"},
      {"{}", "Invalid run_system_command request: missing field `command`"},
  };
  for (const auto& [params, answer] : cases) {
    EXPECT_EQ(call("run_system_command", params), answer) << params;
  }
}

TEST_F(SystemCommandsTest, SaysWhenItLeavesOutputOut) {
  const auto output = [&](const std::string& size) {
    return call("run_system_command",
                R"({"command":"sh","args":["-c","yes | head -c )" + size + R"("]})");
  };
  constexpr auto kNote = "The rest of the output was left out";
  EXPECT_THAT(output("4194304"), testing::Not(testing::HasSubstr(kNote)));
  EXPECT_THAT(output("4194305"), testing::HasSubstr(kNote));
}

TEST_F(SystemCommandsTest, FindsPrograms) {
  EXPECT_EQ(call("check_command_exists", R"({"command":" /bin/sh "})"),
            R"({"exists":true,"path":"/bin/sh"})");
  EXPECT_EQ(call("check_command_exists", R"({"command":" "})"), R"({"exists":false,"path":null})");
  EXPECT_EQ(call("check_command_exists", "null"), "Missing 'command' parameter");
  EXPECT_THAT(
      call("check_commands_exist", R"({"commands":["sh","nope"]})"),
      testing::MatchesRegex(
          R"(.."sh",."exists":true,"path":"/[a-z/]*/sh"..,."nope",."exists":false,"path":null...)"));
  EXPECT_EQ(call("check_commands_exist", R"({"commands":["sh",1]})"),
            "All entries in 'commands' must be strings");
}

TEST_F(SystemCommandsTest, RunsWhatItFinds) {
  const auto program = files_ / ".local/bin/only-here";
  std::filesystem::create_directories(program.parent_path());
  std::ofstream(program) << "#!/bin/sh\necho here";
  std::filesystem::permissions(program, std::filesystem::perms(0700));
  ::setenv("HOME", files_.path().c_str(), 1);
  EXPECT_THAT(call("check_command_exists", R"({"command":"only-here"})"),
              testing::HasSubstr("\"exists\":true"));
  EXPECT_THAT(call("run_system_command", R"({"command":"only-here"})"),
              testing::HasSubstr("\"stdout\":\"here\\n\""));
}

TEST_F(SystemCommandsTest, FallsBackToManagedRuntimes) {
  const auto office = files_ / "runtimes/office/current/program";
  std::filesystem::create_directories(office);
  std::ofstream(office / "soffice") << "#!/bin/sh\n";
  EXPECT_EQ(call("get_runtime_capabilities", R"({"commands":["SOFFICE","./soffice"]})"),
            R"([{"available":true,"command":"SOFFICE","resolvedPath":")" +
                (office / "soffice").string() +
                R"(","source":"managed"},)"
                R"({"available":false,"command":"./soffice","resolvedPath":null,"source":null}])");
  EXPECT_EQ(parse_json(call("get_runtime_capabilities", "null")).array()->size(), 8u);
}

}  // namespace
}  // namespace brask
