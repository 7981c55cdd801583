/*
 * Introduces a model to stored memories at the start of a conversation and afterwards tells it
 * only what differs. Mounting fixes the memory roots. Before a turn, a snapshot is compared with
 * what the model has been told, which yields withdrawn facts, changed entries and up to two new
 * entries that fit the message. Tool results feed the same record, so the model isn't told again
 * what it has just read. The time up to which withdrawals are known is saved with the
 * conversation; the record itself is rebuilt from the conversation after a restart.
 */
#include "memory/memory_extension.h"

#include <algorithm>
#include <array>
#include <map>

#include "base/async/guarded.h"
#include "base/json/elements.h"
#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/lower_case.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/text/word_character.h"
#include "base/time/wall_clock.h"
#include "memory/memory_summary.h"
#include "memory/memory_tools.h"
#include "memory/records/words.h"
#include "models/engine_settings.h"
#include "workspaces/catalog/project.h"

namespace brask {

namespace {

constexpr std::chrono::seconds kPatience{5};
// introduce_memories() and know_told() both summarize with this limit. They have to agree, or
// know_told() would look for entries that the introduction didn't show.
constexpr std::size_t kSummary = 3200;
constexpr std::size_t kLongestLine = 284;

// Also serves as a marker: before_turn() looks for this text in the conversation to learn whether
// the introduction is still there. If the wording changes, conversations with the old heading
// count as never introduced.
constexpr std::string_view kHeading = "## Brask Persistent Memory (Memory 2.0)";
constexpr std::string_view kIntroduction = R"(

You have access to Brask's persistent Markdown memory across global and workspace/assistant scopes via MCP/built-in tools:
- Call `memory_search` before guessing user preferences, prior decisions, infrastructure setup, or historical context.
- Call `memory_remember` to persist durable preferences, decisions, or facts that will matter in future sessions (never store secrets or credentials).
- Call `memory_forget` when the user asks to forget an entry or when a remembered fact is obsolete.
- Each memory has the day of its last change. Of two that differ, the newer one holds.
)";
constexpr std::string_view kRecalled = "### Relevant Recalled Memories";
constexpr std::string_view kWithdrawnUntil = "withdrawnUntil";
constexpr std::string_view kForgottenSince =
    "### Forgotten Memories\nThese are no longer remembered. Neither rely on them nor repeat them:";

// Turns that begin with these lines are made by a program, not by a person.
constexpr std::array<std::string_view, 5> kNotices{
    "[Brask Background Job Failed]", "[Brask Background Job Update]",
    "[Brask Background Job Completed]", "[Brask Background Job Cancelled]",
    "[Brask Super-Agent Delegation Delivery]"};

// Compared with whole tokens, so a word is dropped only if it stands here exactly as tokens_of()
// gives it.
constexpr std::array<std::string_view, 65> kStopWords{
    "about",   "ahead",  "and",    "are",   "can",  "continue", "could",  "did",  "does", "for",
    "from",    "good",   "got",    "how",   "it",   "know",     "now",    "okay", "our",  "please",
    "proceed", "remind", "sounds", "sure",  "tell", "thank",    "thanks", "that", "the",  "then",
    "this",    "was",    "what",   "which", "with", "would",    "yes",    "you",  "your", "好的",
    "可以",    "谢谢",   "继续",   "收到",  "明白", "这个",     "那个",   "我们", "你们", "现在",
    "一下",    "什么",   "怎么",   "如何",  "帮我", "看看",     "请问",   "需要", "相关", "问题",
    "处理",    "之前",   "上次",   "还是",  "然后"};

bool is_cjk_pair(std::string_view token) {
  const auto characters = characters_of(token);
  return characters.size() == 2 && std::ranges::all_of(characters, is_cjk);
}

// What a message is about: its words, and of Chinese all pairs of characters.
std::vector<std::string> terms_of(std::string_view message) {
  constexpr std::size_t kRead = 512;
  std::vector<std::string> terms;
  for (std::string& token : tokens_of(first_characters(message, kRead))) {
    const auto characters = characters_of(token);
    // A token with a Chinese character needs two word characters, others need three. Of the tokens
    // "fix", "the", "ci" and "build", "fix" and "build" remain: "ci" is too short and "the" is a
    // stop word.
    const std::size_t needed = std::ranges::any_of(characters, is_cjk) ? 2 : 3;
    const auto telling = static_cast<std::size_t>(std::ranges::count_if(characters, is_in_word));
    if (telling < needed || std::ranges::find(kStopWords, token) != kStopWords.end()) continue;
    terms.push_back(std::move(token));
  }
  return terms;
}

// Starts with a line break so that lines can simply be appended to each other. The title is cut
// first, so that a long one leaves room for the text within the limit of the whole line.
std::string line_of(const MemoryEntry& entry) {
  constexpr std::size_t kLongestTitle = 80;
  return cut_bytes(
      "\n" + label_of(entry) + cut_bytes(entry.title, kLongestTitle) + ": " + one_line(entry.text),
      kLongestLine);
}

// Of a line as line_of() writes it.
std::string_view without_label(std::string_view line) {
  // Turns "- [global] Editor: tabs" into "Editor: tabs". A line without that beginning, or without
  // a closing "] ", comes back whole.
  const std::size_t end = line.starts_with("- [") ? line.find("] ") : line.npos;
  return end == line.npos ? line : line.substr(end + 2);
}

// Whether hardly any memory has that word, so that it says by itself which one is meant.
bool is_telling(const std::string& word, const MemorySnapshot& snapshot) {
  constexpr std::size_t kFew = 2;
  std::size_t count = 0;
  for (const LocatedEntry* located : entries_of(snapshot)) {
    // Superseded entries don't count, so old versions of a fact don't make its word look common.
    // Two entries with the word still pass, a third ends the search.
    const bool counts = !located->entry.superseded();
    if (counts && lower_case(located->entry.text).find(word) != std::string::npos) ++count;
    if (count > kFew) return false;
  }
  return true;
}

// Whether an entry has to do with the terms, not only with one common word.
bool fits(const MemoryEntry& entry, const std::vector<std::string>& terms,
          const MemorySnapshot& snapshot) {
  std::string text = entry.title + " " + entry.text;
  for (const std::string& tag : entry.tags) text += " " + tag;
  // The binary search below needs these tokens in sorted order.
  const Tokens tokens = tokens_of(text);
  std::size_t matches = 0;
  std::string whole_word;
  for (const std::string& term : terms) {
    if (!std::ranges::binary_search(tokens, term)) continue;
    ++matches;
    if (!is_cjk_pair(term)) whole_word = term;
  }
  // One term must match if there is only one, otherwise two. With five terms and a single match, 1
  // < 2, so the entry passes only if the match is a whole word that is_telling() finds rare. A
  // single matching Chinese pair isn't enough there.
  if (matches < std::min<std::size_t>(terms.size(), 2)) {
    return !whole_word.empty() && is_telling(whole_word, snapshot);
  }
  // Pairs overlap and match by chance more easily than words. Two matching pairs therefore suffice
  // only if the message has no more than two pairs; with three or more, a third match or a whole
  // word is needed.
  return matches >= 3 || !whole_word.empty() || std::ranges::count_if(terms, is_cjk_pair) <= 2;
}

// Where the memories of a session are.
MemoryEngine::Place place_of(const EngineSettings& config, const std::string& session_id) {
  const auto workspace = config.workdir.here();
  MemoryEngine::Place place{.assistant = config.place.assistant_root, .session_id = session_id};
  if (!workspace) return place;
  // With the assistant at /a, a workspace /a/b gives "b" and is inside, /a itself gives "." and is
  // inside too, and /c gives "../c" and isn't. It dereferences the assistant's path, so the caller
  // must check first that there is one.
  const auto inside = [&] {
    std::error_code error;
    const auto path = std::filesystem::relative(*workspace, *place.assistant, error);
    return !error && !path.empty() && *path.begin() != "..";
  };
  // A session with the assistant gets no workspace scope. If no assistant root is configured, the
  // workspace takes that role.
  if (config.place.is_with_assistant || (place.assistant && inside())) {
    if (!place.assistant) place.assistant = workspace;
  } else {
    place.workspace = main_directory(*workspace);
  }
  return place;
}

// One instance serves one session, since it keeps what that session's model has been told.
// Tells::everything offers the tools and introduces the memories; Tells::news adds no tools and
// speaks up only in a conversation that already holds the introduction.
class MemoryExtension final : public KernelExtension {
 public:
  enum class Tells { everything, news };
  MemoryExtension(MemoryEngine& engine, Tells tells) : engine_(engine), tells_(tells) {}

  std::string_view id() const override { return "brask-memory2"; }

  void on_mount(ExtensionMountCtx& session) override {
    roots_ = engine_.roots_for(place_of(session.config, session.session_id));
    // Kept as a pointer so that later turns see the current settings. The session's configuration
    // must outlive this extension's use of it.
    config_ = &session.config;
    session_id_ = session.session_id;
    if (tells_ == Tells::news) return;
    // The tools hold a copy of the roots but only a reference to the engine, which must outlive
    // them. The view is made anew from the configuration passed in, so it follows the address in
    // use at that time.
    session.tools = memory_tools([&engine = engine_, roots = roots_](const EngineSettings& config) {
      return engine.view(roots, Hearers(config.address()));
    });
  }

  // The model knows as well what it has remembered itself, or looked up.
  void after_tool_execution(std::string_view tool, std::string_view, const Json& arguments, bool,
                            const ToolOutput& output) override {
    if (!tool.starts_with("memory_") || !output.structured) return;
    // Links the entry to the session and turn it was handled in. The turn is the one that
    // before_turn() has stored last.
    if (const auto id = (*output.structured)["entry"]["id"].text()) {
      engine_.origins().change([&](Origins& all) {
        all.entries[std::string(*id)] = {session_id_, turn_id_};
      });
    }
    const auto noted = noted_.lock();
    const auto note = [&](const Json& entry) {
      const auto id = entry["id"].text(), text = entry["text"].text();
      // Stored in the one-line form that tell_changes() compares with; another form would make an
      // unchanged entry look changed.
      if (id && text) noted->seen[std::string(*id)] = one_line(*text);
    };
    note((*output.structured)["entry"]);
    for (const Json& hit : elements((*output.structured)["hits"])) note(hit["entry"]);
    // What it has had forgotten, or replaced, needs no telling.
    if (tool == "memory_forget" || arguments["supersedes"].text()) {
      noted->withdrawn_until = static_cast<std::uint64_t>(unix_milliseconds());
    }
  }

  // A conversation that goes on later, or from an earlier turn, is told what was withdrawn since.
  Json state() const override { return {{kWithdrawnUntil, noted_.lock()->withdrawn_until}}; }
  void restore(const Json& state) override {
    noted_.lock()->withdrawn_until = state[kWithdrawnUntil].natural().value_or(0);
  }

  void before_turn(BeforeTurnCtx& turn) override {
    // Set before any early return, so that entries remembered during a turn made by a program are
    // still linked to the right turn.
    turn_id_ = turn.turn_id;
    const std::string_view said = trim_start(turn.input);
    // Only the first line counts, trimmed, and it must equal a notice entirely. Without a line
    // break, find() gives npos and the whole message is taken.
    const std::string_view first = trim_end(said.substr(0, said.find('\n')));
    if (std::ranges::find(kNotices, first) != kNotices.end()) return;
    attempt<Failure>("memory", "recall unavailable", [&] {
      if (tells_ == Tells::news) {
        // Keeps the turn number below from deciding, so this mode never gives a first
        // introduction. Without the heading in the conversation there is nothing to correct, and
        // only the time moves on.
        knows_nothing_ = false;
        if (!turn.holds || !turn.holds(kHeading)) return note_time();
      }
      // A session that goes on after a restart has been told already.
      if (!knows_nothing_) knows_nothing_ = turn.turn_number <= 1;
      const MemoryView memory = engine_.view(roots_, Hearers(config_->address()));
      // Others may be in the middle of a change.
      auto snapshot = within(std::chrono::seconds(1), [&] { return memory.snapshot(); });
      // Leaves knows_nothing_ as it is, so an introduction that is still due comes with a later
      // turn.
      if (!snapshot) return;
      // The conversation may have been summed up since, or gone back.
      const bool has_forgotten =
          turn.holds && !entries_of(*snapshot).empty() && !turn.holds(kHeading);
      // The test above asked whether the optional is set, this one reads its value. Noting the
      // time before tell_withdrawn() keeps a new conversation from hearing of facts withdrawn
      // before it began.
      if (*knows_nothing_) note_time();
      // Must come before introduce(), which replaces told_ and with it the record of what the
      // model heard earlier. It also makes sure that told_ is set, which remind() relies on.
      const std::string gone = tell_withdrawn(turn, memory, *snapshot);
      std::string reminder;
      if (std::exchange(*knows_nothing_, false) || has_forgotten) {
        reminder = introduce(turn.input, memory, *snapshot);
      } else {
        // Has to run before remind(), which takes the snapshot over by move.
        std::string lines = tell_changes(turn, *snapshot);
        lines += remind(turn.input, memory, std::move(*snapshot));
        if (!lines.empty()) {
          reminder = std::string(kRecalled) + "\n" + introduce_project(lines) +
                     std::string(trim_start(lines)) + "\n";
        }
      }
      if (!gone.empty()) reminder += std::string(kForgottenSince) + gone + "\n";
      if (!reminder.empty()) turn.extra_context.push_back(std::move(reminder));
    });
  }

 private:
  // What was withdrawn until now is nothing that the model knows.
  void note_time() {
    noted_.lock()->withdrawn_until = static_cast<std::uint64_t>(unix_milliseconds());
  }

  std::string introduce(const std::string& message, const MemoryView& memory,
                        const MemorySnapshot& snapshot) {
    MemoryIntroduction introduction =
        introduce_memories(memory, snapshot, message, {.knows_project_rules = true});
    // Starts the record afresh: from here on, only what this introduction shows counts as told.
    told_.emplace();
    for (const std::string& id : introduction.ids) {
      // The search runs after the snapshot was taken, so it can return an entry that the snapshot
      // lacks. Such an entry isn't recorded as told.
      if (const auto* located = find_entry(snapshot, id))
        (*told_)[id] = one_line(located->entry.text);
    }
    terms_ = terms_of(message);
    return std::move(introduction.text);
  }

  // What the conversation tells and was withdrawn since: the model would say it again. What has
  // taken its place counts as told otherwise, so that tell_changes() has it.
  std::string tell_withdrawn(const BeforeTurnCtx& turn, const MemoryView& memory,
                             const MemorySnapshot& snapshot) {
    auto& told = know_told(turn, snapshot);
    const std::uint64_t since = noted_.lock()->withdrawn_until;
    const auto facts = within(std::chrono::seconds(1), [&] { return memory.withdrawn(since); });
    // Without an answer in time the stored time stays, so the next turn asks for the same
    // withdrawals again.
    if (!facts || facts->empty()) return "";
    // Takes the last fact as the newest, so the facts must come in order of time. The lock is
    // taken briefly each time and not held while waiting for the query.
    noted_.lock()->withdrawn_until = facts->back().at;
    std::vector<std::pair<WordMarks, std::string>> sentences;
    const auto add = [&](std::string_view text) {
      for (const std::string_view sentence : sentences_of(text)) {
        sentences.emplace_back(marks_of(sentence), one_line(sentence));
      }
    };
    // Told entries come before the conversation's own sentences, so find_if() below quotes the
    // remembered wording first if both tell the fact.
    for (const auto& [id, text] : told) add(text);
    for (const std::string& text : turn.said ? turn.said() : std::vector<std::string>()) add(text);
    // A set, so that two facts found in the same sentence give one line.
    std::set<std::string> lines;
    for (const WithdrawnFact& fact : *facts) {
      const auto found = std::ranges::find_if(
          sentences, [&](const auto& sentence) { return fact.is_told_by(sentence.first); });
      if (found == sentences.end()) continue;
      lines.insert("\n- " + cut_bytes(without_label(found->second), kLongestLine));
      // It may come back.
      std::erase_if(told, [&](const auto& it) { return fact.is_told_by(marks_of(it.second)); });
      // An empty text differs from the replacement's real one, which makes tell_changes() write
      // its line once the snapshot has changed.
      if (fact.corrected_by) told[*fact.corrected_by] = "";
    }
    std::string all;
    for (const std::string& line : lines) all += line;
    return all;
  }

  // After a restart only the conversation knows what the model has been told.
  std::map<std::string, std::string>& know_told(const BeforeTurnCtx& turn,
                                                const MemorySnapshot& snapshot) {
    const bool is_new = !told_;
    if (is_new) told_.emplace();
    // Rebuilt only when there is no record yet. If the conversation can't be searched, the record
    // starts empty, and nothing is reported as changed on a mere guess.
    const auto summary =
        is_new && turn.holds ? summarize_memories(snapshot, kSummary, true) : MemorySummary();
    for (const std::string& id : summary.ids) {
      constexpr std::size_t kSurelyTold = 119;  // what a summary shows of a longer text
      // The ids come from a summary of this same snapshot, so the entry is there. If the beginning
      // of its text is found in the conversation, the whole text counts as told; otherwise the
      // empty text marks it as still to be told.
      const std::string text = one_line(find_entry(snapshot, id)->entry.text);
      (*told_)[id] = turn.holds(first_characters(text, kSurelyTold)) ? text : "";
    }
    // Takes the notes out and leaves an empty map, so each is merged once. They come last because
    // they are newer than what the summary suggests.
    for (auto& [id, text] : std::exchange(noted_.lock()->seen, {})) (*told_)[id] = text;
    return *told_;
  }

  // What isn't any more as the model has been told.
  std::string tell_changes(const BeforeTurnCtx& turn, const MemorySnapshot& snapshot) {
    // Stores the new snapshot and compares the previous one in one step, so an unchanged memory
    // costs no walk through the entries.
    if (std::exchange(compared_, snapshot) == snapshot) return "";
    std::string lines;
    for (auto& [id, told] : know_told(turn, snapshot)) {
      const auto* located = find_entry(snapshot, id);
      // An entry that is gone is skipped here, as removals are the business of tell_withdrawn().
      if (!located || one_line(located->entry.text) == told) continue;
      told = one_line(located->entry.text);
      lines += line_of(located->entry);
    }
    return lines;
  }

  // At most two that fit the new message and weren't told yet.
  std::string remind(const std::string& message, const MemoryView& memory,
                     MemorySnapshot snapshot) {
    // Asks for far more hits than it shows, because told entries, project rules and poor matches
    // are dropped afterwards.
    constexpr std::size_t kHits = 16, kMost = 2;
    const auto terms = terms_of(message);
    if (terms.empty()) return "";
    // The same terms against the same memories would find nothing new.
    if (terms == terms_ && snapshot == seen_) return "";
    std::string query;
    for (const std::string& term : terms) query += term + " ";
    const auto found =
        within(kPatience, [&] { return memory.search_words({.query = query, .limit = kHits}); });
    // Returns before terms_ and seen_ are set, so a search that took too long is tried again even
    // if the next message has the same terms.
    if (!found) return "";
    terms_ = terms;
    seen_ = std::move(snapshot);
    std::string text;
    std::size_t count = 0;
    for (const MemorySearchHit& hit : found->hits) {
      if (count == kMost) break;
      const MemoryEntry& entry = hit.entry;
      // Uses seen_ because the snapshot has been moved into it.
      if (told_->contains(entry.id) || entry.is_project_rule() || !fits(entry, terms, seen_))
        continue;
      (*told_)[entry.id] = one_line(entry.text);
      ++count;
      text += line_of(entry);
    }
    return text;
  }

  MemoryEngine& engine_;
  const Tells tells_;
  const EngineSettings* config_ = nullptr;  // of the session, as they are now
  MemoryRoots roots_;
  std::string session_id_, turn_id_;
  std::optional<bool> knows_nothing_;  // the model; unknown before the first turn
  // Entries that the model has read, as they were then; unknown after a restart.
  std::optional<std::map<std::string, std::string>> told_;
  // Shared by tool calls and turns, hence behind the lock. Only withdrawn_until goes into the
  // saved state; seen is lost with a restart.
  struct Noted {
    std::map<std::string, std::string> seen;  // what tools have shown of them since the last turn
    std::uint64_t withdrawn_until = 0;        // what was withdrawn by then it knows
  };
  Guarded<Noted> noted_;
  MemorySnapshot compared_;  // what it was told was compared with these
  // Terms of the last message that was introduced or searched for. Together with seen_ they let
  // remind() skip a repeated search.
  std::vector<std::string> terms_;
  MemorySnapshot seen_;
};

}  // namespace

// Builds the text from a summary of the snapshot and up to four search hits for the message. The
// ids name all entries shown, so that the caller can record them as told. A blank message skips
// the search, and a search that is too slow costs only the recalled part.
MemoryIntroduction introduce_memories(const MemoryView& memory, const MemorySnapshot& snapshot,
                                      const std::string& message, const MemoryReader& reader) {
  constexpr std::size_t kHits = 4, kLongest = 160;
  const MemorySummary summary = summarize_memories(snapshot, kSummary, reader.knows_project_rules);
  MemoryIntroduction introduction;
  introduction.ids.insert(summary.ids.begin(), summary.ids.end());

  std::string recalled;
  if (!is_blank(message)) {
    const auto found =
        within(kPatience, [&] { return memory.search({.query = message, .limit = kHits}); });
    if (!found) {
      log_warning("memory",
                  fill_in("A prompt has waited {} s for the search of memories, and goes on "
                          "without it. The embedding service may be slow.",
                          kPatience / std::chrono::seconds(1)));
    }
    for (const auto& hit : found.value_or(MemorySearchResponse()).hits) {
      if (reader.knows_project_rules && hit.entry.is_project_rule()) continue;
      // The insertion fails for an entry that the summary already shows, which keeps it from
      // appearing twice.
      if (!introduction.ids.insert(hit.entry.id).second) continue;
      recalled += label_of(hit.entry) + hit.entry.title + ": " +
                  cut_characters(one_line(hit.entry.text), kLongest) + "\n";
    }
  }
  // With nothing to show and a reader who doesn't hear of tools, the text stays empty, without
  // even the heading.
  if (summary.empty() && recalled.empty() && !reader.hears_of_tools) return introduction;
  std::string& text = introduction.text;
  text = std::string(kHeading) + std::string(kIntroduction);
  if (!summary.empty()) text += "\n" + std::string(trim_end(summary.text)) + "\n";
  if (!recalled.empty()) {
    text += "\n" + std::string(kRecalled) + "\n" + introduce_project(recalled) + recalled;
  }
  return introduction;
}

std::shared_ptr<KernelExtension> memory_extension(MemoryEngine& engine) {
  return std::make_shared<MemoryExtension>(engine, MemoryExtension::Tells::everything);
}

// For conversations that got their introduction elsewhere: it reports withdrawals, changes and
// fitting entries, but adds no tools.
std::shared_ptr<KernelExtension> memory_news(MemoryEngine& engine) {
  return std::make_shared<MemoryExtension>(engine, MemoryExtension::Tells::news);
}

}  // namespace brask
