/*
 * Turns a set of tools into what the model is told about them and answers its later questions. The
 * constructor copies each tool's texts into an entry and builds the specs from the entries: plain
 * tools in full, while deferred ones, told by a nonempty summary, are reached through two further
 * specs, one to look up schemas and one to call by name. look_up() answers from those same
 * entries, and share() and find() turn a name back into the tool to run. What lookup() returns can
 * be given to the constructor of another catalogue, which then shows that spec instead of writing
 * a new one.
 */
#include "agent/turn/tool_catalog.h"

#include <re2/re2.h>

#include <algorithm>
#include <array>
#include <tuple>

#include "agent/tool_effects.h"
#include "base/crypto/hash.h"
#include "base/json/schema.h"
#include "base/json/texts_in.h"
#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/joined.h"
#include "base/text/trim.h"

namespace brask {

namespace {

using Entry = ToolCatalog::Entry;
using Entries = std::vector<const Entry*>;

// From here on the model gets no list of the deferred tools, but searches them.
constexpr std::size_t kTooManyToList = 96;

// The program that offers a tool and the tool's name there, as far as its name tells:
// "mcp__github__create_issue", "memory_search".
std::pair<std::string, std::string> parts_of(const std::string& name) {
  // Nothing if the separator doesn't occur, so that the next one is tried. If it occurs but leaves
  // one side empty, the search ends with the whole name as "builtin": "mcp__github" has no second
  // "__", and the "mcp_" rule then finds an empty first part.
  const auto split =
      [&](std::size_t from,
          std::string_view at) -> std::optional<std::pair<std::string, std::string>> {
    const std::size_t end = name.find(at, from);
    if (end == name.npos) return std::nullopt;
    std::pair parts{name.substr(from, end - from), name.substr(end + at.size())};
    if (parts.first.empty() || parts.second.empty()) return {{"builtin", name}};
    return parts;
  };
  if (name.starts_with("mcp__")) {
    if (const auto parts = split(5, "__")) return *parts;
  }
  if (name.starts_with("mcp_")) {
    if (const auto parts = split(4, "_")) return *parts;
  }
  // Longer separators go before "_", which would cut "a__b_c" into "a" and "_b_c" instead of "a"
  // and "b_c".
  for (const char* separator : {"::", "__", ".", "_"}) {
    if (const auto parts = split(0, separator)) return *parts;
  }
  return {"builtin", name};
}

// An empty summary is the mark of a plain tool from here on, so a deferred tool without a short
// description is listed in full as well.
Entry entry_of(const ToolCatalog::Tool& tool) {
  Entry entry{.tool = tool,
              .name = tool->name(),
              .name_space = {},
              .local_name = {},
              .description = tool->description(),
              .parameters = tool->input_schema(),
              .summary = tool->is_deferred() ? tool->short_description() : ""};
  // What the tool says of its origin goes before what its name suggests.
  if (const auto origin = tool->origin()) {
    entry.name_space = origin->name_space;
    entry.local_name = origin->local_name;
  } else {
    std::tie(entry.name_space, entry.local_name) = parts_of(entry.name);
  }
  return entry;
}

// Without a "type", as look_up() hands it out. The constructor adds one for the tools that it
// lists directly.
Json spec_of(const Entry& entry) {
  return {
      {"name", entry.name}, {"description", entry.description}, {"parameters", entry.parameters}};
}

// Tells the model whether it has seen this very catalogue before.
std::string digest_of(const std::vector<Entry>& entries) {
  std::string text;
  // A comma goes before each member but the first, which is the one that follows a brace. The
  // members' order is part of the digest, as is the order of the entries.
  const auto add = [&](std::string_view name, const Json& value) {
    text.append(text.ends_with('{') ? "\"" : ",\"").append(name).append("\":");
    append_json(text, value);
  };
  for (const Entry& entry : entries) {
    text += text.empty() ? "[{" : ",{";
    add("name", entry.name);
    add("namespace", entry.name_space);
    add("local_name", entry.local_name);
    add("description", entry.description);
    add("parameters", entry.parameters);
    // Null for a plain tool, so the digest also changes when a tool becomes deferred or stops
    // being so.
    add("short", entry.summary.empty() ? Json() : Json(entry.summary));
    text += '}';
  }
  return sha256_hex(text + "]");
}

// Servers choose these names, and not all fit into a sentence.
bool is_readable(const std::string& name) {
  return name.size() <= 64 && !RE2::PartialMatch(name, R"(\p{Cc})");
}

// The map sorts by name and the stable sort keeps that order among equal counts, so the same tools
// give the same text. Unreadable names are left out but still counted: of 15 namespaces with one
// unreadable, 12 are shown, followed by "+3 more".
std::string list_namespaces(const Entries& deferred) {
  constexpr std::size_t kMost = 12;
  std::map<std::string, std::size_t> tools;
  for (const Entry* entry : deferred) ++tools[entry->name_space];
  std::vector<std::pair<std::string, std::size_t>> largest(tools.begin(), tools.end());
  std::ranges::stable_sort(largest, std::greater(), &std::pair<std::string, std::size_t>::second);
  std::erase_if(largest, [](const auto& it) { return !is_readable(it.first); });
  if (largest.size() > kMost) largest.resize(kMost);
  std::vector<std::string> list;
  for (const auto& [name, count] : largest) list.push_back(fill_in("{} ({})", name, count));
  if (tools.size() > list.size()) {
    list.push_back(fill_in("+{} more; search by query", tools.size() - list.size()));
  }
  return joined(list, ", ");
}

std::string list_examples(const Entries& deferred) {
  constexpr std::array kWellKnown = {"Read",          "Grep",   "Glob", "Edit",
                                     "ExecCommand",   "Write",  "Ls",   "WebFetch",
                                     "memory_search", "search", "list", "get"};
  // The place in the list above, or its length, 12, for a tool that isn't there. "kb_search" gets
  // 9 by its local name "search". Equal ranks are then sorted by name.
  const auto rank = [&](const Entry& entry) {
    return std::ranges::find_if(kWellKnown,
                                [&](const char* known) {
                                  return equal_ignoring_case(entry.name, known) ||
                                         equal_ignoring_case(entry.local_name, known);
                                }) -
           kWellKnown.begin();
  };
  std::vector<std::pair<std::ptrdiff_t, std::string>> ranked;
  for (const Entry* entry : deferred) {
    if (is_readable(entry->name)) ranked.emplace_back(rank(*entry), entry->name);
  }
  std::ranges::sort(ranked);
  std::vector<std::string> examples;
  for (const auto& [place, name] : ranked) {
    if (examples.size() < 6) examples.push_back(name);
  }
  return joined(examples, ", ");
}

Json lookup_spec(const Entries& deferred, const std::vector<Entry>& all) {
  using namespace schema;
  const Json names = described(kTexts, "Exact deferred tool names to inspect.");
  // With 95 deferred tools each gets its line and `names` is required; with 96 the model searches.
  // Then no parameter is required, and look_up() checks that one was given.
  if (deferred.size() < kTooManyToList) {
    std::vector<std::string> lines;
    for (const Entry* entry : deferred) {
      lines.push_back(fill_in("- {}: {}", entry->name, entry->summary));
    }
    return {
        {"type", "function"},
        {"name", kGetToolSpec},
        {"description",
         fill_in("Load the full JSON input schema for one or more deferred tools before calling "
                 "them via {}.\nAvailable deferred tools:\n{}",
                 kCallDeferredTool, joined(lines, "\n"))},
        {"parameters", members({{"names", names}}, {"names"})}};
  }
  const Json query =
      described(kText, "Match all keywords in names or descriptions (case-insensitive).");
  const Json name_space = described(kText, "Exact namespace; optionally narrow with query.");
  return {{"type", "function"},
          {"name", kGetToolSpec},
          {"strict", false},
          {"description",
           fill_in("Inspect deferred tools before using {}. Supply exact names, or search by query "
                   "and/or namespace.\nCatalog {} ({} deferred).\nNamespaces: {}.\nCommon tools / "
                   "examples: {}.",
                   kCallDeferredTool, digest_of(all), deferred.size(), list_namespaces(deferred),
                   list_examples(deferred))},
          {"parameters",
           {{"type", "object"},
            {"properties", {{"names", names}, {"query", query}, {"namespace", name_space}}},
            {"additionalProperties", false}}}};
}

// `arguments` stays an open object, since its members depend on the tool named. ToolCall unpacks
// both before it looks for the tool.
Json call_spec() {
  return {
      {"type", "function"},
      {"name", kCallDeferredTool},
      {"description",
       "Invoke a deferred tool by exact name after inspecting its schema with GetToolSpec."},
      {"parameters", schema::members({{"name", schema::kText}, {"arguments", {{"type", "object"}}}},
                                     {"name", "arguments"})}};
}

// The names of a request for certain tools.
std::vector<std::string> wanted_names(const Json& arguments) {
  // A single `name` is accepted too, though the spec offers only `names`. It isn't read where
  // `names` is an array, even an empty one.
  const Json& names = arguments["names"];
  if (names.array()) return texts_in(names);
  return texts_in(JsonArray{arguments["name"]});
}

// Whether a tool has all words of a query.
class Search {
 public:
  explicit Search(std::string_view query) {
    re2::StringPiece left(query.data(), query.size());
    std::string word;
    // RE2's \s covers neither the vertical tab nor Unicode spaces, so these are named as well.
    // Quoting makes a word like "c++" match literally.
    while (RE2::FindAndConsume(&left, R"(([^\s\x0b\x{85}\pZ]+))", &word)) {
      words_.push_back(std::make_unique<RE2>("(?i)" + RE2::QuoteMeta(word)));
    }
  }
  bool finds(const Entry& entry) const {
    // No word contains a line break, so none can match across the end of one text and the start of
    // the next.
    const std::string text = joined(
        {entry.name, entry.name_space, entry.local_name, entry.description, entry.summary}, "\n");
    // Words may stand in any order and inside longer ones. A query without words finds every
    // entry, which a search by namespace alone relies on.
    return std::ranges::all_of(words_,
                               [&](const auto& word) { return RE2::PartialMatch(text, *word); });
  }

 private:
  // Behind pointers, since an RE2 can't be copied or moved into a growing vector.
  std::vector<std::unique_ptr<RE2>> words_;
};

}  // namespace

ToolCatalog::ToolCatalog(const std::vector<Tool>& tools, const Json& lookup) {
  for (const Tool& tool : tools) entries_.push_back(entry_of(tool));
  const auto is_deferred = [](const Entry& entry) { return !entry.summary.empty(); };
  if (std::cmp_greater_equal(std::ranges::count_if(entries_, is_deferred), kTooManyToList)) {
    // Has to come before pointers to the entries are taken below. Sorted, the same tools give the
    // same digest in whatever order they arrive; a smaller catalogue keeps the order given.
    std::ranges::sort(entries_, {}, &Entry::name);
  }
  Entries deferred;
  for (const Entry& entry : entries_) {
    if (is_deferred(entry)) {
      deferred.push_back(&entry);
    } else {
      specs_.push_back(spec_of(entry));
      specs_.back().set("type", "function");
    }
  }
  // A lookup spec that was handed in stays, even when no tool is deferred any more, and the call
  // spec stays with it.
  if (deferred.empty() && lookup.is_null()) return;
  specs_.push_back(lookup.is_null() ? lookup_spec(deferred, entries_) : lookup);
  specs_.push_back(call_spec());
}

// Null if there is none, which the constructor takes as the wish for a new one.
Json ToolCatalog::lookup() const {
  const auto found = std::ranges::find_if(
      specs_, [](const Json& spec) { return spec["name"].text() == kGetToolSpec; });
  return found == specs_.end() ? Json() : *found;
}

std::map<std::string, std::string> ToolCatalog::deferred() const {
  std::map<std::string, std::string> all;
  for (const Entry& entry : entries_) {
    if (!entry.summary.empty()) all.emplace(entry.name, entry.summary);
  }
  return all;
}

ToolCatalog::Tool ToolCatalog::share(std::string_view name) const {
  const auto found = std::ranges::find(entries_, name, &Entry::name);
  return found == entries_.end() ? nullptr : found->tool;
}

// The pointer is borrowed: the entry's own share keeps the tool alive, so it holds as long as the
// catalogue does.
const KernelTool* ToolCatalog::find(std::string_view name) const { return share(name).get(); }

ToolOutput ToolCatalog::look_up(const Json& arguments) const {
  JsonArray found;
  JsonArray missing;
  // Names go before query and namespace, and find plain tools too. An unknown name is no error but
  // goes into `missing`; ToolCall::new_names() relies on this path to fill `structured`.
  if (const auto names = wanted_names(arguments); !names.empty()) {
    for (const std::string& name : names) {
      const auto entry = std::ranges::find(entries_, name, &Entry::name);
      if (entry != entries_.end()) {
        found.push_back(spec_of(*entry));
        continue;
      }
      missing.push_back(name);
      // The tools that may have been called so before.
      for (const Entry& renamed : entries_) {
        // Several tools may be alike without their hash, so all are offered. The name stays in
        // `missing` all the same, as none of them bears it exactly.
        if (without_hash(renamed.name) == name) found.push_back(spec_of(renamed));
      }
    }
  } else {
    std::array<std::optional<std::string_view>, 2> given;
    // This order has to match the binding of `given` below. A key that is absent is fine, but one
    // that is blank or no text is an error, even if the other would do.
    for (std::size_t at = 0; const char* name : {"query", "namespace"}) {
      const Json* value = arguments.find(name);
      given[at++] = value ? std::optional(trim(value->text().value_or(""))) : std::nullopt;
      if (value && given[at - 1]->empty()) {
        return ToolOutput::error(fill_in("GetToolSpec: {} must be a nonempty string.", name));
      }
    }
    const auto& [query, name_space] = given;
    if (!query && !name_space) {
      return ToolOutput::error("GetToolSpec requires names, query, or namespace.");
    }
    const Search search(query.value_or(""));
    for (const Entry& entry : entries_) {
      // Only deferred tools are searched. The namespace has to match exactly, including case,
      // which the query ignores.
      if (entry.summary.empty() || (name_space && entry.name_space != *name_space)) continue;
      if (search.finds(entry)) found.push_back(spec_of(entry));
    }
  }
  const Json answer{{"missing", std::move(missing)}, {"tools", std::move(found)}};
  // Finding nothing is a success with an empty `tools`. The text is for reading, the same answer
  // in `structured` for code.
  return {.text = write_json_pretty(answer), .structured = answer};
}

}  // namespace brask
