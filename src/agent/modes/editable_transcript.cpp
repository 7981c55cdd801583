#include "agent/modes/editable_transcript.h"

#include <algorithm>
#include <set>

#include "base/crypto/hash.h"
#include "base/files/atomic_write_json.h"
#include "base/files/read_file.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

constexpr std::string_view kBeginning =
    "You are a coding agent. You run inside a minimal framework: one loop that sends this "
    "conversation to you, executes the tools you call, and appends their results. Nothing else is "
    "decided for you. How you approach the task, how you use your context, and so on are all yours "
    "to manage. We do not restrict how you complete the task; your goal is to complete it as "
    "efficiently and accurately as possible, giving it your best effort.\n\n";

constexpr std::string_view kEnd =
    "After each turn the framework appends one line with the turn number, the current context "
    "size, tokens and cost so far, and elapsed time. When the task is done, reply without calling "
    "a tool: that reply ends the task, so say what was produced and where.";

// The file's path, how an image is written, and the path again.
constexpr std::string_view kYourContext =
    "Your editable context is stored in {}. The framework writes it after every turn. You can edit "
    "it to remove, shorten or reorganize anything; if the file changes, your version is what gets "
    "sent next. Good context management should reduce overhead and remove irrelevant information "
    "from the context so you can stay more focused and do better work. To view an image, add it as "
    "{} to {}; you will see it on the next turn.\n\n";

constexpr std::string_view kCacheTip =
    "\n\nCache tip: Edit transcript.json sparingly (only when context is genuinely bloated) to "
    "preserve prompt cache hits; invalid edits are automatically rolled back.";

std::string prompt(const CorvaleConfig& config, const std::optional<std::string>& file) {
  // By ProviderKind.
  constexpr std::array kImages = {"an input_image part", "an image block", "an image_url part",
                                  "an inlineData part"};
  std::string text(kBeginning);
  text += config.batch_read_files ? "Tools: bash, read_files (fast batch file reader).\n\n"
                                  : "Tool: bash.\n\n";
  if (!file) {
    text +=
        "This session targets a remote workspace, so context compaction is managed automatically "
        "by the host kernel.\n\n";
    return text.append(kEnd);
  }
  text += fill_in(kYourContext, *file, kImages[static_cast<std::size_t>(config.provider)], *file);
  return text.append(kEnd).append(kCacheTip);
}

// What a model has to know of a result that it has left without its call.
struct ResultFaults {
  std::string_view unnamed;
  std::string_view unknown;
};
// By ProviderKind.
constexpr ResultFaults kResultFaults[] = {
    {"`function_call_output` is missing `call_id`",
     "`function_call_output` references unknown/deleted `call_id` `{}`"},
    {"`tool_result` block is missing `tool_use_id`",
     "`tool_result` references `{}` which is missing from the preceding assistant `tool_use` turn"},
    {"`role=tool` message is missing `tool_call_id`",
     "`role=tool` message references unknown/deleted `tool_call_id` `{}`"},
    {"`functionResponse` part is missing `name`",
     "`functionResponse` references `{}` without a preceding `functionCall`"}};

// Throws Failure when no service would take the items: each result needs its call before it.
WireItems read_items(std::string_view text, ProviderKind provider) {
  const Json transcript = [&] {
    try {
      return parse_json(text);
    } catch (const JsonError& error) {
      throw Failure(fill_in("invalid JSON syntax: {}", error.what()));
    }
  }();
  const JsonArray* const items = transcript["items"].array();
  if (!items) throw Failure("top-level `items` must be a JSON array");
  if (items->empty()) throw Failure("`items` array cannot be empty");
  std::set<std::string> calls;
  for (std::size_t at = 0; at < items->size(); ++at) {
    const Json& item = (*items)[at];
    if (!item.object()) throw Failure(fill_in("item[{}] must be a JSON object", at));
    // This one wants the results right behind the calls.
    if (provider == ProviderKind::anthropic && is_of_model(item)) calls.clear();
    const ItemCalls found(item);
    calls.insert(found.made.begin(), found.made.end());
    for (const std::string& id : found.answered) {
      if (calls.contains(id)) continue;
      const ResultFaults& faults = kResultFaults[static_cast<std::size_t>(provider)];
      throw Failure(fill_in("item[{}] ", at) +
                    (is_blank(id) ? std::string(faults.unnamed) : fill_in(faults.unknown, id)));
    }
  }
  return *items;
}

class EditableTranscript final : public KernelExtension {
 public:
  std::string_view id() const override { return "brask.corvale_transcript_projection"; }

  void on_mount(ExtensionMountCtx& session) override {
    const bool is_local = !session.ports.workspace->is_remote();
    if (is_local) file_ = session.session_dir / "transcript.json";
    session.append_system_prompt(
        prompt(session.config, is_local ? std::optional(to_utf8(file_.native())) : std::nullopt));
  }

  void transform_context(TransformContextCtx& request) override {
    if (file_.empty()) return;
    if (const auto edited = edited_text()) adopt(*edited, request);
    written_ = write(file_, request.items);
    written_items_ = request.items.size();
  }

  CompactionContribution before_compaction(std::uint64_t, std::string_view) override {
    if (!file_.empty() && edited_text()) {
      throw Failure(
          "Cannot compact: transcript.json contains edits not present in the active branch");
    }
    return {};
  }

  // The file tells another story then.
  void on_branch_switch(std::string_view) override { written_.reset(); }

 private:
  // Gives the digest of what the file holds then.
  static std::string write(const std::filesystem::path& file, const WireItems& items) {
    const std::string text = write_json_pretty({{"items", items}});
    atomic_write_serialized(file, text, {.mode = kOwnerOnly});
    return sha256(text + "\n");
  }

  // Nothing unless somebody else has written the file since we did.
  std::optional<std::string> edited_text() const {
    if (!written_) return std::nullopt;
    auto text = read_file(file_);
    return text && sha256(*text) != *written_ ? text : std::nullopt;
  }

  void adopt(const std::string& text, TransformContextCtx& request) const {
    const ProviderKind provider = request.config.provider;
    try {
      // With what was said since the file was written, such as the call that has changed it.
      WireItems edited = read_items(text, provider);
      const std::size_t known = std::min(written_items_, request.items.size());
      edited.insert(edited.end(), request.items.begin() + known, request.items.end());
      write(file_.native() + ".bak", request.items);
      request.items = std::move(edited);
    } catch (const Failure& fault) {
      wire_format(provider).append_note(
          request.items, request.config.model,
          fill_in("[Corvale transcript guard] Rejected and rolled back invalid edit to "
                  "transcript.json ({}). Previous healthy transcript restored.",
                  fault.what()));
    }
    request.keep();
  }

  std::filesystem::path file_;          // empty when there is none
  std::optional<std::string> written_;  // the digest of what we have written last
  std::size_t written_items_ = 0;
};

}  // namespace

std::shared_ptr<KernelExtension> editable_transcript() {
  return std::make_shared<EditableTranscript>();
}

}  // namespace brask
