#include "desktop/browsers/launch_arguments.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"
#include "base/json/json.h"

namespace brask {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::Not;
using testing::StartsWith;

TEST(LaunchArguments, TellChromiumWhoItIs) {
  EXPECT_THAT(chromium_arguments({}, {.data_directory = "/d"}),
              ElementsAre("--fingerprint=100001", "--fingerprint-brand=Chrome",
                          "--disable-spoofing=canvas", "--user-data-dir=/d", "--no-first-run",
                          "--no-default-browser-check", "--restore-last-session"));
  const BrowserProfile profile{.seed = 4294967295,
                               .platform = " Windows ",
                               .brand = "a\tb",
                               .hardware_concurrency = 129,
                               .lang = "de",
                               .proxy_server = "socks5://me:p@s/s@proxy:1080",
                               .disable_spoofing = {" GPU", "canvas", "gpu", "webgl"}};
  const auto arguments =
      chromium_arguments(profile, {.debugging_port = 9, .headless = true, .url = "http://x/"});
  for (const char* argument :
       {"--fingerprint=2147483647", "--fingerprint-platform=windows", "--fingerprint-brand=Chrome",
        "--lang=de", "--disable-spoofing=gpu,canvas", "--proxy-server=socks5://proxy:1080",
        "--remote-debugging-port=9", "--remote-debugging-address=127.0.0.1", "--headless=new"}) {
    EXPECT_THAT(arguments, Contains(argument));
  }
  EXPECT_THAT(arguments, Not(Contains(StartsWith("--fingerprint-hardware"))));
  EXPECT_EQ(arguments.back(), "http://x/");
  EXPECT_EQ(*(arguments.end() - 2), "--") << "the page must never read as a switch";
}

TEST(LaunchArguments, TakeProxiesAsPeopleHaveThem) {
  const std::pair<const char*, const char*> cases[] = {
      {"http://host:3128/", "http://host:3128"},
      {"host:3128:me:p:s", "http://me:p%3As@host:3128"},
      {"http://me:secret@host:3128", "http://me:secret@host:3128"},
      {"[::1]:3128", "[::1]:3128"}};
  for (const auto& [saved, told] : cases) {
    const auto line = camoufox_command_line({.proxy_server = saved}, {});
    EXPECT_EQ(parse_json(line.environment.at("CAMOU_CONFIG_1"))["proxy"], told) << saved;
  }
}

TEST(LaunchArguments, TellCamoufoxInPieces) {
  std::string zone(4000, 'x');
  for (std::size_t at = 0; at + 3 <= zone.size(); at += 3) zone.replace(at, 3, "名");
  const auto line = camoufox_command_line({.platform = "MacOS", .timezone = zone},
                                          {.data_directory = "/d", .debugging_port = 9});
  EXPECT_THAT(line.arguments, ElementsAre("--profile", "/d", "--no-remote", "--no-first-run",
                                          "--remote-debugging-port", "9"));
  std::string all;
  for (int number = 1; line.environment.contains("CAMOU_CONFIG_" + std::to_string(number));) {
    const std::string piece = line.environment.at("CAMOU_CONFIG_" + std::to_string(number++));
    EXPECT_LE(piece.size(), 2048u);
    all += piece;
  }
  EXPECT_EQ(parse_json(all),
            (Json{{"fingerprint", JsonArray{100001}}, {"os", "macos"}, {"timezone", zone}}));
}

TEST(BrowserUrl, IsOneOfTheWeb) {
  const std::pair<const char*, const char*> cases[] = {
      {" HTTP://Me@Example.ORG:8080 ", "http://Me@example.org:8080/"},
      {"https://127.0.0.1/B?c@D", "https://127.0.0.1/B?c@D"},
      {"127.0.0.1:9222", "Invalid browser URL"},
      {"-x", "Invalid browser URL"},
      {"http://", "Invalid browser URL"},
      {"page", "Invalid browser URL"},
      {"localhost:9222",
       "Unsupported browser URL scheme 'localhost': only http(s) URLs are allowed"},
      {"FILE:///etc/passwd",
       "Unsupported browser URL scheme 'file': only http(s) URLs are allowed"}};
  for (const auto& [url, expected] : cases) {
    std::string got;
    const std::string fault = failure_of([&] { got = validate_browser_url(url); });
    EXPECT_EQ(got + fault, expected) << url;
  }
}

TEST(BrowserProfiles, KeepWhatAChangeDoesNotName) {
  const TemporaryDirectory files;
  BrowserProfiles profiles(files.path());
  ASSERT_EQ(profiles.list().size(), 1u);
  EXPECT_EQ(profiles.list()[0].id, kDefaultBrowserProfile);

  const auto made = profiles.save(
      {.id = " My Work ", .name = " Work ", .seed = 7, .platform = "", .timezone = "Asia/Tokyo\n"});
  EXPECT_EQ(made.id, "my-work");
  EXPECT_EQ(made.platform, "macos");
  EXPECT_EQ(made.timezone, "Asia/Tokyo");
  const auto changed = profiles.save({.id = "my-work", .name = "W", .platform = " "});
  EXPECT_EQ(changed.platform, std::nullopt);
  EXPECT_EQ(changed.timezone, "Asia/Tokyo");
  EXPECT_EQ(changed.seed, 7u);
  EXPECT_EQ(changed.created_at, made.created_at);
  EXPECT_EQ(profiles.save({.name = "Other", .platform = "windows"}).platform, "windows");
  EXPECT_EQ(failure_of([&] { profiles.save({.name = "x", .proxy_server = "a\n--b"}); }),
            "Fingerprint profile field 'proxy_server' must not contain control characters or "
            "newlines");
  EXPECT_EQ(BrowserProfiles(files.path()).list().size(), 3u);

  profiles.remove("my-work");
  EXPECT_EQ(failure_of([&] { profiles.remove("my-work"); }),
            "Fingerprint profile not found: my-work");
  EXPECT_EQ(failure_of([&] { profiles.remove("agent-default"); }),
            "Cannot delete the built-in default profile");
}

TEST(BrowserProfiles, GetPlainIds) {
  const std::pair<const char*, const char*> cases[] = {{"  My Profile  ", "my-profile"},
                                                       {"a - b", "a--b"},
                                                       {"_x_", "x"},
                                                       {"A.B/C", "abc"},
                                                       {"..", "profile-"},
                                                       {"Ünïcode 名字", "ncode"}};
  for (const auto& [text, id] : cases) EXPECT_THAT(browser_profile_id(text), StartsWith(id));
}

}  // namespace
}  // namespace brask
