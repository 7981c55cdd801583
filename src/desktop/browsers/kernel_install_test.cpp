#include "desktop/browsers/kernel_install.h"

#include <fcntl.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/failure_of.h"
#include "base/files/archives/pack.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/net/test_server.h"
#include "desktop/browsers/fingerprint_browsers.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

class KernelInstallTest : public testing::Test {
 protected:
  KernelInstallTest() {
    ::setenv("BRASK_BROWSER_RELEASES_API", server_.url().c_str(), 1);
    pack("#!/bin/sh\n", 0777);
  }

  void pack(std::string_view program, mode_t mode) {
    fs::create_directories(files_ / "package/browser");
    replace_file(files_ / "package/browser/camoufox", program, {.mode = mode});
    const Descriptor zip(::open((files_ / "zip").c_str(), O_CREAT | O_TRUNC | O_WRONLY, 0600));
    pack_zip(files_ / "package", zip.get());
    package_ = *read_file(files_ / "zip");
  }

  // Publishes a release whose package has that digest.
  void publish(const std::string& tag, const std::string& digest) {
    const Json package = {
        {"name", "camoufox-1-lin." + std::string(kHostMachine.processor) + ".zip"},
        {"browser_download_url", server_.url("/package")},
        {"digest", "sha256:" + digest}};
    Json other = package;
    other.set("name", "camoufox-1-mac.arm64.zip");
    other.set("browser_download_url", server_.url("/none"));
    *feed_.lock() =
        write_json(JsonArray{{{"tag_name", tag}, {"assets", JsonArray{other, package}}}});
  }
  std::string install() {
    return failure_of([&] { browsers_.install_kernel({}, events_); });
  }
  std::vector<std::string> installed() const {
    std::vector<std::string> names;
    for (const auto& entry : fs::directory_iterator(files_ / "data/runtimes/camoufox")) {
      names.push_back(entry.path().filename());
    }
    return names;
  }

  const TemporaryDirectory files_;
  std::string package_;
  Guarded<std::string> feed_;
  TestServer server_{[this](auto& connection) {
    for (std::string request; !(request = connection.request()).empty();) {
      const bool is_package = request.starts_with("GET /package ");
      const std::string page = is_package ? package_ : std::string(*feed_.lock());
      connection.answer(page);
    }
  }};
  const EventBus events_{256};
  ConfigStore config_{files_ / "app.json"};
  FingerprintBrowsers browsers_{files_ / "data", config_};
};

TEST_F(KernelInstallTest, APackageIsInstalledWhenItIsTheReleases) {
  auto heard = events_.subscribe();
  publish("v1", to_hex(sha256(package_)));
  EXPECT_EQ(install(), "");
  const Json status = browsers_.status();
  EXPECT_EQ(status["kernelVersion"], Json("v1"));
  const fs::path program = *status["executablePath"].text();
  struct stat mode;
  ASSERT_EQ(::stat(program.c_str(), &mode), 0);
  EXPECT_EQ(mode.st_mode & 0777, 0755u);

  std::vector<std::string> phases;
  while (phases.empty() || phases.back() != "completed") {
    const HostEvent event = *std::get<0>(wait_for(heard));
    phases.emplace_back(event.payload["phase"].text().value_or(event.name));
  }
  EXPECT_THAT(phases, testing::IsSupersetOf(
                          {"resolving", "downloading", "extracting", "config://changed"}));

  // The same again takes its place; something else leaves all as it is.
  EXPECT_EQ(install(), "");
  publish("v2", to_hex(sha256("other")));
  EXPECT_THAT(install(), HasSubstr("SHA-256 digest"));
  EXPECT_EQ(browsers_.status()["kernelVersion"], Json("v1"));
  EXPECT_THAT(installed(), testing::UnorderedElementsAre("v1", "active.json"));

  publish("v2", to_hex(sha256(package_)));
  EXPECT_EQ(install(), "");
  EXPECT_THAT(installed(), testing::UnorderedElementsAre("v2", "active.json"));

  // The data of a user may move with him.
  fs::rename(files_ / "data", files_ / "moved");
  EXPECT_EQ(FingerprintBrowsers(files_ / "moved", config_).status()["kernelVersion"], Json("v2"));
  fs::rename(files_ / "moved", files_ / "data");

  // Also what older versions have left there, and when its program has gone. But the user's own
  // browser stays.
  ASSERT_TRUE(fs::remove(*browsers_.status()["executablePath"].text()));
  fs::create_directories(files_ / "data/runtimes/camoufox/v0");
  fs::create_directories(files_ / "data/runtimes/camoufox/mine");
  replace_file(files_ / "data/runtimes/camoufox/mine/firefox", "", {.mode = 0755});
  browsers_.import_kernel(files_ / "data/runtimes/camoufox/mine", {}, events_);
  browsers_.uninstall_kernel(false, events_);
  EXPECT_THAT(installed(), testing::ElementsAre("mine"));
  EXPECT_EQ(browsers_.status()["enabled"], Json(true));
}

// As from Windows, where files have no modes.
TEST_F(KernelInstallTest, WhatCannotRunTakesNoPlace) {
  const auto install_packed = [&](const char* tag, std::string_view program) {
    pack(program, 0644);
    publish(tag, to_hex(sha256(package_)));
    return install();
  };
  EXPECT_EQ(install_packed("v1", "#!/bin/sh\n"), "");
  const fs::path program = *browsers_.status()["executablePath"].text();
  EXPECT_EQ(fs::status(program).permissions() & fs::perms(0111), fs::perms(0111));
  EXPECT_THAT(install_packed("v2", "MZ of another system"), HasSubstr("can run on this machine"));
  EXPECT_THAT(installed(), testing::UnorderedElementsAre("v1", "active.json"));
}

TEST_F(KernelInstallTest, TwoWindowsDontSpoilEachOthersInstallation) {
  publish("v1", to_hex(sha256(package_)));
  FingerprintBrowsers other(files_ / "data", config_);
  auto theirs = spawn([&] { return failure_of([&] { other.install_kernel({}, events_); }); });
  const std::string faults = install() + theirs.join();
  EXPECT_THAT(faults, testing::AnyOf("", testing::StartsWith("Another window")));
  EXPECT_EQ(browsers_.status()["kernelVersion"], Json("v1"));
}

TEST(KernelPackages, AreChosenByTheirNames) {
  HostMachine machine = {"macos", "x86_64"};
  const auto chosen = [&](const std::vector<std::string>& names, BrowserEngineKind engine) {
    Release release{.tag = "t"};
    for (const std::string& name : names) release.assets.push_back({.name = name});
    std::string found;
    failure_of([&] { found = choose_kernel_package({release}, engine, machine).asset.name; });
    return found;
  };
  using enum BrowserEngineKind;
  EXPECT_EQ(chosen({"camoufox-1-win.x86_64.zip", "camoufox-1-mac.arm64.zip", "Camoucat-1-MacOS.ZIP",
                    "camoufox-1-mac.x86_64.zip"},
                   camoufox),
            "Camoucat-1-MacOS.ZIP");
  EXPECT_EQ(chosen({"camoufox-1-mac.arm64.zip"}, camoufox), "camoufox-1-mac.arm64.zip");
  EXPECT_EQ(chosen({"camoufox-1-darwin.zip", "camoufox-1-macos.tar.zip"}, camoufox), "");
  EXPECT_EQ(chosen({"x_macos.dmg.zip", "x_MacOS.dmg"}, chromium), "x_MacOS.dmg");

  machine = {"linux", "x86_64"};
  EXPECT_EQ(chosen({"camoufox-1.0-mac.x86_64.zip", "camoufox-1.0-lin.i686.zip",
                    "camoufox-1.0-lin.arm64.zip", "camoufox-1.0-lin.x86_64.zip"},
                   camoufox),
            "camoufox-1.0-lin.x86_64.zip");
  EXPECT_EQ(
      chosen({"ungoogled-chromium-1.0-1_macos.dmg", "ungoogled-chromium-1.0-1-x86_64_linux.tar.xz"},
             chromium),
      "ungoogled-chromium-1.0-1-x86_64_linux.tar.xz");
  machine = {"linux", "aarch64"};
  EXPECT_EQ(chosen({"camoufox-1.0-lin.x86_64.zip", "camoufox-1.0-mac.arm64.zip"}, camoufox), "");
}

TEST(KernelPackages, MirrorsTakeWholeUrls) {
  const auto url = [](const std::string& given, const std::string& mirror) {
    std::string got;
    const std::string fault = failure_of([&] { got = apply_mirror_prefix(given, mirror); });
    return got + fault;
  };
  EXPECT_EQ(url(" https://a.example/b c ", " "), "https://a.example/b%20c");
  EXPECT_EQ(url("https://a.example/b", "http://M.example/x"),
            "http://M.example/x/https://a.example/b");
  EXPECT_EQ(url("http://a.example/b", ""),
            "Invalid release asset URL: only https URLs are allowed");
  EXPECT_EQ(url("https://a.example/b", "ftp://m"),
            "Invalid downloadMirrorPrefix: only http(s) URLs are allowed");
  for (const char* tag : {"", " a", "a ", ".a", "a.", "a/b", "a:b", "a\tb", "..."}) {
    EXPECT_EQ(failure_of([&] { check_release_name(tag, "release tag"); }),
              "Invalid release tag: contains unsafe path characters")
        << tag;
  }
  check_release_name("135.0.1-beta.24", "release tag");
}

}  // namespace
}  // namespace brask
