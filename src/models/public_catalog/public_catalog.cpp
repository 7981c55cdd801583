/*
 * Turns the JSON text of the public catalogue into a map of providers and models, and looks
 * entries up in it. Control runs from parse through read_provider and read_model down to the small
 * readers, which clean texts and check numbers as they go. What a reader can't accept it reports
 * by a JsonError, which the nearest loop catches, so a bad model costs itself and not its
 * provider, and a bad provider costs itself and not the catalogue. Provider keys are stored
 * trimmed and in lower case, and the lookups bring their argument into the same form.
 */
#include "models/public_catalog/public_catalog.h"

#include <algorithm>
#include <limits>

#include "base/json/json_or_null.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/trim.h"

namespace brask {

template struct RecordCode<PublicModel>;
template struct RecordCode<PublicProvider>;

namespace {

// A blank text becomes nothing, so a reader of the field need not tell "" from missing.
void tidy(std::optional<std::string>& text) {
  if (text) text = std::string(trim(*text));
  if (text && text->empty()) text.reset();
}

void tidy(std::vector<std::string>& texts) {
  for (std::string& text : texts) text = std::string(trim(text));
  std::erase(texts, "");
  // Sorting has to come first, because unique drops equal neighbours only: "B", "A", "A" becomes
  // "A", "B". The written order is lost.
  std::ranges::sort(texts);
  texts.erase(std::ranges::unique(texts).begin(), texts.end());
}

void tidy_words(std::vector<std::string>& words) {
  // Lowering comes before tidy, so that words differing only in case fall together: " Text",
  // "IMAGE", "text" ends as "image", "text".
  for (std::string& word : words) word = to_lower(word);
  tidy(words);
}

// A limit that may be missing or null. False when it is anything else.
bool read_limit(const Json& value, std::optional<std::uint32_t>& limit) {
  const auto number = value.natural();
  // 4294967295 is the largest limit that fits. One more leaves limit unset, and the return below
  // then fails, since the value isn't null either.
  if (number && *number <= std::numeric_limits<std::uint32_t>::max()) {
    limit = static_cast<std::uint32_t>(*number);
  }
  // This relies on limit being empty on entry: an older value in it would make an unreadable
  // number look like a success.
  return limit || value.is_null();
}

// Nothing when it can't be read, or offers nothing to choose.
std::optional<ReasoningOption> read_option(const Json& option) {
  // A missing type turns into "", which matches no kind below and ends in the nullopt after the
  // lookup of "values".
  const auto type = option["type"].text().value_or("");
  if (type == "toggle") return ToggleOption();
  if (type == "budget_tokens") {
    BudgetOption budget;
    const bool read =
        read_limit(option["min"], budget.min) && read_limit(option["max"], budget.max);
    return read ? std::optional<ReasoningOption>(budget) : std::nullopt;
  }
  const JsonArray* const values = option["values"].array();
  if (type != "effort" || !values) return std::nullopt;
  EffortOption effort;
  for (const Json& value : *values) {
    const auto text = value.text();
    // Null is a choice of its own, no effort at all. A value that is neither text nor null spoils
    // the whole option, while a blank text is merely skipped: " High ", null, "" gives "high" and
    // nothing.
    if (!text && !value.is_null()) return std::nullopt;
    if (!text) effort.values.emplace_back();
    if (text && !is_blank(*text)) effort.values.emplace_back(to_lower(trim(*text)));
  }
  if (effort.values.empty()) return std::nullopt;
  return effort;
}

void read_options(const Json& written, PublicModel& model) {
  // The list is created before anything is read, so a written [] ends as an empty list, which
  // differs from the nothing of a model without the member.
  auto& options = model.reasoning_options.emplace();
  const auto add = [&](const Json& option) {
    auto read = read_option(option);
    if (read) options.push_back(*std::move(read));
    // The flag gathers over all options: one unreadable entry sets it for good, and the readable
    // ones beside it are still kept.
    model.reasoning_options_invalid |= !read;
  };
  if (const JsonArray* several = written.array()) {
    std::ranges::for_each(*several, add);
  } else {
    // A single option may stand there without a list around it, and is read as a list of one.
    add(written);
  }
}

std::optional<CatalogPrices> read_prices(const Json& cost) {
  const auto price = [&](std::string_view name) -> std::optional<std::string> {
    const Json& value = cost[name];
    if (value.is_null()) return std::nullopt;
    if (!value.number()) throw JsonError("a price is no number");
    // The price is kept as JSON text and not as a number, so 15.0 stays "15.0". A price in quotes,
    // such as "3", throws and costs the whole model.
    return write_json(value);
  };
  if (!cost.is_null() && !cost.object()) throw JsonError("prices are no object");
  CatalogPrices prices = {.input = price("input"),
                          .output = price("output"),
                          .cache_read = price("cache_read"),
                          .cache_write = price("cache_write")};
  return prices.empty() ? std::nullopt : std::optional(std::move(prices));
}

// Throws JsonError for one that can't be read.
PublicModel read_model(std::string_view key, const Json& written) {
  auto model = from_json<PublicModel>(written);
  // An entry without an id takes the key it stands under. When that is blank too, the id stays
  // blank and read_provider drops the model.
  if (is_blank(model.id)) model.id = key;
  for (auto* text : {&model.name, &model.description, &model.family, &model.status,
                     &model.release_date, &model.last_updated, &model.knowledge}) {
    tidy(*text);
  }
  if (model.modalities) {
    tidy_words(model.modalities->input);
    tidy_words(model.modalities->output);
  }
  // {"context": null} reads as limits without a number, so a limit that is present holds at least
  // one.
  if (model.limit && model.limit->empty()) model.limit.reset();
  model.cost = read_prices(written["cost"]);
  if (const Json* options = written.find("reasoning_options")) read_options(*options, model);
  return model;
}

PublicProvider read_provider(const std::string& key, const Json& written) {
  auto provider = from_json<PublicProvider>(written);
  for (std::string* text : {&provider.id, &provider.name}) {
    *text = std::string(trim(*text));
    if (text->empty()) *text = key;
  }
  tidy(provider.api);
  tidy(provider.doc);
  tidy(provider.env);
  const JsonObject* const models = written["models"].object();
  if (!models) return provider;
  // The try stands inside the loop, so an unreadable model is skipped and the next one still gets
  // its turn. Models are stored under their key as written, which may differ from their id.
  for (const auto& [name, model] : *models) {
    try {
      auto read = read_model(name, model);
      if (!is_blank(read.id)) provider.models.emplace(name, std::move(read));
    } catch (const JsonError&) {
      // The others are still good.
    }
  }
  return provider;
}

}  // namespace

bool PublicModel::is_chat() const {
  constexpr std::array kOthers = {"embed", "rerank", "moderation"};
  const auto speaks = [](const std::vector<std::string>& modalities) {
    // A list that is empty says nothing against text, so the model passes, as does one without any
    // modalities.
    return modalities.empty() || std::ranges::find(modalities, "text") != modalities.end();
  };
  // The words are looked for in the lowered id and family, so "text-embedding" is no chat model
  // whatever its modalities say.
  return !contains_any(to_lower(id), kOthers) &&
         !contains_any(to_lower(family.value_or("")), kOthers) &&
         (!modalities || (speaks(modalities->input) && speaks(modalities->output)));
}

std::optional<PublicCatalog> PublicCatalog::parse(std::string_view text) {
  const Json document = json_or_null(text);
  const JsonObject* const written = document.object();
  if (!written) return std::nullopt;
  Providers providers;
  for (const auto& [name, value] : *written) {
    const std::string key = to_lower(trim(name));
    if (key.empty()) continue;
    try {
      auto provider = read_provider(key, value);
      // Names that differ only in case or outer blanks share a key. The one read later replaces
      // the earlier with all its models; they aren't merged.
      if (!provider.models.empty()) providers.insert_or_assign(key, std::move(provider));
    } catch (const JsonError&) {
      // The others are still good.
    }
  }
  if (providers.empty()) return std::nullopt;
  return PublicCatalog(std::move(providers));
}

// The pointer leads into this catalogue, so it must not outlive it.
const PublicProvider* PublicCatalog::provider(std::string_view id) const {
  const auto found = providers_.find(to_lower(trim(id)));
  return found == providers_.end() ? nullptr : &found->second;
}

const PublicModel* PublicCatalog::model(std::string_view provider, std::string_view id) const {
  const PublicProvider* const known = this->provider(provider);
  if (!known) return nullptr;
  // The key under which the model stands goes first, then the id inside each entry: with "v4":
  // {"id": "deepseek-v4"} both names find the same model. Both comparisons are exact, unlike the
  // one for the provider. If several entries share an id, the first by key wins.
  if (const auto found = known->models.find(id); found != known->models.end()) {
    return &found->second;
  }
  const auto found =
      std::ranges::find_if(known->models, [&](const auto& model) { return model.second.id == id; });
  return found == known->models.end() ? nullptr : &found->second;
}

}  // namespace brask
