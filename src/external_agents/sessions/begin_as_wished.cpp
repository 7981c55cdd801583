// How an AgentTalk has a session that it has just opened work as the user wants it to, or as the
// last one did.
#include <algorithm>
#include <utility>

#include "base/log/attempt.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "external_agents/sessions/agent_session.h"

namespace brask {

namespace {

// The control that has such a level of thinking; null when there is none.
const AcpSessionConfigOption* control_of(std::string_view level, const AcpSessionOptions& options) {
  // The first match in the agent's order wins. The pointer leads into `options`, so callers keep
  // those in a variable for as long as they use it.
  const auto found =
      std::ranges::find_if(options.config_options, [&](const AcpSessionConfigOption& option) {
        return is_thought_control(option) && option.offers(level);
      });
  return found == options.config_options.end() ? nullptr : &*found;
}

}  // namespace

void AgentTalk::begin_with_preferences(const Stored& stored) {
  // The model comes first, since the levels of thinking are looked up in what is offered after the
  // change. The wishes are read again below, because this may have replaced the model.
  begin_with_model(stored);
  const AcpSessionLaunchOverrides wanted = *chat_.overrides_.lock();
  if (wanted.thought_level) begin_with_thought(stored, *wanted.thought_level);
  if (!wanted.fast_mode) return;
  if (const auto choice = fast_mode_choice(config_options_, *wanted.fast_mode)) {
    // A refused fast mode is only logged, unlike a model or level that the user wished for.
    attempt<AgentFailure>(
        "acp",
        fill_in("Failed to apply initial fast-mode ({}) on '{}' for session '{}'",
                *wanted.fast_mode ? "true" : "false", choice->id, chat_.id),
        [&] { take_options(set_option(choice->id, choice->value, "initial fast-mode")); });
  }
}

void AgentTalk::begin_with_model(const Stored& stored) {
  const AcpSessionLaunchOverrides wanted = *chat_.overrides_.lock();
  // The user's wish goes before the client's default. Without either the agent keeps its own
  // model.
  const auto model =
      wanted.model_id ? wanted.model_id : host_->setup.default_model(chat_.client_id);
  if (!model) return;
  const std::string chosen =
      compatible_model(offered().available_models, *model, wanted.thought_level);
  const auto keep = [&](const std::optional<std::string>& now) {
    // Only a wish is replaced by what is used instead. A default doesn't turn into a wish.
    if (wanted.model_id) chat_.overrides_.lock()->model_id = now;
    opened_.other_model = now;
  };
  if (chosen != *model) keep(chosen);
  try {
    apply_model(chosen);
    // The agent may report by an update that it works with another model, so the updates are taken
    // in before the check.
    take_updates();
    require_model(chosen);
  } catch (const AgentFailure& failure) {
    const std::optional<std::string> current = offered().current_model_id;
    // A restored model is a preference only. If "a" is refused while the agent runs "b", then "b"
    // becomes the wish and is noted as the other model, and the session goes on.
    if (stored.is_restored && current) {
      log_warning("acp", fill_in("Preserved ACP model '{}' is not supported by active "
                                 "session/account '{}'; falling back to default model '{}': {}",
                                 chosen, chat_.id, *current, failure.what()));
      return keep(current);
    }
    log_warning("acp",
                fill_in("Failed to apply default/override model '{}' for ACP session '{}': {}",
                        chosen, chat_.id, failure.what()));
    // A default that fails is only logged. A refused wish is kept, and as long as it is there
    // save_options() stores nothing.
    if (wanted.model_id) refused_wish_.emplace(failure);
  }
}

void AgentTalk::begin_with_thought(const Stored& stored, const std::string& level) {
  try {
    const AcpSessionOptions now = offered();
    const AcpSessionConfigOption* option = control_of(level, now);
    if (!option) {
      // Thrown to the handler just below, so that a level which isn't offered is treated like one
      // that the agent refuses.
      throw AgentFailure(AgentFault::validation,
                         fill_in("ACP model does not advertise reasoning value '{}'", level));
    }
    confirm_thought(set_option(option->id, level, "initial thought level"), option->id, level);
  } catch (const AgentFailure& failure) {
    if (!stored.is_restored) {
      // The first refusal stays: when the model was refused already, that is what the user has to
      // hear.
      if (!refused_wish_) refused_wish_.emplace(failure);
      return;
    }
    log_warning("acp",
                fill_in("Preserved ACP reasoning preset '{}' is not supported by active model "
                        "in session '{}'; clearing preset: {}",
                        level, chat_.id, failure.what()));
    // Cleared, so that the next start doesn't ask for it again.
    chat_.overrides_.lock()->thought_level.reset();
    opened_.no_thought = true;
  }
}

// Some agents load a session with their defaults.
void AgentTalk::choose_again(const Stored& stored) {
  const AcpSessionOptions now = offered();
  const auto& known = now.available_models;
  // Asks only for a model that differs from the current one and is still listed. One that is gone
  // is passed over without a failure.
  if (stored.model && now.current_model_id != stored.model &&
      std::ranges::find(known, *stored.model, &AcpSessionModelOption::id) != known.end()) {
    attempt<AgentFailure>(
        "acp",
        fill_in("The loaded ACP session '{}' keeps its agent's model instead of '{}'", chat_.id,
                *stored.model),
        [&] {
          apply_model(*stored.model);
          take_updates();
        });
  }
  // Read anew, as another model may come with other levels of thinking.
  const AcpSessionOptions chosen = offered();
  if (stored.thought && confirmed_thought(chosen) != stored.thought &&
      control_of(*stored.thought, chosen)) {
    begin_with_thought(stored, *stored.thought);
  }
}

// Others don't say what can be chosen there.
void AgentTalk::choose_unheard(const Stored& stored) {
  if (!stored.offer) return;
  // The offer of last time stands in for the one that the agent hasn't made, so that
  // choose_again() has lists to look in.
  ToldOptions told = told_before(*stored.offer);
  models_ = std::move(told.models);
  config_options_ = std::move(told.options);
  choose_again(stored);
  const auto model = offered().current_model_id;
  // If the current model is still blank after that, none was taken, and the borrowed lists must
  // not be shown as the agent's offer.
  if (!model || !is_blank(*model)) return;
  models_.reset();  // it doesn't take that any more
  config_options_.clear();
}

// All that isn't about models, above all whether the agent asks before it writes. One that hasn't
// said how it works is told in any case.
void AgentTalk::work_as_before(const AcpSessionOptions& before, bool is_heard) {
  for (const AcpSessionConfigOption& option : before.config_options) {
    if (option.id == before.model_config_id || is_thought_control(option)) continue;
    // Looks it up each time, because take_options() replaces the whole list.
    const auto now = [&]() -> std::optional<Json> {
      const auto found = std::ranges::find(config_options_, option.id, &acp::ConfigOption::id);
      return found == config_options_.end() ? std::nullopt : std::optional(found->current);
    };
    // Suppose the record says "ask". An agent that was heard is told only if it has the option
    // with another value, and one that lacks the option is left alone. One that wasn't heard is
    // told even if the values seem equal.
    if (option.current.is_null() || (is_heard && (!now() || now() == option.current))) continue;
    try {
      take_options(set_option(option.id, option.current, "session/set_config_option"));
      take_updates();
      // An agent may answer without an error and still work otherwise, so its own word decides.
      if (now() != option.current) {
        throw AgentFailure(AgentFault::service, "The agent did not confirm it");
      }
    } catch (const AgentFailure& failure) {
      const std::string value = write_json(option.current);
      log_warning("acp", fill_in("The agent of '{}' no longer takes {} for '{}': {}", chat_.id,
                                 value, option.id, failure.what()));
      // Other options may be lost with a warning. A refused mode is remembered with its value,
      // which save_options() goes on storing.
      if (!is_mode_control(option)) continue;
      refused_mode_.emplace(
          RefusedMode{option.id, option.current,
                      AgentFailure(AgentFault::validation,
                                   fill_in("The agent refuses the mode {} in which this chat "
                                           "worked. Choose a mode to go on. Reason: {}",
                                           value, failure.what()))});
    }
  }
}

// The user may have chosen something else in another window, whose agent isn't this one.
void AgentTalk::follow_choices(const SessionMetadata& session) {
  const auto stored = stored_options(session);
  if (!stored) return;
  // Compared with what this talk stored or read last, so a difference comes from elsewhere. The
  // new state is noted before it is followed, and the same change isn't found twice.
  const AcpSessionOptions before = std::exchange(kept_options_, *stored);
  const auto model = stored->current_model_id, thought = confirmed_thought(*stored);
  if (model != before.current_model_id || thought != confirmed_thought(before)) {
    // is_restored stays false here, so a refused level of thinking counts as a refused wish and
    // isn't dropped.
    choose_again({.model = model, .thought = thought});
  }
  if (modes_in(*stored) == modes_in(before)) return;
  chat_.is_on_auto_ = false;  // unless he says so in this window
  work_as_before(*stored, true);
}

}  // namespace brask
