/*
 * Reads permission declarations from JSON and compares them over time. For a comparison a
 * declaration is flattened into yes-or-no rights, lists of entries and, on a return, numeric
 * limits, and two declarations are then matched index by index. takes_rights tells whether a
 * change removes something, and withdrawn_after collects the entries that are gone.
 * permissions_after_return uses that collection to decide whether an older choice may come back or
 * the present declaration stays.
 */
#include "sparks/records/permissions.h"

#include <algorithm>
#include <array>

#include "base/containers/add_once.h"
#include "base/files/is_within.h"
#include "base/json/elements.h"
#include "base/json/record_code.h"
#include "base/text/without_slashes.h"

template struct brask::RecordCode<brask::SparkPermissions>;

namespace brask {

namespace {

bool has_entries(const Json& list) { return !elements(list).empty(); }

bool is_true(const Json& value) { return value.boolean() == true; }

// Whether a declaration grants the kind, in the order of the kinds.
constexpr std::pair<SparkPermission, bool (*)(const Json&)> kGrants[] = {
    {SparkPermission::fs,
     [](const Json& all) {
       // An empty list grants nothing, and one entry in either list is enough.
       const Json& fs = all["fs"];
       return has_entries(fs["read"]) || has_entries(fs["write"]);
     }},
    {SparkPermission::shell, [](const Json& all) { return has_entries(all["shell"]["allow"]); }},
    {SparkPermission::net, [](const Json& all) { return has_entries(all["net"]["allow"]); }},
    {SparkPermission::db, [](const Json& all) { return is_true(all["db"]); }},
    {SparkPermission::brask_items,
     [](const Json& all) { return is_true(all["brask.items"]) || is_true(all["brask_items"]); }},
    {SparkPermission::brask_workspace,
     [](const Json& all) {
       // The dotted and the underscored name count alike.
       return is_true(all["brask.workspace"]) || is_true(all["brask_workspace"]);
     }},
    {SparkPermission::schedule, [](const Json& all) { return is_true(all["schedule"]); }},
};

// All that somebody can be given or denied, each as one bit. A worker runs unless that is
// forbidden, and that of an imported Spark when it is allowed.
std::vector<bool> rights_in(const Json& permissions) {
  const SparkPermissions all = read_permissions(permissions);
  const HostPermissions host = all.host.value_or(HostPermissions());
  // Node takes two bits. Without a node group they are true and false, with Node enabled both are
  // true, and with it disabled both are false. So going from enabled to no group loses the second
  // bit, and from no group to disabled the first.
  std::vector<bool> rights = {!all.node || all.node->enabled,
                              all.node && all.node->enabled,
                              all.ai && all.ai->enabled,
                              all.agent && all.agent->enabled,
                              all.notifications && all.notifications->system,
                              host.dialog,
                              host.clipboard_read,
                              host.clipboard_write,
                              host.open_external,
                              host.reveal_in_folder,
                              host.deck_render,
                              host.chat_composer,
                              host.system_info};
  // Adds one bit for each kind whether granted or not, so the result has the same length for every
  // declaration and callers can compare by index.
  for (const auto& [kind, is_granted] : kGrants) rights.push_back(is_granted(permissions));
  return rights;
}

using Entries = std::vector<std::string>;

// The lists of places, programs, hosts and models in a declaration.
constexpr std::pair<const char*, const char*> kLists[] = {{"fs", "read"},
                                                          {"fs", "write"},
                                                          {"shell", "allow"},
                                                          {"net", "allow"},
                                                          {"ai", "allowed_models"}};
using Lists = std::array<Entries, std::size(kLists)>;

Lists entries_in(const Json& permissions) {
  const SparkPermissions all = read_permissions(permissions);
  const FsPermissions files = all.fs.value_or(FsPermissions());
  const AiPermissions ai = all.ai.value_or(AiPermissions());
  // The order has to be that of kLists. AI that is enabled without a list of models counts as "*",
  // and disabled as no models.
  return {files.read.value_or(Entries()), files.write.value_or(Entries()),
          all.shell.value_or(ShellPermissions()).allow.value_or(Entries()),
          all.net.value_or(NetPermissions()).allow.value_or(Entries()),
          ai.allowed_models.value_or(ai.enabled ? Entries{"*"} : Entries())};
}

// How much of it a Spark may have of models and agents.
std::array<std::uint64_t, 3> limits_in(const Json& permissions) {
  const SparkPermissions all = read_permissions(permissions);
  const AiPermissions ai = all.ai.value_or(AiPermissions());
  const AgentPermissions agent = all.agent.value_or(AgentPermissions());
  // A missing limit compares as the highest number, so setting one where there was none is a
  // tightening.
  constexpr std::uint64_t kUnlimited = UINT64_MAX;
  const auto limit = [](const auto& it) { return it ? std::uint64_t(*it) : kUnlimited; };
  return {limit(ai.max_tokens_per_request), limit(ai.rate_limit_per_minute),
          limit(agent.rate_limit_per_minute)};
}

// Whether one of the entries is this one, or a folder or domain that holds it.
// Where "{workspace}" and the like lie isn't known here: `perhaps` says what counts then.
bool cover(const Entries& entries, const std::string& other, bool perhaps) {
  return std::ranges::any_of(entries, [&](std::string_view entry) {
    if (entry == other || entry == "*") return true;
    if (entry.starts_with('{')) {
      // "{home}" covers whatever begins with "/" or "{". Another placeholder, such as
      // "{workspace}", covers "/a/b" only if `perhaps` is true.
      return (perhaps || entry == "{home}") && (other.starts_with('/') || other.starts_with('{'));
    }
    if (entry.starts_with('/')) return is_within(other, std::string(without_slashes_at_end(entry)));
    // "x.com" and "*.x.com" both cover "a.x.com". The dot put in front keeps "badx.com" out, and
    // "*.x.com" doesn't cover "x.com" itself.
    if (entry.starts_with("*.")) entry.remove_prefix(2);
    return other.ends_with("." + std::string(entry));
  });
}

// Whether `chosen` has anything of `then` that was taken away since, while nothing was added.
bool has_lost(const Entries& now, const Entries& chosen, const Entries& then) {
  // Doubt counts as a loss: `then` is read generously and `now` strictly. With then a.com and
  // b.com, now a.com and chosen b.com, this is true. If now also has c.com, something was added,
  // and has_withdrawn alone decides.
  return std::ranges::all_of(now, [&](const auto& entry) { return cover(then, entry, true); }) &&
         std::ranges::any_of(chosen, [&](const auto& entry) {
           return cover(then, entry, true) && !cover(now, entry, false);
         });
}

bool overlap(const std::string& one, const std::string& other) {
  // Asks both ways, so "*.x.com" and "a.x.com" overlap in either order.
  return cover({one}, other, true) || cover({other}, one, true);
}

// Whether `chosen` has anything of `then` that the user has withdrawn, and not allowed again.
bool has_withdrawn(const Entries& withdrawn, const Entries& now, const Entries& chosen,
                   const Entries& then) {
  return std::ranges::any_of(withdrawn, [&](const auto& gone) {
    const auto overlaps = [&](const auto& entry) { return overlap(entry, gone); };
    // An entry that `now` covers again is no longer withdrawn. Otherwise it counts only if it
    // touches both the choice and what was held then.
    return !cover(now, gone, false) && std::ranges::any_of(chosen, overlaps) &&
           std::ranges::any_of(then, overlaps);
  });
}

std::optional<SparkPermission> listed_kind(const Json& entry) {
  std::string_view name = entry.text().value_or("");
  // A kind may also be an object with one member that is null, as in {"fs": null}.
  if (const JsonObject* one = entry.object(); one && one->size() == 1) {
    if (one->begin()->value.is_null()) name = one->begin()->name;
  }
  const auto kind = from_word<SparkPermission>(name);
  // Only the exact word that to_word gives counts, whatever else from_word may take.
  return kind && to_word(*kind) == name ? kind : std::nullopt;
}

}  // namespace

std::string_view permission_title(SparkPermission permission) {
  // The value of the kind is the index, so the titles must stand in the order of SparkPermission.
  constexpr std::string_view kTitles[] = {"Fs", "Shell",   "Net", "BraskItems", "BraskWorkspace",
                                          "Db", "Schedule"};
  return kTitles[static_cast<std::size_t>(permission)];
}

std::vector<SparkPermission> permission_kinds(const Json& permissions) {
  std::vector<SparkPermission> kinds;
  for (const Json& entry : elements(permissions)) {
    const auto kind = listed_kind(entry);
    if (kind) add_once(kinds, *kind);
  }
  // A list may name a kind twice, hence add_once above. An object goes through kGrants, where each
  // kind stands once.
  if (!permissions.object()) return kinds;
  for (const auto& [kind, is_granted] : kGrants) {
    if (is_granted(permissions)) kinds.push_back(kind);
  }
  return kinds;
}

void grant_workspaces(Json& permissions) {
  // Anything but an object is replaced, and what it declared is dropped.
  if (!permissions.object()) permissions = JsonObject();
  // Leaves one spelling, so that the two can't contradict each other.
  permissions.object()->erase("brask_workspace");
  permissions.set("brask.workspace", true);
}

void grant_reading(Json& permissions, std::string_view path) {
  if (!permissions.object()) permissions = JsonObject();
  Json& files = permissions.member("fs");
  if (files.is_null()) files = {{"read", JsonArray()}, {"write", JsonArray()}};
  // Files or places of another type stay as they are, and then nothing is granted.
  if (!files.object()) return;
  Json& readable = files.member("read");
  if (readable.is_null()) readable = JsonArray();
  JsonArray* places = readable.array();
  // A path that is listed already isn't added again.
  if (places && std::ranges::find(*places, Json(path)) == places->end()) places->push_back(path);
}

bool takes_rights(const Json& before, const Json& after) {
  const std::vector<bool> had = rights_in(before), has = rights_in(after);
  for (std::size_t right = 0; right < has.size(); ++right) {
    if (had[right] && !has[right]) return true;
  }
  const Lists had_lists = entries_in(before), has_lists = entries_in(after);
  for (std::size_t list = 0; list < std::size(kLists); ++list) {
    for (const std::string& entry : had_lists[list]) {
      // Narrowing is a loss: going from "*.x.com" to "a.x.com" gives true, the other way false.
      if (!cover(has_lists[list], entry, false)) return true;
    }
  }
  return false;
}

Json withdrawn_after(const Json& withdrawn, const Json& before, const Json& after) {
  // Earlier withdrawals are carried on until `after` covers them again. With a.com withdrawn,
  // b.com before and a.com after, the result holds just b.com. It has the shape of a declaration,
  // so entries_in can read it the next time.
  const Lists gone = entries_in(withdrawn), had = entries_in(before), has = entries_in(after);
  Json all = JsonObject();
  for (std::size_t list = 0; list < std::size(kLists); ++list) {
    Entries missing;
    for (const Entries* entries : {&gone[list], &had[list]}) {
      for (const std::string& entry : *entries) {
        if (!cover(has[list], entry, false)) add_once(missing, entry);
      }
    }
    if (missing.empty()) continue;
    const auto& [group, name] = kLists[list];
    Json& into = all.member(group);
    // Reading and writing share the group "fs", so the second list must not replace the first.
    if (into.is_null()) into = JsonObject();
    into.set(name, JsonArray(missing.begin(), missing.end()));
  }
  return all;
}

// The former declaration serves both as the choice and as what was held then.
Json permissions_after_return(const Json& now, const Json& withdrawn, const Json& former) {
  return permissions_after_return(now, withdrawn, former, former);
}

Json permissions_after_return(const Json& now, const Json& withdrawn, const Json& chosen,
                              const Json& then) {
  // Gives back either `now` or `chosen` whole and never mixes them.
  const std::vector<bool> has = rights_in(now), had = rights_in(then), wants = rights_in(chosen);
  for (std::size_t right = 0; right < has.size(); ++right) {
    // A right counts against the return only if it was held then, is wanted and is missing now.
    // One that `chosen` adds beyond `then` doesn't.
    if (wants[right] && had[right] && !has[right]) return now;
  }
  const auto limits = limits_in(now), former = limits_in(then), wanted = limits_in(chosen);
  for (std::size_t limit = 0; limit < limits.size(); ++limit) {
    // With 100 then and 50 chosen, the present limit has to be at least 50: 60 lets the choice
    // return, 40 keeps `now`.
    if (limits[limit] < std::min(former[limit], wanted[limit])) return now;
  }
  const Lists has_now = entries_in(now), had_then = entries_in(then),
              wants_now = entries_in(chosen), gone = entries_in(withdrawn);
  for (std::size_t list = 0; list < std::size(kLists); ++list) {
    if (has_lost(has_now[list], wants_now[list], had_then[list]) ||
        has_withdrawn(gone[list], has_now[list], wants_now[list], had_then[list])) {
      return now;
    }
  }
  return chosen;
}

SparkPermissions read_permissions(const Json& permissions) {
  SparkPermissions read;
  if (!permissions.object()) return read;
  try {
    return from_json<SparkPermissions>(permissions);
  } catch (const JsonError&) {
    // The whole didn't parse, so each group is tried by itself and a malformed one costs only
    // itself. Members that aren't of a class type are passed over.
    const auto read_group = [&]<class Group>(auto name, std::optional<Group>& into, auto...) {
      if constexpr (std::is_class_v<Group>) {
        try {
          if (permissions[name].object()) into = from_json<Group>(permissions[name]);
        } catch (const JsonError&) {
          into.reset();
        }
      }
    };
    SparkPermissions::fields(read_group, read);
    // Without a node group a worker may run, as rights_in has it. A group that is there but can't
    // be read therefore has to become a disabled one, not a missing one.
    if (!read.node && !permissions["node"].is_null()) read.node = NodePermissions{.enabled = false};
    return read;
  }
}

}  // namespace brask
