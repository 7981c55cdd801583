#include "models/catalog/model_catalog.h"

#include <algorithm>

#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "models/reasoning/request_options.h"
#include "settings/config/global_config.h"
#include "settings/config/model_routes.h"

namespace brask {

namespace {

// What the user has chosen by hand for that model; empty when he hasn't.
std::string chosen_channel(const std::vector<AIModelConfig>& models, const std::string& id) {
  const auto model = std::ranges::find(models, id, &AIModelConfig::id);
  if (model == models.end() || !model->channel_routing) return "";
  return model->channel_routing->manual_channel.value_or("");
}

std::string address_of(const ParsedModel& model) {
  return std::string(address_that_counts(model.request_url, model.base_url));
}

std::optional<std::string> key_of(const ParsedModel& model) {
  // The model's own key comes first, then the environment variable it names. Only when both give
  // nothing is the usual key for that kind and address looked up.
  std::optional<std::string> key = model.api_key;
  if (!key && model.api_key_env) key = environment_value(*model.api_key_env);
  return key ? key : usual_api_key(model.kind, address_of(model));
}

// What the user has made "primary" or the like, where that is meant and can't be used.
std::optional<std::string> missing_choice(std::string_view reference,
                                          const ConfiguredModels& configured) {
  // A reference that finds a model is no slot, even if it reads "fast".
  if (configured.find(reference)) return std::nullopt;
  std::string slot = to_lower(reference);
  if (slot == "auto" || slot == "default") slot = "primary";
  const auto& chosen_models = configured.default_models;
  auto chosen = chosen_models.find(slot);
  // Mirrors find_default(): "fast" and "economy" go by "primary" when they are unset. The result
  // is the stored reference, not the slot: if "fast" is set to "old-1" and that is gone, "old-1"
  // is returned.
  if (chosen == chosen_models.end() && (slot == "fast" || slot == "economy")) {
    chosen = chosen_models.find("primary");
  }
  const bool is_missing = chosen != chosen_models.end() && !configured.find(chosen->second);
  return is_missing ? std::optional(chosen->second) : std::nullopt;
}

// The model that the reference means, where it's switched off.
const ParsedModel* find_off(std::string_view reference, const ConfiguredModels& configured) {
  // `meant` may view the text inside `missing`, so `missing` has to live as long. The returned
  // pointer leads into `configured`.
  const auto missing = missing_choice(reference, configured);
  const std::string_view meant = missing ? *missing : trim(reference);
  return configured.find(meant) ? nullptr : configured.find_off(meant);
}

// Nothing is known about where a deleted model ran, so it counts as possibly here. One that is
// switched off is judged by its address.
bool may_be_here(std::string_view missing, const ConfiguredModels& configured) {
  const ParsedModel* const off = configured.find_off(missing);
  return !off || Hearers(address_of(*off)).are_here_only();
}

// A member of the pool that can't be used and comes before all that can, where it may be on this
// machine.
std::optional<std::string> missing_here(const ModelPoolDefinition& pool,
                                        const ConfiguredModels& configured) {
  // The search ends at the first member that can be used. With a gone, b usable and c gone, only a
  // can be reported; with b in front, nothing is.
  for (const std::string& id : pool.member_model_ids) {
    if (configured.find(id)) break;
    if (may_be_here(id, configured)) return id;
  }
  return std::nullopt;
}

}  // namespace

// Holds only what the settings say. The request policy, the renewal of the route and the counter
// are added by resolved(), so a renewal can call this without them.
ResolvedModelConfig resolved_config(const ParsedModel& model, const ParsedProxy& proxy) {
  return {.catalog_model_id = model.id,
          .model = model.model_name,
          .provider = model.kind,
          .api_base = model.base_url,
          .request_url = model.request_url,
          .api_key = key_of(model),
          .custom_headers = model.custom_headers,
          .skip_ssl_verify = model.skip_ssl_verify,
          .proxy_url = proxy.url,
          .proxy_username = proxy.username,
          .proxy_password = proxy.password,
          .context_window = model.context_window,
          .max_output_tokens = model.max_output_tokens,
          .provider_identity = model.provider_identity};
}

std::shared_ptr<const ConfiguredModels> DaemonModelCatalog::configured() const {
  auto document = settings_.document();
  {
    // The lock is let go at the end of this block, so parsing holds nobody up. Two callers may
    // both parse a new document, and the one that stores last is kept.
    const auto parsed = parsed_.lock();
    if (parsed->document == document) return parsed->models;
  }
  auto models = std::make_shared<const ConfiguredModels>((*document)["ai"]);
  *parsed_.lock() = {std::move(document), models};
  return models;
}

std::vector<ModelCatalogEntry> DaemonModelCatalog::list_models() const {
  std::vector<ModelCatalogEntry> entries;
  const auto known = configured();
  for (const ParsedModel& model : known->models) {
    entries.push_back({.model_id = model.id,
                       .model_name = model.model_name,
                       .provider_label = model.provider_label,
                       .display_name = model.provider_label + " / " + model.model_name,
                       .context_window = model.context_window});
  }
  return entries;
}

std::optional<std::string> DaemonModelCatalog::default_model_id() const {
  // The shared pointer must stay in a local while pointers into it are used, since a change of the
  // settings may replace the cached one at any time.
  const auto configured = this->configured();
  const ParsedModel* model = configured->default_model();
  return model ? std::optional(model->id) : std::nullopt;
}

std::optional<ResolvedModelConfig> DaemonModelCatalog::resolve_model(
    std::string_view reference) const {
  const auto configured = this->configured();
  const auto model = configured->resolve(reference);
  if (!model) return std::nullopt;
  return whole(*model, *configured);
}

std::optional<ResolvedModelConfig> DaemonModelCatalog::resolve_pool(std::string_view pool_id,
                                                                    std::string_view first) const {
  const auto pool = settings_.config()->ai.model_pools.get(pool_id);
  const auto configured = this->configured();
  std::vector<ResolvedModelConfig> members;
  for (const std::string& id : pool.member_model_ids) {
    const ParsedModel* model = configured->find(id);
    if (!model) continue;  // switched off, or gone
    // Members keep the order of the pool, except that `first` goes to the front: a, b, c with
    // `first` c becomes c, a, b.
    const auto place = model->id == first ? members.begin() : members.end();
    members.insert(place, resolved(*model, configured->proxy));
  }
  if (members.empty()) return std::nullopt;
  // The front member is the model itself and the others stand in for it. They come from
  // resolved(), not whole(), so the fallbacks of a single member aren't mixed into the pool.
  ResolvedModelConfig pooled = std::move(members.front());
  pooled.stand_ins.assign(std::make_move_iterator(members.begin() + 1),
                          std::make_move_iterator(members.end()));
  return pooled;
}

std::optional<ResolvedModelConfig> DaemonModelCatalog::resolve_selection(
    const ModelSelection& selection) const {
  if (const auto* pool = selection.as<PoolChoice>()) return resolve_pool(pool->pool_id);
  // A selection that isn't a pool has to hold a ModelChoice, or the dereference fails.
  return resolve_model(selection.as<ModelChoice>()->model_ref);
}

std::optional<DaemonModelCatalog::Resolved> DaemonModelCatalog::model_of_chat(
    std::string_view reference) const {
  const bool leaves_choice = reference.empty() || equal_ignoring_case(reference, "auto") ||
                             equal_ignoring_case(reference, "default");
  if (leaves_choice) {
    // Without any model, an empty reference gives nothing, while "auto" goes on to the call below,
    // which throws a Failure that tells why.
    auto usual = usual_model();
    if (usual || reference.empty()) return usual;
  }
  return resolve_model_with_fallback(reference);
}

std::optional<DaemonModelCatalog::Resolved> DaemonModelCatalog::usual_model() const {
  // Without a default model, the fallback to "primary" at the end would throw.
  if (!default_model_id()) return std::nullopt;
  std::optional<std::string> missing;
  const auto settings = settings_.config();
  try {
    const ModelSelection chosen = settings->ai.effective_selections().mode;
    const auto* pool = chosen.as<PoolChoice>();
    if (!pool) return resolve_model_with_fallback(chosen.as<ModelChoice>()->model_ref);
    // Set before the pool is tried, so its id is reported both when no member can be used and when
    // a Failure is thrown.
    missing = pool->pool_id;
    if (auto pooled = resolve_pool(pool->pool_id)) {
      return Resolved{*std::move(pooled),
                      missing_here(settings->ai.model_pools.get(pool->pool_id), *configured())};
    }
  } catch (const Failure& failure) {
    log_warning("models", std::string("The model chosen for chats isn't used: ") + failure.what());
  }
  Resolved usual = resolve_model_with_fallback("primary");
  // The pool is what the user chose, so it replaces whatever was noted about "primary".
  if (missing) usual.fallback_from = std::move(missing);
  return usual;
}

// Doesn't fall back to "primary" as resolve() does, so for_small_work() can tell an unset slot and
// go on to the next one.
std::optional<ResolvedModelConfig> DaemonModelCatalog::chosen_as(std::string_view slot) const {
  const auto configured = this->configured();
  const auto chosen = configured->default_models.find(to_lower(slot));
  if (chosen == configured->default_models.end()) return std::nullopt;
  const ParsedModel* model = configured->find(chosen->second);
  return model ? std::optional(whole(*model, *configured)) : std::nullopt;
}

Hearers DaemonModelCatalog::hearers_of(std::string_view reference) const {
  const auto configured = this->configured();
  // Asked before resolve(), which would pass over a model that is off. If "fast" is set to such a
  // model, its own address counts here and not that of "primary".
  const ParsedModel* const off = find_off(reference, *configured);
  const auto model = off ? std::optional(*off) : configured->resolve(reference);
  return model ? Hearers(address_of(*model)) : Hearers::as_chosen();
}

Hearers DaemonModelCatalog::hearers_in_chat(std::optional<std::string_view> reference) const {
  // The default is checked first because model_of_chat() may throw when there are no models.
  const auto chat = reference && default_model_id() ? model_of_chat(*reference) : std::nullopt;
  if (!chat) return Hearers::as_chosen();
  // With a fallback, the model that was chosen isn't the one that answers, so the text is kept to
  // this machine.
  return chat->fallback_from ? Hearers::here_only() : Hearers(chat->model.address());
}

std::optional<std::string> DaemonModelCatalog::switched_off(std::string_view reference) const {
  const auto configured = this->configured();
  const ParsedModel* const off = find_off(reference, *configured);
  return off ? std::optional(off->id) : std::nullopt;
}

bool DaemonModelCatalog::may_be_here(std::string_view missing) const {
  // Needs the qualified name, as the member would otherwise hide the free function.
  return brask::may_be_here(missing, *configured());
}

// Tries the candidates in order and takes the first whose address is among the hearers of the
// text. Nothing is returned when none of them may hear it.
std::optional<EngineSettings> DaemonModelCatalog::for_small_work(
    Hearers text, const std::optional<std::string>& chosen,
    const std::optional<ResolvedModelConfig>& otherwise) const {
  EngineSettings config = EngineSettings::fresh();
  // Cleared so that a variable name from fresh() doesn't linger beside the model that is taken.
  config.api_key_env.reset();
  // Writes to `config` only for a model that is accepted, so one that was refused leaves no trace
  // for the next.
  const auto take = [&](const std::optional<ResolvedModelConfig>& model) {
    const bool may_hear = model && text.include(model->address());
    if (may_hear) model->apply_to(config, text);
    return may_hear;
  };
  // "fast" is left to chosen_as(). If it is unset, resolve_model() would already answer with
  // "primary", and "economy" would never get its turn.
  const bool is_other = chosen && !equal_ignoring_case(*chosen, "fast");
  const bool is_done = (is_other && take(resolve_model(*chosen))) || take(chosen_as("fast")) ||
                       take(chosen_as("economy")) || take(resolve_model("primary")) ||
                       take(otherwise);
  return is_done ? std::optional(std::move(config)) : std::nullopt;
}

std::optional<EngineSettings> DaemonModelCatalog::for_small_work_on_chat(
    std::optional<std::string_view> reference, const std::optional<std::string>& chosen) const {
  const auto chat = default_model_id() ? model_of_chat(reference.value_or("")) : std::nullopt;
  // The chat's own model is offered as the last candidate, but not when it is itself a fallback.
  const bool is_usable = chat && !chat->fallback_from;
  return for_small_work(hearers_in_chat(reference), chosen,
                        is_usable ? std::optional(chat->model) : std::nullopt);
}

// Nothing means that the chat's model answers. That is so when neither a model nor a pool is
// chosen, and when a Failure is caught.
std::optional<ResolvedModelConfig> DaemonModelCatalog::side_question_model() const {
  try {
    const AgentModelSelection chosen = settings_.config()->ai.side_question_selection();
    if (const auto* model = chosen.as<ModelChoice>()) return resolve_selection(*model);
    if (const auto* pool = chosen.as<PoolChoice>()) return resolve_selection(*pool);
  } catch (const Failure& failure) {
    log_warning("models", std::string("Side questions go to the chat's model: ") + failure.what());
  }
  return std::nullopt;
}

std::optional<EngineSettings> DaemonModelCatalog::for_commits(Hearers project) const {
  const auto settings = settings_.config();
  const auto* chosen = settings->ai.task_models.git_commit.as<FixedModel>();
  const std::string reference = chosen ? chosen->model_id : "fast";
  // Both limits hold together: the project's and that of the model meant for commits. Another
  // candidate that steps in is bound by them as well.
  return for_small_work(project & hearers_of(reference), reference);
}

std::vector<ResolvedModelConfig> DaemonModelCatalog::fallbacks_of(
    const std::string& id, const ConfiguredModels& configured) const {
  std::vector<ResolvedModelConfig> fallbacks;
  const auto settings = settings_.config();
  const auto& models = settings->ai.models;
  const auto model = std::ranges::find(models, id, &AIModelConfig::id);
  if (model == models.end()) return fallbacks;
  if (!model->channel_routing) return fallbacks;
  // Each by itself: one that is gone, or doesn't fit any more, leaves the others to stand in.
  AIModelConfig with_one = *model;
  // The copy lists one fallback at a time, so a channel chosen by hand could name one that isn't
  // in it.
  with_one.channel_routing->manual_channel.reset();
  for (const std::string& fallback : model->channel_routing->fallback_model_ids) {
    with_one.channel_routing->fallback_model_ids = {fallback};
    try {
      // Called only for the Failure it may throw; the result isn't needed. A fallback that passes
      // but is switched off is skipped without a warning.
      channel_members(with_one, models);
      const ParsedModel* parsed = configured.find(fallback);
      if (parsed) fallbacks.push_back(resolved(*parsed, configured.proxy));
    } catch (const Failure& failure) {
      log_warning("models", id + " goes without a fallback: " + failure.what());
    }
  }
  return fallbacks;
}

ResolvedModelConfig DaemonModelCatalog::whole(const ParsedModel& model,
                                              const ConfiguredModels& configured) const {
  ResolvedModelConfig config = resolved(model, configured.proxy);
  std::vector<ResolvedModelConfig> others = fallbacks_of(model.id, configured);
  const std::string channel = chosen_channel(settings_.config()->ai.models, model.id);
  // The channel chosen by hand counts only if it is among the usable fallbacks; otherwise the
  // model is reached directly.
  const auto chosen = std::ranges::find(others, channel, &ResolvedModelConfig::catalog_model_id);
  if (chosen != others.end()) {
    // It is still the same model for everybody, which is reached in another way.
    std::swap(config, *chosen);
    // Only the id is changed back. The renew_route that came with the swap still looks up the
    // channel's own id.
    config.catalog_model_id = model.id;
    // After the swap the model itself sits where the channel was. With fallbacks b and c, and c
    // chosen, [b, model] becomes [model, b], so the model is the first to stand in.
    std::rotate(others.begin(), chosen, chosen + 1);
  }
  config.stand_ins = std::move(others);
  return config;
}

std::optional<ReasoningCatalogProjection> DaemonModelCatalog::reasoning_of(
    std::string_view reference) const {
  // resolve() returns a copy, so the configuration needn't be held here.
  const auto model = configured()->resolve(reference);
  if (!model) return std::nullopt;
  return project_reasoning(model->thinking, *known_.current().catalog);
}

ResolvedModelConfig DaemonModelCatalog::resolved(const ParsedModel& model,
                                                 const ParsedProxy& proxy) const {
  ResolvedModelConfig config = resolved_config(model, proxy);
  config.catalog_request_policy = request_policy(model.thinking, *known_.current().catalog);
  // What is said stands in the format of the service, so one of another format has to wait.
  config.renew_route = [this, id = model.id](EngineSettings& route) {
    // Reads the settings as they are at the time of the call. The id is captured by value because
    // `model` may be gone by then, while the catalog itself has to outlive the config.
    const auto now = configured();
    const auto same = now->resolve(id);
    if (same && same->kind == route.provider) resolved_config(*same, now->proxy).lead(route);
    // True also when the kind has changed and the route was left alone; false only when the model
    // can't be resolved any more.
    return same.has_value();
  };
  config.count_reply = count_;
  return config;
}

// Uses the default model when the reference finds none, or finds one that can't chat while the
// default can. The second member of the result then names what was asked for.
DaemonModelCatalog::Resolved DaemonModelCatalog::resolve_model_with_fallback(
    std::string_view reference) const {
  reference = trim(reference);
  const auto configured = this->configured();
  const auto named = configured->resolve(reference);
  const ParsedModel* usual = configured->default_model();
  const auto can_chat = [](const ParsedModel& model) {
    return model.thinking.supports(ModelCapability::text_chat);
  };
  // A chat may have been given one that can't chat, such as one for embeddings.
  if (named && (can_chat(*named) || !usual || !can_chat(*usual))) {
    // Resolving may have gone past a missing choice already, as when "fast" ended at "primary", so
    // that is reported here.
    return {whole(*named, *configured), missing_choice(reference, *configured)};
  }
  // The default is null only when no model is switched on.
  if (!usual) throw unresolved(reference);
  return {whole(*usual, *configured), std::string(reference)};
}

Failure DaemonModelCatalog::unresolved(std::string_view reference) const {
  const std::string text = fill_in("unable to resolve configured model `{}`", reference);
  const auto configured = this->configured();
  // Without any usable model, whichever one was left out helps to explain the failure, so the
  // first by id is named even if the reference was another. Otherwise only the one asked for
  // counts.
  const bool is_any = configured->models.empty();
  for (const auto& [id, provider] : configured->unknown_providers) {
    if (id != reference && !is_any) continue;
    return Failure(fill_in(
        "{}: the provider `{}` of `{}` is unknown; most services are spoken with as `openai`", text,
        provider, id));
  }
  if (!is_any) return Failure(text);
  return Failure(text + (configured->switched_off.empty()
                             ? ": there is none yet, so add one in the settings"
                             : ": all are switched off, so switch one on in the settings"));
}

}  // namespace brask
