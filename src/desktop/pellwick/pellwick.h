// Pellwick: what drives browsers for agents, as the application sees and sets it.
#pragma once

#include <filesystem>
#include <optional>
#include <string>

#include "base/async/fair_mutex.h"
#include "base/rpc/event_bus.h"
#include "desktop/pellwick/bundle.h"
#include "settings/config/config_store.h"

namespace brask {

// What the user prefers, in the settings and in the bundle.
enum class PellwickPreference { mode, browser };
constexpr auto words(PellwickPreference) { return std::array{"mode", "browser"}; }

// For any number of tasks. What fails throws Failure. All that answer with Json say how the
// bundle, its browser and the settings are then.
class Pellwick {
 public:
  // `data` is the bundle's own directory, `program` the daemon's file.
  Pellwick(std::filesystem::path data, std::filesystem::path program, ConfigStore& config);

  // Whether the user lets agents use it.
  bool is_on() const;
  // The script with which other programs drive a Camoufox, if the bundle has it.
  std::optional<std::filesystem::path> helper() const;

  Json status() { return status_with(nullptr); }
  // Connects the bundle to a browser on this machine: the one at that address, or one that it
  // finds.
  Json connect(const std::optional<std::string>& address, bool as_default, const EventBus& events);
  Json disconnect(const EventBus& events);
  // Changes the settings first, and then the bundle. The text of a failure is JSON, and says how
  // far that has got.
  Json set_preference(PellwickPreference preference, const std::string& value,
                      const EventBus& events);

  std::string open_data_directory() const;

 private:
  struct Receipt {
    std::optional<std::string> url;
    std::uint64_t tabs = 0;
  };

  std::optional<std::filesystem::path> root() const { return find_pellwick_root(program_); }
  Json status_with(const Receipt* receipt);
  Json connection_with(const Receipt* receipt) const;
  Json run(const std::vector<std::string>& arguments, const std::string& label,
           std::chrono::milliseconds limit);
  void save_and_apply(PellwickPreference preference, const std::string& value,
                      const EventBus& events);
  void apply(PellwickPreference preference, const std::string& value);
  bool release();

  const std::filesystem::path data_;
  const std::filesystem::path program_;
  ConfigStore& config_;
  NodeFinder node_;
  // Commands of the bundle about the browser go one after the other, and so do changes of
  // preferences. Who needs both takes the browser first.
  FairMutex browser_;
  FairMutex preferences_;
};

}  // namespace brask
