#include "agent/history/find_cut.h"

#include <map>

#include "agent/history/context_size.h"

namespace brask {

namespace {

const JsonArray& elements(const Json& value) {
  static const JsonArray kNone;
  return value.array() ? *value.array() : kNone;
}

// What an item has to do with calls of tools, whatever service it is for.
struct ToolCalls {
  std::vector<std::string> made;
  std::vector<std::string> answered;

  explicit ToolCalls(const Json& item) {
    if (item["type"] == "function_call") add(made, item["call_id"]);
    if (item["type"] == "function_call_output") add(answered, item["call_id"]);
    if (item["role"] == "tool") add(answered, item["tool_call_id"]);
    for (const Json& call : elements(item["tool_calls"])) add(made, call["id"]);
    for (const Json& part : elements(item["content"])) {
      if (part["type"] == "tool_use") add(made, part["id"]);
      if (part["type"] == "tool_result") add(answered, part["tool_use_id"]);
    }
    for (const Json& part : elements(item["parts"])) {
      add_named(made, part["functionCall"]);
      add_named(answered, part["functionResponse"]);
    }
  }

 private:
  static void add(std::vector<std::string>& ids, const Json& id) {
    if (const auto text = id.text()) ids.emplace_back(*text);
  }
  // Not every service gives its calls an id.
  static void add_named(std::vector<std::string>& ids, const Json& call) {
    if (call.object()) add(ids, call["id"].text() ? call["id"] : call["name"]);
  }
};

bool is_of_model(const Json& item) {
  return item["role"] == "assistant" || item["role"] == "model" ||
         item["type"] == "function_call" || item["type"] == "reasoning";
}

}  // namespace

std::optional<std::size_t> find_cut(const ModelContext& context, ProviderKind kind,
                                    std::uint64_t keep_tokens) {
  const WireItems& items = context.items;
  const std::size_t begin = context.summary ? 1 : 0;
  std::map<std::string, int> unmatched;  // results from here on, without their calls
  std::uint64_t kept = 0;
  std::optional<std::size_t> cut;
  bool only_user = true;  // so far
  for (std::size_t i = items.size(); i-- > begin;) {
    const Json& item = items[i];
    const ToolCalls calls(item);
    if (only_user && !calls.answered.empty() && (i + 1 == items.size() || context.origins[i + 1])) {
      return i + 1;
    }
    const bool is_said = item["role"] == "user" && calls.answered.empty();
    only_user = only_user && is_said;

    for (const std::string& id : calls.answered) ++unmatched[id];
    for (const std::string& id : calls.made) {
      const auto result = unmatched.find(id);
      if (result != unmatched.end() && --result->second == 0) unmatched.erase(result);
    }
    kept += estimate_item_tokens(item, kind);
    const bool begins_reply = is_of_model(item) && i > 0 && !is_of_model(items[i - 1]);
    if (i == begin || !context.origins[i] || !unmatched.empty() || !(begins_reply || is_said)) {
      continue;
    }
    cut = i;
    if (kept >= keep_tokens) break;
  }
  return cut;
}

}  // namespace brask
