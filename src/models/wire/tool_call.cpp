/*
 * Turns what a model wrote as a tool call into one that can be run or that carries a refusal, and
 * mends conversation items so that they can be sent. extract_tool_call makes its checks in a fixed
 * order, and the first that fails words the refusal, with fault_in telling where the JSON breaks.
 * It leaves the name as it came; shown_tool_name and make_calls_sendable change names for the
 * conversation.
 */
#include "models/wire/tool_call.h"

#include "base/crypto/random.h"
#include "base/json/json_or_null.h"
#include "base/text/fill_in.h"
#include "base/text/first_bytes.h"
#include "base/text/letters.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"

namespace brask {

bool is_json_object(std::string_view text) { return json_or_null(text).object() != nullptr; }

namespace {

// A chat is kept in files that hold the arguments a few levels further in, and can be read again
// only up to kMostJsonLevels.
constexpr int kMostLevels = 100;

constexpr std::size_t kShownInFault = 80;

// Counts open brackets without parsing, and ignores those inside strings. 100 levels pass, the
// 101st does not.
bool is_too_deep(std::string_view json) {
  int level = 0;
  bool is_in_text = false;
  for (std::size_t at = 0; at < json.size(); ++at) {
    const char c = json[at];
    if (is_in_text && c == '\\') {
      // Skips the escaped character, so that \" doesn't end the string.
      ++at;
    } else if (c == '"') {
      is_in_text = !is_in_text;
    } else if (!is_in_text) {
      level += c == '{' || c == '[' ? 1 : c == '}' || c == ']' ? -1 : 0;
      if (level > kMostLevels) return true;
    }
  }
  return false;
}

// Why nobody can read them, and where, for the model: in its conversation "{}" stands in their
// place.
std::string fault_in(std::string_view arguments) try {
  const Json read = parse_json(arguments);
  const auto text = read.text();
  // Arguments may be encoded twice, as a JSON string that holds JSON. The fault is then looked for
  // in the inner text, which is shorter each time, so this ends.
  if (text && !is_json_object(*text)) return fault_in(*text);
  return fill_in(": `{}` is none", shortened(arguments, kShownInFault));
} catch (const JsonError& error) {
  std::size_t line = 0;
  for (std::size_t i = 1; i < error.line; ++i) line = arguments.find('\n', line) + 1;
  // Shows the last bytes before the fault, so the model can find the place in a long text.
  const auto before = last_bytes(arguments.substr(0, line + error.column - 1), kShownInFault);
  return fill_in(": {}, behind `{}`", error.what(), before);
}

}  // namespace

std::string arguments_in(const Json& call) {
  // Text is given as it is, not quoted again; an object is written out as JSON.
  const Json& arguments = call["arguments"];
  if (arguments.is_null()) return "";
  return arguments.text() ? std::string(*arguments.text()) : write_json(arguments);
}

ExtractedToolCall extract_tool_call(std::string_view id, std::string_view name,
                                    std::string_view arguments, const ModelReply& reply,
                                    bool is_part) {
  // Checked before the arguments, because a part of a call can happen to be valid JSON and must
  // not run all the same.
  const bool cut = is_part || reply.truncated || reply.refusal;
  ExtractedToolCall call{is_blank(id) ? "call_" + new_hex_id() : std::string(id),
                         std::string(name),
                         std::string(arguments),
                         {}};
  // Some services say nothing where a tool takes nothing.
  if (!cut && (is_blank(arguments) || trim(arguments) == "null")) call.arguments = "{}";
  if (reply.truncated) {
    const std::uint64_t tokens = reply.usage ? reply.usage->output_tokens : 0;
    call.refusal = "the answer ended at its limit" +
                   (tokens > 0 ? " of " + std::to_string(tokens) + " tokens" : std::string()) +
                   ", in the middle of a tool call, which was not run. Write long files in parts";
  } else if (cut) {
    call.refusal = "the tool call was truncated or refused; it was not run";
  } else if (!is_json_object(call.arguments)) {
    call.refusal =
        "missing or malformed tool arguments: expected a complete JSON object; the tool was not "
        "run" +
        fault_in(arguments);
  } else if (is_too_deep(arguments)) {
    call.refusal = "the tool arguments have more than " + std::to_string(kMostLevels) +
                   " levels within each other; the tool was not run";
    // Replaced before the id and the name are looked at, so a call that lacks those as well
    // doesn't keep the deep arguments either.
    call.arguments = "{}";
  } else if (is_blank(id)) {
    // The id made above exists so that this refusal can be assigned to a call; the call itself
    // still doesn't run.
    call.refusal = "missing tool call ID; the tool was not run";
  } else if (is_blank(name)) {
    call.refusal = "missing tool name; the tool was not run";
  }
  return call;
}

std::string shown_tool_name(std::string_view name) {
  constexpr std::size_t kLongest = 64;
  if (is_blank(name)) return "tool";
  // Cut first, then cleaned: "fs.read file" becomes "fs_read_file", and the length stays the same.
  std::string shown(name.substr(0, kLongest));
  for (char& c : shown) {
    if (!is_letter_or_digit(c) && c != '-') c = '_';
  }
  return shown;
}

// Looks in the places where the formats keep calls: the item itself, "tool_calls", "parts" and
// blocks of "content". An item without one of these lists is left alone there.
void make_calls_sendable(Json& item) {
  const auto settle = [](Json& call) {
    if (const auto name = std::as_const(call)["name"].text()) {
      call.set("name", shown_tool_name(*name));
    }
    const auto arguments = std::as_const(call)["arguments"].text();
    // Only blank text is replaced. Arguments that are told as an object stay as they are.
    if (arguments && is_blank(*arguments)) call.set("arguments", "{}");
  };
  const Json& read = item;
  if (read["type"] == "function_call") settle(item);
  const std::pair<const char*, std::vector<const char*>> kLists[] = {
      {"tool_calls", {"function"}}, {"parts", {"functionCall", "functionResponse"}}};
  for (const auto& [list, members] : kLists) {
    JsonArray* const parts = item.array(list);
    for (std::size_t at = 0; parts && at < parts->size(); ++at) {
      for (const char* name : members) {
        // The member is looked up for reading first, and opened for change only when it is an
        // object.
        if (std::as_const((*parts)[at])[name].object()) settle((*parts)[at].member(name));
      }
    }
  }
  JsonArray* const blocks = item.array("content");
  for (std::size_t at = 0; blocks && at < blocks->size(); ++at) {
    if (std::as_const((*blocks)[at])["type"] == "tool_use") settle((*blocks)[at]);
  }
}

}  // namespace brask
