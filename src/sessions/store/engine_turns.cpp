/*
 * Makes turns in the application's form out of the engine's history. TurnReader takes the entries
 * of the active branch one after another and gathers texts, thoughts and calls into rounds;
 * read_engine_turns and ended_engine_turns then join the receipts and settle what was interrupted.
 * The other functions look for turns in the branch, move its end back, complete a turn that was
 * stored in part, and copy a branch for another session. They work on the active branch, so a
 * switch of branches changes what they give.
 */
#include "sessions/store/engine_turns.h"

#include <algorithm>

#include "agent/history/common_items.h"
#include "agent/history/convert_items.h"
#include "agent/history/session_tree.h"
#include "agent/history/unfinished_answer.h"
#include "agent/history/user_words.h"
#include "agent/turn/turn_lock.h"
#include "base/files/copy_file.h"
#include "base/files/replace_file.h"
#include "base/json/elements.h"
#include "base/log/log.h"
#include "base/text/joined.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "models/wire/wire_items.h"
#include "sessions/store/turn_repair.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// What the user has said stands behind what extensions have told the model with it, as paragraphs
// of one text or in parts of their own. The hint shows how it begins.
std::string said_in(const Json& message, const DisplayHint& hint) {
  // Each paragraph, the first one as well, gets a blank line before it, so that the preview
  // matches only where a paragraph begins. With the parts "Remember: tabs" and "Compare a and b"
  // and the preview "Compare a", the text from the second part on remains.
  std::string all = "\n\n" + text_or(message["content"]);
  for (const Json& part : elements(message["content"])) {
    if (part["type"] == "input_text") all += "\n\n" + text_or(part["text"]);
  }
  // An empty preview matches at 0, and a preview that isn't found gives 0 too: in both cases the
  // whole text is kept.
  const std::size_t begin = all.find("\n\n" + hint.preview.value_or(""));
  return std::string(trim(std::string_view(all).substr(begin == all.npos ? 0 : begin)));
}

// What a model has thought, as each kind of service writes it.
std::string thoughts_in(const Json& wire) {
  std::string thoughts = text_or(wire["reasoning_content"]);
  for (const Json& part : elements(wire["content"])) {
    if (part["type"] == "thinking") thoughts += text_or(part["thinking"]);
  }
  for (const Json& part : elements(wire["parts"])) {
    // Ordinary text stands under the same key in such parts, so the flag has to decide.
    if (part["thought"] == true) thoughts += text_or(part["text"]);
  }
  if (wire["type"] == "reasoning") {
    for (const Json& part : elements(wire["summary"])) thoughts += text_or(part["text"]);
  }
  return thoughts;
}

// Works on the last turn in turns_: an entry with the same turn id adds to it, another id begins a
// new turn. Entries must therefore come in the order of the branch. An id that returns after a
// different turn would begin a second turn of that id.
class TurnReader {
 public:
  explicit TurnReader(const std::string& session_id) : session_id_(session_id) {}

  void take(const SessionEntry& entry) {
    // Looked at before the turn id, since these count without one too. The mode is copied when a
    // turn begins and the model when a round begins, so a switch in the middle applies from the
    // next turn or round on.
    if (const auto* model = entry.kind.as<ModelSwitch>()) model_ = model->model_id;
    if (const auto* mode = entry.kind.as<ModeSwitch>()) mode_ = mode->to_preset;
    if (const auto* header = entry.kind.as<SessionHeader>()) mode_ = header->preset_id;
    if (!entry.turn_id) return;
    const auto* item = entry.kind.as<WireItem>();
    if (!item) {
      // One that the user has asked for is a turn of its own.
      const bool is_new = turns_.empty() || turns_.back().turn_id != *entry.turn_id;
      // A compaction within a turn that is already the last one adds nothing here; only one with
      // an id of its own becomes a turn.
      if (entry.kind.as<CompactionCut>() && is_new) {
        begin(entry);
        turns_.back().kind = DialogTurnKind::manual_compaction;
        turns_.back().user_message.content = "/compact";
        turns_.back().end_time = entry.timestamp_ms;
      }
      return;
    }
    if (turns_.empty() || turns_.back().turn_id != *entry.turn_id) begin(entry);
    turns_.back().end_time = entry.timestamp_ms;
    const DisplayHint hint = item->display_hint.value_or(DisplayHint());
    // What follows in the same turn are remarks of the program, or what was said meanwhile.
    if (const auto words = has_said_ ? words_of_user(*item) : std::nullopt) {
      // The first message of a turn doesn't come this way, as has_said_ is still false then. It
      // becomes the user message in the loop below.
      add_words(words->text, entry);
    }
    // Read from the item as the service wrote it, and before its other parts. With a thought and a
    // text in one reply, the thought gets the place 0 and the text 1.
    if (const std::string thoughts = thoughts_in(item->wire); !is_blank(thoughts)) {
      ModelRoundData& round = round_of(entry);
      round.thinking_items.push_back({.id = entry.id + "_thinking",
                                      .content = thoughts,
                                      .is_collapsed = true,
                                      .timestamp = entry.timestamp_ms,
                                      .order_index = next_place(round),
                                      .status = "completed"});
    }
    // Bringing each service's item into one form lets the other `take` know only that form. One
    // item may give several parts, which all share the entry's id and time.
    for (const Json& part :
         convert_items({item->wire}, item->provider, ProviderKind::openai_responses)) {
      take(part, entry, hint);
    }
  }

  std::vector<EngineTurn> turns() && { return std::move(turns_); }

 private:
  // The turn is in progress until a caller settles it. Its index is its place among the turns
  // read, not the one under which it may be stored.
  void begin(const SessionEntry& entry) {
    DialogTurnData turn{.turn_id = *entry.turn_id,
                        .turn_index = turns_.size(),
                        .session_id = session_id_,
                        .timestamp = entry.timestamp_ms,
                        .agent_type = mode_,
                        .start_time = entry.timestamp_ms,
                        .status = TurnStatus::inprogress};
    turn.user_message.id = turn.turn_id + "_input";
    turn.user_message.timestamp = entry.timestamp_ms;
    turns_.push_back({std::move(turn)});
    // has_answered_ needs no reset: a turn without rounds gets a new one from round_of in any
    // case, and that clears the flag.
    has_said_ = false;
  }

  // Between the answers before and after it. A model that edits its conversation says all that was
  // said before once more.
  void add_words(const std::string& said, const SessionEntry& entry) {
    // The last condition drops a repetition of the message with which the turn began.
    if (said.empty() || mode_ == "corvale" || said == turns_.back().user_message.content) return;
    // Makes the words open a new round. add_text clears the flag again through round_of, so the
    // answer that follows joins the words in that round.
    has_answered_ = true;
    add_text("> " + joined(split_lines(said), "\n> "), entry);
  }

  void add_text(const std::string& text, const SessionEntry& entry) {
    ModelRoundData& round = round_of(entry);
    round.text_items.push_back({.id = entry.id + "_text",
                                .content = text,
                                .timestamp = entry.timestamp_ms,
                                .order_index = next_place(round),
                                .status = "completed"});
  }

  void take(const Json& item, const SessionEntry& entry, const DisplayHint& hint) {
    EngineTurn& turn = turns_.back();
    const CommonKind kind = kind_of(item);
    // A receipt made from the last words holds only as long as nothing but answers and thoughts
    // follows. A call, a result or a message of the user shows that the turn went on, and takes it
    // away.
    if (kind != CommonKind::assistant && kind != CommonKind::thought) turn.receipt.reset();
    switch (kind) {
      case CommonKind::user:
        // Only the first message is stored as the user's; what comes later in the turn has been
        // dealt with by add_words.
        if (!std::exchange(has_said_, true)) turn.user_message.content = said_in(item, hint);
        break;
      case CommonKind::assistant: {
        const std::string text = text_of_content(item["content"]);
        if (is_blank(text)) break;
        add_text(text, entry);
        turn.receipt = TurnReceipt::of(session_id_, turn.turn_id, {.text = text});
        // The receipt is made while reading, perhaps long after the turn, so the end is taken from
        // the entry.
        turn.receipt->ended_at_ms = entry.timestamp_ms;
        break;
      }
      case CommonKind::call: {
        ModelRoundData& round = round_of(entry);
        const std::string id = text_or(item["call_id"]);
        // The call counts as running until end_call finds a result for it.
        round.tool_items.push_back({.id = id,
                                    .tool_name = text_or(item["name"]),
                                    .tool_call = {.input = arguments_of(item), .id = id},
                                    .start_time = entry.timestamp_ms,
                                    .status = "running",
                                    .order_index = next_place(round)});
        break;
      }
      case CommonKind::result:
        end_call(item, entry, hint);
        break;
      default:
        break;
    }
  }

  // Calls of one reply may stand in entries of their own: a new round begins behind results, and
  // with what the user says.
  ModelRoundData& round_of(const SessionEntry& entry) {
    // The reference that is returned points into this vector and holds only until another round is
    // added.
    auto& rounds = turns_.back().model_rounds;
    // Take two calls in entries of their own, then two results, then an answer: both calls go into
    // round 0, the results set the flag, and the answer opens round 1.
    if (rounds.empty() || has_answered_) {
      has_answered_ = false;
      rounds.push_back({.id = entry.id + "_round",
                        .turn_id = turns_.back().turn_id,
                        .round_index = rounds.size(),
                        .timestamp = entry.timestamp_ms,
                        .start_time = entry.timestamp_ms,
                        .effective_model_name = model_,
                        .status = "completed"});
    }
    rounds.back().end_time = entry.timestamp_ms;
    return rounds.back();
  }

  // Counts all three kinds together, so that the places show the order across them: a text and two
  // calls get 0, 1 and 2. It must be asked before the new item is added.
  static std::uint64_t next_place(const ModelRoundData& round) {
    return round.text_items.size() + round.tool_items.size() + round.thinking_items.size();
  }

  // Some services give no ids, or the same again, so a result belongs to the first call of its tool
  // that waits for one.
  void end_call(const Json& result, const SessionEntry& entry, const DisplayHint& hint) {
    // Set even when no call is found below, since a result ends the round either way.
    has_answered_ = true;
    auto& rounds = turns_.back().model_rounds;
    if (rounds.empty()) return;
    auto& calls = rounds.back().tool_items;
    // Two calls of "Read" that wait get the results "one" and "two" in their order, because the
    // first no longer waits when the second result comes. Without a tool name in the hint, the
    // first waiting call of any tool is taken. Earlier rounds aren't searched.
    const auto call = std::ranges::find_if(calls, [&](const ToolItemData& it) {
      return !it.tool_result && (!hint.tool_name || it.tool_name == *hint.tool_name);
    });
    if (call == calls.end()) return;
    const Json& output = result["output"];
    // The output is either a plain text or a list of parts.
    const std::string text = output.text() ? text_or(output) : text_of_content(output);
    call->tool_result = ToolResultData{.result = text, .success = !hint.failed};
    if (hint.failed) call->tool_result->error = text;
    call->status = hint.failed ? "error" : "completed";
    call->end_time = entry.timestamp_ms;
    // The times are unsigned. If the clock was set back, say from 500 to 400, the smaller value is
    // subtracted and the duration is 0 instead of a huge number.
    call->duration_ms = entry.timestamp_ms - std::min(entry.timestamp_ms, call->start_time);
  }

  const std::string session_id_;
  std::vector<EngineTurn> turns_;
  std::optional<std::string> model_;
  std::optional<std::string> mode_;
  bool has_said_ = false;
  bool has_answered_ = false;  // the last round is over
};

// With `only`, entries without a turn id are still read, because they may carry the model and the
// mode for the turn that is wanted. `left` is read behind the whole branch and must have a turn
// id, as the last turn is touched afterwards.
std::vector<EngineTurn> unsettled_turns(const SessionTree& history, const std::string& session_id,
                                        const std::optional<std::string>& only,
                                        const std::optional<SessionEntry>& left = {}) {
  TurnReader reader(session_id);
  for (const SessionEntry* entry : history.active_branch()) {
    if (!only || !entry->turn_id || entry->turn_id == only) reader.take(*entry);
  }
  if (left) reader.take(*left);
  std::vector<EngineTurn> turns = std::move(reader).turns();
  if (left) turns.back().receipt.reset();  // those last words are half an answer
  return turns;
}

}  // namespace

// A blank id with the index 3 gives "legacy_turn_3".
std::string engine_turn_id(const DialogTurnData& turn) {
  return is_blank(turn.turn_id) ? "legacy_turn_" + std::to_string(turn.turn_index) : turn.turn_id;
}

std::vector<EngineTurn> read_engine_turns(const EngineSession& session,
                                          const std::string& session_id) {
  if (!fs::exists(session.history())) return {};
  const SessionTree history = SessionTree::open(session.history(), {});
  const auto left = has_turn(session) ? std::nullopt : left_answer(session, history);
  std::vector<EngineTurn> turns = unsettled_turns(history, session_id, {}, left);
  for (EngineTurn& turn : turns) {
    auto receipt = read_turn_receipt(session, session_id, turn.turn_id);
    // Only the last turn can still be going on, and only without a receipt on disk. That somebody
    // holds the turn lock tells it from one that was interrupted. The lock isn't tried where there
    // is no directory for notes.
    const bool may_go_on = !receipt && &turn == &turns.back() && fs::exists(session.notes()) &&
                           !try_lock_turns(session);
    // A receipt on disk replaces the one made from the last words. For a turn that may go on, the
    // latter is dropped as well, since those words needn't be the end. Otherwise it stays and
    // tells that the turn was answered.
    if (receipt || may_go_on) turn.receipt = std::move(receipt);
    if (!may_go_on) settle_interrupted_turn(turn, turn.receipt);
  }
  return turns;
}

// Unlike read_engine_turns, this doesn't ask for the lock: each turn is settled, so the caller
// must know that none is running.
std::vector<EngineTurn> ended_engine_turns(const SessionTree& history, const EngineSession& session,
                                           const std::string& session_id,
                                           const std::optional<std::string>& only) {
  std::vector<EngineTurn> turns = unsettled_turns(history, session_id, only);
  for (EngineTurn& turn : turns) {
    if (auto receipt = read_turn_receipt(session, session_id, turn.turn_id)) {
      turn.receipt = std::move(receipt);
    }
    settle_interrupted_turn(turn, turn.receipt);
  }
  return turns;
}

namespace {

// Entries with a turn id that only switch a model or mode, for instance, don't make a turn one in
// which something was said.
bool is_told(const SessionEntry* entry) {
  return entry->turn_id && (entry->kind.as<WireItem>() || entry->kind.as<CompactionCut>());
}

}  // namespace

std::string last_turn_of(const SessionTree& history) {
  const auto branch = history.active_branch();
  const auto last = std::find_if(branch.rbegin(), branch.rend(), is_told);
  return last == branch.rend() ? "" : *(*last)->turn_id;
}

bool knows_turn(const SessionTree& history, const std::string& turn_id) {
  return std::ranges::any_of(history.active_branch(), [&](const SessionEntry* entry) {
    return is_told(entry) && entry->turn_id == turn_id;
  });
}

namespace {

std::string text_of(const ModelRoundData& round) {
  std::string text;
  for (const TextItemData& item : round.text_items) text += item.content;
  return std::string(trim(text));
}

// Whether the stored turn lacks what the model has said at last: it was stored before that.
bool lacks_answer(const DialogTurnData& turn, const EngineTurn& told) {
  // The sizes are compared first: the stored turn has a round, so the told one has one too, and
  // both calls of back() are valid. A stored "They di" doesn't end with "They differ" and lacks
  // it. When the last told round has no text, nothing is lacking.
  return told.model_rounds.size() >= turn.model_rounds.size() &&
         !text_of(turn.model_rounds.back()).ends_with(text_of(told.model_rounds.back()));
}

}  // namespace

// Gives the parent of the first entry that belongs to one of these turns. All that follows it in
// the branch goes too, also turns that aren't in the set. Where that entry is the very first,
// there is no parent and the result is empty as well.
std::optional<std::string> leaf_before(const SessionTree& history,
                                       const std::set<std::string, std::less<>>& gone) {
  for (const SessionEntry* entry : history.active_branch()) {
    if (entry->turn_id && gone.contains(*entry->turn_id)) return entry->parent_id;
  }
  return std::nullopt;
}

// The counts are forgotten before the branch is switched. Stopped in between, the session merely
// has to count anew; the other way round it would keep numbers for a context that it no longer
// has.
void go_on_from(const std::string& leaf, const EngineSession& session) {
  SessionMeta meta = SessionMeta::load(session);
  meta.forget_context();
  meta.save(session);
  SessionTree::open(session.history(), {}).switch_branch(leaf);
}

void take_over(DialogTurnData& turn, const EngineTurn& told) {
  auto& rounds = turn.model_rounds;
  if (!rounds.empty() && !lacks_answer(turn, told)) return;
  // The last one may have been stored in the middle.
  if (!rounds.empty()) rounds.pop_back();
  // Rounds are matched by their number. With two stored and two told, one is left after the pop,
  // and the told round 1 is added behind it. lacks_answer has made sure that there are at least as
  // many told as stored, so the start can't lie behind the end.
  rounds.insert(rounds.end(),
                told.model_rounds.begin() + static_cast<std::ptrdiff_t>(rounds.size()),
                told.model_rounds.end());
  if (!turn.agent_type) turn.agent_type = told.agent_type;
}

namespace {

// The history names files with outputs that were too long for it. `lines` names the copies then.
void copy_outputs(const EngineSession& from, const EngineSession& to, std::string& lines) {
  // The lines are JSON, so the directory is sought in the form in which JSON escapes it. The two
  // sessions must have different output directories: the search goes on from the place just
  // replaced and would find the same path again.
  const std::string old = write_json((from.outputs()).native());
  const std::string place(old.substr(1, old.size() - 2) + "/");  // without the quotes
  const std::string copied = write_json((to.outputs()).native());
  for (std::size_t at = 0; (at = lines.find(place, at)) != lines.npos;) {
    const std::size_t name = at + place.size();
    const std::size_t end = lines.find(".txt", name);
    const fs::path file = end == lines.npos ? "" : lines.substr(name, end + 4 - name);
    // `place` ends with a slash that isn't replaced, and the quotes around `copied` are skipped,
    // so only the directory changes and the file name stays.
    lines.replace(at, place.size() - 1, copied, 1, copied.size() - 2);
    // The path is changed in any case, but only a file directly in the directory is copied. A
    // ".txt" found further on in the text gives a name with a separator or one that doesn't exist.
    if (file.empty() || file.has_parent_path() || !fs::exists(from.outputs() / file)) continue;
    fs::create_directories(to.outputs());
    if (!fs::exists(to.outputs() / file))
      copy_file_like(from.outputs() / file, to.outputs() / file);
  }
}

}  // namespace

void copy_engine_history(const EngineSession& from, const EngineSession& to,
                         const std::vector<std::string>& last_turns) try {
  if (!fs::exists(from.history())) return;
  const SessionTree tree = SessionTree::open(from.history(), {});
  auto branch = tree.active_branch();
  const auto last = std::find_if(branch.rbegin(), branch.rend(), [&](const SessionEntry* entry) {
    return std::find(last_turns.begin(), last_turns.end(), entry->turn_id) != last_turns.end();
  });
  if (last == branch.rend()) return;
  // base() points behind the entry that was found, so that entry stays and only what follows it is
  // cut off.
  branch.erase(last.base(), branch.end());
  std::string lines;
  std::optional<std::string> parent;
  for (const SessionEntry* entry : branch) {
    if (entry->kind.as<CheckpointRef>()) continue;
    SessionEntry copy = *entry;
    // The parents are linked anew because checkpoints are skipped: where B followed a checkpoint
    // and that followed A, B now has A as its parent. The first entry gets none.
    copy.parent_id = std::exchange(parent, entry->id);
    lines += write_entry(copy) + "\n";
  }
  fs::create_directories(to.directory());
  // Must come before the history is written: it changes the paths in `lines`, and the files are
  // there by the time a history names them.
  copy_outputs(from, to, lines);
  replace_file(to.history(), lines);
} catch (const Failure& unreadable) {
  log_warning("sessions", unreadable.what());
}

}  // namespace brask
