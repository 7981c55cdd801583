#include "agent/turn/written_call.h"

#include "base/json/json_or_null.h"
#include "base/text/trim.h"

namespace brask {

bool is_call_in_words(std::string_view answer, const ToolCatalog& tools) {
  constexpr std::string_view kFence = "```", kMark = "<tool_call>", kMarkEnd = "</tool_call>";
  std::string_view last = trim(answer);
  if (const auto mark = last.rfind(kMark); mark != last.npos) {
    // What stands there differs from model to model.
    return last.ends_with(kMarkEnd) || last.find(kMarkEnd, mark) == last.npos;
  }
  if (last.ends_with(kFence)) {
    last.remove_suffix(kFence.size());
    const auto fence = last.rfind(kFence);
    const auto begin = fence == last.npos ? fence : last.find('\n', fence);
    if (begin == last.npos) return false;
    last = last.substr(begin);
  }
  const Json call = json_or_null(trim(last));
  const bool has_arguments = call["arguments"].object() || call["parameters"].object();
  return has_arguments && tools.find(call["name"].text().value_or(""));
}

}  // namespace brask
