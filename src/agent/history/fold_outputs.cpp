/*
 * Swaps long tool outputs for a remark and an excerpt, in place, and adds up what that saves. fold
 * gives zero for an output that it leaves alone, which keeps it out of both sums.
 */
#include "agent/history/fold_outputs.h"

#include <algorithm>
#include <span>

#include "agent/truncate_middle.h"
#include "base/text/utf8.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

// How many characters that has won.
std::size_t fold(Json& output) {
  constexpr std::size_t kWorthFolding = 4000;
  constexpr std::size_t kExcerpt = 1200;
  constexpr std::string_view kMark = "[epistemic-decay:";
  const std::string_view text = output.text().value_or("");
  // A text has at least as many bytes as characters, so this cheap test spares short ones the
  // count.
  if (text.size() < kWorthFolding || text.starts_with(kMark)) return 0;
  const std::size_t characters = count_characters(text);
  if (characters < kWorthFolding) return 0;
  const std::string folded =
      std::string(kMark) + " aged tool output folded from " + std::to_string(characters) +
      " chars; full history preserved in session log]\n" + truncate_middle_smart(text, kExcerpt);
  const std::size_t left = count_characters(folded);
  if (left >= characters) return 0;
  // `text` looks into `output`, so this comes after its last use.
  output = folded;
  return characters - left;
}

}  // namespace

FoldedOutputs fold_aged_tool_outputs(WireItems& items, std::size_t limit) {
  FoldedOutputs all;
  for (Json& item : std::span(items).first(std::min(limit, items.size()))) {
    for (Json* output : tool_outputs_in(item)) {
      const std::size_t won = fold(*output);
      all.outputs += won > 0;
      all.characters += won;
    }
  }
  return all;
}

}  // namespace brask
