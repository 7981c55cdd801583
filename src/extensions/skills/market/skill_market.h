// Marketplaces for skills: what they offer, and which of them a skill is from.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "settings/config/config_store.h"
#include "settings/config/skill_config.h"

namespace brask {

struct SkillMarketItem {
  std::string id;
  std::string name;
  std::string description;
  std::string source;
  std::uint64_t installs = 0;
  std::string url;         // of its page
  std::string install_id;  // for install_skill()
  std::optional<std::string> market_name;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("name", it.name);
    f("description", it.description);
    f("source", it.source);
    f("installs", it.installs);
    f("url", it.url);
    f("installId", it.install_id);
    f("marketName", it.market_name);
  }
};

struct SkillMarketResults {
  std::vector<SkillMarketItem> skills;
  std::vector<std::string> source_errors;  // a line for each marketplace that gave nothing

  static void fields(auto& f, auto& it) {
    f("skills", it.skills);
    f("sourceErrors", it.source_errors);
  }
};

// Asks all marketplaces at once, and takes from the answer of each in turn. Without a query they
// answer what they like to show.
SkillMarketResults search_skill_markets(const SkillMarketConfig& markets,
                                        const std::optional<std::string>& query, std::size_t limit);

// A marketplace, and the beginning of all its URLs, without a slash at its end.
struct MarketInstallation {
  SkillMarketSource source;
  std::string base;
};

// The marketplace that a package is from. Throws Failure when the user has it no longer.
MarketInstallation resolve_market_installation(const SkillMarketConfig& markets,
                                               const std::string& package);

// The two parts of the path to a skill of an organisation's own marketplace: "team--tool" is "tool"
// of "team". With a slash between them.
std::string hub_path(const std::string& slug);

// What a status means that isn't a success, in such a marketplace. Throws Failure.
void check_hub_status(int status);

}  // namespace brask
