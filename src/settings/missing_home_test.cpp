/*
 * Runs the repair of the environment against a real temporary directory and the real account of
 * root. One test gives the directory for those without a home first to root and then to another
 * user, and looks at which storage root results. The other has TMPDIR lead first nowhere and then
 * to a place that exists. Both change variables of the whole process and restore them from a copy
 * taken at the start.
 */
#include "settings/missing_home.h"

#include <gtest/gtest.h>
#include <pwd.h>
#include <unistd.h>

#include <cstdlib>

#include "base/files/temporary_directory.h"
#include "base/process/environment.h"
#include "settings/storage_roots.h"

namespace brask {
namespace {

// Anybody may write to the directory for temporary files.
TEST(MissingHome, IsNeverThatOfSomebodyElse) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can give a directory away";
  const Environment before = own_environment();
  const TemporaryDirectory files;
  const std::filesystem::path home = ::getpwuid(0)->pw_dir;
  const auto at_home = home / "Library/Application Support/brask";
  for (const bool is_own : {true, false}) {
    // The first round leaves HOME set, and with it provide_home would return at once in the
    // second.
    for (const char* name : {"HOME", "BRASK_DATA_DIR", "MARIVEX_USER_ROOT", "BRASK_HOME_DIR",
                             "MARIVEX_HOME", "MARIVEX_E2E_HOME"}) {
      ::unsetenv(name);
    }
    ::setenv("TMPDIR", files.path().c_str(), 1);
    std::filesystem::create_directories(files / "brask");
    // The id 65534 isn't that of root, so in the second round the directory fails the test for its
    // owner.
    ASSERT_EQ(::chown((files / "brask").c_str(), is_own ? 0 : 65534, 0), 0);
    provide_home();
    EXPECT_EQ(std::getenv("HOME"), home);
    // What the user has there already isn't lost, unless he has begun anew at home.
    const bool stays = is_own && !std::filesystem::exists(at_home);
    // When the data stay, provide_home has set MARIVEX_USER_ROOT to the old place, and from_env
    // follows it.
    EXPECT_EQ(StorageRoots::from_env().user_root, stays ? files / "brask" : at_home);
  }
  for (const char* name : {"HOME", "TMPDIR", "MARIVEX_USER_ROOT", "MARIVEX_HOME"}) {
    const auto had = before.find(name);
    // What wasn't set before is removed, since an empty value isn't the same as none.
    had == before.end() ? ::unsetenv(name) : ::setenv(name, had->second.c_str(), 1);
  }
}

// Nothing is at /proc/none, so the first call unsets TMPDIR and a directory can be made at the
// default place. The second call meets a directory that can be written to and has to leave the
// variable alone.
TEST(TemporaryDirectory, IsElsewhereWhenItsPlaceIsGone) {
  const Environment before = own_environment();
  ::setenv("TMPDIR", "/proc/none", 1);
  forget_lost_temporary_directory();
  const TemporaryDirectory files;
  ::setenv("TMPDIR", files.path().c_str(), 1);
  forget_lost_temporary_directory();
  EXPECT_EQ(std::filesystem::temp_directory_path(), files.path());
  const auto had = before.find("TMPDIR");
  had == before.end() ? ::unsetenv("TMPDIR") : ::setenv("TMPDIR", had->second.c_str(), 1);
}

}  // namespace
}  // namespace brask
