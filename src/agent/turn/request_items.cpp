/*
 * Makes the list of items that a request sends from the session's history, and changes what is
 * sent after a service has refused it. visible_context is the base: it leaves out refused images
 * and foreign seals, and items_to_send then pairs calls, folds old outputs and keeps to the image
 * budget. The functions that handle a ModelError only record the refusal in the log or the
 * session, so the items must be built again before the next attempt.
 */
#include "agent/turn/request_items.h"

#include <algorithm>
#include <array>

#include "agent/history/context_size.h"
#include "agent/history/fold_outputs.h"
#include "agent/history/image_budget.h"
#include "agent/history/refused_images.h"
#include "agent/history/seals.h"
#include "base/text/ascii.h"
#include "models/engine_settings.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

bool has_new_images(const SessionCore& session) {
  return !images_in_doubt(session.tree.active_branch(), session.config).not_taken.empty();
}

// Whether the service says so, and not just that it takes no such request.
bool is_about_images(const ModelError& error) {
  constexpr std::array kWords = {"image", "vision", "multimodal"};
  const std::string message = to_lower(error.message);
  // These two statuses are enough without any of the words: 413 means that the content is too
  // large, 415 that its type isn't supported.
  return error.status == 413 || error.status == 415 || std::ranges::any_of(kWords, [&](auto word) {
           return message.find(word) != std::string::npos;
         });
}

}  // namespace

ModelContext visible_context(const SessionCore& session) {
  const EngineSettings& config = session.config;
  const ImagesInDoubt images = images_in_doubt(session.tree.active_branch(), config);
  ModelContext context =
      session.tree.active_context(config.provider, most_fact_tokens(config), images.refused);
  drop_foreign_seals(context, config, session.refused_seals);
  return context;
}

std::vector<std::string> visible_texts(const SessionCore& session) {
  const ModelContext context = visible_context(session);
  std::vector<std::string> texts;
  for (const Json& item : context.items) texts.push_back(text_of_item(item));
  return texts;
}

bool is_in(const std::vector<std::string>& texts, std::string_view text) {
  return std::ranges::any_of(
      texts, [&](const std::string& it) { return it.find(text) != std::string::npos; });
}

// Stricter than note_refused_images: a plain 400 that doesn't mention images isn't enough here.
bool refuses_new_images(const SessionCore& session, const ModelError& error) {
  return is_about_images(error) && has_new_images(session);
}

bool note_refused_images(const TurnLog& turn, const ModelError& error) {
  // A service may refuse images without naming them, so a 400, a 422 or an overflow is put down to
  // them too, but only while there are images it hasn't taken yet.
  const bool may_be = error.status == 400 || error.status == 422 || error.is_context_overflow();
  if ((!may_be && !is_about_images(error)) || !has_new_images(turn.session)) return false;
  turn.append(refusal_of_images(turn.session.config));
  // The count was made for a conversation that still had these images, so it starts anew.
  turn.session.meta.images_left_out = 0;
  return true;
}

bool drop_refused_seals(SessionCore& session, const ModelError& error) {
  if (error.status != 400 || error.is_context_overflow()) return false;
  const ModelContext context = visible_context(session);
  if (std::ranges::none_of(context.items, has_seal)) return false;
  // Some items have no entry as their origin, so the search runs from the end to the last that has
  // one. If its id is already noted, the seals were dropped up to here and didn't help, and false
  // keeps the same request from being tried forever.
  const auto last = std::ranges::find_if(context.origins.rbegin(), context.origins.rend(),
                                         [](const SessionEntry* origin) { return origin; });
  if (last == context.origins.rend() || (*last)->id == session.refused_seals) return false;
  session.refused_seals = (*last)->id;
  return true;
}

WireItems items_to_send(SessionCore& session) {
  WireItems items = visible_context(session).items;
  // Services refuse a conversation with unanswered calls, and a crash may have left some.
  wire_format(session.config.provider)
      .pair_calls(items,
                  "[harness] this tool may have run before interruption; its result was not "
                  "saved. Inspect the workspace before deciding whether to run it again.");
  // What was folded once stays so: a service finds in its cache only what begins in the same way.
  std::uint64_t& cutoff = session.meta.epistemic_decay_cutoff;
  // A cutoff of 40 can't belong to a list of 12 items.
  if (cutoff > items.size()) cutoff = 0;  // the history is another one
  fold_aged_tool_outputs(items, cutoff);
  std::uint64_t& left_out = session.meta.images_left_out;
  left_out = keep_to_image_budget(session, items, left_out);
  return items;
}

bool fold_outputs(SessionCore& session, WireItems& items, std::size_t recent) {
  std::uint64_t& cutoff = session.meta.epistemic_decay_cutoff;
  // Added up rather than subtracted, because items.size() - recent would wrap around in a short
  // history. With a cutoff of 10 and 20 recent items, 30 items leave nothing to fold, while 31
  // move the limit to 11.
  if (items.size() <= cutoff + recent) return false;
  const std::size_t limit = items.size() - recent;
  const FoldedOutputs folded = fold_aged_tool_outputs(items, limit);
  if (folded.outputs == 0) return false;
  // Moves only when something was folded, and items_to_send folds up to the same place from then
  // on.
  cutoff = limit;
  session.meta.epistemic_decay_folds += folded.outputs;
  session.emit(
      kernel::Notice{"[harness] epistemic_decay_folded outputs=" + std::to_string(folded.outputs) +
                     " chars_reclaimed=" + std::to_string(folded.characters) +
                     " cutoff=" + std::to_string(limit)});
  return true;
}

std::uint64_t size_of(const SessionCore& session, const WireItems& items,
                      const std::optional<CompactionUsageCheckpoint>& last) {
  // Measures the whole request that the session would make of the items, not the items alone.
  return estimate_context_tokens(session.request(items), last);
}

std::uint64_t keep_to_image_budget(const SessionCore& session, WireItems& items,
                                   std::uint64_t left_out) {
  return enforce_image_budget(items, session.config, session.instructions,
                              session.tools.catalog().specs(), left_out);
}

}  // namespace brask
