/*
 * Drives ModelPreparation against a local HTTP server and a temporary directory, so downloads can
 * break off, hang or be resumed on demand. The server hands out the runtime archive whole, but of
 * a model file it sends 1000 bytes and then closes the connection or leaves it open, as breaks_
 * says. The tests start preparations, follow them through events_ and asked_, and compare the
 * requests and the files on disk with what a resumed, cancelled or removed download must leave.
 */
#include "desktop/voice/model_preparation.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "base/failure_of.h"
#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/net/test_server.h"

namespace brask {
namespace {

using testing::HasSubstr;

constexpr auto kModel = "sensevoice-small-int8";

class ModelPreparationTest : public testing::Test {
 protected:
  // Both variables hold for the whole process, so each fixture overwrites them with the address of
  // its own server. The first preparation must come after this.
  ModelPreparationTest() {
    ::setenv("BRASK_VOICE_RUNTIME_BASE", (server_.url() + "runtime").c_str(), 1);
    ::setenv("BRASK_VOICE_MODEL_BASE", (server_.url() + "models").c_str(), 1);
    // The archive has a link, lib/a to a.1, because unpacking has to keep such links working: a
    // test reads "x" through it.
    const std::string tar =
        "cd " + directory_.path().string() +
        " && mkdir -p top/bin top/lib && echo program >top/bin/sherpa-onnx-offline && "
        "echo x >top/lib/a.1 && ln -s a.1 top/lib/a && tar -cf archive top && rm -r top";
    EXPECT_EQ(std::system(tar.c_str()), 0);
    // Zeros behind its end are part of such an archive.
    std::filesystem::resize_file(directory_ / "archive", files_.package()->size);
    // Read after the padding, so the server answers with exactly as many bytes as the package
    // promises.
    archive_ = *read_file(directory_ / "archive");
  }

  // The state that a preparation ends with.
  Json end_of(EventBus::Receiver& heard) {
    // Skips the states of a preparation under way. Whatever else comes, such as "failed" or
    // "cancelled", is taken as an end, and later events stay in the receiver for the next call.
    for (;;) {
      const Json state = std::get<0>(wait_for(heard))->payload["preparation"];
      const auto phase = state["phase"].text();
      if (phase != "downloading" && phase != "verifying") return state;
    }
  }
  Json prepare() {
    // Subscribes before it prepares, or a quick end could be published with nobody listening.
    auto heard = events_.subscribe();
    models_.prepare(kModel, "", events_);
    return end_of(heard);
  }

  const TemporaryDirectory directory_;
  std::string archive_;
  Watched<std::vector<std::string>> asked_;  // for the model
  Watched<bool> breaks_{true};
  // Declared after what its handler uses and before models_. Members are destroyed in reverse, so
  // models_ goes first and the handler's data outlives the server.
  TestServer server_{[this](auto& connection) {
    for (std::string request; !(request = connection.request()).empty();) {
      if (request.starts_with("GET /runtime/k2-fsa/")) {
        connection.answer(archive_);
        continue;
      }
      asked_.update([&](auto& all) { all.push_back(request); });
      const auto range = request.find("Range: bytes=");
      // "Range: bytes=" has 13 characters, and stoul stops at the dash: "Range: bytes=1000-" gives
      // 1000.
      const std::size_t from = range == request.npos ? 0 : std::stoul(request.substr(range + 13));
      connection.send(
          (from ? "HTTP/1.1 206 x\r\nContent-Range: bytes " + std::to_string(from) + "-/9\r\n"
                : std::string("HTTP/1.1 200 x\r\n")) +
          "Content-Length: 1000000\r\n\r\n" + std::string(1000, 'x'));
      // Returning closes the connection 999,000 bytes early, which is a broken download. Otherwise
      // the loop waits for another request and the client waits for the rest, until it is
      // cancelled.
      if (breaks_.get()) return;
    }
  }};
  const EventBus events_{4096};
  const SpeechFiles files_{directory_ / "data", directory_ / "older"};
  const ConfigStore config_{directory_ / "app.json"};
  ModelPreparation models_{files_, config_};
};

TEST_F(ModelPreparationTest, GoesOnWhereItWasBroken) {
  EXPECT_EQ(prepare()["phase"], Json("failed"));
  const auto runtime = files_.find_runtime();
  ASSERT_TRUE(runtime);
  EXPECT_EQ(read_file(runtime->program), "program\n");
  EXPECT_EQ(read_file(runtime->directory / "lib/a"), "x\n");
  prepare();
  EXPECT_THAT(*prepare()["error"].text(), HasSubstr("127.0.0.1: Stream read failed"));
  const auto asked = asked_.get();
  ASSERT_EQ(asked.size(), 3u);
  EXPECT_THAT(asked[0], HasSubstr("/resolve/2365baeacb507f821a0c8120fcee3d484dba7a07/"));
  EXPECT_THAT(asked[1], HasSubstr("Range: bytes=1000-"));
  EXPECT_THAT(asked[2], HasSubstr("Range: bytes=2000-"));
  const Json row = models_.catalog()["models"].array()->at(0);
  // The installed runtime counts with its full size, and three broken attempts have each added
  // 1000 bytes to the same part.
  EXPECT_EQ(row["preparation"]["completedBytes"], Json(files_.package()->size + 3000));
}

TEST_F(ModelPreparationTest, OneWindowAtATimeGetsAModel) {
  breaks_.set(false);
  models_.prepare(kModel, "", events_);
  wait_for(asked_.until([](const auto& asked) { return !asked.empty(); }));
  // A second object has its own running_ map, so what keeps it from downloading has to lie outside
  // that map. Both share the files.
  ModelPreparation other(files_, config_);
  other.prepare(kModel, "", events_);
  sleep_for(std::chrono::milliseconds(200));
  EXPECT_EQ(asked_.get().size(), 1u) << "two would write the same file";
  models_.cancel(kModel, events_);
  wait_for(asked_.until([](const auto& asked) { return asked.size() == 2; }));
  // The second one goes on behind the bytes that the first has left, instead of starting anew.
  EXPECT_THAT(asked_.get()[1], HasSubstr("Range: bytes="));
}

TEST_F(ModelPreparationTest, OnlyAProgramForThisMachineCounts) {
  const auto program = files_.runtime_directory() / "bin" / kSpeechProgram;
  std::filesystem::create_directories(program.parent_path());
  // The length is given because the literal contains zero bytes, at the first of which a plain
  // conversion to a string would end.
  replace_file(program, std::string("\xCA\xFE\xBA\xBE\0\0\0\2", 8), {.mode = 0755});
  EXPECT_EQ(models_.catalog()["runtimeReady"], Json(false));
  prepare();
  EXPECT_EQ(read_file(program), "program\n");

  EXPECT_EQ(find_speech_runtime({"linux", "aarch64"})->platform, "linux-aarch64");
  const SpeechFiles unknown(directory_ / "data", "", find_speech_runtime({"linux", "riscv64"}));
  ModelPreparation models(unknown, config_);
  const Json catalog = models.catalog();
  EXPECT_EQ(catalog["supported"], Json(false));
  EXPECT_EQ(catalog["models"].array()->at(0)["preparation"]["phase"], Json("failed"));
  EXPECT_NE(failure_of([&] { models.prepare(kModel, "", events_); }), "");
}

TEST_F(ModelPreparationTest, CanBeCancelledAndRemoved) {
  breaks_.set(false);
  auto heard = events_.subscribe();
  models_.prepare(kModel, "", events_);
  wait_for(asked_.until([](const auto& asked) { return !asked.empty(); }));
  // Preparing again while it runs answers with the present state.
  EXPECT_EQ(models_.prepare(kModel, "", events_).phase, "downloading");
  models_.cancel(kModel, events_);
  EXPECT_EQ(end_of(heard)["phase"], Json("cancelled"));
  // The first "cancelled" is told at the request to cancel, the second when the task has ended.
  // Waiting for both keeps old events apart from what follows.
  EXPECT_EQ(end_of(heard)["phase"], Json("cancelled")) << "now it has really ended";

  models_.prepare(kModel, "", events_);
  wait_for(asked_.until([](const auto& asked) { return asked.size() == 2; }));
  // Called in the middle of a download: remove() has to end it first, or the task could write into
  // the directory again.
  models_.remove(kModel, events_);
  EXPECT_FALSE(std::filesystem::exists(files_.model_directory(*find_speech_model(kModel))));
  EXPECT_EQ(models_.catalog()["models"].array()->at(0)["preparation"]["phase"], Json("unprepared"));
  EXPECT_EQ(failure_of([&] { models_.prepare("x", "", events_); }), "Unknown local voice model: x");
}

}  // namespace
}  // namespace brask
