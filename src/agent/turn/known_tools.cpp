/*
 * Tells the model of changes in the deferred tools while the list it was first given stays as it
 * is. A walk back through the active branch finds the last full list and the names told last.
 * Without a list for this mode a new one is noted; otherwise the names are compared with the
 * catalog, and a difference is both returned as text and noted for the next comparison.
 */
#include "agent/turn/known_tools.h"

#include <algorithm>
#include <map>
#include <ranges>

#include "base/json/texts_in.h"
#include "base/text/fill_in.h"

namespace brask {

namespace {

// What the model knows from then on: {"mode", "lookup", "names"}. Without a "lookup" the former one
// still stands in front of the conversation.
constexpr std::string_view kKnownTools = "brask.known_tools";

JsonArray names_of(const std::map<std::string, std::string>& tools) {
  JsonArray names;
  for (const auto& [name, summary] : tools) names.emplace_back(name);
  return names;
}

}  // namespace

void list_tools_anew(SessionTree& history, ToolSet& tools, const std::string& mode) {
  // This reset stays in force when the catalog has no lookup, and nothing is noted then.
  tools.describe_lookup({});
  const Json lookup = tools.catalog().lookup();
  if (lookup.is_null()) return;
  history.append(ExtensionState{
      std::string(kKnownTools),
      {{"mode", mode}, {"lookup", lookup}, {"names", names_of(tools.catalog().deferred())}}});
  tools.describe_lookup(lookup);
}

std::string tell_tools(SessionTree& history, ToolSet& tools, const std::string& mode) {
  constexpr std::size_t kMost = 60;
  const Json* listed = nullptr;
  const Json* told = nullptr;
  for (const SessionEntry* entry : history.active_branch() | std::views::reverse) {
    if (entry->kind.as<CompactionCut>()) break;
    const auto* state = entry->kind.as<ExtensionState>();
    if (!state || state->extension_id != kKnownTools) continue;
    // Going from newest to oldest, the first state met has the names told last. The search goes on
    // from there, as later updates carry no lookup.
    if (!told) told = &state->payload;
    if (state->payload.find("lookup")) {
      listed = &state->payload;
      break;
    }
  }
  // Once a list is found, `told` is set too, so it can be read below.
  if (!listed || (*listed)["mode"] != mode) {
    list_tools_anew(history, tools, mode);
    return "";
  }
  tools.describe_lookup((*listed)["lookup"]);

  const auto present = tools.catalog().deferred();
  const auto known = texts_in((*told)["names"]);
  std::vector<std::string> come, gone;
  for (const auto& [name, summary] : present) {
    if (std::ranges::find(known, name) == known.end()) {
      come.push_back(fill_in("- {}: {}", name, summary));
    }
  }
  for (const std::string& name : known) {
    if (!present.contains(name)) gone.push_back("- " + name);
  }
  std::string text;
  const auto tell = [&](std::string_view what, std::vector<std::string>& lines) {
    if (lines.empty()) return;
    text.append(text.empty() ? "" : "\n").append(what);
    // Of 63 lines, 63 - min(63, 60) = 3 are left: 60 are shown, then "and 3 more".
    const std::size_t left = lines.size() - std::min(lines.size(), kMost);
    lines.resize(lines.size() - left);
    for (const std::string& line : lines) text.append("\n").append(line);
    if (left > 0) text += fill_in("\n- and {} more", left);
  };
  tell("[Deferred tools that have come since the list in `GetToolSpec` was made]", come);
  tell("[Deferred tools that are gone, and can't be called any more]", gone);
  if (!text.empty()) {
    // Notes every present name, also those that the text only counted, so they aren't told again.
    history.append(
        ExtensionState{std::string(kKnownTools), {{"mode", mode}, {"names", names_of(present)}}});
  }
  return text;
}

}  // namespace brask
