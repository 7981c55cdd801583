#include "chat/answers/side_question.h"

#include "agent/history/context_size.h"
#include "agent/history/image_budget.h"
#include "agent/history/refused_images.h"
#include "agent/history/seals.h"
#include "agent/history/session_tree.h"
#include "base/log/log.h"
#include "chat/live/import_stored_turns.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

constexpr std::string_view kInstructions =
    "You are answering a quick, read-only /btw side question based on the inherited conversation "
    "context. Answer directly and concisely without running tools or modifying files.";

// What the model of the conversation sees of it. A turn may be running there.
WireItems conversation(const SideQuestion& question) {
  if (!question.turns.empty()) return conversation_in(question.turns, question.config.provider);
  // With no history file, or one that cannot be read, the question is still asked, just without
  // context.
  if (!std::filesystem::exists(question.history)) return {};
  try {
    const ProviderKind provider = question.config.provider;
    const SessionTree tree = SessionTree::open(question.history, {});
    const ImagesInDoubt images = images_in_doubt(tree.active_branch(), question.config);
    ModelContext context =
        tree.active_context(provider, most_fact_tokens(question.config), images.refused);
    drop_foreign_seals(context, question.config);
    WireItems items = std::move(context.items);
    wire_format(provider).pair_calls(items, "[this tool is still running]");
    return items;
  } catch (const Failure& failure) {
    log_warning("chat", "A side question has to do without its conversation: " +
                            std::string(failure.what()));
    return {};
  }
}

// has_spoken is a parameter and not a result, so that the caller can read it even when this
// throws.
std::string ask(const SideQuestion& question, EventSinkPort& events, bool& has_spoken) {
  const EngineSettings& config = question.config;
  const WireFormat& format = wire_format(config.provider);
  WireItems items = conversation(question);
  std::vector<Json> parts = {text_part(question.text)};
  parts.insert(parts.end(), question.images.begin(), question.images.end());
  items.push_back(format.user_message(parts));
  // Comes after the question is added, so that its own images count towards the budget too.
  enforce_image_budget(items, config, kInstructions, {});

  const auto count = [&](const ModelReply& told) {
    events.record_model_usage(ModelCallUsage::of(question.turn_id, config, told));
  };
  events.emit(kernel::RoundStarted{question.turn_id, config.model, 1});
  const ModelReply reply = call_model(
      {.config = config,
       .instructions = kInstructions,
       .input = items,
       .tools = {},
       .session_id = question.session_id,
       .on_event =
           [&](const StreamEvent& event) {
             // Waiting is not speech: a model that fails after nothing else can still be replaced.
             has_spoken |= event.kind != StreamEvent::Kind::waiting;
             events.emit(event);
           },
       .on_retry = [&](const ModelRetry& retry) { events.emit(kernel::AttemptSuperseded{retry}); },
       .on_broken_off = count});
  events.emit(kernel::Usage{.tokens = reply.usage.value_or(ReplyUsage()),
                            .catalog_model_id = config.catalog_model_id,
                            .context_window = context_window(config)});
  count(reply);
  return format.digest(reply, false).text;
}

}  // namespace

void answer_side_question(const SideQuestion& question, EventSinkPort& events) {
  const std::string& turn = question.turn_id;
  events.emit(kernel::TurnStarted{turn, 1});
  try {
    std::string answer;
    for (SideQuestion asked = question;;) {
      bool has_spoken = false;
      try {
        answer = ask(asked, events, has_spoken);
        break;
      } catch (const ModelError&) {
        if (has_spoken || !asked.config.move_to_stand_in()) throw;
      }
    }
    events.emit(kernel::TurnFinished{turn, "completed", answer});
  } catch (const std::exception& error) {
    events.emit(kernel::TurnFinished{turn, "error", error.what()});
  } catch (...) {
    // What is not a std::exception counts as a cancellation, and is thrown on after the turn is
    // closed.
    events.emit(kernel::TurnFinished{turn, "cancelled", ""});
    throw;
  }
}

}  // namespace brask
