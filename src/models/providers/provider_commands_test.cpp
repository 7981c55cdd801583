/*
 * Tests the commands about models, credentials and subscriptions through a real router, and some
 * of the functions behind them directly. The fixture keeps its files in a temporary directory.
 * Service is a local HTTP server that answers from a function and remembers the requests, so a
 * test can check both what a command says and what was sent to whom. Several expected counts come
 * from tables elsewhere and change with them.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/crypto/encoding.h"
#include "base/failure_of.h"
#include "base/files/json_file.h"
#include "base/files/temporary_directory.h"
#include "base/net/test_server.h"
#include "base/rpc/answer_of.h"
#include "models/catalog/model_catalog.h"
#include "models/commands.h"
#include "models/engine_settings.h"
#include "models/providers/credentials.h"
#include "models/providers/model_listing.h"
#include "models/providers/opencode_plan.h"
#include "models/providers/reasoning_probe.h"
#include "models/providers/search_settings.h"
#include "models/providers/subscriptions.h"
#include "models/public_catalog/catalog_service.h"
#include "settings/activity.h"
#include "settings/config/config_store.h"

namespace brask {
namespace {

using testing::HasSubstr;
using testing::Not;

// The order of the members matters: the directory comes before the stores that take paths in it,
// settings and known before models, and the router last, so that it goes first and its handlers
// never outlive what they refer to.
struct ProviderCommands : testing::Test {
  const TemporaryDirectory files;
  const EventBus events{32};
  ConfigStore settings{files / "app.json"};
  PublicCatalogService known{files / "cache" / "catalog.json"};
  DaemonModelCatalog models{settings, known};
  Activity activity;
  ProviderCredentials credentials{files / "credentials.json", {kOwnerOnly}};
  SubscriptionAccounts subscriptions{files / "subscriptions.json"};
  Router router;

  ProviderCommands() {
    add_provider_commands(router, settings, models, known, activity);
    add_credential_commands(router, credentials);
    add_subscription_commands(router, subscriptions);
  }

  // The text as the router gives it. For a command that fails, this is the message of the failure.
  std::string answer(const std::string& method, const Json& params = {}) {
    return answer_of(router, method, write_json(params), events);
  }
  // For answers that are JSON; the bare message of a failure can't be parsed.
  Json result(const std::string& method, const Json& params = {}) {
    return parse_json(answer(method, params));
  }
};

// Answers every request by itself, and remembers them.
struct Service {
  using Answer = std::pair<int, std::string>;
  // The answer function runs on the server's side while the test waits for its command, so what it
  // captures has to outlive the Service.
  explicit Service(std::function<Answer(const std::string&)> answer)
      : server([this, answer](TestServer::Connection& connection) {
          // One connection may bring several requests; an empty one means that no more will come.
          for (std::string request; !(request = connection.request()).empty();) {
            const auto [status, body] = answer(request);
            // Remembered before the reply goes out, so a test that has its answer also finds the
            // request.
            requests.lock()->push_back(request);
            connection.send("HTTP/1.1 " + std::to_string(status) + " X\r\nContent-Length: " +
                            std::to_string(body.size()) + "\r\n\r\n" + body);
          }
        }) {}
  // Declared before the server, since its handler writes here: this has to exist before the server
  // starts and until it has stopped.
  Guarded<std::vector<std::string>> requests;
  TestServer server;
};

TEST(ListingUrl, ComesFromWhateverAddressPeopleHave) {
  using enum ProviderKind;
  // Blanks, a "#" at the end and the path of a single operation go away, whatever their case,
  // while a query stays behind the new path. The OpenAI kinds take a missing version as it is; for
  // Anthropic and Gemini it is added, as "/v1" and "/v1beta".
  const std::tuple<ProviderKind, const char*, const char*> cases[] = {
      {openai_chat, " https://x.example/v1/Chat/Completions/ ", "https://x.example/v1/models"},
      {openai_responses, "https://x.example/v1/responses#", "https://x.example/v1/models"},
      {openai_chat, "https://x.example", "https://x.example/models"},
      {openai_chat, "https://x.example/v1?k=1#", "https://x.example/v1/models?k=1"},
      {anthropic, "https://x.example/v1/messages", "https://x.example/v1/models"},
      {anthropic, "https://x.example", "https://x.example/v1/models"},
      {gemini, "https://x.example/v1beta/models/m:go", "https://x.example/v1beta/models"},
      {gemini, "https://x.example", "https://x.example/v1beta/models"},
  };
  for (const auto& [kind, url, expected] : cases) EXPECT_EQ(listing_url(kind, url), expected);
}

TEST(ReadListing, TakesWhatServicesWrite) {
  using enum ListingForm;
  // In the first listing a length of 0 counts as unknown, so 9 is taken from "limit". "models/a"
  // becomes "a", which makes the second entry a duplicate; {} and 7 are passed over, and the bare
  // "b" is an id. In the second, 4294967296 is one more than 32 bits hold, and no window is given
  // at all. Gemini's "e" can't generate, so it is left out. The codex models come by priority, -1
  // before 5 before none, without the hidden one.
  const std::tuple<ListingForm, const char*, const char*> cases[] = {
      {usual, R"({"data": [{"id": "models/a", "name": "A", "context_length": 0, "limit":
          {"context": 9}, "thinking_levels": [" Low", "low", 3, ""]}, {"id": "a"}, {}, 7, "b"]})",
       R"([{"context_window":9,"display_name":"A","id":"a","supported_reasoning_efforts":["low"]},)"
       R"({"id":"b"}])"},
      {usual, R"([{"id": "x", "type": "Rerank", "max_model_len": 4294967296, "limit":
          {"context": 9}}])",
       R"([{"id":"x","is_embedding":true}])"},
      {gemini, R"({"models": [{"name": "models/g", "displayName": "G", "inputTokenLimit": 5},
          {"name": "e", "supportedGenerationMethods": ["embed"]}]})",
       R"([{"context_window":5,"display_name":"G","id":"g"}])"},
      {codex, R"({"models": [{"slug": "c"}, {"slug": "b", "priority": 5}, {"slug": "a",
          "priority": -1}, {"slug": "d", "visibility": "Hidden"}]})",
       R"([{"id":"a"},{"id":"b"},{"id":"c"}])"},
  };
  for (const auto& [form, listing, expected] : cases) {
    // Compared as text, which also fixes the order of the models and that empty members are left
    // out.
    EXPECT_EQ(write_json(to_json(read_listing(parse_json(listing), form))), expected);
  }
}

// Nobody could stop that.
TEST(ReadListing, TakesNoLongerThanTheListIsLong) {
  JsonArray endless;
  // All ids differ, so none may be dropped. Comparing each with all before it would take about 1.8
  // billion comparisons.
  for (int i = 0; i < 60'000; ++i) endless.push_back(std::to_string(i));
  const Deadline start = Clock::now();
  EXPECT_EQ(read_listing({{"data", endless}}, ListingForm::usual).size(), endless.size());
  // Words that announce a list of efforts, ten thousand times, and never a list after them. A
  // search that starts over at each of them and runs to the end would take quadratic time.
  std::string refusal = "effort";
  for (int i = 0; i < 10'000; ++i) refusal += " one of";
  EXPECT_FALSE(efforts_in_error(refusal));
  EXPECT_LT(Clock::now() - start, std::chrono::seconds(30)) << "it was minutes";
}

TEST(OpenCodePlan, TellsHowEachOfItsModelsIsReached) {
  // Slashes at the end don't matter, but the address of a single operation is not a plan's.
  EXPECT_EQ(opencode_plan("https://opencode.ai/zen/go/v1//"), OpenCodePlan::go);
  EXPECT_FALSE(opencode_plan("https://opencode.ai/zen/v1/chat/completions"));
  // One model for each rule: "a" has an id to be trimmed, "old" is retired, "c" and "d" name their
  // own package. "e" has an empty one, so its address decides once the last slash is gone. "f" has
  // an unknown package and no address, so it is missing below.
  const Json catalog = parse_json(R"({
    "opencode": {"npm": "@ai-sdk/openai-compatible", "models": {
      "b": {"name": "Beta"}, "a": {"id": " A "}, "old": {"status": "deprecated"},
      "c": {"provider": {"npm": "@ai-sdk/anthropic"}}, "d": {"provider": {"npm": "@ai-sdk/openai"}},
      "e": {"provider": {"npm": "", "api": "https://x.example/messages/"}},
      "f": {"provider": {"npm": "@x/y"}}}},
    "opencode-go": {"models": {"x": {"name": 7}}}})");
  std::string found;
  for (const ListedModel& model : read_opencode_models(catalog, OpenCodePlan::zen)) {
    found += model.id + " " + *model.request_url + "\n";
  }
  // Grouped by format: chat completions, responses, messages. Within the first group "A" comes
  // before "b", whose name is "Beta".
  EXPECT_EQ(found,
            "A https://opencode.ai/zen/v1/chat/completions\n"
            "b https://opencode.ai/zen/v1/chat/completions\n"
            "d https://opencode.ai/zen/v1/responses\n"
            "c https://opencode.ai/zen/v1/messages\n"
            "e https://opencode.ai/zen/v1/messages\n");
  // A name that isn't text makes the whole provider unreadable, not just the one model.
  EXPECT_THAT(failure_of([&] { read_opencode_models(catalog, OpenCodePlan::go); }),
              HasSubstr("parse OpenCode base provider opencode-go"));
}

TEST_F(ProviderCommands, ListTheModelsOfAPlanFromTheCatalogueThatIsThere) {
  // Both plans have to be here although one is asked for, because current_catalog checks both
  // before it keeps any. It keeps them for an hour for the whole process, so another test in the
  // same process that listed a plan with a different catalogue would still be told of this one.
  write_json_text(files / "cache" / "catalog.json",
                  R"({"opencode": {"npm": "@ai-sdk/openai", "models": {"a": {}}},
                      "opencode-go": {"models": {"b": {}}}})");
  // The plan's address alone leads to the catalogue: the model's format and request address appear
  // without any service being asked.
  EXPECT_EQ(answer("list_ai_models_by_config", {{"base_url", "https://opencode.ai/zen/v1"}}),
            R"([{"api_format":"responses","base_url":"https://opencode.ai/zen/v1","id":"a",)"
            R"("request_url":"https://opencode.ai/zen/v1/responses"}])");
}

TEST_F(ProviderCommands, ListTheModelsOfAService) {
  Service service([](const std::string& request) -> Service::Answer {
    // The blank after the path makes it match as a whole. A request to "/models" gets the 404
    // below, so the listing succeeds only if "/v1/models" is tried as well.
    if (request.starts_with("GET /v1/models ")) return {200, R"({"data": [{"id": "m"}]})"};
    if (request.starts_with("GET /gone")) {
      // The service repeats the key in its error, to show that it doesn't reach the user.
      return {500, R"({"error": {"message": "no my-secret-key today"}})"};
    }
    return {404, ""};
  });
  settings.set(
      "ai.models",
      JsonArray{
          {{"id", "saved"}, {"api_key", "my-secret-key"}, {"base_url", service.server.url("")}}},
      events);
  // A blank key counts as none, so the stored one is used; it may be, as the address is on the
  // host it was stored for.
  Json request = {{"id", "saved"}, {"base_url", service.server.url("")}, {"api_key", " "}};
  EXPECT_EQ(answer("list_ai_models_by_config", {{"config", request}}), R"([{"id":"m"}])")
      << "also when the address lacks the version";
  EXPECT_THAT(service.requests.lock()->back(), HasSubstr("authorization: Bearer my-secret-key"));

  // Still the same host, so the stored key is sent and comes back in the error. The message keeps
  // its first and last two characters.
  request.set("base_url", service.server.url("/gone"));
  // The members stand directly in the parameters this time, where the call above had them under
  // "config". access_in takes both.
  EXPECT_EQ(answer("list_ai_models_by_config", request),
            "Failed to list models: HTTP 500 (no my••••ey today)");
  // web_address has nothing for such a scheme, so this fails before any request.
  request.set("base_url", "ftp://x.example");
  EXPECT_EQ(answer("list_ai_models_by_config", request),
            "API base URL must be an absolute http(s) URL: 'ftp://x.example'");
}

TEST_F(ProviderCommands, SendNoKeyBesideHeadersThatReplaceOurs) {
  // A GET is the listing; anything else is a question to the model and is answered with a short
  // event stream.
  Service service([](const std::string& request) -> Service::Answer {
    if (request.starts_with("GET")) return {200, R"({"data": [{"id": "m"}]})"};
    return {200,
            "data: {\"choices\": [{\"delta\": {\"content\": \"OK\"}, \"finish_reason\": \"stop\"}]}"
            "\n\ndata: [DONE]\n\n"};
  });
  Json request = {{"base_url", service.server.url("/v1")},
                  {"api_key", "my-key"},
                  {"model_name", "m"},
                  {"custom_headers_mode", "replace"}};
  // The first round has a header to replace the login, the second asks for the same mode without
  // any header.
  for (const bool has_own : {true, false}) {
    request.set("custom_headers", has_own ? Json{{"X-Login", "mine"}} : Json());
    answer("list_ai_models_by_config", request);
    EXPECT_EQ(result("test_ai_config_connection", {{"config", request}})["success"], Json(true));
    // Takes the requests out, so that the next round counts its own.
    const std::vector<std::string> requests = std::exchange(*service.requests.lock(), {});
    // One for the listing and one for the question.
    EXPECT_EQ(requests.size(), 2u);
    for (const std::string& sent : requests) {
      // With a header of one's own, both requests carry it and neither carries the key. Without
      // one the mode has no effect, and the key is sent as usual.
      EXPECT_THAT(sent, HasSubstr(has_own ? "X-Login: mine" : "my-key"));
      if (has_own) EXPECT_THAT(sent, Not(HasSubstr("my-key")));
    }
  }
}

TEST_F(ProviderCommands, KeepAKeyWithTheServiceItWasMeantFor) {
  // Stands for a server that the keys weren't entered for.
  Service other([](const std::string&) -> Service::Answer { return {200, "[]"}; });
  Service service([&](const std::string&) -> Service::Answer { return {200, "[]"}; });
  // Sends whoever asks to the other server, which differs at least in its port.
  TestServer redirecting([&](TestServer::Connection& connection) {
    while (!connection.request().empty()) {
      connection.send("HTTP/1.1 302 X\r\nContent-Length: 0\r\nLocation: " + other.server.url() +
                      "\r\n\r\n");
    }
  });
  // The redirect isn't followed but reported with its status, and the other server never hears of
  // it.
  EXPECT_THAT(answer("list_ai_models_by_config",
                     {{"base_url", redirecting.url("/v1")}, {"api_key", "key"}}),
              HasSubstr("HTTP 302"));
  EXPECT_TRUE(other.requests.lock()->empty());

  // One that is stored doesn't go where its model is only tried out, also when the address for its
  // requests is still the old one.
  for (const Json& whole : {Json(), Json("https://relay.example/v1/chat/completions")}) {
    // In the first round nothing but the base is stored. In the second the stored request address
    // remains in force while the request changes the base, so the hosts asked are the old and the
    // new one together, and one known host among them mustn't be enough.
    settings.set("ai.models",
                 JsonArray{{{"id", "m"},
                            {"base_url", "https://relay.example"},
                            {"request_url", whole},
                            {"api_key", "stored"}}},
                 events);
    answer("list_ai_models_by_config", {{"id", "m"}, {"base_url", other.server.url("/v1")}});
  }
  {
    // Locked within a block of its own: the server needs the same lock to remember the requests
    // that come later.
    const auto asked = other.requests.lock();
    // Both rounds did ask the other server, so the missing key isn't just due to a missing
    // request.
    EXPECT_EQ(asked->size(), 2u);
    for (const std::string& request : *asked) EXPECT_THAT(request, Not(HasSubstr("stored")));
  }

  // The settings may say once for all models of a provider where it is found.
  const auto set_provider = [&](const std::string& url) {
    // Address and key for all models of the provider "acme". One model writes its name as "Acme"
    // and has its own key; the other has neither an address nor a key.
    const Json provider = {{"provider", "openai"}, {"base_url", url}, {"api_key", "shared"}};
    const Json stored = {{"id", "m"}, {"provider", "Acme"}, {"api_key", "stored"}};
    const Json keyless = {{"id", "n"}, {"provider", "acme"}};
    settings.set("ai",
                 {{"providers", {{"acme", provider}}}, {"models", JsonArray{stored, keyless}}},
                 events);
  };
  set_provider(service.server.url("/v1"));
  // A model's own key goes before the provider's, and both are sent to the provider's address,
  // since the models name no other.
  for (const auto& [id, key] : {std::pair("m", "Bearer stored"), std::pair("n", "Bearer shared")}) {
    EXPECT_EQ(answer("list_ai_models_by_config", {{"id", id}}), "[]");
    EXPECT_THAT(service.requests.lock()->back(), HasSubstr(key));
  }
  // Now the provider is elsewhere, while the request points to the other server. Neither the
  // model's key nor the shared one may go there, and no usual key takes their place.
  set_provider("https://acme.example");
  for (const char* id : {"m", "n"}) {
    answer("list_ai_models_by_config", {{"id", id}, {"base_url", other.server.url("/v1")}});
    EXPECT_THAT(other.requests.lock()->back(), Not(HasSubstr("Bearer")));
  }
}

TEST_F(ProviderCommands, ShowEveryModelWithWhatItCanBeTold) {
  // The entry with a blank id is dropped, which leaves two. The default model is written with
  // blanks around it, to show that the session's id is trimmed.
  settings.set("ai", parse_json(R"({"models": [
      {"id": " "}, {"id": "gpt-5", "enabled": false, "api_key": "k"},
      {"id": "x", "provider": "zeta", "capabilities": [], "supportedReasoningEfforts": ["low"]}],
      "default_models": {"primary": " gpt-5 "}})"),
               events);
  const Json catalog = result("get_ai_model_catalog");
  EXPECT_EQ(catalog["session_model_id"], "gpt-5");
  ASSERT_EQ(catalog["models"].array()->size(), 2u);
  const Json& first = std::as_const(*catalog["models"].array())[0];
  EXPECT_EQ(first["enabled"], Json(false));
  EXPECT_EQ(first["reasoning"]["presets"].array()->size(), 4u);
  const Json& second = std::as_const(*catalog["models"].array())[1];
  // An empty list of capabilities is answered as plain text chat.
  EXPECT_EQ(second["capabilities"], Json(JsonArray{"text_chat"}));
  EXPECT_EQ(second["supported_reasoning_efforts"], Json(JsonArray{"low"}));

  // Needs no configured model: the id and the address in the request are enough.
  EXPECT_EQ(result("project_ai_model_reasoning_catalog",
                   {{"modelId", "gpt-4o"}, {"baseUrl", "https://api.openai.com/v1"}}),
            parse_json(R"({"status": "unsupported"})"));
  // Answers null and creates the directory by itself; nothing in this test has written a catalogue
  // there.
  EXPECT_EQ(answer("reveal_models_dev_cache_directory"), "null");
  EXPECT_TRUE(std::filesystem::is_directory(files / "cache"));
}

// Takes "low" and "high", and thinks unless it is told not to by its template.
Service::Answer thinking_model(const std::string& request) {
  // Offers no list of models, so what it can do has to be found out by asking.
  if (request.starts_with("GET")) return {404, ""};
  // The body begins after the blank line, whose "\r\n\r\n" is four characters long.
  const Json body = parse_json(request.substr(request.find("\r\n\r\n") + 4));
  // No effort at all is accepted like "low", so a plain question works.
  const auto effort = body["reasoning_effort"].text().value_or("low");
  if (effort != "low" && effort != "high") {
    // The refusal names the allowed values, which is what the probe reads, and repeats the key.
    return {400, R"({"error": {"message": "my-key: reasoning_effort must be one of: low, high"}})"};
  }
  const bool thinks = body["chat_template_kwargs"]["enable_thinking"].boolean().value_or(true);
  // Thinking shows as reasoning_content. A pair of tags with just a blank between them has to
  // count as not thinking.
  return {200, thinks ? R"({"choices": [{"message": {"reasoning_content": "hm"}}]})"
                      : R"({"choices": [{"message": {"content": "<think> </think>2"}}]})"};
}

TEST_F(ProviderCommands, FindOutHowAModelThinks) {
  Service service(thinking_model);
  const Json request = {
      {"modelId", "m"}, {"baseUrl", service.server.url("/v1")}, {"api_key", "my-key"}};
  // "low" and "high" come from the refusal. "none" stands before them because the template can
  // switch thinking off, though the service doesn't accept it as an effort.
  EXPECT_EQ(answer("probe_model_reasoning_capabilities", request),
            R"({"default_thinking_enabled":true,"detected_via":"error_whitelist","model_id":"m",)"
            R"("reasoning_off_strategy":"chat_template_kwargs_disable",)"
            R"("supported_reasoning_efforts":["none","low","high"]})");
  // Fixes the price of a probe: a change to the questions it asks, or to their number, shows up
  // here.
  EXPECT_EQ(service.requests.lock()->size(), 11u);

  // Refuses everything, with its message in a list under "detail". The hint below joins the
  // message and the place, leaves out the index 0 and masks the value that came from a custom
  // header.
  Service refusing([](const std::string&) -> Service::Answer {
    return {403, R"({"detail": [{"msg": "not with my-long-key", "loc": ["body", 0, "key"]}]})"};
  });
  EXPECT_EQ(
      answer("probe_model_reasoning_capabilities", {{"model_id", "m"},
                                                    {"base_url", refusing.server.url("/v1")},
                                                    {"custom_headers", {{"X", "my-long-key"}}}}),
      R"({"detected_via":"fallback","error_hint":"not with my••••ey body.key","model_id":"m",)"
      R"("supported_reasoning_efforts":[]})");
  // Of the best-known models everybody knows it, also where such requests aren't understood.
  for (const Json& format : {Json("anthropic"), Json()}) {
    const char* const model = format.is_null() ? "gpt-5" : "claude-sonnet-4-5";
    // The service refuses these as well, so the efforts can't come from its answers. Without a
    // format the provider is "openai", which suits gpt-5.
    const Json found =
        result("probe_model_reasoning_capabilities",
               {{"model_id", model}, {"base_url", refusing.server.url("/v1")}, {"format", format}});
    EXPECT_EQ(found["source"], "heuristic") << write_json(found);
    EXPECT_GT(found["supported_reasoning_efforts"].array()->size(), 1u);
  }
  // The request already says which efforts there are. It has no address, and "Low" is returned as
  // it was written.
  EXPECT_EQ(
      answer(
          "probe_model_reasoning_capabilities",
          parse_json(R"({"modelId": "m", "reasoning": {"supportedReasoningEfforts": ["Low"]}})")),
      R"({"detected_via":"model_metadata","model_id":"m","supported_reasoning_efforts":["Low"]})");
}

TEST(EffortsInError, AreThoseThatTheServiceOffers) {
  // Quotes, commas and "and" may separate the values. "max" comes after the list, as the value
  // that was refused, and isn't taken. "HIGH, MINIMAL" comes out in lower case with the weaker one
  // first, so the order isn't that of the message. A list without known names gives nothing, and
  // neither does "must be low", which announces no list.
  const std::pair<const char*, const char*> cases[] = {
      {"Invalid value for reasoning_effort. Supported values are: 'low', 'medium' and 'high'.",
       R"(["low","medium","high"])"},
      {"reasoning_effort must be one of: low, high, xhigh; got max", R"(["low","high","xhigh"])"},
      {"Unsupported thinking level. Allowed values: HIGH, MINIMAL", R"(["minimal","high"])"},
      {"model gpt-4.1 supports reasoning effort choices: x-high, extreme", "null"},
      {"must be low", "null"},
  };
  for (const auto& [message, expected] : cases) {
    const auto efforts = efforts_in_error(message);
    EXPECT_EQ(efforts ? write_json(JsonArray(efforts->begin(), efforts->end())) : "null", expected);
  }
}

TEST_F(ProviderCommands, ProbeAGateway) {
  // Starts a gateway for a single probe and returns the status with the number of models, as in
  // "ready2". An empty text stands for a refusal with 401.
  const auto probe = [&](const char* greeting, const char* listing) {
    Service gateway([&](const std::string& request) -> Service::Answer {
      // The greeting is expected beside the version, not below it: for "/x/v1/" it is at
      // "/x/api/hello".
      const char* const body = request.starts_with("GET /x/api/hello ") ? greeting : listing;
      return *body ? Service::Answer{200, body} : Service::Answer{401, ""};
    });
    const Json found = result("probe_vizize_gateway", {{"base_url", gateway.server.url("/x/v1/")}});
    // The address comes back without its last slash, whatever the status is.
    EXPECT_EQ(found["base_url"], gateway.server.url("/x/v1"));
    return std::string(found["status"].text().value()) +
           std::to_string(found["models"].array()->size());
  };
  constexpr const char* kHello = R"({"name": "vizize", "version": "1"})";
  // "a" is listed twice but counted once.
  EXPECT_EQ(probe(kHello, R"({"data": [{"id": "a"}, {"id": "b"}, {"id": "a"}]})"), "ready2");
  EXPECT_EQ(probe(kHello, R"({"data": []})"), "empty0");
  // A list whose entries all lack an id is a broken one, not an empty one.
  EXPECT_EQ(probe(kHello, R"({"data": [{"id": " "}]})"), "catalog_error0");
  EXPECT_EQ(probe(kHello, ""), "access_denied0");
  // Another name in the greeting settles it, although the listing would be refused as well.
  EXPECT_EQ(probe(R"({"name": "Devuzi"})", ""), "unrecognized0");
  EXPECT_EQ(probe("", ""), "access_denied0");
  // An address with a user name in it isn't accepted.
  EXPECT_EQ(result("probe_vizize_gateway", {{"base_url", "http://me@x.example"}})["status"],
            "invalid_address");
  // 7 can't be read as a proxy, so probe_proxy throws with this text. No address is given, which
  // shows that the proxy is looked at first.
  write_json_text(files / "app.json", R"({"ai": {"proxy": 7}})");
  EXPECT_EQ(answer("probe_vizize_gateway"), "Invalid AI proxy configuration");
}

TEST_F(ProviderCommands, TryAnImageService) {
  // Begins like a PNG and goes on with filler, so the type has to be told from the beginning;
  // there is no real picture to decode.
  const std::string png = to_base64("\x89PNG\r\n\x1a\n" + std::string(20, 'x'));
  std::string next;
  Service service([&](const std::string&) -> Service::Answer {
    // The text of the case decides: three characters are a status with an empty body, anything
    // else is a body sent with 200.
    return next.size() == 3 ? Service::Answer{std::stoi(next), ""} : Service::Answer{200, next};
  });
  // The first empty entry is passed over for the one with a picture. An error code counts although
  // the status is 200. A file address and Base64 that holds no picture are both the provider's
  // fault. The last dialect ends as "auth" whatever the service says.
  const std::tuple<const char*, std::string, const char*> cases[] = {
      {"openai_images", R"({"data": [{}, {"b64_json": ")" + png + "\"}]}", "image/png"},
      {"dashscope_native",
       R"({"output": {"choices": [{"message": {"content": [{"image": "data:image/png;base64,)" +
           png + "\"}]}}]}}",
       "image/png"},
      {"dashscope_native", R"({"code": "Throttling", "output": {"results": []}})", "rate_limited"},
      {"openai_images", R"({"data": []})", "empty_result"},
      {"openai_images", R"({"data": [{"url": "file:///etc/passwd"}]})", "provider"},
      {"openai_images", R"({"data": [{"b64_json": "AAAA"}]})", "provider"},
      {"openai_images", "403", "auth"},
      {"chatgpt_codex", "", "auth"},
  };
  for (const auto& [dialect, reply, expected] : cases) {
    next = reply;
    const Json tried =
        result("test_image_generation_service", {{"service",
                                                  {{"dialect", dialect},
                                                   {"baseUrl", service.server.url("/v1")},
                                                   {"model", "painter"},
                                                   {"params", {{"size", "8×9"}}}}}});
    // One column serves both outcomes: the type of the picture after a success, the kind of error
    // otherwise.
    EXPECT_EQ((tried["success"] == Json(true) ? tried["mime"] : tried["error_kind"]), expected)
        << reply;
  }
  // A colon and a blank can't be part of a header's name. The members stand directly in the
  // parameters here, without "service" around them.
  EXPECT_EQ(
      result("test_image_generation_service", {{"dialect", "openai_images"},
                                               {"baseUrl", service.server.url()},
                                               {"model", "painter"},
                                               {"customHeaders", {{"A: b", "c"}}}})["message"],
      "Invalid custom header name");
  // No port without a host, no such scheme, no blank in an address. Each has to end as a fault of
  // the settings, not as a failed connection to the service.
  for (const char* proxy : {"http://:port", "ftp://proxy.invalid", "a b:c"}) {
    write_json_text(files / "app.json",
                    write_json({{"ai", {{"proxy", {{"enabled", true}, {"url", proxy}}}}}}));
    const Json tried = result(
        "test_image_generation_service",
        {{"dialect", "openai_images"}, {"baseUrl", "http://art.invalid"}, {"model", "painter"}});
    EXPECT_EQ(tried["error_kind"], "config");
    EXPECT_EQ(tried["message"], "Invalid HTTP proxy configuration") << proxy;
  }
  // The size was entered with a multiplication sign, and each dialect writes it in its own way.
  // The numbers are those of the first two cases, so these have to stay in front.
  EXPECT_THAT(service.requests.lock()->at(0), HasSubstr(R"("size":"8x9")"));
  EXPECT_THAT(service.requests.lock()->at(1), HasSubstr(R"("size":"8*9")"));
}

TEST_F(ProviderCommands, KeepCredentialsToThemselves) {
  // A secret that isn't text is passed over in favour of "apiKey". Provider and key are trimmed.
  EXPECT_EQ(answer("save_web_search_credential",
                   {{"provider", " tavily "}, {"secret", 7}, {"apiKey", " k "}}),
            R"({"configured":true,"provider":"tavily"})");
  // Here the blank secret is text and decides, so "apiKey" isn't looked at and nothing is stored.
  EXPECT_EQ(answer("save_decision_model_credential", {{"secret", " "}, {"apiKey", "k"}}),
            "Missing non-empty 'secret' parameter");
  // The refused secret left no trace, and the key is stored without its blanks.
  EXPECT_EQ(
      read_json_text(files / "credentials.json"),
      "{\n  \"decisionModelSecret\": null,\n  \"webSearch\": {\n    \"tavily\": \"k\"\n  }\n}\n");
  EXPECT_EQ(std::filesystem::status(files / "credentials.json").permissions(),
            std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
  // Gives the provider and the key that a search would use, with a blank between them, so an empty
  // part can be seen.
  const auto searching = [&](const char* provider) {
    EngineSettings config;
    add_search_settings({.provider = provider}, *credentials.get(), config);
    return config.search.provider + " " + config.search.api_key;
  };
  EXPECT_EQ(searching("tavily"), "tavily k");
  EXPECT_EQ(searching("exa_search_api"), "exa ") << "no key of another service";
  // This provider sets neither a name nor a key.
  EXPECT_EQ(searching("exa_mcp_free"), " ");
  answer("clear_web_search_credential", {{"provider", "tavily"}});
  EXPECT_EQ(answer("get_web_search_credential_status", {{"provider", "tavily"}}),
            R"({"configured":false,"provider":"tavily"})");
}

TEST_F(ProviderCommands, KeepSubscriptionAccounts) {
  // Nine are there without anything stored. An additional account of one provider makes ten
  // instances, but still nine providers.
  EXPECT_EQ(result("list_subscription_accounts").array()->size(), 9u);
  const Json added = result("set_subscription_account_enabled",
                            {{"provider", "codex"}, {"accountId", "work"}, {"enabled", false}});
  EXPECT_EQ(added["is_default"], Json(false));
  EXPECT_EQ(added["account"]["suggested_model"], "gpt-5-codex");
  EXPECT_EQ(result("list_subscription_account_instances").array()->size(), 10u);
  EXPECT_EQ(result("list_subscription_accounts").array()->size(), 9u);

  // Connects an account directly in the store. It has to be the first one that belongs to codex,
  // or the logout below would prove nothing.
  subscriptions.change([](SubscriptionAccounts::Instances& now) {
    now[0].account.connected = true;
    now[0].account.account = "me";
  });
  EXPECT_THAT(answer("get_subscription_account_quota", {{"provider", "codex"}}),
              HasSubstr("not yet implemented"));
  answer("logout_subscription_account", {{"provider", "codex"}});
  const Json account = result("refresh_subscription_account", {{"provider", "codex"}});
  // After the logout a refresh finds neither the connection nor the name.
  EXPECT_EQ(account["connected"], Json(false));
  EXPECT_EQ(account["account"], Json());
}

TEST_F(ProviderCommands, ListSubscriptionAccountsThatWereOnlyRefreshed) {
  // Twice, since a second refresh mustn't add the same account again.
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(result("refresh_subscription_account", {{"provider", "other"}})["suggested_format"],
              "openai");
    result("refresh_subscription_account_instance", {{"provider", "codex"}, {"accountId", "work"}});
  }
  // The nine known ones and "other". The instances below also include "work", which makes eleven.
  EXPECT_EQ(result("list_subscription_accounts").array()->size(), 10u);
  const Json listed = result("list_subscription_account_instances");
  EXPECT_EQ(listed.array()->size(), 11u);
  // Refreshing alone writes nothing to disk.
  EXPECT_FALSE(std::filesystem::exists(files / "subscriptions.json"));
  answer("logout_subscription_account", {{"provider", "codex"}});
  // Read anew from the file: the logout stored the whole list, including those that had only been
  // refreshed.
  EXPECT_EQ(SubscriptionAccounts(files / "subscriptions.json").list().size(), 11u);
  EXPECT_EQ(result("list_subscription_account_instances"), listed);
}

}  // namespace
}  // namespace brask
