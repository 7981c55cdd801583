// HookImports: from which files the user has taken hooks over, and in which version of them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/files/saved_document.h"
#include "extensions/hooks/find_hooks.h"

namespace brask {

struct ImportedHookSourceSnapshot {
  std::string import_id;
  ExternalHookSource source;
  bool enabled = true;
  std::string behavior_version;  // the content version that the user has seen
  std::string state = "current";

  static void fields(auto& f, auto& it) {
    f("importId", it.import_id, required);
    f("source", it.source, required);
    f("enabled", it.enabled, required);
    f("behaviorVersion", it.behavior_version, required);
    f("state", it.state, required);
  }
};

// The document "extensions/external_hooks.json".
struct ExternalHooksState {
  std::uint64_t revision_seq = 1;  // grows with every change
  std::vector<ImportedHookSourceSnapshot> imports;

  std::string revision() const { return "rev-" + std::to_string(revision_seq); }

  static void fields(auto& f, auto& it) {
    f("revisionSeq", it.revision_seq, required);
    f("imports", it.imports, required);
  }
};

// For any number of tasks, and several processes. Everything throws Failure and then changes
// nothing.
class HookImports {
 public:
  explicit HookImports(const UserPlaces& places)
      : file_(places.user_root / "extensions/external_hooks.json") {}

  // All imports as they are in view of what was found.
  Json snapshot(const DiscoveredHookScan& found) const { return snapshot(found, *file_.get()); }

  // What taking over a file would mean now. Equal plans have the same "planFingerprint".
  Json plan(const DiscoveredHookScan& found, const ExternalHookSourceKey& key) const {
    return plan(found, *file_.get(), key);
  }

  struct Applied {
    std::string kind;  // "applied", "unchanged", or "stale": the plan isn't what the user has seen
    Json about;        // the snapshot, or the new plan
    std::string revision;
  };
  Applied apply(const DiscoveredHookScan& found, const ExternalHookSourceKey& key,
                const std::string& fingerprint);

  // Removes imports or switches them on and off, as the action says. Gives the new revision.
  std::string mutate(const std::string& expected_revision, const Json& action);

 private:
  static Json snapshot(const DiscoveredHookScan& found, const ExternalHooksState& state);
  static Json plan(const DiscoveredHookScan& found, const ExternalHooksState& state,
                   const ExternalHookSourceKey& key);

  SavedDocument<ExternalHooksState> file_;
};

}  // namespace brask
