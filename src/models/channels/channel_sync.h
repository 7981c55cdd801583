// ChannelSync: makes a channel's models available here and in other coding agents.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "base/rpc/event_bus.h"
#include "models/channels/channel.h"
#include "models/channels/channel_targets.h"
#include "settings/config/config_store.h"

namespace brask {

class ChannelSync {
 public:
  // `settings` are our own, which stand in `config_file`.
  ChannelSync(ConfigStore& settings, const std::filesystem::path& config_file);

  // See channel_targets().
  JsonArray targets(std::string_view key) const;

  // What would become of the settings of a target, for the application. Changes nothing. Throws
  // Failure when there is no such target, or its settings can't be changed.
  Json preview(const std::string& target, const ModelChannel& channel) const;

  // Gives the file that has the channel now. Throws ChannelError when another program can't have
  // it, and Failure when our own settings can't be saved.
  std::filesystem::path apply(const std::string& target, const ModelChannel& channel,
                              const EventBus& events) const;

 private:
  JsonArray models() const;
  Json preview_of_models(const ModelChannel& channel) const;

  ConfigStore& settings_;
  const ChannelPaths paths_;
};

}  // namespace brask
