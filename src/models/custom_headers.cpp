/*
 * Keeps the user's extra headers in a map and puts single headers into a request's list. The map
 * itself tells "X-A" from "x-a", so the functions here search it without regard to case before
 * they add. An empty value stays in the map as a mark, and set_header() turns it into the removal
 * of that name.
 */
#include "models/custom_headers.h"

#include <algorithm>

#include "base/json/first_member.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"

namespace brask {

namespace {

auto find(CustomHeaders& headers, std::string_view name) {
  return std::ranges::find_if(
      headers, [&](const auto& header) { return equal_ignoring_case(header.first, name); });
}

}  // namespace

void set_custom_header(CustomHeaders& headers, std::string_view name, std::string_view value) {
  name = trim(name);
  if (name.empty()) return;
  // The old entry goes first: emplace() would keep an equal key's old value, and a key in other
  // case would stand beside it.
  if (const auto known = find(headers, name); known != headers.end()) headers.erase(known);
  headers.emplace(name, value);
}

void add_custom_headers(CustomHeaders& headers, const Json& entry) {
  const JsonObject* members = first_member(entry, {"custom_headers", "customHeaders"}).object();
  if (!members) return;
  for (const auto& [name, value] : *members) {
    // Members that aren't text are passed over.
    if (value.text()) set_custom_header(headers, name, *value.text());
  }
}

void keep_our_login_away(CustomHeaders& headers) {
  for (const char* name : {"Authorization", "x-api-key", "x-goog-api-key"}) {
    if (find(headers, name) == headers.end()) headers.emplace(name, "");
  }
}

void set_header(HttpHeaders& headers, const std::string& name, const std::string& value) {
  if (name.empty()) return;
  std::erase_if(headers, [&](const auto& other) { return equal_ignoring_case(other.first, name); });
  if (!is_blank(value)) headers.emplace_back(name, value);
}

}  // namespace brask
