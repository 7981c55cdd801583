#include "agent/modes/editable_transcript.h"

#include <algorithm>
#include <ranges>
#include <set>

#include "agent/engine_session.h"
#include "agent/history/convert_items.h"
#include "base/crypto/hash.h"
#include "base/files/atomic_write_json.h"
#include "base/files/json_file.h"
#include "base/files/read_file.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/lines.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

// A version of the file that we have written.
struct WrittenTranscript {
  std::string digest;
  std::uint64_t items = 0;
  std::string last_item;  // its digest

  static WrittenTranscript of(const WireItems& items, std::string_view text) {
    return {sha256_hex(text), items.size(), items.empty() ? "" : digest_of(items.back())};
  }
  static std::string digest_of(const Json& item) { return sha256_hex(write_json(item)); }

  // How many of these items stood in that version.
  std::size_t known_in(const WireItems& now) const {
    if (digest.empty()) {  // nobody has noted it: all but what has just been said
      const auto is_older = [](const Json& item) {
        return is_of_model(item) || !ItemCalls(item).answered.empty();
      };
      return now.rend() - std::find_if(now.rbegin(), now.rend(), is_older);
    }
    const auto is_last = [&](const Json& item) { return digest_of(item) == last_item; };
    if (items > 0 && items <= now.size() && is_last(now[items - 1])) return items;
    // What came before may have been summed up.
    const auto found = std::find_if(now.rbegin(), now.rend(), is_last);
    return found != now.rend() ? now.rend() - found : std::min<std::size_t>(items, now.size());
  }

  static void fields(auto& f, auto& it) {
    f("digest", it.digest, required);
    f("items", it.items, required);
    f("last_item", it.last_item, required);
  }
};

// The latest, and the one before it: a crash may have kept the latest from its place.
struct WrittenTranscripts {
  std::vector<WrittenTranscript> versions;

  static void fields(auto& f, auto& it) { f("versions", it.versions); }
};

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
static_assert(std::size(kResultFaults) == words(ProviderKind{}).size());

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
    const ItemCalls found(item);
    const bool ends_calls = is_of_model(item) || found.answered.empty();
    if (provider == ProviderKind::anthropic && ends_calls) calls.clear();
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

// One space a level: a model pays for each that it reads.
std::string written(const Json& transcript) {
  const std::string pretty = write_json_pretty(transcript);
  std::string text;
  text.reserve(pretty.size());
  for (const std::string_view line : split_lines(pretty)) {
    const std::size_t indentation = std::min(line.find_first_not_of(' '), line.size());
    if (!text.empty()) text += '\n';
    text.append(line.substr(indentation / 2));
  }
  return text;
}

// "transcript.json", and what we know of it.
class TranscriptFile {
 public:
  explicit TranscriptFile(const std::filesystem::path& session)
      : file_(transcript_path(session)),
        written_(EngineSession(session).notes() / "transcript-written.json") {}

  struct Edit {
    std::string text;
    WrittenTranscript base;
  };

  void write(const WireItems& items) const {
    const std::string text = written({{"items", items}});
    auto version = WrittenTranscript::of(items, text + "\n");
    WrittenTranscripts all = versions();
    // After a crash the file may still be the older one.
    const bool is_known = !all.versions.empty() && all.versions[0].digest == version.digest;
    if (is_known && is_there() && sha256_hex(read_file(file_).value_or("")) == version.digest) {
      return;
    }
    if (!is_known) {  // else the older one would be forgotten, and taken for an edit
      all.versions.insert(all.versions.begin(), std::move(version));
      if (all.versions.size() > 2) all.versions.resize(2);
      write_json_file(written_, all, {.mode = kOwnerOnly, .may_be_lost = true});
    }
    atomic_write_serialized(file_, text, {.mode = kOwnerOnly});
  }

  bool is_there() const {
    std::error_code error;
    return std::filesystem::is_regular_file(file_, error);
  }

  // Nothing unless somebody else has written the file since we did. Where nobody has noted what we
  // have written, as in sessions of older versions, all that stands there counts.
  std::optional<Edit> find_edit() const {
    if (!is_there()) return std::nullopt;
    auto text = read_file(file_);
    if (!text) return std::nullopt;
    const auto versions = this->versions().versions;
    if (versions.empty()) return Edit{*std::move(text), {}};
    const auto is_ours = [&](const std::string& digest) {
      return std::ranges::find(versions, digest, &WrittenTranscript::digest) != versions.end();
    };
    if (is_ours(sha256_hex(*text)) || is_ours(sha256_hex(in_our_form(*text)))) return std::nullopt;
    return Edit{*std::move(text), versions[0]};
  }

  // The text that stands there tells the same as we do.
  void accept(const std::string& text) const {
    WrittenTranscripts all = versions();
    if (all.versions.empty()) return;
    all.versions.push_back(all.versions.front());
    all.versions.back().digest = sha256_hex(text);
    write_json_file(written_, all, {.mode = kOwnerOnly, .may_be_lost = true});
  }

  // The file tells another story than the conversation.
  void forget() const {
    std::filesystem::remove(file_);
    std::filesystem::remove(written_);
  }

  std::filesystem::path backup() const { return file_.native() + ".bak"; }

 private:
  WrittenTranscripts versions() const {
    try {
      return read_json_file<WrittenTranscripts>(written_).value_or(WrittenTranscripts());
    } catch (const Failure& failure) {
      log_warning("agent", failure.what());
      return {};
    }
  }

  // An editor may have saved the same with other white space.
  static std::string in_our_form(const std::string& text) {
    try {
      return written(parse_json(text)) + "\n";
    } catch (const JsonError&) {
      return text;
    }
  }

  std::filesystem::path file_;
  std::filesystem::path written_;
};

class EditableTranscript final : public KernelExtension {
 public:
  EditableTranscript(std::optional<std::string> prompt, std::string more)
      : prompt_(std::move(prompt)), more_(std::move(more)) {}

  std::string_view id() const override { return kEditableTranscript; }

  void on_mount(ExtensionMountCtx& session) override {
    std::optional<std::filesystem::path> file;
    if (!session.ports.workspace->is_remote()) file = transcript_path(session.session_dir);
    std::string prompt = prompt_ ? *prompt_ : transcript_prompt(session.config, file);
    if (!is_blank(more_)) prompt.append("\n\n").append(trim(more_));
    session.append_system_prompt(std::move(prompt));
    if (file) file_.emplace(session.session_dir);
  }

  void transform_context(TransformContextCtx& request) override {
    if (!file_) return;
    if (const auto edit = file_->find_edit()) adopt(*edit, request);
    write(request.items);
  }

  // An edit that is there already waits for the next request.
  void on_turn_end(const WireItems& items) override {
    if (file_ && !file_->find_edit()) write(items);
  }

  CompactionContribution before_compaction(std::uint64_t, std::string_view) override {
    const auto edit = file_ ? file_->find_edit() : std::nullopt;
    if (!edit) return {};
    if (!is_beginning(edit->text)) {
      throw Failure(
          "Cannot compact: transcript.json contains edits not present in the active branch");
    }
    file_->accept(edit->text);
    return {};
  }

  void on_branch_switch(std::string_view) override {
    if (file_) file_->forget();
  }

 private:
  void write(const WireItems& items) {
    file_->write(items);
    items_.clear();
    for (const Json& item : items) items_.push_back(WrittenTranscript::digest_of(item));
  }

  // Whether the text has only lost some of the last items. The summary will tell of all.
  bool is_beginning(const std::string& text) const {
    try {
      const Json transcript = parse_json(text);
      const JsonArray* const left = transcript["items"].array();
      return left && left->size() <= items_.size() &&
             std::ranges::equal(*left, items_ | std::views::take(left->size()), {},
                                WrittenTranscript::digest_of);
    } catch (const JsonError&) {
      return false;
    }
  }

  void adopt(const TranscriptFile::Edit& edit, TransformContextCtx& request) const {
    const ProviderKind provider = request.config.provider;
    try {
      // With what was said since the file was written, such as the call that has changed it.
      WireItems edited = read_items(edit.text, provider);
      const auto since = request.items.begin() + edit.base.known_in(request.items);
      edited.insert(edited.end(), since, request.items.end());
      if (edited == request.items) return;
      atomic_write_serialized(file_->backup(), written({{"items", request.items}}),
                              {.mode = kOwnerOnly});
      request.items = std::move(edited);
      request.keep(true);
    } catch (const Failure& fault) {
      wire_format(provider).append_note(
          request.items, request.config.model,
          fill_in("[Corvale transcript guard] Rejected and rolled back invalid edit to "
                  "transcript.json ({}). Previous healthy transcript restored.",
                  fault.what()));
      request.keep(false);
    }
  }

  const std::optional<std::string> prompt_;  // in the place of the built-in one
  const std::string more_;                   // behind it
  std::vector<std::string> items_;           // digests of those that we have written last
  std::optional<TranscriptFile> file_;       // nothing when there is none
};

}  // namespace

std::filesystem::path transcript_path(const std::filesystem::path& session) {
  return session / "transcript.json";
}

std::string transcript_prompt(const EngineSettings& config,
                              const std::optional<std::filesystem::path>& file) {
  // By ProviderKind.
  constexpr std::array kImages = {"an input_image part", "an image block", "an image_url part",
                                  "an inlineData part"};
  static_assert(kImages.size() == words(ProviderKind{}).size());
  std::string text(kBeginning);
  text += config.batch_read_files ? "Tools: bash, read_files (fast batch file reader).\n\n"
                                  : "Tool: bash.\n\n";
  if (!file) {
    text +=
        "This session targets a remote workspace, so context compaction is managed automatically "
        "by the host kernel.\n\n";
    return text.append(kEnd);
  }
  const std::string path = to_utf8(file->native());
  text += fill_in(kYourContext, path, kImages[static_cast<std::size_t>(config.provider)], path);
  return text.append(kEnd).append(kCacheTip);
}

void convert_transcript(const std::filesystem::path& session, const WireItems& now,
                        ProviderKind from, ProviderKind to) {
  const TranscriptFile file(session);
  if (!file.is_there()) return;
  const auto edit = file.find_edit();
  file.write(now);
  if (!edit) return;
  try {
    const WireItems edited = convert_items(read_items(edit->text, from), from, to);
    atomic_write_serialized(transcript_path(session), written({{"items", edited}}),
                            {.mode = kOwnerOnly});
  } catch (const Failure& fault) {
    log_warning("agent", "An edit of transcript.json can't be kept: " + std::string(fault.what()));
    atomic_write_serialized(file.backup(), edit->text, {.mode = kOwnerOnly});
  }
}

std::shared_ptr<KernelExtension> editable_transcript(std::optional<std::string> prompt,
                                                     std::string more) {
  return std::make_shared<EditableTranscript>(std::move(prompt), std::move(more));
}

}  // namespace brask
