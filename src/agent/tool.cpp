/*
 * Holds the parts of the tool interface that need no particular tool: the prefixes of error texts,
 * the warning about a file that can't be kept, and the default lines that describe a tool or a
 * call.
 */
#include "agent/tool.h"

#include "base/json/record_code.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

template struct RecordCode<UserQuestionItem>;
template struct RecordCode<UserQuestionResponse>;

std::string ToolError::prefix(Kind kind) {
  switch (kind) {
    case Kind::invalid_arguments:
      return "invalid tool arguments: ";
    case Kind::permission_denied:
      return "permission denied: ";
    case Kind::failed:
      return "";
  }
  return "";
}

std::string lost_for_good(const std::string& path, const std::exception& why) {
  return fill_in("There is no way to keep {}, which will never come back: {}", path, why.what());
}

std::string KernelTool::short_description() const {
  const std::string whole = description();
  std::string_view line(whole);
  // Without a line break, find gives npos, and substr keeps the whole text.
  line = line.substr(0, line.find('\n'));
  if (line.ends_with('\r')) line.remove_suffix(1);
  return std::string(first_characters(line, 140));
}

std::string KernelTool::display_description(const Json& arguments) const {
  const auto text = arguments["description"].text();
  // A missing or blank description falls back to the tool's name.
  return text && !is_blank(*text) ? std::string(trim(*text)) : name();
}

}  // namespace brask
