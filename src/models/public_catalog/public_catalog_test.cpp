/*
 * Checks the public catalogue from its text to the list shown to the user, along with the vendor
 * addresses and the built-in providers that this list draws on. Most tests run a table of cases
 * and print the failing one, so a new rule usually needs just a new row. The catalogues are small
 * JSON texts written in the tests, except where the built-in one is itself under test.
 */
#include "models/public_catalog/public_catalog.h"

#include <gtest/gtest.h>

#include <set>

#include "base/json/elements.h"
#include "models/public_catalog/builtin_catalog.h"
#include "models/public_catalog/builtin_providers.h"
#include "models/public_catalog/provider_catalog.h"
#include "models/public_catalog/vendor_endpoints.h"

namespace brask {
namespace {

// Meant for texts that hold at least one readable model: for others parse returns nothing, and
// value() throws, which fails the test.
PublicCatalog parsed(std::string_view text) { return PublicCatalog::parse(text).value(); }

TEST(PublicCatalog, LeavesOutOnlyWhatItCannotRead) {
  // The rows fail at different steps: no JSON, JSON that is no object, no providers, a provider
  // without models, and a provider whose name is blank.
  for (const char* useless : {"", "{", "[]", "null", "{}", R"({"a": {"models": {}}})",
                              R"({" ": {"models": {"m": {"id": "m"}}}})"}) {
    EXPECT_FALSE(PublicCatalog::parse(useless)) << useless;
  }
  // Each entry breaks one rule. 1.5 is no whole number, 4294967296 is one more than 32 bits hold,
  // the price is a text, and one model has neither key nor id. "good" has blanks and nulls that
  // must not cost it its place.
  const PublicCatalog catalog = parsed(R"({
    " OpenAI ": {"env": [" B ", "A", "", "A"], "models": {
      "fraction": {"limit": {"context": 1.5}}, "large": {"limit": {"context": 4294967296}},
      "price": {"cost": {"input": "3"}}, " ": {"id": " "},
      "good": {"name": " ", "limit": {"context": null}, "cost": {"input": 3, "output": 15.0},
               "modalities": {"input": [" Text", "IMAGE", "text"]}}}},
    "nameless": {"name": null, "models": {"m": {}}}})");
  // "nameless" is gone although its model is fine: its name is null, which a plain string can't
  // take, so reading the provider throws.
  ASSERT_EQ(catalog.providers().size(), 1u);
  const PublicProvider& provider = *catalog.provider("OPENAI");
  // The provider states no name, so it gets its key, which is already trimmed and in lower case.
  EXPECT_EQ(provider.name, "openai");
  EXPECT_EQ(provider.env, (std::vector<std::string>{"A", "B"}));
  ASSERT_EQ(provider.models.size(), 1u);
  const PublicModel& good = *catalog.model("openai", "good");
  EXPECT_EQ(good.id, "good");
  EXPECT_EQ(good.name, std::nullopt);
  EXPECT_EQ(good.cost->input, "3");
  // With the price read as a number and written anew, the ".0" could get lost.
  EXPECT_EQ(good.cost->output, "15.0");
  EXPECT_EQ(good.modalities->input, (std::vector<std::string>{"image", "text"}));
}

TEST(PublicCatalog, KnowsWhenItCannotTellHowAModelReasons) {
  // An empty list means that there is nothing to choose, and isn't invalid. An effort without
  // values can't be used and counts as unreadable, yet the toggle after it is still read.
  const std::tuple<const char*, int, bool> cases[] = {
      // "reasoning_options", how many can be read, whether there is more
      {R"({"type": "toggle"})", 1, false},
      {R"([])", 0, false},
      {R"("high")", 0, true},
      {R"([{"type": "effort", "values": [" High ", null, ""]}])", 1, false},
      {R"([{"type": "effort", "values": []}, {"type": "toggle"}])", 1, true},
      {R"([{"type": "budget_tokens", "min": -1}])", 0, true},
      {R"([{"type": "dial"}])", 0, true},
  };
  for (const auto& [options, readable, more] : cases) {
    // The options are put into the text as they are, so each row must be valid JSON by itself.
    const PublicCatalog catalog =
        parsed(std::string(R"({"p": {"models": {"m": {"reasoning_options": )") + options + "}}}}");
    const PublicModel& model = *catalog.model("p", "m");
    EXPECT_EQ(model.reasoning_options->size(), static_cast<std::size_t>(readable)) << options;
    EXPECT_EQ(model.reasoning_options_invalid, more) << options;
  }
}

TEST(VendorEndpoints, TrustOnlyTheOfficialAddresses) {
  // Capitals, a final dot and outer blanks don't matter to the host. Plain HTTP, another port or a
  // longer host name do, and so does a format that the vendor isn't listed with. An empty provider
  // stands for no match.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"openai", "https://API.openai.com./v1", "openai"},
      {"responses", "https://api.openai.com/v1", "openai"},
      {"anthropic", "https://api.openai.com/v1", ""},
      {"openai", "http://api.openai.com/v1", ""},
      {"openai", "https://api.openai.com:8443/v1", ""},
      {"openai", "https://api.openai.com.example/v1", ""},
      {"openai", "https://x.maas.aliyuncs.com", "dashscope"},
      {"anthropic", " https://api.z.ai/api/anthropic ", "zhipuai"},
      {"mistral", "https://api.openai.com/v1", ""},
  };
  for (const auto& [protocol, url, provider] : cases) {
    EXPECT_EQ(official_provider(protocol, url).value_or(""), provider) << protocol << " " << url;
  }
  // The end of the path can change the format of a known provider, whatever its case, final slash
  // or query. "mistral" isn't known, so its name comes back trimmed and in lower case, and the
  // path changes nothing.
  EXPECT_EQ(catalog_protocol("deepseek", "https://x.example/Responses/?a=b"), "responses");
  EXPECT_EQ(catalog_protocol(" Mistral", "https://x.example/responses"), "mistral");
}

// Whoever sends a key to a provider relies on this list.
TEST(BuiltinProviders, ClaimEachAddressOnce) {
  std::set<std::string_view> ids;
  std::set<std::string_view> catalog_ids;
  // Two collections, because two rules hold: an address belongs to one provider, but that provider
  // may list it once for each format.
  std::map<std::string, std::string_view> owners;
  std::set<std::string> addresses;
  for (const BuiltinProvider& provider : builtin_providers()) {
    EXPECT_TRUE(ids.insert(provider.id).second) << provider.id;
    EXPECT_FALSE(provider.endpoints.empty()) << provider.id;
    for (const auto id : provider.catalog_ids) EXPECT_TRUE(catalog_ids.insert(id).second) << id;
    // A provider has ids in the public catalogue exactly when its policy isn't curated.
    EXPECT_EQ(provider.policy != ModelPolicy::curated, !provider.catalog_ids.empty());
    for (const BuiltinEndpoint& endpoint : provider.endpoints) {
      // An endpoint may narrow down the catalogue ids of its provider, but not add to them.
      for (const auto id : endpoint.catalog_ids) {
        EXPECT_NE(std::ranges::find(provider.catalog_ids, id), provider.catalog_ids.end()) << id;
      }
      if (!endpoint.trusted) continue;
      const std::string form = trusted_form(endpoint.base_url);
      // try_emplace leaves an existing entry alone and returns it, so the comparison is with the
      // first provider that claimed the address.
      EXPECT_EQ(owners.try_emplace(form, provider.id).first->second, provider.id) << form;
      EXPECT_TRUE(addresses.insert(form + " " + std::string(endpoint.api_format)).second) << form;
    }
  }
}

TEST(ProviderCatalog, PutsTheRecommendedModelsFirst) {
  // Writes the models of one provider as a line in their listed order, with "!" after the
  // recommended ones, so that a single comparison covers choice, order and mark.
  const auto models_of = [](const PublicCatalog& catalog, std::string_view provider) {
    std::string listed;
    const Json all = provider_catalog(catalog, "r", CatalogSource::cache);
    for (const Json& it : elements(all["providers"])) {
      if (it["id"] != provider) continue;
      for (const Json& model : elements(it["models"])) {
        listed +=
            std::string(model["id"].text().value()) + (model["recommended"] == true ? "! " : " ");
        // A model without an endpoint couldn't be reached, so each listed one must name at least
        // one.
        EXPECT_FALSE(elements(model["endpoint_ids"]).empty()) << write_json(model);
      }
    }
    return listed;
  };
  const PublicCatalog catalog = parsed(R"({
    "openai": {"models": {"a": {}, "gpt-5.4": {}, "gpt-6-astra": {"status": "Deprecated"},
                          "text-embedding": {}, "painter": {"modalities": {"output": ["image"]}}}},
    "deepseek": {"models": {"deepseek-v4-pro": {"status": "deprecated"}}},
    "nvidia": {"models": {"n": {}}}})");
  // By key "a" would come first, so the order shows that recommendation goes before it. The
  // deprecated model, the embedding one and the one that puts out images alone are left out.
  EXPECT_EQ(models_of(catalog, "openai"), "gpt-5.4! a ");
  // The catalogue's one model here is deprecated and drops out, while a recommended model that the
  // catalogue doesn't mention is still listed. The same holds for "anthropic" below, which this
  // catalogue lacks altogether.
  EXPECT_EQ(models_of(catalog, "deepseek"), "deepseek-v4-flash! ");
  EXPECT_EQ(models_of(catalog, "nvidia"), "n ");
  EXPECT_EQ(models_of(catalog, "openrouter"), "");
  EXPECT_EQ(models_of(catalog, "anthropic"),
            "claude-opus-5! claude-fable-5! claude-sonnet-5! claude-haiku-4-5! ");
  EXPECT_EQ(models_of(parsed(builtin_catalog()), "gemini"),
            "gemini-3.1-pro-preview! gemini-3.6-flash! gemini-3.5-flash-lite! gemini-2.5-flash "
            "gemini-2.5-pro ");
  // Who has no network yet can choose as well.
  for (const BuiltinProvider& provider : builtin_providers()) {
    // Curated providers have no ids in the catalogue, so the built-in text isn't asked to fill
    // their lists.
    if (provider.policy == ModelPolicy::curated) continue;
    EXPECT_NE(models_of(parsed(builtin_catalog()), provider.id), "") << provider.id;
  }
}

TEST(ProviderCatalog, TiesAConfiguredModelToItsEntry) {
  const PublicCatalog catalog = parsed(R"({
    "deepseek": {"models": {"v4": {"id": "deepseek-v4"}}},
    "moonshotai": {"models": {"k": {}}}})");
  // The model may be given by key or by id, and the binding names the id. The fourth row has a
  // model that the catalogue knows, but an address that doesn't lead to that provider, so nothing
  // is bound.
  const std::tuple<const char*, const char*, const char*, const char*> cases[] = {
      {"openai", "https://api.deepseek.com/V1/chat/completions/", "v4", "deepseek/deepseek-v4"},
      {"openai", "https://api.deepseek.com", "deepseek-v4", "deepseek/deepseek-v4"},
      {"anthropic", "https://api.deepseek.com/v1", "v4", ""},
      {"openai", "https://api.moonshot.cn/v1", "k", ""},
      {"openai", "https://api.moonshot.ai/v1", "k", "moonshotai/k"},
      {"openai", "http://127.0.0.1:3425/v1", "k", ""},
  };
  for (const auto& [protocol, url, model, expected] : cases) {
    const auto binding = trusted_binding(catalog, protocol, url, model);
    EXPECT_EQ(binding ? binding->provider + "/" + binding->model : "", expected) << url;
  }
}

TEST(VendorEndpoints, TakeTheKeyAsTheirVendorsWantIt) {
  // The path must match in whole segments: "/anthropic/v1/messages" is below "/anthropic",
  // "/anthropics" isn't.
  const std::pair<const char*, bool> cases[] = {
      {"https://open.bigmodel.cn/api/anthropic", true},
      {"https://api.moonshot.cn/anthropic/v1/messages", true},
      {"https://api.moonshot.cn/anthropics", false},
      {"https://api.kimi.com/coding/v1/messages", true},
      {"https://api.xiaomimimo.com/v1", false},
      {"http://api.z.ai/api/anthropic", false},  // anybody may answer there
      {"https://api.anthropic.com/v1/messages", false},
      {"x", false}};
  for (const auto& [url, bearer] : cases) EXPECT_EQ(takes_bearer_token(url), bearer) << url;
}

}  // namespace
}  // namespace brask
