/*
 * Has toml++ parse the text and then copies its tree of nodes into JSON values, one call of
 * convert for each node. What JSON can't express becomes text by way of written. Faults in the
 * syntax leave as Failure with their line.
 */
#include "base/toml/toml.h"

// Has to stand before the include: the header then only declares the library, whose code is
// compiled elsewhere.
#define TOML_HEADER_ONLY 0
#include <toml++/toml.h>

#include <cmath>
#include <sstream>

#include "base/text/contains_any.h"

namespace brask {

namespace {

template <class T>
std::string written(const T& value) {
  std::ostringstream text;
  text << value;
  return std::move(text).str();
}

Json convert(const toml::node& node) {
  if (const auto* table = node.as_table()) {
    std::vector<JsonMember> members;
    // The library keeps tables sorted by key, so members come in that order and not in the
    // document's.
    for (const auto& [name, value] : *table) {
      members.push_back({std::string_view(name), convert(value)});
    }
    return JsonObject::of(std::move(members));
  }
  if (const auto* array = node.as_array()) {
    JsonArray items;
    for (const toml::node& item : *array) items.push_back(convert(item));
    return items;
  }
  if (const auto* text = node.as_string()) return text->get();
  if (const auto* number = node.as_integer()) return number->get();
  if (const auto* truth = node.as_boolean()) return truth->get();
  if (const auto* number = node.as_floating_point()) {
    // JSON has no infinity and no NaN.
    return std::isfinite(number->get()) ? Json(number->get()) : Json(written(number->get()));
  }
  if (const auto* date = node.as_date()) return written(date->get());
  if (const auto* time = node.as_time()) return written(time->get());
  // Only a date with a time is left here, so the pointer isn't null.
  return written(node.as_date_time()->get());
}

}  // namespace

Json parse_toml(std::string_view text) {
  try {
    return convert(toml::parse(text));
  } catch (const toml::parse_error& error) {
    // This one fault gets a wording of our own; the others keep the library's.
    const bool is_repeated = contains_any(error.description(), {"redefine existing table"});
    throw Failure(std::string(is_repeated ? "duplicate table definition" : error.description()) +
                  " at line " + std::to_string(error.source().begin.line));
  }
}

}  // namespace brask
