/*
 * Turns what an external agent tells of its tool calls into steps of a turn, named after the card
 * that shows them and with arguments under the names the card reads. Both forms of tool_steps()
 * bring up to date what is known of the call, choose the card with card_of(), shape the input with
 * shown_input(), and give a start, an end or both. ToolCalls keeps that knowledge by the call's id
 * from one update to the next, with a running total of how large the kept outcomes are. An end
 * takes the outcome out of it, so the total has to be measured afterwards.
 */
#include "external_agents/turns/tool_cards.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <utility>

#include "agent/tool_effects.h"
#include "base/json/first_member.h"
#include "base/json/json_or_null.h"
#include "base/json/memory_of.h"
#include "base/text/ascii.h"
#include "base/text/letters.h"
#include "base/text/trim.h"
#include "external_agents/client/file_arguments.h"
#include "external_agents/turns/tool_results.h"

namespace brask {

namespace {

using acp::ToolKind;
using enum ToolStep::Kind;
using Words = std::array<std::string_view, 9>;  // the rest is empty

// The tools that have a card, with all that agents call them.
struct Card {
  std::string_view name;
  Words names;    // whole, in lower case
  Words phrases;  // somewhere in the name or the title
};
// The order matters, since the first card that fits is taken: "file search" has to be met at Glob,
// and "web search" at WebSearch, before Grep finds "search" in them. The unused places hold empty
// words, which a search must not take for a match. Cards without phrases aren't found by the words
// of a title.
constexpr std::array kCards{
    Card{"ExecCommand",
         {"sh", "cmd", "bash", "shell", "command", "execute", "terminal"},
         {"bash", "shell", "terminal", "command", "execute", "exec", "run command"}},
    Card{"LS",
         {"ls", "list", "readdir", "list_dir", "list_directory"},
         {"list", "directory", "folder", "ls"}},
    Card{"Glob",
         {"glob", "find", "file_search"},
         {"glob", "find file", "file search", "search files"}},
    Card{"WebSearch", {"websearch", "web_search", "search_web"}, {"web search", "search web"}},
    Card{"Grep", {"rg", "grep", "search", "text_search"}, {"grep", "search", "ripgrep", "rg"}},
    Card{"Write", {"write", "create", "write_file"}, {"write", "create file", "new file"}},
    Card{"Edit", {"edit", "patch", "update", "replace"}, {"edit", "patch", "replace", "modify"}},
    Card{"Delete", {"rm", "delete", "remove"}, {"delete", "remove", "unlink"}},
    Card{"Read",
         {"read", "view", "open", "readfile", "read_file"},
         {"read", "open file", "view file"}},
    Card{"RunCode", {"runcode", "run_code", "execute_code", "code_execute"}, {}},
    Card{"TodoWrite", {"todo", "todowrite", "todo_write"}, {}}};

constexpr MemberNames kServer = {"ServerName", "serverName", "server_name"};
constexpr MemberNames kServerTool = {"ToolName", "toolName", "tool_name"};

bool has_any(const Json& value, MemberNames names) {
  return std::ranges::any_of(names, [&](auto name) { return value.find(name); });
}

// The card of a tool of that name; nothing when it has none.
std::optional<std::string> card_named(std::string_view name) {
  // A card's own name counts only as it's spelled in the table: "ExecCommand" is found by it, as
  // "execcommand" isn't among the names. An empty name has to leave first, because it would equal
  // the empty places of the first card.
  const std::string lower = to_lower(trim(name));
  if (lower.empty()) return std::nullopt;
  for (const Card& card : kCards) {
    const bool known = std::ranges::find(card.names, lower) != card.names.end();
    if (known || trim(name) == card.name) return std::string(card.name);
  }
  return std::nullopt;
}

// The tools that the daemon has for all agents keep their names, also behind the name of its
// server. Of the built-in tools these are the ones with a "_", but for "read_files", which has a
// card.
bool is_own_tool(std::string_view name) {
  const std::string lower = to_lower(name);
  if (lower.starts_with("mcp_")) return true;
  // Tries the name, and then what is left behind each separator: for "srv:do_it" that is
  // "srv:do_it" and "do_it", but not "it", which has no "_". As `rest` still has a "_" in each
  // round, a separator is found and the cut stays within the text.
  for (std::string_view rest = lower; rest.find('_') != rest.npos;
       rest.remove_prefix(rest.find_first_of("_:/") + 1)) {
    if (is_builtin_tool(rest) && !reads_workspace(effect_of(rest))) return true;
  }
  return false;
}

// A phrase counts as whole words: "Show details" isn't a list, nor "Merge branch" a search.
bool says(std::string_view text, std::string_view phrase) {
  // A hit inside a longer word doesn't end the search. In "playlist list" the first "list" is
  // refused for the "y" before it, and the second one counts.
  for (std::size_t at = text.find(phrase); at != text.npos; at = text.find(phrase, at + 1)) {
    const std::size_t end = at + phrase.size();
    if ((at == 0 || !is_letter_or_digit(text[at - 1])) &&
        (end == text.size() || !is_letter_or_digit(text[end]))) {
      return true;
    }
  }
  return false;
}

// What we call each kind of tools, and which card it has.
constexpr std::array<std::pair<std::string_view, std::string_view>, 10> kKinds{
    {{"Read", "Read"},
     {"Edit", "Edit"},
     {"Delete", "Delete"},
     {"Move", "Edit"},
     {"Search", "Grep"},
     {"Execute", "ExecCommand"},
     {"Think", ""},
     {"Fetch", "WebSearch"},
     {"SwitchMode", ""},
     {"Other", ""}}};

std::optional<std::string_view> card_by_kind(std::optional<ToolKind> kind) {
  // The table is read by the number of the kind, so its rows have to stand in the order of
  // ToolKind. A row with an empty card gives nothing, just as a missing kind does.
  const std::string_view card = kind ? kKinds[static_cast<std::size_t>(*kind)].second : "";
  return card.empty() ? std::nullopt : std::optional(card);
}

// Whether the kind says what a tool does, whatever words the title has.
bool is_clear(std::optional<ToolKind> kind) {
  // classify() takes the card of such a kind without asking whether there is one. A kind may be
  // added here only if its row in kKinds names a card, as that of move does with "Edit".
  return kind == ToolKind::read || kind == ToolKind::edit || kind == ToolKind::remove ||
         kind == ToolKind::move || kind == ToolKind::execute;
}

// What the arguments tell of a tool.
std::optional<std::string_view> card_by_arguments(const Json& input, std::optional<ToolKind> kind,
                                                  std::string_view said) {
  if (!input.object()) return std::nullopt;
  const bool runs = has_any(input, {"command", "cmd"});
  // Code alone isn't enough, the kind has to be execute as well. A command next to it wins:
  // {"code", "cmd"} is an ExecCommand.
  if (kind == ToolKind::execute && input.find("code") && !runs) return "RunCode";
  if (runs) return "ExecCommand";
  // These names have to be asked for before "pattern", which doesn't tell a Glob from a Grep:
  // {"glob_pattern", "query"} is a Glob.
  if (has_any(input, {"glob", "glob_pattern", "globPattern", "file_pattern", "filePattern"})) {
    return "Glob";
  }
  if (has_any(input, {"pattern", "search_pattern", "searchPattern", "query"})) {
    return says(said, "web search") || says(said, "search web") ? "WebSearch" : "Grep";
  }
  if (has_any(input, {"directory", "dir", "target_directory", "targetDirectory"})) return "LS";
  // A file alone doesn't decide, since it may as well be read as deleted. Only a content or a
  // replaced text next to it does, and with both the content wins.
  if (!has_any(input, kFileArguments)) return std::nullopt;
  if (has_any(input, {"content", "contents"})) return "Write";
  if (has_any(input, {"old_string", "oldString", "new_string", "newString"})) return "Edit";
  return std::nullopt;
}

std::string classify(std::string_view hint, std::string_view title, const Json& input,
                     std::optional<ToolKind> kind) {
  hint = trim(hint);
  title = trim(title);
  // From here the signs go from the surest to the weakest: the whole name, a tool of the daemon,
  // the arguments, a clear kind, single words, any other kind, and at last the hint or title as it
  // stands.
  if (auto card = card_named(hint)) return *card;
  for (const std::string_view name : {hint, title}) {
    if (!name.empty() && is_own_tool(name)) return std::string(name);
  }
  const std::string said = to_lower(hint) + ' ' + to_lower(title);
  if (const auto card = card_by_arguments(input, kind, said)) return std::string(*card);
  // The title may name a file "list.md", or a folder "search".
  if (is_clear(kind)) return std::string(*card_by_kind(kind));
  // Kinds that aren't clear come here before they count: a search titled "Find file a.c" becomes a
  // Glob by its words, where the kind alone would make it a Grep.
  for (const Card& card : kCards) {
    const auto fits = [&](auto phrase) { return !phrase.empty() && says(said, phrase); };
    if (std::ranges::any_of(card.phrases, fits)) return std::string(card.name);
  }
  if (const auto card = card_by_kind(kind)) return std::string(*card);
  if (!hint.empty()) return std::string(hint);
  return title.empty() ? "ACP Tool" : std::string(title);
}

// Editors that do several things under one name.
std::optional<std::string> editor_card(std::string_view name, const Json& input) {
  const std::string lower = to_lower(trim(name));
  if (lower != "text_editor" && lower != "str_replace_editor" &&
      lower != "str_replace_based_edit_tool") {
    return std::nullopt;
  }
  // A missing or unknown command counts as an edit, so "str_replace" and "insert" both give
  // "Edit".
  const auto command = input["command"].text();
  if (command == "create") return "Write";
  return command == "view" ? "Read" : "Edit";
}

std::string card_of(std::string_view title, const Json& input, std::optional<ToolKind> kind) {
  const auto server = first_text(input, kServer);
  const auto tool = first_text(input, kServerTool);
  // It takes both names to make one: server "files" and tool "get" give "mcp__files__get". A tool
  // that already begins with "mcp_" keeps its name, without a second prefix.
  if (server && tool) {
    return to_lower(*tool).starts_with("mcp_") ? *tool : "mcp__" + *server + "__" + *tool;
  }
  const auto hint = first_text(
      input, {"tool", "Tool", "toolName", "ToolName", "tool_name", "name", "function", "action"});
  // Has to come before classify(), which would take the editor's "command" argument for a shell
  // command.
  if (auto editor = editor_card(hint ? *hint : title, input)) return *editor;
  if (hint) return classify(*hint, title, input, kind);
  // classify() looks up only its hint as a whole name. Without this, a title that is just "rm"
  // would be missed, since it's no phrase of any card.
  if (auto card = card_named(title)) return *card;
  return classify("", title, input, kind);
}

// Arguments.

std::string one_line(const Json& value) {
  // Lists are flattened and empty parts dropped: ["git", "", ["log", "-1"]] becomes "git log -1".
  // Nothing is quoted, so this is for showing and can't be split again. Numbers and objects are
  // written as JSON.
  if (const auto text = value.text()) return std::string(*text);
  if (value.is_null()) return "";
  const JsonArray* items = value.array();
  if (!items) return write_json(value);
  std::string line;
  for (const Json& item : *items) {
    const std::string part = one_line(item);
    if (!part.empty()) line += (line.empty() ? "" : " ") + part;
  }
  return line;
}

// Under what names agents give the arguments that a card reads.
struct Argument {
  Words cards;
  std::string_view name;
  Words others;
};
constexpr std::array kArguments{
    Argument{{"LS"}, "path", {"directory", "dir", "target_directory", "targetDirectory"}},
    Argument{{"Grep"}, "pattern", {"query", "text", "search_pattern", "searchPattern"}},
    Argument{{"Glob"},
             "pattern",
             {"glob", "glob_pattern", "globPattern", "file_pattern", "filePattern"}},
    Argument{{"Write"}, "content", {"Content", "file_text", "contents"}},
    Argument{{"Edit"},
             "old_string",
             {"oldString", "old_str", "old_text", "oldText", "Target", "target"}},
    Argument{{"Edit"},
             "new_string",
             {"newString", "new_str", "new_text", "newText", "Replacement", "replacement"}},
    Argument{{"RunCode"}, "code", {"source", "script", "program"}},
    Argument{{"ExecCommand"}, "cmd", {"command"}}};

Json arguments_of_server(const Json& input) {
  const Json& given = first_member(input, {"Arguments", "arguments", "args"});
  const auto text = given.text();
  // Missing or blank arguments are shown as an empty object. The text "{\"a\": 1}" is shown as the
  // object in it, but a text that holds anything else, such as a list, stays as it came.
  if (given.is_null() || (text && is_blank(*text))) return JsonObject();
  const Json parsed = text ? json_or_null(trim(*text)) : Json();
  return parsed.object() ? parsed : given;
}

bool is_on_file(std::string_view card) {
  return card == "Read" || card == "Edit" || card == "Write" || card == "Delete";
}

Json shown_input(const std::string& card, Json input) {
  if (!input.object()) return input;
  // The name alone isn't enough: only when the input names server and tool as well do the real
  // arguments lie one level deeper.
  if (to_lower(trim(card)).starts_with("mcp_") && first_text(input, kServer) &&
      first_text(input, kServerTool)) {
    return arguments_of_server(input);
  }
  for (const Argument& argument : kArguments) {
    if (std::ranges::find(argument.cards, card) == argument.cards.end()) continue;
    for (const std::string_view other : argument.others) {
      // What is already there under the card's name stays, and of the others the first in the
      // table wins: {"old_str", "target"} gives an old_string from old_str. The other names are
      // kept beside it, unlike in rename().
      const Json* value = input.find(argument.name) ? nullptr : std::as_const(input).find(other);
      if (value) input.set(argument.name, Json(*value));
    }
  }
  if (const Json& file = first_member(input, kFileArguments); is_on_file(card) && !file.is_null()) {
    input.set("file_path", Json(file));
  }
  // The loop above has already copied a "command" to "cmd", so this reaches both: {"command":
  // ["ls", "-l"]} gets the cmd "ls -l".
  if (card == "ExecCommand" && input.find("cmd")) input.set("cmd", one_line(input["cmd"]));
  const auto path = std::as_const(input)["file_path"].text();
  if (path && card != "ExecCommand") input.set("file_path", shown_path(*path));
  return input;
}

void add_path(Json& input, const std::vector<acp::ToolLocation>& locations) {
  // A path from the arguments goes before one from the locations, of which only the first is
  // looked at.
  if (!input.object() || input.find("file_path") || locations.empty()) return;
  if (!is_blank(locations.front().path)) input.set("file_path", locations.front().path);
}

// One agent has names of its own, which are replaced and not only completed.
void rename(Json& value, std::string_view name, MemberNames others) {
  // The value has to be an object, since `members` isn't tested here; both callers see to that.
  JsonObject* members = value.object();
  for (const std::string_view other : others) {
    // Asked again for each name, so it also ends the loop after a replacement: {"CommandLine":
    // "a", "commandLine": "b"} becomes {"cmd": "a", "commandLine": "b"}.
    if (members->find(name)) return;
    const Json* found = std::as_const(*members).find(other);
    if (!found) continue;
    // `found` points to the member that is erased next, so its value has to be copied first.
    members->set(name, Json(*found));
    members->erase(other);
  }
}

void rename_input(Json& input) {
  if (!input.object()) return;
  rename(input, "cmd", {"CommandLine", "command_line", "commandLine"});
  rename(input, "cwd", {"Cwd", "WorkingDirectory", "working_dir", "workingDir"});
  rename(input, "file_path",
         {"TargetFile", "FilePath", "AbsolutePath", "Path", "target_file", "filePath",
          "absolute_path", "path"});
  rename(input, "start_line", {"StartLine", "StartLineNumber", "startLine", "start_line_number"});
  rename(input, "end_line", {"EndLine", "EndLineNumber", "endLine", "end_line_number"});
  rename(input, "old_string", {"OldString", "TargetContent", "target_content", "Target", "target"});
  rename(input, "new_string",
         {"NewString", "ReplacementContent", "replacement_content", "Replacement", "replacement"});
  rename(input, "content", {"Content", "CodeContent", "FileContent", "file_content"});
  if (const auto path = std::as_const(input)["file_path"].text()) {
    input.set("file_path", shown_path(*path));
  }
  const auto start = std::as_const(input)["start_line"].natural();
  const auto end = std::as_const(input)["end_line"].natural();
  // Both lines are counted: start 10 and end 14 give offset 10 and limit 5. An end before the
  // start gives no limit, which also keeps the subtraction from going below zero, and values the
  // agent gave itself aren't replaced.
  if (start && !input.find("offset")) input.set("offset", *start);
  if (start && end && *end >= *start && !input.find("limit")) input.set("limit", *end - *start + 1);
}

void rename_output(std::optional<Json>& output) {
  if (!output || !output->object()) return;
  rename(*output, "output", {"combinedOutput", "combined_output", "CombinedOutput"});
  rename(*output, "exit_code", {"exitCode", "ExitCode"});
}

bool is_text(const acp::ToolContent& item) { return item.as<acp::ToolText>(); }

// Makes an output of the plain words that a tool has told while it ran.
void keep_only_texts(ToolCalls::Known& known) {
  std::string said;
  // The content is emptied in any case, diffs and all. The words kept from it become the output
  // only if the tool has given none and they aren't blank.
  for (const acp::ToolContent& item : std::exchange(known.content, {})) {
    const auto* block = item.as<acp::ToolText>();
    const auto* text = block ? block->content.as<acp::TextContent>() : nullptr;
    if (text) said += (said.empty() ? "" : "\n") + text->text;
  }
  if (!known.raw_output && !is_blank(said)) known.raw_output = std::move(said);
}

void measure_outcome(ToolCalls& calls, ToolCalls::Known& known) {
  std::size_t size = known.raw_output ? memory_of(*known.raw_output) : 0;
  for (const acp::ToolContent& item : known.content) size += memory_of(to_json(item));
  // Adds only the difference from what was last counted for this call: when its outcome shrinks
  // from 30 to 10, a total of 100 becomes 80. Measuring twice without a change therefore does no
  // harm.
  calls.outcomes_size += size - std::exchange(known.outcome_size, size);
}

// The end of a tool, with all that was told of it until then.
ToolStep take_end(const std::string& id, ToolCalls::Known& known) {
  // Takes output, content and locations out of what is known, while name, title, input and status
  // stay for updates that come after the end. Callers measure the outcome only after this, so that
  // it's no longer counted.
  const auto output = std::exchange(known.raw_output, std::nullopt);
  const auto content = std::exchange(known.content, {});
  const auto locations = std::exchange(known.locations, {});
  if (known.status == acp::ToolStatus::failed) {
    return {failed, id, known.tool_name, tool_failure(output, content)};
  }
  return {completed, id, known.tool_name, tool_result(known.tool_name, output, content, locations)};
}

}  // namespace

void ToolCalls::forget_outcome(const std::string& id) {
  const auto found = by_id.find(id);
  if (found == by_id.end()) return;
  Known& known = found->second;
  // Only the outcome goes, and its size with it. The rest stays, so that a later update still
  // finds the name and input of the call.
  known.content.clear();
  known.raw_output.reset();
  outcomes_size -= std::exchange(known.outcome_size, 0);
}

std::vector<ToolStep> tool_steps(const acp::ToolCall& call, ToolCalls& calls) {
  ToolCalls::Known known{.title = call.title,
                         .raw_input = call.raw_input,
                         .kind = call.kind,
                         .status = call.status,
                         .content = call.content,
                         .locations = call.locations,
                         .raw_output = call.raw_output};
  // Has to come before card_of(): card_by_arguments() knows "cmd", but not "CommandLine".
  if (calls.antigravity_names) {
    if (known.raw_input) rename_input(*known.raw_input);
    rename_output(known.raw_output);
  }
  known.tool_name = card_of(call.title, known.raw_input.value_or(Json()), call.kind);
  const Json named{{"kind", kKinds[static_cast<std::size_t>(call.kind)].first},
                   {"title", call.title}};
  // A call without input is shown with its kind and title instead, so that the card isn't empty.
  Json params = shown_input(known.tool_name, known.raw_input.value_or(named));
  add_path(params, call.locations);
  std::vector<ToolStep> steps{{started, call.id, known.tool_name, std::move(params)}};
  // A call may be over when it's first told, and then gives its start and its end at once.
  if (known.has_ended()) steps.push_back(take_end(call.id, known));
  // The same id may have been told before. Its old size has to leave the total before the entry is
  // replaced, or nothing would ever subtract it.
  calls.forget_outcome(call.id);
  measure_outcome(calls, known);
  calls.by_id[call.id] = std::move(known);
  return steps;
}

std::vector<ToolStep> tool_steps(const acp::ToolCallUpdate& update, ToolCalls& calls) {
  const auto found = calls.by_id.find(update.id);
  // An update for an unknown id begins a call, with the id as its title until a better one comes.
  // A known entry is moved out of the map and is only whole again when it's put back at the end.
  ToolCalls::Known known =
      found == calls.by_id.end() ? ToolCalls::Known{.title = update.id} : std::move(found->second);
  // This and the next line compare with the state before the update, so they have to come before
  // the new status is stored.
  const bool had_ended = known.has_ended();
  const bool says_how = update.status && update.status != known.status;
  if (update.title) known.title = *update.title;
  if (update.kind) known.kind = update.kind;
  if (update.status) known.status = update.status;
  if (update.raw_input) {
    known.raw_input = update.raw_input;
    if (calls.antigravity_names) rename_input(*known.raw_input);
  }
  // A new list replaces the old one and isn't added to it. What the update doesn't mention stays
  // as it was.
  if (update.content) known.content = *update.content;
  if (update.locations) known.locations = *update.locations;
  if (update.raw_output) {
    known.raw_output = update.raw_output;
    if (calls.antigravity_names) rename_output(known.raw_output);
    // The whole output in plain words takes the place of what was told while the tool ran.
    if (known.raw_output->text() && !update.content) std::erase_if(known.content, is_text);
  }
  // Chosen anew each time, since title, kind or input may have come only now. One call may
  // therefore change its card between two steps.
  known.tool_name = card_of(known.title, known.raw_input.value_or(Json()), known.kind);

  std::vector<ToolStep> steps;
  const bool goes_on = update.status && !known.has_ended();
  // The start is told again whenever there is an input to show or the status says that the tool
  // goes on, but not when it had ended before and still has. A running call with an input that is
  // now completed gives a start and an end.
  if (!(had_ended && known.has_ended()) && (known.raw_input || goes_on)) {
    Json params = shown_input(known.tool_name,
                              known.raw_input ? *known.raw_input : Json{{"title", known.title}});
    if (known.status == acp::ToolStatus::completed) add_path(params, known.locations);
    steps.push_back({started, update.id, known.tool_name, std::move(params)});
  }
  // Some agents say more than once that a tool has ended, and with what only the first time.
  const bool has_news = !had_ended || says_how || update.content || update.raw_output;
  // A second "completed" with nothing new gives no second end. A change from completed to failed
  // does, and so does content or output that comes late.
  if (known.has_ended() && has_news) {
    // What was to be changed says nothing of why it wasn't.
    if (known.status == acp::ToolStatus::failed && !update.content) keep_only_texts(known);
    steps.push_back(take_end(update.id, known));
  }
  // Measuring writes each item of the content as JSON, so an update that brings only a title to a
  // running tool is spared that. After an end nothing is left to measure, and the call's share
  // leaves the total.
  if (update.content || update.raw_output || known.has_ended()) measure_outcome(calls, known);
  calls.by_id[update.id] = std::move(known);
  return steps;
}

}  // namespace brask
