/*
 * Tests searching and installing against a marketplace that runs in the test itself. Market serves
 * texts by path and records the requests, so that tests can check both what was found and what was
 * asked or left alone. The archives it hands out come from zip, and Installation puts them into a
 * temporary directory. The command test goes through the router and the workspaces instead, and
 * the last tests call the unpacking and the reading of pages directly.
 */
#include <archive.h>
#include <archive_entry.h>
#include <gmock/gmock.h>
#include <sys/stat.h>

#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/net/test_server.h"
#include "base/rpc/answer_of.h"
#include "extensions/commands.h"
#include "extensions/extensions_test.h"
#include "extensions/project_roots.h"
#include "extensions/skills/market/install_skill.h"
#include "extensions/skills/market/market_client.h"
#include "extensions/skills/market/skill_market.h"
#include "extensions/skills/market/skill_package.h"
#include "extensions/skills/skill_folder.h"
#include "extensions/user_places.h"
#include "settings/config/config_store.h"
#include "settings/managed_runtimes.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

using Files = std::vector<std::pair<std::string, std::string>>;  // "x -> y" is a link

std::string document(const std::string& name) {
  return "---\nname: " + name + "\ndescription: d\n---\n";
}

std::string zip(const Files& files) {
  // libarchive writes straight into this buffer, so it has its full size from the start and is cut
  // at the end to what was written. An archive of more than 1 MiB wouldn't fit.
  std::string bytes(1 << 20, '\0');
  std::size_t size = 0;
  archive* to = ::archive_write_new();
  ::archive_write_set_format_zip(to);
  ::archive_write_open_memory(to, bytes.data(), bytes.size(), &size);
  for (const auto& [name, content] : files) {
    archive_entry* entry = ::archive_entry_new();
    // For "x -> /etc/passwd" the arrow is at 1: the path is "x", and the target begins 4 further
    // on. Without an arrow, substr(0, npos) is the whole name.
    const std::size_t arrow = name.find(" -> ");
    ::archive_entry_set_pathname(entry, name.substr(0, arrow).c_str());
    ::archive_entry_set_perm(entry, 0744);
    ::archive_entry_set_filetype(entry, arrow == name.npos ? AE_IFREG : AE_IFLNK);
    if (arrow != name.npos) ::archive_entry_set_symlink(entry, name.substr(arrow + 4).c_str());
    ::archive_entry_set_size(entry, static_cast<la_int64_t>(content.size()));
    ::archive_write_header(to, entry);
    ::archive_write_data(to, content.data(), content.size());
    ::archive_entry_free(entry);
  }
  ::archive_write_close(to);
  ::archive_write_free(to);
  bytes.resize(size);
  return bytes;
}

// Answers each path with its own text, and remembers what it was asked.
struct Market {
  std::map<std::string, std::string> pages;
  Guarded<std::string> asked;
  // Declared last, so that the pages and the record exist before the server can call in, and until
  // it is gone. The pages have no lock, so tests change them only between requests.
  TestServer server{[this](TestServer::Connection& connection) {
    for (std::string request; !(request = connection.request()).empty();) {
      *asked.lock() += request;
      // The 4 skips "GET ". From "GET /x/api/search?q=a HTTP/1.1" this takes /x/api/search, so a
      // page answers whatever the query is.
      const std::string path = request.substr(4, request.find_first_of(" ?", 4) - 4);
      const auto page = pages.find(path);
      if (page == pages.end()) {
        connection.send("HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\n\r\n");
      } else {
        connection.answer(page->second);
      }
    }
  }};

  // The URL ends in a slash, while id() is built without one, so the ids match only if the slash
  // is stripped.
  SkillMarketSource source(const std::string& provider) {
    return {.id = provider,
            .name = provider,
            .provider = provider,
            .url = server.url("/x/"),
            .api_token = "token-1"};
  }
  std::string id(const std::string& provider, const std::string& item) {
    return provider + ":" + server.url("/x") + "#" + item;
  }
};

TEST(SkillMarket, OffersWhatAllMarketplacesHave) {
  Market market;
  market.pages = {
      {"/x/api/search",
       R"({"skills": [{"id": "a/b/pdf", "name": "pdf", "source": " a/b ", "installs": 3},
                      {"id": "a/b/bare", "name": "bare", "source": "a/b"},
                      {"id": "a/b/more", "name": "more", "source": "a/b"},
                      {"id": "../x", "name": "y", "description": "known"}]})"},
      {"/x/a/b/bare", "<p>Nothing of use</p>"},
      {"/x/a/b/pdf", R"(<div class="prose x"><p>A &amp; B <b>bold</b></p>)"},
      {"/x/api/v1/search", R"({"results": [{"slug": "team--tool", "name": "Tool"}]})"}};
  // The third provider differs from skillhub by case alone, and that's enough to make it
  // unsupported.
  SkillMarketConfig markets{
      {market.source("plumira"), market.source("skillhub"), market.source("SkillHub")}};
  // The directory gives pdf and bare and stops at the limit, so the page of more is never read.
  // The hub gives tool. Taking turns then yields pdf and tool, and bare falls away although its
  // page was read.
  SkillMarketResults found = search_skill_markets(markets, "a b", 2);
  ASSERT_EQ(found.skills.size(), 2);
  EXPECT_EQ(found.skills[0].install_id, market.id("plumira", "a/b@pdf"));
  EXPECT_EQ(found.skills[0].description, "A & B bold");
  EXPECT_EQ(found.skills[1].install_id, market.id("skillhub", "team--tool"));
  EXPECT_EQ(found.skills[1].url, market.server.url("/x/space/team/tool"));
  EXPECT_EQ(found.source_errors,
            std::vector<std::string>{"SkillHub: Unsupported marketplace API format"});
  EXPECT_THAT(*market.asked.lock(), testing::AllOf(HasSubstr("/x/api/search?q=a%20b&limit=2"),
                                                   testing::Not(HasSubstr("/x/a/b/more"))));

  // All pages are known by now, those that say nothing as well.
  market.asked.lock()->clear();
  search_skill_markets(markets, "a b", 2);
  EXPECT_THAT(*market.asked.lock(), testing::Not(HasSubstr("/x/a/b/")));

  Market empty;
  EXPECT_EQ(
      search_skill_markets({{empty.source("plumira")}}, "a b", 2).source_errors,
      std::vector<std::string>{"plumira: Skill market request failed with status 404 Not Found"});

  EXPECT_EQ(resolve_market_installation(markets, "a/b@pdf").source.id, "plumira");
  EXPECT_THAT(failure_of([&] {
                resolve_market_installation(markets, "plumira:https://other.example#a/b@pdf");
              }),
              HasSubstr("Marketplace changed or is disabled"));
}

// The order of the members matters: the later ones are made from `files` and `market`.
struct Installation : testing::Test {
  TemporaryDirectory files;
  Market market;
  const SkillMarketConfig markets{{market.source("skillhub"), market.source("plumira")}};
  const fs::path skills = files / "skills";
  const ManagedRuntimes runtimes{files / "runtimes"};

  InstalledSkill install(const std::string& package) {
    return install_skill(package, skills, SkillLocation::user, markets, runtimes);
  }
};

TEST_F(Installation, ReplacesOnlyItsOwn) {
  const std::string id = market.id("skillhub", "tool");
  // A slug without -- lies under global. The folder is called after the slug, while the name that
  // is reported comes from SKILL.md.
  market.pages["/x/api/v1/skills/global/tool/download"] =
      zip({{"SKILL.md", document("Tool")}, {"run.sh", "1"}});
  EXPECT_EQ(install(id).name, "Tool");
  EXPECT_THAT(*market.asked.lock(), HasSubstr("Authorization: Bearer token-1"));
  struct stat status;
  ASSERT_EQ(::stat((skills / "tool/run.sh").c_str(), &status), 0);
  EXPECT_EQ(status.st_mode & 0777, 0744);

  market.pages["/x/api/v1/skills/global/tool/download"] = zip({{"SKILL.md", document("New")}});
  EXPECT_EQ(install(id).name, "New");
  // The old folder is replaced as a whole, not merged: a file that the new version lacks is gone.
  EXPECT_FALSE(fs::exists(skills / "tool/run.sh"));

  // What the user has done to it is kept when the next version comes.
  replace_file(skills / "tool/SKILL.md", document("Tuned"));
  const std::string said = install(id).output;
  // The output ends with the path of the kept copy, so what follows the last space is taken. This
  // needs a path without spaces.
  const fs::path kept = said.substr(said.rfind(' ') + 1);
  EXPECT_THAT(read_file(kept / "SKILL.md").value_or(said), HasSubstr("Tuned"));
  EXPECT_THAT(*read_file(skills / "tool/SKILL.md"), HasSubstr("New"));
  fs::remove_all(kept.parent_path());

  // A folder that happens to have the name.
  fs::create_directory(files / "tool");
  replace_file(files / "tool/SKILL.md", "No list would have it.");
  // The document is checked before the ownership: this folder would fail on both counts, and the
  // first is reported.
  EXPECT_THAT(failure_of([&] { install(files / "tool"); }), HasSubstr("Invalid SKILL.md: "));
  replace_file(files / "tool/SKILL.md", document("Mine"));
  // The same folder name from another package is no update, even though the existing skill was
  // installed here.
  EXPECT_EQ(failure_of([&] { install(files / "tool"); }),
            "Skill already exists and is not owned by this installation");
  EXPECT_THAT(*read_file(skills / "tool/SKILL.md"), HasSubstr("New"));
  // Refused and replaced installations leave nothing behind next to the skill.
  EXPECT_EQ(std::distance(fs::directory_iterator(skills), fs::directory_iterator()), 1);
}

TEST_F(Installation, LetsAnInstallerWorkInAHomeOfItsOwn) {
  fs::create_directories(files / "bin");
  // Plays the part of npx. It ends with 3 unless HOME is the home beside its working directory or
  // some existing directory, prints its fourth argument, which the test then finds as the output,
  // and writes a skill below the working directory.
  replace_file(
      files / "bin/npx",
      "#!/bin/sh\n"
      "[ \"$HOME\" = \"$PWD/../home\" ] || [ -d \"$HOME\" ] || exit 3\n"
      "echo \"$4\"\n"
      "mkdir -p .agents/skills/pdf\n"
      "printf -- '---\\nname: pdf\\ndescription: d\\n---\\n' > .agents/skills/pdf/SKILL.md\n",
      {.mode = 0755});
  // Kept as a copy, since setenv may make the pointer from getenv invalid.
  const std::string path = std::getenv("PATH");
  ::setenv("PATH", ((files / "bin").string() + ":" + path).c_str(), 1);
  const InstalledSkill installed = install("a/b@pdf");
  ::setenv("PATH", path.c_str(), 1);
  // The plain coordinate comes back with provider and base. The skillhub source is first in the
  // list but is passed over, as it's no directory.
  EXPECT_EQ(installed.package, market.id("plumira", "a/b@pdf"));
  EXPECT_EQ(installed.output, "a/b@pdf");
  EXPECT_EQ(installed_skill_receipt(skills / "pdf", SkillLocation::user)->installation_id,
            installed.package);
}

using SkillMarketCommandsTest = ExtensionsTest;

TEST_F(SkillMarketCommandsTest, InstallIntoTheProjectThatIsOpen) {
  add_skill_market_commands(router_, settings_, places_, projects_,
                            ManagedRuntimes(files_ / "runtimes"));
  fs::create_directory(files_ / "tool");
  replace_file(files_ / "tool/SKILL.md", document("Tool"));
  // No level is given, so the project's applies. A null workspace counts as naming none and means
  // the open one.
  const auto install = [&](const Json& workspace = nullptr) {
    return answer_of(
        router_, "download_skill_market",
        write_json({{"package", (files_ / "tool").native()}, {"workspaceId", workspace}}), events_);
  };
  EXPECT_EQ(install(), "No workspace open, cannot add project-level Skill");
  auto update = workspaces_.begin_catalog_update();
  update.catalog.workspaces["w"] = {.id = "w", .name = "w", .root_path = project_};
  update.catalog.current_workspace_id = "w";
  update.catalog.opened_workspace_ids = {"w"};
  update.commit();
  // An unknown workspace gives the same text as none at all, and doesn't fall back to the open
  // one.
  EXPECT_EQ(install("gone"), "No workspace open, cannot add project-level Skill");
  EXPECT_THAT(install(), HasSubstr(R"("installedSkills":["Tool"])"));
  EXPECT_TRUE(fs::exists(project_ / ".brask/skills/tool/SKILL.md"));
}

TEST(SkillPackage, HoldsNothingButFilesOfTheSkill) {
  // All of these lack a SKILL.md at the root, so the expected texts also show that paths are
  // judged first. a/../../x climbs out only after going down, con.txt is a device name on Windows,
  // and A.md and a.md are one file where case doesn't count.
  for (const auto& [files, fault] : std::vector<std::pair<Files, std::string>>{
           {{{"../x", ""}}, "Unsafe path in SkillHub package"},
           {{{"/tmp/x", ""}}, "Unsafe path in SkillHub package"},
           {{{"a/../../x", ""}}, "Unsafe path in SkillHub package"},
           {{{"con.txt", ""}}, "Unsafe path in SkillHub package"},
           {{{"x -> /etc/passwd", ""}}, "Unsafe path in SkillHub package"},
           {{{"A.md", ""}, {"a.md", ""}}, "Duplicate path in SkillHub package"},
           {{{".Brask-skill-install.json", ""}},
            "SkillHub package contains reserved installation metadata"},
           {{{"docs/SKILL.md", ""}}, "SkillHub package must contain SKILL.md at its root"}}) {
    const TemporaryDirectory folder;
    EXPECT_EQ(failure_of([&] { unpack_skill_package(zip(files), folder.path()); }), fault)
        << files[0].first;
  }
  const TemporaryDirectory folder;
  EXPECT_EQ(failure_of([&] { unpack_skill_package("no zip", folder.path()); }),
            "Invalid SkillHub ZIP package");
}

TEST(SkillPage, TellsNothingWhenItOnlySaysWhatAllSay) {
  const auto social = [](const std::string& text) {
    return description_on_page("<meta name=\"twitter:description\" content=\"" + text + "\">");
  };
  EXPECT_EQ(social("Install the pdf skill"), "");
  EXPECT_EQ(social("Discover and install skills for AI agents."), "");
  // 221 letters are cut to 220, and the dots come on top of that limit.
  EXPECT_EQ(social(std::string(221, 'x')), std::string(220, 'x') + "...");
}

}  // namespace
}  // namespace brask
