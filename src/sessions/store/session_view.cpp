/*
 * Turns the stored turns of a session into what a window shows. view_window takes the complete
 * list, draws the catalog and the count of compactions from all of it, and only then moves the
 * selected range out. The catalog and the header are plain JSON, made without touching any file.
 */
#include "sessions/store/session_view.h"

#include <algorithm>
#include <set>

#include "base/crypto/hash.h"
#include "base/json/first_member.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "sessions/store/compaction_cards.h"

namespace brask {

namespace {

// Positions in the list of turns, with end not included. The default is the empty range at 0.
struct Range {
  std::size_t begin = 0;
  std::size_t end = 0;
};

Range select(const LastTurns& last, const std::vector<DialogTurnData>& turns) {
  // Of 5 turns a count of 2 gives 3 to 5. A count above the size has to be caught here, as the
  // unsigned subtraction below would wrap around.
  const bool all = last.count == 0 || last.count > turns.size();
  return {all ? 0 : turns.size() - last.count, turns.size()};
}

Range select(const TurnsAround& around, const std::vector<DialogTurnData>& turns) {
  const auto found = std::ranges::find(turns, around.turn_index, &DialogTurnData::turn_index);
  if (found == turns.end()) return {};
  const auto at = static_cast<std::size_t>(found - turns.begin());
  // The stored index may differ from the position. With indices 0, 2, 5 and 7, asking for 5 with 1
  // before and 9 after gives at = 2 and behind = 1, hence positions 1 to 4. Both sides are capped
  // before the arithmetic, so it can't wrap around.
  const std::size_t behind = turns.size() - at - 1;
  return {at - std::min<std::uint64_t>(around.before, at),
          at + 1 + std::min<std::uint64_t>(around.after, behind)};
}

}  // namespace

Compactions compactions_of(const DialogTurnData& turn) {
  const bool by_user = turn.kind == DialogTurnKind::manual_compaction;
  Compactions compactions;
  std::set<std::string_view> counted;
  bool has_card = false;
  for (const auto& round : turn.model_rounds) {
    for (const auto& tool : round.tool_items) {
      if (!is_compaction_card(tool)) continue;
      has_card = true;
      if (!tool.tool_result || !tool.tool_result->success) continue;
      const Json& result = tool.tool_result->result;
      // Only an explicit false rules a card out; a result without these members counts. The
      // insertion comes last, so a card that is passed over doesn't use up its id for a later one
      // that was applied.
      if (result["applied"].boolean() == false || result["has_summary"].boolean() == false ||
          !counted.insert(tool.id).second) {
        continue;
      }
      const bool manual = by_user || tool.tool_call.input["trigger"].text() == "manual";
      ++(manual ? compactions.manual : compactions.automatic);
    }
  }
  // A completed turn of this kind without any card counts as one compaction. A card that failed
  // has set has_card already, so it isn't made up for here.
  if (by_user && !has_card && turn.status == TurnStatus::completed) compactions.manual = 1;
  return compactions;
}

SessionViewWindow view_window(SessionMetadata metadata, std::vector<DialogTurnData> turns,
                              const TurnSelection& selection) {
  // The catalog is built before the metadata is moved away, because it needs the session id.
  SessionViewWindow window{.catalog = build_turn_catalog(metadata.session_id, turns)};
  window.metadata = std::move(metadata);
  for (const DialogTurnData& turn : turns) {
    const Compactions compactions = compactions_of(turn);
    window.compaction_count += compactions.manual + compactions.automatic;
  }
  // From here on the selected turns are moved out of the list, so whatever reads all of them has
  // to be done before.
  const Range range = std::visit([&](const auto& it) { return select(it, turns); }, selection);
  window.start = range.begin;
  const auto begin = std::make_move_iterator(turns.begin());
  window.turns.assign(begin + static_cast<std::ptrdiff_t>(range.begin),
                      begin + static_cast<std::ptrdiff_t>(range.end));
  return window;
}

Json build_turn_catalog(std::string_view session_id, const std::vector<DialogTurnData>& turns) {
  constexpr std::size_t kPreview = 320;
  JsonArray entries;
  for (const DialogTurnData& turn : turns) {
    // Trimmed first, so that blanks around the text neither use up the preview nor make it count
    // as truncated.
    const std::string_view said = trim(turn.user_message.content);
    const std::string_view preview = first_characters(said, kPreview);
    entries.push_back({{"ordinal", entries.size()},
                       {"storageTurnIndex", turn.turn_index},
                       {"turnId", turn.turn_id},
                       {"preview", preview},
                       {"previewTruncated", preview.size() < said.size()},
                       {"timestamp", turn.timestamp},
                       {"status", to_word(turn.status)}});
  }
  // Two turns of session "abc" that end with "t2" give "abc:2:t2". Status and text aren't part of
  // it, so a turn that merely goes on keeps the revision.
  const std::string state = std::string(session_id) + ":" + std::to_string(turns.size()) + ":" +
                            (turns.empty() ? "" : turns.back().turn_id);
  return {{"schemaVersion", 1},
          {"sessionId", session_id},
          {"revision", fnv1a_hex(state)},
          {"totalTurnCount", turns.size()},
          {"complete", true},
          {"entries", std::move(entries)}};
}

Json session_view_header(const SessionMetadata& session, std::uint64_t turn_count) {
  // Has to outlive the statement below, which may bind a reference to it when the session has no
  // custom metadata.
  static const Json none;
  const Json& custom = session.custom_metadata ? *session.custom_metadata : none;
  const Json& preset = first_member(custom, {"reasoningPreset", "reasoning_preset"});
  return {{"sessionId", session.session_id},
          {"sessionName", session.session_name},
          {"agentType", session.agent_type},
          {"modelName", is_blank(session.model_name) ? Json() : Json(session.model_name)},
          {"reasoningPreset", trimmed_text(preset)},
          {"lastUserDialogAgentType", session.last_user_dialog_agent_type},
          {"lastSubmittedAgentType", session.last_submitted_agent_type},
          {"state", "Idle"},
          {"turnCount", std::max<std::uint64_t>(session.turn_count, turn_count)},
          {"createdAt", session.created_at / 1000}};
}

}  // namespace brask
