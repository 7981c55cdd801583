// Which of the configured models can't be asked since their service refuses the key. All calls of
// this process share that, and it lasts until an answer comes.
#pragma once

#include <optional>
#include <string>

namespace brask {

void note_refused_key(const std::string& model_id, std::string answer);
void forget_refused_key(const std::string& model_id);

// What the service has answered; nothing when the last answer was a good one.
std::optional<std::string> refused_key(const std::string& model_id);

}  // namespace brask
