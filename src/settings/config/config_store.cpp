/*
 * Keeps a JSON document in memory in step with its file. Readers compare the file's stamp with the
 * known ones and read again when it is new; config() turns the document into typed settings once
 * per document. Writers take a turn, change a copy from writable_document(), check it against the
 * state before, and hand it to save(), which writes the file first and then publishes the copy
 * through take(). A throw before the write therefore leaves file and memory as they were. A file
 * that breaks later leaves the last good document in use, with its stamp remembered so that it
 * isn't parsed again on each read.
 */
#include "settings/config/config_store.h"

#include <algorithm>
#include <map>
#include <system_error>
#include <utility>

#include "base/files/atomic_write_json.h"
#include "base/files/link_target.h"
#include "base/files/read_file.h"
#include "base/json/as_list.h"
#include "base/log/log.h"
#include "base/net/user_proxy.h"
#include "base/or_say.h"
#include "base/text/ascii.h"
#include "base/text/byte_order_mark.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"
#include "settings/config/compaction_config.h"
#include "settings/config/config_backup.h"
#include "settings/config/config_code.h"
#include "settings/config/config_transfer.h"
#include "settings/config/key_path.h"
#include "settings/config/language.h"
#include "settings/config/load_config.h"
#include "settings/config/model_routes.h"
#include "settings/config/parsed_proxy.h"
#include "settings/config/redaction.h"

namespace brask {

namespace {

// Sent by the calls that are given an EventBus; edit() and reload() send nothing.
constexpr std::string_view kChanged = "config://changed";
constexpr const char* kWayOut = " (repair the file, or reset the settings, which keeps a copy)";

// The agent stops working without sound compaction settings, so these are checked
// whoever writes them.
void check_compaction(const Json& document, std::string_view path) {
  const Json& compaction = document["ai"]["compaction"];
  // Writing "ai" as a whole can bring compaction settings along, so it counts too. The dot in the
  // last prefix keeps out a sibling whose name merely begins with "compaction".
  const bool touched =
      path == "ai" || path == "ai.compaction" || path.starts_with("ai.compaction.");
  if (!touched || compaction.is_null()) return;
  or_say("Invalid ai.compaction configuration",
         [&] { from_json<CompactionConfig>(without_unset(compaction)); });
}

// Dictation sends the key for Google to the address that stands there. Who turns to Google, and
// leaves the address as it was, means none of another service.
void forget_address_of_former_service(const Json& before, Json& document) {
  const auto settings_in = [](const Json& all) -> const Json& {
    return all["app"]["ai_experience"]["voice_input"];
  };
  const auto is_google = [](const Json& voice) {
    return equal_ignoring_case(trim(voice["provider"].text().value_or("")), "gemini");
  };
  const Json &was = settings_in(before), &is = settings_in(document);
  const bool has_kept_it = is["cloud_base_url"] == was["cloud_base_url"];
  // Acts only on a switch to "gemini" from something else with the same address before and after.
  // A new address written together with the provider stays, as does one that stood there while the
  // provider was "gemini" already.
  if (!is_google(is) || is_google(was) || !has_kept_it || is["cloud_base_url"].is_null()) return;
  set_at_path(document, "app.ai_experience.voice_input.cloud_base_url", "");
}

// Older applications know the agents' models by the former name.
constexpr std::string_view kFormerModels = "ai.agent_model_defaults",
                           kAgentModels = "ai.agent_model_selections";

// What was chosen last has to count.
void update_model_selections(Json& document, std::string_view path, const Json& value) {
  if (!path.starts_with(kFormerModels) || !find_at_path(document, kAgentModels)) return;
  const std::string rest(path.substr(kFormerModels.size()));
  // From "ai.agent_model_defaults.mode" the rest is ".mode". A rest without a leading dot belongs
  // to another key that merely begins alike.
  if (!rest.empty() && !rest.starts_with('.')) return;
  // The newer entry goes first. When the whole section was written, or the value is null, that is
  // all: with nothing under the newer name, the former one counts again.
  remove_at_path(document, std::string(kAgentModels) + rest);
  if (rest.empty() || value.is_null()) return;
  // The value is put at its own place in an otherwise empty object, because the conversion takes a
  // whole AgentModelDefaultsConfig and not a single field.
  Json old = JsonObject();
  set_at_path(old, "it" + rest, value);
  const Json selections = {{"it", to_json(AgentModelSelections::from_legacy(
                                      from_json<AgentModelDefaultsConfig>(old["it"])))}};
  // Only the part at the written path is copied back. The rest of the converted object comes from
  // defaults and would overwrite other selections.
  if (const Json* const now = find_at_path(selections, "it" + rest)) {
    set_at_path(document, std::string(kAgentModels) + rest, *now);
  }
}

// Else a model that stands under the other name would count again.
void remove_under_both_names(Json& document, std::string_view path) {
  remove_at_path(document, path);
  // Removing "ai.agent_model_defaults.mode" thus also removes "ai.agent_model_selections.mode",
  // and the other way round.
  for (const auto& [name, other] :
       {std::pair(kFormerModels, kAgentModels), std::pair(kAgentModels, kFormerModels)}) {
    if (!path.starts_with(name)) continue;
    const std::string_view rest = path.substr(name.size());
    if (rest.empty() || rest.starts_with('.')) {
      remove_at_path(document, std::string(other).append(rest));
    }
  }
}

// A value that was there already stands in nobody's way.
void check_tool_limit(const Json& before, const Json& after) {
  const Json& limit = after["ai"]["tool_execution_timeout_secs"];
  // Whatever isn't a natural number becomes 0 and so falls out of the range below: 30 passes,
  // 30000 and "30s" are refused. Null means that no limit is set and passes.
  const std::uint64_t seconds = limit.natural().value_or(0);
  if (limit.is_null() || limit == before["ai"]["tool_execution_timeout_secs"]) return;
  if (seconds >= 1 && seconds <= 3600) return;
  throw Failure(
      "Tool execution timeout must be a whole number from 1 to 3600 in seconds, not milliseconds "
      "(use 30 for 30 seconds)");
}

// The application may set anything, but not by accident make all other settings unreadable. Some
// that are can be mended step by step.
void check_readable(const Json& before, const Json& after) {
  const auto fault = [](const Json& document) -> std::string {
    try {
      load_config(document);
      return "";
    } catch (const Failure& failure) {
      return failure.what();
    }
  };
  const std::string why = fault(after);
  // The state before is loaded only when the one after fails. If both fail, the change goes
  // through, so a document with two faults can be mended one at a time.
  if (!why.empty() && fault(before).empty()) throw Failure(why);
}

void refuse_masks(const Json& now, const Json& value, const std::string& path) {
  const auto secret = find_redacted_overwrite(now, value, path);
  if (!secret) return;
  throw Failure("Refusing to overwrite live value at '" + *secret + "' with '" +
                std::string(kRedacted) + "' placeholder");
}

void check_import(const Json& document) {
  const std::string invalid = "Invalid imported configuration: ";
  if (const Json* const ai = document.find("ai")) {
    if (!ai->object()) throw Failure(invalid + "'ai' must be an object");
    const Json* const models = ai->find("models");
    if (models && !models->array()) throw Failure(invalid + "'ai.models' must be an array");
  }
  // Naming "ai" as the path makes the check run whichever keys were imported.
  check_compaction(document, "ai");
  const auto level = document["app"]["logging"]["level"].text();
  if (level && !log_level_named(*level)) {
    throw Failure(invalid + "unknown app.logging.level '" + std::string(*level) + "'");
  }
}

// Rules that can't be read can't be obeyed.
void check_permission_rules(const Json& document) {
  or_say("Invalid tool_permissions.policy.rules configuration",
         [&] { PermissionRules(document).of(""); });
}

// Nothing when a part of it can't be read.
std::optional<LoadedConfig> fully_read(const Json& document) {
  try {
    return load_config(document);
  } catch (const Failure&) {
    // A foreign document isn't merely one with an unreadable part, so its failure goes on to the
    // caller.
    if (why_foreign(document)) throw;
    return std::nullopt;
  }
}

// Throws for the first thing that worked before a change and doesn't after it.
void check_change(const LoadedConfig& before, const LoadedConfig& after) {
  for (const auto& finding : after.diagnostics) {
    const bool lost = finding.resolution == ConfigResolution::disabled ||
                      finding.resolution == ConfigResolution::reset_to_default;
    // Findings are compared in all their fields, so a model that was disabled before for the same
    // reason at the same position doesn't block an unrelated change. Mere repairs aren't a loss
    // and pass.
    if (lost && std::ranges::find(before.diagnostics, finding) == before.diagnostics.end()) {
      throw Failure("Invalid configuration update: " + finding.path + ": " + finding.message);
    }
  }
}

// Throws for the first model whose fallbacks were in order before a change and aren't after it.
void check_routes(const std::vector<AIModelConfig>& before,
                  const std::vector<AIModelConfig>& after) {
  const auto faults_of = [](const std::vector<AIModelConfig>& models) {
    std::map<std::string, std::string> faults;
    for (const AIModelConfig& model : models) {
      try {
        channel_members(model, models);
      } catch (const Failure& failure) {
        faults.emplace(model.id, failure.what());
      }
    }
    return faults;
  };
  const auto known = faults_of(before);
  for (const auto& [id, fault] : faults_of(after)) {
    // Only the id is looked up: a model that had some fault before may have a different one now.
    // With several new faults, the first by id is thrown.
    if (!known.contains(id)) throw Failure(fault);
  }
}

// Writes down the revisions that the pools of accounts have after a change.
void update_account_pools(const AIConfig& before, const AIConfig& after, Json& document) {
  std::vector<AIModelConfig> models = after.models;
  reconcile_account_pools(before.models, models, true);
  for (std::size_t at = 0; at < models.size(); ++at) {
    // Entries that didn't change are left alone in the document, so their JSON stays as it was
    // written. The typed list has to have the same order as "ai.models", since both are indexed by
    // `at`.
    if (models[at].auth == after.models[at].auth) continue;
    (*document.member("ai").array("models"))[at].set("auth", to_json(models[at])["auth"]);
  }
}

// Says what made the document, for those who find the file.
void stamp(Json& document) {
  const GlobalConfig usual;
  document.set("product_id", usual.product_id);
  document.set("schema_version", usual.schema_version);
  document.set("version", usual.version);
  document.set("last_modified", unix_milliseconds());
}

}  // namespace

// What was found at our path.
struct ConfigStore::File {
  Json document = JsonObject();
  std::optional<JsonFileStamp> stamp;
  GuardSources guard_sources;
  std::string fault;
};

// Keeps every other writer out, of this process and of others.
struct ConfigStore::Turn {
  // Stands first so that it is taken first and released last: threads of this process queue here,
  // and just one of them at a time goes for the lock on the file.
  FairMutex::Held here;
  FileLock everywhere;
};

// With no document known yet, take() accepts even a broken file: the document is then empty and
// the fault is kept.
ConfigStore::ConfigStore(std::filesystem::path path) : path_(std::move(path)) { take(read()); }

std::shared_ptr<const Json> ConfigStore::document() const { return current().document; }

std::optional<std::string> ConfigStore::fault() const {
  const Current current = this->current();
  try {
    const auto stamp = json_file_stamp(path_);
    // current() has just looked at the file, so a broken one has its stamp in broken_stamp. Any
    // other stamp, or no file, means there is no fault to tell.
    if (!stamp || stamp != current.broken_stamp) return std::nullopt;
  } catch (const Failure& failure) {
    return failure.what();
  }
  return current.fault.empty() ? current.later_fault : current.fault;
}

ConfigStore::Current ConfigStore::current() const {
  // No lock is held while the file is read, so a writer may publish a newer document meanwhile.
  // take() then returns false, and the loop starts over with a fresh stamp.
  for (;;) {
    std::optional<JsonFileStamp> stamp;
    try {
      stamp = json_file_stamp(path_);
    } catch (const Failure&) {
      // As if it weren't there: what we have will do.
    }
    // The copy shares ownership of the document, so its address can't be reused while take()
    // compares it.
    const Current known = *current_.lock();
    if (!stamp || stamp == known.stamp || stamp == known.broken_stamp) return known;
    // Another process has written it, or we did just now.
    if (take(read(), known.document.get())) return *current_.lock();
  }
}

std::shared_ptr<const GlobalConfig> ConfigStore::config() const {
  const Current current = this->current();
  Typed typed = *typed_.lock();
  // Each document taken is a new object, so comparing pointers shows whether the typed settings
  // are out of date. Work goes on in a copy, without the lock, and is stored at the end.
  if (typed.document != current.document) {
    typed.document = current.document;
    typed.fault = current.fault;
    try {
      // After a start with a broken file the document is just an empty substitute, which mustn't
      // pass for real settings. If the reading throws, typed.config still holds the last good
      // settings, and these are returned.
      if (typed.fault.empty()) {
        typed.config = std::make_shared<GlobalConfig>(readable_config(*current.document));
      }
    } catch (const Failure& failure) {
      typed.fault = failure.what();
      log_warning("config", "The settings can't be used: " + typed.fault);
    }
    // Sentences that were known for the previous document aren't logged again.
    const auto known = std::exchange(typed.faults_of_readers, faults_in(*current.document));
    for (const std::string& why : typed.faults_of_readers) {
      if (std::ranges::find(known, why) == known.end()) log_warning("config", why);
    }
    *typed_.lock() = typed;
  }
  if (!typed.config) throw Failure("Configuration error: " + typed.fault);
  return typed.config;
}

// What the reader finds now is recorded as known, so config() doesn't log it a second time. No
// lock guards readers_, so readers have to be added before other threads use the store.
void ConfigStore::add_reader(Reader reader) {
  for (const std::string& fault : reader(*document())) {
    log_warning("config", fault);
    typed_.lock()->faults_of_readers.push_back(fault);
  }
  readers_.push_back(std::move(reader));
}

std::vector<std::string> ConfigStore::faults_in(const Json& document) const {
  std::vector<std::string> faults;
  for (const Reader& reader : readers_)
    std::ranges::move(reader(document), std::back_inserter(faults));
  return faults;
}

void ConfigStore::set(std::string_view path, Json value, const EventBus& events) {
  // The value can be moved out because update() calls the function once.
  update(
      path, [&](const Json*) { return std::move(value); }, events);
}

void ConfigStore::update(std::string_view path, const std::function<Json(const Json* now)>& change,
                         const EventBus& events) {
  path = trim(path);
  const Turn turn = take_turn();
  Json document = writable_document();
  const Json* const found = find_at_path(document, path);
  // A copy, null when nothing stands there; `found` points into the document, which changes below.
  const Json now = found ? *found : Json();
  const Json value = with_stored_secrets(now, change(found));
  // Looks at the value after with_stored_secrets has worked on it, so a mask that is still there
  // would replace a real secret.
  refuse_masks(now, value, std::string(path));
  // Taken before the first change, since the checks below let pass what was wrong already.
  const Json before = document;
  set_at_path(document, path, value);
  update_model_selections(document, path, value);
  forget_address_of_former_service(before, document);
  check_compaction(document, path);
  check_tool_limit(before, document);
  if (path.starts_with("tool_permissions")) check_permission_rules(document);
  check_readable(before, document);
  check_readers(before, document);
  save(std::move(document));
  // Comes after the save, so whoever hears it finds the new document. The value is redacted, as
  // listeners needn't see secrets.
  events.emit(kChanged, {{"path", path}, {"value", redact_config_value(path, value)}});
}

void ConfigStore::remove(std::string_view path, const EventBus& events) {
  const Turn turn = take_turn();
  Json document = writable_document();
  remove_under_both_names(document, trim(path));
  save(std::move(document));
  events.emit(kChanged, {{"path", trim(path)}, {"reset", true}});
}

std::filesystem::path ConfigStore::reset(const EventBus& events) {
  const Turn turn = take_turn();
  // Doesn't go through writable_document(), which refuses a broken file: resetting is a way out of
  // just that. If the backup fails, it throws before anything is emptied.
  auto backup = back_up_config(path_, "pre-reset", "Reset aborted");
  save(JsonObject());
  events.emit(kChanged, {{"path", nullptr}, {"reset", true}});
  return backup;
}

ConfigStore::Import ConfigStore::import(const JsonObject& values, bool are_whole,
                                        const EventBus& events) {
  const Turn turn = take_turn();
  // Over a broken file, whole settings are applied to the document in memory, the last good one or
  // an empty one. Otherwise writable_document() refuses such a file.
  const Json before = are_whole && fault() ? *document() : writable_document();
  Json after = before;
  Import done;
  for (const auto& [name, value] : values) {
    const std::string path(trim(name));
    if (path.empty()) throw Failure("Imported configuration contains an empty key");
    if (path == kSavedMcpServers) continue;
    // Looked up in `before`, so masks are compared with what was stored and not with what earlier
    // names of this import have set.
    const Json* const now = find_at_path(before, path);
    refuse_masks(now ? *now : Json(), value, path);
    set_at_path(after, path, value);
    done.paths.push_back(path);
  }
  const auto has = [&](std::string_view section) {
    return std::ranges::any_of(done.paths, [&](auto& path) { return path.starts_with(section); });
  };
  // What came in counts, whatever stands in the file that these servers have as well.
  if (has("mcp_servers")) after.set(kSavedMcpServers, kImportedMcpServers);
  check_import(after);
  if (has("tool_permissions")) check_permission_rules(after);
  if (const auto why = why_foreign(after)) throw Failure(*why);
  check_readable(before, after);
  check_readers(before, after);
  // Made after all checks, so a refused import leaves no backup behind.
  if (std::filesystem::exists(path_)) {
    done.backup = back_up_config(path_, "pre-import", "Operation aborted");
  }
  save(std::move(after));
  events.emit(kChanged, {{"path", nullptr}, {"importedKeys", as_list(done.paths)}});
  return done;
}

std::shared_ptr<const Json> ConfigStore::reload() {
  const Turn turn = take_turn();
  File file = read();
  // Thrown before take(), so neither the document nor its recorded faults change.
  if (!file.fault.empty()) throw Failure(file.fault);
  take(std::move(file));
  return current_.lock()->document;
}

void ConfigStore::edit(const std::function<void(Json& document)>& change) {
  const Turn turn = take_turn();
  const Json before = writable_document();
  Json after = before;
  change(after);
  // Compared before stamp(), which sets a new time and would make the two differ.
  if (after == before) return;
  const auto was = fully_read(before), now = fully_read(after);
  if (!now) check_readable(before, after);
  // Where the user has written something that can't be read, all else can still be changed.
  if (was && now) check_change(*was, *now);
  // fully_read gives nothing when a part is unreadable; readable_config then supplies the models,
  // so routes and account pools are still checked.
  const AIConfig ai = was ? was->config.ai : readable_config(before).ai;
  const AIConfig new_ai = now ? now->config.ai : readable_config(after).ai;
  check_routes(ai.models, new_ai.models);
  update_account_pools(ai, new_ai, after);
  stamp(after);
  save(std::move(after));
}

ConfigStore::File ConfigStore::read() const {
  File file;
  const auto refuse = [&](const std::string& fault, const std::string& until) {
    file.fault = fault;
    log_line(fault + "; refusing blind overwrites until " + until);
  };
  const std::string name = "'" + path_.string() + "'";
  try {
    // Taken before the text is read. If the file changes in between, the older stamp won't match
    // at the next look, and the file is read again; the other way round, old text could pass as
    // new.
    file.stamp = json_file_stamp(path_);
    const auto text = read_file(path_);
    if (!text) return file;
    if (!is_utf8(*text)) throw Failure("stream did not contain valid UTF-8");
    Json document = parse_json(without_byte_order_mark(*text));
    if (!document.object()) {
      refuse("Config file " + name + " does not contain a JSON object" + kWayOut, "repaired");
      return file;
    }
    // Taken from the document as the file has it, before the next call changes the account models.
    file.guard_sources = account_guard_sources(document);
    restore_account_models(document);
    use_present_names(document);
    // Assigned last, so with any fault the document stays the empty object.
    file.document = std::move(document);
  } catch (const JsonError& error) {
    refuse("Failed to parse config file " + name + ": " + error.what() + kWayOut, "repaired");
  } catch (const std::system_error& error) {
    refuse("Failed to read config file " + name + ": " + error.code().message(), "readable");
  } catch (const Failure& failure) {
    refuse("Failed to read config file " + name + ": " + failure.what(), "readable");
  }
  return file;
}

bool ConfigStore::take(File file, const Json* instead_of) const {
  Current taken{.document = std::make_shared<const Json>(std::move(file.document)),
                .fault = file.fault,
                .stamp = file.stamp,
                .guard_sources = std::make_shared<const GuardSources>(file.guard_sources)};
  // A broken file's stamp doesn't go with the document. current() finds it in broken_stamp and
  // stops reading again, while writable_document() sees a mismatch and refuses to write.
  if (!file.fault.empty()) taken.broken_stamp = std::exchange(taken.stamp, std::nullopt);
  const AppLoggingConfig usual;
  const Json& level = (*taken.document)["app"]["logging"]["level"];
  const auto named = log_level_named(trim(level.text().value_or(usual.level)));

  const auto current = current_.lock();
  // Without this, a slow reader could put an older file back over what a writer has just
  // published.
  if (instead_of && current->document.get() != instead_of) return false;
  // The file broke after a good start or a former fault: document, guard sources and their stamp
  // stay, and just the new fault is noted.
  if (!file.fault.empty() && current->document) {
    current->broken_stamp = taken.broken_stamp;
    current->later_fault = file.fault;
    return true;
  }
  std::swap(*current, taken);
  // Log level, language and proxy are set under the lock, so they can't end up from different
  // documents when two threads take at once. An unknown level leaves the present one.
  if (named) set_log_level(*named);
  const auto language = (*current->document)["app"]["language"].text();
  set_user_language(
      chosen_language(language ? std::optional<std::string>(*language) : std::nullopt));
  set_user_proxy(proxy_settings(parse_proxy((*current->document)["ai"]["proxy"])));
  return true;
}

ConfigStore::Turn ConfigStore::take_turn() { return {writers_.lock(), lock_json_file(path_)}; }

void ConfigStore::check_readers(const Json& before, const Json& after) const {
  // What was wrong before is no reason to refuse something else.
  const auto known = faults_in(before);
  for (const std::string& why : faults_in(after)) {
    if (std::ranges::find(known, why) == known.end()) throw Failure(why);
  }
}

// The document to change. When somebody else has written the file, theirs.
Json ConfigStore::writable_document() {
  const auto refuse = [&](const std::string& why) {
    return Failure("Refusing to overwrite unreadable config file '" + path_.string() + "': " + why);
  };
  // Compares with `stamp` alone, so a file known to be broken is read again and refused here. When
  // the file is missing, the document in memory is the base and is written anew.
  if (const auto stamp = json_file_stamp(path_); stamp && stamp != current_.lock()->stamp) {
    File file = read();
    if (!file.fault.empty()) throw refuse(file.fault);
    take(std::move(file));
  }
  Json document = *current_.lock()->document;
  if (const auto why = why_foreign(document)) throw refuse(*why);
  return document;
}

void ConfigStore::save(Json document) {
  if (const auto why = why_foreign(document)) throw Failure(*why);
  restore_account_models(document);  // a backup has them as the file does
  use_present_names(document);
  // From here there are two forms: `stored`, with protected account models, goes to the disk, and
  // `document`, with restored ones, stays in memory.
  Json stored = document;
  protect_account_models(stored, *std::shared_ptr(current_.lock()->guard_sources));
  // Writing to the link's target keeps a symbolic link in place instead of replacing it with a
  // file. The file holds secrets, hence the mode.
  atomic_write_json(link_target(path_), stored, {.mode = kOwnerOnly});
  // Reached only when the write succeeded. The new stamp spares the next reader a needless read.
  take({std::move(document), json_file_stamp(path_), account_guard_sources(stored), {}});
}

}  // namespace brask
