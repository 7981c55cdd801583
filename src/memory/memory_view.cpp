/*
 * Carries out what is done with the memories of one set of roots: storing, changing, forgetting,
 * searching, listing, consolidating and rolling back. The files hold the entries, while the index,
 * the embeddings and the list of withdrawn facts belong to the engine and follow the files. So a
 * change to the files is followed by an update of the index, and several methods also bring it
 * level beforehand, because it can only notice the loss of what it once held. Snapshots keep the
 * history of each root, and they are changed under the lock of that scope and root.
 */
#include "memory/memory_view.h"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <set>

#include "base/git/git_index.h"
#include "base/git/linked_tree.h"
#include "base/json/record_code.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "memory/history/consolidate.h"
#include "memory/index/part_search.h"
#include "memory/memory_engine.h"
#include "memory/records/memory_failure.h"
#include "memory/records/words.h"

namespace brask {

namespace {

using std::chrono::system_clock;

// The index has one such note, not one for each workspace, so a consolidation elsewhere replaces
// it. consolidation_diff() therefore checks that the commit is in its own roots before it relies
// on the note.
constexpr std::string_view kLastConsolidation = "last_consolidation";

struct LastConsolidation {
  MemoryScope scope{};
  std::string commit_id;
  std::string committed_at;
  std::string summary;
  static void fields(auto& f, auto& it) {
    f("scope", it.scope, required);
    f("commitId", it.commit_id, required);
    f("committedAt", it.committed_at, required);
    f("summary", it.summary, required);
  }
};

}  // namespace

MemoryFiles MemoryView::files() const { return {engine_.reader_, roots_}; }

// Before reading, settles changes that were left half done, so that callers don't see some files
// from before a change and some from after it. A lock that can't be had doesn't stop the reading.
// Code that already holds the lock within an open change should use the engine's reader instead,
// as consolidate() does, since this would ask for the same lock.
MemorySnapshot MemoryView::read(const std::vector<MemoryScope>& scopes) const {
  for (const MemoryScope scope : scopes) {
    for (const auto& root : roots_.all_of(scope)) {
      if (!JointChange::unfinished(root)) continue;
      attempt<Failure>("memory", "reading a change that isn't whole", [&] {
        MemoryScopeLock(scope, root);  // waits for the end of the change, or takes it back
      });
    }
  }
  return engine_.reader_.read(roots_, scopes);
}

// No scope means all that are configured. A scope that is named but not configured throws, so that
// nobody takes it for an empty one.
MemorySnapshot MemoryView::read(std::optional<MemoryScope> scope) const {
  if (!scope) return read(roots_.scopes());
  if (!roots_.of(*scope)) {
    throw memory_unavailable("the " + std::string(to_word(*scope)) +
                             " memory scope is not configured");
  }
  return read(std::vector{*scope});
}

// Unless the view shows all, entries meant only for here are left out. near_duplicate() reads
// through this, so its hint can't name an entry that the view hides. search() reads everything and
// leaves this to its filter.
MemorySnapshot MemoryView::snapshot(std::optional<MemoryScope> scope) const {
  MemorySnapshot all = read(scope);
  return shows_all_ ? all : without_local(all);
}

MemoryEntry MemoryView::remember(MemoryRememberRequest request) const {
  // Without a scope, the first of project, assistant and global that fits is taken, so a fact
  // learned in a workspace doesn't spread to others unless somebody asks for that.
  if (!request.scope) {
    request.scope = roots_.project     ? MemoryScope::project
                    : roots_.assistant ? MemoryScope::assistant
                                       : MemoryScope::global;
  }
  if (!roots_.of(*request.scope)) {
    throw memory_unavailable("the " + std::string(to_word(*request.scope)) +
                             " memory scope is not configured for this workspace");
  }
  // The flag can only be raised here: a request that says false still ends up true if the view's
  // text is for here only.
  request.stays_here |= text_.are_here_only();
  const MemoryEntry entry = files().remember(request);
  catch_up();
  return entry;
}

MemoryEntry MemoryView::update(const std::string& id, const MemoryEntryPatch& patch) const {
  if (patch.empty()) throw invalid_memory("memory update carries no fields");
  catch_up();  // only what was known can be withdrawn
  const MemoryEntry entry = files().update(id, patch);
  catch_up();
  return entry;
}

// Reading through use_index() is what brings the index level with the files; the callback has
// nothing to do. A failure is swallowed because the files are already written, and a later call
// makes up for it. `done` is handed on only when embeddings are enabled, so callers can't count on
// hearing from it.
void MemoryView::catch_up(std::function<void()> done) const {
  attempt<Failure>("memory", "changes are noted later, since the index can't be written", [&] {
    engine_.use_index(read(), [](MemoryIndex&) { return true; });
    if (engine_.embeddings.enabled()) engine_.embed_soon(std::move(done));
  });
}

bool MemoryView::forget(const std::string& id) const {
  catch_up();
  const auto all = read();
  // Looked up before the file changes, because the scope is needed for the history and can't be
  // found once the entry is gone. `located` points into `all`, which has to live as long.
  const auto* located = find_entry(all, id);
  const bool forgotten = files().forget(id);
  // The entry is gone from the files even if its history can't be cleaned, so the answer stays
  // true in that case.
  attempt<Failure>("memory", "what is forgotten stays in the history", [&] {
    if (forgotten && located) drop_from_history(located->entry.scope, id);
  });
  catch_up();
  return forgotten;
}

// Goes through all roots of the scope, as the caller knows the scope of the entry but doesn't say
// which root held it. Each root is locked by itself and freed before the next.
void MemoryView::drop_from_history(MemoryScope scope, const std::string& id) const {
  if (scope == MemoryScope::session) return;
  for (const auto& root : roots_.all_of(scope)) {
    if (!std::filesystem::exists(root)) continue;  // the lock would make it
    const MemoryScopeLock alone(scope, root);
    history(scope, root).forget(id);
  }
}

MemorySnapshots MemoryView::history(MemoryScope scope, const std::filesystem::path& root) const {
  return {root, roots_.history_of(scope, root)};
}

// Removes an entry without announcing it: unlike forget(), it leaves the history alone, and what
// the index notes as withdrawn is taken out and thrown away within the same use. The catch_up() at
// the start makes sure that earlier changes aren't swept up in that.
bool MemoryView::drop(const std::string& id) const {
  catch_up();
  const bool dropped = files().forget(id);
  const auto all = read();
  engine_.index_.use([&](MemoryIndex& index) {
    index.update(all);
    index.take_withdrawn();
  });
  return dropped;
}

void MemoryView::set_aside(const std::string& id, bool is_aside) const {
  catch_up();
  files().set_aside(id, is_aside);
  catch_up();
}

// Gives the facts withdrawn after `since` in the roots of this view, except those that a current
// entry tells again. The latter also leave the engine's list, so later calls don't report them,
// whatever `since` they pass.
std::vector<WithdrawnFact> MemoryView::withdrawn(std::uint64_t since) const {
  const auto all = read();
  engine_.use_index(all, [](MemoryIndex&) { return true; });
  std::vector<WithdrawnFact> facts = engine_.withdrawn_.get()->facts;
  std::erase_if(facts, [&](const WithdrawnFact& fact) {
    const auto is_here = [&](const auto& scope) { return scope->root == fact.root; };
    // A fact at exactly `since` counts as known: with 7, one at 7 is left out and one at 8 stays.
    return fact.at <= since || std::ranges::none_of(all, is_here);
  });
  std::vector<WithdrawnFact> remembered_again;
  for (const auto* located : entries_of(all)) {
    if (facts.empty()) break;
    if (located->entry.superseded()) continue;
    const WordMarks words = marks_of(located->entry.text);
    // The entry that corrected a fact often shares most of its words. Without the check of its id,
    // a correction could pass for the old fact coming back and hide the withdrawal.
    const auto is_back = [&](const WithdrawnFact& fact) {
      return fact.corrected_by != located->entry.id && fact.is_told_by(words);
    };
    std::ranges::copy_if(facts, std::back_inserter(remembered_again), is_back);
    std::erase_if(facts, is_back);
  }
  if (!remembered_again.empty()) {
    // `facts` is a copy, and others may have changed the list since it was made. So these are
    // found by value in the list as it is now, rather than writing the copy back.
    engine_.withdrawn_.change([&](WithdrawnFacts& now) {
      std::erase_if(now.facts, [&](const WithdrawnFact& fact) {
        return std::ranges::find(remembered_again, fact) != remembered_again.end();
      });
    });
  }
  return facts;
}

// The counts cover every scope shown, even if `scope` narrows the entries to one. Superseded
// entries are never counted, though they are listed if `include_superseded` asks for them.
MemoryWorkbenchSnapshot MemoryView::list(std::optional<MemoryScope> scope,
                                         bool include_superseded) const {
  std::vector<MemoryScope> shown = roots_.scopes();
  std::erase(shown, MemoryScope::session);
  const auto snapshot = read(shown);
  MemoryWorkbenchSnapshot answer{.generated_at = to_rfc3339_milliseconds(system_clock::now())};
  for (const MemoryScope one : shown) {
    answer.scopes.push_back({.id = one, .path = to_utf8(roots_.of(one)->string())});
  }
  for (const auto* located : entries_of(snapshot)) {
    const MemoryEntry& entry = located->entry;
    if (!entry.superseded()) {
      // The search can't miss, since the snapshot was read from the same scopes that the
      // descriptors were made for.
      auto& counts = *std::ranges::find(answer.scopes, entry.scope, &MemoryScopeDescriptor::id);
      ++counts.entry_count;
      ++(entry.durability == MemoryDurability::evergreen ? counts.evergreen_count
                                                         : counts.episodic_count);
    }
    if ((!entry.superseded() || include_superseded) && (!scope || entry.scope == *scope)) {
      answer.entries.push_back(entry);
    }
  }
  // Pinned entries come first, then the latest changes. The id settles ties, so that the order is
  // the same from call to call.
  std::ranges::stable_sort(answer.entries, [](const MemoryEntry& a, const MemoryEntry& b) {
    if (a.pinned != b.pinned) return a.pinned;
    if (a.updated_at != b.updated_at) return a.updated_at > b.updated_at;
    return a.id < b.id;
  });
  return answer;
}

MemorySearchResponse MemoryView::search(const MemorySearchRequest& request) const {
  return search(request, By::words_and_meaning);
}

MemorySearchResponse MemoryView::search_words(const MemorySearchRequest& request) const {
  return search(request, By::words);
}

// Collects candidates by words and, where possible, by meaning, then has rank_memories() merge
// both into at most `limit` hits. Trouble with embeddings ends up in `degraded` and doesn't fail
// the search. The response carries the whole trimmed query, while only its first 8000 characters
// are searched for.
MemorySearchResponse MemoryView::search(const MemorySearchRequest& request, By by) const {
  constexpr std::uint64_t kUsual = 8, kMost = 50, kFewestCandidates = 20, kLongest = 8000;
  MemorySearchResponse response{.query = std::string(trim(request.query))};
  if (response.query.empty()) throw invalid_memory("memory search requires a non-empty query");
  // Somebody may paste a whole file into a prompt.
  const std::string query(first_characters(response.query, kLongest));
  // Without a limit it is 8; 0 becomes 1 and 200 becomes 50. The filter then asks for four times
  // as many, but at least 20, so that ranking has a choice: 8 gives 32, and 3 gives 20 rather than
  // 12.
  const auto limit = std::clamp<std::uint64_t>(request.limit.value_or(kUsual), 1, kMost);
  const auto searched = read(request.scope);
  MemoryFilter filter{.topics = topic_files(query, searched),
                      .durability = request.durability,
                      .include_superseded = request.include_superseded.value_or(false),
                      .is_for_here = shows_all_,
                      .limit = std::max(4 * limit, kFewestCandidates)};
  for (const auto& scope : searched) filter.scopes.emplace_back(scope->scope, scope->key);

  std::optional<MemoryIndex::Meaning> meaning;
  try {
    // Having no client is no failure, so `degraded` stays empty when only words are wanted or
    // embeddings are off. If embed() throws, `meaning` stays empty and the part about similarity
    // is skipped below.
    const auto client = by == By::words ? std::nullopt : engine_.embeddings.client(text_);
    if (client) {
      meaning = {client->model(), client->fingerprint(), client->embed({query}).front()};
      response.embedding_model = client->model();
    }
  } catch (const Failure& failure) {
    // Words are found all the same.
    response.degraded = "semantic retrieval degraded: " + std::string(failure.what());
  }

  // A set, since an entry may be found by words and by meaning and must count once: 20 and 20 with
  // 5 in common make 35 candidates.
  std::set<std::string> ids;
  const auto note_ids = [&](const CandidatePools& pools) {
    for (const auto* pool : {&pools.general, &pools.rules, &pools.preferred}) {
      for (const auto& candidate : *pool) ids.insert(candidate.entry.id);
    }
  };
  CandidatePools words;
  MemoryIndex::Similar similar;
  engine_.use_index(searched, [&](MemoryIndex& index) {
    // Words go first, because the ids they find are handed to find_similar().
    words = index.find(query, searched, filter);
    note_ids(words);
    if (meaning) similar = index.find_similar(*meaning, filter, ids);
    return true;
  });
  note_ids(similar.pools);
  if (meaning && similar.pools.general.empty()) {
    response.degraded = "no matching indexed vectors for model " + meaning->model;
  }
  response.candidate_count = ids.size();
  response.hits = rank_memories(words, similar.pools, similar.vectors, limit, system_clock::now());
  // Only an explicit true leaves a trace in the index; a request that doesn't mention it changes
  // nothing there.
  if (request.track_access == true) {
    engine_.index_.use([&](MemoryIndex& index) { index.note_found(response.hits); });
  }
  return response;
}

// Finds the current entry whose tokens overlap most with the text, from 0.8 on; of equals, the
// first is kept. This is only a hint, so a scope that isn't configured gives nothing, and has to
// be caught before snapshot(), which would throw. An overlap of 0.857 reads as 86% in the
// suggestion.
std::optional<NearDuplicateHint> MemoryView::near_duplicate(
    std::string_view text, std::optional<MemoryScope> scope) const {
  constexpr float kNear = 0.8F;
  const Tokens tokens = tokens_of(text);
  if (tokens.empty() || (scope && !roots_.of(*scope))) return std::nullopt;
  const auto searched = snapshot(scope);
  const MemoryEntry* nearest = nullptr;
  float similarity = 0;
  for (const auto* located : entries_of(searched)) {
    if (located->entry.superseded()) continue;
    const float found = token_similarity(tokens, tokens_of(located->entry.text));
    if (found >= kNear && found > similarity) similarity = found, nearest = &located->entry;
  }
  if (!nearest) return std::nullopt;
  return NearDuplicateHint{
      .existing_id = nearest->id,
      .existing_title = nearest->title,
      .existing_scope = nearest->scope,
      .similarity = similarity,
      .suggestion = "A very similar memory (" + nearest->id + ", " +
                    std::to_string(std::lround(similarity * 100)) +
                    "% token overlap) already exists; prefer updating or passing `supersedes: \"" +
                    nearest->id + "\"` on future edits to avoid duplicate entries."};
}

MemoryView::Consolidation MemoryView::consolidate(MemoryScope scope) const {
  const std::string name(to_word(scope));
  if (scope == MemoryScope::session || scope == MemoryScope::room) {
    throw memory_unavailable("the " + name + " scope does not keep snapshots");
  }
  if (!roots_.of(scope)) throw memory_unavailable("the " + name + " scope is not configured");
  Consolidation all;
  for (const auto& root : roots_.all_of(scope)) {
    const Consolidation done = consolidate(scope, root);
    // Other roots are mentioned only if something changed there, but the main root of the scope
    // always is.
    if (done.changed || root == roots_.of(scope)) {
      all.summary += (all.summary.empty() ? "" : "; ") + done.summary;
    }
    all.changed |= done.changed;
  }
  return all;
}

// Consolidates one root under its lock: commits what is there, imports rules, merges and prunes,
// then commits the result. A summary reads like "project: 2 merged, 1 pruned, 0 imported, 3
// already known".
MemoryView::Consolidation MemoryView::consolidate(MemoryScope scope,
                                                  const std::filesystem::path& root) const {
  MemoryFiles files = this->files();
  const auto summary = [&](std::size_t merged, std::size_t pruned, std::size_t added,
                           std::size_t known) {
    return fill_in("{}: {} merged, {} pruned, {} imported, {} already known", to_word(scope),
                   merged, pruned, added, known);
  };
  // Rules count too, since they can be imported before the root exists.
  const bool has_any = std::filesystem::exists(root) || files.rules_for(scope, root);
  if (!has_any) return {.summary = summary(0, 0, 0, 0)};  // the lock would make a folder for it
  const MemoryScopeLock lock(scope, root);
  remove_unfinished_files(root);
  const MemorySnapshots snapshots = history(scope, root);
  snapshots.prepare();
  // Commits earlier edits on their own, so that the diff of the later commit shows just what the
  // consolidation did.
  snapshots.commit(lock, "Memory consolidation input");

  // All of it or nothing: who doesn't wait for it any longer gets it all the same.
  const CancelShield whole;
  JointChange change(scope, root);
  const auto rules = files.import_rules(lock, change);
  auto plan = plan_consolidation(*engine_.reader_.read(scope, root), files.left_alone(lock));
  // The second entry of such a pair goes away with its rule and is pruned below, so the pair must
  // not be merged as well.
  std::erase_if(plan.merged, [&](const auto& it) { return rules.gone.contains(it.second); });
  plan.pruned.insert(rules.gone.begin(), rules.gone.end());
  files.tidy(lock, change, plan.merged, plan.pruned, rules.improved);
  // Rules already known aren't counted, as meeting them again changes nothing. Without a change
  // there is no second commit, and the note stays on the last run that did something.
  Consolidation done{
      .changed = rules.added + plan.merged.size() + plan.pruned.size() + rules.improved.size() > 0};
  done.summary = summary(plan.merged.size(), plan.pruned.size(), rules.added, rules.known);
  if (!done.changed) return done;
  const auto commit = snapshots.commit(lock, "Memory consolidation: " + done.summary);
  // Kept only once the commit is through: if that throws, the change still counts as unfinished.
  // It also has to come before catch_up(), because read() asks for the lock where a change is
  // unfinished, and this method still holds it.
  change.keep();
  if (commit) {
    const LastConsolidation last{scope, *commit, to_rfc3339_milliseconds(system_clock::now()),
                                 done.summary};
    attempt<Failure>("memory", "consolidation committed but latest-diff metadata failed", [&] {
      engine_.index_.use(
          [&](MemoryIndex& index) { index.set_note(kLastConsolidation, write_record(last)); });
    });
  }
  catch_up();
  return done;
}

// Searches the configured scopes except session and takes the first root that has the commit. It
// throws if there is none, so callers needn't check the result.
std::pair<MemoryScope, std::filesystem::path> MemoryView::place_of_commit(
    const std::string& commit) const {
  for (const MemoryScope scope : roots_.scopes()) {
    if (scope == MemoryScope::session) continue;
    for (const auto& root : roots_.all_of(scope)) {
      if (history(scope, root).find(commit)) return {scope, root};
    }
  }
  throw Failure("Memory snapshot commit " + commit + " was not found in any memory scope");
}

// Looks in three places, in this order: the commit that is asked for, the note in the index, and
// the history of the last configured scope other than session. A note that can't be parsed, or
// whose commit isn't in these roots, leads on to the third.
std::optional<MemoryConsolidationDiff> MemoryView::consolidation_diff(
    const std::optional<std::string>& commit) const {
  if (commit) {
    const auto [scope, root] = place_of_commit(*commit);
    return history(scope, root).diff(*commit);
  }
  const auto note =
      engine_.index_.use([](MemoryIndex& index) { return index.note(kLastConsolidation); });
  if (note) {
    try {
      const auto last = parse_record<LastConsolidation>(*note);
      for (const auto& root : roots_.all_of(last.scope)) {
        const MemorySnapshots snapshots = history(last.scope, root);
        // A daemon may have died before it noted a later one.
        if (snapshots.find(last.commit_id)) {
          return snapshots.diff(snapshots.last_consolidation().value_or(last.commit_id));
        }
      }
    } catch (const JsonError& error) {
      log_warning("memory",
                  "ignoring unreadable last consolidation record: " + std::string(error.what()));
    }
  }
  // The note may be about another workspace, or be missing: the index may be new, or a daemon have
  // died before it wrote one.
  std::vector<MemoryScope> scopes = roots_.scopes();
  std::erase(scopes, MemoryScope::session);
  const MemorySnapshots snapshots = history(scopes.back(), *roots_.of(scopes.back()));
  const auto last = snapshots.last_consolidation();
  return last ? std::optional(snapshots.diff(*last)) : std::nullopt;
}

MemoryRollbackResult MemoryView::roll_back_consolidation(const std::string& commit) const {
  const auto [scope, root] = place_of_commit(commit);
  MemoryFiles files = this->files();
  const MemoryScopeLock lock(scope, root);
  // Has to be read before the rollback, as leave_alone() needs the state that is being undone.
  // What it records reaches plan_consolidation() through left_alone(), so the next run knows what
  // was rolled back.
  const auto before = engine_.reader_.read(scope, lock.root());
  const auto result = history(scope, root).roll_back(lock, commit);
  files.leave_alone(lock, *before);
  attempt<Failure>("memory", "rollback cleared snapshots but index metadata update failed", [&] {
    engine_.index_.use([&](MemoryIndex& index) {
      // Looks for the id in the raw text, so even a note that can't be parsed is cleared. If it
      // stayed, consolidation_diff() could go on using a commit that was rolled back.
      if (index.note(kLastConsolidation).value_or("").find(result.commit_id) != std::string::npos) {
        index.set_note(kLastConsolidation, std::nullopt);
      }
    });
  });
  catch_up();
  return result;
}

// Moves what isn't to be shared out of the project, unless its file is in git's index already.
// Outside a git repository nothing counts as committed, so it is taken out there too.
void MemoryView::take_out_of_project() const {
  std::error_code error;
  const std::string file = "topics/" + std::string(kNotShared) + ".md";
  if (!roots_.project || !std::filesystem::exists(*roots_.project / file, error)) return;
  // Nobody has asked for this, so git doesn't run.
  const auto root = std::filesystem::weakly_canonical(*roots_.project);
  const auto git = named_directories(root);
  // The index names files from the top of the repository. With the top at /work/shop and the root
  // at /work/shop/notes, the name starts with "notes/topics/". The root was made canonical first,
  // so that links don't spoil the comparison.
  const std::string name = git ? (root / file).lexically_relative(git->top) : "";
  const bool is_committed =  // also where nobody can tell
      git && !visit_index(git->own, [&](const IndexedFile& it) { return it.name != name; });
  if (is_committed || !files().take_out_of_project()) return;
  const MemoryScopeLock alone(MemoryScope::project, *roots_.project);
  // The files are done by now, but earlier snapshots may still hold the text, so it is taken out
  // of the history as well.
  history(MemoryScope::project, *roots_.project).forget(kNotShared);
  catch_up();
}

// Unlike in catch_up(), a failure to write the index reaches the caller, who asked for just this.
std::size_t MemoryView::reindex() const {
  const auto all = read();
  const auto count =
      engine_.index_.use([&](MemoryIndex& index) { return index.update(all, true); });
  engine_.embed_all();
  return count;
}

}  // namespace brask
