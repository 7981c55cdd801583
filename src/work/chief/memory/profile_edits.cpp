/*
 * Folds what happens around an assistant into its AssistantProfileCard: memory entries, a worker's
 * handoff, a delegation, a user's request and the look of a workspace each have a function that
 * edits the card in place. Nothing is loaded or saved here, so that stays with the caller. The
 * timeline and look functions return whether the card changed and leave updated_at alone; the
 * other three stamp it with ledger_time. Handoffs and delegations put fresh texts at the front of
 * short, capped lists, while the timeline only fills free places. profile_markdown turns the
 * finished card into text.
 */
#include "work/chief/memory/profile_edits.h"

#include <algorithm>
#include <filesystem>
#include <map>

#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/joined.h"
#include "base/text/shortened.h"
#include "base/text/utf8.h"
#include "work/chief/records/ledger_time.h"

namespace brask {

namespace {

constexpr std::size_t kMostFocus = 5, kMostPitfalls = 8, kMostSpecialties = 4;

// They stand at many entries, and say nothing about an assistant.
constexpr std::string_view kGenericTags[] = {
    "coder",    "分支",       "handoff",    "approved",          "imported",
    "standard", "readonly",   "verifier",   "frontend",          "milestone",
    "里程碑",   "delegation", "researcher", "auto-digest",       "项目进度",
    "验证通过", "架构决策",   "下一步计划", "delegation-failed", "delegation-completed"};

// Compares exactly, case included. For kGenericTags the caller therefore passes a key that is
// already in lower case.
bool contains(const auto& list, std::string_view text) {
  return std::ranges::find(list, text) != std::end(list);
}

// Erasing first means a text that is already in the list moves to the front instead of standing
// there twice. The resize then drops the oldest at the end. `text` must not refer to an element of
// `list`, as the erase would change it before the insert.
void put_first(std::vector<std::string>& list, const std::string& text, std::size_t most) {
  std::erase(list, text);
  list.insert(list.begin(), text);
  if (list.size() > most) list.resize(most);
}

// The most frequent first, then those of newer entries.
std::vector<std::string> distinctive_tags(const std::vector<GlobalTimelineEntry>& entries) {
  constexpr std::size_t kLongest = 28;
  struct Tag {
    std::string shown;
    // An entry adds more weight the newer it is. Of three entries, a tag in the first and last
    // gets 3 + 1 = 4, one in the second and last gets 2 + 1 = 3; both count 2, so the first one
    // wins.
    std::size_t count = 0, weight = 0;
  };
  std::map<std::string, Tag> known;
  for (std::size_t at = 0; at < entries.size(); ++at) {
    for (const std::string& tag : entries[at].tags) {
      const std::string shown(trim(tag));
      const std::string key = to_lower(shown);
      // The tests run on the lower-case key, so the prefix and the generic tags are caught however
      // they were written. The length is measured in characters, not bytes, which matters for the
      // Chinese tags.
      if (key.empty() || count_characters(key) > kLongest || key.starts_with("acp:") ||
          contains(kGenericTags, key)) {
        continue;
      }
      // Spellings that differ only in case share one Tag. try_emplace keeps the spelling it met
      // first, which is that of the newest entry.
      Tag& it = known.try_emplace(key, Tag{shown}).first->second;
      ++it.count;
      it.weight += entries.size() - at;
    }
  }
  std::vector<Tag> ranked;
  for (auto& [key, tag] : known) ranked.push_back(std::move(tag));
  // b and a are swapped for count and weight, so these sort downwards, while the spelling sorts
  // upwards. The spelling settles ties, which makes the order the same on each run.
  std::ranges::sort(ranked, [](const Tag& a, const Tag& b) {
    return std::tie(b.count, b.weight, a.shown) < std::tie(a.count, a.weight, b.shown);
  });
  std::vector<std::string> tags;
  for (Tag& tag : ranked) tags.push_back(std::move(tag.shown));
  return tags;
}

std::vector<std::string> filled_texts(const std::vector<std::string>& texts) {
  std::vector<std::string> kept;
  for (const std::string& text : texts) {
    if (auto it = filled(text)) kept.push_back(*std::move(it));
  }
  return kept;
}

}  // namespace

bool apply_timeline_to_profile(AssistantProfileCard& profile,
                               const std::vector<GlobalTimelineEntry>& entries) {
  // The code below reads entries[0] without asking again.
  if (entries.empty()) return false;
  bool changed = false;
  // Times are compared as text, so they need a format that sorts by time. A missing one counts as
  // "", which is before any other text.
  if (profile.last_active_at.value_or("") < entries[0].updated_at) {
    profile.last_active_at = entries[0].updated_at;
    changed = true;
  }
  const auto tags = distinctive_tags(entries);
  auto& focus = profile.active_focus;
  // Only the five best tags are candidates, and they never push out a focus that is there. With
  // four in place, one of them the best tag in another case, the second tag takes the fifth place
  // and the rest are skipped.
  for (std::size_t at = 0; at < std::min(tags.size(), kMostFocus); ++at) {
    const auto is_it = [&](const std::string& it) { return equal_ignoring_case(it, tags[at]); };
    if (focus.size() >= kMostFocus || std::ranges::any_of(focus, is_it)) continue;
    focus.push_back(tags[at]);
    changed = true;
  }
  // Tags are only a first guess at specialties: once there are some, from here or from the user,
  // this leaves them alone.
  if (profile.specialties.empty() && !tags.empty()) {
    profile.specialties.assign(tags.begin(), tags.begin() + static_cast<std::ptrdiff_t>(std::min(
                                                                tags.size(), kMostSpecialties)));
    changed = true;
  }
  return changed;
}

void apply_handoff_to_profile(AssistantProfileCard& profile, const WorkerHandoff& handoff) {
  auto& engines = profile.preferred_worker_engines;
  if (!is_blank(handoff.engine) && !contains(engines, handoff.engine)) {
    engines.push_back(handoff.engine);
  }
  for (const std::string& pitfall : filled_texts(handoff.pitfalls)) {
    // A known pitfall keeps its place. New ones go to the front one by one, so the last of the
    // handoff ends up first.
    if (!contains(profile.recent_pitfalls, pitfall)) {
      put_first(profile.recent_pitfalls, pitfall, kMostPitfalls);
    }
  }
  profile.last_active_at = profile.updated_at = ledger_time();
}

std::optional<std::string> workspace_label(const std::optional<std::string>& path) {
  constexpr std::size_t kLongest = 36;
  const auto given = filled(path);
  if (!given) return std::nullopt;
  std::filesystem::path place(*given);
  // A path that ends in a slash has no file name: "/work/app/" becomes "/work/app" and gives
  // "app". The root stays without a name and gives nothing.
  if (!place.has_filename()) place = place.parent_path();
  const std::string name = place.filename();
  // A file name may be arbitrary bytes, and this one goes into a profile as text.
  if (is_blank(name) || !is_utf8(name)) return std::nullopt;
  return excerpt(trim(name), kLongest);
}

void apply_delegation_to_profile(AssistantProfileCard& profile, const DelegationRecord& delegation,
                                 const std::optional<std::string>& workspace_path,
                                 const std::optional<std::string>& model_id) {
  constexpr std::size_t kLongestPitfall = 140, kLongestFocus = 28;
  // The engine is only filled in where the card has none, whereas a model that is given replaces
  // the old one.
  if (is_blank(profile.engine)) profile.engine = filled(delegation.engine).value_or("");
  if (auto model = filled(model_id)) profile.model_id = std::move(model);
  if (const auto report = filled(delegation.last_report);
      report && delegation.status == DelegationStatus::failed) {
    // Shortened before the comparison, since the list holds shortened texts; the full report would
    // never match its own earlier excerpt.
    const std::string pitfall = excerpt(*report, kLongestPitfall);
    if (!contains(profile.recent_pitfalls, pitfall)) {
      put_first(profile.recent_pitfalls, pitfall, kMostPitfalls);
    }
  }
  // The workspace names the focus if it can; the title of the delegation is the fallback.
  auto focus = workspace_label(workspace_path);
  if (!focus && !is_blank(delegation.title)) {
    focus = excerpt(trim(delegation.title), kLongestFocus);
  }
  if (focus) put_first(profile.active_focus, *focus, kMostFocus);
  profile.last_active_at = profile.updated_at = ledger_time();
}

// A field that is absent from the request leaves the card as it is. A blank name is ignored too,
// but a blank model clears the model, and an empty list clears its list.
void apply_update_to_profile(AssistantProfileCard& profile,
                             const UpdateAssistantProfileRequest& request) {
  if (auto name = filled(request.display_name)) profile.display_name = *std::move(name);
  if (request.engine) profile.engine = trim(*request.engine);
  if (request.model_id) profile.model_id = filled(request.model_id);
  if (request.specialties) profile.specialties = filled_texts(*request.specialties);
  if (request.active_focus) {
    profile.active_focus = filled_texts(*request.active_focus);
    if (profile.active_focus.size() > kMostFocus) profile.active_focus.resize(kMostFocus);
  }
  if (request.preferred_worker_engines) {
    profile.preferred_worker_engines = *request.preferred_worker_engines;
  }
  if (request.notes) profile.notes = *request.notes;
  profile.updated_at = ledger_time();
}

bool apply_look_to_profile(AssistantProfileCard& profile, const AssistantLook& look) {
  bool changed = false;
  // Empty text means that the workspace says nothing, so it doesn't wipe what is known. Equal text
  // doesn't count as a change, so a second call with the same look returns false.
  const auto take = [&](std::string& known, const std::string& text) {
    if (text.empty() || text == known) return;
    known = text;
    changed = true;
  };
  take(profile.display_name, look.display_name);
  take(profile.engine, look.engine);
  take(profile.persona_summary, look.persona);
  if (look.model_id && profile.model_id != look.model_id) {
    profile.model_id = look.model_id;
    changed = true;
  }
  return changed;
}

std::string profile_markdown(const AssistantProfileCard& it) {
  const auto list = [](const std::vector<std::string>& texts, const char* none) {
    return texts.empty() ? none : joined(texts, ", ");
  };
  // The arguments fill the placeholders in order, so a new line in the text needs its argument at
  // the same position.
  std::string text = fill_in(
      "# Assistant Profile: {} (`{}`)\n\n- Engine: {}\n- Model: {}\n- Persona: {}\n- Completed: {} "
      "| "
      "Failed: {} | Rejected: {}\n- Specialties: {}\n- Active Focus: {}\n- Preferred Worker "
      "Engines: "
      "{}\n",
      it.display_name, it.assistant_id, it.engine.empty() ? "unspecified" : it.engine,
      filled(it.model_id).value_or("default"), filled(it.persona_summary).value_or("unspecified"),
      it.total_completed, it.total_failed, it.total_rejected,
      list(it.specialties, "learning from outcomes"), list(it.active_focus, "none yet"),
      list(it.preferred_worker_engines, "none yet"));
  if (const auto time = filled(it.last_active_at)) text += "- Last Active: " + *time + "\n";
  if (const auto notes = filled(it.notes)) text += "\n## Notes\n\n" + *notes + "\n";
  if (!it.recent_pitfalls.empty()) text += "\n## Recent Pitfalls\n\n";
  for (const std::string& pitfall : it.recent_pitfalls) text += "- " + pitfall + "\n";
  return text;
}

}  // namespace brask
