#include "base/process/tools.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/stat.h>

#include <fstream>
#include <set>

#include "base/files/temporary_directory.h"
#include "base/process/run.h"

namespace brask {
namespace {

// A home with a login shell of its own. It is asked once in the life of the process,
// so all tests share it.
class Home {
 public:
  Home() {
    // It says more than it was asked for, and leaves something running.
    add_program("login-shell", "sleep 1 &\nPATH=" + (directory_ / "bin").string() +
                                   ":/no/such/place\necho welcome; eval \"$2\"\n");
    add_program("bin/our-tool", "command -v our-tool\n");
    ::setenv("SHELL", (directory_ / "login-shell").c_str(), 1);
  }

  void add_program(const std::filesystem::path& name, const std::string& script) const {
    std::filesystem::create_directories((directory_ / name).parent_path());
    std::ofstream(directory_ / name) << "#!/bin/sh\n" << script;
    ::chmod((directory_ / name).c_str(), 0700);
  }

  std::filesystem::path operator/(const std::filesystem::path& name) const {
    return directory_ / name;
  }

 private:
  TemporaryDirectory directory_;
};

const Home& home() {
  static const Home home;
  return home;
}

TEST(Tools, AreFoundWhereTheLoginShellFindsThem) {
  const auto found = home() / "bin/our-tool";
  EXPECT_EQ(find_tool("our-tool"), found);
  EXPECT_EQ(find_tool("no-such-tool"), std::nullopt);
  // What a tool starts finds them too.
  EXPECT_EQ(run(tool("our-tool")).text, found.string() + "\n");
  EXPECT_THROW(run({.program = "our-tool"}), std::system_error);
  const auto directories = split_search_path(tool("sh").environment["PATH"]);
  EXPECT_EQ(std::set(directories.begin(), directories.end()).size(), directories.size());
}

}  // namespace
}  // namespace brask
