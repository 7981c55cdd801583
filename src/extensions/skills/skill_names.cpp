/*
 * Checks names of skills and takes marketplace ids apart. Splitting goes by the separators first,
 * then each part has to pass its own check, so a caller gets views of checked parts or nothing.
 * validate_slug throws where the others answer with false or nullopt.
 */
#include "extensions/skills/skill_names.h"

#include "base/failure.h"
#include "base/files/confined.h"
#include "base/net/url.h"
#include "base/text/letters.h"

namespace brask {

namespace {

bool is_plain_name(std::string_view name) {
  return is_safe_path_component(name) && is_letter_or_digit(name.front()) &&
         is_plain_word(name, "._-");
}

// "#" and "@" are refused because they separate the parts of an id.
bool is_slug(std::string_view name) {
  return is_safe_path_component(name) && !name.starts_with('.') &&
         name.find_first_of("#@") == name.npos;
}

// An http or https URL without a login, a query or a fragment.
bool is_base_url(std::string_view url) {
  const auto plain = public_url(url);
  return plain && plain == encode_url(url);
}

}  // namespace

bool is_safe_path_component(std::string_view name) {
  if (name.find('/') != name.npos) return false;
  try {
    confined::validate_relative(name);
    return true;
  } catch (const confined::Forbidden&) {
    return false;
  }
}

void validate_slug(std::string_view name) {
  if (!is_slug(name)) throw Failure("Invalid SkillHub skill coordinate");
}

std::optional<RepositoryCoordinate> repository_coordinate(std::string_view text) {
  const std::size_t at = text.find('@');
  // Looks only before the "@": in "a/b@c" the parts are "a", "b" and "c". A second slash ends up
  // inside a part, which then fails the name check.
  const std::size_t slash = text.substr(0, at).find('/');
  if (at == text.npos || slash == text.npos) return std::nullopt;
  const std::string_view skill = text.substr(at + 1);
  for (const std::string_view name :
       {text.substr(0, slash), text.substr(slash + 1, at - slash - 1), skill}) {
    if (!is_plain_name(name)) return std::nullopt;
  }
  return RepositoryCoordinate{text.substr(0, at), skill};
}

std::optional<MarketId> split_market_id(std::string_view id) {
  const std::size_t colon = id.find(':');
  const std::size_t hash = id.find('#');
  if (colon == id.npos || hash == id.npos || hash < colon) return std::nullopt;
  const MarketId parts{id.substr(0, colon), id.substr(hash + 1)};
  if (!is_base_url(id.substr(colon + 1, hash - colon - 1))) return std::nullopt;
  // An unknown provider gives nullopt, whatever its item looks like.
  const bool is_known = parts.provider == "skillhub"
                            ? is_slug(parts.item)
                            : parts.provider == "plumira" && repository_coordinate(parts.item);
  return is_known ? std::optional(parts) : std::nullopt;
}

}  // namespace brask
