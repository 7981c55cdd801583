/*
 * Replays stored turns to a client as the chat updates it would have got live. For each turn the
 * user's own words go first, stripped of the blocks that were put before them, and then the texts
 * and tool calls of each round, merged into one order. It keeps no state, and sends nothing for a
 * turn without words or items.
 */
#include "external_agents/corvale/told_history.h"

#include <array>
#include <map>
#include <string_view>
#include <utility>

#include "base/text/trim.h"

namespace brask {

namespace {

// These stand before the user's words, in this order.
constexpr std::array<std::pair<std::string_view, std::string_view>, 3> kOurs{
    {{"<environment>", "</environment>"},
     {"<mcp_servers>", "</mcp_servers>"},
     {"The MCP servers of this session", "are gone."}}};

std::string_view words_of_user(std::string_view text) {
  for (const auto& [begin, end] : kOurs) {
    text = trim(text);
    // The end is looked for even when the text begins otherwise. Both have to fit, so a block that
    // is never closed stays as it is.
    const std::size_t last = text.find(end);
    if (text.starts_with(begin) && last != text.npos) text.remove_prefix(last + end.size());
  }
  return trim(text);
}

acp::ToolCall told(const ToolItemData& item) {
  const Json& input = item.tool_call.input;
  const bool is_command = item.tool_name == "bash";
  // Failed is the starting value: a call without a stored result is told as failed, not as still
  // running.
  acp::ToolCall call{.id = item.id,
                     .title = std::string(input["description"].text().value_or(item.tool_name)),
                     .kind = is_command ? acp::ToolKind::execute : acp::ToolKind::read,
                     .status = acp::ToolStatus::failed,
                     .raw_input = input};
  if (!item.tool_result) return call;
  if (item.tool_result->success) call.status = acp::ToolStatus::completed;
  const std::string output(item.tool_result->result.text().value_or(""));
  call.content = {acp::ToolText{acp::TextContent{output}}};
  call.raw_output = Json{{"output", output}};
  return call;
}

}  // namespace

void tell_history(const CorvaleClient& client, const std::vector<EngineTurn>& turns) {
  for (const EngineTurn& turn : turns) {
    const std::string_view said = words_of_user(turn.user_message.content);
    if (!said.empty())
      client.tell(acp::UserChunk{acp::TextContent{std::string(said)}, turn.turn_id});
    for (const ModelRoundData& round : turn.model_rounds) {
      // Texts and tools are stored as two lists. The map sorts both by order_index, so a text at
      // 0, a tool at 1 and a text at 2 are told in that order.
      std::map<std::uint64_t, acp::Update> items;  // in their order
      for (const auto& text : round.text_items) {
        items.emplace(text.order_index.value_or(0),
                      acp::MessageChunk{acp::TextContent{text.content}});
      }
      for (const auto& tool : round.tool_items)
        items.emplace(tool.order_index.value_or(0), told(tool));
      for (auto& [place, update] : items) client.tell(std::move(update));
    }
  }
}

}  // namespace brask
