// JSON values, and text to and from them.
//
// An object keeps its members in byte order of their names, so a value built at
// run time always prints the same way. Structs travel through record.h.
#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/failure.h"

namespace brask {

class Json;
class JsonObject;
using JsonArray = std::vector<Json>;

class Json {
 public:
  // Whole numbers keep all their 64 bits: `integer` below zero, `natural` from zero up.
  enum class Kind : std::uint8_t { null, boolean, integer, natural, real, text, array, object };

  Json();                                                                // null
  Json(std::nullptr_t);                                                  //
  Json(bool value);                                                      //
  Json(std::integral auto value);                                        //
  Json(double value);                                                    // not finite: null
  Json(std::string_view text);                                           //
  Json(const std::string& text);                                         //
  Json(const char* text);                                                //
  Json(JsonArray items);                                                 //
  Json(JsonObject members);                                              //
  Json(std::initializer_list<std::pair<std::string_view, Json>> members);  // {{"id", 7}, {"on", true}}
  template <class T>
  Json(const std::optional<T>& value);                                   // null when absent

  Kind kind() const;
  bool is_null() const;

  // Each gives the value when it has that type, and nothing otherwise.
  std::optional<bool> boolean() const;
  std::optional<std::int64_t> integer() const;    // any whole number that fits
  std::optional<std::uint64_t> natural() const;   // any whole number that fits
  std::optional<double> number() const;           // any number
  std::optional<std::string_view> text() const;
  const JsonArray* array() const;
  JsonArray* array();
  const JsonObject* object() const;
  JsonObject* object();

  // The member of that name; null when there is none or this is no object.
  const Json* find(std::string_view name) const;
  const Json& operator[](std::string_view name) const;  // a null value instead of nullptr
  // The member of that name, made when missing. Null becomes an object first;
  // any other kind is a mistake of the caller and throws.
  Json& operator[](std::string_view name);

  bool operator==(const Json& other) const;
};

// Members sorted by name, each name once.
class JsonObject {
 public:
  // Iterating gives `const auto& [name, value]`; the name converts to std::string_view.
  std::size_t size() const;
  bool empty() const;
  const Json* find(std::string_view name) const;
  Json* find(std::string_view name);
  void set(std::string_view name, Json value);  // adds or replaces
  bool erase(std::string_view name);
  bool operator==(const JsonObject& other) const;
};

// The text is no JSON, or not what was expected. what() names the fault and ends
// with " at line {} column {}" where the text is known.
class JsonError : public Failure {
 public:
  using Failure::Failure;
  std::size_t line = 0;  // both from 1, 0 when there was no text
  std::size_t column = 0;
};

// Reads one value that fills the whole text (white space around it is fine). Of
// members with one name the last wins. Throws JsonError, also past 127 levels.
Json parse_json(std::string_view text);

// Compact: no white space at all.
std::string write_json(const Json& value);
void append_json(std::string& out, const Json& value);

// Two spaces a level, no line feed at the end.
std::string write_json_pretty(const Json& value);

}  // namespace brask
