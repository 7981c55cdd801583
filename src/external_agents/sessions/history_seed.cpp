/*
 * Turns stored turns into a text that lets an agent without memory of them go on. seeded_history
 * goes from the newest ended turn back, has told put each into a block and stops when the room is
 * used up; the blocks are then joined in order of time. An interrupted turn also gets a
 * checkpoint, made of sections that are drawn from its tool calls and thoughts. unheard_words is
 * the smaller counterpart for messages that the agent hasn't got. Both collect through
 * LatestLines, so what is old gives way to what is new.
 */
#include "external_agents/sessions/history_seed.h"

#include <algorithm>
#include <array>
#include <initializer_list>

#include "base/containers/add_once.h"
#include "base/json/elements.h"
#include "base/json/first_member.h"
#include "base/text/ascii.h"
#include "base/text/joined.h"
#include "base/text/lines.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/text/without_slashes.h"
#include "external_agents/client/file_arguments.h"
#include "sessions/records/external_binding.h"

namespace brask {

namespace {

using Text = std::optional<std::string>;
using Lines = std::vector<std::string>;

constexpr std::string_view kBegin =
    "<brask_prior_conversation_history>\n"
    "This session continues from prior conversation history (forked, switched account, or "
    "reattached after a remote session reset). Use the transcript and checkpoint below as your "
    "conversation memory, and continue directly from the recorded progress and findings without "
    "redoing already completed exploration or tool calls unless needed to verify changes.\n\n";
// Closes the tag that kBegin opens, and also the one in unheard_words, which has a beginning of
// its own. The tag's name must stay the same in all three.
constexpr std::string_view kEnd = "\n</brask_prior_conversation_history>";

std::string head(std::string_view text, std::size_t limit) { return shortened(trim(text), limit); }

// The mark for what was cut comes on top of the limit, so the result may be one character longer.
std::string tail(std::string_view text, std::size_t limit) {
  text = trim(text);
  const std::string_view kept = last_characters(text, limit);
  return (kept.size() < text.size() ? "…" : "") + std::string(kept);
}

// Keeps two fifths from the beginning and the rest from the end, with five characters for the gap:
// a limit of 420 gives 168 + 5 + 247. The limit must be at least 7, or the unsigned subtraction
// below wraps around.
std::string without_middle(std::string_view text, std::size_t limit) {
  text = trim(text);
  if (first_characters(text, limit).size() == text.size()) return std::string(text);
  const std::size_t beginning = 2 * limit / 5;
  return std::string(first_characters(text, beginning)) + " ... " +
         std::string(last_characters(text, limit - beginning - 5));
}

// "C:\a\b\c\d.cpp" becomes "…/b/c/d.cpp", while a path of up to three parts is kept whole. The
// sections use the result as the key of a file, so paths that end in the same three parts share
// one entry.
std::string short_path(std::string_view path) {
  std::string all(trim(path));
  std::ranges::replace(all, '\\', '/');
  all.resize(without_slashes_at_end(all).size());
  std::vector<std::string_view> parts;
  for (std::string_view rest = all; !rest.empty();) {
    const std::string_view part = take_until('/', rest);
    if (!part.empty()) parts.push_back(part);
  }
  if (parts.size() <= 3) return all;
  return "…/" + joined(std::vector(parts.end() - 3, parts.end()), "/");
}

// The texts in what a tool has answered.
void collect_texts(const Json& value, int depth, Lines& texts) {
  // Bounds the work on large or deeply nested results. The check is made on entry, so lists simply
  // add nothing more once twelve texts are there.
  constexpr std::size_t kMost = 12;
  if (depth > 8 || texts.size() >= kMost) return;
  if (const auto text = value.text()) {
    texts.emplace_back(*text);
  } else if (const JsonArray* items = value.array()) {
    for (const Json& item : *items) collect_texts(item, depth + 1, texts);
  } else if (value.object()) {
    // The first name in the list that yields an entry wins, and the others are ignored: {"stdout":
    // "ok", "stderr": "warn"} gives "ok" alone. The order of the names is therefore their rank.
    const std::size_t before = texts.size();
    for (const char* name :
         {"summary", "output", "stdout", "text", "message", "result", "stderr", "content"}) {
      if (const Json* member = value.find(name)) collect_texts(*member, depth + 1, texts);
      if (texts.size() > before) return;
    }
  }
}

Text texts_in(const Json& value) {
  Lines texts;
  collect_texts(value, 0, texts);
  for (std::string& text : texts) text = trim(text);
  std::erase(texts, "");
  return texts.empty() ? std::nullopt : Text(joined(texts, " | "));
}

// What a tool did, by its name.

struct Tool {
  // Refers into the turn, which must outlive the tools made from it.
  const ToolItemData& item;
  std::string name;  // in lower case

  explicit Tool(const ToolItemData& item) : item(item), name(to_lower(trim(item.tool_name))) {}

  const Json& input() const { return item.tool_call.input; }
  // The tool's name is in lower case by now, so the names given here must be too: "execcommand"
  // also finds "ExecCommand".
  bool is(std::initializer_list<std::string_view> names) const {
    return std::ranges::find(names, name) != names.end();
  }
  bool has(std::string_view part) const { return name.find(part) != name.npos; }

  bool reads() const { return is({"read_file", "readfile", "read"}); }
  bool plans() const { return has("update_steps") || is({"todowrite", "todo_write"}); }
  bool delegates() const {
    return has("invoke_subagent") || has("super_agent_dispatch") || has("worker_start") ||
           has("worker_read") || is({"subagent"});
  }
  const char* change() const {
    if (is({"edit", "patch", "replace", "edit_file"})) return "edited";
    if (is({"write", "create", "write_file"})) return "wrote";
    if (is({"delete", "remove", "delete_file"})) return "deleted";
    return nullptr;
  }
  // A call without any result, such as one that was cut off, doesn't count as failed.
  bool failed() const { return item.tool_result && !item.tool_result->success; }

  // The input is asked first, as it is there even if the call never ended. The result helps out
  // when the input names no file.
  Text path() const {
    auto path = first_text(input(), kFileArguments);
    if (path || !item.tool_result) return path;
    return first_text(item.tool_result->result, {"file_path", "path"});
  }

  // Goes from the most telling source to the least: the error of a failed call, the text made for
  // the assistant, the count of matches, the list of files, then whatever texts are found. A
  // failed call without any error text gives nothing, so its result can't pass for a success.
  Text result(std::size_t limit) const {
    if (!item.tool_result) return std::nullopt;
    const ToolResultData& result = *item.tool_result;
    if (!result.success) {
      const Text error =
          result.error && !is_blank(*result.error) ? result.error : texts_in(result.result);
      return error ? Text("error: " + head(one_line(*error), limit)) : std::nullopt;
    }
    if (result.result_for_assistant && !is_blank(*result.result_for_assistant)) {
      return without_middle(one_line(*result.result_for_assistant), limit);
    }
    if (const auto matches = result.result["total_matches"].natural()) {
      const auto files = result.result["file_count"].natural();
      return std::to_string(*matches) + " match(es)" +
             (files ? " in " + std::to_string(*files) + " file(s)" : "");
    }
    if (const JsonArray* files = result.result["files"].array()) return found_files(*files, limit);
    const Text texts = texts_in(result.result);
    return texts ? Text(without_middle(one_line(*texts), limit)) : std::nullopt;
  }

 private:
  static std::string found_files(const JsonArray& files, std::size_t limit) {
    Lines names;
    for (const Json& file : files) {
      // Names at most four, but counts all entries, also those that aren't texts. Six files give
      // "6 file(s): a, b, c, d, +2 more".
      if (names.size() < 4 && file.text()) names.push_back(short_path(*file.text()));
    }
    std::string text = std::to_string(files.size()) + " file(s): " + joined(names, ", ");
    if (files.size() > names.size()) {
      text += ", +" + std::to_string(files.size() - names.size()) + " more";
    }
    return head(text, limit);
  }
};

std::vector<Tool> tools_of(const DialogTurnData& turn) {
  std::vector<Tool> tools;
  for (const ModelRoundData& round : turn.model_rounds) {
    for (const ToolItemData& item : round.tool_items) tools.emplace_back(item);
  }
  return tools;
}

// Lines that are found from the last to the first, as long as there is room for them.
class LatestLines {
 public:
  explicit LatestLines(std::size_t room) : room_(room) {}

  bool add(std::string line) {
    const std::size_t size = count_characters(line);
    // The first line is taken even if it is longer than the room, so that one huge entry doesn't
    // leave the section empty. After 1400 of 1500 characters a line of 150 is turned away. Titles
    // and line breaks aren't counted.
    if (!lines_.empty() && used_ + size > room_) return false;
    used_ += size;
    lines_.push_back(std::move(line));
    return true;
  }
  bool has(const std::string& line) const {
    return std::ranges::find(lines_, line) != lines_.end();
  }
  const Lines& lines() const { return lines_; }
  // Nothing when there are none.
  Text under(std::string_view title) const {
    if (lines_.empty()) return std::nullopt;
    // The lines were added from the newest back, so they are turned round here to read in order of
    // time.
    return std::string(title) + joined(Lines(lines_.rbegin(), lines_.rend()), "\n");
  }

 private:
  const std::size_t room_;
  std::size_t used_ = 0;
  Lines lines_;
};

// The sections of a checkpoint. Each is nothing when there is nothing to say.

Text plan(const std::vector<Tool>& tools) {
  Lines latest;
  for (const Tool& tool : tools) {
    if (!tool.plans()) continue;
    Lines entries;
    for (const Json& step : elements(first_member(tool.input(), {"steps", "todos"}))) {
      const Text text = trimmed_text(first_member(step, {"title", "content", "description"}));
      if (!text) continue;
      entries.push_back('[' + trimmed_text(step["status"]).value_or("pending") + "] " +
                        head(*text, 100));
    }
    // Each plan replaces the one before, since only the latest state matters. A call without
    // readable steps leaves the earlier plan in place.
    if (!entries.empty()) latest = std::move(entries);
  }
  if (latest.empty()) return std::nullopt;
  return "- Plan progress: " + head(joined(latest, "; "), 800);
}

Text changed_files(const std::vector<Tool>& tools) {
  // A vector keeps the files in the order of their first change, while the text tells the last
  // one: writing a, editing b and deleting a gives "deleted a, edited b".
  std::vector<std::pair<std::string, std::string>> changes;  // what was done last, by path
  for (const Tool& tool : tools) {
    const char* change = tool.change();
    const Text path = change ? tool.path() : std::nullopt;
    if (!path) continue;
    const std::string name = short_path(*path);
    auto found = std::ranges::find(changes, name, [](const auto& it) { return it.first; });
    if (found == changes.end()) found = changes.insert(found, {name, ""});
    found->second = std::string(change) + ' ' + name + (tool.failed() ? " (failed)" : "");
  }
  if (changes.empty()) return std::nullopt;
  Lines all;
  for (auto& [name, change] : changes) all.push_back(std::move(change));
  return "- Files modified: " + head(joined(all, ", "), 600);
}

Text findings_of_others(const std::vector<Tool>& tools) {
  LatestLines lines(1800);
  // From the newest back, so that the oldest findings are dropped when the room runs out.
  for (auto tool = tools.rbegin(); tool != tools.rend(); ++tool) {
    if (!tool->delegates()) continue;
    const Text prompt = first_text(tool->input(), {"Prompt", "prompt", "task", "summary"});
    const Text result = tool->result(420);
    if (!prompt && !result) continue;
    const Text role = first_text(tool->input(), {"Role", "role", "title", "TypeName", "type_name"});
    const std::string line = "  * " + head(role.value_or(tool->item.tool_name), 60) +
                             (prompt ? " (" + head(one_line(*prompt), 120) + ")" : "") + " => " +
                             result.value_or("[no recorded output]");
    // Stops rather than trying shorter, older ones, so that the findings shown have no hole
    // between them caused by the room.
    if (!lines.add(line)) break;
  }
  return lines.under("- Subagent findings:\n");
}

// Start 10 with a limit of 5 gives "L10-14", start 10 alone "L10+", and an end of 40 alone
// "L1-40". An end counts before a limit. The result is empty if neither start nor end is known.
std::string lines_read(const Json& input) {
  const auto start = first_natural(input, {"StartLine", "start_line", "startLine", "offset"});
  const auto end = first_natural(input, {"EndLine", "end_line", "endLine"});
  const auto limit = input["limit"].natural().value_or(0);
  const auto text = [](std::uint64_t line) { return std::to_string(line); };
  if (!start) return end ? "L1-" + text(*end) : "";
  if (end) return "L" + text(*start) + '-' + text(*end);
  if (limit == 0) return "L" + text(*start) + '+';
  // The sum can wrap around with an absurd limit. It is then smaller than the start, and the
  // greatest number is shown instead.
  const std::uint64_t last = *start + (limit - 1);
  return "L" + text(*start) + '-' + text(last < *start ? UINT64_MAX : last);
}

Text inspected_files(const std::vector<Tool>& tools) {
  std::vector<std::pair<std::string, Lines>> files;
  for (const Tool& tool : tools) {
    const Text path = tool.reads() ? tool.path() : std::nullopt;
    if (!path) continue;
    const std::string name = short_path(*path);
    auto found = std::ranges::find(files, name, [](const auto& it) { return it.first; });
    if (found == files.end()) found = files.insert(found, {name, {}});
    const std::string range = lines_read(tool.input());
    Lines& ranges = found->second;
    // Keeps the first three different ranges of a file. Later ones are dropped, but the file
    // itself is still listed.
    if (!range.empty() && ranges.size() < 3) add_once(ranges, range);
  }
  if (files.empty()) return std::nullopt;
  Lines all;
  for (const auto& [name, ranges] : files) {
    all.push_back(ranges.empty() ? name : name + " (" + joined(ranges, ", ") + ")");
  }
  return "- Files inspected (" + std::to_string(all.size()) + "): " + head(joined(all, ", "), 700);
}

// What a call was about, in a few words.
Text detail_of(const Tool& tool) {
  const Json& input = tool.input();
  if (tool.name == "ls") {
    const Text path = first_text(input, {"path", "directory", "dir"});
    return path ? Text(short_path(*path)) : std::nullopt;
  }
  const auto text = [&](std::size_t limit, MemberNames names) -> Text {
    const Text found = first_text(input, names);
    return found ? Text(head(one_line(*found), limit)) : std::nullopt;
  };
  if (tool.is({"bash", "shell", "execcommand", "run_command"})) {
    return text(140, {"cmd", "command", "CommandLine", "toolSummary"});
  }
  if (tool.is({"grep", "glob", "websearch", "search_web"})) {
    return text(100, {"pattern", "query", "glob", "glob_pattern", "text"});
  }
  if (tool.is({"runcode", "run_code"})) return text(120, {"description", "toolSummary", "code"});
  return text(120, {"toolSummary", "query", "pattern", "path", "url", "title", "workerId"});
}

Text recent_calls(const std::vector<Tool>& tools) {
  LatestLines lines(1500);
  for (auto tool = tools.rbegin(); tool != tools.rend() && lines.lines().size() < 8; ++tool) {
    // These calls have sections of their own in the checkpoint and would only take room from the
    // others here.
    if (tool->plans() || tool->reads() || tool->delegates() || tool->change()) continue;
    const Text detail = detail_of(*tool);
    const Text result = tool->result(220);
    if (!detail && !result) continue;
    const std::string line = "  * " + tool->item.tool_name + (detail ? " `" + *detail + "`" : "") +
                             (result ? " => " + *result : "");
    // A line that is there already is passed over, and only one that doesn't fit ends the search.
    // As the newest call comes first, a repeated call keeps its latest place.
    if (!lines.has(line) && !lines.add(line)) break;
  }
  return lines.under("- Recent tool calls & results:\n");
}

Text last_thoughts(const DialogTurnData& turn) {
  Lines thoughts;
  for (const ModelRoundData& round : turn.model_rounds) {
    for (const ThinkingItemData& item : round.thinking_items) {
      if (!is_blank(item.content)) thoughts.emplace_back(trim(item.content));
    }
  }
  // Keeps the last two thoughts of the turn, as the earlier ones are further from where it broke
  // off.
  if (thoughts.size() > 2) thoughts.erase(thoughts.begin(), thoughts.end() - 2);
  Lines lines;
  const std::string all = joined(thoughts, "\n");
  for (const std::string_view line : split_lines(all)) {
    if (!is_blank(line)) lines.emplace_back(trim(line));
  }
  // Cut at the front: the end of the thoughts is nearest to the interruption.
  const std::string text = tail(joined(lines, "\n"), 1000);
  return text.empty() ? std::nullopt : Text("- Last analysis before interruption: " + text);
}

Text checkpoint(const DialogTurnData& turn, const std::vector<Tool>& tools) {
  Lines sections;
  // The order here is the order in the text, and it matters: told cuts the end off when all is too
  // long, so the sections listed last are lost first.
  for (Text& section :
       std::array{plan(tools), changed_files(tools), findings_of_others(tools),
                  inspected_files(tools), recent_calls(tools), last_thoughts(turn)}) {
    if (section) sections.push_back(*std::move(section));
  }
  if (sections.empty()) return std::nullopt;
  return "Checkpoint from interrupted turn:\n" + joined(sections, "\n");
}

std::string answer_of(const DialogTurnData& turn) {
  Lines texts;
  for (const ModelRoundData& round : turn.model_rounds) {
    for (const TextItemData& item : round.text_items) {
      if (!is_blank(item.content)) texts.emplace_back(trim(item.content));
    }
  }
  return joined(texts, "\n\n");
}

// Why there is no answer, or only a part of one.
std::string notes_on(const DialogTurnData& turn, const std::vector<Tool>& tools, bool answered) {
  Lines notes;
  if (!tools.empty()) {
    Lines names;
    for (const Tool& tool : tools) {
      // At most five different names, while the count covers all calls: seven calls of two tools
      // give "ran 7 tool call(s) (bash, grep)".
      if (names.size() < 5) add_once(names, tool.item.tool_name);
    }
    notes.push_back("ran " + std::to_string(tools.size()) + " tool call(s) (" +
                    joined(names, ", ") + ")");
  }
  if (turn.status == TurnStatus::error) {
    const std::string error = head(turn.error.value_or(""), 240);
    notes.push_back(
        (answered ? "interrupted by error: " : "stopped before answering due to error: ") +
        (error.empty() ? "unknown error" : error));
  } else if (turn.status == TurnStatus::cancelled) {
    notes.push_back(answered ? "cancelled mid-turn" : "cancelled before answering");
  }
  return joined(notes, "; ");
}

// Gives the block for one turn, or an empty text if neither side has said or done anything worth
// telling. `newest` matters only for a turn that ended without an answer.
std::string told(const DialogTurnData& turn, bool newest) {
  const std::vector<Tool> tools = tools_of(turn);
  const std::string answer = answer_of(turn);
  const bool interrupted = turn.status == TurnStatus::error || turn.status == TurnStatus::cancelled;
  Lines parts;
  // Of an interrupted answer the end is kept, since that's where to go on. Of a finished one it is
  // the beginning.
  if (!answer.empty()) parts.push_back(interrupted ? tail(answer, 1600) : head(answer, 1600));
  if (interrupted || answer.empty()) {
    const std::string notes = notes_on(turn, tools, !answer.empty());
    if (!notes.empty()) parts.push_back("[Previous attempt " + notes + "]");
  }
  std::size_t limit = 1960;
  // The newest turn may have ended normally with tool calls but no words. Then the calls are all
  // there is to go on from, so it gets a checkpoint like an interrupted one.
  const bool silent = newest && !tools.empty() && answer.empty();
  const Text state = interrupted || silent ? checkpoint(turn, tools) : std::nullopt;
  if (state) {
    parts.push_back(*state);
    // Answer, note and checkpoint share this room. The answer comes first and may take 1600 of it.
    limit = 5500;
  } else if (const Text files = changed_files(tools)) {
    parts.push_back("[" + *files + "]");
  }
  std::string block;
  if (const std::string said = head(turn.user_message.content, 800); !said.empty()) {
    block = "User: " + said;
  }
  if (const std::string agent = head(joined(parts, "\n"), limit); !agent.empty()) {
    block += (block.empty() ? "" : "\n") + ("Assistant: " + agent);
  }
  return block;
}

}  // namespace

std::optional<std::string> seeded_history(const std::vector<DialogTurnData>& turns) {
  constexpr std::size_t kMostTurns = 12;
  // Counts the blocks only. The introduction, the end and the separators come on top.
  constexpr std::size_t kMostCharacters = 16'000;
  std::vector<const DialogTurnData*> ended;
  for (const DialogTurnData& turn : turns) {
    if (turn.status != TurnStatus::inprogress) ended.push_back(&turn);
  }
  LatestLines blocks(kMostCharacters);
  for (std::size_t at = 0; at < std::min(ended.size(), kMostTurns); ++at) {
    // Counts back from the end, so 0 is the newest ended turn and the one that told treats as
    // such. A turn still in progress was left out above and doesn't take that place.
    std::string block = told(*ended[ended.size() - 1 - at], at == 0);
    if (!block.empty() && !blocks.add(std::move(block))) break;
  }
  const Lines& latest = blocks.lines();
  if (latest.empty()) return std::nullopt;
  std::string text(kBegin);
  // Counts every ended turn that isn't shown, also one whose block was empty. With 20 ended turns
  // and 12 blocks it says 8.
  if (const std::size_t omitted = ended.size() - latest.size(); omitted > 0) {
    text += "(Earlier " + std::to_string(omitted) +
            " turn(s) omitted; showing the most recent turns below.)\n\n";
  }
  text += joined(Lines(latest.rbegin(), latest.rend()), "\n\n---\n\n");
  return text.append(kEnd);
}

// Two cases count: the turn was finished as not sent, or it still bears the sign that it was yet
// to be sent. unheard_words tells them apart by the finish reason.
bool is_unheard(const DialogTurnData& turn) {
  return turn.finish_reason == kNotSent || turn.others.find(kYetToSend);
}

std::optional<std::string> unheard_words(const std::vector<DialogTurnData>& turns,
                                         std::string_view next) {
  constexpr std::size_t kMostCharacters = 16'000;
  LatestLines words(kMostCharacters);
  bool was_stopped = false;
  // Ends at the first turn from the back that the agent has heard of. Unheard ones before that
  // aren't brought up again.
  for (auto turn = turns.rbegin(); turn != turns.rend() && is_unheard(*turn); ++turn) {
    const std::string_view said = trim(turn->user_message.content);
    std::string line = "User: " + std::string(said);
    // Skips what is empty, what the next message says anyway, and what a newer unheard turn has
    // said already.
    if (said.empty() || said == trim(next) || words.has(line)) continue;
    if (!words.add(std::move(line))) break;
    // Set only for words that are really passed on. One stopped message among them is enough for
    // the more careful wording, which then covers all of them.
    was_stopped |= turn->finish_reason == kNotSent;
  }
  auto text = words.under(
      std::string("<brask_prior_conversation_history>\nThe user has said this before, and ") +
      (was_stopped
           ? "it was stopped before you heard of it. Don't do it unless the message below "
             "asks for that.\n\n"
           : "the application ended before you heard of it. The message below is newer.\n\n"));
  if (text) text->append(kEnd);
  return text;
}

}  // namespace brask
