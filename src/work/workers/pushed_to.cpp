#include "work/workers/pushed_to.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "agent/permission/git_call.h"
#include "agent/permission/shell_line.h"
#include "base/containers/add_once.h"
#include "base/log/attempt.h"
#include "base/text/fill_in.h"
#include "models/providers/mask_secrets.h"
#include "sessions/store/engine_turns.h"

namespace brask {

namespace {

// The first word behind "git push" that is no option. Empty for what the settings say.
std::string push_target(const std::vector<ShellWord>& words) {
  constexpr std::string_view kTakeNext[] = {"-o", "--push-option", "--receive-pack", "--exec"};
  constexpr std::string_view kTarget = "--repo=";
  for (std::size_t at = 2; at < words.size(); ++at) {
    const std::string& text = words[at].text;
    if (text.starts_with(kTarget)) return text.substr(kTarget.size());
    if (contains(kTakeNext, text)) ++at;
    if (text.starts_with('-')) continue;
    // What another command says is told by that command.
    return text == "$()" && !words[at].lines.empty() ? "$(" + words[at].lines[0] + ")" : text;
  }
  return "";
}

}  // namespace

std::vector<std::string> pushed_to(const SessionStore& sessions, const std::string& session) {
  std::vector<std::string> targets;
  const auto read = [&](const ToolItemData& item) {
    const Json& input = item.tool_call.input;
    const auto line = input["cmd"].text() ? input["cmd"].text() : input["command"].text();
    if (!line || !item.tool_result) return;
    auto commands = commands_meant_by(*line);
    // The last one decides how a line ends.
    if (!item.tool_result->success && !commands.empty()) commands.pop_back();
    for (ShellCommand& it : commands) {
      const auto call = read_git_call(std::move(it), "/");
      if (!call || call->subcommand() != "push") continue;
      const std::string target = push_target(call->command.words);
      if (!target.empty()) add_once(targets, mask_secrets(target, {}));
    }
  };
  attempt("workers", fill_in("Nobody knows what {} has pushed", session), [&] {
    for (const EngineTurn& turn :
         read_engine_turns(sessions.engine_sessions().of(session), session)) {
      for (const ModelRoundData& round : turn.model_rounds) {
        std::ranges::for_each(round.tool_items, read);
      }
    }
  });
  return targets;
}

}  // namespace brask
