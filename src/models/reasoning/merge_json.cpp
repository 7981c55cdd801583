/*
 * Walks the patch recursively. A target that isn't an object becomes an empty one first, so in a
 * merge patch even the nulls inside a brand-new member are dropped instead of being copied.
 */
#include "models/reasoning/merge_json.h"

namespace brask {

namespace {

void merge(Json& target, const Json& patch, bool null_removes) {
  const JsonObject* const members = patch.object();
  if (!members) {
    target = patch;
    return;
  }
  if (!target.object()) target = JsonObject();
  for (const auto& [name, value] : *members) {
    if (null_removes && value.is_null()) {
      target.object()->erase(name);
    } else {
      merge(target.member(name), value, null_removes);
    }
  }
}

}  // namespace

void merge_json(Json& target, const Json& patch) { merge(target, patch, false); }
void apply_merge_patch(Json& target, const Json& patch) { merge(target, patch, true); }

}  // namespace brask
