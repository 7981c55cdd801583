#include "chat/queues/turn_queue.h"

#include <algorithm>

#include "base/log/log.h"

namespace brask {

namespace {

UserInput input_of(const BraskTurnQueuePrompt& prompt) {
  return {prompt.content, extract_image_parts({{"imageContexts", prompt.image_contexts}})};
}

void start(Conversation& conversation, const BraskTurnQueuePrompt& prompt) {
  if (prompt.requires_remote_workspace) {
    throw Failure(
        "Remote SSH workspace has no authenticated remote-only native execution port; refusing "
        "local execution");
  }
  conversation.start(
      {.turn_id = prompt.id,
       .input = input_of(prompt),
       .shown_text = prompt.display_text(),
       .scope = {.workspace_id = prompt.workspace_id, .workspace_path = prompt.workspace_path},
       .metadata =
           prompt.origin ? std::optional(Json({{"origin", *prompt.origin}})) : std::nullopt});
}

}  // namespace

// Saves the change and tells the application of it, with a prompt that it wouldn't see otherwise.
template <class Change>
auto TurnQueue::change(const std::string& session_id, Change change, std::string_view also_shown) {
  const auto in_order = order_.lock();
  std::vector<BraskTurnQueuePrompt> shown;
  auto result = file_.change([&](BraskTurnQueueFile& queue) {
    auto result = change(queue);
    if (const auto* also = queue.find(also_shown)) shown.push_back(also->public_view());
    queue.prune_terminal();
    auto all = queue.shown(session_id);
    shown.insert(shown.begin(), all.begin(), all.end());
    return result;
  });
  events_.emit("brask://turn-queue-updated", to_json(shown));
  return result;
}

void TurnQueue::recover() {
  const auto is_lost = [](const auto& it) { return it.status == "dispatching"; };
  if (std::ranges::none_of(file_.get()->prompts, is_lost)) return;
  file_.change([&](BraskTurnQueueFile& queue) {
    for (BraskTurnQueuePrompt& it : queue.prompts) {
      if (is_lost(it)) it.settle("failed");
    }
    queue.prune_terminal();
  });
}

BraskTurnQueuePrompt TurnQueue::enqueue(BraskTurnQueuePrompt prompt) {
  const std::string session = prompt.session_id;
  const auto conversation = find_(session);
  const bool running = conversation->active_turn().has_value();
  const auto waits = [&](const auto& it) { return it.session_id == session && it.is_active(); };
  if (running && prompt.mode == "steer") {
    if (conversation->steer(input_of(prompt))) prompt.settle("dispatched");
  } else if (!running && std::ranges::none_of(file_.get()->prompts, waits)) {
    start(*conversation, prompt);
    prompt.settle("dispatched");
  }
  std::string id = prompt.id;
  try {
    id = change(session, [&](BraskTurnQueueFile& queue) { return queue.insert(prompt); });
  } catch (const Failure& failure) {
    // Who heard of that would send it again.
    if (prompt.is_active()) throw;
    log_warning("chat",
                "A prompt that runs is missing in the queue: " + std::string(failure.what()));
  }
  // The turn may have ended before the prompt was stored.
  if (!prompt.is_active() || conversation->active_turn()) return prompt.public_view();
  drain(session);
  prompt.id = id;
  return as_it_is(prompt);
}

BraskTurnQueuePrompt TurnQueue::as_it_is(const BraskTurnQueuePrompt& prompt) const {
  const auto queue = file_.get();
  const BraskTurnQueuePrompt* now = queue->find(prompt.id);
  return (now ? *now : prompt).public_view();
}

std::vector<BraskTurnQueuePrompt> TurnQueue::list(std::string_view session_id) const {
  auto prompts = file_.get()->shown(session_id);
  std::ranges::stable_sort(prompts, {}, &BraskTurnQueuePrompt::created_at);
  return prompts;
}

bool TurnQueue::has_waiting(std::string_view session_id) const {
  return std::ranges::any_of(file_.get()->shown(session_id),
                             [](const auto& it) { return it.status == "pending"; });
}

std::optional<BraskTurnQueuePrompt> TurnQueue::find_waiting(std::string_view id) const {
  const auto queue = file_.get();
  const BraskTurnQueuePrompt* found = queue->find(id);
  return found && found->status == "pending" ? std::optional(*found) : std::nullopt;
}

bool TurnQueue::cancel(std::string_view id) {
  const auto waiting = find_waiting(id);
  return waiting && change(
                        waiting->session_id,
                        [&](BraskTurnQueueFile& queue) {
                          BraskTurnQueuePrompt* prompt = queue.find(id);
                          if (!prompt || prompt->status != "pending") return false;
                          prompt->settle("cancelled");
                          return true;
                        },
                        id);
}

TurnQueue::Retracted TurnQueue::cancel_job(std::string_view session_id, std::string_view job) {
  const auto tells = [&](const BraskTurnQueuePrompt& it) {
    return it.session_id == session_id && it.status == "pending" && it.origin == "brask_bg_job" &&
           std::ranges::find(it.bg_job_ids, job) != it.bg_job_ids.end();
  };
  if (std::ranges::none_of(file_.get()->prompts, tells)) return {};
  return change(std::string(session_id), [&](BraskTurnQueueFile& queue) {
    Retracted retracted;
    for (BraskTurnQueuePrompt& it : queue.prompts) {
      if (!tells(it)) continue;
      ++retracted.prompts;
      std::erase(it.bg_job_ids, job);
      if (!it.bg_job_ids.empty()) continue;
      it.settle("cancelled");
      retracted.cancelled.push_back(it.id);
    }
    return retracted;
  });
}

std::optional<BraskTurnQueuePrompt> TurnQueue::set_mode(std::string_view id,
                                                        const std::string& mode, bool interrupt) {
  const auto waiting = find_waiting(id);
  if (!waiting) return std::nullopt;
  if (waiting->is_delivery()) throw Failure("Chief delivery cannot interrupt an active dialog");
  const auto conversation = find_(waiting->session_id);
  const auto active = conversation->active_turn();
  const bool goes_now = interrupt ? !active : mode == "steer";
  auto prompt = change(waiting->session_id,
                       [&](BraskTurnQueueFile& queue) -> std::optional<BraskTurnQueuePrompt> {
                         BraskTurnQueuePrompt* found = queue.find(id);
                         if (!found || found->status != "pending") return std::nullopt;
                         found->mode = interrupt ? "queue" : mode;
                         if (goes_now)
                           found->status = "dispatching";  // so that nobody else starts it
                         BraskTurnQueuePrompt prompt = *found;
                         if (interrupt) queue.move_to_front(id);
                         return prompt;
                       });
  if (!prompt) return std::nullopt;
  if (interrupt && active) conversation->cancel(*active);
  if (!goes_now) return prompt->public_view();
  bool taken = true;
  try {
    if (active) {
      taken = conversation->steer(input_of(*prompt)).has_value();
    } else {
      start(*conversation, *prompt);
    }
  } catch (...) {
    settle(*prompt, "pending");
    throw;
  }
  prompt = settle(*std::move(prompt), taken ? "dispatched" : "pending");
  if (!taken) drain(prompt->session_id);
  return as_it_is(*prompt);
}

// Gives the prompt as it is now. What the user has cancelled meanwhile stays so.
BraskTurnQueuePrompt TurnQueue::settle(BraskTurnQueuePrompt prompt, std::string_view status) {
  const CancelShield shield;
  prompt.settle(status);
  change(prompt.session_id, [&](BraskTurnQueueFile& queue) {
    // Another process that has just started may have given it up for lost.
    BraskTurnQueuePrompt* found = queue.find(prompt.id);
    if (found && found->status != "cancelled") found->settle(status);
    return 0;
  });
  return prompt;
}

// Nothing when none waits, or one is being started.
std::optional<BraskTurnQueuePrompt> TurnQueue::take_next(const std::string& session_id) {
  const auto waits = [&](const auto& it) {
    return it.session_id == session_id && it.status == "pending";
  };
  if (std::ranges::none_of(file_.get()->prompts, waits)) return std::nullopt;
  return file_.change([&](BraskTurnQueueFile& queue) -> std::optional<BraskTurnQueuePrompt> {
    BraskTurnQueuePrompt* next = queue.next(session_id);
    if (!next) return std::nullopt;
    next->status = "dispatching";
    return *next;
  });
}

void TurnQueue::drain(const std::string& session_id) {
  const auto conversation = find_(session_id);
  while (!conversation->active_turn()) {
    const auto next = take_next(session_id);
    if (!next) return;
    std::string_view outcome = "dispatched";
    try {
      start(*conversation, *next);
    } catch (const std::exception& error) {
      log_warning("chat", "A queued prompt can't run: " + std::string(error.what()));
      outcome = "failed";
    } catch (...) {  // the daemon is ending
      settle(*next, "pending");
      throw;
    }
    settle(*next, outcome);
  }
}

void TurnQueue::forget(const std::string& session_id) {
  const auto belongs = [&](const auto& it) { return it.session_id == session_id; };
  if (std::ranges::none_of(file_.get()->prompts, belongs)) return;
  change(session_id,
         [&](BraskTurnQueueFile& queue) { return std::erase_if(queue.prompts, belongs); });
}

}  // namespace brask
