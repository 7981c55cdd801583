/*
 * Keeps the record of imported hook files and compares it with what a scan has just found. A plan
 * describes what an import would do and carries a fingerprint; apply makes the plan again and goes
 * on only if the fingerprint still matches. Mutations are guarded by the revision instead. Both
 * change the state inside file_.change, while snapshots and plans work on the state they are given
 * without altering it.
 */
#include "extensions/hooks/hook_imports.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/json/record_code.h"
#include "base/text/fill_in.h"

namespace brask {

template struct RecordCode<ExternalHooksState>;
template struct RecordCode<ImportedHookSourceSnapshot>;

namespace {

using Imports = std::vector<ImportedHookSourceSnapshot>;

// The pointer leads into the scan's own list, so it is good only while that list lives unchanged.
// Null when the scan has no such source.
const ExternalHookSource* find_source(const DiscoveredHookScan& found,
                                      const ExternalHookSourceKey& key) {
  const auto source = std::ranges::find(found.sources, key, &ExternalHookSource::key);
  return source == found.sources.end() ? nullptr : &*source;
}

// Takes const and changeable lists alike: plan only looks at the import, apply writes through the
// iterator. Gives the end when there is none.
auto import_of(auto& imports, const ExternalHookSourceKey& key) {
  return std::ranges::find_if(imports, [&](const auto& it) { return it.source.key == key; });
}

// At the largest value the sum wraps round to 0, and the maximum then keeps the old number, so the
// sequence never falls back.
void count_up(ExternalHooksState& state) {
  state.revision_seq = std::max(state.revision_seq + 1, state.revision_seq);
}

// True when there was one with that id.
bool change_import(Imports& imports, const Json& action) {
  const auto id = action["importId"].text();
  if (!id) throw Failure("Missing 'importId'");
  const auto found = std::ranges::find(imports, *id, &ImportedHookSourceSnapshot::import_id);
  // Removal needs no "enabled", so it is settled before that is asked for.
  if (action["kind"] == "remove") {
    return std::erase_if(imports, [&](const auto& it) { return it.import_id == *id; }) > 0;
  }
  const auto enabled = action["enabled"].boolean();
  if (!enabled) throw Failure("Missing 'enabled'");
  if (found == imports.end()) return false;
  found->enabled = *enabled;
  return true;
}

}  // namespace

// Changes a copy of the imports: the states and sources worked out here go into the answer, not
// into the saved document.
Json HookImports::snapshot(const DiscoveredHookScan& found, const ExternalHooksState& state) {
  Imports imports = state.imports;
  std::vector<ExternalHookDiagnostic> diagnostics;
  for (ImportedHookSourceSnapshot& it : imports) {
    const ExternalHookSource* source = find_source(found, it.source.key);
    // An import seen at version A is "current" while the file has version A, "update_available"
    // once it has B, and "source_missing" when the scan no longer finds it.
    it.state = !source                                          ? "source_missing"
               : source->content_version == it.behavior_version ? "current"
                                                                : "update_available";
    if (source) it.source = *source;
    // Imports that are switched off get no warning that they don't run.
    if (!it.enabled) continue;
    diagnostics.push_back(
        {.severity = "warning",
         .asset_kind = "hook",
         .code = "not_run",
         .message = "Imported hooks are listed, but never run: what they forbid isn't forbidden. "
                    "Commands in the setting `ai.shell_hooks` do run.",
         .source = it.source.key});
  }
  return {{"schemaVersion", 1},
          {"revision", state.revision()},
          {"catalog", found.catalog()},
          {"imports", to_json(imports)},
          {"diagnostics", to_json(diagnostics)}};
}

Json HookImports::plan(const DiscoveredHookScan& found, const ExternalHooksState& state,
                       const ExternalHookSourceKey& key) {
  const ExternalHookSource* source = find_source(found, key);
  if (!source) {
    throw Failure(
        fill_in("External hook source '{}:{}' was not found", key.provider_id, key.source_id));
  }
  // Relies on the scan having a list for every source, if only an empty one, since at() throws
  // otherwise. The count of skipped hooks may be absent, and is looked up with find.
  const JsonArray& handlers = found.handlers.at(key);
  const auto others = found.skipped.find(key);
  JsonArray skipped;
  if (others != found.skipped.end()) {
    skipped.push_back({{"reasonCode", "unsupported_handler_kind"}, {"count", others->second}});
  }
  const auto known = import_of(state.imports, key);
  const std::string& version = source->content_version;
  // The order matters: without handlers it is "unavailable" even if the source was imported
  // before. Otherwise a source without an import gives "import", and one imported at version A
  // gives "unchanged" at A and "update" at B.
  const char* const disposition = handlers.empty()                     ? "unavailable"
                                  : known == state.imports.end()       ? "import"
                                  : known->behavior_version == version ? "unchanged"
                                                                       : "update";
  // Only these four decide whether two plans are equal. As the disposition is among them, a plan
  // for a first import no longer matches once that import is done, though the file is the same.
  const Json decisive = {{"source", to_json(key)},
                         {"behaviorVersion", version},
                         {"handlers", handlers},
                         {"disposition", disposition}};
  return {{"schemaVersion", 1},
          {"source", to_json(*source)},
          {"disposition", disposition},
          {"behaviorVersion", version},
          {"handlers", handlers},
          {"skipped", std::move(skipped)},
          {"planFingerprint", "plan-" + fnv1a_hex(write_json(decisive))}};
}

HookImports::Applied HookImports::apply(const DiscoveredHookScan& found,
                                        const ExternalHookSourceKey& key,
                                        const std::string& fingerprint) {
  const auto apply_to = [&](ExternalHooksState& state) -> Applied {
    const Json now = plan(found, state, key);
    if (now["planFingerprint"] != fingerprint) return {"stale", now, state.revision()};
    if (now["disposition"] == "unchanged") {
      return {"unchanged", snapshot(found, state), state.revision()};
    }
    // A new import gets a fresh id and is enabled by default. An update keeps both the id and the
    // user's choice of on or off.
    auto import = import_of(state.imports, key);
    if (import == state.imports.end()) {
      import = state.imports.insert(import, {.import_id = "imp-" + new_hex_id()});
    }
    import->source = *find_source(found, key);
    import->behavior_version = import->source.content_version;
    import->state = "current";
    // Must come before the snapshot, so that it and the returned revision both bear the new
    // number.
    count_up(state);
    return {"applied", snapshot(found, state), state.revision()};
  };
  // Most often it is clear without writing whether there is anything to write.
  ExternalHooksState state = *file_.get();
  // This trial run changes only the local copy. If it comes to "applied", its result is dropped
  // and the whole check runs again within change, where the answer may still turn out "stale" or
  // "unchanged" if another process was quicker.
  Applied applied = apply_to(state);
  return applied.kind == "applied" ? file_.change(apply_to) : applied;
}

std::string HookImports::mutate(const std::string& expected_revision, const Json& action) {
  return file_.change([&](ExternalHooksState& state) {
    // Compared within the change, on the very state that is about to be altered. With "rev-2"
    // current, a caller who last saw "rev-1" is turned away.
    if (expected_revision != state.revision()) {
      throw Failure(fill_in("stale_revision: expected '{}', current is '{}'", expected_revision,
                            state.revision()));
    }
    const std::string kind(*action["kind"].text());
    if (kind == "remove" || kind == "set_enabled") {
      if (!change_import(state.imports, action)) {
        throw Failure(fill_in("Hook import '{}' not found", *action["importId"].text()));
      }
    } else if (kind == "reset_corrupt_store") {
      // Without a scope every import goes; with "project", those whose saved source has another
      // scope stay. Finding nothing to remove is no failure here.
      const auto scope = action["scope"].text();
      std::erase_if(state.imports,
                    [&](const auto& it) { return !scope || it.source.scope == *scope; });
    } else {
      throw Failure(fill_in("Unsupported hook import mutation kind '{}'", kind));
    }
    count_up(state);
    return state.revision();
  });
}

}  // namespace brask
