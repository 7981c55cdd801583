/*
 * Flattens a window of turns into one list of nodes and marks those that match a search. The
 * handler loads the window, folds the query once and hands each turn to build_session_trajectory
 * with a running ordinal. That puts the user's message first, then each model round directly
 * followed by its tool calls. Matching only marks nodes and never drops them, so the list has the
 * same length with or without a query. The views and pointers used on the way refer to the window
 * and the query, which have to outlive the building of the nodes.
 */
#include "chat/continuity/trajectory.h"

#include <algorithm>

#include "base/json/first_member.h"
#include "base/text/composed.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "sessions/store/session_turns.h"

namespace brask {

namespace {

// Only the text is folded here, so the query must come folded already: "Error" as a query would
// miss even the text "Error". An empty query finds nothing; without that check it would match
// every text, as an empty string is found at position 0.
struct Search {
  std::string_view query;

  bool finds(std::string_view text) const {
    return !query.empty() && folded(text).find(query) != std::string::npos;
  }
};

std::string_view preview(std::string_view text) { return first_characters(text, 160); }

// What a request to the model is remembered by: an item with the text that is looked for, else the
// first that says something.
struct Focus {
  // Both point into the round and are null when it has neither a usable text nor any thinking.
  // They must not be kept longer than the turn.
  const std::string* id = nullptr;
  const std::string* content = nullptr;
  bool is_found = false;
};

// Hits go before readable text, and answers before thinking. With the texts "" and "Done" and the
// thinking "plan", the query "plan" gives the thinking item as found, while the query "x" falls
// back to "Done". The last resort is the first thinking item, even if it is blank.
Focus focus_of(const ModelRoundData& round, const Search& search) {
  for (const TextItemData& it : round.text_items) {
    if (search.finds(it.content)) return {&it.id, &it.content, true};
  }
  for (const ThinkingItemData& it : round.thinking_items) {
    if (search.finds(it.content)) return {&it.id, &it.content, true};
  }
  for (const TextItemData& it : round.text_items) {
    if (!is_blank(it.content)) return {&it.id, &it.content};
  }
  if (round.thinking_items.empty()) return {};
  return {&round.thinking_items[0].id, &round.thinking_items[0].content};
}

// Gives the first place that matches, in the order name, parameters, result, so a tool whose name
// and result both match reports "name". The result is turned into text only if the cheaper places
// have failed.
std::optional<std::string> place_in(const ToolItemData& tool, const Search& search) {
  if (search.finds(tool.tool_name)) return "name";
  if (search.finds(write_json(tool.tool_call.input))) return "parameters";
  if (!tool.tool_result) return std::nullopt;
  const ToolResultData& result = *tool.tool_result;
  // The spaces keep the end of one part from joining the start of the next into a word that
  // neither holds.
  const std::string text = write_json(result.result) + " " +
                           result.result_for_assistant.value_or("") + " " +
                           result.error.value_or("");
  return search.finds(text) ? std::optional("result") : std::nullopt;
}

}  // namespace

JsonArray build_session_trajectory(const DialogTurnData& turn, std::uint64_t ordinal,
                                   std::string_view query) {
  const Search search{query};
  const auto if_found = [](bool found) { return found ? Json("content") : Json(); };
  const UserMessageData& message = turn.user_message;
  const bool is_found = search.finds(message.content);
  JsonArray nodes = {{{"id", message.id},
                      {"turnId", turn.turn_id},
                      {"turnOrdinal", ordinal},
                      {"kind", "user"},
                      {"roundId", nullptr},
                      {"focusItemId", nullptr},
                      {"label", ""},
                      {"preview", preview(message.content)},
                      {"status", "completed"},
                      {"timestamp", message.timestamp},
                      {"durationMs", nullptr},
                      {"matched", is_found},
                      {"matchField", if_found(is_found)}}};
  for (const ModelRoundData& round : turn.model_rounds) {
    const Focus focus = focus_of(round, search);
    const std::string model = round.effective_model_name.value_or("");
    // A round can be matched with a null "matchField": that happens when only the model's name
    // holds the query, since the field speaks of the focused item alone.
    nodes.push_back({{"id", round.id},
                     {"turnId", turn.turn_id},
                     {"turnOrdinal", ordinal},
                     {"kind", "model"},
                     {"roundId", round.id},
                     {"focusItemId", focus.id ? Json(*focus.id) : Json()},
                     {"label", model},
                     {"preview", focus.content ? preview(*focus.content) : ""},
                     {"status", round.status},
                     {"timestamp", round.start_time},
                     {"durationMs", round.duration_ms},
                     {"matched", focus.is_found || search.finds(model)},
                     {"matchField", if_found(focus.is_found)}});
    for (const ToolItemData& tool : round.tool_items) {
      const auto place = place_in(tool, search);
      // The tool's own duration wins, and the result's stands in only when the tool has none. 120
      // ms on the tool and 90 on the result give 120; without the first, 90.
      const auto duration =
          tool.duration_ms || !tool.tool_result ? tool.duration_ms : tool.tool_result->duration_ms;
      nodes.push_back({{"id", tool.id},
                       {"turnId", turn.turn_id},
                       {"turnOrdinal", ordinal},
                       {"kind", "tool"},
                       {"roundId", round.id},
                       {"focusItemId", tool.id},
                       {"label", tool.tool_name},
                       {"preview", ""},
                       {"status", tool.status.value_or("completed")},
                       {"timestamp", tool.start_time},
                       {"durationMs", duration},
                       {"matched", place.has_value()},
                       {"matchField", place}});
    }
  }
  return nodes;
}

void add_trajectory_commands(Router& router, SessionTurns& turns) {
  router.add("load_session_trajectory", [&](Call& call) -> Json {
    const std::string id = call.deciding_text("sessionId", "session_id");
    const Json& request = call.params();
    const bool only_catalog =
        first_boolean(request, {"catalogOnly", "catalog_only"}).value_or(false);
    // Without "after" it is 8; 0 becomes 1 and 40 becomes 16. The lower bound also matters for
    // `count - 1` below, which would wrap around at 0.
    const std::uint64_t count =
        std::clamp<std::uint64_t>(first_natural(request, {"after"}).value_or(8), 1, 16);
    // The count includes the target turn itself, so the usual 8 asks for 7 turns after it.
    const TurnsAround wanted{.turn_index = first_natural(request, {"targetStorageTurnIndex",
                                                                   "target_storage_turn_index"})
                                               .value_or(0),
                             .after = count - 1};
    // If there is no window to load, an empty one is built in its place, so the answers below can
    // still carry a catalog.
    const SessionViewWindow window = turns.load_window(id, SessionScope::of(call), wanted)
                                         .value_or(view_window({.session_id = id}, {}, wanted));
    // Comes before the check for turns, so a request for the catalog alone gets "catalog" even
    // when the window is empty.
    if (only_catalog) return {{"status", "catalog"}, {"catalog", window.catalog}};
    if (window.turns.empty()) return {{"status", "not-found"}, {"catalog", window.catalog}};

    // Kept in a local because the search holds just a view of it.
    const std::string query = folded(trim(request["query"].text().value_or("")));
    JsonArray nodes;
    // Counts on from the start of the window and ends one past the last turn: a start of 5 and
    // three turns give 5, 6 and 7, and 8 as the exclusive end.
    std::uint64_t ordinal = window.start;
    for (const DialogTurnData& turn : window.turns) {
      std::ranges::move(build_session_trajectory(turn, ordinal++, query),
                        std::back_inserter(nodes));
    }
    // The offset counts nodes, not turns, so it can begin in the middle of a turn. It is capped at
    // the size to keep the erase in range: 50 with 12 nodes leaves an empty list, still with the
    // status "ready".
    const std::uint64_t skipped = std::min<std::uint64_t>(
        first_natural(request, {"nodeOffset", "node_offset"}).value_or(0), nodes.size());
    nodes.erase(nodes.begin(), nodes.begin() + static_cast<std::ptrdiff_t>(skipped));
    return {{"status", "ready"},
            {"catalogRevision", window.catalog["revision"]},
            {"startOrdinal", window.start},
            {"endOrdinalExclusive", ordinal},
            {"totalTurnCount", window.catalog["totalTurnCount"]},
            {"turnCatalog", window.catalog},
            {"nodes", std::move(nodes)},
            {"nextNodeOffset", nullptr}};
  });
}

}  // namespace brask
