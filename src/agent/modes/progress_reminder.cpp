/*
 * Asks the model for progress updates when a session starts, then watches from request to request
 * whether it gives them. Before each later request of a turn the last reply is looked at: text
 * starts the count afresh, a reply without text adds to it. When the silence has lasted too long,
 * a note is appended to the request. The counts live in one member that is reset at the start of a
 * turn.
 */
#include "agent/modes/progress_reminder.h"

#include <ranges>

#include "base/async/deadline.h"
#include "models/engine_settings.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

constexpr std::string_view kPrompt =
    R"(## Progress updates
Before your first tool call, state in one sentence what you are about to do. While working, give short updates at
key moments: when you find something, change direction, or hit a blocker. Brief is good; silent is not. One sentence
per update is almost always enough. Use the person's language.
Share useful findings, decisions and next steps, not your internal deliberation. Group related operations into one
update rather than narrating each tool call. Do not invent progress or repeat an update when nothing has changed.
Before a lengthy operation, briefly say what you are doing and why. If work remains, include your update with the
next tool call in the same response: a reply without a tool call ends your turn. Finish with the result, not a promise
to keep working.)";

constexpr std::string_view kNote =
    "[harness] The user hasn't heard from you in a while. As you continue, keep them updated when "
    "there's something to tell: a finding, a change of plan, or a blocker. One short sentence is "
    "enough; don't narrate internal deliberation or invent progress. If work remains, include the "
    "update with your next tool call in the same response.";

// What the user has seen of the model's last reply, which may stand in several items. Nothing
// when there is none.
std::optional<std::string> last_reply(const WireItems& items) {
  // Stays empty until an item of the model turns up, which tells no reply at all from a reply
  // without text.
  std::optional<std::string> text;
  for (const Json& item : items | std::views::reverse) {
    // Items that came after the reply are passed over; the first foreign one before it marks its
    // beginning.
    if (!is_of_model(item)) {
      if (text) break;
      continue;
    }
    // The walk goes backwards, so each earlier item is put in front.
    text = text_of_item(item) + text.value_or("");
    const bool is_whole = item["type"].is_null();
    if (is_whole) break;
  }
  return text;
}

class ProgressReminder final : public KernelExtension {
 public:
  std::string_view id() const override { return "brask-progress-reminder"; }

  void on_mount(ExtensionMountCtx& session) override {
    if (session.config.progress_updates) session.append_system_prompt(std::string(kPrompt));
  }

  void before_turn(BeforeTurnCtx&) override { silence_ = {}; }

  void transform_context(TransformContextCtx& request) override {
    // A request that is repeated has nothing new before it.
    if (!request.config.progress_updates ||
        request.round <= std::max<std::uint64_t>(silence_.round, 1))
      return;
    // Set before the returns below, so a repeat of this request isn't counted as another silent
    // reply.
    silence_.round = request.round;
    const auto reply = last_reply(request.items);
    if (!reply) return;
    if (!is_blank(*reply)) {
      silence_ = {.round = request.round};
    } else if (is_due()) {
      wire_format(request.config.provider).append_note(request.items, request.config.model, kNote);
    }
  }

 private:
  struct Silence {
    std::uint64_t round = 0;  // of the last request that was looked at
    // Read anew whenever a Silence is made, so each assignment to silence_ restarts the clock.
    Deadline since = Clock::now();
    int replies = 0;
    int notes = 0;
  };

  // After another silent reply.
  bool is_due() {
    constexpr int kMostNotes = 3;
    constexpr int kMostReplies = 5;
    constexpr std::chrono::seconds kLongest(60);
    ++silence_.replies;
    // Due at the fifth silent reply, or at an earlier one that comes 60 seconds after the count
    // began. After three notes no more follow until the model says something or a new turn starts.
    if (silence_.notes == kMostNotes ||
        (silence_.replies < kMostReplies && Clock::now() - silence_.since < kLongest)) {
      return false;
    }
    silence_ = {.round = silence_.round, .notes = silence_.notes + 1};
    return true;
  }

  Silence silence_;
};

}  // namespace

std::shared_ptr<KernelExtension> progress_reminder() {
  return std::make_shared<ProgressReminder>();
}

}  // namespace brask
