#include "terminals/shells.h"

#include <gmock/gmock.h>
#include <stdlib.h>

#include <fstream>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

// A machine with shells of the test's own, before those that it really has.
class ShellsTest : public testing::Test {
 protected:
  ShellsTest() {
    for (const char* name : {"one/fish", "one/nu", "two/pwsh"}) {
      fs::create_directories((files_ / name).parent_path());
      std::ofstream(files_ / name) << "#!/bin/sh\n";
      fs::permissions(files_ / name, fs::perms::owner_all);
    }
    fs::create_symlink(files_ / "one/fish", files_ / "two/fish");
    std::ofstream(files_ / "two/csh");  // no program
    ::setenv("SHELL", (files_ / "one/nu").c_str(), 1);
    ::setenv("PATH", (files_ / "one:").string().append(files_ / "two").c_str(), 1);
  }
  ~ShellsTest() override {
    ::setenv("PATH", path_.c_str(), 1);
    ::unsetenv("SHELL");
  }

  const std::string path_ = ::getenv("PATH");
  const TemporaryDirectory files_;
};

TEST_F(ShellsTest, FindsEachOnce) {
  const auto shells = detect_available_shells();
  EXPECT_EQ(shells.front().type.wire_name(), "nu");
  EXPECT_STREQ(shells.front().source, "env");
  EXPECT_THAT(shells.front().id, testing::MatchesRegex("nu-[0-9a-f]{16}"));
  std::map<std::string, int> count;  // by program, and by kind
  for (const auto& shell : shells) {
    ++count[shell.path];
    ++count[shell.type.wire_name()];
  }
  EXPECT_EQ(count[files_ / "one/fish"], 1);
  EXPECT_EQ(count[files_ / "two/fish"], 0);
  EXPECT_EQ(count[files_ / "two/pwsh"], 1);
  EXPECT_GE(count["Sh"] + count["Bash"], 1);
}

TEST_F(ShellsTest, ResolvesWhatIsAskedFor) {
  const std::string fish = files_ / "one/fish";
  const std::string pwsh_id = [] {
    for (const auto& shell : detect_available_shells()) {
      if (shell.type.wire_name() == "PowerShellCore") return shell.id;
    }
    return std::string();
  }();
  const struct {
    std::optional<std::string> id, name;
    std::string type, path;
  } found[] = {
      {{}, {}, "nu", files_ / "one/nu"},
      {" ", " FISH ", "Fish", fish},
      {" " + pwsh_id + " ", "fish", "PowerShellCore", files_ / "two/pwsh"},
      {{}, "powershell7", "PowerShellCore", files_ / "two/pwsh"},
      {{}, fish, "Fish", fish},
  };
  for (const auto& it : found) {
    const Shell shell = resolve_shell(it.id, it.name);
    EXPECT_EQ(shell.type.wire_name(), it.type);
    EXPECT_EQ(shell.path, it.path);
  }
  const struct {
    std::optional<std::string> id, name;
    std::string failure;
  } failures[] = {
      {" x ", "fish", "Unknown terminal shell ID 'x'"},
      {{}, "PowerShell 7", "Unsupported shell type 'PowerShell 7'"},
      {{}, "/no/bash", "Unsupported shell type '/no/bash'"},
      {{}, "cmd.exe", "Requested shell 'Command Prompt' is not available on this system"},
  };
  for (const auto& it : failures) {
    EXPECT_EQ(failure_of([&] { resolve_shell(it.id, it.name); }), it.failure);
  }
}

TEST_F(ShellsTest, FollowsPlainChangesOfTheDirectory) {
  const fs::path root = fs::canonical(files_.path());
  fs::create_directory(root / "a b");
  const std::pair<const char*, std::optional<std::string>> cases[] = {
      {" cd one ", root / "one"},
      {"cd\t\"a b\"", root / "a b"},
      {"cd 'a b'", root / "a b"},
      {"cd one/..", root},
      {"cd /", "/"},
      {"cd", {}},
      {"cdx one", {}},
      {"cd missing", {}},
      {"cd one && ls", {}},
      {"cd $HOME", {}},
      {"cd ~/one", {}},
      {"cd -", {}},
  };
  for (const auto& [command, expected] : cases) {
    EXPECT_EQ(maybe_resolve_simple_cd(root, command), expected) << command;
  }
}

}  // namespace
}  // namespace brask
