// What the Chief has noticed, and what he remembers.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

// The situations an alert can report. The order is shared with words below, so both have to change
// together.
enum class ProactiveAlertKind {
  cross_assistant_conflict,
  stalled_worker,
  batch_ready_for_approval,
  interrupted_recovery,
  cross_domain_suggestion,
};
constexpr auto words(ProactiveAlertKind) {
  return std::array{"cross_assistant_conflict", "stalled_worker", "batch_ready_for_approval",
                    "interrupted_recovery", "cross_domain_suggestion"};
}

enum class ProactiveAlertStatus { active, snoozed, dismissed, applied };
constexpr auto words(ProactiveAlertStatus) {
  return std::array{"active", "snoozed", "dismissed", "applied"};
}

// One thing the Chief has noticed, from its first sighting to its dismissal or use. The same
// record serves as JSON and as a table row.
struct ProactiveAlert {
  std::string id;
  // The mildest reading is the default; code that finds a conflict or a stalled worker has to say
  // so.
  ProactiveAlertKind kind = ProactiveAlertKind::cross_domain_suggestion;
  std::string dedup_key;  // one situation has one alert
  std::string severity;
  std::string title;
  std::string summary;
  std::vector<std::string> related_assistant_ids;
  std::vector<std::string> related_item_ids;
  bool requires_user_approval = false;
  // Free-form JSON, so its shape is a matter between the code that drafts the action and the code
  // that applies it.
  std::optional<Json> draft_action;
  ProactiveAlertStatus status = ProactiveAlertStatus::active;
  std::string created_at;
  // Not optional, unlike the resolved_at of an approval: an alert has this text from the start,
  // even if it is empty.
  std::string cooldown_until;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("kind", it.kind);
    f("dedupKey", it.dedup_key);
    f("severity", it.severity);
    f("title", it.title);
    f("summary", it.summary);
    f("relatedAssistantIds", it.related_assistant_ids);
    f("relatedItemIds", it.related_item_ids);
    f("requiresUserApproval", it.requires_user_approval);
    f("draftAction", it.draft_action);
    f("status", it.status);
    f("createdAt", it.created_at);
    f("cooldownUntil", it.cooldown_until);
  }
  // No exceptions are listed, so a field added above also becomes a column, and the table has to
  // have it.
  static void columns(auto& f, auto& it) { as_in_json(f, it); }
};

enum class ActiveThreadStatus { active, conflict, blocked, resolved };
constexpr auto words(ActiveThreadStatus) {
  return std::array{"active", "conflict", "blocked", "resolved"};
}

// Work that may span several assistants and items, hence the lists of ids on both sides.
struct ActiveThreadEntry {
  std::string id;
  std::string title;
  std::vector<std::string> assistant_ids;
  std::vector<std::string> item_ids;
  // Empty braces give active, the first value. Putting another value in front would change this
  // default without a word.
  ActiveThreadStatus status{};
  std::optional<std::string> conflict_note;
  std::string updated_at;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("title", it.title);
    f("assistantIds", it.assistant_ids);
    f("itemIds", it.item_ids);
    f("status", it.status);
    f("conflictNote", it.conflict_note);
    f("updatedAt", it.updated_at);
  }
  static void columns(auto& f, auto& it) { as_in_json(f, it); }
};

enum class TimelineEntryStatus { active, superseded, archived };
constexpr auto words(TimelineEntryStatus) { return std::array{"active", "superseded", "archived"}; }

enum class DigestTrack { structured_event, session_cooldown };
constexpr auto words(DigestTrack) { return std::array{"structured_event", "session_cooldown"}; }

// What a memory is about. CooldownSignal and GlobalTimelineEntry share these values, so a signal
// can pass its category on to the entry unchanged.
enum class DigestCategory {
  mission_outcome,
  user_preference,
  decision,
  cross_lead_clue,
  conflict,
};
constexpr auto words(DigestCategory) {
  return std::array{"mission_outcome", "user_preference", "decision", "cross_lead_clue",
                    "conflict"};
}

// One memory of the Chief. Its tags and updated_at also feed apply_timeline_to_profile, which
// takes focus and specialties from the tags and the last activity from the time.
struct GlobalTimelineEntry {
  std::string id;
  std::string assistant_id;
  DigestTrack track{};
  DigestCategory category{};
  std::string title;
  std::string summary;
  std::vector<std::string> tags;
  std::optional<std::string> item_id;
  // Starts as active. An entry that has been replaced can stay, with superseded_by naming its
  // successor.
  TimelineEntryStatus status{};
  std::optional<std::string> superseded_by;
  std::string created_at;
  // Compared as text when a profile is brought up to date, so all entries need the same sortable
  // format.
  std::string updated_at;
  bool stays_here = false;  // no other service gets to read it

  // stays_here is left out on purpose of this list: it is stored with the row but doesn't show in
  // the JSON, so a reader of the JSON can't tell that it is set.
  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("assistantId", it.assistant_id);
    f("track", it.track);
    f("category", it.category);
    f("title", it.title);
    f("summary", it.summary);
    f("tags", it.tags);
    f("itemId", it.item_id);
    f("status", it.status);
    f("supersededBy", it.superseded_by);
    f("createdAt", it.created_at);
    f("updatedAt", it.updated_at);
  }
  static void columns(auto& f, auto& it) {
    as_in_json(f, it);
    // Added by hand, because as_in_json only knows what fields lists. Without this line the mark
    // would be lost once the entry is stored.
    f("stays_here", it.stays_here);
  }
};

// Something worth keeping of a session that has come to rest.
struct CooldownSignal {
  DigestCategory category{};
  std::string title;
  std::string summary;
  std::vector<std::string> tags;
  std::optional<std::string> supersedes_entry_id;
  // Missing from fields below, so JSON can't set it. A signal read from JSON has false here until
  // code marks it.
  bool stays_here = false;  // as GlobalTimelineEntry has it

  // Category, title and summary have to be there, since an entry without them would say nothing.
  // Tags and the replaced entry may be absent.
  static void fields(auto& f, auto& it) {
    f("category", it.category, required);
    f("title", it.title, required);
    f("summary", it.summary, required);
    f("tags", it.tags);
    f("supersedesEntryId", it.supersedes_entry_id);
  }
};

struct DistillCooldownRequest {
  std::string assistant_id;
  std::string session_id;
  // Marked as required below even though 0 is allowed: a caller who doesn't count has to say so.
  std::int64_t watermark_seq = 0;  // how far the session has been read; 0 when nobody counts
  std::vector<CooldownSignal> signals;

  static void fields(auto& f, auto& it) {
    f("assistantId", it.assistant_id, required);
    f("sessionId", it.session_id, required);
    f("watermarkSeq", it.watermark_seq, required);
    f("signals", it.signals);
  }
};

// Tells a run that had nothing to do from one that wrote entries, so an empty list needn't be
// guessed at.
struct DistillCooldownResult {
  bool skipped_noop = false;
  std::vector<GlobalTimelineEntry> written_entries;
  std::uint64_t superseded_count = 0;

  static void fields(auto& f, auto& it) {
    f("skippedNoop", it.skipped_noop);
    f("writtenEntries", it.written_entries);
    f("supersededCount", it.superseded_count);
  }
};

// Carries a copy of the whole entry, so a hit can be shown without another lookup.
struct ChiefMemoryHit {
  GlobalTimelineEntry entry;
  float score = 0;
  std::string matched_by;  // "keyword", "semantic" or "hybrid"

  static void fields(auto& f, auto& it) {
    f("entry", it.entry);
    f("score", it.score);
    f("matchedBy", it.matched_by);
  }
};

struct ChiefMemorySearchResponse {
  std::string query;
  std::vector<ChiefMemoryHit> hits;
  bool vector_enabled = false;
  std::optional<std::string> embedding_model;
  // Set along with hits, not instead of them: a search can still answer by keyword when the
  // meaning can't be compared.
  std::optional<std::string> degraded;  // why the meaning wasn't compared

  static void fields(auto& f, auto& it) {
    f("query", it.query);
    f("hits", it.hits);
    f("vectorEnabled", it.vector_enabled);
    f("embeddingModel", it.embedding_model);
    f("degraded", it.degraded);
  }
};

// The kind also decides about keys: VectorSettings lets only cloud_open_ai, the first value and so
// the default, use the key of the memories.
enum class VectorProviderKind { cloud_open_ai, local_ollama, local_open_ai_compat };
constexpr auto words(VectorProviderKind) {
  return std::array{"cloud_open_ai", "local_ollama", "local_open_ai_compat"};
}

// The key itself is never shown.
struct VectorModelConfig {
  bool enabled = false;
  VectorProviderKind provider_kind{};
  std::string endpoint;
  std::string model;
  std::optional<std::uint64_t> dimensions;
  bool has_api_key = false;
  // VectorSettings::view sets this only when has_api_key is true, so a reader can go by either.
  std::optional<std::string> api_key_masked;

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("providerKind", it.provider_kind);
    f("endpoint", it.endpoint);
    f("model", it.model);
    f("dimensions", it.dimensions);
    f("hasApiKey", it.has_api_key);
    f("apiKeyMasked", it.api_key_masked);
  }
};

// The incoming side of VectorModelConfig: it carries the key itself where the other has only the
// masked form. The two are separate types so that a key sent in can't be echoed by mistake.
struct VectorModelConfigWrite {
  bool enabled = false;
  VectorProviderKind provider_kind{};
  std::string endpoint;
  std::string model;
  // VectorSettings::change takes 0 as absent, so a form may send 0 for no choice.
  std::optional<std::uint64_t> dimensions;
  // Absent leaves the stored key alone, which lets a user change the model without typing the key
  // again.
  std::optional<std::string> api_key;  // a blank one removes what there is

  static void fields(auto& f, auto& it) {
    f("enabled", it.enabled);
    f("providerKind", it.provider_kind);
    f("endpoint", it.endpoint);
    f("model", it.model);
    f("dimensions", it.dimensions);
    f("apiKey", it.api_key);
  }
};

}  // namespace brask
