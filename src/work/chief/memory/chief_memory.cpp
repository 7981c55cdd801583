/*
 * Keeps a timeline of what assistants have done and a profile card for each of them in the ledger,
 * and shows both as Markdown. A change goes to the store first, and the file is then written anew
 * from what the store says; nothing here reads the files back. Entries come in through record and
 * distill. distill_memories_of turns an assistant's own memories into signals for distill, while
 * remember_handoff goes the other way and writes into his memories. A search ranks by words and,
 * where a service may hear the query, merges that with a ranking by vectors learned along the way.
 */
#include "work/chief/memory/chief_memory.h"

#include <algorithm>
#include <set>

#include "base/crypto/random.h"
#include "base/files/json_file.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/filled.h"
#include "base/text/joined.h"
#include "base/text/letters.h"
#include "base/text/lines.h"
#include "base/text/shortened.h"
#include "memory/embeddings/embed_each.h"
#include "memory/records/words.h"
#include "settings/config/language.h"
#include "work/chief/ledger/profile_ledger.h"
#include "work/chief/ledger/worker_ledger.h"
#include "work/chief/memory/profile_edits.h"
#include "work/chief/records/ledger_time.h"
#include "work/chief/records/tier_rules.h"
#include "workspaces/catalog/assistant_identity.h"
#include "workspaces/files/save_file.h"

namespace brask {

namespace {

// kRecent bounds both what rank compares by meaning and what timeline.md shows. kOfAssistant is
// how many entries of one assistant his card is drawn from.
constexpr std::uint64_t kRecent = 200, kOfAssistant = 25;
// The session under which the memories of assistants are noted.
constexpr const char* kMemorySync = "assistant-memory-sync";

// Title and summary are trimmed here, so callers needn't do it. Whether the entry stays on this
// machine isn't set here: record and distill each have to set stays_here before they store it.
GlobalTimelineEntry new_entry(const std::string& assistant_id, DigestTrack track,
                              DigestCategory category, const std::string& title,
                              const std::string& summary, const std::vector<std::string>& tags) {
  // Taken once, so that a new entry has the same time of creation and of change.
  const std::string now = ledger_time();
  return {.id = "tl_" + new_hex_id(),
          .assistant_id = assistant_id,
          .track = track,
          .category = category,
          .title = std::string(trim(title)),
          .summary = std::string(trim(summary)),
          .tags = tags,
          .item_id = {},
          .status = TimelineEntryStatus::active,
          .superseded_by = {},
          .created_at = now,
          .updated_at = now};
}

// What is stored is true without the file that shows it.
void show(const std::filesystem::path& file, const std::string& text) {
  attempt("chief", fill_in("Can't write {}", file.string()),
          [&] { write_json_text(file, text, {.may_be_lost = true}); });
}

// How an assistant describes himself, in a few words.
std::string persona_of(const KnownAssistant& assistant) {
  // A line has to be longer than kShortestLine to count: one of 5 bytes is passed over, one of 6
  // is taken.
  constexpr std::size_t kLongest = 120, kShortestLine = 5;
  // A description from the catalogue wins, and then the workspace isn't read at all.
  if (const auto given = filled(assistant.description)) return excerpt(*given, kLongest);
  if (!assistant.root) return "";
  const std::filesystem::path root(*assistant.root);
  try {
    const Json identity = load_identity_from_workspace_root_sync(root).value_or(Json());
    std::vector<std::string> parts;
    // The order here is the order in the text: a creature "fox" with a vibe "calm" gives "fox ·
    // calm". One of them alone is enough.
    for (const char* name : {"creature", "vibe"}) {
      if (const auto text = identity[name].text()) parts.emplace_back(*text);
    }
    if (!parts.empty()) return excerpt(joined(parts, " · "), kLongest);
  } catch (const Failure&) {
    // The assistant's SOUL.md may say something.
  }
  try {
    const std::string soul = read_regular_file(root / "SOUL.md").value_or("");
    for (std::string_view line : split_lines(soul)) {
      line = trim(line);
      // Leaves out headings, rules, lines that open with an underscore and one stock sentence,
      // which tell nothing of this assistant. The check for an empty line has to come first, since
      // the next ones read its first character.
      if (line.empty() || line[0] == '#' || line[0] == '_' || line.starts_with("---") ||
          line.find("You're not a chatbot") != line.npos) {
        continue;
      }
      while (!line.empty() && (line[0] == '-' || line[0] == ' ')) line.remove_prefix(1);
      // Measured after the list mark is gone: "- Calm" leaves "Calm", whose 4 bytes are too few,
      // and the next line is tried.
      if (line.size() > kShortestLine) return excerpt(line, kLongest);
    }
  } catch (const Failure&) {
    // Nor does that.
  }
  return "";
}

// The mark by which forget_handoff finds again what remember_handoff has written; worker "w" gives
// "worker:w". Memories stored under another form of it would no longer be replaced.
std::string source_of(const std::string& worker_id) { return "worker:" + worker_id; }

}  // namespace

// The list by words is read in any case and is what every fallback answers with. Trouble with the
// embedding service therefore makes the answer poorer and fills in degraded, but doesn't make the
// search fail.
ChiefMemorySearchResponse ChiefMemory::search(const std::string& query, std::uint64_t limit,
                                              ledger::TimelineWish wish, Hearers text) {
  // A limit of 0 becomes 1, and one of 500 becomes 50.
  limit = std::clamp<std::uint64_t>(limit, 1, 50);
  // Twice as many as asked for, since an entry below the limit by words can rise above it when its
  // meaning fits too. With a limit of 10, rank gets up to 20 of them.
  auto by_words = store_.read(ledger::search_timeline, query, wish, 2 * limit);
  ChiefMemorySearchResponse answer{.query = query};
  // Moves the entries out of by_words, so it can serve just once; each caller returns right after
  // it.
  const auto answer_by_words = [&](const std::string& degraded) {
    if (by_words.size() > limit) by_words.resize(limit);
    for (auto& hit : by_words) answer.hits.push_back({std::move(hit.entry), hit.score, "keyword"});
    if (!degraded.empty()) answer.degraded = degraded;
    return answer;
  };
  // None of these is a failure, so degraded stays unset. A blank query has no meaning to compare,
  // and a text that the endpoint mustn't hear isn't sent to it.
  if (!vectors.enabled() || is_blank(query) || !text.include(vectors.view().endpoint)) {
    return answer_by_words("");
  }

  answer.vector_enabled = true;
  answer.embedding_model = vectors.model();
  // Moves on with the steps below, so that the handler at the end can say which of them failed.
  const char* complaint = "Vector provider unavailable: ";
  try {
    const EmbeddingClient client = vectors.client();
    answer.embedding_model = client.model();
    complaint = "Vector embedding failed, fell back to FTS5: ";
    // Comes before the query is embedded, so that entries written since the last search can
    // already be found by meaning in this one.
    learn_meanings(client);
    complaint = "Query embedding failed, fell back to FTS5: ";
    const auto meaning = client.embed({std::string(trim(query))});
    if (meaning.empty()) return answer_by_words("Empty query vector returned; fell back to FTS5");
    // rank gets a copy of by_words. If it throws, the list is still whole for the fallback.
    answer.hits = rank(client.fingerprint(), meaning[0], by_words, wish);
    if (answer.hits.size() > limit) answer.hits.resize(limit);
    return answer;
  } catch (const SqliteError&) {
    throw;
  } catch (const std::exception& failure) {
    return answer_by_words(complaint + std::string(failure.what()));
  }
}

// A backlog gets less with every search.
void ChiefMemory::learn_meanings(const EmbeddingClient& client) {
  // With 150 entries still to learn, three searches take 64, 64 and 22 of them.
  constexpr std::uint64_t kAtOnce = 64;
  // Asked for by fingerprint, because vectors are stored and loaded under that of the client. The
  // third argument says whether this service may hear entries that stay here.
  const auto entries = store_.read(ledger::entries_needing_vectors, client.fingerprint(),
                                   Hearers::here_only().include(client.address()), kAtOnce);
  if (entries.empty()) return;
  std::vector<std::string> texts;
  for (const auto& [entry, hash] : entries) texts.push_back(entry.title + "\n" + entry.summary);
  auto meanings = embed_each(client, texts);
  // Meanings belong to entries by position alone. In a list of another length an entry could get
  // the vector of its neighbour, so nothing is stored then.
  if (meanings.size() != texts.size()) {
    return log_warning("chief",
                       "super_agent: embedding batch length mismatch; continuing with existing "
                       "vectors");
  }
  // What the service has refused is like nothing, and isn't sent again.
  for (auto& meaning : meanings) {
    if (meaning.empty()) meaning = {0};
  }
  std::vector<ledger::TimelineVector> learned;
  for (std::size_t at = 0; at < entries.size(); ++at) {
    // The hash is the one that was read together with the text, so it stands for what was really
    // embedded, even if the entry has changed meanwhile.
    learned.push_back({entries[at].first.id, entries[at].second, std::move(meanings[at])});
  }
  store_.change(ledger::store_timeline_vectors, client.fingerprint(), learned);
}

// Each list counts by places: who stands high in both is the best.
std::vector<ChiefMemoryHit> ChiefMemory::rank(const std::string& fingerprint,
                                              const std::vector<float>& meaning,
                                              std::vector<ledger::ScoredEntry> by_words,
                                              ledger::TimelineWish wish) {
  // Below this an entry gets no points for its meaning. If it was also found by words, it stays in
  // with the points from there.
  constexpr float kLeast = 0.15F;
  // The first place gives 1/61, about 0.0164, the second 1/62. An entry in eleventh place in both
  // lists gets 2/71, about 0.028, and beats one that leads a single list. The scores of the two
  // searches themselves aren't added, as they have no common scale.
  const auto points = [](std::size_t place) { return 1 / (60 + static_cast<float>(place + 1)); };
  std::map<std::string, ChiefMemoryHit> hits;
  for (std::size_t place = 0; place < by_words.size(); ++place) {
    GlobalTimelineEntry& entry = by_words[place].entry;
    // Copied before the entry is moved into the hit, which would leave nothing to use as the key.
    const std::string id = entry.id;
    hits.emplace(id, ChiefMemoryHit{std::move(entry), points(place), "keyword"});
  }

  // Entries outside these kRecent can still be found by words, but aren't compared by meaning.
  auto recent = store_.read(ledger::list_timeline, wish, kRecent);
  std::vector<std::string> ids;
  for (const GlobalTimelineEntry& entry : recent) ids.push_back(entry.id);
  const auto known = store_.read(ledger::load_vectors, fingerprint, ids);
  // Points into recent, which therefore mustn't grow or be reordered until the last loop over near
  // is done.
  std::vector<std::pair<float, GlobalTimelineEntry*>> near;
  for (GlobalTimelineEntry& entry : recent) {
    const auto found = known.find(entry.id);
    if (found == known.end()) continue;
    const float similarity = cosine_similarity(meaning, found->second);
    if (similarity >= kLeast) near.emplace_back(similarity, &entry);
  }
  std::ranges::stable_sort(near, std::greater(), &std::pair<float, GlobalTimelineEntry*>::first);
  for (std::size_t place = 0; place < near.size(); ++place) {
    GlobalTimelineEntry& entry = *near[place].second;
    const std::string id = entry.id;
    // A new hit starts at 0, so that the points can be added below in either case. One that was
    // found by words keeps its entry and its points: third there and first here makes 1/63 + 1/61,
    // about 0.032.
    const auto [hit, is_new] =
        hits.try_emplace(id, ChiefMemoryHit{std::move(entry), 0, "semantic"});
    if (!is_new) hit->second.matched_by = "hybrid";
    hit->second.score += points(place);
  }
  std::vector<ChiefMemoryHit> ranked;
  for (auto& [id, hit] : hits) ranked.push_back(std::move(hit));
  // The map has put the hits in order of their ids, and a stable sort keeps that for equal scores,
  // so the same hits come out in the same order each time.
  std::ranges::stable_sort(ranked, std::greater(), &ChiefMemoryHit::score);
  return ranked;
}

// Refuses an event without assistant, title or summary before anything is stored. The id is used
// as require_non_empty returns it, so " ann " is noted as "ann"; new_entry trims the other two.
GlobalTimelineEntry ChiefMemory::record(const ChiefEvent& event, Hearers text) {
  const std::string assistant = require_non_empty("assistantId", event.assistant_id);
  require_non_empty("title", event.title);
  require_non_empty("summary", event.summary);
  auto entry = new_entry(assistant, DigestTrack::structured_event, event.category, event.title,
                         event.summary, event.tags);
  entry.item_id = event.item_id;
  entry.stays_here = text.are_here_only();
  store_.change(ledger::insert_timeline_entry, entry, std::nullopt);
  show_timeline();
  return entry;
}

// Stores the signals and moves the watermark in one change, then lets the card learn from the
// assistant's latest entries. The result says skipped_noop when nothing was written.
DistillCooldownResult ChiefMemory::distill(const DistillCooldownRequest& request, Hearers text) {
  const std::string assistant = require_non_empty("assistantId", request.assistant_id);
  const std::string session = require_non_empty("sessionId", request.session_id);
  std::vector<ledger::Distilled> entries;
  for (const CooldownSignal& signal : request.signals) {
    // Here a blank signal is left out and the others go on, whereas record throws. If none is
    // left, the store isn't called and the watermark stays where it was.
    if (is_blank(signal.title) || is_blank(signal.summary)) continue;
    entries.push_back({new_entry(assistant, DigestTrack::session_cooldown, signal.category,
                                 signal.title, signal.summary, signal.tags),
                       signal.supersedes_entry_id});
    entries.back().entry.stays_here = signal.stays_here || text.are_here_only();
  }
  DistillCooldownResult result{.skipped_noop = true};
  if (entries.empty()) return result;
  // An empty result means that nothing was applied for this watermark. A count of 0 is something
  // else: the entries were written and replaced no older ones.
  const auto replaced = store_.change(ledger::apply_cooldown_distill, assistant, session,
                                      request.watermark_seq, entries);
  if (!replaced) return result;
  result.skipped_noop = false;
  result.superseded_count = *replaced;
  for (auto& [entry, replaces] : entries) result.written_entries.push_back(std::move(entry));
  show_timeline();
  // The entries are read within the same change that edits the card, so that the card fits the
  // timeline as it is at that moment.
  const auto edited = store_.change([&](Database& database) {
    const auto latest = ledger::list_timeline_for_assistant(database, assistant, kOfAssistant);
    return ledger::edit_assistant_profile(
        database, assistant, std::nullopt, [&](AssistantProfileCard& profile, bool is_new) {
          // Doesn't create a card for an assistant who has none yet; false leaves the ledger as it
          // is.
          if (is_new || !apply_timeline_to_profile(profile, latest)) return false;
          profile.updated_at = ledger_time();
          return true;
        });
  });
  if (edited.changed) show_profile(assistant);
  return result;
}

// The watermark is the time of the latest memory taken over, in milliseconds. Memories changed
// after it become signals, and all that still hold are gathered in known, against which the older
// entries are checked.
DistillCooldownResult ChiefMemory::distill_memories_of(const KnownAssistant& assistant) {
  const auto snapshot = memories_.whole(memories_.roots_for({.assistant = assistant.root}))
                            .snapshot(MemoryScope::assistant);
  const std::int64_t before =
      store_.read(ledger::find_distill_watermark, assistant.id, kMemorySync);
  DistillCooldownRequest request{
      .assistant_id = assistant.id, .session_id = kMemorySync, .watermark_seq = before};
  std::set<std::pair<std::string, std::string>> known;  // by title and text
  for (const LocatedEntry* const it : entries_of(snapshot)) {
    const MemoryEntry& entry = it->entry;
    const auto has = [&](const char* tag) {
      return std::ranges::find(entry.tags, tag) != entry.tags.end();
    };
    const auto time = from_rfc3339(entry.updated_at);
    // Handoffs were put among the memories by remember_handoff and don't come back from there. A
    // memory whose time can't be read has no place before or after the watermark. What is passed
    // over here is missing from known too, so an entry made from it earlier is forgotten below.
    if (entry.superseded() || has("handoff") || has("imported") || !time) continue;
    // Has to come before the check of the watermark: an old, unchanged memory that was missing
    // here would be forgotten. Trimmed because new_entry trims what it stores, and the pairs have
    // to match.
    known.emplace(trim(entry.title), trim(entry.text));
    const std::int64_t changed =
        std::chrono::duration_cast<std::chrono::milliseconds>(time->time_since_epoch()).count();
    // With a watermark of 1000 and memories changed at 1000, 1500 and 1200, the last two become
    // signals and the new watermark is 1500, whatever their order.
    if (changed <= before) continue;
    request.watermark_seq = std::max(request.watermark_seq, changed);
    request.signals.push_back({.category = entry.durability == MemoryDurability::evergreen
                                               ? DigestCategory::user_preference
                                               : DigestCategory::decision,
                               .title = entry.title,
                               .summary = entry.text,
                               .tags = entry.tags,
                               .supersedes_entry_id = {},
                               .stays_here = entry.stays_here});
  }
  // What the assistant was made to forget, or remembers otherwise now, the Chief forgets as well.
  const bool has_forgotten =
      store_.change(ledger::forget_distilled, assistant.id, kMemorySync, known) > 0;
  // Needed here although distill shows the timeline as well: without signals distill isn't called,
  // and it may also return early.
  if (has_forgotten) show_timeline();
  if (request.signals.empty()) return {.skipped_noop = !has_forgotten};
  // Each signal brings its own stays_here, and distill lets the stricter of the two count, so this
  // choice doesn't open anything that has to stay.
  return distill(request, Hearers::as_chosen());
}

void ChiefMemory::forget_handoff(const std::string& assistant_root, const std::string& worker_id) {
  const MemoryView memories = memories_.whole(memories_.roots_for({.assistant = assistant_root}));
  const MemorySnapshot snapshot = memories.snapshot(MemoryScope::assistant);
  for (const LocatedEntry* const it : entries_of(snapshot)) {
    // drop and not forget: a handoff taken out this way isn't counted among what was withdrawn
    // from the assistant's memory.
    if (it->entry.source == source_of(worker_id)) memories.drop(it->entry.id);
  }
}

void ChiefMemory::remember_handoff(const std::string& assistant_root, const WorkerHandoff& handoff,
                                   const std::optional<std::string>& project) {
  forget_handoff(assistant_root, handoff.worker_id);
  // One memory takes 4,000 characters.
  constexpr std::size_t kSummary = 2000, kFiles = 1000, kPitfalls = 600;
  const auto label = filled(project);
  // With 100 for the engine and 200 for the project the limits add up to 3,900, and the fixed
  // words between the parts take 57 more. Whoever raises one limit has to lower another. A blank
  // project leaves its part out.
  std::string text = fill_in("[L0 Handoff | engine={}{}] {}", excerpt(handoff.engine, 100),
                             label ? " | project=" + excerpt(*label, 200) : "",
                             excerpt(trim(handoff.summary), kSummary));
  if (!handoff.files_changed.empty()) {
    text += " | files: " + excerpt(joined(handoff.files_changed, ", "), kFiles);
  }
  if (!handoff.pitfalls.empty()) {
    text += " | pitfalls: " + excerpt(joined(handoff.pitfalls, "; "), kPitfalls);
  }
  // The memory may be heard by those who could hear the worker's task. For a worker whom the
  // ledger doesn't know, the user's general choice counts.
  const auto run = store_.read(ledger::find_worker, handoff.worker_id);
  memories_
      .view(memories_.roots_for({.assistant = assistant_root}),
            run ? run->mandate.wish.hearers() : Hearers::as_chosen())
      .remember({.text = std::move(text),
                 .title = fill_in("Worker {} handoff", handoff.worker_id),
                 .scope = MemoryScope::assistant,
                 .durability = MemoryDurability::episodic,
                 .tags = {"handoff", handoff.engine, handoff.mission_id},
                 .pinned = false,
                 .topic = "worker-handoffs",
                 .source = source_of(handoff.worker_id),
                 .supersedes = {}});
}

AssistantProfileCard ChiefMemory::count_handoff(const WorkerHandoff& handoff) {
  const auto edited =
      store_.change(ledger::edit_assistant_profile, handoff.lead_assistant_id, handoff.outcome,
                    ledger::ProfileEdit([&](AssistantProfileCard& profile, bool) {
                      apply_handoff_to_profile(profile, handoff);
                      return true;
                    }));
  show_profile(handoff.lead_assistant_id);
  return edited.profile;
}

// Any status changes the card, but only a completed or failed delegation has an outcome and goes
// on to the timeline as an event.
AssistantProfileCard ChiefMemory::count_delegation(const DelegationRecord& delegation,
                                                   const std::optional<std::string>& workspace_path,
                                                   const std::optional<std::string>& model_id,
                                                   Hearers text) {
  const bool completed = delegation.status == DelegationStatus::completed;
  const bool failed = delegation.status == DelegationStatus::failed;
  const auto outcome = completed ? std::optional(HandoffOutcome::succeeded)
                       : failed  ? std::optional(HandoffOutcome::failed)
                                 : std::nullopt;
  const auto edited =
      store_.change(ledger::edit_assistant_profile, delegation.target_assistant_id, outcome,
                    ledger::ProfileEdit([&](AssistantProfileCard& profile, bool) {
                      apply_delegation_to_profile(profile, delegation, workspace_path, model_id);
                      return true;
                    }));
  show_profile(delegation.target_assistant_id);
  if (!outcome) return edited.profile;

  constexpr Wording kDelivered = {"Delivered: ", "交付完成：", "交付完成："},
                    kFailed = {"Failed: ", "委派失败：", "委派失敗："};
  // record refuses blank texts, so neither may be blank here: the title has its opening words even
  // if the delegation has none, and a missing or blank report gives way to a fixed sentence.
  ChiefEvent event{
      .assistant_id = delegation.target_assistant_id,
      .category = DigestCategory::mission_outcome,
      .title = (completed ? kDelivered : kFailed).in() + excerpt(trim(delegation.title), 72),
      .summary = excerpt(filled(delegation.last_report)
                             .value_or(completed ? "Delegation completed" : "Delegation failed"),
                         420),
      .tags = {completed ? "delegation-completed" : "delegation-failed"}};
  if (auto engine = filled(delegation.engine)) event.tags.push_back(*std::move(engine));
  if (auto label = workspace_label(workspace_path)) event.tags.push_back(*std::move(label));
  record(event, text);
  return edited.profile;
}

AssistantProfileCard ChiefMemory::update_profile(const UpdateAssistantProfileRequest& request) {
  const std::string id = require_non_empty("assistantId", request.assistant_id);
  const auto edited = store_.change(ledger::edit_assistant_profile, id, std::nullopt,
                                    ledger::ProfileEdit([&](AssistantProfileCard& profile, bool) {
                                      apply_update_to_profile(profile, request);
                                      return true;
                                    }));
  show_profile(id);
  return edited.profile;
}

// Compares what the catalogue says with what it said last, not with the card. The catalogue says
// "Ann" and the user writes "Annie": at the next call "Ann" is no news and "Annie" stays, but
// "Anna" would replace it.
bool ChiefMemory::sync_profile(const KnownAssistant& assistant) {
  const std::string id = require_non_empty("assistantId", assistant.id);
  const AssistantLook look{.display_name = std::string(trim(assistant.display_name)),
                           .engine = std::string(trim(assistant.engine)),
                           .model_id = filled(assistant.model_id),
                           .persona = persona_of(assistant)};
  const auto edited = store_.change([&](Database& database) {
    // A copy, so that look stays whole for the comparisons while parts that are no news are
    // emptied in news.
    AssistantLook news = look;
    const auto is_new = [&](const char* part, const std::string& text) {
      return ledger::note_source(database, id, std::string("assistant-profile-") + part, text);
    };
    if (!is_new("name", look.display_name)) news.display_name.clear();
    if (!is_new("engine", look.engine)) news.engine.clear();
    if (!is_new("persona", look.persona)) news.persona.clear();
    if (!is_new("model", look.model_id.value_or(""))) news.model_id.reset();
    const auto latest = ledger::list_timeline_for_assistant(database, id, kOfAssistant);
    return ledger::edit_assistant_profile(database, id, std::nullopt,
                                          [&](AssistantProfileCard& profile, bool is_new) {
                                            // This is_new tells whether the card was just made and
                                            // hides the function of that name above. A new card is
                                            // saved even if it has learned nothing.
                                            bool changed = is_new;
                                            changed |= apply_look_to_profile(profile, news);
                                            // Joined with |= and not ||, which would skip this
                                            // step as soon as something had changed before.
                                            changed |= apply_timeline_to_profile(profile, latest);
                                            if (changed) profile.updated_at = ledger_time();
                                            return changed;
                                          });
  });
  if (edited.changed) show_profile(id);
  return edited.changed;
}

void ChiefMemory::forget_session(const std::string& session_id) {
  if (store_.change(ledger::forget_session, session_id)) show_timeline();
}

void ChiefMemory::forget_assistant(const std::string& assistant_id) {
  store_.change(ledger::forget_assistant, assistant_id);
  // The card is gone by now, so this removes its file.
  show_profile(assistant_id);
  show_timeline();
}

void ChiefMemory::show_timeline() {
  constexpr std::size_t kSeconds = 19;  // of a time, as people read it
  // Indexed by the number of the status. The order has to be that of TimelineEntryStatus, and a
  // further status needs a mark here.
  constexpr const char* kMarks[] = {"", " [SUPERSEDED]", " [ARCHIVED]"};
  std::string text = "# Brask Chief Global Timeline\n\n";
  const ledger::TimelineWish all{.superseded = true};
  for (const GlobalTimelineEntry& it : store_.read(ledger::list_timeline, all, kRecent)) {
    text += fill_in("- **{}** `{}` ({} / {}){} — **{}**: {}\n", it.created_at.substr(0, kSeconds),
                    it.assistant_id, to_word(it.track), to_word(it.category),
                    kMarks[static_cast<std::size_t>(it.status)], it.title, it.summary);
  }
  show(directory_ / "timeline.md", text);
}

// Reads the profile again, so that the last one who shows it shows the latest.
void ChiefMemory::show_profile(const std::string& assistant_id) {
  std::string name = assistant_id;
  // Keeps a slash or a dot in an id from leading to another directory: "a/b" is shown in a_b.md.
  for (char& c : name) {
    if (!is_letter_or_digit(c) && c != '-') c = '_';
  }
  const auto file = directory_ / "profiles" / (name + ".md");
  // Ends when the card read after a write is the one just written. Usually that is two reads and
  // one write; if another task changes the card in between, it is written once more.
  for (std::optional<AssistantProfileCard> shown;;) {
    const auto now = store_.read(ledger::find_assistant_profile, assistant_id);
    std::error_code none;
    // Without a card there must be no file. The error code keeps a failed removal from throwing.
    if (!now) return void(std::filesystem::remove(file, none));
    if (now == shown) return;
    show(file, profile_markdown(*now));
    shown = now;
  }
}

}  // namespace brask
