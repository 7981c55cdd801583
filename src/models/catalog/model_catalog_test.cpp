#include "models/catalog/model_catalog.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"
#include "models/engine_settings.h"

namespace brask {
namespace {

Json described(const ParsedModel& model) {
  JsonObject headers;
  for (const auto& [name, value] : model.custom_headers) headers.set(name, value);
  const ProviderIdentity& who = model.provider_identity;
  return {{"id", model.id},
          {"name", model.name},
          {"model", model.model_name},
          {"provider", model.provider},
          {"kind", to_word(model.kind)},
          {"url", model.base_url},
          {"key", model.api_key},
          {"variable", model.api_key_env},
          {"headers", std::move(headers)},
          {"unchecked", model.skip_ssl_verify},
          {"window", model.context_window},
          {"output", model.max_output_tokens},
          {"label", model.provider_label},
          {"who", JsonArray{who.provider_name, who.channel_name, who.provider_group,
                            who.provider_instance_id}}};
}

TEST(ConfiguredModels, ReadsEntriesAsLenientlyAsTheyAreWritten) {
  const std::string providers = R"({
    " Acme ": {"protocol": "claude", "baseUrl": "https://acme.example", "apiKey": " k ",
               "customHeaders": {"A": "acme", "B": " b ", "C": 7}, "skipSslVerify": true},
    "openai": {"apiBase": "https://own.example", "api_key": "other"},
    "": {"kind": "gemini"}, "broken": 7})";
  const std::pair<const char*, const char*> cases[] = {
      // an entry, and some of what it gives; null when it is left out
      {R"({"id": "m1"})", R"({"id": "m1", "name": "m1", "model": "m1", "provider": "",
          "kind": "openai-chat", "url": "https://own.example", "key": null,
          "label": "Chat Completions", "who": ["", "m1", null, null]})"},
      {R"({"id": "i", "name": "n", "modelName": " m ", "provider": "ACME"})",
       R"({"id": "i", "name": "n", "model": "m", "provider": "ACME", "kind": "anthropic",
          "url": "https://acme.example", "key": "k", "headers": {"A": "acme", "B": " b "},
          "unchecked": true, "label": "n", "who": ["ACME", "n", null, null]})"},
      {R"({"id": "m", "provider": "acme", "api_key": " ", "api_key_env": "ACME_KEY",
          "custom_headers": {"A": "mine"}, "skip_ssl_verify": false, "group": "g",
          "metadata": {"provider_name": "Acme Inc", "providerInstanceId": "7"}})",
       R"({"key": "k", "variable": "ACME_KEY", "headers": {"A": "mine", "B": " b "},
          "unchecked": false, "label": "Acme Inc", "who": ["Acme Inc", "m", "g", "7"]})"},
      {R"({"id": "m", "provider": "acme", "custom_headers": {"a": "mine"},
          "custom_headers_mode": "Replace"})",
       R"({"headers": {"a": "mine", "B": " b ", "Authorization": "", "x-api-key": "",
          "x-goog-api-key": ""}})"},
      {R"({"id": "m", "custom_headers_mode": "replace"})", R"({"headers": {}})"},
      {R"({"id": "m", "provider": "acme", "wire": "google", "base_url": "https://g.example"})",
       R"({"kind": "gemini", "url": "https://g.example"})"},
      {R"({"id": "m", "provider": "gemini"})",
       R"({"url": "https://generativelanguage.googleapis.com/v1beta"})"},
      {R"({"id": "i", "name": "My box - m", "modelName": "m", "provider": "deepseek"})",
       R"({"label": "My box"})"},
      {R"({"id": "m", "name": "n", "provider": "deepseek"})",
       R"({"kind": "openai-chat", "url": "", "who": ["n", "n", null, null]})"},
      {R"({"id": "m", "request_url": "https://x.example/Responses/?a=b"})",
       R"({"kind": "openai-responses", "url": "https://own.example"})"},
      {R"({"id": "m", "context_window": 0, "max_tokens": 4294967296})",
       R"({"window": null, "output": null})"},
      {R"({"id": "m", "contextWindow": 5, "max_tokens": -1, "maxOutputTokens": 4294967295})",
       R"({"window": 5, "output": 4294967295})"},
      {R"({"id": "m", "enabled": "false"})", R"({"id": "m"})"},
      {R"({"id": "m", "enabled": false})", "null"},
      {R"({"provider": "acme", "model": " "})", "null"},
      {R"({"id": "m", "provider": "zeta"})", "null"},
      {R"("m")", "null"},
  };
  for (const auto& [entry, expected] : cases) {
    const ConfiguredModels configured(
        parse_json(R"({"providers": )" + providers + R"(, "models": [)" + entry + "]}"));
    const Json wanted = parse_json(expected);
    ASSERT_EQ(configured.models.size(), wanted.is_null() ? 0u : 1u) << entry;
    if (wanted.is_null()) continue;
    const Json model = described(configured.models[0]);
    for (const auto& [name, value] : *wanted.object()) {
      EXPECT_EQ(model[name], value) << entry << " " << std::string_view(name);
    }
  }
}

TEST(ConfiguredModels, FindsWhatAReferenceNames) {
  const std::string models = R"("models": [
      {"id": "m1", "name": "One", "provider": "OpenRouter", "model_name": "coder"},
      {"id": "m2", "name": "m1", "provider": "claude", "model_name": "m3"},
      {"id": "m3"}, {"id": "m3", "name": "twin"}], )";
  const std::string providers = R"("providers": [{"name": "Acme", "protocol": "claude"}])";
  const std::string slots = R"("defaultModels": {"primary": " twin ", "fast": "m2"}, )";
  const std::string lost = R"("default_models": {"primary": "gone"}, )";
  const std::tuple<std::string, const char*, const char*> cases[] = {
      // settings, reference, name of the model
      {models, " m1 ", "One"},
      {models, "M1", ""},
      {models, "m3", "m3"},
      {models, "twin", "twin"},
      {models, "openrouter/CODER", "One"},
      {models, "coder", "One"},
      {models, "", ""},
      {models, "nonexistent", ""},
      {models + slots, "Fast", "m1"},
      {models + slots, "economy", "twin"},
      {models + slots, "auto", "twin"},
      {models + lost, "fast", "One"},
      {slots, "primary", ""},
      {models, "Acme/x/y", "x/y"},
      {models, "acme/ ", ""},
      {models, "zeta/x", ""},
  };
  for (const auto& [settings, reference, name] : cases) {
    const ConfiguredModels configured(parse_json("{" + settings + providers + "}"));
    const auto model = configured.resolve(reference);
    EXPECT_EQ(model ? model->name : "", name) << reference;
  }
  const auto made = ConfiguredModels(parse_json("{" + providers + "}")).resolve(" Acme/x ");
  ASSERT_TRUE(made);
  EXPECT_EQ(made->id, "Acme/x");
  EXPECT_EQ(made->kind, ProviderKind::anthropic);
}

TEST(DaemonModelCatalog, FindsTheKeyOfAModel) {
  const char* variables[] = {"OPENAI_API_KEY", "ANTHROPIC_API_KEY", "GEMINI_API_KEY",
                             "GOOGLE_API_KEY", "BRASK_TEST_KEY"};
  for (const char* name : variables) ::setenv(name, (std::string(" ") + name).c_str(), 1);
  ::setenv("GEMINI_API_KEY", " ", 1);
  const std::pair<ParsedModel, const char*> cases[] = {
      {{.api_key = "own", .api_key_env = "BRASK_TEST_KEY"}, "own"},
      {{.api_key_env = "BRASK_TEST_KEY"}, "BRASK_TEST_KEY"},
      {{.api_key_env = "BRASK_TEST_NO_SUCH_KEY"}, "OPENAI_API_KEY"},
      {{.kind = ProviderKind::anthropic}, "ANTHROPIC_API_KEY"},
      {{.kind = ProviderKind::gemini}, "GOOGLE_API_KEY"},
  };
  for (const auto& [model, key] : cases) EXPECT_EQ(resolved_config(model, {}).api_key, key);
  EXPECT_EQ(resolved_config({.base_url = "https://relay.example/v1"}, {}).api_key, std::nullopt);
  for (const char* name : variables) ::unsetenv(name);
  EXPECT_EQ(resolved_config({}, {}).api_key, std::nullopt);
}

// A turn that has begun with the old ones can go on.
TEST(DaemonModelCatalog, GivesTheCurrentWayToAModel) {
  const TemporaryDirectory files;
  const EventBus events{8};
  ConfigStore settings{files / "app.json"};
  const PublicCatalogService known{files / "catalog.json"};
  const DaemonModelCatalog catalog{settings, known};
  const auto set = [&](const char* url, const char* key, const char* provider) {
    const Json model = {{"id", "m"}, {"base_url", url}, {"api_key", key}, {"provider", provider}};
    settings.set("ai.models", JsonArray{model}, events);
  };
  set("https://a.example", "old", "openai");
  EngineSettings config;
  catalog.resolve_model("m")->apply_to(config, Hearers::as_chosen());
  const auto way = [&] {
    if (!config.renew_route(config)) return std::string("none");
    return config.api_base + " " + config.api_key.value_or("") + " " +
           config.proxy_url.value_or("");
  };
  set("https://b.example", "new", "openai");
  settings.set("ai.proxy", {{"enabled", true}, {"url", "http://p"}}, events);
  EXPECT_EQ(way(), "https://b.example new http://p");
  set("https://c.example", "other", "anthropic");
  EXPECT_EQ(way(), "https://b.example new http://p") << "the conversation isn't in that format";
  settings.set("ai.models", JsonArray(), events);
  EXPECT_EQ(way(), "none");

  set("http://localhost:1", "", "openai");
  catalog.resolve_model("m")->apply_to(config, Hearers::here_only());
  EXPECT_EQ(way(), "http://localhost:1  http://p");
  set("https://b.example", "", "openai");
  EXPECT_EQ(way(), "none") << "what was meant for this machine doesn't follow";
}

TEST(DaemonModelCatalog, FollowsTheSettingsAndFallsBackToTheDefaultModel) {
  const TemporaryDirectory files;
  const EventBus events(64);
  ConfigStore settings(files / "app.json");
  const PublicCatalogService known(files / "catalog.json");
  const DaemonModelCatalog catalog(settings, known);
  EXPECT_TRUE(catalog.list_models().empty());
  EXPECT_EQ(catalog.default_model_id(), std::nullopt);
  EXPECT_EQ(catalog.resolve_model("primary"), std::nullopt);
  EXPECT_EQ(failure_of([&] { catalog.resolve_model_with_fallback(" gone "); }),
            "unable to resolve configured model `gone`: there is none yet, so add one in the "
            "settings");
  settings.set("ai.models", parse_json(R"([{"id": "gone", "enabled": false}])"), events);
  EXPECT_EQ(failure_of([&] { catalog.resolve_model_with_fallback("gone"); }),
            "unable to resolve configured model `gone`: all are switched off, so switch one on in "
            "the settings");

  settings.set("ai", parse_json(R"({
      "models": [{"id": "a", "context_window": 9}, {"id": "b", "name": "B"},
                 {"id": "e", "capabilities": ["embedding"], "category": "embedding"}],
      "default_models": {"primary": "B"},
      "proxy": {"enabled": true, "url": "http://p.example", "user": "me", "password": "  "}})"),
               events);
  ASSERT_EQ(catalog.list_models().size(), 3u);
  EXPECT_EQ(catalog.list_models()[0].display_name, "Chat Completions / a");
  EXPECT_EQ(catalog.configured(), catalog.configured()) << "it is read once";
  EXPECT_EQ(catalog.default_model_id(), "b");
  EXPECT_EQ(catalog.resolve_model_with_fallback(" a ").fallback_from, std::nullopt);
  const auto [model, fallback_from] = catalog.resolve_model_with_fallback(" gone ");
  EXPECT_EQ(fallback_from, "gone");
  EXPECT_EQ(model.catalog_model_id, "b");
  EXPECT_EQ(model.proxy_password, "  ");
  EXPECT_EQ(catalog.resolve_model_with_fallback("e").model.catalog_model_id, "b")
      << "it can't chat";

  Json body = {{"model", "a"}};
  model.catalog_request_policy(body, "high");
  EXPECT_EQ(body["reasoning_effort"], "high");
  EXPECT_TRUE(catalog.reasoning_of("a")->canonical("High"));
  EXPECT_FALSE(catalog.reasoning_of(" "));

  settings.set("ai.proxy.enabled", false, events);
  EXPECT_EQ(catalog.resolve_model("a")->proxy_url, "");  // also none of the environment's
}

// A title or a memory would tell another service what was said to the one on this machine.
TEST(DaemonModelCatalog, KeepsWhatIsSaidToAModelOnThisMachineFromOthers) {
  const TemporaryDirectory files;
  const EventBus events(64);
  ConfigStore settings(files / "app.json");
  const PublicCatalogService known(files / "catalog.json");
  const DaemonModelCatalog catalog(settings, known);
  const auto with = [&](const char* slots, bool is_on) {
    const auto model = [](const char* id, const char* url, bool enabled) {
      return Json{{"id", id}, {"base_url", url}, {"enabled", enabled}};
    };
    Json here = model("here", "http://localhost:1/v1", is_on);
    here.set("channel_routing", {{"fallback_model_ids", JsonArray{"gate"}}});
    settings.set("ai",
                 {{"default_models", parse_json(slots)},
                  {"models", JsonArray{model("gate", "https://gate.example/v1", true),
                                       model("small", "http://127.0.0.1:2/v1", true), here}}},
                 events);
  };
  // Whoever may be asked, in order.
  const auto all_of = [](std::optional<EngineSettings> config) {
    std::string all = config ? *config->catalog_model_id : "";
    while (config && config->move_to_stand_in()) all += " " + *config->catalog_model_id;
    return all;
  };
  const struct {
    const char* slots;
    bool is_on;
    std::optional<std::string_view> chat;
    const char* worker;
  } cases[] = {
      {R"({"primary": "gate", "fast": "gate"})", true, "gate", "gate"},
      {R"({"primary": "gate", "fast": "gate"})", true, "here", "here"},
      {R"({"primary": "gate", "fast": "gate"})", false, "here", ""},
      {R"({"primary": "gate", "fast": "small"})", false, "here", "small"},
      {R"({"primary": "here", "fast": "gate"})", true, "", "here"},
      {R"({"primary": "here", "fast": "gate"})", true, "gate", "gate"},
      {R"({"primary": "here", "fast": "gate"})", true, std::nullopt, "gate"},
      {R"({"primary": "here", "fast": "gate"})", false, "", ""},
  };
  for (const auto& [slots, is_on, chat, worker] : cases) {
    with(slots, is_on);
    EXPECT_EQ(all_of(catalog.for_small_work_on_chat(chat)), worker)
        << slots << is_on << chat.value_or("with another program's agent");
  }

  // Commit messages tell of what the user has changed.
  for (const auto& [fast, is_on, writer] :
       {std::tuple("here", true, "here"), {"here", false, ""}, {"gone", true, "gate"}}) {
    with((R"({"primary": "gate", "fast": ")" + std::string(fast) + "\"}").c_str(), is_on);
    EXPECT_EQ(all_of(catalog.for_commits(Hearers::as_chosen())), writer) << fast << is_on;
  }
}

TEST(DaemonModelCatalog, AsksTheChannelFirstThatTheUserHasChosen) {
  const TemporaryDirectory files;
  const EventBus events(64);
  ConfigStore settings(files / "app.json");
  const PublicCatalogService known(files / "catalog.json");
  const DaemonModelCatalog catalog(settings, known);
  const std::pair<const char*, const char*> cases[] = {{"null", "abc"}, {"\"c\"", "cab"}};
  for (const auto& [channel, order] : cases) {
    settings.set("ai.models",
                 parse_json(R"([{"id": "a", "channel_routing": {"fallback_model_ids": ["b", "c"],
                     "manual_channel": )" +
                            std::string(channel) + R"(}}, {"id": "b"}, {"id": "c"}])"),
                 events);
    const auto model = catalog.resolve_model("a");
    EXPECT_EQ(model->catalog_model_id, "a") << "whichever way it is reached";
    std::string asked = model->model;
    for (const auto& other : model->stand_ins) asked += other.model;
    EXPECT_EQ(asked, order);
  }
}

TEST(ResolvedModelConfig, LeavesNothingOfTheFormerModel) {
  EngineSettings config = EngineSettings::fresh();
  config.catalog_model_id = "old";
  config.api_key = "secret of the old";
  config.request_url = "https://old.example";
  config.custom_headers = {{"Authorization", "old"}};
  config.context_window = 1;
  ResolvedModelConfig{.catalog_model_id = "new", .model = "m", .api_base = "u"}.apply_to(
      config, Hearers::as_chosen());
  EngineSettings expected = EngineSettings::fresh();
  expected.model = "m";
  expected.api_base = "u";
  expected.provider = ProviderKind::openai_chat;
  expected.reasoning_effort.reset();
  EXPECT_EQ(to_json(config), to_json(expected));
  EXPECT_EQ(config.api_key, std::nullopt);
  EXPECT_EQ(config.catalog_model_id, "new");
}

}  // namespace
}  // namespace brask
