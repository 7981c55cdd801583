/*
 * Tests channels from their key to the files of other programs. The editing functions are tried on
 * tables of texts before and after, or of texts that they must refuse. The commands run through a
 * Router whose settings and home directory lie in a temporary directory, with a TestServer in the
 * place of the service where its answers matter. Many checks come in pairs: an edit done twice, or
 * a preview after an apply, must change nothing more.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <filesystem>

#include "base/failure_of.h"
#include "base/files/json_file.h"
#include "base/files/temporary_directory.h"
#include "base/net/test_server.h"
#include "base/rpc/answer_of.h"
#include "models/catalog/model_catalog.h"
#include "models/channels/channel_settings.h"
#include "models/commands.h"
#include "settings/secret_places.h"

namespace brask {
namespace {

using testing::HasSubstr;
using testing::Not;

// Made to be awkward: the id isn't usable as a key as it stands, the name has quotes to escape,
// and the address ends in a slash that must go. The second model has only an id, which shows what
// is filled in for the rest.
ModelChannel relay() {
  return {.id = "My Relay #1",
          .name = "My \"Relay\"",
          .protocol = ChannelProtocol::openai,
          .base_url = "https://x.example/v1/",
          .api_key = "my-secret-key",
          .models = {{.id = "a", .display_name = "A", .context_window = 9}, {.id = "b"}}};
}

TEST(ModelChannel, HasAKeyThatOthersDerivedToo) {
  // The id comes first, and the name only counts when the id leaves nothing. Other characters
  // become one dash between words and vanish at the ends, so " Team__Proxy!! " gives "team-proxy".
  // When neither leaves anything, the key is "channel-" with a suffix, which is "0" for two empty
  // texts.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"My Relay #1", "x", "my-relay-1"},
      {" ", " Team__Proxy!! ", "team-proxy"},
      {"", "", "channel-0"},
      {"--", "日本", "channel-hwbr"},
  };
  for (const auto& [id, name, key] : cases) {
    ModelChannel channel;
    channel.id = id;
    channel.name = name;
    EXPECT_EQ(channel.key(), key) << id << name;
  }
}

TEST(ChannelSettings, KeepWhatPeopleHaveWrittenInYaml) {
  // The model "b" has no display name, so its id stands in as the name.
  const std::string entry =
      "  my-relay-1:\n    name: \"My \\\"Relay\\\"\"\n    baseUrl: \"https://x.example/v1\"\n"
      "    apiKey: \"my-secret-key\"\n    api: openai-completions\n    models:\n"
      "      - id: \"a\"\n        name: \"A\"\n      - id: \"b\"\n        name: \"b\"\n";
  // A new entry goes to the end of the providers, behind the comment there and before the next key
  // at the top level. An old entry is replaced in its place, along with its own comments. Quotes
  // around the key don't make it another name, but "my-relay-1:x" is one, since a colon without a
  // space after it doesn't end a key. Line ends of "\r\n" become "\n".
  const std::pair<std::string, std::string> cases[] = {
      {"", "providers:\n" + entry},
      {"top: 1\r\n", "top: 1\nproviders:\n" + entry},
      {"providers: # mine\n  other:\n    x: 1\n\n# end\nlast: 1\n",
       "providers: # mine\n  other:\n    x: 1\n\n# end\n" + entry + "last: 1\n"},
      {"providers:\n  \"my-relay-1\":\n    old: 1\n\n    # old\n  other:\n    x: 1\n",
       "providers:\n" + entry + "  other:\n    x: 1\n"},
      // Other programs refuse a document in which a name comes twice.
      {"providers:\n  my-relay-1: # the fast one\n    old: 1\n", "providers:\n" + entry},
      {"providers:\n  'my-relay-1' : {old: 1}\n  my-relay-1:x: 1\n",
       "providers:\n" + entry + "  my-relay-1:x: 1\n"},
  };
  for (const auto& [before, after] : cases) {
    EXPECT_EQ(with_channel_in_yaml(before, relay()), after);
    // The second edit has to find the entry that the first one wrote and put the same in its
    // place.
    EXPECT_EQ(with_channel_in_yaml(after, relay()), after) << "once is enough";
  }
}

TEST(ChannelSettings, KeepWhatPeopleHaveWrittenInToml) {
  // The key itself isn't written here, only the name of the variable that Codex reads it from.
  const std::string table =
      "\n[model_providers.my-relay-1]\nname = \"My \\\"Relay\\\"\"\n"
      "base_url = \"https://x.example/v1\"\nwire_api = \"responses\"\n"
      "env_key = \"BRASK_MY_RELAY_1_API_KEY\"\n";
  // These two have to stand before the first table header, because in TOML a key after a header
  // belongs to that table.
  const std::string choice = "model = \"a\"\nmodel_provider = \"my-relay-1\"\n";
  // In the second case the quoted "model" at the top is replaced, while the one in [profiles.a]
  // stays. In the third, the header with spaces is the same table as ours, the quote in its
  // comment opens no string, and [[list]] may come twice since it adds to an array.
  const std::pair<std::string, std::string> cases[] = {
      {"", choice + table},
      // What belongs to no table must not end up in ours.
      {"\"model\" = \"x\" # old\napproval = \"never\"\n\n[profiles.a]\nmodel = \"y\"\n",
       choice + "approval = \"never\"\n" + table + "\n[profiles.a]\nmodel = \"y\"\n"},
      {"[ model_providers . my-relay-1 ] # '\nold = 1\n[[list]]\n[[list]]\n",
       choice + table + "\n[[list]]\n[[list]]\n"},
  };
  for (const auto& [before, after] : cases) {
    EXPECT_EQ(with_channel_in_toml(before, relay()), after);
    EXPECT_EQ(with_channel_in_toml(after, relay()), after) << "once is enough";
  }
  // The third line opens [a] again, which TOML forbids for a plain table.
  EXPECT_EQ(failure_of([] { with_channel_in_toml("[a]\n[b]\n[a]", relay()); }),
            "toml_parse_failed: duplicate table definition at line 3");
}

TEST(ChannelSettings, RefuseWhatTheyWouldBreak) {
  // Only "a: [1" is broken YAML. The others are valid, but in forms where our lines can't simply
  // be put in: providers in braces, a deeper indent, a quoted "providers", or a list as the whole
  // document.
  for (const char* before : {
           "providers: {}\n",
           "providers:\n    other:\n        x: 1\n",  // ours would stand beside it
           "\"providers\":\n  other: 1\n",
           "a: [1\n",
           "- list\n",
       }) {
    EXPECT_THAT(failure_of([&] { with_channel_in_yaml(before, relay()); }),
                HasSubstr("yaml_parse_failed: "))
        << before;
  }
  // The first four are valid TOML. A table in braces can't be extended by a header, and the lines
  // inside the long strings and the array only look like keys and headers, so an edit by lines
  // would damage them. The last two are broken: a key given twice and a string without an end.
  for (const char* before : {
           "model_providers = {other = {name = \"x\"}}\n",
           "notes = '''\nmodel = 1\n'''\n",
           "notes = '''\n[model_providers.my-relay-1]\n'''\n",
           "matrix = [\n[1]\n]\n",
           "a = 1\na = 2\n",
           "a = \"\n",
       }) {
    EXPECT_THAT(failure_of([&] { with_channel_in_toml(before, relay()); }),
                HasSubstr("toml_parse_failed: "))
        << before;
  }
}

TEST(ChannelSettings, KeepWhatPeopleHaveWrittenInJson) {
  // Parsed before comparing, so the order of members and the spacing don't matter. The address
  // loses its "/v1" for Claude, and the second model becomes the small fast one.
  const Json claude = parse_json(
      with_channel_in_claude_settings(R"({"env": {"FOO": "1"}, "theme": "dark"})", relay()));
  EXPECT_EQ(claude, parse_json(R"({"env": {"FOO": "1", "ANTHROPIC_AUTH_TOKEN": "my-secret-key",
      "ANTHROPIC_BASE_URL": "https://x.example", "ANTHROPIC_MODEL": "a",
      "ANTHROPIC_SMALL_FAST_MODEL": "b"}, "model": "a", "theme": "dark"})"));
  // The options are merged, so the timeout that was there stays beside our key and address. Only
  // "a" has a context window, so only "a" gets limits.
  const Json opencode = parse_json(with_channel_in_opencode(
      R"({"provider": {"my-relay-1": {"options": {"timeout": 5}}, "other": 1}})", relay()));
  EXPECT_EQ(opencode, parse_json(R"({"provider": {"other": 1, "my-relay-1": {
      "name": "My \"Relay\"", "npm": "@ai-sdk/openai-compatible",
      "options": {"timeout": 5, "apiKey": "my-secret-key", "baseURL": "https://x.example/v1"},
      "models": {"a": {"name": "A", "limit": {"context": 9, "output": 4}}, "b": {"name": "b"}}}}})"));
  // An array can't take an entry by name, and replacing it would lose what people have there.
  EXPECT_EQ(failure_of([] { with_channel_in_opencode(R"({"provider": []})", relay()); }),
            "json_parse_failed: existing opencode provider must be an object");
}

TEST(ChannelSettings, SendNothingToTheServiceThatAChannelHadBefore) {
  ModelChannel channel = {.id = "c", .base_url = "https://old.example/v1", .models = {{.id = "m"}}};
  JsonArray models = with_channel_in_models({}, channel);
  // These two are added by hand, as if someone had set them on the entry after the channel was
  // made.
  models[0].set("request_url", "https://old.example/v1/chat/completions");
  models[0].set("custom_headers", {{"Authorization", "Bearer old"}});
  channel.api_key = "new";
  // Only the key has changed here, and the address is the same, so both settings must stay.
  const JsonArray same = with_channel_in_models(models, channel);
  EXPECT_NE(same[0].find("request_url"), nullptr);
  EXPECT_NE(same[0].find("custom_headers"), nullptr);
  channel.base_url = "https://new.example/v1";
  // With another address both must go, since the header would hand the old service's token to the
  // new one. The old address and the old token both contain "old", so one search finds either.
  const std::string moved = write_json(with_channel_in_models(models, channel));
  EXPECT_THAT(moved, testing::AllOf(HasSubstr("https://new.example/v1"), Not(HasSubstr("old"))));
}

// Whatever address passes the test has to work with each program, in the form that it wants.
TEST(ModelChannel, HasAnAddressForEachProgram) {
  using enum ChannelProtocol;
  const std::tuple<ChannelProtocol, std::vector<const char*>, const char*, const char*> cases[] = {
      {anthropic,
       {"https://h", "https://h/v1/", "https://h/v1/messages", "https://h/v1/models"},
       "https://h/v1",
       "https://h"},
      {openai,
       {"https://h/v1", "https://h/v1/chat/completions", "https://h/v1/models"},
       "https://h/v1",
       "https://h"},
      {gemini, {"https://h", "https://h/v1beta/models"}, "https://h/v1beta", "https://h"},
  };
  for (const auto& [protocol, written, opencode, claude] : cases) {
    for (const char* address : written) {
      ModelChannel channel = relay();
      channel.protocol = protocol;
      channel.base_url = address;
      EXPECT_EQ(parse_json(with_channel_in_opencode(
                    "", channel))["provider"]["my-relay-1"]["options"]["baseURL"],
                opencode)
          << address;
      // For Gemini only the address for opencode is checked.
      if (protocol == gemini) continue;
      EXPECT_EQ(
          parse_json(with_channel_in_claude_settings("", channel))["env"]["ANTHROPIC_BASE_URL"],
          claude)
          << address;
    }
  }
}

// The directory is declared first because the members after it take their paths from it, and so it
// is also destroyed last.
struct ChannelCommands : testing::Test {
  const TemporaryDirectory files;
  const EventBus events{32};
  ConfigStore settings{files / "app.json"};
  const PublicCatalogService known{files / "catalog.json"};
  const DaemonModelCatalog models{settings, known};
  Router router;

  ChannelCommands() {
    ::setenv("USERPROFILE", (files / "home").c_str(), 1);
    // The paths are taken from the environment while the commands are added, so the variable is
    // only needed around this call. USERPROFILE goes before HOME, which keeps the real home
    // directory out of the tests.
    add_channel_commands(router, settings, models, files / "app.json");
    ::unsetenv("USERPROFILE");
  }
  std::string answer(const std::string& method, const Json& params) {
    return answer_of(router, "brask_channel_sync_" + method, write_json(params), events);
  }
};

TEST_F(ChannelCommands, ShowWhatTheyThenDo) {
  // Gives the same answer to each request until an empty one ends the loop. That also covers the
  // question whether the service has the Responses API, without which codex would be refused
  // below. The list mixes an object and a bare id, and both forms must be read.
  TestServer service([](TestServer::Connection& connection) {
    while (!connection.request().empty()) {
      connection.answer(R"({"data": [{"id": "Coder", "display_name": "The Coder"}, "b"]})");
    }
  });
  const Json channel = {{"id", "c1"},
                        {"name", "Relay"},
                        {"protocol", "OpenAI"},
                        {"baseUrl", service.url("/v1")},
                        {"apiKey", "my-secret-key"}};
  EXPECT_EQ(answer("fetch_models", channel),
            R"({"models":[{"displayName":"The Coder","id":"Coder"},{"id":"b"}]})");
  // A model that isn't the channel's, to see that it outlives the apply.
  settings.set("ai.models", parse_json(R"([{"id": "mine"}])"), events);

  // The id is written in lower case on purpose: it must still find "Coder" and take over the
  // spelling of the service.
  const Json request = {{"channel", channel},
                        {"selectedModelIds", JsonArray{"coder"}},
                        {"targets", JsonArray{"brask", "omp", "codex", "claude-code"}}};
  const std::string preview = answer("preview", request);
  EXPECT_THAT(preview, HasSubstr("The Coder"));
  EXPECT_THAT(preview, Not(HasSubstr("my-secret-key")));
  EXPECT_FALSE(std::filesystem::exists(files / "home")) << "nothing is written yet";

  const Json applied = parse_json(answer("apply", request));
  EXPECT_EQ(applied["applied"].array()->size(), 4u) << write_json(applied);
  // Once all is applied, the same request must find nothing left to change, in the files as well
  // as in our own settings.
  const Json shown = parse_json(answer("preview", request));
  for (const Json& change : *shown["targets"].array()) {
    EXPECT_EQ(change["changed"], Json(false)) << write_json(change);
  }
  EXPECT_THAT(read_json_text(files / "home/.omp/agent/models.yml").value_or(""),
              HasSubstr("apiKey: \"my-secret-key\""));
  // The file has the key in it, so nobody but its owner may read or write it.
  EXPECT_EQ(std::filesystem::status(files / "home/.omp/agent/models.yml").permissions(),
            std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
  const Json models = (*settings.document())["ai"]["models"];
  // Our own "mine" stays first. The new entry follows, with the channel's id put before that of
  // the model.
  ASSERT_EQ(models.array()->size(), 2u);
  EXPECT_EQ((*models.array())[1]["id"], "c1:Coder");
}

// The user shares a key with other programs, and not with every agent that may read files.
TEST_F(ChannelCommands, WriteKeysOnlyWhereAgentsDontReadUnasked) {
  const Json channel = {{"id", "c1"}, {"apiKey", "my-secret-key"}};
  answer("apply", {{"channel", channel},
                   {"selectedModelIds", JsonArray{"coder"}},
                   {"targets", JsonArray{"omp", "codex", "opencode", "claude-code"}}});
  // Copied into a string, because the pointer from getenv() may no longer be good after setenv().
  const std::string old_home = std::getenv("HOME");
  ::setenv("HOME", (files / "home").c_str(), 1);
  // HOME points to the test's directory only while this is made, so that the places it knows are
  // those the commands wrote to.
  const SecretPlaces secrets({}, SecretPlaces::Keys::users_too);
  ::setenv("HOME", old_home.c_str(), 1);
  int keys = 0;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(files / "home")) {
    if (!entry.is_regular_file()) continue;
    if (read_json_text(entry.path()).value_or("").find("my-secret-key") == std::string::npos)
      continue;
    ++keys;
    EXPECT_TRUE(secrets.hold(entry.path())) << entry.path();
  }
  // Four targets are written, but codex gets only the name of a variable. The count also makes
  // sure that the loop has really checked files.
  EXPECT_EQ(keys, 3);
}

TEST_F(ChannelCommands, ShowNoSecretsInSettings) {
  // Each "hidden" value is reached another way: by the argument before it, after an equals sign,
  // by the name of a variable, as the password in an address, or as a header of whatever name. The
  // last one begins with the whole of "hidden-5", so masking the shorter one first would leave
  // "-and-more" behind.
  write_json_text(files / "home/.codex/config.toml", R"(
    approval = "never"
    [mcp_servers.a]
    args = ["--verbose", "--token", "hidden-1", "--api-key=hidden-2", "serve"]
    env = {GITHUB_TOKEN = "hidden-3", DB = "postgres://me:hidden-4@db/x", MODE = "fast"}
    [mcp_servers.b]
    http_headers = {X-Team = "hidden-5", X-Plain = "true"}
    bearer_token_env_var = "TEAM_TOKEN"
    [model_providers.relay]
    experimental_bearer_token = "hidden-5-and-more"
)");
  // The quote inside "hidden\"6" is escaped in the file, so the parsed value isn't what stands in
  // the text, and the mask has to cover the escaped form.
  write_json_text(files / "home/.config/opencode/opencode.json",
                  R"({"keybinds": {"leader": "ctrl+x"}, "mcp": {"c": {"headers": {"A": "hidden\"6"},
                      "environment": {"SMTP_PASSWORD": "hidden-7"}}}})");
  settings.set("ai.models",
               parse_json(R"([{"id": "c1:m", "custom_headers": {"X-Team": "hidden-8"}}])"), events);
  const std::string shown =
      answer("preview", parse_json(R"({"channel": {"id": "c1"}, "selectedModelIds": ["m"],
                                       "targets": ["codex", "opencode", "brask"]})"));
  EXPECT_THAT(shown, Not(HasSubstr("hidden")));
  EXPECT_THAT(shown, Not(HasSubstr("and-more")));
  // Masking too much would make the preview useless. Flags, names of variables, key bindings and
  // the part of an address before its password must stay readable.
  for (const char* harmless : {"--verbose", "serve", "fast", "true", "TEAM_TOKEN", "ctrl+x",
                               "BRASK_C1_API_KEY", "postgres://me:"}) {
    EXPECT_THAT(shown, HasSubstr(harmless));
  }
}

TEST_F(ChannelCommands, GoOnWhenOneTargetCannotBeChanged) {
  // The comment makes this invalid as JSON, so the edit has to refuse it instead of losing the
  // comment.
  write_json_text(files / "home/.config/opencode/opencode.json", "{ // comments\n}");
  const Json answered =
      parse_json(answer("apply", parse_json(R"({"channel": {"id": "c1"}, "selectedModelIds": ["m"],
                              "targets": ["opencode", "vim", "codex"]})")));
  // Codex comes last, after two failures, and is still written.
  EXPECT_EQ(answered["applied"].array()->size(), 1u);
  EXPECT_EQ(answered["partialFailures"],
            parse_json(R"([{"errorCode": "write_failed", "targetId": "opencode",
                            "message": "json_parse_failed: existing opencode config is not valid JSON"},
                           {"errorCode": "invalid_target", "targetId": "vim",
                            "message": "Unsupported channel sync target: 'vim'"}])"));
  EXPECT_EQ(read_json_text(files / "home/.config/opencode/opencode.json"), "{ // comments\n}");
  // Without any model the whole request is refused, and not one target after another.
  EXPECT_THAT(
      answer("apply", parse_json(R"({"channel": {"id": "c1"}, "targets": ["claude-code"]})")),
      HasSubstr("select at least one model"));
}

// Codex refuses its whole file for a service that it can't speak with.
TEST_F(ChannelCommands, LeaveCodexAloneWhereNobodyAnswersIt) {
  // Says 404 to everything, so there is no Responses API for Codex here.
  TestServer service([](TestServer::Connection& connection) {
    while (!connection.request().empty()) {
      connection.send("HTTP/1.1 404 X\r\nContent-Length: 0\r\n\r\n");
    }
  });
  const Json answered = parse_json(answer(
      "apply", {{"channel", {{"id", "c1"}, {"baseUrl", service.url("/v1")}, {"apiKey", "k"}}},
                {"selectedModelIds", JsonArray{"m"}},
                {"targets", JsonArray{"codex", "omp"}}}));
  EXPECT_EQ(answered["applied"].array()->size(), 1u);
  EXPECT_THAT(write_json(answered["partialFailures"]), HasSubstr("Responses API"));
  // Not even the directory may be made. The other target, omp, is written all the same.
  EXPECT_FALSE(std::filesystem::exists(files / "home/.codex"));
}

TEST_F(ChannelCommands, SayWhyAChannelDoesNotWork) {
  // The service repeats the key in its error, and the message passed on must not. The length of 29
  // is that of the body and has to change with it.
  TestServer refusing([](TestServer::Connection& connection) {
    while (!connection.request().empty()) {
      connection.send(
          "HTTP/1.1 401 X\r\nContent-Length: 29\r\n\r\n{\"error\":\"bad my-secret-key\"}");
    }
  });
  // The second address stands for a service that nobody runs, and the key in the fourth ends in a
  // space. Each must lead to its own code.
  const std::tuple<Json, const char*> cases[] = {
      {Json{{"baseUrl", refusing.url()}, {"apiKey", "my-secret-key"}}, "unauthorized"},
      {Json{{"baseUrl", "http://127.0.0.1:1"}, {"apiKey", "k"}}, "connect_failed"},
      {Json{{"baseUrl", "http://models"}, {"apiKey", "k"}}, "invalid_channel"},
      {Json{{"baseUrl", "https://x.example"}, {"apiKey", "k "}}, "invalid_channel"},
      {Json{{"protocol", "azure"}}, "unsupported_protocol"},
  };
  for (const auto& [request, code] : cases) {
    const std::string text = answer("test_connection", request);
    // A channel that doesn't work is still a proper answer with an object in it. Parsing anything
    // else would fail without showing the text.
    ASSERT_TRUE(text.starts_with("{")) << text;
    EXPECT_EQ(parse_json(text)["errorCode"], code) << text;
    EXPECT_THAT(text, Not(HasSubstr("my-secret-key")));
  }
}

}  // namespace
}  // namespace brask
