#include "agent/workspace/hooks.h"

#include <algorithm>
#include <charconv>
#include <system_error>

#include "agent/workspace/shell.h"
#include "base/json/record.h"
#include "base/log/log.h"
#include "base/process/run.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

const std::vector<HookSpec>& hooks_of(const HooksConfig& hooks, HookEvent event) {
  switch (event) {
    case HookEvent::on_session_start:
      return hooks.on_session_start;
    case HookEvent::pre_bash:
      return hooks.pre_bash;
    case HookEvent::post_bash:
      return hooks.post_bash;
    case HookEvent::post_turn:
      break;
  }
  return hooks.post_turn;
}

TimedHook timed(const HookSpec& hook) {
  if (const auto* command = hook.as<std::string>()) return {.command = *command};
  TimedHook timed = *hook.as<TimedHook>();
  timed.timeout_s = std::clamp(timed.timeout_s, 1.0, 120.0);
  return timed;
}

// "15", "1.5"
std::string shortest(double number) {
  std::array<char, 32> text;
  return {text.data(), std::to_chars(text.data(), text.data() + text.size(), number).ptr};
}

// Why the hook failed, if it did.
std::optional<std::string> failure_of(const Command& command, double seconds) {
  constexpr std::size_t kMostBytes = 8192;
  constexpr std::size_t kMostCharacters = 1000;
  try {
    const auto limit = std::chrono::duration_cast<Duration>(std::chrono::duration<double>(seconds));
    const Output output = run(command, {.time = limit,
                                        .output = kMostBytes,
                                        .leave_rest_after = std::chrono::milliseconds(100),
                                        .kill_rest = true});
    if (output.status.success()) return std::nullopt;
    for (const std::string& stream : {output.errors, output.text}) {
      const std::string text = to_utf8(stream);
      if (!is_blank(text)) return std::string(first_characters(trim(text), kMostCharacters));
    }
    return "hook exited with status " + std::to_string(output.status.code);
  } catch (const TimedOut&) {
    return "hook timed out after " + shortest(seconds) + "s";
  } catch (const std::system_error& error) {
    return "hook could not run (" + error.code().message() + ")";
  }
}

}  // namespace

std::optional<std::string> run_hooks(const HooksConfig& hooks, HookEvent event,
                                     const std::optional<std::filesystem::path>& directory,
                                     JsonObject payload) {
  const auto& list = hooks_of(hooks, event);
  if (list.empty()) return std::nullopt;
  payload.set("event", to_word(event));
  Command command{.input = write_json(payload) + "\n"};
  std::error_code ignored;
  if (directory && std::filesystem::is_directory(*directory, ignored)) {
    command.directory = *directory;
  }
  const DetectedShell shell = detect_shell();
  command.program = shell.program;
  command.environment = shell.after_profile(own_environment());
  keep_whole_places(command.environment);
  command.inherit_environment = false;
  command.never_outlives_us = true;

  for (const HookSpec& hook : list) {
    const TimedHook it = timed(hook);
    if (is_blank(it.command)) continue;
    command.arguments = shell.arguments(std::string(trim(it.command)), command.directory);
    const auto failure = failure_of(command, it.timeout_s);
    if (failure && event == HookEvent::pre_bash) return failure;
    if (failure) log_warning("hooks", std::string(to_word(event)) + ": " + *failure);
  }
  return std::nullopt;
}

}  // namespace brask
