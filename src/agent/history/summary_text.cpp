/*
 * Writes the texts on both sides of a compaction. Before it, serialize_for_summary() turns the
 * items into plain text, and summary_prompt() puts that before the instructions for the model that
 * sums up. After it, summary_item() makes one user message of the summary, the facts of the
 * manifest and the last words of the user, in the format of the provider. The facts are shortened
 * on a copy until they fit, so the manifest that was passed in keeps all of them.
 */
#include "agent/history/summary_text.h"

#include <algorithm>
#include <functional>

#include "agent/history/context_size.h"
#include "agent/history/convert_items.h"
#include "agent/history/image_tokens.h"
#include "agent/truncate_middle.h"
#include "base/json/elements.h"
#include "base/json/text_of.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

constexpr std::string_view kInstructions =
    "Produce a concise checkpoint for another assistant to continue this work:\n"
    "## Goal\n"
    "## Constraints & Preferences\n"
    "## Progress\n"
    "### Done\n"
    "### In Progress\n"
    "### Blocked\n"
    "## Key Decisions\n"
    "## Next Steps\n"
    "## Critical Context\n"
    "Preserve exact file paths, function names, error messages, user requirements and unresolved "
    "requests.\n"
    "If a previous summary is supplied, update it with the new conversation; preserve "
    "still-relevant facts.\n"
    "Include read-files and modified-files lists when supported by the conversation. Do not invent "
    "file operations.\n"
    "Only summarize information present in the input. Omit obsolete or redundant details.";

// The model reads the facts in every request. The history keeps all of them.
constexpr std::size_t kMostFacts = 40'000;

std::string in_block(const std::string& name, std::string_view text) {
  return "<" + name + ">\n" + std::string(text) + "\n</" + name + ">\n\n";
}

// Gives how many that were.
std::size_t drop_oldest(std::map<std::string, Sourced<FileVersion>>& files, std::size_t kept) {
  std::vector<std::pair<std::string, std::string>> by_age;  // ids of entries begin with their time
  // The id comes first in the pair, so it decides the order, and the path only among changes of
  // the same entry.
  for (const auto& [path, change] : files) by_age.emplace_back(change.source_entry_id, path);
  std::ranges::sort(by_age);
  // What remains in the list is what goes: of 9 files with `kept` 4, the 5 oldest. `kept` must not
  // be greater than the number of files, or the subtraction wraps around.
  by_age.resize(by_age.size() - kept);
  for (const auto& [id, path] : by_age) files.erase(path);
  return by_age.size();
}

// The longest ones, of so many bytes together. Gives how many that were.
std::size_t drop_longest(std::map<std::string, std::string>& rules, std::size_t bytes) {
  // Copies of the texts, since the rules are erased while the list is in use.
  std::vector<std::string> by_size;
  for (const auto& [text, source] : rules) by_size.push_back(text);
  std::ranges::stable_sort(by_size, std::greater(), &std::string::size);
  std::size_t dropped = 0;
  // Counts a rule as its text, its id and the 6 characters of JSON around them. Escapes are not
  // counted, so this is an estimate, and facts_text() measures again afterwards.
  for (std::size_t gone = 0; dropped < by_size.size() && gone < bytes; ++dropped) {
    const auto rule = rules.find(by_size[dropped]);
    gone += rule->first.size() + rule->second.size() + std::string_view(R"("":"",)").size();
    rules.erase(rule);
  }
  return dropped;
}

// Writes the facts as JSON and drops some until they fit: first the older files, by halves, then
// the longest rules, and only at last a piece out of the middle of the text.
std::string facts_text(const CompactionManifest& manifest, std::uint64_t most_tokens) {
  CompactionManifest kept = manifest;
  std::string text = write_record(kept);
  // How many bytes are too many. A text of 200'000 bytes estimated at 50'000 tokens, with 5'000
  // allowed, may keep 200'000 * 5'000 / 50'000 = 20'000, so 180'000 are surplus. With 16'000
  // allowed it would be 64'000, and kMostFacts is the tighter limit.
  const auto surplus = [&] {
    const std::uint64_t tokens = estimate_item_tokens(text, ProviderKind::openai_chat);
    std::size_t most = kMostFacts;
    if (tokens > most_tokens) most = std::min(most, text.size() * most_tokens / tokens);
    return text.size() - std::min(text.size(), most);
  };
  auto& rules = kept.facts.hard_constraints;
  auto& files = kept.facts.changed_files;
  std::size_t left_out_files = 0, left_out_rules = 0;
  while (const std::size_t bytes = surplus()) {
    // Halving stops at 8 or fewer: 900 files become 450, 225, 112, 56, 28, 14 and 7, if the text
    // is too long all the way.
    constexpr std::size_t kFewFiles = 8;
    // Half a rule may say the opposite. The longest is the least likely to be one.
    if (files.size() > kFewFiles) {
      left_out_files += drop_oldest(files, files.size() / 2);
    } else if (!rules.empty()) {
      left_out_rules += drop_longest(rules, bytes);
    } else {
      // Has to leave the loop: writing `kept` again would bring the long text back, and it would
      // go round forever.
      text = truncate_middle(text, text.size() - bytes);
      break;
    }
    text = write_record(kept);
  }
  // These remarks come after the measuring, so they stand on top of the limit.
  if (left_out_files > 0) {
    text += fill_in("\n({} older changed files are left out.)", left_out_files);
  }
  if (left_out_rules > 0) {
    text += fill_in("\n({} longer constraints are left out.)", left_out_rules);
  }
  return text;
}

}  // namespace

std::string serialize_for_summary(const WireItems& items, ProviderKind kind) {
  std::string all;
  const auto add = [&](const std::string& speaker, const std::string& text) {
    all += (all.empty() ? "[" : "\n\n[") + speaker + "]: " + text;
  };
  // Converted to one format first, so that the code below has to know only the fields of that one.
  for (const Json& message : convert_items(items, kind, ProviderKind::openai_chat)) {
    const Json& content = message["content"];
    std::string text = text_of_content(content);
    // Also added when the text is empty, so that each call is seen to have had its result.
    if (message["role"] == "tool") {
      add("Tool result", text);
      continue;
    }
    // Makes the text non-empty, so a message of nothing but images still gets its line.
    if (content.array() && std::ranges::any_of(*content.array(), is_image_part)) {
      text += " [image attached; visual content not summarized]";
    }
    // A message that only calls tools has no text and gives just the lines of its calls.
    if (!text.empty()) add(message["role"] == "assistant" ? "Assistant" : "User", text);
    for (const Json& call : elements(message["tool_calls"])) {
      const Json& function = call["function"];
      add("Assistant tool call",
          text_or(function["name"]) + "(" + text_or(function["arguments"], "{}") + ")");
    }
  }
  return all;
}

// The instructions stand last, behind all they speak of. Without a previous summary its block is
// left out altogether.
std::string summary_prompt(std::string_view conversation, std::string_view previous_summary) {
  std::string prompt = in_block("conversation", conversation);
  if (!previous_summary.empty()) prompt += in_block("previous-summary", previous_summary);
  return prompt.append(kInstructions);
}

Json summary_item(ProviderKind kind, std::string_view summary,
                  const std::optional<CompactionManifest>& manifest, std::uint64_t most_fact_tokens,
                  const UserWords& words) {
  std::string text =
      "The conversation history before this point was compacted into the following summary:"
      "\n\n<summary>\n" +
      std::string(summary) + "\n</summary>";
  if (manifest) {
    text +=
        "\n\nBranch facts from committed entries (as of this cut; authoritative over summary "
        "prose):\n" +
        facts_text(*manifest, most_fact_tokens);
    if (!manifest->facts.hard_constraints.empty()) {
      text +=
          "\nWith each constraint stands the entry in which the user has said it last; the ids of "
          "entries begin with their time. Where two speak of the same, the later one holds, and "
          "what the user says after this summary holds over both.";
    }
  }
  if (!words.text.empty()) {
    text += "\n\nWhat the user has said last, word for word:\n<user-message>\n" + words.text +
            "\n</user-message>";
  }
  if (!words.images.empty()) text += "\n\nImages that the user has shown before:";
  // All text is in the first part and ends with the sentence that announces the images, so they
  // must follow it directly.
  std::vector<Json> parts = {text_part(text)};
  parts.insert(parts.end(), words.images.begin(), words.images.end());
  return wire_format(kind).user_message(parts);
}

}  // namespace brask
