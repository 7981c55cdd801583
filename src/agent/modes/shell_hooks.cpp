/*
 * Turns the callbacks of a session into runs of the hook commands that its config lists. Mounting
 * has to come first: it copies the hooks, the source of newer guards and the working directory,
 * which the later callbacks use. Only the callback before a shell call hands on what run_hooks
 * answers, as the reason to block the call; the others drop the answer, so their hooks can't stop
 * anything.
 */
#include "agent/modes/shell_hooks.h"

#include <algorithm>

#include "agent/tool_effects.h"
#include "agent/workspace/hooks.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"

namespace brask {

namespace {

class ShellHooks final : public KernelExtension {
 public:
  std::string_view id() const override { return "brask-shell-hooks"; }

  void on_mount(ExtensionMountCtx& session) override {
    hooks_ = session.config.hooks;
    latest_ = session.config.latest_guards;
    workspace_ = session.config.workdir.here();
    run(HookEvent::on_session_start, {{"session_id", session.session_id}});
  }

  ToolCallDecision before_tool_call(std::string_view tool, std::string_view call,
                                    const Json& arguments) override {
    if (!is_shell(tool)) return {};
    HooksConfig guards = hooks_;
    // Guards that were added after mounting count too, while those known at mounting stay in force
    // even if they have been taken out since. With A and B at mounting and B and C now, run_hooks
    // gets A, B and C.
    for (HookSpec& guard : latest_ ? latest_().hooks.pre_bash : std::vector<HookSpec>()) {
      const bool is_new = std::ranges::find(hooks_.pre_bash, guard) == hooks_.pre_bash.end();
      if (is_new) guards.pre_bash.push_back(std::move(guard));
    }
    return {.blocked =
                run_hooks(guards, HookEvent::pre_bash, workspace_, about(tool, call, arguments))};
  }

  void after_tool_execution(std::string_view tool, std::string_view call, const Json& arguments,
                            bool, const ToolOutput& output) override {
    if (!is_shell(tool)) return;
    JsonObject payload = about(tool, call, arguments);
    payload.set("is_error", output.is_error);
    run(HookEvent::post_bash, std::move(payload));
  }

  SettlementDecision after_turn(const AfterTurnContext& turn) override {
    run(HookEvent::post_turn, {{"turn_id", turn.turn_id},
                               {"round", turn.round},
                               {"reply_chars", count_characters(turn.reply)}});
    return {};
  }

 private:
  static bool is_shell(std::string_view tool) {
    return effect_of(tool) == ToolEffect::runs_commands;
  }

  static JsonObject about(std::string_view tool, std::string_view call, const Json& arguments) {
    JsonObject payload = {{"call_id", call}, {"tool", tool}};
    // Without a "command" among the arguments the payload has no such key, rather than an empty
    // one.
    if (const Json* command = arguments.find("command")) payload.set("command", *command);
    return payload;
  }

  std::optional<std::string> run(HookEvent event, JsonObject payload) const {
    return run_hooks(hooks_, event, workspace_, std::move(payload));
  }

  HooksConfig hooks_;
  std::function<ShellGuards()> latest_;
  std::optional<std::filesystem::path> workspace_;
};

}  // namespace

std::shared_ptr<KernelExtension> shell_hooks() { return std::make_shared<ShellHooks>(); }

}  // namespace brask
