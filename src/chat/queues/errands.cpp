/*
 * Runs an errand from its first turn until nothing of it is left. run() starts that turn or puts
 * it in the queue, then follow() loops until there is no turn, expected job, queued prompt or word
 * on its way; when the caller is cancelled, stop() ends the rest. The queue reports turns through
 * the callback set in the constructor, which adds them to the errand's watched state. Each
 * change() there raises a version, by which follow() notices what came in while it was deciding to
 * finish. The jobs have to be connected before the first run().
 */
#include "chat/queues/errands.h"

#include "base/async/wait.h"
#include "base/crypto/random.h"
#include "base/text/trim.h"
#include "base/time/rfc3339.h"
#include "sessions/place/work_place.h"

namespace brask {

namespace {

constexpr auto kGrace = std::chrono::seconds(10);  // for what is cancelled
// Other processes may change the queue as well.
constexpr auto kLookAgain = std::chrono::seconds(2);

bool has_ended(const std::optional<TurnResult>& result) { return result.has_value(); }

}  // namespace

void Errands::Live::change(const std::function<void(State&)>& change) {
  state.update([&](State& now) {
    ++now.version;
    change(now);
  });
}

Errands::Errands(FindConversation find, TurnQueue& queue) : find_(std::move(find)), queue_(queue) {
  // The turn is noted even if nobody here waits for its errand, so that errand_of() knows it. The
  // old entry goes first, so a turn reported twice stands in the list once; a null result just
  // takes it out.
  queue_.follow_errands([this](const Errand& errand, const std::string& turn_id,
                               const std::shared_ptr<WatchedTurn>& result) {
    note_turn(turn_id, errand);
    const LiveErrand live = find_live(errand.id);
    if (!live) return;
    live->change([&](State& state) {
      std::erase_if(state.turns, [&](const Turn& it) { return it.id == turn_id; });
      if (result) state.turns.push_back({turn_id, result});
    });
  });
}

Errands::LiveErrand Errands::find_live(const std::string& id) const {
  const auto all = live_.lock();
  const auto found = all->find(id);
  return found == all->end() ? nullptr : found->second;
}

void Errands::look_again() {
  // Works on a copy, so the map isn't locked while the waiting tasks are woken. The empty change
  // still raises the version, and that makes follow() look at the jobs again.
  const auto all = *live_.lock();
  for (const auto& [id, live] : all) live->change([](State&) {});
}

std::optional<Errand> Errands::find(const std::string& id) const {
  if (id.empty()) return std::nullopt;
  if (const LiveErrand live = find_live(id)) return live->errand;
  // The id of a later turn leads to its errand as well, as long as the bounded map still has it.
  if (auto errand = errand_of(id)) return errand;  // it has the id of its first turn
  return queue_.find_errand(id);                   // which another process has begun
}

void Errands::note_turn(const std::string& turn_id, const Errand& errand) {
  turns_.lock()->put(turn_id, errand);
}

std::optional<Errand> Errands::errand_of(const std::string& turn_id) const {
  const auto turns = turns_.lock();
  const Errand* const known = turns->find(turn_id);
  // Copied while the lock is held: once it is released, a newer turn may push this entry out of
  // the map.
  return known ? std::optional(*known) : std::nullopt;
}

std::optional<Errand> Errands::active_in(const std::string& session_id) const {
  const auto turn = find_(session_id)->active_turn();
  return turn ? errand_of(*turn) : std::nullopt;
}

std::vector<std::string> Errands::work_in(const std::optional<std::string>& session_id) const {
  const auto errand = session_id ? active_in(*session_id) : std::nullopt;
  return errand ? errand->terms.part_of : std::vector<std::string>();
}

// Whether the turn has begun. Some sessions take one at a time: it waits in the queue then.
bool Errands::begin(Conversation& conversation, const Live& live,
                    const ConversationPrompt& prompt) {
  queue_.drain(live.session_id);  // what has waited longer goes first
  // With others still waiting, a direct start would jump the line. Busy and unreachable sessions
  // lead to the queue below; other failures leave through run() to its caller.
  if (!queue_.has_waiting(live.session_id)) {
    try {
      conversation.start(prompt);
      return true;
    } catch (const ConversationBusy&) {
    } catch (const MachineUnreachable&) {
    }
  }
  BraskTurnQueuePrompt waiting = queued(live.session_id, live.errand, prompt.input);
  // The input may have no id, and queued() would then make up a new one. The queue entry needs the
  // errand's own id, by which it can be found and cancelled.
  waiting.id = live.errand.id;
  waiting.shown_text = prompt.shown_text;
  waiting.metadata = prompt.metadata;
  queue_.add(std::move(waiting));
  queue_.drain(live.session_id);  // the other turn may be over by now
  // Also false when this drain has just started the turn: the queue's callback has then registered
  // it, and run() must not add it again.
  return false;
}

TurnResult Errands::run(const std::string& session_id, ConversationPrompt prompt,
                        const ErrandListener& listener) {
  if (is_blank(prompt.turn_id)) prompt.turn_id = "turn_" + new_hex_id();
  const std::string id = prompt.turn_id;
  const auto first = std::make_shared<WatchedTurn>();
  const LiveErrand live(new Live{{id, prompt.terms, prompt.scope, true}, session_id});
  // Comes before the errand is registered, so a session that can't be found or made leaves no
  // entry behind.
  const auto conversation = find_(session_id, prompt.terms.agent_type.value_or(""));
  live_.lock()->insert_or_assign(id, live);
  note_turn(id, live->errand);
  // A shared_ptr runs its deleter even for a null pointer, so the errand leaves the map on every
  // way out, exceptions included.
  const std::shared_ptr<void> known(nullptr, [&](void*) { live_.lock()->erase(id); });
  try {
    {
      prompt.result = first;
      prompt.terms.is_passing = true;
      // Takes over the prompt's reference to the result and drops it at the end of this block.
      // After that a use count above 1 means that somebody else holds the result, which the cancel
      // path relies on.
      const ConversationPrompt said = std::move(prompt);
      if (begin(*conversation, *live, said)) {
        live->change([&](State& state) { state.turns.push_back({id, first}); });
      }
    }
    listener.accepted();
    return follow(*live, listener);
  } catch (const Cancelled&) {
    const CancelShield shield;
    conversation->cancel(id);
    // Nobody else has the result when the turn was never accepted: it has no end then.
    if (first.use_count() > 1) {
      wait_any(first->until(has_ended), at(after(kGrace)));
    }
    stop(*live);
    throw;
  }
}

TurnResult Errands::follow(Live& live, const ErrandListener& listener) {
  const std::string& id = live.errand.id;
  std::optional<TurnResult> last;  // nothing as long as the first turn waits in the queue
  for (bool waits = false;;) {
    // Asked for before the state is read: a change between the two lines then still counts as
    // news.
    auto news = live.state.changes();
    const State now = live.state.get();
    if (!now.turns.empty()) {
      if (std::exchange(waits, false)) listener.goes_on();
      const Turn& turn = now.turns.front();
      const auto next = wait_any(turn.result->until(has_ended), news);
      if (const auto* const result = std::get_if<0>(&next)) {
        last = *result;
        live.change([&](State& state) {
          // Compared by result and not by id, because the callback may meanwhile have entered the
          // same turn with another result.
          std::erase_if(state.turns, [&](const Turn& it) { return it.result == turn.result; });
        });
      }
      continue;
    }
    // A job is expected until its prompt is in the queue, and that waits until its turn is known
    // here: so nothing is missed in this order.
    const std::vector<std::string> jobs = jobs_.expected(id);
    if (jobs.empty() && !queue_.has_prompts_of(id) && now.arriving == 0) {
      // Without a last result the first turn never ran, so the listener isn't asked for more.
      if (auto more = last ? listener.more(*last) : std::nullopt) {
        Errand errand = live.errand;
        errand.scope = more->scope;
        last = {TurnResult::End::failed, "The next turn couldn't begin"};  // unless it does
        queue_.add(queued(live.session_id, errand, {std::move(more->text)}));
        queue_.drain(live.session_id);
        continue;
      }
      // Ends only if nothing has changed since the look above. If the version was 7 and tell() has
      // made it 8, is_over stays false and the loop looks again. This calls update() directly
      // because change() would raise the version itself, and the comparison could never hold.
      live.state.update([&](State& state) { state.is_over = state.version == now.version; });
      if (!live.state.get().is_over) continue;
      return last.value_or(TurnResult{TurnResult::End::cancelled, "It was taken out of the queue"});
    }
    // Told once per pause, and not while the first turn still waits in the queue. The jobs may be
    // empty here, when just a queued prompt is left.
    if (last && !std::exchange(waits, true)) listener.waits(*last, jobs);
    wait_any(news, at(after(kLookAgain)));
  }
}

void Errands::stop_turns(Live& live, Deadline enough) const {
  const State now = live.state.get();
  // All are cancelled before the first wait, and the waits share one deadline, so several turns
  // take no longer than one may.
  for (const Turn& turn : now.turns) find_(live.session_id)->cancel(turn.id);
  for (const Turn& turn : now.turns) wait_any(turn.result->until(has_ended), at(enough));
}

// In the order in which one thing leads to another, and turns first: they may begin anything.
void Errands::stop(Live& live) {
  const Deadline enough = after(kGrace);
  // From here on tell() refuses new words, so nothing is added from there while the rest is
  // stopped.
  live.change([](State& state) { state.is_over = true; });
  stop_turns(live, enough);
  const bool is_unwanted = live.state.get().is_unwanted;
  jobs_.stop(live.errand.id, is_unwanted);
  queue_.cancel_prompts_of(live.errand.id);
  // A job or a queued prompt may have begun another turn during the first round, and that turn
  // another job, hence both once more.
  stop_turns(live, enough);
  jobs_.stop(live.errand.id, is_unwanted);
}

void Errands::give_up(const std::string& id) const {
  if (const LiveErrand live = find_live(id)) {
    live->change([](State& state) { state.is_unwanted = true; });
  }
}

BraskTurnQueuePrompt Errands::queued(const std::string& session_id, const Errand& errand,
                                     UserInput input) {
  BraskTurnQueuePrompt prompt{.id = input.id.empty() ? new_uuid() : std::move(input.id),
                              .session_id = session_id,
                              .content = std::move(input.text),
                              .mode = "queue",
                              .created_at = rfc3339_now(),
                              .image_contexts = std::move(input.images)};
  prompt.set_errand(errand);
  return prompt;
}

bool Errands::tell(const std::string& id, UserInput input) {
  const LiveErrand live = find_live(id);
  if (!live) return false;
  bool is_heard = false;
  // The check and the count are one update: either follow() has already ended the errand and the
  // words are refused, or it sees them arriving and goes on.
  live->change([&](State& state) {
    is_heard = !state.is_over;
    if (is_heard) ++state.arriving;
  });
  if (!is_heard) return false;
  // Counts down on every way out, thus after the words are in the turn or in the queue, and wakes
  // follow() by the change.
  const std::shared_ptr<void> arrived(
      nullptr, [&](void*) { live->change([](State& state) { --state.arriving; }); });
  const auto conversation = find_(live->session_id);
  const auto active = conversation->active_turn();
  const auto errand = active ? errand_of(*active) : std::nullopt;
  // Words go into the running turn only if it belongs to this errand and takes them; in the user's
  // own turn they would be out of place, so they queue up.
  if (errand && errand->id == id && conversation->steer(input, live->errand.scope)) return true;
  queue_.add(queued(live->session_id, live->errand, std::move(input)));
  queue_.drain(live->session_id);
  return true;
}

}  // namespace brask
