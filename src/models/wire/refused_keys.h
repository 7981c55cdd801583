// Which of the configured models can't be asked since their service refuses the key. All calls of
// this process share that, and it lasts until an answer comes.
#pragma once

#include <functional>
#include <optional>
#include <string>

namespace brask {

void note_refused_key(const std::string& model_id, std::string answer);
void forget_refused_key(const std::string& model_id);

// What the service has answered; nothing when the last answer was a good one.
std::optional<std::string> refused_key(const std::string& model_id);

// From now on `tell` hears of all that this process finds out, so that others know it as well; they
// take it in by hear_refused_key().
using TellRefusedKey =
    std::function<void(const std::string& model_id, const std::optional<std::string>& answer)>;
void share_refused_keys(TellRefusedKey tell);
void hear_refused_key(const std::string& model_id, std::optional<std::string> answer);

}  // namespace brask
