// Names of skills, and the ids by which marketplaces know them.
#pragma once

#include <optional>
#include <string_view>

namespace brask {

// Whether a file can be called so on every system.
bool is_safe_path_component(std::string_view name);

// Throws Failure when a skill's folder can't be called so.
void validate_slug(std::string_view name);

// "owner/repository@skill". Its parts are views of the text.
struct RepositoryCoordinate {
  std::string_view repository;  // "owner/repository"
  std::string_view skill;
};
std::optional<RepositoryCoordinate> repository_coordinate(std::string_view text);

// "plumira:https://host/path#owner/repository@skill" or "skillhub:https://host/path#skill". Its
// parts are views of the text.
struct MarketId {
  std::string_view provider;
  std::string_view item;
};
std::optional<MarketId> split_market_id(std::string_view id);

}  // namespace brask
