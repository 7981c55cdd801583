#include "models/public_catalog/catalog_service.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"
#include "base/net/test_server.h"

namespace brask {
namespace {

constexpr std::string_view kNew = R"({"p": {"models": {"m": {"reasoning": true}}}})";

// Gives one answer for each request.
struct CatalogServer {
  explicit CatalogServer(std::vector<std::string> answers)
      : server([this, answers](TestServer::Connection& connection) {
          while (!connection.request().empty()) {
            const std::string answer = answers.at(static_cast<std::size_t>(requests++));
            if (answer.size() > 3) {
              connection.answer(answer);
            } else {
              connection.send("HTTP/1.1 " + answer + " X\r\nContent-Length: 0\r\n\r\n");
            }
          }
        }) {}
  std::atomic<int> requests = 0;
  TestServer server;
};

struct Daemon {
  Daemon(const TemporaryDirectory& files, CatalogOrigin origin)
      : catalog(files / "cache/models-dev/catalog.json", std::move(origin)) {}
  const EventBus events{64};
  EventBus::Receiver heard = events.subscribe();
  PublicCatalogService catalog;

  Json next_event() { return std::get<0>(wait_for(heard))->payload; }
};

TEST(PublicCatalogService, GetsTheNewestThroughAPassingFault) {
  const TemporaryDirectory files;
  CatalogServer server({"503", "503", std::string(kNew)});
  Daemon daemon(files, {server.server.url(), {}});
  const std::string builtin = daemon.catalog.status().revision;
  EXPECT_EQ(daemon.catalog.status().active_source, CatalogSource::bundle);
  EXPECT_GT(daemon.catalog.status().reasoning_model_count, 5u);

  const ModelsDevRefreshResult result = daemon.catalog.refresh(daemon.events);
  EXPECT_EQ(result.outcome, ModelsDevRefreshStatus::updated);
  EXPECT_EQ(result.status.active_source, CatalogSource::cache);
  EXPECT_EQ(result.status.reasoning_model_count, 1u);
  EXPECT_TRUE(result.status.cache_updated_at_ms);
  EXPECT_NE(result.status.revision, builtin);
  EXPECT_EQ(daemon.next_event()["sha256"], result.status.revision);
  EXPECT_EQ(daemon.next_event()["sourceVersion"], result.status.revision);

  EXPECT_EQ(daemon.catalog.refresh(daemon.events).outcome, ModelsDevRefreshStatus::throttled);
  EXPECT_EQ(server.requests, 3);

  Daemon other(files, {server.server.url(), {}});
  EXPECT_EQ(other.catalog.status().revision, result.status.revision) << "they share the cache";
}

TEST(PublicCatalogService, RefreshesBehindTheBackOfItsUsers) {
  const TemporaryDirectory files;
  CatalogServer server({std::string(kNew)});
  Daemon daemon(files, {server.server.url(), {}});
  daemon.catalog.refresh_soon(daemon.events);
  daemon.catalog.refresh_soon(daemon.events);
  const Json changed = daemon.next_event();
  EXPECT_EQ(changed["sha256"], daemon.catalog.current().revision);
  EXPECT_TRUE(daemon.catalog.current().catalog->model("p", "m"));
  EXPECT_EQ(server.requests, 1);
}

TEST(PublicCatalogService, KeepsWhatItHasWhenThereIsNothingBetter) {
  const TemporaryDirectory files;
  for (const char* answer : {"404", "{}  "}) {
    CatalogServer server({answer, std::string(kNew)});
    Daemon daemon(files, {server.server.url(), {}});
    EXPECT_EQ(failure_of([&] { daemon.catalog.refresh(daemon.events); }),
              "Failed to refresh models.dev catalog");
    EXPECT_EQ(server.requests, 1) << "trying again wouldn't help";
    EXPECT_FALSE(daemon.catalog.status().cache_exists);
    EXPECT_TRUE(daemon.catalog.current().catalog->model("openai", "gpt-5"));
  }
}

TEST(PublicCatalogService, FollowsAFileOfThisMachine) {
  const TemporaryDirectory files;
  write_json_text(files / "mine.json", kNew);
  Daemon daemon(files, {"", files / "mine.json"});
  EXPECT_EQ(daemon.catalog.refresh(daemon.events).outcome, ModelsDevRefreshStatus::updated);
  EXPECT_EQ(daemon.catalog.refresh(daemon.events).outcome, ModelsDevRefreshStatus::unchanged);
  write_json_text(files / "cache/models-dev/catalog.json", "damaged");
  EXPECT_TRUE(Daemon(files, {"", "gone"}).catalog.current().catalog->model("openai", "gpt-5"));
  const PublicCatalogService unreachable(files / "mine.json" / "catalog.json");
  EXPECT_EQ(unreachable.status().active_source, CatalogSource::bundle);
  EXPECT_TRUE(daemon.catalog.current().catalog->model("p", "m"));
}

}  // namespace
}  // namespace brask
