#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "agent/workspace/local_workspace.h"
#include "base/async/parallel.h"
#include "base/crypto/encoding.h"
#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "remote/dispatch/dispatch_job_files.h"
#include "remote/dispatch/dispatch_job_store.h"
#include "remote/dispatch/dispatch_rules.h"

namespace brask {
namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;

Json ssh_target(const std::string& workspace) {
  return {{"kind", "ssh"}, {"connectionId", "c1"}, {"workspacePath", workspace}};
}

TEST(DispatchRules, OneRequestHasOneFingerprint) {
  Json request = parse_json(R"({"jobId": "j", "sessionId": "s", "agentType": "Standard",
      "prompt": "Größe \"x\"\n\u0001", "approvalPolicy": "auto", "title": "", "model": null,
      "includeUncommitted": true, "sourceWorkspacePath": "/p", "other": 1,
      "attachments": [{"b": 1, "a": {"d": null, "c": 2.5}}]})");
  request.set("target", ssh_target("/one"));
  const auto fingerprint = [&] {
    return submit_fingerprint(from_json<DispatchSubmitRequest>(request));
  };
  // Made by another program.
  constexpr const char* kKnown = "d74a1779131b53a161bec709131ec939c09f05587eb816cfa9518ff2180d2c8a";
  EXPECT_EQ(fingerprint(), kKnown);
  request.set("target", ssh_target("/another"));
  EXPECT_EQ(fingerprint(), kKnown);
  request.set("title", nullptr);
  EXPECT_NE(fingerprint(), kKnown);
}

TEST(DispatchRules, NothingSecretGoesToAnotherMachine) {
  const std::pair<const char*, bool> cases[] = {
      {"https://example.org/a.git", true},
      {"https://jo@example.org/a.git", false},
      {"https://jo:word@example.org/a.git", false},
      {"https://example.org/a.git?token=1", false},
      {"https://example.org/a.git#x", false},
      {"ssh://git@example.org/a.git", true},
      {"ssh://git:word@example.org/a.git", false},
      {"http://example.org/a.git", false},
      {"file:///srv/a.git", false},
      {"/srv/a.git", false},
      {"../a.git", false},
      {"git@example.org:a.git", true},
      {"example.org:a.git", false},
      {"j.o@example.org:a.git", false},
      {"git@:a.git", false},
      {"git@example.org:", false},
      {"git@example.org/b:a.git", false},
  };
  for (const auto& [url, shareable] : cases) EXPECT_EQ(is_shareable_remote(url), shareable) << url;
}

TEST(DispatchRules, AMachineHasToKnowAllThatAJobNeeds) {
  const auto fault = [](const Json& answer, std::optional<std::string_view> policy = {}) {
    return failure_of([&] { validate_dispatch_protocol(answer, policy); });
  };
  Json answer{{"productId", "Brask"}};
  EXPECT_EQ(fault(JsonArray()), "dispatch target returned no productId");
  EXPECT_EQ(fault(answer), "dispatch product is incompatible; expected brask, received Brask");
  answer = {{"productId", "brask"}, {"dataNamespace", "brask"}, {"protocolVersion", 6.0}};
  EXPECT_EQ(fault(answer), "dispatch protocol version is incompatible; expected 6");
  answer.set("protocolVersion", 6);
  EXPECT_EQ(fault(answer), "dispatch target returned no capability list");
  answer.set("capabilities", JsonArray());
  std::string missing = fault(answer, "remote");
  EXPECT_THAT(missing, testing::EndsWith("reasoning_presets, detached_worker, approval_remote"));
  JsonArray all;
  for (missing.erase(0, missing.find(": ") + 2); !missing.empty();) {
    const std::size_t end = std::min(missing.find(", "), missing.size());
    all.push_back(missing.substr(0, end));
    missing.erase(0, end + 2);
  }
  answer.set("capabilities", all);
  EXPECT_EQ(fault(answer, "remote"), "");
  EXPECT_EQ(fault(answer),
            "dispatch target is missing required capabilities: approval_auto, "
            "approval_reject_and_report");
  EXPECT_EQ(fault(answer, "Auto"), "unsupported dispatch approval policy");
}

struct DispatchJobsTest : testing::Test {
  const TemporaryDirectory files;
  DispatchJobStore jobs{files.path()};

  static DispatchJob job(const std::string& id) {
    return {.job_id = id, .target = LocalDispatch(), .session_id = "s", .last_state = "queued"};
  }
};

TEST_F(DispatchJobsTest, SurviveWhatOthersDo) {
  // Another version, and somebody with an editor.
  std::ofstream(files / "dispatch_jobs.json") << R"([{"jobId": "new", "target": "moon"}])";
  in_parallel(8, [&] {
    DispatchJobStore another(files.path());  // as another daemon has it
    for (const std::string id : {"a", "b"}) {
      another.put(job(id));
      another.note_state(id, "queued");
      another.set_state(id, "running");
    }
  });
  EXPECT_EQ(jobs.list().size(), 3u);
  EXPECT_EQ(jobs.list().front()["target"], "moon");
  EXPECT_EQ(jobs.log("a").events.size(), 8u);
  EXPECT_EQ(jobs.find("none"), std::nullopt);

  std::ofstream(files / "dispatch_jobs.json") << R"({"jobs": []})";
  jobs.put(job("c"));
  EXPECT_EQ(jobs.list().size(), 1u);
  std::string kept;
  for (const auto& file : fs::directory_iterator(files.path())) {
    if (file.path().filename().native().find(".unreadable-") != std::string::npos) {
      kept += read_file(file.path()).value_or("");
    }
  }
  EXPECT_EQ(kept, R"({"jobs": []})");
}

TEST_F(DispatchJobsTest, ShowTheirFilesPartByPart) {
  const DispatchJob mine = job("a");
  LocalWorkspacePort workspace(files.path());
  const DispatchJobFiles reader;
  std::ofstream(files / "data") << std::string(100'000, 'x') << "end";
  const Json part = reader.read_part(mine, workspace, "data", 99'999, 1'000'000);
  EXPECT_EQ(part["contentBase64"], "eGVuZA==");
  EXPECT_EQ(part["totalSize"], 100'003);
  EXPECT_EQ(reader.read_part(mine, workspace, "data", 1'000'000, 5)["offset"], 100'003);
  EXPECT_EQ(reader.read_part(mine, workspace, "data", 0, 5)["revision"], part["revision"]);
  std::ofstream(files / "data", std::ios::app) << "!";
  EXPECT_NE(reader.read_part(mine, workspace, "data", 0, 5)["revision"], part["revision"]);

  // What lies on another machine is fetched once for all its parts.
  struct Elsewhere : LocalWorkspacePort {
    using LocalWorkspacePort::LocalWorkspacePort;
    WorkingDirectory root() const override { return {root_path().native(), true}; }
    std::string read_file(const std::string& path) override {
      ++fetched;
      return LocalWorkspacePort::read_file(path);
    }
    int fetched = 0;
  } elsewhere(files.path());
  std::string text;
  const auto next = [&] {
    text += *from_base64(
        *reader.read_part(mine, elsewhere, "data", text.size(), 40'000)["contentBase64"].text());
  };
  for (int parts = 0; parts < 3; ++parts) next();
  EXPECT_EQ(text, read_file(files / "data"));
  EXPECT_EQ(elsewhere.fetched, 1);
  std::ofstream(files / "data", std::ios::app) << "more";
  next();
  EXPECT_TRUE(text.ends_with("end!more"));

  // Nothing stays of one whose reader gives up half-way.
  const DispatchJobFiles impatient(std::chrono::milliseconds(1));
  elsewhere.fetched = 0;
  impatient.read_part(mine, elsewhere, "data", 0, 5);
  for (int tries = 0; elsewhere.fetched == 1 && tries < 500; ++tries) {
    sleep_for(std::chrono::milliseconds(20));
    impatient.read_part(mine, elsewhere, "data", 5, 5);
  }
  EXPECT_EQ(elsewhere.fetched, 2);

  fs::create_symlink("/etc/passwd", files / "link");
  for (const char* path : {"link", "../data", "/etc/passwd", "none"}) {
    EXPECT_THAT(failure_of([&] { reader.read(mine, workspace, path); }),
                HasSubstr("Task resource unavailable: "));
  }
}

}  // namespace
}  // namespace brask
