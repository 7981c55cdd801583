// How an AgentSession has its agent take another model, or work in another way, also while a turn
// runs there: who is asked too often can't wait until it's over.
#include <algorithm>

#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "external_agents/sessions/agent_session.h"

namespace brask {

AcpSessionOptions AgentSession::choose_model(const AgentPlace& place, const std::string& model,
                                             const std::optional<std::string>& expected_model) {
  const auto offer = options_.get();
  const auto shows = [&](const std::optional<AcpSessionOptions>& now) {
    return now && now->current_model_id == model;
  };
  return choose({offer ? offer->model_config_id.value_or("") : "", model}, expected_model, shows,
                [&](AgentTalk& mine) { return mine.choose_model(place, model, expected_model); });
}

AcpSessionOptions AgentSession::choose_option(const AgentPlace& place, const std::string& option,
                                              const Json& value,
                                              const std::optional<std::string>& expected_model) {
  const auto find = [&](const AcpSessionOptions& now) -> const AcpSessionConfigOption* {
    const auto& all = now.config_options;
    const auto found = std::ranges::find(all, option, &AcpSessionConfigOption::id);
    return found == all.end() ? nullptr : &*found;
  };
  const auto shows = [&](const std::optional<AcpSessionOptions>& now) {
    const AcpSessionConfigOption* it = now ? find(*now) : nullptr;
    return it && it->current == value;
  };
  const auto is_mode = [&](const std::optional<AcpSessionOptions>& now) {
    const AcpSessionConfigOption* it = now && is_antigravity() ? find(*now) : nullptr;
    return it && is_mode_control(*it);
  };
  // The agent may do as the user likes only when its turn is over, but is asked about all from now.
  if (value != "auto" && is_mode(options_.get())) is_on_auto_ = false;
  AcpSessionOptions now = choose({option, value}, expected_model, shows, [&](AgentTalk& mine) {
    return mine.choose_option(place, option, value, expected_model);
  });
  if (value == "auto" && is_mode(now)) is_on_auto_ = true;
  return now;
}

AcpSessionOptions AgentSession::choose(const Choice& choice,
                                       const std::optional<std::string>& expected_model,
                                       const Shows& shows, const Ask& ask) {
  std::optional<FairGuarded<AgentTalk>::Held> mine = talk.try_lock();
  if (mine) return ask(**mine);
  FairGuarded<AgentTalk>::Place next(talk);
  const Line line = *line_.lock();
  const auto offer = options_.get();
  const bool is_expected = offer && (!expected_model || offer->current_model_id == expected_model);
  if (line.is_open() && !line.remote_id.empty() && is_expected) {
    try {
      auto request = line.start(choice);
      // The agent may answer only when its turn is over. Then it is asked again, in due order.
      auto won = wait_any(request, next);
      if (won.index() == 1) {
        mine.emplace(std::get<1>(std::move(won)));
      } else {
        // The turn takes it for something that the agent has told by itself.
        line.connection->note_update({line.remote_id, choice.told(std::get<0>(won))});
        auto seen = wait_any(options_.until(shows), next);
        if (seen.index() == 0) return *std::get<0>(std::move(seen));
        mine.emplace(std::get<1>(std::move(seen)));
      }
    } catch (const Failure& refusal) {  // it may do so when it has nothing else to do
      log(LogLevel::info, "acp",
          fill_in("The agent of {} doesn't change while it works: {}", id, refusal.what()));
    }
  }
  if (!mine) mine.emplace(wait_for(next));
  return ask(**mine);
}

JsonRpcPeer::Request AgentSession::Line::start(const Choice& choice) const {
  if (choice.option.empty()) {
    return connection->start(
        "session/set_model",
        to_json(acp::SetModelRequest{remote_id, std::string(choice.value.text().value_or(""))}));
  }
  acp::SetConfigOptionRequest wish{remote_id, choice.option, choice.value};
  if (choice.value.boolean()) wish.type = "boolean";
  return connection->start("session/set_config_option", to_json(wish));
}

acp::Update AgentSession::Choice::told(const Json& answer) const {
  if (option.empty()) return acp::ModelUpdate{std::string(value.text().value_or(""))};
  return acp::OptionsUpdate{from_json<acp::SetConfigOptionResponse>(answer).config_options};
}

}  // namespace brask
