/*
 * Keeps the settings of a session in its config.json and turns them into the choices that a client
 * sees and sets. What the engine settings have no field for, such as the chat, the title and the
 * ids of models, lives as strings in their metadata. A model is applied by choose_session_model;
 * when another has to stand in, keep_wanted_model notes the one that was chosen, and
 * find_session_model tries that one first. session_options and set_session_option have to agree on
 * ids and on what "off" means, so both go through the same constants, the same table of switches
 * and the same test of presets.
 */
#include "external_agents/corvale/session_config.h"

#include <algorithm>

#include "agent/history/context_size.h"
#include "agent/turn/session_meta.h"
#include "base/files/atomic_write_json.h"
#include "base/files/json_file.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/numbers.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

// Keys of the metadata, up to the title and the count of turns. They are read back from stored
// files, so under a new name the old sessions would lose what was noted.
constexpr const char* kModelId = "acp_catalog_model_id";
constexpr const char* kWantedModelId = "wanted_catalog_model_id";
constexpr const char* kChat = "chat_id";
constexpr const char* kTitle = "title";
constexpr const char* kCompactionTurns = "compaction_turns";
// From here on these are ids and values that the client sends back, not keys of the metadata.
constexpr const char* kModel = "model";
constexpr const char* kThinking = "thinking";
constexpr const char* kOff = "off";
constexpr const char* kPolicy = "permission_policy";

std::filesystem::path config_file(const std::filesystem::path& session) {
  return session / "config.json";
}

// A function finds the setting, because a pointer to a member couldn't reach into a nested one
// such as compaction.enabled. It gives a reference, so the same row serves to read and to write.
struct Switch {
  std::string_view id;
  std::string_view name;
  std::string_view description;
  bool& (*of)(EngineSettings&);
};
// Each row is both offered and accepted: session_options lists the table and set_session_option
// searches it by id. A new switch needs nothing but a row here.
constexpr Switch kSwitches[] = {
    {"auto_compaction", "Auto Compaction",
     "Off by default: let the model self-manage transcript.json",
     [](EngineSettings& it) -> bool& { return it.compaction.enabled; }},
    {"batch_read_files", "Batch File Reads",
     "Opt in to bounded parallel workspace text reads without using the shell",
     [](EngineSettings& it) -> bool& { return it.batch_read_files; }},
    {"progress_updates", "Progress Updates",
     "Remind the model to share brief updates during long tasks",
     [](EngineSettings& it) -> bool& { return it.progress_updates; }},
};

// A model that the catalogue knows nothing of has no presets. Then no choice of thinking is
// offered, and each wish for one is refused.
ReasoningPresets presets_of(const EngineSettings& config, const DaemonModelCatalog& models) {
  const auto known = models.reasoning_of(session_model_id(config));
  return known ? known->presets : ReasoningPresets();
}

bool has_preset(const ReasoningPresets& presets, std::string_view id) {
  return std::ranges::find(presets, id, &ReasoningPresetDescriptor::id) != presets.end();
}

// Whether the presets are only guessed, and none of them is for a model that doesn't think. Then
// nothing is said of it.
bool may_say_nothing(const ReasoningPresets& presets) {
  // Only the first preset is asked whether it is generic, so the list is taken to be all guessed
  // or all known. The test for an empty list has to come before it.
  return !presets.empty() && presets[0].is_generic() && !has_preset(presets, kOff);
}

std::string text_value(const acp::SetConfigOptionRequest& wish) {
  const auto text = wish.value.text();
  if (!text) throw invalid_params(wish.config_id + " requires a string value");
  return std::string(*text);
}

// Takes a real boolean or a word for one, whatever its case and the blanks around it: " Yes "
// becomes "yes" and gives true. A value without text becomes the empty word, which matches neither
// list and so is refused.
bool switch_value(const Json& value) {
  if (const auto boolean = value.boolean()) return *boolean;
  const std::string word = to_lower(trim(value.text().value_or("")));
  const auto is = [&](auto... words) { return ((word == words) || ...); };
  if (is("1", "on", "yes", "true")) return true;
  if (is("0", "no", "off", "false")) return false;
  throw invalid_params(fill_in("invalid boolean '{}'", word));
}

}  // namespace

JsonRpcError invalid_params(const std::string& why) {
  return {JsonRpcError::kInvalidParams, "Invalid params", why};
}
JsonRpcError internal_error(const std::string& why) {
  return {JsonRpcError::kInternal, "Internal error", why};
}

std::optional<EngineSettings> load_session_config(const std::filesystem::path& session) {
  const auto file = config_file(session);
  try {
    return read_json_file<EngineSettings>(file);
  } catch (const Failure& failure) {
    // Setting the file aside may fail as well. That is caught on its own, so the caller gets
    // nothing back instead of an exception.
    attempt<Failure>("corvale", "", [&] { set_aside(file, failure.what()); });
    return std::nullopt;
  }
}

// Takes the settings by value, so that clearing the address and the headers below leaves those of
// the open session as they are.
void save_session_config(const std::filesystem::path& session, EngineSettings config) {
  // The model may read the file, and some have a key. They come from the catalogue again.
  config.custom_headers.clear();
  config.api_base.clear();
  config.request_url.reset();
  attempt<Failure>("corvale", "", [&] {
    atomic_write_serialized(config_file(session), RecordCode<EngineSettings>::print(config, 1),
                            {.mode = kOwnerOnly});
  });
}

// The first call stores even a blank chat, which tells a session of another client from an old one
// without any note. Later a blank one changes nothing, while another chat replaces the one that
// was known.
void note_session_chat(EngineSettings& config, const std::string& chat) {
  const auto [known, is_new] = config.metadata.try_emplace(kChat, chat);
  if (!is_new && !chat.empty()) known->second = chat;
}

bool note_session_title(EngineSettings& config, const std::string& first_words) {
  constexpr std::size_t kLongest = 80;
  // Without a line break find gives npos, and substr then takes the whole text.
  std::string title = excerpt(first_words.substr(0, first_words.find('\n')), kLongest);
  // A title has to be there once something was said, since an empty one in the list means that
  // nothing was.
  if (title.empty()) title = "…";
  // try_emplace keeps the title that is there, so only the first call for a session has an effect
  // and returns true.
  return config.metadata.try_emplace(kTitle, std::move(title)).second;
}

// The count is kept as a string. One that is missing or isn't a number counts as 0, so
// note_compaction_turns starts anew from there.
std::uint64_t compaction_turns(const EngineSettings& config) {
  return parse_number<std::uint64_t>(config.metadata_value(kCompactionTurns)).value_or(0);
}

void note_compaction_turns(EngineSettings& config, std::uint64_t more) {
  config.metadata[kCompactionTurns] = std::to_string(compaction_turns(config) + more);
}

std::vector<StoredSession> stored_sessions(const std::filesystem::path& sessions) {
  std::vector<StoredSession> all;
  std::error_code none;
  // With an error code the iterator doesn't throw when the directory can't be opened; it is at its
  // end at once, and the list stays empty.
  for (const auto& session : std::filesystem::directory_iterator(sessions, none)) {
    // Added before the file is read, so a session whose settings are missing or broken is still
    // listed, with nothing but its directory. The reference holds because nothing else is added
    // until the next round.
    StoredSession& stored = all.emplace_back(StoredSession{.directory = session});
    try {
      const auto config = read_json_file<EngineSettings>(config_file(session));
      if (!config) continue;
      stored.workdir = config->workdir.text;
      const auto chat = config->metadata.find(kChat);
      // Stays unset without the key, so that callers can tell an unknown chat from a blank one.
      if (chat != config->metadata.end()) stored.chat = chat->second;
      stored.title = config->metadata_value(kTitle);
    } catch (const Failure& failure) {
      log_warning("corvale", failure.what());
    }
  }
  return all;
}

void delete_stored_session(const std::filesystem::path& session) {
  delete_engine_session(session);
  std::filesystem::remove_all(session);
}

std::string session_model_id(const EngineSettings& config) {
  return config.metadata_value(kModelId);
}

// The model has to be applied first, as the window of context is worked out from the settings it
// leaves. The thinking of the model before is replaced whenever the catalogue knows the reasoning
// of the new one.
void choose_session_model(const ResolvedModelConfig& model, const DaemonModelCatalog& models,
                          EngineSettings& config) {
  model.apply_to(config, Hearers::as_chosen());
  config.metadata[kModelId] = model.catalog_model_id;
  // A choice made now ends the wait for an earlier one. If the note stayed, find_session_model
  // would go back to that model.
  config.metadata.erase(kWantedModelId);
  if (!config.context_window) config.context_window = context_window(config);
  const auto known = models.reasoning_of(model.catalog_model_id);
  if (!known) return;
  // May be unset, when the catalogue names no default. Known presets "low" and "high" then give
  // "low", the first; guessed ones leave it unset, which session_options shows as "off" if they
  // have no such preset.
  config.reasoning_effort = known->default_preset;
  // A model that we only guess at may refuse to think.
  if (!config.reasoning_effort && !known->presets.empty() && !known->presets[0].is_generic()) {
    config.reasoning_effort = known->presets[0].id;
  }
}

// An older note in the stored settings goes before the model they had. If A was chosen and B stood
// in for it, the note says A; if C stands in next time, it still says A and not B.
void keep_wanted_model(const EngineSettings& stored, EngineSettings& config) {
  std::string wanted = stored.metadata_value(kWantedModelId);
  if (wanted.empty()) wanted = session_model_id(stored);
  if (wanted.empty() || wanted == session_model_id(config)) return;
  config.metadata[kWantedModelId] = std::move(wanted);
}

std::optional<ResolvedModelConfig> find_session_model(const EngineSettings& config,
                                                      const DaemonModelCatalog& models) {
  const std::string wanted = config.metadata_value(kWantedModelId);
  auto chosen = wanted.empty() ? std::nullopt : models.resolve_model(wanted);
  // Only the very id counts, not another model that the catalogue may resolve it to. If it isn't
  // there, the search goes on with the model that the session had.
  if (chosen && chosen->catalog_model_id == wanted) return chosen;
  const std::string id = session_model_id(config);
  if (!id.empty()) {
    auto model = models.resolve_model(id);
    // A session that knows its id never falls through to the search by name below, even when that
    // model is gone.
    return model && model->catalog_model_id == id ? model : std::nullopt;
  }
  // Some only know its name, and where it is.
  for (const ModelCatalogEntry& entry : models.list_models()) {
    if (entry.model_id != config.model && entry.model_name != config.model) continue;
    auto model = models.resolve_model(entry.model_id);
    // The same name may be offered in several places, so provider and address have to match too.
    // Otherwise the session would go on with somebody else's model of that name.
    if (model && model->provider == config.provider &&
        address_that_counts(model->request_url, model->api_base) == config.address()) {
      return model;
    }
  }
  return std::nullopt;
}

acp::ModelState session_models(const EngineSettings& config, const DaemonModelCatalog& models) {
  acp::ModelState state{session_model_id(config)};
  for (const ModelCatalogEntry& entry : models.list_models()) {
    state.available.push_back({entry.model_id, entry.model_name, entry.display_name});
  }
  // A client gets at least the model in use, with its id for a name, even if the catalogue lists
  // none.
  if (state.available.empty()) state.available.push_back({state.current, state.current});
  return state;
}

std::vector<acp::ConfigOption> session_options(const EngineSettings& config,
                                               const DaemonModelCatalog& models) {
  std::vector<acp::ConfigOption> options;
  // Editors know no other way to choose one. The application has its own.
  if (config.metadata_value(kChat).empty()) {
    const acp::ModelState state = session_models(config, models);
    // The reference is filled at once, before more options are added to the vector, which may move
    // them.
    acp::ConfigOption& choice =
        options.emplace_back(acp::ConfigOption{.id = kModel,
                                               .name = "Model",
                                               .current = state.current,
                                               .description = "Who answers from now on",
                                               .category = "model"});
    for (const acp::ModelInfo& it : state.available) {
      choice.options.push_back({.name = it.name, .value = it.id, .description = it.description});
    }
  }
  const ReasoningPresets presets = presets_of(config, models);
  const bool may_be_silent = may_say_nothing(presets);
  // With nothing chosen and only guessed presets, "off" stands for saying nothing to the model.
  // With known presets it becomes the empty string, which is no preset, so the choice is left out
  // rather than shown with a wrong value.
  const std::string effort = config.reasoning_effort.value_or(may_be_silent ? kOff : "");
  if (has_preset(presets, effort) || (may_be_silent && effort == kOff)) {
    acp::ConfigOption thinking{.id = kThinking,
                               .name = "Thinking",
                               .current = effort,
                               .description = "Reasoning preset sent to the model"};
    // Put before the presets only where none of them is "off" already, so it can't be listed
    // twice.
    if (may_be_silent) thinking.options.push_back({"Off", kOff});
    for (const auto& preset : presets) thinking.options.push_back({preset.label, preset.id});
    options.push_back(std::move(thinking));
  }
  options.push_back(
      {.id = kPolicy,
       .name = "Shell Policy",
       .current = to_word(config.permission_policy),
       .options = {{"Smart (auto read-only)", "smart",
                    "Auto-approve read-only inspection; ask before mutating commands"},
                   {"Always Ask", "always_ask", "Prompt before every bash command"},
                   {"Auto-Approve", "auto_approve",
                    "Run all bash commands without prompting (pure Corvale mode)"}},
       .description = "Safety approval policy for bash commands"});
  // The switches give references that can be written to, which settings that are const can't
  // provide; so they are read from a copy.
  EngineSettings values = config;
  for (const Switch& it : kSwitches) {
    options.push_back({.id = std::string(it.id),
                       .name = std::string(it.name),
                       .kind = acp::ConfigKind::boolean,
                       .current = Json(it.of(values)),
                       .description = std::string(it.description)});
  }
  return options;
}

// Each branch checks the value in full before it writes to the settings, which is what leaves them
// unchanged when it throws.
void set_session_option(const acp::SetConfigOptionRequest& wish, const DaemonModelCatalog& models,
                        EngineSettings& config) {
  const std::string& id = wish.config_id;
  if (id == kModel) {
    const std::string wanted = text_value(wish);
    const auto model = models.resolve_model(wanted);
    if (!model) throw invalid_params(fill_in("unknown or disabled model '{}'", wanted));
    choose_session_model(*model, models, config);
  } else if (id == kThinking) {
    const std::string effort = text_value(wish);
    const ReasoningPresets presets = presets_of(config, models);
    // Here "off" isn't a preset but the lack of one, so the effort is cleared. Where the model has
    // a preset "off", the lines below store it like the others.
    if (effort == kOff && may_say_nothing(presets)) return config.reasoning_effort.reset();
    if (!has_preset(presets, effort)) {
      throw invalid_params(fill_in("unsupported thinking effort '{}' for this model", effort));
    }
    config.reasoning_effort = effort;
  } else if (id == kPolicy) {
    const std::string word = text_value(wish);
    const auto policy = parse_permission_policy(word);
    if (!policy) throw invalid_params(fill_in("unsupported permission_policy '{}'", word));
    config.permission_policy = *policy;
  } else {
    const auto* found = std::ranges::find(kSwitches, id, &Switch::id);
    if (found == std::end(kSwitches)) {
      throw invalid_params(fill_in("unknown config option '{}'", id));
    }
    // switch_value throws before anything is assigned, so a bad word leaves the switch as it was.
    found->of(config) = switch_value(wish.value);
  }
}

}  // namespace brask
