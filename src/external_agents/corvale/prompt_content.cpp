/*
 * Turns the blocks of a prompt into one text and a list of images, finds the commands that a user
 * can type, and works out what a turn has used. `read_prompt` sends each block through
 * BlockReader, which adds to one PromptContent in the order of the blocks. The table `kCommands`
 * serves both `command_in` and `corvale_commands`, so what the client is offered is also what is
 * understood.
 */
#include "external_agents/corvale/prompt_content.h"

#include "base/text/ascii.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "external_agents/client/words_before.h"
#include "models/wire/image_part.h"

namespace brask {

namespace {

struct BlockReader {
  PromptContent& read;

  void operator()(const acp::TextContent& it) {
    add(it.text);
    // The first text block that isn't blank gives these words, and later ones leave them alone.
    // They end at the first line break: "\nFix it\nsoon" gives "Fix it".
    if (!read.first_words.empty()) return;
    const std::string_view words = trim(it.text);
    read.first_words = words.substr(0, words.find('\n'));
  }
  void operator()(const acp::ImageContent& it) {
    read.images.push_back(image_part(it.mime_type, it.data));
  }
  // Sounds are dropped, and leave no trace in the text.
  void operator()(const acp::AudioContent&) {}
  void operator()(const acp::ResourceLink& it) {
    add(fill_in("[Resource: {} ({})]", it.name, it.uri));
  }
  void operator()(const acp::EmbeddedResource& it) {
    const acp::ResourceContents& contents = it.resource;
    // Text goes before binary data when a resource has both. Binary data is only passed on as an
    // image; of anything else the model learns just the address.
    if (contents.text) {
      add(fill_in("[Resource: {}]\n{}", contents.uri, *contents.text));
    } else if (contents.blob && contents.mime_type.value_or("").starts_with("image/")) {
      read.images.push_back(image_part(*contents.mime_type, *contents.blob));
    } else {
      add(fill_in("[Binary resource: {}]", contents.uri));
    }
  }

  void add(const std::string& part) {
    // Asks whether there was a part, and not whether the text is empty: an empty first block
    // followed by "a" gives "\na".
    if (has_text) read.text += "\n";
    read.text += part;
    has_text = true;
  }
  bool has_text = false;
};

struct PromptCommand {
  CorvaleCommand command;
  std::string_view word;
  std::string_view description;
};
constexpr PromptCommand kCommands[] = {
    {CorvaleCommand::compact, "/compact", "Compact earlier transcript turns into a summary"},
    {CorvaleCommand::status, "/status",
     "Show active model, shell, token meter, and transcript path"},
    {CorvaleCommand::context, "/context", "Inspect editable transcript.json size and edit counter"},
};

}  // namespace

// A prompt with only an image isn't empty.
bool PromptContent::empty() const { return is_blank(text) && images.empty(); }

PromptContent read_prompt(const std::vector<acp::ContentBlock>& blocks) {
  PromptContent read;
  BlockReader reader{read};
  for (const acp::ContentBlock& block : blocks) std::visit(reader, block);
  return read;
}

std::optional<CorvaleCommand> command_in(std::string_view prompt) {
  prompt = trim(without_words_before(prompt));
  // The prompt is trimmed, so something does follow the space: this command may have words after
  // it. The others have to stand alone, and "/status now" is no command.
  if (prompt.starts_with("/compact ")) return CorvaleCommand::compact;
  for (const PromptCommand& it : kCommands) {
    if (equal_ignoring_case(prompt, it.word)) return it.command;
  }
  return std::nullopt;
}

std::vector<acp::AvailableCommand> corvale_commands() {
  std::vector<acp::AvailableCommand> all;
  for (const PromptCommand& it : kCommands) {
    // Clients get the names without the slash.
    all.push_back({std::string(it.word.substr(1)), std::string(it.description)});
  }
  return all;
}

acp::PromptResponse metered_response(acp::StopReason reason, const SessionMeta& before,
                                     const SessionMeta& after, const std::string& model) {
  acp::PromptResponse response{reason};
  // The counters are unsigned: if one fell from 100 to 40, the difference would wrap around to a
  // huge number. Then the response goes out without usage.
  const bool has_counted_on = after.input_tokens >= before.input_tokens &&
                              after.output_tokens >= before.output_tokens &&
                              after.cached_tokens >= before.cached_tokens &&
                              after.cache_write_tokens >= before.cache_write_tokens;
  const std::uint64_t input = after.input_tokens - before.input_tokens;
  const std::uint64_t output = after.output_tokens - before.output_tokens;
  if (!has_counted_on || (input == 0 && output == 0)) return response;
  const auto unless_none = [](std::uint64_t tokens) {
    return tokens == 0 ? std::nullopt : std::optional(tokens);
  };
  // The total leaves the cache counters out: 120 tokens in and 30 out give 150, whatever was
  // cached. A cache count of zero is sent as missing.
  response.usage = {
      .total = input + output,
      .input = input,
      .output = output,
      .cached_read = unless_none(after.cached_tokens - before.cached_tokens),
      .cached_write = unless_none(after.cache_write_tokens - before.cache_write_tokens)};
  response.meta = Json{{acp::kUsageModel, model}};
  return response;
}

}  // namespace brask
