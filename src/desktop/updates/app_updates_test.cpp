/*
 * Runs AppUpdates against an HTTP server in the same process that plays the release feed, the
 * publisher's files and the mirror. The fixture keeps a table of pages, which tests change between
 * steps, and a new start() on the same directory stands for a restarted daemon. Results are read
 * from events, so a subscription has to be there before the call that sends them. The last test
 * stands apart and sends the frontend's update commands through a Router.
 */
#include "desktop/updates/app_updates.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/failure_of.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/net/test_server.h"
#include "base/rpc/answer_of.h"
#include "desktop/commands.h"

namespace brask {
namespace {

using testing::StartsWith;

constexpr auto kPackage = "brask-1.3.0-x64.dmg";
// To be replaced by the address of the server.
constexpr auto kFeed = R"([
  {"tag_name": "v1.9.0", "draft": true, "html_url": "", "assets": [
    {"name": "brask-1.9.0-x64.dmg", "browser_download_url": "$/no", "size": 1}]},
  {"tag_name": "v1.3.0", "name": " ", "html_url": "$/page", "assets": [
    {"name": "sha256sums.TXT", "browser_download_url": "$/sums", "size": 1},
    {"name": "brask-1.3.0-x64.dmg", "browser_download_url": "$/package", "size": 7}]}])";

class AppUpdatesTest : public testing::Test {
 protected:
  // The variables must be set before start(), as AppUpdates reads two of them when it is made. The
  // blanks around the repository and the slash after the mirror have to be dropped for the pages
  // below to be found.
  AppUpdatesTest() {
    ::setenv("BRASK_UPDATE_API_BASE", server_.url().c_str(), 1);
    ::setenv("BRASK_UPDATE_REPO", " us/app ", 1);
    ::setenv("BRASK_UPDATE_MIRROR_BASE", (server_.url() + "mirror/").c_str(), 1);
    std::string feed = kFeed;
    // The address put in has no "$" of its own, so the search comes to an end.
    for (std::size_t at; (at = feed.find('$')) != feed.npos;) {
      feed.replace(at, 1, "http://127.0.0.1:" + std::to_string(server_.port()));
    }
    set("/repos/us/app/releases?per_page=15", feed);
    set("/sums", to_hex(sha256("package")) + " *" + kPackage);
    set("/package", "package");
    start();
  }

  void set(const std::string& path, const std::string& page) { (*pages_.lock())[path] = page; }
  void drop(const std::string& path) { pages_.lock()->erase(path); }

  // A new daemon.
  void start(const std::string& version = "1.2.0") {
    updates_.reset();
    updates_.emplace(files_ / "updates", files_ / "app/daemon", version);
  }
  // Downloads, and gives how that ended.
  Json download() {
    auto heard = events_.subscribe();
    updates_->start_download({}, events_);
    for (;;) {
      const HostEvent event = *std::get<0>(wait_for(heard));
      const auto phase = event.payload["phase"].text();
      // Any other phase is an end: "ready", "error" or "cancelled".
      if (phase != "downloading" && phase != "verifying") return event.payload;
    }
  }
  // What the application is told to install.
  Json apply() {
    auto heard = events_.subscribe();
    updates_->apply(events_);
    // One member means that the event just names the page of releases; an installation has more.
    // The tests tell them apart by that size.
    return std::get<0>(wait_for(heard))->payload;
  }

  const TemporaryDirectory files_;
  const EventBus events_{256};
  Guarded<std::map<std::string, std::string>> pages_;
  Watched<int> packages_;  // requests for the package
  // Comes after pages_ and packages_, which its handler uses, so it is destroyed before them.
  // updates_ is last and goes first, while the server still answers.
  TestServer server_{[this](auto& connection) {
    for (std::string request; !(request = connection.request()).empty();) {
      // The path begins after the four characters of "GET " and ends at the next space: "GET /sums
      // HTTP/1.1" gives "/sums".
      const std::string path = request.substr(4, request.find(' ', 4) - 4);
      std::optional<std::string> page;
      if (request.find("Bearer expired") != request.npos) {
        connection.send("HTTP/1.1 401 Unauthorized\r\nContent-Length: 0\r\n\r\n");
        continue;
      }
      if (const auto pages = pages_.lock(); pages->contains(path)) page = pages->at(path);
      if (path == "/package") packages_.update([](int& count) { ++count; });
      // Answered even when the page has been dropped, so a test can make the whole package fail
      // and its rest succeed. Bytes 4 to 6 of "package" are "age".
      if (path == "/package" && request.find("Range: bytes=4-") != request.npos) {
        connection.send(
            "HTTP/1.1 206 Partial Content\r\nContent-Range: bytes 4-6/7\r\n"
            "Content-Length: 3\r\n\r\nage");
      } else if (page) {
        connection.answer(*page);
      } else {
        connection.send("HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\n\r\n");
      }
    }
  }};
  std::optional<AppUpdates> updates_;
};

TEST_F(AppUpdatesTest, ANewVersionGetsToTheApplication) {
  EXPECT_EQ(updates_->status()["updateAvailable"], Json(false));
  ::setenv("GITHUB_TOKEN", "expired", 1);
  // The server refuses this token with 401, so the check gets its list by asking again without it.
  const Json found = updates_->check();
  ::unsetenv("GITHUB_TOKEN");
  // v1.9.0 is higher and comes first in the list, but it is a draft. The name of v1.3.0 is blank,
  // so its tag stands in.
  EXPECT_EQ(found["latestRelease"]["tagName"], Json("v1.3.0"));
  EXPECT_EQ(found["latestRelease"]["name"], Json("v1.3.0"));
  EXPECT_EQ(found["updateAvailable"], Json(true));

  EXPECT_EQ(download()["phase"], Json("ready"));
  const std::filesystem::path package = files_ / "updates/staged" / kPackage;
  set("/sums", "");  // nobody has to be asked again
  EXPECT_EQ(apply()["assetPath"], Json(package.string()));

  // The record is read from disk again, but that the package was proven is forgotten, so apply()
  // has to ask the publisher.
  start();
  EXPECT_EQ(updates_->status()["staged"]["releaseTag"], Json("v1.3.0"));
  EXPECT_EQ(apply().object()->size(), 1u) << "the publisher doesn't vouch for it any more";
  set("/sums", to_hex(sha256("package")) + " " + kPackage);
  EXPECT_EQ(apply()["applyMode"], Json("open-package"));
  // The stream is a temporary, so the file is written and closed when the statement ends. The
  // publisher's digest still fits the record; the file no longer does.
  std::ofstream(package) << "changed";
  EXPECT_THAT(failure_of([&] { updates_->apply(events_); }),
              StartsWith("Staged update integrity check failed"));

  EXPECT_EQ(updates_->discard()["staged"], Json());
  // Neither the write probes nor the partial package nor the directory moved aside may be left.
  EXPECT_TRUE(std::filesystem::is_empty(files_ / "updates"));
  EXPECT_EQ(failure_of([&] { updates_->apply(events_); }), "No staged update is ready to apply");
}

TEST_F(AppUpdatesTest, OnlyWhatThePublisherVouchesForIsProven) {
  set("/mirror/v1.3.0/brask-1.3.0-x64.dmg", "forged!");
  // "forged!" has seven bytes like "package", so the size gives nothing away and the digest has
  // to.
  EXPECT_EQ(download()["phase"], Json("ready")) << "the publisher's own copy is right";
  // Without this the next download would find the package staged and ask for nothing.
  updates_->discard();

  drop("/package");
  // The mirror is tried first and fails with a wrong digest. The last fault is the one told, here
  // that of the release's own address.
  EXPECT_EQ(download()["error"],
            Json("Update download failed with HTTP 404 for 'brask-1.3.0-x64.dmg'"));

  // The mirror may vouch for itself, but the application isn't told to install that.
  drop("/sums");
  set("/mirror/v1.3.0/SHA256SUMS.txt", to_hex(sha256("forged!")) + " " + kPackage);
  EXPECT_EQ(download()["phase"], Json("ready"));
  // The publisher's manifest is gone and apply() doesn't ask the mirror, so the event has the page
  // alone.
  EXPECT_EQ(apply().object()->size(), 1u);
  set("/sums", to_hex(sha256("package")) + " " + kPackage);
  // Now the publisher answers with another digest, which is an error and no longer a reason to
  // show the page.
  EXPECT_EQ(failure_of([&] { updates_->apply(events_); }),
            "Publisher checksum does not match the staged manifest");
}

TEST_F(AppUpdatesTest, AnInstalledVersionIsForgotten) {
  download();
  std::filesystem::create_directories(files_ / "app");
  // The tag in this file, without its blanks, is that of the staged package, so the package counts
  // as installed.
  std::ofstream(files_ / "active-runtime.json") << R"({"release_tag": " v1.3.0 "})";
  start();
  EXPECT_EQ(updates_->status()["staged"], Json());
  // It isn't just hidden from the status: the directory is removed.
  EXPECT_FALSE(std::filesystem::exists(files_ / "updates/staged"));

  // No file has to say so.
  std::filesystem::remove(files_ / "active-runtime.json");
  start();
  download();
  // Here the daemon's own version is the one sign that 1.3.0 is installed.
  start("1.3.0");
  EXPECT_EQ(updates_->status()["staged"], Json());
  EXPECT_EQ(updates_->status()["updateAvailable"], Json(false));

  std::ofstream(files_ / "active-runtime.json") << R"({"installMode": "unpacked-direct"})";
  start();
  EXPECT_EQ(failure_of([&] { updates_->start_download({}, events_); }),
            "In-place self-update is unavailable (unpacked-direct). Open the release page.");
}

TEST_F(AppUpdatesTest, ADownloadGoesOnWhereItWas) {
  const std::string part = "_download-" + to_hex(sha256("package")) + ".part";
  // The first four bytes under the name that fetch derives from the digest, so the download asks
  // for the rest from byte 4.
  std::ofstream(files_ / "updates" / part) << "pack";
  drop("/package");  // the rest is there
  EXPECT_EQ(download()["phase"], Json("ready"));
  updates_->discard();
  set("/package", "package");

  // Another window wants it as well.
  AppUpdates other(files_ / "updates", files_ / "app/daemon", "1.2.0");
  const int before = packages_.get();
  other.start_download({}, events_);
  EXPECT_EQ(download()["phase"], Json("ready"));
  while (other.status()["staged"].is_null()) sleep_for(std::chrono::milliseconds(5));
  // Whichever comes second waits for the lock file and then finds the package staged. The mirror's
  // path isn't counted, just "/package".
  EXPECT_EQ(packages_.get(), before + 1);
}

TEST_F(AppUpdatesTest, ADownloadCanBeCancelled) {
  // Sends 5 of 1000 bytes and then waits for another request, which keeps the download open until
  // it is cancelled.
  TestServer endless([](auto& connection) {
    connection.request();
    connection.send("HTTP/1.1 200 OK\r\nContent-Length: 1000\r\n\r\nbegin");
    connection.request();
  });
  ::setenv("BRASK_UPDATE_MIRROR_BASE", endless.url().c_str(), 1);
  auto heard = events_.subscribe();
  const Json started = updates_->start_download({}, events_);
  // Without a tag the call joins the running download, so the id is the same.
  EXPECT_EQ(updates_->start_download({}, events_)["download"]["taskId"],
            started["download"]["taskId"]);
  EXPECT_EQ(failure_of([&] { updates_->start_download("v7.0.0", events_); }),
            "Another update is downloading");
  EXPECT_EQ(failure_of([&] { updates_->discard(); }), "Cancel the download before discarding");
  EXPECT_EQ(failure_of([&] { updates_->cancel_download("x"); }), "Unknown update task");
  while (endless.accepted() == 0) sleep_for(std::chrono::milliseconds(5));
  updates_->cancel_download(std::string(*started["download"]["taskId"].text()));
  // Events from before the cancel are still in the queue and are passed over.
  while (std::get<0>(wait_for(heard))->payload["phase"] != Json("cancelled")) {
  }
  // The partial file is removed before the "cancelled" event is sent, so there is no need to wait
  // any longer.
  EXPECT_TRUE(std::filesystem::is_empty(files_ / "updates"));
}

TEST(FrontendUpdates, TheLatestStepIsRemembered) {
  Router router;
  add_frontend_update_commands(router);
  const EventBus events(64);
  const auto ask = [&](const std::string& command, const std::string& params) {
    return parse_json(answer_of(router, command, params, events));
  };
  // " a " and "a", as transactionId or transaction_id, have to mean the same transaction.
  ask("frontend_update_candidate_ready", R"({"transactionId": " a "})");
  const Json failed =
      ask("frontend_update_candidate_failed", R"({"transaction_id": "a", "message": " "})");
  // The message was blank, so a text of its own takes its place.
  EXPECT_EQ(failed["error"], Json("Frontend candidate failed"));
  EXPECT_EQ(failed["rolledBack"], Json(true));
  EXPECT_EQ(ask("get_frontend_update_status", R"({"transactionId": "a"})"), failed);
  // Another id must not get the state of the transaction that is remembered.
  EXPECT_EQ(ask("get_frontend_update_status", R"({"transactionId": "b"})")["status"],
            Json("unknown"));
}

}  // namespace
}  // namespace brask
