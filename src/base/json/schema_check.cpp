/*
 * Checks a JSON value against a schema and gives the first fault as a sentence. schema_fault looks
 * at the type, then the enum, then the limits that suit the kind of value, and hands arrays and
 * objects to helpers that call it again for what is inside. A fault found deep down gets its path
 * on the way back: "string shorter than 1" becomes "title: string shorter than 1" in object_fault
 * and "items[2]: title: string shorter than 1" in array_fault. No state is kept between calls.
 */
#include "base/json/schema_check.h"

#include <algorithm>
#include <array>
#include <charconv>

#include "base/json/elements.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

using Fault = std::optional<std::string>;

// Goes by the kind, not by the amount: 1.0 is no integer here, while 18446744073709551615 is one.
bool is_whole(const Json& value) {
  return value.kind() == Json::Kind::integer || value.kind() == Json::Kind::natural;
}

std::string_view type_of(const Json& value) {
  switch (value.kind()) {
    case Json::Kind::null:
      return "null";
    case Json::Kind::boolean:
      return "boolean";
    case Json::Kind::text:
      return "string";
    case Json::Kind::array:
      return "array";
    case Json::Kind::object:
      return "object";
    default:
      return "number";
  }
}

// A type name that isn't known fits every value. "integer" has to be asked for first, because it
// isn't in kKnown and would otherwise pass as such an unknown name.
bool has_type(const Json& value, std::string_view type) {
  constexpr std::array kKnown{"null", "boolean", "number", "string", "array", "object"};
  if (type == "integer") return is_whole(value);
  return std::ranges::find(kKnown, type) == kKnown.end() || type == type_of(value);
}

Fault type_fault(const Json& value, const Json& type) {
  // A type that is neither a text nor a list asks for nothing. With a list this starts as false,
  // one fitting entry is enough, and an empty list fits no value.
  bool fits = !type.text() && !type.array();
  if (const auto only = type.text()) fits = has_type(value, *only);
  for (const Json& each : elements(type)) fits |= each.text() && has_type(value, *each.text());
  if (fits) return std::nullopt;
  return fill_in("expected type {}, found {}", write_json(type), type_of(value));
}

// "1", "2.5": without an exponent.
std::string plain(double number) {
  // Room for any double without an exponent: the largest has 309 digits before the point, and
  // 5e-324 takes 326 characters.
  std::array<char, 400> digits;
  const auto end =
      std::to_chars(digits.data(), digits.data() + digits.size(), number, std::chars_format::fixed);
  return {digits.data(), end.ptr};
}

Fault size_fault(std::size_t size, const Json& schema, const char* what, const char* least,
                 const char* most) {
  // Only a natural number counts as a limit, so a minLength of -2 or "x" is passed over like one
  // that is absent.
  const auto limit = [&](const char* name) {
    const Json& value = schema[name];
    return value.kind() == Json::Kind::natural ? value.natural() : std::nullopt;
  };
  if (const auto low = limit(least); low && size < *low) {
    return fill_in("{} shorter than {}", what, *low);
  }
  if (const auto high = limit(most); high && size > *high) {
    return fill_in("{} longer than {}", what, *high);
  }
  return std::nullopt;
}

Fault array_fault(const JsonArray& items, const Json& schema) {
  if (auto fault = size_fault(items.size(), schema, "array", "minItems", "maxItems")) return fault;
  // An "items" that is no object must be left out here, or schema_fault would complain about the
  // schema instead of the value.
  if (!schema["items"].object()) return std::nullopt;
  for (std::size_t at = 0; at < items.size(); ++at) {
    if (const auto fault = schema_fault(items[at], schema["items"])) {
      return fill_in("items[{}]: {}", at, *fault);
    }
  }
  return std::nullopt;
}

Fault object_fault(const JsonObject& members, const Json& schema) {
  // Missing members are named before faults in those that are there, in the order in which the
  // schema requires them.
  for (const Json& name : elements(schema["required"])) {
    if (name.text() && !members.find(*name.text())) {
      return fill_in("missing required property {}", *name.text());
    }
  }
  const JsonObject* properties = schema["properties"].object();
  if (!properties) return std::nullopt;
  for (const auto& [name, expected] : *properties) {
    const Json* member = members.find(name);
    // A member that is absent is no fault at this point, since "required" was dealt with above.
    if (!member || !expected.object()) continue;
    if (const auto fault = schema_fault(*member, expected)) {
      return fill_in("{}: {}", std::string_view(name), *fault);
    }
  }
  // Reached only when "properties" is an object: without one, additionalProperties forbids
  // nothing.
  if (schema["additionalProperties"] != Json(false)) return std::nullopt;
  for (const auto& [name, member] : members) {
    if (!properties->find(name)) return fill_in("unexpected property {}", std::string_view(name));
  }
  return std::nullopt;
}

}  // namespace

std::optional<std::string> schema_fault(const Json& value, const Json& schema) {
  if (!schema.object()) return "schema must be an object";
  if (auto fault = type_fault(value, schema["type"])) return fault;
  // An empty enum is still a list, so it refuses every value.
  if (const JsonArray* all = schema["enum"].array();
      all && std::ranges::find(*all, value) == all->end()) {
    return fill_in("value not in enum for {}", write_json(value));
  }
  // Both limits belong to the range: with a maximum of 4, 4 passes and 5 doesn't.
  if (const auto number = value.number()) {
    if (const auto low = schema["minimum"].number(); low && *number < *low) {
      return "number below minimum " + plain(*low);
    }
    if (const auto high = schema["maximum"].number(); high && *number > *high) {
      return "number above maximum " + plain(*high);
    }
  }
  if (const auto text = value.text()) {
    // Characters count, not bytes: "é" is two bytes long but too short for a minLength of 2.
    return size_fault(count_characters(*text), schema, "string", "minLength", "maxLength");
  }
  if (const JsonArray* items = value.array()) return array_fault(*items, schema);
  if (const JsonObject* members = value.object()) return object_fault(*members, schema);
  return std::nullopt;
}

}  // namespace brask
