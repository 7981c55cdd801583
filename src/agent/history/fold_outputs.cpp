#include "agent/history/fold_outputs.h"

#include <algorithm>
#include <span>

#include "agent/truncate_middle.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

Json* member(Json* value, std::string_view name) {
  JsonObject* members = value ? value->object() : nullptr;
  return members ? members->find(name) : nullptr;
}

std::span<Json> elements(Json* value) {
  JsonArray* all = value ? value->array() : nullptr;
  return all ? std::span<Json>(*all) : std::span<Json>();
}

// Where the item holds results of tools, whatever service it is for.
std::vector<Json*> outputs_of(Json& item) {
  const Json& read = item;
  if (read["type"] == "function_call_output") return {member(&item, "output")};
  if (read["role"] == "tool") return {member(&item, "content")};
  std::vector<Json*> found;
  if (read["role"] != "user") return found;
  for (Json& part : elements(member(&item, "content"))) {
    if (std::as_const(part)["type"] == "tool_result") found.push_back(member(&part, "content"));
  }
  for (Json& part : elements(member(&item, "parts"))) {
    found.push_back(member(member(member(&part, "functionResponse"), "response"), "output"));
  }
  return found;
}

// How many characters that has won.
std::size_t fold(Json& output) {
  constexpr std::size_t kWorthFolding = 4000;
  constexpr std::size_t kExcerpt = 1200;
  constexpr std::string_view kMark = "[epistemic-decay:";
  const std::string_view text = output.text().value_or("");
  if (text.size() < kWorthFolding || text.starts_with(kMark)) return 0;
  const std::size_t characters = count_characters(text);
  if (characters < kWorthFolding) return 0;
  const std::string folded =
      std::string(kMark) + " aged tool output folded from " + std::to_string(characters) +
      " chars; full history preserved in session log]\n" + truncate_middle_smart(text, kExcerpt);
  const std::size_t left = count_characters(folded);
  if (left >= characters) return 0;
  output = folded;
  return characters - left;
}

}  // namespace

FoldedOutputs fold_aged_tool_outputs(WireItems& items, std::size_t limit) {
  FoldedOutputs all;
  for (Json& item : std::span(items).first(std::min(limit, items.size()))) {
    for (Json* output : outputs_of(item)) {
      const std::size_t won = output ? fold(*output) : 0;
      all.outputs += won > 0;
      all.characters += won;
    }
  }
  return all;
}

}  // namespace brask
