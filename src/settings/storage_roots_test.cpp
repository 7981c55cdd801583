#include "settings/storage_roots.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <map>
#include <string>

namespace brask {
namespace {

TEST(StorageRoots, FollowTheEnvironmentInItsOrder) {
  using Environment = std::map<std::string, std::string>;
  struct Case {
    Environment environment;
    std::string user_root;
    std::string product_home;
  };
  const std::vector<Case> cases = {
      {{{"HOME", "/h"}}, "/h/Library/Application Support/brask", "/h/.brask"},
      {{{"HOME", ""}, {"TMPDIR", "/gone"}}, "/gone/brask", "/gone/brask/.brask"},
      {{{"HOME", "/h"}, {"BRASK_DATA_DIR", ""}, {"MARIVEX_USER_ROOT", "/u"}}, "/u", "/h/.brask"},
      {{{"HOME", "/h"}, {"BRASK_DATA_DIR", "/d"}, {"MARIVEX_USER_ROOT", "/u"}}, "/d", "/h/.brask"},
      {{{"HOME", "/h"}, {"MARIVEX_E2E_HOME", "/e"}, {"MARIVEX_USER_ROOT", "/u"}}, "/u", "/e"},
      {{{"MARIVEX_E2E_HOME", "/e"}, {"MARIVEX_HOME", "/m"}, {"MARIVEX_USER_ROOT", "/u"}},
       "/u",
       "/m"},
      {{{"BRASK_HOME_DIR", "/b"}, {"MARIVEX_HOME", "/m"}, {"MARIVEX_USER_ROOT", "/u"}}, "/u", "/b"},
  };
  for (const auto& [environment, user_root, product_home] : cases) {
    for (const char* name : {"HOME", "TMPDIR", "BRASK_DATA_DIR", "MARIVEX_USER_ROOT",
                             "BRASK_HOME_DIR", "MARIVEX_HOME", "MARIVEX_E2E_HOME"}) {
      ::unsetenv(name);
    }
    for (const auto& [name, value] : environment) ::setenv(name.c_str(), value.c_str(), 1);
    const auto roots = StorageRoots::from_env();
    EXPECT_EQ(roots.user_root, user_root);
    EXPECT_EQ(roots.user_data_dir, user_root + "/data");
    EXPECT_EQ(roots.product_home_dir, product_home);

    export_storage_roots(roots);
    const auto given = environment.find("MARIVEX_USER_ROOT");
    EXPECT_EQ(std::getenv("MARIVEX_USER_ROOT"),
              given == environment.end() ? user_root : given->second);
  }
}

}  // namespace
}  // namespace brask
