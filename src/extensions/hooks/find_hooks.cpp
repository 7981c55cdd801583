/*
 * Looks for hooks in Brask's own files and in Claude Code's settings, at home and in the project,
 * and describes what it finds without running it. One Scan reads the files in turn, and each goes
 * from its source through its events and groups down to single handlers. A handler always becomes
 * an entry in the catalog, but only a command handler that has a command is also taken into
 * `handlers`; the rest are counted as skipped. A file with broken JSON still shows up as a
 * degraded source, while a file without hooks leaves no trace.
 */
#include "extensions/hooks/find_hooks.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "base/containers/add_once.h"
#include "base/crypto/hash.h"
#include "base/files/canonical_text.h"
#include "base/json/first_member.h"
#include "base/json/only_filled.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "settings/project_files.h"

namespace brask {

template struct RecordCode<ExternalHookSourceKey>;

namespace {

namespace fs = std::filesystem;

// Limits for bounded(), which cuts longer text short rather than refusing it.
constexpr std::size_t kLongestEvent = 160, kLongestName = 512, kLongestMessage = 4096,
                      kLongestCommand = 65536;

// A place where hooks may stand. The plain pointers refer to string literals, so nobody has to own
// them.
struct DiscoveredHookFile {
  fs::path path;
  const char* source_id;
  const char* display_name;
  bool is_ours;
  const char* scope;

  Json provider() const {
    return {{"providerId", is_ours ? "brask_hooks" : "claude_code_hooks"},
            {"ecosystemId", is_ours ? "brask" : "claude_code"},
            {"displayName", is_ours ? "Brask Hooks" : "Claude Code"}};
  }
};

// The user's files come before the project's, and sources and entries keep this order.
std::vector<DiscoveredHookFile> hook_files(const UserPlaces& places,
                                           const std::optional<fs::path>& project) {
  std::error_code error;
  fs::path own = user_hooks_file(places);
  // The former place counts only if there is no regular file at the present one, so the two are
  // never read together.
  if (!fs::is_regular_file(own, error)) own = places.user_root / "hooks.json";  // of older versions
  std::vector<DiscoveredHookFile> files = {
      {own, "user_hooks", "Brask User Hooks", true, "user_global"}};
  if (places.home) {
    files.push_back({*places.home / ".claude/settings.json", "user_settings",
                     "Claude Code User Settings", false, "user_global"});
  }
  if (project) {
    files.push_back(
        {*project / kProjectHooks, "project_hooks", "Brask Project Hooks", true, "project"});
    files.push_back({*project / ".claude/settings.json", "project_settings",
                     "Claude Code Project Settings", false, "project"});
    files.push_back({*project / ".claude/settings.local.json", "workspace_local_settings",
                     "Claude Code Local Settings", false, "workspace_local"});
  }
  // With an error code the check doesn't throw, and a path that can't be examined counts as
  // missing.
  std::erase_if(files, [&](const auto& file) { return !fs::is_regular_file(file.path, error); });
  return files;
}

// Without control characters, and no longer than that.
std::string bounded(std::string_view text, std::size_t longest) {
  std::string plain = to_utf8(text);
  // The cast matters: where char is signed, the bytes of characters beyond ASCII are negative and
  // would be erased as control characters.
  std::erase_if(plain, [](char c) { return static_cast<unsigned char>(c) < 0x20 || c == 0x7F; });
  // Cut only after the erasing, so that control characters don't use up the length. The result is
  // "unknown" rather than empty text.
  return plain.empty() ? "unknown" : std::string(first_characters(plain, longest));
}

std::optional<std::string> bounded_text(const Json& text, std::size_t longest) {
  return text.text() ? std::optional(bounded(*text.text(), longest)) : std::nullopt;
}

// Our own name for the moment; null where we have none.
const char* hook_point_of(std::string_view event) {
  // Names have to match exactly. An event such as "Stop" gives null and is shown as "native_only".
  if (event == "PreToolUse" || event == "tool_before") return "tool_before";
  if (event == "PostToolUse" || event == "tool_after") return "tool_after";
  return nullptr;
}

std::string kind_of(const Json& handler) {
  constexpr std::array kKinds = {"http", "agent", "prompt", "command", "function", "mcp_tool"};
  std::string kind = to_lower(trim(handler["type"].text().value_or("command")));
  // " HTTP " becomes "http". A missing or unknown type counts as "command", so whether the handler
  // is taken depends on its having a command.
  return std::ranges::find(kKinds, kind) == kKinds.end() ? "command" : kind;
}

// A group may be a single handler itself.
std::vector<const Json*> handlers_of(const Json& group) {
  // These point into `group`, so the parsed document has to stay alive while they are used.
  std::vector<const Json*> handlers;
  // Once there is a "hooks" array, it alone counts, even when it is empty.
  if (const JsonArray* listed = group["hooks"].array()) {
    for (const Json& handler : *listed) {
      if (handler.object()) handlers.push_back(&handler);
    }
  } else if (group.find("command") || group.find("type")) {
    handlers.push_back(&group);
  }
  return handlers;
}

// Gathers the results of several files: read() for each of them, then take() once, as that moves
// the results out.
class Scan {
 public:
  explicit Scan(const std::optional<fs::path>& project) : files_(project) {}

  void read(const DiscoveredHookFile& file) {
    // Compared as text, because comparing the bare pointers wouldn't compare the words. The scope
    // decides who reads the file: files of the project go through `files_`, which was made for
    // that project.
    const bool is_users = file.scope == std::string_view("user_global");
    const auto read = is_users ? ProjectFiles::read_users(file.path) : files_.read(file.path);
    if (!read) return;  // nothing can be said of it
    const std::string& text = *read;
    const Json provider = file.provider();
    // The content version is a hash of the text, so it stays the same for an unchanged file. Each
    // entry from the file carries it too.
    ExternalHookSource source{.key = {std::string(*provider["providerId"].text()), file.source_id},
                              .ecosystem_id = std::string(*provider["ecosystemId"].text()),
                              .display_name = bounded(file.display_name, kLongestName),
                              .source_kind = file.is_ours ? "hooks_file" : "settings",
                              .scope = file.scope,
                              .location_hint = bounded(canonical_text(file.path), kLongestName),
                              .health = "available",
                              .content_version = "v1-" + fnv1a_hex(text)};
    Json document;
    try {
      document = parse_json(text);
      // Leaves before anything is recorded, so such a file isn't listed as a source.
      if (!document.find("hooks")) return;  // settings without hooks
    } catch (const JsonError& error) {
      // The document is still null here, so no events are found below, but the source is recorded
      // with the reason.
      source.health = "degraded";
      source.diagnostics = {
          {"error", "hook", "invalid_json",
           bounded(std::string("Invalid hook JSON: ") + error.what(), kLongestMessage),
           source.key}};
    }
    // Several files can share a provider: the three of Claude Code give the same one, which is to
    // be listed once.
    add_once(found_.providers, provider);
    // Creates the list even if no handler follows, so each recorded source has one.
    found_.handlers[source.key];
    if (const JsonObject* events = document["hooks"].object()) {
      for (const auto& [event, groups] : *events) add_event(source, event, groups);
    }
    // Moved only now, since add_event() still reads from it.
    found_.sources.push_back(std::move(source));
  }

  DiscoveredHookScan take() { return std::move(found_); }

 private:
  void add_event(const ExternalHookSource& source, std::string_view event, const Json& groups) {
    const JsonArray* all = groups.array();
    if (!all) return;
    for (std::size_t group = 0; group < all->size(); ++group) {
      // A group that is passed over still uses up its number, so the keys of later groups don't
      // depend on whether it is valid.
      if (!(*all)[group].object()) continue;
      const auto handlers = handlers_of((*all)[group]);
      for (std::size_t at = 0; at < handlers.size(); ++at) {
        // Made from the position, not the content: the second handler of the first group hashes
        // "claude_code_hooks:project_settings:PreToolUse:0:1". Editing a command keeps the key and
        // changes the content version, while putting a group in front changes the keys behind it.
        // Members of "hooks" that aren't objects aren't numbered.
        const std::string key = "hk-" + fnv1a_hex(fill_in("{}:{}:{}:{}:{}", source.key.provider_id,
                                                          source.key.source_id, event, group, at));
        // The matcher belongs to the group, so all its handlers get the same one.
        add_handler(source, event, trimmed_text((*all)[group]["matcher"]), key, *handlers[at]);
      }
    }
  }

  void add_handler(const ExternalHookSource& source, std::string_view event,
                   const std::optional<std::string>& pattern, const std::string& key,
                   const Json& handler) {
    // Looked up with the event as it was written, before it is cleaned and cut for display.
    const char* const hook_point = hook_point_of(event);
    const std::string kind = kind_of(handler);
    const std::string native_event = bounded(event, kLongestEvent);
    const Json shown = pattern ? Json(bounded(*pattern, kLongestName)) : Json();
    Json entry = {
        {"stableKey", key},
        {"source", to_json(source.key)},
        {"nativeEvent", native_event},
        {"matcher", only_filled({{"kind", pattern ? "pattern" : "any"}, {"display", shown}})},
        {"handlerKind", kind},
        {"projectionStatus", hook_point ? "mapped" : "native_only"},
        {"nativeActivation", "disabled"},
        {"contentVersion", source.content_version}};
    if (hook_point) entry.set("mapping", {{"hookPoint", hook_point}});
    // Added before the command is checked, so that handlers that can't be taken are still shown.
    found_.entries.push_back(std::move(entry));
    const auto command = kind == "command" ? trimmed_text(handler["command"]) : std::nullopt;
    // Other kinds end here, and so do command handlers without a command. An unmapped event is no
    // reason to skip: its handler is taken under its native name.
    if (!command) {
      ++found_.skipped[source.key];
      return;
    }
    const auto timeout = first_member(handler, {"timeout", "timeoutSeconds"}).natural();
    JsonObject taken =
        only_filled({{"stableKey", key},
                     {"event", native_event},
                     {"matcher", shown},
                     {"command", bounded(*command, kLongestCommand)},
                     {"commandWindows", bounded_text(handler["commandWindows"], kLongestCommand)},
                     {"timeoutSeconds", timeout > 0 ? timeout : std::nullopt},
                     {"statusMessage", bounded_text(handler["statusMessage"], kLongestMessage)}});
    taken.set("dependencies", JsonArray());
    found_.handlers[source.key].emplace_back(std::move(taken));
  }

  const ProjectFiles files_;
  DiscoveredHookScan found_;
};

}  // namespace

// The scan is over by the time this is asked for, so nothing is pending. What went wrong with a
// file stands in its source, not in the diagnostics here, and `handlers` and `skipped` are left
// out.
Json DiscoveredHookScan::catalog() const {
  return {{"schemaVersion", 1},
          {"discoveryPending", false},
          {"providers", providers},
          {"sources", to_json(sources)},
          {"entries", entries},
          {"staleProviderIds", JsonArray()},
          {"failedProviderIds", JsonArray()},
          {"diagnostics", JsonArray()}};
}

// Reads everything anew at each call. Without a project only the user's files are looked at.
DiscoveredHookScan find_hooks(const UserPlaces& places, const std::optional<fs::path>& project) {
  Scan scan(project);
  for (const DiscoveredHookFile& file : hook_files(places, project)) scan.read(file);
  return scan.take();
}

// The present place only; hook_files() falls back to the former one by itself.
fs::path user_hooks_file(const UserPlaces& places) {
  return places.user_root / "config/hooks.json";
}

}  // namespace brask
