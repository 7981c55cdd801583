/*
 * Runs ExternalControl from both of its sides: commands go through a router, as the application
 * sends them, and HTTP calls go through a real client to a reserved port. Two workspaces are
 * opened beforehand, so that a grant for one can be seen to hide the other. Nothing listens until
 * a test has called start() and then switched the listener on.
 */
#include "desktop/control/external_control.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/net/http_client.h"
#include "base/net/http_server.h"
#include "base/net/reserved_port.h"
#include "base/rpc/answer_of.h"
#include "workspaces/catalog/opened_workspaces.h"

namespace brask {
namespace {

class ExternalControlTest : public testing::Test {
 protected:
  ExternalControlTest() {
    for (const char* name : {"mine", "other"}) {
      std::filesystem::create_directory(files_ / name);
      ids_[name] = open_workspace_path(workspaces_, files_ / name).id;
    }
    router_.add("c", [this](Call& call) { return control_.run(call); });
  }
  // A command that succeeds answers with a JSON object. Anything else is the message of a failure
  // and is returned as a JSON text, so that tests can compare both in the same way.
  Json run(const Json& params) {
    const std::string answer = answer_of(router_, "c", write_json(params), events_);
    return answer.starts_with('{') ? parse_json(answer) : Json(answer);
  }
  Json switch_on() {
    return run({{"operation", "setEnabled"}, {"enabled", true}, {"port", port_.number()}});
  }
  // Gives the status, a blank and the body, so an answer without a body is "401 " with the blank
  // at the end.
  std::string get(const std::string& path, HttpHeaders headers, const std::string& method = "GET") {
    const HttpReply reply = HttpClient().send({.url = "http://" + port_.address() + path,
                                               .method = method,
                                               .headers = std::move(headers)});
    const int status = wait_for(reply.head()).status;
    return std::to_string(status) + " " + reply.read_all(10000);
  }

  // The order of the members matters: control_ refers to workspaces_, and the command in router_
  // uses control_, so each has to be destroyed before what it uses.
  const TemporaryDirectory files_;
  const EventBus events_{64};
  WorkspaceStore workspaces_{StorageRoots::from_user_root(files_ / "data")};
  ExternalControl control_{files_ / "control.json", workspaces_};
  Router router_;
  std::map<std::string, std::string> ids_;
  const ReservedPort port_;
};

TEST_F(ExternalControlTest, ATokenShowsWhatItWasGivenFor) {
  control_.start();
  EXPECT_EQ(switch_on()["listening"], Json(true));
  // The number 5 is no text and "gone" is no opened workspace. Neither makes the command fail, and
  // only "mine" is shown later.
  const Json issued = run({{"operation", "issue"},
                           {"name", "CLI"},
                           {"workspaceIds", JsonArray{ids_["mine"], 5, "gone"}},
                           {"origin", "https://site.example"}});
  const std::string token(*issued["token"].text());
  EXPECT_EQ(token.size(), 74u);
  EXPECT_EQ(run({})["token"], Json());
  EXPECT_EQ(read_file(files_ / "control.json")->find(token), std::string::npos);

  const HttpHeaders::value_type key = {"Authorization", "Bearer " + token};
  const Json mine = {{"workspaces", JsonArray{{{"id", ids_["mine"]}, {"name", "mine"}}}}};
  EXPECT_EQ(get("/v1/workspaces", {key}), "200 " + write_json(mine));
  // Where several checks could refuse a call, the earlier one shows: a wrong host gives 403 and a
  // POST gives 405 although the token is right. The preflights have no token and depend on the
  // origin alone.
  const struct {
    HttpHeaders headers;
    const char* method;
    int status;
  } cases[] = {{{key, {"Origin", "https://site.example"}}, "GET", 200},
               {{key, {"Origin", "https://other.example"}}, "GET", 401},
               {{{"Authorization", "bearer " + token}}, "GET", 401},
               {{{"Authorization", "Bearer  " + token}}, "GET", 401},
               {{}, "GET", 401},
               {{key, {"Host", "evil.example"}}, "GET", 403},
               {{{"Origin", "https://site.example"}}, "OPTIONS", 204},
               {{{"Origin", "https://other.example"}}, "OPTIONS", 403},
               {{key}, "POST", 405}};
  for (const auto& [headers, method, status] : cases) {
    EXPECT_EQ(get("/v1/capabilities", headers, method).substr(0, 3), std::to_string(status))
        << method << " " << headers.size();
  }
  // The answer to "issue" already lists the new grant, the only one here. The server keeps
  // running, so the 401 that follows comes from the changed settings.
  run({{"operation", "revoke"}, {"id", issued["grants"].array()->at(0)["id"]}});
  EXPECT_EQ(get("/v1/workspaces", {key}), "401 ");
}

TEST_F(ExternalControlTest, APortThatIsTakenShowsAndIsTriedAgain) {
  control_.start();
  // Holds the port until reset() frees it, so that the first attempt of control_ is refused.
  std::optional<HttpServer> other(
      std::in_place, [](const HttpCall&) { return HttpAnswer(); },
      HttpServerSettings{.port = port_.number()});
  const Json taken = switch_on();
  EXPECT_EQ(taken["listening"], Json(false));
  EXPECT_THAT(*taken["error"].text(), testing::StartsWith("Cannot listen on 127.0.0.1:"));
  other.reset();
  // The port is free by now, but a status request doesn't try it again.
  EXPECT_EQ(run({})["listening"], Json(false));
  // Without "enabled" and "port" this changes no setting; it only makes the listener try once
  // more.
  EXPECT_EQ(run({{"operation", "setEnabled"}})["listening"], Json(true));
  EXPECT_EQ(run({{"operation", "setEnabled"}, {"port", 80}}), Json("Invalid listener port"));
  EXPECT_EQ(run({{"operation", "setEnabled"}, {"enabled", false}})["error"], Json());
}

TEST_F(ExternalControlTest, ADamagedFileIsSetAside) {
  // The id is a number where a text is required. That one field spoils the whole document, so the
  // defaults apply and "enabled" is false.
  const std::string damaged = R"({"enabled": true, "port": 5000, "grants": [{"id": 1}]})";
  replace_file(files_ / "control.json", damaged);
  control_.start();
  EXPECT_EQ(run({})["enabled"], Json(false));
  // Saves new settings under the same name, which is the moment when the old text could be
  // overwritten.
  run({{"operation", "issue"}, {"name", "x"}});
  int with_old = 0;
  for (const auto& entry : std::filesystem::directory_iterator(files_.path())) {
    if (!entry.is_regular_file()) continue;
    // Adds 1 for a file with exactly the old text. One such file has to be left, under whatever
    // name.
    with_old += read_file(entry.path()) == damaged;
  }
  EXPECT_EQ(with_old, 1) << "its grants must not be lost";
}

}  // namespace
}  // namespace brask
