/*
 * Carries the user's settings into an EngineSettings: limits, hooks, permission policy and two
 * switches. Hooks are read twice, first leniently as HooksConfig for use, then strictly as
 * WrittenHooks to find entries that would be passed over. A failure of the first reading reaches
 * the caller of apply_settings, while one of the second is only logged. shell_guards takes the
 * same path for hooks and policy alone, but turns a failure into asking about each command.
 */
#include "chat/live/apply_settings.h"

#include <algorithm>

#include "base/async/guarded.h"
#include "base/json/record_code.h"
#include "base/log/log.h"
#include "base/or_say.h"
#include "models/engine_settings.h"

namespace brask {

// Hooks as somebody writes them. What is to run at a moment that there isn't never would.
struct WrittenHooks {
  static constexpr bool closed = true;

  HooksConfig all;

  static void fields(auto& f, auto& it) { HooksConfig::fields(f, it.all); }
};

template struct RecordCode<WrittenHooks>;

namespace {

// How shell commands are authorised, from what the user has set for all tools.
BashPermissionPolicy permission_policy(const ChosenSettings& chosen) {
  // True when the preset equals one of the words exactly, so another case or spelling doesn't
  // match.
  const auto is = [&](auto... words) { return ((chosen.permission_preset == words) || ...); };
  if (is("auto", "smart", "auto_approve", "auto-approve")) return BashPermissionPolicy::smart;
  if (is("allow", "auto_allow", "auto-allow", "full_access", "full-access")) {
    return BashPermissionPolicy::auto_approve;
  }
  // An ask preset becomes smart only if questions are for programs. An unknown or empty preset
  // ends in always_ask, the strictest choice.
  return is("ask", "always_ask", "always-ask") && chosen.questions_are_for_programs
             ? BashPermissionPolicy::smart
             : BashPermissionPolicy::always_ask;
}

void apply_limits(const GlobalConfig& settings, EngineSettings& config) {
  const ChosenSettings& chosen = settings.chosen;
  if (settings.ai.max_turn_tokens != 0) config.max_turn_tokens = settings.ai.max_turn_tokens;
  if (chosen.max_rounds) config.max_turns = std::clamp<std::uint64_t>(*chosen.max_rounds, 1, 500);
  // The upper bound is applied before the multiplication, so a huge number of seconds can't
  // overflow. With bounds 10 and 3600, 5 seconds give 10000 ms and 9999 seconds give 3600000 ms.
  const auto milliseconds = [](std::uint64_t seconds, std::uint64_t least, std::uint64_t most) {
    return std::clamp(std::min(seconds, most) * 1000, least * 1000, most * 1000);
  };
  // A written 0 counts as written and wins over the usual value; only an absent one falls back.
  const auto in_force = [](const auto& written, const auto& usual) {
    return written ? *written : usual.value_or(0);
  };
  // Zero leaves the idle timeout that config already has.
  if (const auto idle =
          in_force(chosen.stream_idle_timeout_secs, settings.ai.stream_idle_timeout_secs);
      idle > 0) {
    config.stream_idle_timeout_ms = milliseconds(idle, 10, 3600);
  }
  // A model on a slow machine may read for minutes before it says its first word.
  const auto first =
      in_force(chosen.stream_ttft_timeout_secs, settings.ai.stream_ttft_timeout_secs);
  // Unlike the idle timeout, zero is passed on here and replaces what config had, without being
  // raised to the minimum of 5 seconds.
  config.stream_first_byte_timeout_ms = first == 0 ? 0 : milliseconds(first, 5, 1800);
}

template <class Record>
Record read_hooks(const ChosenSettings& chosen) {
  return or_say("`ai.shell_hooks` in the settings can't be read",
                [&] { return from_json<Record>(chosen.shell_hooks); });
}

}  // namespace

void check_hooks(const ChosenSettings& chosen) {
  if (!chosen.shell_hooks.is_null()) read_hooks<WrittenHooks>(chosen);
}

void apply_hooks(const ChosenSettings& chosen, EngineSettings& config) {
  // Comes before the check and outside its try, so hooks that can't be read at all throw from
  // here, and config keeps the hooks it had.
  if (!chosen.shell_hooks.is_null()) config.hooks = read_hooks<HooksConfig>(chosen);
  std::string fault;
  try {
    check_hooks(chosen);
  } catch (const Failure& failure) {
    fault = failure.what();
  }
  // Once is enough, until they have changed: they are read with every turn.
  static auto& told = *new Guarded<std::string>();
  // The exchange stores the latest fault even when it is empty. That is how a mended fault is
  // forgotten and gets logged again if it returns.
  if (std::exchange(*told.lock(), fault) != fault && !fault.empty()) log_warning("config", fault);
}

ShellGuards shell_guards(const GlobalConfig& settings) {
  try {
    EngineSettings config;
    apply_hooks(settings.chosen, config);
    return {permission_policy(settings.chosen), std::move(config.hooks)};
  } catch (const Failure&) {
    // The hooks stay empty here, so the policy has to be the one that asks about everything.
    return {.policy = BashPermissionPolicy::always_ask};
  }
}

void apply_settings(const GlobalConfig& settings, EngineSettings& config) {
  const ChosenSettings& chosen = settings.chosen;
  apply_limits(settings, config);
  apply_hooks(chosen, config);
  config.progress_updates = chosen.progress_updates;
  config.batch_read_files = chosen.batch_read_files;
  config.permission_policy = permission_policy(chosen);
}

}  // namespace brask
