/*
 * Finds the members of a request's parameters that name places in the file system, going by the
 * ends of their names. One function looks for a null byte in such values, the other collects
 * absolute paths.
 */
#include "base/rpc/named_places.h"

#include <algorithm>
#include <array>

#include "base/rpc/call.h"
#include "base/text/ascii.h"
#include "base/text/contains_any.h"

namespace brask {

namespace {

bool names_place(std::string_view parameter) {
  // Compared in lower case with the end of the name, so "workDir" matches by "dir" and "username"
  // by "name".
  constexpr std::array<std::string_view, 16> kEnds = {
      "path", "paths", "dir",    "directory", "directories", "cwd",    "root",        "roots",
      "file", "files", "folder", "source",    "sources",     "target", "destination", "name"};
  const std::string lower = to_lower(parameter);
  return std::ranges::any_of(kEnds, [&](std::string_view end) { return lower.ends_with(end); });
}

// Each nested object uses up one level: with 3, params and two layers below it are searched.
// Objects inside lists aren't entered.
std::optional<std::string_view> find_spoilt(const Json& params, int levels) {
  const auto is_spoilt = [](const Json& value) {
    return value.text() && value.text()->find('\0') != std::string_view::npos;
  };
  const JsonObject* const members = params.object();
  if (!members || levels == 0) return std::nullopt;
  for (const auto& [name, value] : *members) {
    if (const JsonArray* const list = value.array()) {
      if (names_place(name) && std::ranges::any_of(*list, is_spoilt)) return name;
    } else if (value.object()) {
      if (const auto inner = find_spoilt(value, levels - 1)) return inner;
    } else if (is_spoilt(value) && names_place(name)) {
      return name;
    }
  }
  return std::nullopt;
}

}  // namespace

// The result points to a name inside `params` and mustn't outlive it.
std::optional<std::string_view> spoilt_place(const Json& params) { return find_spoilt(params, 3); }

std::vector<std::string> named_places(const Json& params) {
  std::vector<std::string> places;
  const JsonObject* const members = request_in(params).object();
  if (!members) return places;
  for (const auto& [name, value] : *members) {
    const bool is_elsewhere = contains_any(to_lower(name), {"connection", "sshhost", "ssh_host"});
    // One such member that isn't null empties the whole answer, including places already found.
    if (is_elsewhere && !value.is_null()) return {};
    const auto text = value.text();
    if (text && text->starts_with('/') && names_place(name)) places.emplace_back(*text);
  }
  return places;
}

}  // namespace brask
