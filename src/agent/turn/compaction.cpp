#include "agent/turn/compaction.h"

#include <algorithm>

#include "agent/history/context_size.h"
#include "agent/history/find_cut.h"
#include "agent/history/fold_outputs.h"
#include "agent/history/refused_images.h"
#include "agent/history/summary_text.h"
#include "agent/history/user_words.h"
#include "agent/truncate_middle.h"
#include "agent/turn/known_tools.h"
#include "agent/turn/request_items.h"
#include "agent/turn/summarize.h"
#include "base/async/cancel.h"
#include "base/crypto/random.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

// Whether the service answers, but gives no summary that could be used.
bool is_refusal(const Failure& error) {
  const auto* from_service = dynamic_cast<const ModelError*>(&error);
  return !from_service || from_service->status == 400 || from_service->status == 422 ||
         from_service->is_context_overflow();
}

}  // namespace

void Compaction::put_off() {
  constexpr std::chrono::seconds kLongest(300);
  auto& [end, failures] = session_.summary_pause;
  end = after(std::min(std::chrono::seconds(5) * (1 << std::min(failures, 6u)), kLongest));
  ++failures;
}

bool Compaction::make_room(std::uint64_t size) {
  if (!session_.config.compaction.enabled || Clock::now() < session_.summary_pause.end)
    return false;
  try {
    return run(CompactionTrigger::threshold, size);
  } catch (const std::exception&) {  // an event has told why
    put_off();
    return false;
  }
}

// Where the part ends that is to be summed up. Nothing when there is none, or not enough of it.
std::optional<std::size_t> Compaction::find_end(const ModelContext& context,
                                                CompactionTrigger trigger) const {
  const ProviderKind kind = session_.config.provider;
  const auto tokens = [&](std::size_t begin, std::size_t end) {
    std::uint64_t all = 0;
    for (; begin < end; ++begin) all += estimate_item_tokens(context.items[begin], kind);
    return all;
  };
  const WindowShares shares(session_.config, size_of(session_, {}));
  if (trigger == CompactionTrigger::threshold) {
    constexpr std::uint64_t kSummary = 800;  // tokens: to sum up less than it has would win nothing
    const auto end = find_cut(context, kind, shares.recent, shares.most_recent);
    return end && tokens(context.summary ? 1 : 0, *end) < kSummary ? std::nullopt : end;
  }
  // The service has refused the conversation, or the user wishes it: a quarter has to go in any
  // case, so a pasted log that is most of the chat doesn't stay.
  const std::uint64_t all = tokens(0, context.items.size());
  return find_cut(context, kind, std::min(shares.recent, all / 2),
                  std::min(shares.most_recent, all - all / 4));
}

bool Compaction::run(CompactionTrigger trigger, std::uint64_t tokens_before) {
  ModelContext context = visible_context(session_);
  // Outputs count with the length that the model has last seen: they stay so short, and a summary
  // has to win more than that.
  fold_aged_tool_outputs(context.items, session_.meta.epistemic_decay_cutoff);
  const auto end = find_end(context, trigger);
  if (!end && trigger != CompactionTrigger::manual) return false;

  CompactionReceipt receipt{.id = "cmp_" + new_hex_id(),
                            .trigger = std::string(to_word(trigger)),
                            .context_window = context_window(session_.config),
                            .turn_index = turn_.number - 1};
  const auto failed = [&](const char* why) {
    session_.emit(kernel::CompactionFailed{receipt.id, why});
  };
  session_.emit(
      kernel::CompactionStarted{receipt.id, trigger, tokens_before, receipt.context_window});
  try {
    if (!end) throw Failure(std::string(kTooShort));
    replace_by_summary(context, *end, {.tokens_before = tokens_before, .receipt = receipt});
  } catch (const Cancelled&) {
    failed("cancelled by user");
    throw;
  } catch (const std::exception& error) {
    failed(error.what());
    throw;
  }
  if (trigger != CompactionTrigger::manual) tell_again();  // else the next turn does it
  // Where even the summary is too long, another one in every round would help nobody.
  if (session_.meta.last_context_tokens >= effective_threshold(session_.config)) {
    put_off();
  } else {
    session_.summary_pause = {};
  }
  return true;
}

// What extensions have told before the turn, and the summary lacks.
void Compaction::tell_again() {
  const std::vector<std::string> said = visible_texts(session_);
  const std::string text =
      session_.extensions.after_compaction([&](std::string_view it) { return is_in(said, it); });
  if (text.empty()) return;
  turn_.append_feedback("[harness]", text);
  session_.meta.last_context_tokens = size_of(session_, visible_context(session_).items);
}

// What stands before `end`.
void Compaction::replace_by_summary(const ModelContext& context, std::size_t end,
                                    CompactionCut cut) {
  const auto start = Clock::now();
  CompactionReceipt& receipt = *cut.receipt;
  session_.emit(kernel::CompactionProgress{receipt.id, "summarizing"});
  cut.summary = sum_up(context, end, cut);
  if (cut.summary.empty()) throw Failure("Compaction summarizer returned an empty summary");

  const auto size_when_sent = [&](WireItems items) {
    keep_to_image_budget(session_, items, 0);
    return size_of(session_, items);
  };
  if (end < context.items.size()) cut.kept_from_entry_id = context.origins[end]->id;
  cut.compaction_manifest = session_.tree.prepare_compaction_manifest(cut.kept_from_entry_id);
  cut.archive_ref = cut.compaction_manifest->archive_ref.text();

  const auto branch = session_.tree.active_branch();
  const std::set<std::string> refused = images_in_doubt(branch, session_.config).refused;
  cut.lasting_entries = lasting_entries(branch, cut.kept_from_entry_id, refused);

  WireItems left = {
      session_.tree.summary_of(cut, session_.config.provider, most_fact_tokens(session_.config))};
  left.insert(left.end(), context.items.begin() + end, context.items.end());
  receipt.tokens_after = size_when_sent(std::move(left));
  if (receipt.tokens_after >= std::min(cut.tokens_before, size_when_sent(context.items))) {
    throw Failure(std::string(kNotSmaller));
  }
  throw_if_cancelled();
  const CancelShield shield;
  session_.emit(kernel::CompactionProgress{receipt.id, "persisting"});
  receipt.duration_ms =
      std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
  turn_.append(cut);

  // From here on it can't fail any more.
  SessionMeta& meta = session_.meta;
  session_.prompt_cache = {};
  const std::uint64_t folded = meta.epistemic_decay_cutoff;
  meta.forget_context();
  if (folded > end) meta.epistemic_decay_cutoff = folded - end + 1;  // behind the summary
  meta.last_context_tokens = receipt.tokens_after;
  session_.save_meta();
  try {
    list_tools_anew(session_.tree, session_.tools, session_.mode.id);
  } catch (const Failure& failure) {  // the next turn does it
    session_.emit(kernel::Notice{failure.what()});
  }
  session_.emit(kernel::CompactionCompleted{.receipt = receipt,
                                            .summary = cut.summary,
                                            .count = session_.tree.compactions().size(),
                                            .tokens_before = cut.tokens_before});
}

// By the model, unless an extension knows better.
std::string Compaction::sum_up(const ModelContext& context, std::size_t end, CompactionCut& cut) {
  auto wishes = session_.extensions.before_compaction(cut.tokens_before, cut.receipt->trigger);
  if (wishes.replacement_summary) {
    cut.receipt->summary_source = "extension";
    return std::string(trim(*wishes.replacement_summary));
  }
  const ProviderKind kind = session_.config.provider;
  WireItems older(context.items.begin() + (context.summary ? 1 : 0), context.items.begin() + end);
  std::string conversation = serialize_for_summary(older, kind);
  if (!fits_into_summary_request(session_.config, conversation)) {
    // To read long outputs of tools whole once more would cost more than the rest of the chat.
    fold_aged_tool_outputs(older, older.size());
    conversation = serialize_for_summary(older, kind);
  }
  const bool is_full = cut.receipt->trigger == to_word(CompactionTrigger::overflow);
  // At any other time the last answer is shown, and would be taken for the failed attempt.
  const auto tell = [&](const ModelRetry& retry) {
    if (is_full) session_.emit(kernel::AttemptSuperseded{retry});
  };
  try {
    return std::string(trim(summarize({.config = session_.config,
                                       .conversation = conversation,
                                       .previous_summary = context.summary.value_or(""),
                                       .guidance = wishes.instructions.value_or(""),
                                       .session_id = session_.id,
                                       .rejected = &session_.rejected,
                                       .on_reply = std::bind_front(&TurnLog::count, &turn_),
                                       .on_send = session_.tracer(),
                                       .on_retry = tell})));
  } catch (const Failure& error) {
    // Without room a chat would be at its end.
    if (!is_full || !is_refusal(error)) throw;
  }
  const std::string all = context.summary.value_or("") + "\n\n" + conversation;
  const std::uint64_t tokens = estimate_item_tokens(all, ProviderKind::openai_chat);
  const std::uint64_t most = WindowShares(session_.config, size_of(session_, {})).excerpt;
  return "(There is no summary. This is an excerpt.)\n" +
         truncate_middle_smart(all, count_characters(all) * std::min(most, tokens) / tokens + 1);
}

}  // namespace brask
