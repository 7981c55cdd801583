// JSON values, and text to and from them.
//
// An object keeps its members in byte order of their names, so a value built at
// run time always prints the same way. Structs travel through record.h.
#pragma once

#include <array>
#include <concepts>
#include <cstdint>
#include <cstring>
#include <initializer_list>
#include <iosfwd>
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

// Sixteen bytes; texts of up to 14 bytes stand inside. Texts are always valid
// UTF-8: what isn't becomes U+FFFD when the value is made. A value that is built may
// be as deep as memory allows, and still be copied, compared, written and dropped;
// only reading has a limit.
class Json {
 public:
  using Members = std::initializer_list<std::pair<std::string_view, Json>>;

  // Whole numbers keep all their 64 bits: `integer` below zero, `natural` from zero up.
  enum class Kind : std::uint8_t { null, boolean, integer, natural, real, text, array, object };

  Json() = default;  // null
  Json(std::nullptr_t) {}
  Json(std::same_as<bool> auto value) : Json(Kind::boolean, std::uint64_t(value)) {}
  template <std::integral Number>
  requires(!std::same_as<Number, bool>) Json(Number number)
      : Json(number < 0 ? Kind::integer : Kind::natural, static_cast<std::uint64_t>(number)) {}
  Json(double number);  // null when it is not finite
  Json(std::string_view text);
  Json(const std::string& text) : Json(std::string_view(text)) {}
  Json(const char* text) : Json(std::string_view(text)) {}
  Json(JsonArray items);
  Json(JsonObject members);
  Json(Members members);  // {{"id", 7}, {"on", true}}
  template <class T>
  Json(const std::optional<T>& value) : Json(value ? Json(*value) : Json()) {}
  // A pointer is no truth value.
  template <class T>
  Json(const T*) = delete;

  Json(const Json& other);
  Json(Json&& other) noexcept : data_(std::exchange(other.data_, Data())) {}
  Json& operator=(const Json& other) { return *this = Json(other); }
  // What it takes over may be a part of itself: value = std::move(value["result"]).
  Json& operator=(Json&& other) noexcept {
    Json taken(std::move(other));
    std::swap(data_, taken.data_);
    return *this;
  }
  ~Json() {
    if (data_.kind >= Kind::text) release();
  }

  Kind kind() const { return data_.kind; }
  bool is_null() const { return data_.kind == Kind::null; }

  // Each gives the value when it has that type, and nothing otherwise.
  std::optional<bool> boolean() const;
  std::optional<std::int64_t> integer() const;   // any whole number that fits
  std::optional<std::uint64_t> natural() const;  // any whole number that fits
  std::optional<double> number() const;          // any number
  std::optional<std::string_view> text() const;
  const JsonArray* array() const { return kind() == Kind::array ? held<JsonArray*>() : nullptr; }
  JsonArray* array() { return kind() == Kind::array ? held<JsonArray*>() : nullptr; }
  const JsonObject* object() const {
    return kind() == Kind::object ? held<JsonObject*>() : nullptr;
  }
  JsonObject* object() { return kind() == Kind::object ? held<JsonObject*>() : nullptr; }

  // The member of that name; null when there is none or this is no object.
  const Json* find(std::string_view name) const;
  const Json& operator[](std::string_view name) const;  // a null value instead of nullptr

  // To change a member where it stands; nullptr when there is none, or it is of another kind.
  Json* find(std::string_view name);
  JsonArray* array(std::string_view name);
  JsonObject* object(std::string_view name);

  // These write. Null becomes an object first; any other kind is a mistake of the caller
  // and throws std::logic_error.
  Json& member(std::string_view name);  // made when missing
  void set(std::string_view name, Json value);
  // Moves a member out and leaves null there. Gives null when there is none.
  Json take(std::string_view name);

  // Numbers are equal when their kind and value are: 1 and 1.0 differ.
  bool operator==(const Json& other) const;

 private:
  friend class JsonName;
  friend class TextInput;
  friend class TextOutput;

  static constexpr std::uint8_t kLong = 0xFF;
  struct alignas(8) Data {
    Kind kind = Kind::null;
    std::uint8_t size = 0;            // of a short text, or kLong
    std::array<char, 14> bytes = {};  // a short text; or 2 to 5 the length, 6 to 13 the value
  };

  Json(Kind kind, std::uint64_t value);
  // The text is known to be valid.
  static Json valid_text(std::string_view text);

  template <class T>
  T held() const {
    T held;
    std::memcpy(&held, data_.bytes.data() + 6, sizeof held);
    return held;
  }
  std::string_view text_view() const {
    if (data_.size != kLong) return {data_.bytes.data(), data_.size};
    std::uint32_t length;
    std::memcpy(&length, data_.bytes.data() + 2, sizeof length);
    return {held<const char*>(), length};
  }
  void release();

  Data data_;
};

// The name of a member: a text that converts to a string_view.
class JsonName {
 public:
  JsonName(std::string_view name) : text_(name) {}
  JsonName(const std::string& name) : text_(name) {}
  JsonName(const char* name) : text_(name) {}
  operator std::string_view() const { return text_.text_view(); }
  bool operator==(const JsonName& other) const { return text_ == other.text_; }

 private:
  friend class TextInput;
  explicit JsonName(Json text) : text_(std::move(text)) {}
  Json text_;
};

struct JsonMember {
  JsonName name;
  Json value;

  bool operator==(const JsonMember&) const = default;
};

// Members sorted by name, each name once. Iterating gives `const auto& [name, value]`.
class JsonObject {
 public:
  JsonObject() = default;
  JsonObject(std::initializer_list<std::pair<std::string_view, Json>> members);

  // Takes members in any order. Of those with one name the last stays.
  static JsonObject of(std::vector<JsonMember> members);

  std::size_t size() const { return members_.size(); }
  bool empty() const { return members_.empty(); }
  std::vector<JsonMember>::const_iterator begin() const { return members_.begin(); }
  std::vector<JsonMember>::const_iterator end() const { return members_.end(); }
  // The values may be changed; the names must not.
  std::vector<JsonMember>::iterator begin() { return members_.begin(); }
  std::vector<JsonMember>::iterator end() { return members_.end(); }

  const Json* find(std::string_view name) const;
  Json* find(std::string_view name);
  const Json& operator[](std::string_view name) const;  // a null value instead of nullptr
  // Both make the member when it is missing, and move those behind it: for
  // thousands of members that come in no order, use of().
  Json& member(std::string_view name);
  void set(std::string_view name, Json value);
  bool erase(std::string_view name);

  bool operator==(const JsonObject&) const = default;

 private:
  friend class Json;
  std::vector<JsonMember> members_;
};

// The text is no JSON, or not what was expected. what() names the fault and ends
// with " at line {} column {}" where the text is known.
class JsonError : public Failure {
 public:
  explicit JsonError(const std::string& fault) : Failure(fault), fault(fault) {}
  JsonError(const std::string& fault, std::size_t line, std::size_t column)
      : Failure(fault + " at line " + std::to_string(line) + " column " + std::to_string(column)),
        fault(fault),
        line(line),
        column(column) {}

  std::string fault;     // without the position
  std::size_t line = 0;  // both from 1; 0 when there was no text
  std::size_t column = 0;
};

// How many arrays and objects may stand within each other in a text that is read.
inline constexpr int kMostJsonLevels = 127;

// Reads one value that fills the whole text; white space around it is fine. Of
// members with one name the last wins. Throws JsonError.
Json parse_json(std::string_view text);

// Compact: no white space at all.
std::string write_json(const Json& value);
void append_json(std::string& out, const Json& value);

// Two spaces a level, no line feed at the end. This is for files, so it throws
// JsonError when the value has too many levels to be read again.
std::string write_json_pretty(const Json& value);

// Shows values where a GoogleTest comparison fails.
void PrintTo(const Json& value, std::ostream* out);

}  // namespace brask
