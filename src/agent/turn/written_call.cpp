/*
 * Decides from the end of an answer alone whether it is a tool call written as text. Marks are
 * tried first, then a closing code fence is peeled off, and what remains has to parse as JSON that
 * names a tool of the catalog.
 */
#include "agent/turn/written_call.h"

#include "base/json/first_member.h"
#include "base/json/json_or_null.h"
#include "base/text/trim.h"

namespace brask {

namespace {

// What stands between the marks differs from model to model. Somebody who writes about them
// mentions one in the middle of a line.
bool ends_in_marked_call(std::string_view answer, std::string_view mark, std::string_view end) {
  const auto at = answer.rfind(mark);
  if (at == answer.npos) return false;
  const bool begins_line = at == 0 || answer[at - 1] == '\n';
  // Without an end mark, a mark that begins a line still counts, as in a call that was cut short.
  return answer.ends_with(end) || (begins_line && answer.find(end, at) == answer.npos);
}

}  // namespace

bool is_call_in_words(std::string_view answer, const ToolCatalog& tools) {
  constexpr std::string_view kFence = "```";
  std::string_view last = trim(answer);
  if (ends_in_marked_call(last, "<tool_call>", "</tool_call>") ||
      ends_in_marked_call(last, "<function=", "</function>")) {
    return true;
  }
  if (last.ends_with(kFence)) {
    last.remove_suffix(kFence.size());
    const auto fence = last.rfind(kFence);
    // Starts at the line break, which skips a language such as `json` after the opening fence.
    const auto begin = fence == last.npos ? fence : last.find('\n', fence);
    if (begin == last.npos) return false;
    last = last.substr(begin);
  }
  const Json call = json_or_null(trim(last));
  const bool has_arguments = call["arguments"].object() || call["parameters"].object();
  // Without an object of arguments, a bare `name` is too common in JSON to count, so only `tool`
  // is looked at.
  const Json& name = has_arguments ? first_member(call, {"name", "tool"}) : call["tool"];
  return tools.find(name.text().value_or(""));
}

}  // namespace brask
