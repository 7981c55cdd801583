/*
 * Turns the "ai" section of the settings into providers and models, and finds the model that a
 * reference means. Providers are parsed first, because a model entry falls back on the address,
 * key, headers and kind of its provider. Each model entry then ends up among the models in use or
 * those switched off, or is left out, with a note when its provider is the reason. Lookups go from
 * an exact id to names, then to slots such as "fast", and finally to a model made up from
 * "provider/model".
 */
#include "models/catalog/configured_models.h"

#include <algorithm>
#include <limits>

#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "models/custom_headers.h"
#include "models/reasoning/reasoning_projection.h"

namespace brask {

namespace {

// Those of the entry, over `usual`.
CustomHeaders parse_custom_headers(const Json& entry, CustomHeaders usual = {}) {
  add_custom_headers(usual, entry);
  // The mode is read from this entry alone, but the check for emptiness sees the merged headers. A
  // model that says "replace" is therefore handled even when its headers all come from its
  // provider.
  const auto mode = first_text(entry, {"custom_headers_mode", "customHeadersMode"});
  const bool replaces_ours = equal_ignoring_case(mode.value_or(""), "replace");
  if (replaces_ours && !usual.empty()) keep_our_login_away(usual);
  return usual;
}

std::optional<ProviderKind> kind_named(const std::optional<std::string>& name) {
  return name ? provider_kind_of_catalog(*name) : std::nullopt;
}

std::optional<std::string> provider_of(const Json& entry) {
  return first_text(entry, {"provider", "protocol", "wire"});
}

std::optional<std::string> base_url_of(const Json& entry) {
  return first_text(entry, {"base_url", "baseUrl", "api_base", "apiBase"});
}

std::optional<std::string> request_url_of(const Json& entry) {
  return first_text(entry, {"request_url", "requestUrl"});
}

// Takes a list of entries or an object keyed by id. Ids are trimmed and lowered, so " Acme " and
// "acme" are the same provider, and the later entry replaces the earlier one as a whole.
ParsedProviders parse_providers(const Json& listed) {
  ParsedProviders providers;
  const auto add = [&](std::string_view written_id, const Json& entry) {
    const std::string id = to_lower(trim(written_id));
    if (id.empty() || !entry.object()) return;
    // An entry that names no usable kind is judged by its id. The kind may still stay empty, and
    // model_route() then tries the provider's name as the model wrote it.
    auto kind = kind_named(first_text(entry, {"provider", "protocol", "wire", "kind"}));
    if (!kind) kind = provider_kind_of_catalog(id);
    providers[id] = {.base_url = base_url_of(entry),
                     .api_key = first_text(entry, {"api_key", "apiKey"}),
                     .api_key_env = first_text(entry, {"api_key_env", "apiKeyEnv"}),
                     .custom_headers = parse_custom_headers(entry),
                     .skip_ssl_verify =
                         first_boolean(entry, {"skip_ssl_verify", "skipSslVerify"}).value_or(false),
                     .kind = kind};
  };
  if (const auto* entries = listed.array()) {
    for (const Json& entry : *entries) {
      add(first_text(entry, {"id", "name", "provider"}).value_or(""), entry);
    }
  } else if (const auto* members = listed.object()) {
    for (const auto& [id, entry] : *members) add(id, entry);
  }
  return providers;
}

// The limits of a model, where 0 means that none is known.
template <class Number>
std::optional<Number> limit(std::optional<std::uint64_t> value) {
  // Too large a number is dropped, not cut: as 32 bits, 5000000000 would otherwise turn into
  // 705032704.
  if (!value || *value == 0 || *value > std::numeric_limits<Number>::max()) return std::nullopt;
  return static_cast<Number>(*value);
}

// Labels under "metadata" win over those of the entry itself. What is still missing is filled in
// from the parsed model, so its provider and name must be set before this is called.
ProviderIdentity parse_identity(const Json& entry, const ParsedModel& model, bool known_provider) {
  const auto label = [&](MemberNames names) {
    const auto found = first_text(entry["metadata"], names);
    return found ? found : first_text(entry, names);
  };
  ProviderIdentity identity = {
      .provider_name = label({"providerName", "provider_name"}),
      .channel_name = label({"channelName", "channel_name"}),
      .provider_group = label({"group", "providerGroup", "provider_group"}),
      .provider_instance_id = label({"provider_instance_id", "providerInstanceId"})};
  // Only where the provider isn't listed may the entry's own "name" stand for it.
  if (!identity.provider_name && !known_provider) {
    identity.provider_name = first_text(entry, {"name"});
  }
  if (!identity.provider_name) identity.provider_name = model.provider;
  if (!identity.channel_name) identity.channel_name = model.name;
  return identity;
}

// The kind comes from the entry's protocol, else from the listed provider, else from the
// provider's name. With provider "acme" and protocol "openai", the protocol settles the kind while
// "acme" still gives the address. Nothing is returned when none of the three is known.
std::optional<ModelRoute> model_route(const Json& entry, const ParsedProviders& providers) {
  const std::string provider = provider_of(entry).value_or("openai");
  const ParsedProviderDefaults* known = find_provider(providers, provider);
  auto kind = kind_named(first_text(entry, {"protocol", "wire"}));
  if (!kind && known) kind = known->kind;
  if (!kind) kind = provider_kind_of_catalog(provider);
  if (!kind) return std::nullopt;

  auto base_url = base_url_of(entry);
  if (!base_url && known) base_url = known->base_url;
  if (!base_url) base_url = usual_base(*kind);
  // The address gets a say in the kind, so the result may differ from the kind found by name. A
  // request_url matters for that only, and base_url is returned without it.
  return ModelRoute{
      provider_kind_for_endpoint(*kind, address_that_counts(request_url_of(entry), *base_url)),
      *base_url};
}

// Of "Acme - parrot" or "Acme/parrot" that is "Acme". A name that only repeats the model's tells
// none.
std::string provider_in_name(const ParsedModel& model) {
  const std::string_view name = trim(model.name);
  for (const char* between : {" - ", "/"}) {
    // For the model "parrot" the endings tried are " - parrot" and "/parrot". A name with neither,
    // such as "My parrot", is returned whole below.
    const std::string end = between + model.model_name;
    if (!name.ends_with(end)) continue;
    const std::string_view provider = trim(name.substr(0, name.size() - end.size()));
    if (!provider.empty()) return std::string(provider);
  }
  const bool tells_none = name.empty() || name == model.model_name;
  return std::string(tells_none ? format_label(model.kind) : name);
}

std::optional<ParsedModel> parse_model(const Json& entry, const ParsedProviders& providers) {
  if (!entry.object()) return std::nullopt;
  const auto route = model_route(entry, providers);
  auto model_name = first_text(entry, {"model_name", "modelName", "model", "name", "id"});
  if (!route || !model_name) return std::nullopt;

  // A provider that isn't written stays empty here, though model_route() assumes "openai" for it.
  // An empty name finds no defaults, since parse_providers() drops empty ids.
  const std::string provider = provider_of(entry).value_or("");
  const ParsedProviderDefaults* known = find_provider(providers, provider);
  const ParsedProviderDefaults defaults = known ? *known : ParsedProviderDefaults();
  const auto own_or = [&](MemberNames names, const std::optional<std::string>& other) {
    const auto own = first_text(entry, names);
    return own ? own : other;
  };
  ParsedModel model = {
      .provider = provider,
      .kind = route->kind,
      .base_url = route->base_url,
      .model_name = *model_name,
      .id = first_text(entry, {"id"}).value_or(*model_name),
      .name = first_text(entry, {"name"}).value_or(*model_name),
      .request_url = request_url_of(entry),
      .api_key = own_or({"api_key", "apiKey"}, defaults.api_key),
      .api_key_env = own_or({"api_key_env", "apiKeyEnv"}, defaults.api_key_env),
      .custom_headers = parse_custom_headers(entry, defaults.custom_headers),
      .skip_ssl_verify = first_boolean(entry, {"skip_ssl_verify", "skipSslVerify"})
                             .value_or(defaults.skip_ssl_verify),
      .context_window =
          limit<std::uint64_t>(first_natural(entry, {"context_window", "contextWindow"})),
      .max_output_tokens = limit<std::uint32_t>(first_natural(
          entry, {"max_tokens", "maxTokens", "max_output_tokens", "maxOutputTokens"})),
      .provider_label =
          first_text(entry["metadata"], {"providerName", "provider_name"}).value_or("")};
  // The label, the identity and the thinking are worked out from members of `model`, so they have
  // to wait until it is filled.
  if (model.provider_label.empty()) model.provider_label = provider_in_name(model);
  model.provider_identity = parse_identity(entry, model, known);
  model.thinking = described_model(entry, to_word(model.kind), model.model_name, model.base_url);
  return model;
}

}  // namespace

const ParsedProviderDefaults* find_provider(const ParsedProviders& providers,
                                            std::string_view name) {
  // The keys are in lower case, so the name has to be lowered, too. The pointer leads into the map
  // and lasts only as long as the entry there.
  const auto found = providers.find(to_lower(name));
  return found == providers.end() ? nullptr : &found->second;
}

ConfiguredModels::ConfiguredModels(const Json& ai)
    : providers(parse_providers(ai["providers"])),
      summaries(summaries_of(ai["models"])),
      proxy(parse_proxy(ai["proxy"])) {
  // `providers` is complete by now, which parse_model() and route() rely on. A model with a route
  // but no name is left out without a note.
  for (const Json& entry : elements(ai["models"])) {
    // Only a plain false switches a model off; without "enabled" it is on.
    const bool is_off = entry["enabled"].boolean() == false;
    if (auto model = parse_model(entry, providers)) {
      (is_off ? switched_off : models).push_back(std::move(*model));
    } else if (entry.object() && !is_off && !route(entry)) {
      // The dereference needs a written provider. It holds as long as "openai", which
      // model_route() assumes otherwise, is a known kind. When an id repeats, emplace() keeps the
      // first provider.
      unknown_providers.emplace(
          first_text(entry, {"id", "model_name", "modelName", "model", "name"}).value_or(""),
          *provider_of(entry));
    }
  }
  const Json& slots = first_member(ai, {"default_models", "defaultModels"});
  // The references are kept as written, even when no model answers to them; that is found out at
  // lookup.
  for (const char* slot : {"primary", "fast", "economy"}) {
    if (auto reference = first_text(slots, {slot})) default_models[slot] = std::move(*reference);
  }
}

const ParsedModel* ConfiguredModels::find_in(const std::vector<ParsedModel>& models,
                                             std::string_view reference) {
  // The whole list is searched for the id before any name counts. If "coder" is the name of the
  // first model and the id of the third, the third is found. Only the form "provider/model"
  // ignores case.
  auto found = std::ranges::find(models, reference, &ParsedModel::id);
  if (found == models.end()) {
    found = std::ranges::find_if(models, [&](const ParsedModel& model) {
      return model.model_name == reference || model.name == reference ||
             (!model.provider.empty() &&
              equal_ignoring_case(model.provider + "/" + model.model_name, reference));
    });
  }
  return found == models.end() ? nullptr : &*found;
}

const ParsedModel* ConfiguredModels::find_default(std::string_view slot) const {
  // A slot that is unset, or whose model can't be found, falls back to "primary".
  for (const std::string_view wanted : {slot, std::string_view("primary")}) {
    const auto chosen = default_models.find(wanted);
    const ParsedModel* found = chosen == default_models.end() ? nullptr : find(chosen->second);
    if (found) return found;
  }
  if (models.empty()) return nullptr;
  const auto chats = [](const ParsedModel& model) {
    return model.thinking.supports(ModelCapability::text_chat);
  };
  // Keeps a model that can't chat, such as one for embeddings, from becoming the default just by
  // being listed first. If none can chat, the first is taken after all.
  const auto first = std::ranges::find_if(models, chats);
  return first == models.end() ? &models.front() : &*first;
}

std::optional<ModelRoute> ConfiguredModels::route(const Json& entry) const {
  return model_route(entry, providers);
}

const ParsedModel* ConfiguredModels::default_model() const { return find_default("primary"); }

std::optional<ParsedModel> ConfiguredModels::resolve(std::string_view reference) const {
  reference = trim(reference);
  if (reference.empty()) return std::nullopt;
  // Models come before slots, so one whose id is "fast" hides the slot of that name.
  if (const auto* found = find(reference)) return *found;

  std::string slot = to_lower(reference);
  if (slot == "auto" || slot == "default") slot = "primary";
  if (slot == "primary" || slot == "fast" || slot == "economy") {
    if (const auto* found = find_default(slot)) return *found;
  }

  // The first slash divides: "acme/org/coder" means the model "org/coder" of "acme".
  const std::size_t slash = reference.find('/');
  if (slash == reference.npos) return std::nullopt;
  const std::string provider = to_lower(trim(reference.substr(0, slash)));
  const std::string_view model_name = trim(reference.substr(slash + 1));
  if (model_name.empty() || !providers.contains(provider)) return std::nullopt;
  // Going through parse_model() as if it were an entry of the settings gives the model its
  // provider's address, key and headers.
  return parse_model({{"id", reference}, {"provider", provider}, {"model_name", model_name}},
                     providers);
}

}  // namespace brask
