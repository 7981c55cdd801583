#include "changes/commits/commit_message.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/git/test_repository.h"

namespace brask {
namespace {

struct CommitMessageTest : testing::Test {
  const TemporaryDirectory files;
  const ConfigStore settings{files / "app.json"};  // without any model
  const PublicCatalogService known{files / "catalog.json"};
  const DaemonModelCatalog models{settings, known};
  const TestRepository repository;
  const TextsOfRepository texts = {[](const auto&) { return PermissionPort::FileTest(); },
                                   [](const auto&) { return std::nullopt; }};

  CommitMessage propose(const Json& options = {}) {
    return propose_commit_message(repository.path().string(), options, models, texts);
  }
};

TEST_F(CommitMessageTest, FollowsFromWhatHasChanged) {
  struct Case {
    std::vector<const char*> added;
    std::vector<const char*> modified;
    const char* title;
    const char* pattern;
  };
  const Case cases[] = {
      {{}, {}, "chore: update workspace changes", ""},
      {{"README.md"}, {}, "docs: update README.md", "DocumentationUpdate"},
      {{"src/util.ts"}, {"src/app.ts"}, "feat(src): update 2 files", "FeatureAddition"},
      {{}, {"package.json"}, "chore: update package.json", "ConfigChange"},
      {{}, {"src/app.ts"}, "refactor(src): update app.ts", "Refactoring"},
      {{}, {"src/app_test.ts"}, "test(src): update app_test.ts", "TestUpdate"},
  };
  for (const Case& it : cases) {
    for (const char* file : it.modified) repository.write(file, "old\n");
    repository.commit();
    for (const char* file : it.modified) repository.write(file, "new\n");
    for (const char* file : it.added) repository.write(file, "new\n");
    if (!it.added.empty()) repository.git({"add", "-A"});
    const CommitMessage message = propose();
    EXPECT_EQ(message.text.title, it.title);
    EXPECT_EQ(message.patterns.empty() ? "" : message.patterns[0], it.pattern) << it.title;
    for (const StagedChange& change : message.changes) EXPECT_EQ(change.additions, 1u) << it.title;
    repository.commit();
  }
}

TEST_F(CommitMessageTest, KnowsFilesByTheirRealNames) {
  repository.write("alt/größe -> 1.rs", "a\nb\nc\nd\n");
  repository.commit();
  std::filesystem::create_directory(repository / "neu");
  repository.git({"mv", "alt/größe -> 1.rs", "neu/\"b\".rs"});
  repository.write("neu/\"b\".rs", "a\nb\nc\nd\ne\n");
  repository.git({"add", "-A"});
  const CommitMessage message = propose({{"includeBody", true}, {"format", "Simple"}});
  ASSERT_EQ(message.changes.size(), 1u);
  EXPECT_EQ(message.changes[0].change_type, FileChangeType::renamed);
  EXPECT_EQ(message.changes[0].additions, 1u);
  EXPECT_EQ(message.text.full(), "update \"b\".rs\n\n- [Renamed] neu/\"b\".rs");
}

TEST_F(CommitMessageTest, TellsOnlyWhatIsStagedIfAnythingIs) {
  for (const char* name : {"a.rs", "b.rs", "c.rs"}) repository.write(name, "1\n");
  repository.commit();
  for (const char* name : {"a.rs", "b.rs"}) repository.write(name, "1\n2\n");
  EXPECT_EQ(propose().changes.size(), 2u);
  repository.git({"add", "a.rs"});
  repository.write("a.rs", "");
  const auto changes = propose().changes;
  ASSERT_EQ(changes.size(), 1u);
  EXPECT_EQ(changes[0].path, "a.rs");
  EXPECT_EQ(changes[0].additions, 1u);
  EXPECT_EQ(changes[0].deletions, 0u);
}

TEST_F(CommitMessageTest, ShowsModelsAlsoWhatGitDoesNotKnowYet) {
  repository.write("new.txt", "first words\n");
  repository.write("a.log", std::string(2 << 20, '\n'));  // says nothing, and leaves room
  const std::string diff = diff_for_commit(repository.path().string(), {});
  EXPECT_NE(diff.find("+first words"), diff.npos) << diff.substr(0, 1000);
}

// Staged or not, and new or old.
TEST_F(CommitMessageTest, ShowsModelsNoSecrets) {
  const auto kept = [](const std::filesystem::path& file) {
    return file.filename() == "plans.txt";
  };
  const auto write_all = [&](const std::string& text) {
    for (const char* file : {".env", "src/server.key", "secrets/a.txt", "plans.txt", "src/a.cpp"}) {
      repository.write(file, text + "\n");
    }
  };
  const auto check = [&](const char* when) {
    const std::string diff = diff_for_commit((repository / "src").string(), kept);
    EXPECT_EQ(diff.find("word"), diff.npos) << when << diff;
    EXPECT_NE(diff.find("plans.txt has changed"), diff.npos) << when << diff;
    EXPECT_NE(diff.find("a.cpp"), diff.npos) << when << diff;
  };
  write_all("password");
  repository.write("src/a.cpp", "int a;\n");
  repository.git({"add", "-A"});
  check("staged");
  repository.commit();
  write_all("passwords");
  repository.write("src/a.cpp", "int b;\n");
  check("changed");

  const std::string line = "-----BEGIN OPENSSH PRIVATE KEY-----";
  repository.write("deploy.txt", line + "\n" + std::string(70, 'b') + "\nDGS2g1pyHBoBP5==\n");
  repository.write("docs/keys.md", "It begins with\n" + line + "\nNever share it.\n");
  repository.git({"add", "deploy.txt", "docs"});
  const std::string diff = diff_for_commit(repository.path().string(), kept);
  for (const char* part : {"bbb", "DGS2"}) EXPECT_EQ(diff.find(part), diff.npos) << diff;
  EXPECT_NE(diff.find("+" + line + "\n+Never share it."), diff.npos) << diff;
}

TEST_F(CommitMessageTest, SaysWhatGitSays) {
  EXPECT_EQ(failure_of([&] { propose_commit_message("/no/such", {}, models, texts); }),
            "Repository directory does not exist: '/no/such'");
  const std::string failure =
      failure_of([&] { propose_commit_message(files.path().string(), {}, models, texts); });
  EXPECT_TRUE(failure.starts_with("git status failed: fatal: not a git repository")) << failure;
}

TEST(ReadCommitAnswer, TakesWhatModelsWrite) {
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"```json\n{\"commit_type\": \"Feature\", \"title\": \"feat: add x\\nmore\"}\n```", "{}",
       "feat: add x"},
      {R"({"commit_type": "bugfix", "scope": "ui", "title": "mend it", "body": " b ", "footer": "f"})",
       "{}", "fix(ui): mend it\n\nb\n\nf"},
      {R"({"title": "mend it", "body": "b"})", R"({"includeBody": false, "format": "simple"})",
       "mend it"},
      {R"({"commit_type": "feat", "title": " "})", R"({"language": "English"})",
       "feat: update 1 files"},
      {R"({"commit_type": "feat"})", "{}", "feat: 更新 1 个文件"},
      {R"({"commit_type": "feat"})", R"({"language": "Traditional Chinese"})",
       "feat: 更新 1 個檔案"},
      {R"({"title": null})", "{}", ""},
      {"I can't do that", "{}", ""},
      {R"(<think>if {x} then {y}</think>{"title": "mend {x}"})", "{}", "chore: mend {x}"},
      {R"({"title": "drop </think>"})", "{}", "chore: drop </think>"},
  };
  for (const auto& [answer, options, expected] : cases) {
    const auto text = read_commit_answer(answer, parse_json(options), 1);
    EXPECT_EQ(text ? text->full() : "", expected) << answer;
  }
}

}  // namespace
}  // namespace brask
