// Structs as JSON: one list of members serves reading, writing, defaults and
// error texts.
//
//   // note.h
//   struct Note {
//     std::string id;
//     std::string text;
//     std::optional<std::string> color;
//     bool pinned = false;
//
//     static void fields(auto& f, auto& note) {
//       f("id", note.id, required);
//       f("text", note.text);
//       f("color", note.color);
//       f("pinned", note.pinned);
//     }
//   };
//
//   // note.cpp
//   #include "base/json/record_code.h"
//   template struct brask::RecordCode<Note>;
//
// Everybody else calls the functions at the end of this file and pays no compile
// time for it. What a member may be:
//
//   std::string, bool, numbers      7.0 is no whole number, but 7 is a real one
//   std::optional<T>                null reads as nothing, and nothing isn't written
//   std::vector<T>, std::map<std::string, T>
//   std::filesystem::path           writing one that is no UTF-8 throws
//   Json                            anything, null included
//   a record, an enum, a choice     see below
//
// A member that is missing keeps the default of the struct, and a nested record is
// always read into a new one. Members that the list doesn't name are passed over.
// For the rest there are marks:
//
//   f("id", it.id, required);
//   f("sessionId", it.session_id, alias("session_id"));  // read by either name
//   f("tags", it.tags, omit_if(it.tags.empty()));        // not always written
//   f("timeout", it.timeout, null_when_absent);          // nothing is written as null
//   f("profiles", it.profiles, null_is_default);         // null reads as T()
//   f("custom", it.custom, null_is_value);               // std::optional<Json> keeps null
//   f("font", it.font, required_in_array);               // see object_only below
//   f("size", it.size, usize);                           // what messages call the number
//   Limits::fields(f, it.limits);                        // its members stand among ours
//   f.others(it.others);                                 // a JsonObject, for all other members
//
// and in the record itself:
//
//   static constexpr bool closed = true;       // refuses members that it doesn't name
//   static constexpr bool object_only = true;  // else ["7", "Buy milk"] is a Note too
//   static constexpr bool array_only = true;   // read and written as ["7", "Buy milk"]
//   static constexpr std::string_view record_name = "NoteDto";  // in messages
//
// An enum counts from 0 and has its words beside it, in order:
//
//   enum class Policy { safe_only, serial };
//   constexpr auto words(Policy) { return std::array{"safe_only", "serial"}; }
//   constexpr Policy unknown_word(Policy) { return Policy::serial; }  // else it's a fault
//   constexpr auto old_words(Policy) {  // read as well, but never written
//     return std::array{std::pair{"safe", Policy::safe_only}};
//   }
//
// A choice between records that a member tells apart, {"kind":"fixed","model":"m"}:
//
//   struct Inherit {
//     static constexpr std::string_view tag = "inherit";
//     static void fields(auto&, auto&) {}
//   };
//   struct Fixed { ... };
//   struct Choice : Tagged<"kind", Inherit, Fixed> {
//     using Tagged::Tagged;
//   };
//
// An alternative may also go by the `old_tag` it once had. ["fixed", "m"] is a Choice
// too, unless that is object_only.
//
// A choice between types that look different; the first that fits is taken:
//
//   struct Hook : Untagged<std::string, DetailedHook> {
//     using Untagged::Untagged;
//   };
//
// A record that was written otherwise once, in ways that marks don't cover, reads that
// form and makes itself from it:
//
//   using ReadAs = OldNote;
//   static Note from(OldNote old);
//
// Any other type reads and writes itself when JsonForm (record_code.h) is
// specialised for it.
#pragma once

#include <algorithm>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/json/json.h"

namespace brask {

inline constexpr struct Required {
} required;
inline constexpr struct RequiredInArray {
} required_in_array;
inline constexpr struct Usize {
} usize;
inline constexpr struct NullWhenAbsent {
} null_when_absent;
inline constexpr struct NullIsDefault {
} null_is_default;
inline constexpr struct NullIsValue {
} null_is_value;
struct alias {
  std::string_view name;
  explicit constexpr alias(std::string_view name) : name(name) {}
};
struct omit_if {
  bool omit;
  explicit constexpr omit_if(bool omit) : omit(omit) {}
};

// The name of the member that tells the alternatives of a Tagged apart.
template <std::size_t Size>
struct TagName {
  char name[Size];
  constexpr TagName(const char (&text)[Size]) { std::copy_n(text, Size, name); }
  constexpr operator std::string_view() const { return {name, Size - 1}; }
};

template <TagName kName, class... Alternatives>
struct Tagged : std::variant<Alternatives...> {
  using Tagged::variant::variant;
  static constexpr std::string_view tag_name = kName;

  bool operator==(const Tagged&) const = default;

  template <class Alternative>
  const Alternative* as() const {
    return std::get_if<Alternative>(this);
  }
};

template <class... Alternatives>
struct Untagged : std::variant<Alternatives...> {
  using Untagged::variant::variant;
  static constexpr bool untagged = true;

  bool operator==(const Untagged&) const = default;

  template <class Alternative>
  const Alternative* as() const {
    return std::get_if<Alternative>(this);
  }
};

// The word of an enum's value, and back.
template <class Enum>
constexpr std::string_view to_word(Enum value) {
  return words(value)[static_cast<std::size_t>(value)];
}
template <class Enum>
constexpr std::optional<Enum> from_word(std::string_view word) {
  constexpr auto all = words(Enum());
  for (std::size_t at = 0; at < all.size(); ++at) {
    if (all[at] == word) return static_cast<Enum>(at);
  }
  if constexpr (requires { old_words(Enum()); }) {
    for (const auto& [old, value] : old_words(Enum())) {
      if (old == word) return value;
    }
  }
  return std::nullopt;
}

// What a type is called in messages.
template <class T>
constexpr std::string_view type_name() {
  if constexpr (requires { T::record_name; }) {
    return T::record_name;
  } else {
    constexpr std::string_view function = __PRETTY_FUNCTION__;
    constexpr std::size_t from = function.find("T = ") + 4;
    constexpr auto name = function.substr(from, function.find_first_of(";]", from) - from);
    return name.substr(name.rfind(':') + 1);
  }
}

// Defined in record_code.h, for the .cpp of each record.
template <class Record>
struct RecordCode {
  static Record read(const Json& value);
  static Record parse(std::string_view text);
  static Json write(const Record& record);
  static std::string print(const Record& record, std::size_t indent);
};

// Throws JsonError, as does parse_record.
template <class Record>
Record from_json(const Json& value) {
  return RecordCode<Record>::read(value);
}

// Reads a text that is one record. Unlike a value it may give a member twice,
// which is refused.
template <class Record>
Record parse_record(std::string_view text) {
  return RecordCode<Record>::parse(text);
}

template <class Record>
Json to_json(const Record& record) {
  return RecordCode<Record>::write(record);
}
template <class Record>
Json to_json(const std::vector<Record>& records) {
  JsonArray items;
  items.reserve(records.size());
  for (const Record& record : records) items.push_back(to_json(record));
  return items;
}
// Null when there is none.
template <class Record>
Json to_json(const std::optional<Record>& record) {
  return record ? to_json(*record) : Json();
}

// Text with the members in the order the record lists them: compact, or with two
// spaces a level.
template <class Record>
std::string write_record(const Record& record) {
  return RecordCode<Record>::print(record, 0);
}
template <class Record>
std::string write_record_pretty(const Record& record) {
  return RecordCode<Record>::print(record, 2);
}

}  // namespace brask
