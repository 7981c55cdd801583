// What the settings of other programs look like with a channel in them. They keep all else that
// people have written there, in its order and with its comments where the format has any.
#pragma once

#include <string>
#include <string_view>

#include "models/channels/channel.h"

namespace brask {

// Each takes the whole text, which may be empty, and throws Failure when it can't be changed
// safely.
std::string with_channel_in_yaml(std::string_view before, const ModelChannel& channel);
std::string with_channel_in_toml(std::string_view before, const ModelChannel& channel);
std::string with_channel_in_claude_settings(std::string_view before, const ModelChannel& channel);
std::string with_channel_in_opencode(std::string_view before, const ModelChannel& channel);

// The same for our own list of models: a new list, where entries of the channel's models take
// the place of those that were there before.
JsonArray with_channel_in_models(const JsonArray& before, const ModelChannel& channel);
// Those of a list that belong to the channel.
JsonArray models_of_channel(const JsonArray& models, const ModelChannel& channel);

}  // namespace brask
