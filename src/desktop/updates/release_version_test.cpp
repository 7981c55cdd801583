#include "desktop/updates/release_version.h"

#include <gtest/gtest.h>

#include "desktop/updates/release_choice.h"
#include "desktop/updates/staged_update.h"

namespace brask {
namespace {

TEST(ReleaseTag, AreInOrder) {
  const char* const rising[] = {"1.2.3-1",      "1.2.3-1.x",     "v1.2.3-alpha", "1.2.3-ALPHA.1",
                                "1.2.3-beta.2", "1.2.3-beta-10", " V1.2.3+7 ",   "1.10.0"};
  for (std::size_t at = 1; at < std::size(rising); ++at) {
    EXPECT_LT(*parse_release_tag(rising[at - 1]), *parse_release_tag(rising[at]));
    EXPECT_TRUE(is_newer_release_tag(rising[at - 1], rising[at]));
    EXPECT_FALSE(is_newer_release_tag(rising[at], rising[at - 1]));
  }
  EXPECT_TRUE(*parse_release_tag("1.4.0-RC..1+b") == *parse_release_tag("v1.4.0-rc-1"));
  for (const char* text : {"", "vv1.2.3", "1.2", "1.2.3.4", "1.2.x", "1.2.-3", "1..3", "nightly",
                           "1.2.99999999999999999999"}) {
    EXPECT_FALSE(parse_release_tag(text)) << text;
  }
  EXPECT_FALSE(is_newer_release_tag("v1.4.0", "V1.4.0"));
  EXPECT_TRUE(is_newer_release_tag("v1.4.0", "nightly"));
  EXPECT_TRUE(is_newer_release_tag("", "x"));
  EXPECT_FALSE(is_newer_release_tag("x", " "));
}

TEST(ReleaseChoice, PrefersThePackageForThisMachine) {
  const HostMachine linux = {"linux", "aarch64"};
  EXPECT_TRUE(is_package_for("brask-electron-linux-arm64-20250131-7.AppImage", linux));
  EXPECT_TRUE(is_package_for("brask-1.6.0-arm64.appimage", linux));
  EXPECT_FALSE(is_package_for("brask-electron-linux-x64-1.6.0.AppImage", linux));
  EXPECT_FALSE(is_package_for("brask-1.6.0-arm64.dmg", linux));

  const std::string word = kHostMachine.processor == "x86_64" ? "x64" : "arm64";
  const std::string own = "brask-electron-linux-" + word + "-1.6.0.AppImage";
  const std::string usual = "brask-electron-mac-x64-1.6.0.dmg";
  const auto choose = [](const std::vector<std::string>& names) {
    Release release{.tag = "v1.6.0"};
    for (const std::string& name : names) release.assets.push_back({.name = name});
    const auto chosen = choose_release({release});
    return chosen ? chosen->asset_name : "";
  };
  EXPECT_EQ(choose({own, usual}), own);
  EXPECT_EQ(choose({usual, "other.zip"}), usual);
}

TEST(ReleaseChoice, KnowsTheOwnPackages) {
  for (const char* name : {"brask-electron-mac-x64-1.6.0.dmg", "Brask-1.6.0-beta.2-X64.DMG",
                           "brask-electron-mac-x64-20250131-7.dmg"}) {
    EXPECT_TRUE(is_own_package(name)) << name;
  }
  for (const char* name :
       {"brask-20250131-7-x64.dmg", "brask-electron-mac-arm64-1.6.0.dmg", "brask-1.6.0-x64.zip",
        "brask-electron-mac-x64.dmg", "brask-1.6-x64.dmg", "other-1.6.0-x64.dmg", ".dmg"}) {
    EXPECT_FALSE(is_own_package(name)) << name;
  }
}

TEST(StagedUpdate, TrustsOnlyOneChecksum) {
  const std::string a(64, 'A'), b(64, 'b');
  const std::tuple<std::string, std::optional<std::string>> cases[] = {
      {"\uFEFF\r\n" + a + "  *App.DMG\r\n" + b + " other\r\n", std::string(64, 'a')},
      {a + " app.dmg\n" + std::string(64, 'a') + "\tapp.dmg", std::string(64, 'a')},
      {a + " app.dmg\n" + b + " app.dmg", std::nullopt},
      {std::string(63, 'a') + " app.dmg\n" + a + " app.dmg", std::nullopt},
      {a + "\n" + a + " x/app.dmg", std::nullopt}};
  for (const auto& [text, digest] : cases)
    EXPECT_EQ(find_checksum(text, "app.dmg"), digest) << text;
}

}  // namespace
}  // namespace brask
