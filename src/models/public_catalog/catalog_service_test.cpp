/*
 * Runs the service against a local HTTP server and a temporary directory, so that the real paths
 * through download, cache file and events are used. CatalogServer plays the public service with a
 * fixed list of answers and counts the requests, which shows whether something was tried again or
 * held back. Daemon puts a service and a listener on its events together; two of them over one
 * directory stand for two processes with a shared cache.
 */
#include "models/public_catalog/catalog_service.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"
#include "base/net/test_server.h"

namespace brask {
namespace {

// The smallest catalogue with something to count: one provider with one reasoning model, hence the
// count of 1 below.
constexpr std::string_view kNew = R"({"p": {"models": {"m": {"reasoning": true}}}})";

// Gives one answer for each request.
struct CatalogServer {
  explicit CatalogServer(std::vector<std::string> answers)
      : server([this, answers](TestServer::Connection& connection) {
          // One connection may bring several requests. An empty request ends the loop.
          while (!connection.request().empty()) {
            // at() throws when there are more requests than answers, so a surplus request can't
            // pass for a good one.
            const std::string answer = answers.at(static_cast<std::size_t>(requests++));
            // Up to three characters are a status code, sent without a body; anything longer is a
            // document. That is why the empty object below is padded with two blanks.
            if (answer.size() > 3) {
              connection.answer(answer);
            } else {
              connection.send("HTTP/1.1 " + answer + " X\r\nContent-Length: 0\r\n\r\n");
            }
          }
        }) {}
  // Declared before the server, whose handler counts with it: it is ready before the first request
  // and still there while the server shuts down.
  std::atomic<int> requests = 0;
  TestServer server;
};

struct Daemon {
  Daemon(const TemporaryDirectory& files, CatalogOrigin origin)
      : catalog(files / "cache/models-dev/catalog.json", std::move(origin)) {}
  const EventBus events{64};
  // Subscribes before the catalogue exists, so no event of its can be missed.
  EventBus::Receiver heard = events.subscribe();
  PublicCatalogService catalog;

  Json next_event() { return std::get<0>(wait_for(heard))->payload; }
};

// Two passing faults and a success use up just the three attempts of a single refresh().
TEST(PublicCatalogService, GetsTheNewestThroughAPassingFault) {
  const TemporaryDirectory files;
  CatalogServer server({"503", "503", std::string(kNew)});
  Daemon daemon(files, {server.server.url(), {}});
  const Json builtin = daemon.catalog.status();
  EXPECT_EQ(builtin["active_source"], "bundle");
  EXPECT_GT(builtin["reasoning_model_count"].natural(), 5u);

  const Json result = daemon.catalog.refresh(daemon.events);
  const Json& status = result["status"];
  EXPECT_EQ(result["outcome"], "updated");
  EXPECT_EQ(status["active_source"], "cache");
  EXPECT_EQ(status["reasoning_model_count"], 1);
  EXPECT_TRUE(status["cache_updated_at_ms"].natural());
  EXPECT_NE(status["revision"], builtin["revision"]);
  // Two events come for one change: first that of take_new(), then that of refresh(), which has
  // the whole revision as "sourceVersion".
  EXPECT_EQ(daemon.next_event()["sha256"], status["revision"]);
  EXPECT_EQ(daemon.next_event()["sourceVersion"], status["revision"]);

  // The download above started less than 300 seconds ago, so no request goes out and the count
  // stays at 3.
  EXPECT_EQ(daemon.catalog.refresh(daemon.events)["outcome"], "throttled");
  EXPECT_EQ(server.requests, 3);

  Daemon other(files, {server.server.url(), {}});
  EXPECT_EQ(other.catalog.status()["revision"], status["revision"]) << "they share the cache";
}

// The second call starts nothing: either the first task still runs, or it started less than 60
// seconds ago. Waiting for the event makes sure that the new file has been taken over before the
// checks.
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

// Both answers are final faults, one by its status and one by its content. A second attempt would
// get the good document and make refresh() succeed, which the first check would notice.
TEST(PublicCatalogService, KeepsWhatItHasWhenThereIsNothingBetter) {
  const TemporaryDirectory files;
  for (const char* answer : {"404", "{}  "}) {
    CatalogServer server({answer, std::string(kNew)});
    Daemon daemon(files, {server.server.url(), {}});
    EXPECT_EQ(failure_of([&] { daemon.catalog.refresh(daemon.events); }),
              "Failed to refresh models.dev catalog");
    EXPECT_EQ(server.requests, 1) << "trying again wouldn't help";
    EXPECT_EQ(daemon.catalog.status()["cache_exists"], false);
    // The built-in catalogue has this model and the one from the server doesn't, so it tells which
    // of them is in use.
    EXPECT_TRUE(daemon.catalog.current().catalog->model("openai", "gpt-5"));
  }
}

TEST(PublicCatalogService, FollowsAFileOfThisMachine) {
  const TemporaryDirectory files;
  write_json_text(files / "mine.json", kNew);
  Daemon daemon(files, {"", files / "mine.json"});
  EXPECT_EQ(daemon.catalog.refresh(daemon.events)["outcome"], "updated");
  // A local file isn't throttled. It was read and written again, but with the same revision.
  EXPECT_EQ(daemon.catalog.refresh(daemon.events)["outcome"], "unchanged");
  write_json_text(files / "cache/models-dev/catalog.json", "damaged");
  // A new service has no earlier snapshot to keep, so the damaged cache leads it to the built-in
  // catalogue.
  EXPECT_TRUE(Daemon(files, {"", "gone"}).catalog.current().catalog->model("openai", "gpt-5"));
  // A path below an ordinary file can't exist. Looking at it must end in the built-in catalogue
  // and not in an exception.
  const PublicCatalogService unreachable(files / "mine.json" / "catalog.json");
  EXPECT_EQ(unreachable.status()["active_source"], "bundle");
  // The first daemon still answers from memory, although the cache file has been damaged since.
  EXPECT_TRUE(daemon.catalog.current().catalog->model("p", "m"));
}

}  // namespace
}  // namespace brask
