/*
 * Serves the commands that read and change the interface language, the fallback language and the
 * auto-detect switch, all kept in the ConfigStore. Language codes from callers and from the store
 * go through resolve_locale(), which maps them to one of three locale ids. The two directions
 * treat an unknown code differently: a request to set one fails, while a stored one is read as the
 * default.
 */
#include <initializer_list>

#include "settings/commands.h"
#include "settings/config/config_store.h"
#include "settings/config/key_path.h"
#include "settings/config/language.h"

namespace brask {

namespace {

constexpr auto kLanguage = "app.language";
constexpr auto kFallbackLanguage = "app.i18n.fallbackLanguage";
constexpr auto kAutoDetect = "app.i18n.autoDetect";

// In the order of Language.
const JsonArray& locales() {
  const auto locale = [](const char* id, const char* name, const char* english_name) {
    return Json{{"id", id},
                {"name", name},
                {"englishName", english_name},
                {"nativeName", name},
                {"rtl", false}};
  };
  static const JsonArray all = {locale("zh-CN", "简体中文", "Simplified Chinese"),
                                locale("en-US", "English", "English (US)"),
                                locale("zh-TW", "繁體中文", "Traditional Chinese")};
  return all;
}

// The supported locale that a code such as "ZH_hant" stands for.
std::optional<std::string> resolve_locale(std::string_view text) {
  const auto language = language_named(text);
  if (!language) return std::nullopt;
  // The value of the enum is the row in locales(), so 1 gives "en-US". Reordering either side
  // alone would silently swap languages.
  return std::string(*locales().at(static_cast<std::size_t>(*language))["id"].text());
}

// For values about to be saved: it throws before the caller reaches the store, so an unsupported
// code is never written by these commands.
std::string requested_locale(std::string_view text) {
  if (auto id = resolve_locale(text)) return *std::move(id);
  throw Failure("Unsupported language: " + std::string(text));
}

// A missing value, one that isn't text and an unsupported code all give `usual`, so a damaged
// setting doesn't make reading fail.
std::string stored_locale(const Json& document, std::string_view path, const char* usual) {
  const Json* stored = find_at_path(document, path);
  const auto text = stored ? stored->text() : std::nullopt;
  return text ? resolve_locale(*text).value_or(usual) : usual;
}

std::string current_language(const Json& document) {
  return stored_locale(document, kLanguage, "zh-CN");
}

Json get_settings(const Json& document) {
  const Json* detect = find_at_path(document, kAutoDetect);
  return {{"currentLanguage", current_language(document)},
          {"fallbackLanguage", stored_locale(document, kFallbackLanguage, "en-US")},
          {"autoDetect", detect ? detect->boolean().value_or(false) : false}};
}

Json set_language(Call& call, ConfigStore& store) {
  // The resolved id is stored, not what was sent: " EN_us" becomes "en-US".
  const std::string id = requested_locale(call.text("language"));
  store.set(kLanguage, id, call.events());
  return "Language switched to: " + id;
}

// One setting after the other: a bad one doesn't undo those before it.
Json set_settings(Call& call, ConfigStore& store) {
  // The settings may be wrapped in "config" or be the parameters themselves. A "config" that is no
  // object is passed over in favour of the parameters.
  const Json* config = call.raw_params().find("config");
  const Json& settings = config && config->object() ? *config : call.params();
  bool saved = false;
  const auto save = [&](const char* path, const Json& value) {
    store.set(path, value, call.events());
    saved = true;
  };
  // Absent values and those of another type are skipped without an error. An unsupported language
  // throws here, before its own save, and the settings after it are not looked at.
  if (const auto id = settings["currentLanguage"].text()) save(kLanguage, requested_locale(*id));
  if (const auto id = settings["fallbackLanguage"].text()) {
    save(kFallbackLanguage, requested_locale(*id));
  }
  if (const auto detect = settings["autoDetect"].boolean()) save(kAutoDetect, *detect);
  // Tells whether something was written, not whether it differs: setting the present language
  // again also counts as saved.
  return saved ? "i18n config saved" : "i18n config saved (no language change)";
}

}  // namespace

void add_language_commands(Router& router, ConfigStore& store) {
  const auto add = [&](std::initializer_list<const char*> names, const Handler& handler) {
    for (const char* name : names) router.add(name, handler);
  };
  // Like add(), but for commands that write to the store; they are registered with
  // saves("settings") as well.
  const auto add_save = [&](std::initializer_list<const char*> names, const Handler& handler) {
    for (const char* name : names) router.add(name, saves("settings"), handler);
  };
  // The document is fetched at each call, so an answer reflects what was set before it.
  add({"i18n_get_current_language"}, [&](Call&) { return current_language(*store.document()); });
  add_save({"i18n_set_language", "set_i18n_language"},
           [&](Call& call) { return set_language(call, store); });
  add({"i18n_get_supported_languages", "get_available_languages"},
      [](Call&) { return Json(locales()); });
  add({"i18n_get_config", "get_i18n_config"},
      [&](Call&) { return get_settings(*store.document()); });
  add_save({"i18n_set_config"}, [&](Call& call) { return set_settings(call, store); });
}

}  // namespace brask
