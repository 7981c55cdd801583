/*
 * Turns stored chats into text that a model can go on from. import_stored_turns() writes them as
 * the engine's history, while conversation_in() only returns them as messages; both take the
 * assistant's side from answer_in(), which joins the summaries of the rounds. The history is built
 * in a draft beside its final place and appears there in one step, so other processes never see
 * half of it.
 */
#include "chat/live/import_stored_turns.h"

#include <algorithm>

#include "agent/history/session_tree.h"
#include "agent/turn/session_meta.h"
#include "base/crypto/random.h"
#include "base/text/fill_in.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "models/wire/wire_items.h"
#include "sessions/store/engine_turns.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

// Takes the first that is there: error, text for the assistant, plain text of the result, the
// result as JSON, and last the bare success flag. Errors are cut at 240, the others at 400.
std::string result_of(const ToolItemData& tool) {
  constexpr std::size_t kMost = 400;
  if (!tool.tool_result) return "(no recorded result)";
  const ToolResultData& result = *tool.tool_result;
  const auto said = [](const auto& text) { return text ? trim(*text) : ""; };
  if (const auto error = said(result.error); !error.empty())
    return "error: " + shortened(error, 240);
  for (const std::string_view text :
       {said(result.result_for_assistant), said(result.result.text())}) {
    if (!text.empty()) return shortened(text, kMost);
  }
  if (!result.result.is_null()) return shortened(write_json(result.result), kMost);
  return result.success ? "ok" : "failed";
}

// Rounds are set apart by a blank line, and those without text leave no gap.
std::string answer_in(const DialogTurnData& turn) {
  std::string answered;
  for (const ModelRoundData& round : turn.model_rounds) {
    const std::string text = summarize_stored_round(round);
    if (!is_blank(text)) answered.append(answered.empty() ? "" : "\n\n").append(text);
  }
  return answered;
}

Json user_message(ProviderKind provider, std::string_view said) {
  return wire_format(provider).user_message({text_part(said)});
}

// Appends up to two entries under the same turn id. A turn with neither words nor an answer adds
// nothing.
void import_turn(SessionTree& tree, const DialogTurnData& turn, ProviderKind provider) {
  const std::string id = engine_turn_id(turn);
  const auto add = [&](Json item, const char* role, const std::string& text,
                       std::optional<FactReceipt> facts) {
    tree.append(WireItem{provider, std::move(item), DisplayHint{role, shortened(text, 120), {}},
                         std::move(facts)},
                id);
  };
  // What UserFacts finds in the message goes along with the entry, so that a later compaction can
  // keep it; when it finds nothing, no receipt is attached.
  if (const std::string said(trim(turn.user_message.content)); !said.empty()) {
    UserFacts facts = UserFacts::in(said);
    add(user_message(provider, said), "user", said,
        facts.empty() ? std::nullopt : std::optional<FactReceipt>(std::move(facts)));
  }
  if (const std::string answered = answer_in(turn); !answered.empty()) {
    add(assistant_message(provider, answered), "assistant", answered, std::nullopt);
  }
}

}  // namespace

bool has_history(const EngineSession& engine_session) {
  std::error_code missing;
  // On failure file_size() returns the greatest value, which is above 0 as well, so the error has
  // to be checked too.
  return fs::file_size(engine_session.history(), missing) > 0 && !missing;
}

std::string summarize_stored_round(const ModelRoundData& round) {
  std::string all;
  const auto add = [&](std::string_view line) {
    if (!line.empty()) all.append(all.empty() ? "" : "\n").append(line);
  };
  for (const TextItemData& text : round.text_items) add(trim(text.content));
  for (const ToolItemData& tool : round.tool_items) {
    add(fill_in("[tool {}] {}", tool.tool_name, result_of(tool)));
  }
  return all;
}

// Blank messages and answers are left out, so two messages of the same role can follow each other.
WireItems conversation_in(const std::vector<DialogTurnData>& turns, ProviderKind provider) {
  WireItems items;
  for (const DialogTurnData& turn : turns) {
    const std::string_view said = trim(turn.user_message.content);
    if (!said.empty()) items.push_back(user_message(provider, said));
    const std::string answered = answer_in(turn);
    if (!answered.empty()) items.push_back(assistant_message(provider, answered));
  }
  return items;
}

void import_stored_turns(const EngineSession& engine_session, const SessionMetadata& metadata,
                         const std::vector<DialogTurnData>& turns, SessionHeader header,
                         ProviderKind provider) {
  const fs::path history = engine_session.history();
  if (turns.empty() || has_history(engine_session)) return;
  // The same directory keeps the draft on the file system of the history, as a hard link requires.
  // The random name keeps processes from writing into each other's drafts.
  const fs::path draft = engine_session.directory() / ("import-" + new_hex_id() + ".jsonl");
  try {
    header.imported_from_legacy_id = metadata.session_id;
    SessionTree tree = SessionTree::open(draft, header);
    SessionMeta counters;
    counters.session_id = engine_session.directory().filename();
    // The counter has to be past each imported turn, and indexes may have gaps: three turns of
    // which the last has index 8 give 9, not 3.
    counters.turn = std::max<std::uint64_t>(metadata.turn_count, turns.size());
    for (const DialogTurnData& turn : turns) {
      import_turn(tree, turn, provider);
      counters.turn = std::max(counters.turn, turn.turn_index + 1);
    }
    // Saved before the history appears, so that whoever finds the history finds its counters as
    // well.
    counters.save(engine_session);
    // Another process may have been faster.
    std::error_code is_there;
    // Unlike a rename, this fails when the name is taken, so it can't replace a history that
    // another process has just written.
    fs::create_hard_link(draft, history, is_there);
    if (is_there && is_there != std::errc::file_exists)
      throw fs::filesystem_error("Can't import the chat", history, is_there);
    // Nobody begins one meanwhile.
    const std::optional<HistoryFile> other =
        is_there ? std::optional<HistoryFile>(history) : std::nullopt;
    // An empty file in the way counts as no history and is replaced by the draft. In the other
    // cases the draft's name goes: either the history is now the same file, or the other one has
    // content and stays.
    if (other && other->size() == 0) {
      fs::rename(draft, history);
    } else {
      fs::remove(draft);
    }
  } catch (...) {
    // With an error code the removal can't throw, which would hide the failure that led here.
    std::error_code ignored;
    fs::remove(draft, ignored);
    throw;
  }
}

}  // namespace brask
