/*
 * Checks how configured models become lists of presets, and how a preset then changes the JSON of
 * a request. Small helpers turn both into plain text, so that a case is one row of a table:
 * settings go in through entry, and offered or sent gives back a line to compare. Most cases use a
 * small catalogue written here, so their results don't shift with the built-in one; a single test
 * walks through the built-in one itself. Failures are compared as text too, in the place where the
 * request would stand.
 */
#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "models/public_catalog/builtin_catalog.h"
#include "models/reasoning/request_options.h"

namespace brask {
namespace {

// Parsed once, at the first call, and shared by the tests through a reference, so it must stay
// unchanged. The entries differ on purpose: options with a null effort, an empty list of options,
// no options at all, a toggle with a budget, and a toggle with efforts.
const PublicCatalog& known_models() {
  static const PublicCatalog catalog = PublicCatalog::parse(R"({
    "openai": {"models": {
      "gpt-5": {"reasoning": true, "reasoning_options":
          [{"type": "effort", "values": [null, "low", "high"]}, {"type": "budget_tokens"}]},
      "gpt-4o": {"reasoning": false}, "gpt-5-fixed": {"reasoning": true, "reasoning_options": []},
      "o3-embed": {"reasoning": true}}},
    "anthropic": {"models": {
      "claude-sonnet-4-5": {"reasoning": true, "limit": {"output": 9000}, "reasoning_options":
          [{"type": "toggle"}, {"type": "budget_tokens", "min": 1024}]},
      "claude-opus-5": {"reasoning": true, "reasoning_options":
          [{"type": "toggle"}, {"type": "effort", "values": ["high"]}]}}},
    "deepseek": {"models": {"deepseek-v4-flash": {"reasoning": true, "reasoning_options":
          [{"type": "toggle"}, {"type": "effort", "values": ["low", "xhigh"]}]}}}})")
                                           .value();
  return catalog;
}

// Takes the address before the model's name, while described_model wants the name first. All of
// these are string views, so a mix-up would still compile. The last argument is the settings as
// JSON text and has to be readable.
AIModelConfig entry(std::string_view provider, std::string_view url, std::string_view model,
                    std::string_view more = "{}") {
  return described_model(parse_json(more), provider, model, url);
}

// "known: off low* high", with the default marked.
std::string offered(const AIModelConfig& model) {
  const auto projection = project_reasoning(model, known_models());
  std::string text = std::string(to_word(projection.status)) + ":";
  for (const auto& preset : projection.presets) {
    // Without a default the optional is empty and equals no id, so no preset gets the star.
    text += " " + preset.id + (preset.id == projection.default_preset ? "*" : "");
    // Shows an effort that is sent under another name: "xhigh=high" is offered as xhigh but asks
    // for high.
    if (preset.effective_effort) text += "=" + *preset.effective_effort;
  }
  // Those that the model has but can't be told stand last with a dash, as in "-budget-high".
  for (const auto& preset : projection.unavailable_presets) text += " -" + preset.id;
  return text;
}

// A local address that belongs to no vendor. It matters to the result: gpt-4o, which the catalogue
// says doesn't reason, is unsupported at its vendor's address but gets the four general efforts
// here. Nothing is sent to it.
constexpr const char* kHere = "http://127.0.0.1/v1";

// Goes from the catalogue to mere names to the user's settings. The first case shows that a
// prefix, capitals and a date don't keep a name from matching gpt-5. Among the settings, "High"
// and " high " both come out as high, the number 3 is dropped, and max, low, none are offered as
// off, low, max.
TEST(ReasoningProjection, OffersWhatIsKnownOfTheModel) {
  const std::tuple<AIModelConfig, const char*> cases[] = {
      {entry("openai", kHere, "x/GPT-5-2025-08-07"), "known: low high"},
      {entry("responses", kHere, "gpt-5"), "known: none low high"},
      {entry("openai", kHere, "gpt-4o"), "known: low medium high max"},
      {entry("openai", "https://api.openai.com/v1", "gpt-4o"), "unsupported:"},
      {entry("openai", "https://api.openai.com/v1", "gpt-5-fixed"), "known:"},
      {entry("openai", "https://api.openai.com/v1", "o3-embed"), "unsupported:"},
      {entry("openai", kHere, "text-embedding-3"), "unsupported:"},
      {entry("openai", kHere, "painter", R"({"category": "image_generation"})"), "unsupported:"},
      {entry("mistral", kHere, "unheard-of"), "unknown:"},
      {entry("openai", kHere, "coder"), "known: low medium high max"},
      {entry("openai", kHere, "kimi-k2:free"), "known: off low medium high max"},
      {entry("anthropic", kHere, "claude-sonnet-4-5"), "known: off on budget-high budget-max"},
      {entry("anthropic", kHere, "claude-opus-5"), "known: high"},
      {entry("anthropic", kHere, "claude-sonnet-4-20250514"), "known: low medium high max"},
      {entry("openai", kHere, "deepseek-v4-flash"), "known: off on low=low xhigh=high"},
      {entry("gemini", kHere, "gemini-3-pro"), "known: low high"},
      // What the settings say
      {entry("openai", kHere, "m", R"({"supportedReasoningEfforts": ["High", {"id": "foo"}, 3],
          "reasoning": {"defaultPreset": " high "}})"),
       "known: high* foo"},
      {entry("openai", kHere, "m", R"({"reasoning": {"presets": ["max", "low", "none"]}})"),
       "known: off low max"},
      {entry("openai", kHere, "gpt-5", R"({"supports_reasoning": false})"), "unsupported:"},
      {entry("openai", kHere, "gpt-5", R"({"reasoning": {"catalog": {"source": "disabled"}}})"),
       "unsupported:"},
      {entry("openai", kHere, "mine", R"({"reasoning": {
          "catalog": {"source": "models_dev", "provider": "openai", "model": "gpt-5"},
          "default_preset": "fast",
          "presets": [{"id": "low", "disabled": true}, {"id": "high"}, {"id": " fast ",
                       "actions": [{"type": "effort", "value": "low"}]}]}})"),
       "known: fast* -budget-high -budget-max"},
  };
  for (const auto& [model, expected] : cases) {
    // The provider and the name are printed with a mismatch, as the expected text alone wouldn't
    // tell which row failed.
    EXPECT_EQ(offered(model), expected) << model.provider << " " << model.model_name;
  }
}

// Guards the built-in catalogue against entries that the projection can't handle: a model must
// have presets exactly when the catalogue says that it reasons, and each preset must leave a trace
// in the request.
TEST(ReasoningProjection, HasSomethingForEveryModelThatIsBuiltIn) {
  const auto catalog = PublicCatalog::parse(builtin_catalog()).value();
  const std::tuple<const char*, const char*, const char*> services[] = {
      {"openai", "responses", "https://api.openai.com/v1/responses"},
      {"anthropic", "anthropic", "https://api.anthropic.com"},
      {"google", "gemini", "https://generativelanguage.googleapis.com"}};
  for (const auto& [provider, format, url] : services) {
    // The first name of each row must be a provider of the built-in catalogue, as its models are
    // read right away.
    const auto* const known = catalog.provider(provider);
    for (const auto& [id, model] : known->models) {
      const AIModelConfig configured = entry(format, url, id);
      const auto projection = project_reasoning(configured, catalog);
      EXPECT_EQ(!projection.presets.empty(), model.reasons()) << id;
      for (const auto& preset : projection.presets) {
        // Two members to begin with, so a size above two below means that the preset has added one
        // of its own. The limit is large because a small one can leave no room for a budget, and
        // then nothing would be written.
        Json body = {{"model", id}, {"max_tokens", 64000}};
        CatalogRequestOptions(configured, projection).apply(body, preset.id);
        EXPECT_GT(body.object()->size(), 2u) << id << " " << preset.id;
      }
    }
  }
}

// What a request becomes, or why there is none.
std::string sent(const AIModelConfig& model, const char* body, const char* preset) {
  // Works on a copy parsed anew for each case. A failure's message is returned in place of the
  // body, so a row can expect either one.
  Json request = parse_json(body);
  const std::string failure = failure_of([&] {
    // A null pointer must become an empty optional here, since a string view can't be made from
    // it. It stands for a request in which no preset was chosen.
    request_policy(model, known_models())(
        request, preset ? std::optional<std::string_view>(preset) : std::nullopt);
  });
  return failure.empty() ? write_json(request) : failure;
}

// Each row is a model, the body before, the preset and the body after. Expected members are in
// alphabetical order, also where the preset adds one before those that were there, as with effort
// and summary.
TEST(RequestOptions, WriteAPresetInTheWordsOfTheService) {
  // The blank and the capital are meant: the strategy has to be recognised in spite of them, and
  // then off is written into chat_template_kwargs in place of an effort of "none".
  constexpr const char* kOff = R"({"reasoningOffStrategy": " Chat_template_kwargs_disable"})";
  // Same format as the other openai rows, but at this host thinking is switched by enable_thinking
  // and limited by thinking_budget, so the address has a say in the words used.
  const char* dashscope = "https://dashscope.aliyuncs.com/compatible-mode/v1";
  // The budgets follow the limit of the request: 4000 gives 3000 and 9000 gives 6750, three
  // quarters each. For 500 that would be 375, below the catalogue's minimum of 1024, and the body
  // stays as it was.
  const std::tuple<AIModelConfig, const char*, const char*, const char*> cases[] = {
      {entry("openai", kHere, "gpt-5"), R"({"enable_thinking":true,"n":1})", "high",
       R"({"n":1,"reasoning_effort":"high"})"},
      {entry("openai", kHere, "gpt-5"), "{}", "off", "Unsupported reasoning preset: off"},
      {entry("openai", kHere, "gpt-5"), "{}", nullptr, "{}"},
      {entry("openai", kHere, "kimi-k2"), "{}", "off", R"({"reasoning_effort":"none"})"},
      {entry("openai", kHere, "kimi-k2", kOff), "{}", "off",
       R"({"chat_template_kwargs":{"enable_thinking":false}})"},
      {entry("responses", kHere, "gpt-5"), R"({"reasoning":{"summary":"detailed"}})", "none",
       R"({"reasoning":{"effort":"none","summary":"detailed"}})"},
      {entry("openai", kHere, "deepseek-v4-flash"), "{}", "xhigh",
       R"({"reasoning_effort":"high","thinking":{"type":"enabled"}})"},
      {entry("openai", dashscope, "glm-5.3"), "{}", "low",
       R"({"enable_thinking":true,"reasoning_effort":"low"})"},
      {entry("openai", dashscope, "qwen3-max"), R"({"max_tokens":9})", "budget-max",
       R"({"enable_thinking":true,"max_tokens":9,"thinking_budget":32000})"},
      {entry("anthropic", kHere, "claude-sonnet-4-5"), R"({"max_tokens":4000})", "on",
       R"({"max_tokens":4000,"thinking":{"budget_tokens":3000,"type":"enabled"}})"},
      {entry("anthropic", kHere, "claude-sonnet-4-5"), R"({"max_tokens":9000})", "budget-max",
       R"({"max_tokens":9000,"thinking":{"budget_tokens":6750,"type":"enabled"}})"},
      {entry("anthropic", kHere, "claude-sonnet-4-5"), R"({"max_tokens":500})", "budget-max",
       R"({"max_tokens":500})"},
      {entry("anthropic", kHere, "claude-opus-5"),
       R"({"output_config":{"effort":"low","format":{}}})", "high",
       R"({"output_config":{"effort":"high","format":{}},"thinking":{"type":"adaptive"}})"},
      // Older ones take a budget, also when only their name tells what they are.
      {entry("anthropic", kHere, "claude-3-7-sonnet"), R"({"max_tokens":64000})", "max",
       R"({"max_tokens":64000,"thinking":{"budget_tokens":31999,"type":"enabled"}})"},
      {entry("gemini", kHere, "gemini-2.5-pro"), R"({"generationConfig":{"maxOutputTokens":512}})",
       "high", R"({"generationConfig":{"maxOutputTokens":512}})"},
      {entry("gemini", kHere, "gemini-3-flash"), R"({"generationConfig":{"topK":1}})", "high",
       R"({"generationConfig":{"thinkingConfig":{"includeThoughts":true,"thinkingLevel":"HIGH"},)"
       R"("topK":1}})"},
  };
  for (const auto& [model, body, preset, expected] : cases) {
    EXPECT_EQ(sent(model, body, preset), expected) << model.model_name;
  }
}

// Covers the user's own members and patches from presets. No row chooses a preset, so whatever
// changes comes from the settings alone.
TEST(RequestOptions, LetNobodyChangeWhatIsAsked) {
  constexpr const char* kBody = R"({"model":"m","max_tokens":100,"temperature":1,)"
                                R"("generationConfig":{"maxOutputTokens":9,"topP":1}})";
  // The user's body is JSON inside a JSON string, hence the doubled quoting. It tries to replace
  // the model and the output limit, and adds top and topK, which are allowed.
  const std::string own =
      R"("custom_request_body": "{\"model\":\"x\",\"top\":2,\"generationConfig\":)"
      R"({\"maxOutputTokens\":5,\"topK\":3}}")";
  // As p is the default, its patch applies although nobody asks for it. A null in a patch removes
  // a member, but the null for model has no effect, and the one for generationConfig takes topP
  // away and leaves the limit of 9.
  const std::string patch = R"("reasoning": {"default_preset": "p", "presets": [{"id": "p",
      "actions": [{"type": "request_patch", "body": {"model": null, "temperature": null, "a": 1,
                   "generationConfig": null}}]}]})";
  // In order: members are merged, so topP and topK stand side by side; "trim" drops temperature
  // and topP, which the user's body doesn't have; the patch removes and adds; and a body that is
  // only half written changes nothing.
  const std::pair<std::string, const char*> cases[] = {
      {"{" + own + "}", R"({"generationConfig":{"maxOutputTokens":9,"topK":3,"topP":1},)"
                        R"("max_tokens":100,"model":"m","temperature":1,"top":2})"},
      {"{" + own + R"(, "custom_request_body_mode": "trim"})",
       R"({"generationConfig":{"maxOutputTokens":9,"topK":3},"max_tokens":100,"model":"m","top":2})"},
      {"{" + patch + "}",
       R"({"a":1,"generationConfig":{"maxOutputTokens":9},"max_tokens":100,"model":"m"})"},
      {R"({"custom_request_body": "{\"half"})",
       R"({"generationConfig":{"maxOutputTokens":9,"topP":1},"max_tokens":100,"model":"m",)"
       R"("temperature":1})"},
  };
  for (const auto& [settings, expected] : cases) {
    EXPECT_EQ(sent(entry("openai", kHere, "m", settings), kBody, nullptr), expected) << settings;
  }
}

}  // namespace
}  // namespace brask
