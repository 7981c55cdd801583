/*
 * Fills a configuration with secrets in different places, exports a bundle, reads the file back
 * and checks what is left of them. The same router then takes chat entries, to show how they lie
 * in the log and what is refused.
 */
#include <gtest/gtest.h>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"
#include "desktop/commands.h"
#include "settings/config/config_store.h"

namespace brask {
namespace {

TEST(Diagnostics, HoldNoSecrets) {
  const TemporaryDirectory files;
  const EventBus events(64);
  ConfigStore config(files / "app.json");
  config.set(
      "ai.models",
      JsonArray{
          {{"name", "m"}, {"api_key", "sk-1"}, {"custom_headers", {{"X-Gate", "open-sesame-42"}}}}},
      events);
  config.set("acp_clients.x.env", {{"GATE", "open"}}, events);
  // Secrets in arguments come in several shapes: a bare assignment, one behind an option, and a
  // quoted one inside a shell line. "MODE=fast" has to survive.
  config.set("acp_clients.x.args",
             JsonArray{"run", "-e", "SERVICE_TOKEN=0123456789", "--env=A_KEY=abcdefghij",
                       "MODE=fast", "export MY_SECRET='x y z 1 2 3' && serve"},
             events);
  // The password contains a slash, so the login can't be found by stopping at the first slash
  // after the scheme.
  config.set("ai.proxy.url", "http://me:hidden/for-ever@proxy:1", events);
  Router router;
  add_diagnostics_commands(router, files.path(), config, [] {
    return JsonObject{{"openedWorkspaceCount", 3}};
  });
  const Json answer = parse_json(answer_of(router, "export_diagnostics_bundle", "{}", events));
  const Json bundle = parse_json(*read_file(std::string(*answer["bundlePath"].text())));
  EXPECT_EQ(bundle["openedWorkspaceCount"], Json(3));
  EXPECT_EQ(
      bundle["configSnapshot"]["ai"]["models"],
      Json(JsonArray{
          {{"name", "m"}, {"api_key", "[REDACTED]"}, {"custom_headers", {{"X-Gate", "••••"}}}}}));
  // Neither this name nor its value, "open", looks like a secret; standing under "env" is enough
  // to hide it.
  EXPECT_EQ(bundle["configSnapshot"]["acp_clients"]["x"]["env"]["GATE"], Json("[REDACTED]"));
  EXPECT_EQ(bundle["configSnapshot"]["acp_clients"]["x"]["args"],
            Json(JsonArray{"run", "-e", "SERVICE_TOKEN=••••", "--env=A_KEY=••••", "MODE=fast",
                           "export MY_SECRET='••••' && serve"}));
  EXPECT_EQ(bundle["configSnapshot"]["ai"]["proxy"]["url"], Json("http://proxy:1"));

  const auto append = [&](const char* params) {
    return answer_of(router, "append_flow_chat_diagnostics", params, events);
  };
  EXPECT_EQ(append(R"({"entries": [{"b": 1, "a": "x"}, "text"]})"), "2");
  EXPECT_EQ(append(R"({"entries": [3]})"), "1");
  EXPECT_EQ(append(R"({"entries": {}})"), "Missing 'entries' array parameter");
  // The second call added to the file and the refused one left no trace. Members come out sorted
  // by name, whatever their order in the request.
  EXPECT_EQ(read_file(files / "logs/flow-chat-diagnostics.jsonl"),
            "{\"a\":\"x\",\"b\":1}\n\"text\"\n3\n");
}

}  // namespace
}  // namespace brask
