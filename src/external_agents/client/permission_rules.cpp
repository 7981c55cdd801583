#include "external_agents/client/permission_rules.h"

#include <algorithm>
#include <array>
#include <filesystem>
#include <iterator>

#include "agent/permission/permission_patterns.h"
#include "agent/permission/programs.h"
#include "agent/tool_effects.h"
#include "agent/workspace/written_path.h"
#include "base/json/first_member.h"
#include "base/json/texts_in.h"
#include "base/process/environment.h"
#include "base/process/find_program.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"
#include "base/text/shell_quote.h"
#include "base/text/trim.h"
#include "external_agents/client/file_arguments.h"

namespace brask {

namespace {

using acp::PermissionKind;

acp::PermissionResponse select(const std::vector<acp::PermissionOption>& options,
                               std::initializer_list<PermissionKind> kinds) {
  for (const PermissionKind kind : kinds) {
    const auto found = std::ranges::find(options, kind, &acp::PermissionOption::kind);
    if (found != options.end()) return {acp::PermissionSelected{found->id}};
  }
  return {acp::PermissionCancelled()};
}

// Where commands run. In calls of other tools the last ones name what is read.
constexpr std::string_view kDirectories[] = {
    "cwd",         "Cwd",       "workdir", "workingDirectory", "working_directory", "workingDir",
    "working_dir", "directory", "dir"};
constexpr std::string_view kCommands[] = {"command", "cmd", "commandLine", "CommandLine",
                                          "command_line"};

constexpr std::string_view kShells[] = {"sh", "bash", "dash", "zsh", "ksh"};
constexpr std::string_view kShellPlaces[] = {"", "/bin", "/usr/bin", "/usr/local/bin",
                                             "/opt/homebrew/bin"};

bool is_shell(const std::filesystem::path& program) {
  return contains(kShells, program.filename().native()) &&
         contains(kShellPlaces, program.parent_path().native());
}

// What a call is about, as far as the agent says.
struct AskedCall {
  std::vector<PermissionIntent> runs = {};  // one of them, if any
  std::vector<std::string> files = {}, addresses = {};
  std::vector<std::string> changed = {};  // those of the files that have a diff
  bool searches = false;
  bool has_subject = false;  // the input names what is read or searched
  bool is_known = true;      // all that it says is known to be harmless for who only reads
};

// A command may be given as its words, which are often those of a shell that runs a line.
std::optional<std::string> line_of(const Json& command) {
  const JsonArray* words = command.array();
  if (!words || words->empty()) return trimmed_text(command);
  const bool runs_line = is_shell((*words)[0].text().value_or("")) && words->size() == 3 &&
                         ((*words)[1] == "-c" || (*words)[1] == "-lc");
  if (runs_line) return trimmed_text((*words)[2]);
  std::string line;
  for (const Json& word : *words) line += shell_quote(word.text().value_or("")) + " ";
  return line;
}

// A command with its environment before it and the words that go with it behind, in each of the
// ways in which agents hand these over.
std::vector<std::string> lines_of(const Json& input, std::string_view name) {
  const auto command = line_of(input[name]);
  if (!command) return {};
  std::string plain;
  for (const auto& [variable, value] :
       input["env"].object() ? *input["env"].object() : JsonObject()) {
    plain.append(std::string_view(variable)) += "=" + shell_quote(value.text().value_or("")) + " ";
  }
  std::string quoted = plain += *command;
  for (const std::string& word : texts_in(input["args"])) {
    plain += " " + word;
    quoted += " " + shell_quote(word);
  }
  if (plain == quoted) return {plain};
  return {plain, quoted};
}

// Models may add members that the tool doesn't have, so whatever names a command or a directory
// may be what counts.
std::vector<PermissionIntent> runs_in(const acp::ToolCallUpdate& call) {
  const Json input = call.raw_input.value_or(Json());
  std::vector<std::string> directories;
  for (const std::string_view name : kDirectories) {
    if (auto directory = trimmed_text(input[name])) directories.push_back(*std::move(directory));
  }
  if (directories.empty()) directories.emplace_back();
  std::vector<PermissionIntent> runs;
  const auto add = [&](const std::string& line) {
    for (const std::string& directory : directories) {
      runs.push_back(ExecShellIntent{.command = line, .workdir = directory});
    }
  };
  for (const std::string_view name : kCommands) std::ranges::for_each(lines_of(input, name), add);
  for (const acp::ToolContent& item : call.content.value_or(std::vector<acp::ToolContent>())) {
    const auto* block = item.as<acp::ToolText>();
    const auto* text = block ? block->content.as<acp::TextContent>() : nullptr;
    const std::string_view line = text ? trim(text->text) : "";
    if (!line.starts_with("$ ")) continue;
    const std::string command(trim(line.substr(2)));
    if (!command.empty()) add(command);
  }
  return runs;
}

// A title is mostly a sentence, or the name of a tool.
bool reads_like_command(std::string_view title) {
  constexpr std::string_view kVerbs[] = {"read", "view", "look", "open", "fetch"};
  if (title.empty() || (title[0] >= 'A' && title[0] <= 'Z')) return false;
  const ShellLine line = read_line(title);
  if (line.commands.empty() || line.commands[0].words.empty()) return false;
  const ShellCommand& command = line.commands[0];
  const std::string& program = command.words[0].text;
  return !contains(kVerbs, program) &&
         (touched_by(command) ||
          find_program(program, split_search_path(own_environment()["PATH"])));
}

// What an agent says of a file may be no more than "Read docs/a.md".
std::vector<std::string> files_in(std::string_view title) {
  std::vector<std::string> files;
  for (const ShellCommand& command : read_line(title).commands) {
    for (const ShellWord& word : command.words) {
      if (contains_any(word.text, {"/", "."})) files.push_back(word.text);
    }
  }
  return files;
}

// Other members that name what is read or searched, also by patterns.
constexpr std::string_view kPlaces[] = {"paths",           "file",          "files",
                                        "file_paths",      "directory",     "dir",
                                        "dir_path",        "DirectoryPath", "target_directory",
                                        "targetDirectory", "SearchPath",    "SearchDirectory",
                                        "include",         "Includes",      "glob",
                                        "glob_pattern",    "globPattern",   "file_pattern",
                                        "filePattern"};
// Texts that say what is looked for, and others that only say how, or what for.
constexpr std::string_view kSearched[] = {"pattern", "Pattern",        "query",        "Query",
                                          "regex",   "search_pattern", "searchPattern"};
constexpr std::string_view kWords[] = {
    "output_mode", "type",      "description",   "explanation", "prompt",   "title",
    "name",        "tool",      "toolName",      "tool_name",   "ToolName", "ServerName",
    "serverName",  "sessionId", "jobId",         "workerId",    "itemId",   "id",
    "timeout",     "reason",    "justification", "summary",     "call_id",  "callId"};

// Whether all that a member says is in the command lines that lines_of() makes.
bool is_part_of_command(std::string_view name, const Json& value) {
  const JsonArray* words = value.array();
  if (name == "env") return value.object() != nullptr;
  if (name == "shell") return is_shell(value.text().value_or(""));
  if (name != "args" && !contains(kCommands, name)) return false;
  return words ? texts_in(value).size() == words->size() : name != "args" && value.text();
}

AskedCall asked_call(const acp::ToolCallUpdate& call) {
  const Json input = call.raw_input.value_or(Json());
  const std::filesystem::path directory =
      first_text(input, {"cwd", "Cwd", "workdir", "workingDirectory", "working_directory"})
          .value_or("");
  AskedCall asked{.runs = runs_in(call)};
  const auto add = [&](std::string_view file) {
    asked.is_known &= file.find("://") == file.npos;
    asked.files.push_back(begins_at_home(file) ? std::filesystem::path(file) : directory / file);
  };
  for (const auto& location : call.locations.value_or(std::vector<acp::ToolLocation>())) {
    add(location.path);
  }
  for (const auto& item : call.content.value_or(std::vector<acp::ToolContent>())) {
    if (const auto* diff = item.as<acp::ToolDiff>()) {
      add(diff->path);
      asked.changed.push_back(asked.files.back());
    }
  }
  const bool moves = call.kind == acp::ToolKind::move || call.kind == acp::ToolKind::remove;
  const JsonObject* const members = input.object();
  const bool has_command = std::ranges::any_of(
      kCommands, [&](std::string_view name) { return line_of(input[name]).has_value(); });
  asked.is_known &= members || input.is_null();
  for (const auto& [name, value] : members ? *members : JsonObject()) {
    const auto is_in = [&](const auto& names) { return contains(names, std::string_view(name)); };
    const auto text = value.text();
    if (has_command && is_part_of_command(name, value)) continue;
    const bool is_place = is_in(kFileArguments) || is_in(kPlaces);
    asked.has_subject |= is_place || is_in(kSearched) || std::string_view(name) == "url";
    if (is_place) {
      const auto listed = texts_in(value);
      std::ranges::for_each(listed, add);
      if (text) add(*text);
      asked.is_known &= text || (value.array() && listed.size() == value.array()->size());
    } else if (std::string_view(name) == "url") {
      asked.is_known &= text && (text->starts_with("https://") || text->starts_with("http://"));
      if (text) asked.addresses.emplace_back(*text);
    } else {
      const bool is_searched = is_in(kSearched);
      asked.searches |= is_searched;
      // Whatever it calls the two ends of a move.
      if (text && moves && !is_searched && !is_in(kDirectories) && !is_in(kWords)) add(*text);
      const bool says_nothing = text            ? is_blank(*text)
                                : value.array() ? value.array()->empty()
                                                : !value.object() || value.object()->empty();
      asked.is_known &=
          says_nothing || (text && (is_searched || is_in(kDirectories) || is_in(kWords)));
    }
  }
  if (asked.searches && asked.files.empty()) add(".");
  return asked;
}

std::vector<AskedPart> parts_of(const acp::ToolCallUpdate& call) {
  // As the agents call tools of their own.
  constexpr std::array<std::string_view, 6> kReading{"list_dir",   "read_file",   "view_file",
                                                     "read_files", "grep_search", "find_by_name"};
  using acp::ToolKind;
  const auto is = [&](std::initializer_list<ToolKind> kinds) {
    return call.kind && std::ranges::find(kinds, *call.kind) != kinds.end();
  };
  const std::string title(trim(call.title.value_or("")));
  // What an agent calls a search may be any command. Editors of some have one to "view" a file.
  const bool reads = is({ToolKind::read, ToolKind::search, ToolKind::fetch});
  const bool changes = is({ToolKind::edit, ToolKind::remove, ToolKind::move});
  acp::ToolCallUpdate shown = call;
  if (reads && call.raw_input && (*call.raw_input)["command"] == "view") {
    shown.raw_input->object()->erase("command");
  }
  AskedCall asked = asked_call(shown);
  if (reads && asked.runs.empty() && !asked.has_subject && asked.files.empty()) {
    if (reads_like_command(title)) {
      asked.runs = {ExecShellIntent{.command = title}};
    } else {
      asked.files = files_in(title);
    }
  }
  const bool runs = !asked.runs.empty() && !changes;
  const bool is_reading_tool = !changes && !is({ToolKind::execute}) &&
                               (contains(kReading, to_lower(title)) ||
                                reads_from_outside(to_lower(title), OutsideCaller::other_agent));
  const bool only_looks = (reads || is_reading_tool) && asked.is_known;

  std::vector<AskedPart> parts;
  const auto add = [&](std::string tool, std::vector<PermissionIntent> intents) {
    if (!intents.empty()) parts.push_back({std::move(tool), std::move(intents)});
  };
  const auto each = [](const std::vector<std::string>& names, const auto& intent_for) {
    std::vector<PermissionIntent> intents;
    for (const std::string& name : names) intents.push_back(intent_for(name));
    return intents;
  };
  add("ExecCommand", asked.runs);
  if (!changes) {
    add("Read", each(asked.files, [&](auto& it) { return ReadPathIntent{it, asked.searches}; }));
    add("WebFetch", each(asked.addresses, [](auto& it) { return NetworkIntent{it}; }));
  }
  // Whatever the agent calls it, and whatever it runs beside, a diff is no look.
  const bool has_only_diffs = runs || only_looks || is({ToolKind::read, ToolKind::search});
  const auto& changed = has_only_diffs ? asked.changed : asked.files;
  const auto writes = each(changed, [](auto& it) { return WritePathIntent{it}; });
  if (!is({ToolKind::remove})) {
    add("Write", writes);
    add("Edit", writes);
  }
  if (is({ToolKind::remove, ToolKind::move})) {
    add("Delete", each(changed, [](auto& it) { return DeletePathIntent{it}; }));
  }
  // Beside a command may stand what the agent runs as well. A server's tool may be forbidden
  // whatever it runs, but does no more than that: some agents have their shell from a server.
  const bool says_all = runs && asked.is_known;
  if (!says_all || title.starts_with("mcp__")) {
    parts.push_back({title, {CustomIntent{title, ""}}, only_looks || says_all});
  }
  return parts;
}

// Whether that is the same, as far as the agent had written it when it told of it.
bool begins(const PermissionIntent& told, const PermissionIntent& asked) {
  return told.index() == asked.index() && resource_of(asked).starts_with(resource_of(told));
}

}  // namespace

std::vector<AskedPart> asked_parts(const acp::PermissionRequest& request) {
  std::vector<AskedPart> parts = parts_of(request.tool_call);
  if (!request.told) return parts;
  std::vector<PermissionIntent> asked;
  for (const AskedPart& part : parts) std::ranges::copy(part.intents, std::back_inserter(asked));
  acp::ToolCallUpdate told = request.told();
  const auto has_input = [](const acp::ToolCallUpdate& call) {
    return call.raw_input.value_or(JsonObject()) != JsonObject();
  };
  // Where the request runs a command, the files that were told are no more than places.
  const bool runs = std::ranges::any_of(
      asked, [](const PermissionIntent& it) { return it.as<ExecShellIntent>() != nullptr; });
  if (runs && !has_input(told)) told.raw_input = request.tool_call.raw_input;
  if (told.kind.value_or(acp::ToolKind::other) == acp::ToolKind::other) {
    told.kind = request.tool_call.kind;
  }
  for (AskedPart& part : parts_of(told)) {
    std::erase_if(part.intents, [&](const PermissionIntent& it) {
      // Any other title is only what the agent calls it.
      return (it.as<CustomIntent>() && !part.tool.starts_with("mcp__")) ||
             std::ranges::any_of(asked,
                                 [&](const PermissionIntent& now) { return begins(it, now); });
    });
    part.was_told = true;
    if (!part.intents.empty()) parts.push_back(std::move(part));
  }
  // Some say in a title alone what they run, and behind it where and what for.
  const auto kind = request.tool_call.kind ? request.tool_call.kind : told.kind;
  const auto title = request.tool_call.title ? request.tool_call.title : told.title;
  if (kind == acp::ToolKind::execute && title && !has_input(told) &&
      !has_input(request.tool_call)) {
    const std::string line = title->substr(0, title->find(" [current working directory "));
    parts.push_back(
        {.tool = "ExecCommand", .intents = {ExecShellIntent{.command = line}}, .is_guess = true});
  }
  return parts;
}

acp::PermissionResponse answer_unasked(const acp::PermissionRequest& request, bool allow) {
  if (allow) return select(request.options, {PermissionKind::allow_once});
  return select(request.options, {PermissionKind::reject_once, PermissionKind::reject_always});
}

acp::PermissionResponse answer_of_user(const std::vector<acp::PermissionOption>& options,
                                       bool approve, const std::optional<std::string>& option_id) {
  if (option_id) return {acp::PermissionSelected{*option_id}};
  // A plain answer means this once, wherever the agent has put that.
  using enum PermissionKind;
  const auto answer = approve ? select(options, {allow_once, allow_always})
                              : select(options, {reject_once, reject_always});
  if (answer.outcome.as<acp::PermissionSelected>()) return answer;
  return {acp::PermissionSelected{approve ? "allow_once" : "reject_once"}};
}

std::optional<acp::PermissionKind> kind_of(const acp::PermissionResponse& answer,
                                           const std::vector<acp::PermissionOption>& options) {
  const auto* chosen = answer.outcome.as<acp::PermissionSelected>();
  if (!chosen) return std::nullopt;
  const auto option = std::ranges::find(options, chosen->option_id, &acp::PermissionOption::id);
  return option == options.end() ? std::nullopt : std::optional(option->kind);
}

bool allows(const acp::PermissionResponse& answer,
            const std::vector<acp::PermissionOption>& options) {
  if (const auto kind = kind_of(answer, options)) {
    return kind == PermissionKind::allow_once || kind == PermissionKind::allow_always;
  }
  const auto* chosen = answer.outcome.as<acp::PermissionSelected>();
  return chosen && chosen->option_id.starts_with("allow");
}

}  // namespace brask
