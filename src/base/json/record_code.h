// How records read and write themselves. For the .cpp files of records only: see
// record.h.
#pragma once

#include <bit>
#include <bitset>
#include <concepts>
#include <filesystem>
#include <map>
#include <type_traits>
#include <utility>

#include "base/json/input.h"
#include "base/json/output.h"
#include "base/json/readable_items.h"
#include "base/json/record.h"
#include "base/text/utf8.h"

namespace brask {

// What every type has to offer to stand in a record: a default value is read over,
// never the holder's.
//
//   static T read(JsonInput& in);
//   static void write(JsonOutput& out, const T& value);
template <class T>
struct JsonForm;

// "integer `7`", "string "x"", "null": what stood where something else was expected.
std::string describe(const JsonInput::Head& found);
[[noreturn]] void fail_type(JsonInput& in, const JsonInput::Head& found, std::string_view expected);
[[noreturn]] void fail_value(JsonInput& in, const JsonInput::Head& found,
                             std::string_view expected);
[[noreturn]] void fail_missing(JsonInput& in, std::string_view name);
[[noreturn]] void fail_duplicate(JsonInput& in, std::string_view name);
// For an array of `length` items where a record of so many members was expected; a
// record that is always an array has no type here.
[[noreturn]] void fail_too_short(JsonInput& in, std::size_t length, std::string_view type,
                                 std::size_t members);
// For an array of which `members` items and the beginning of another were read.
[[noreturn]] void fail_too_long(JsonInput& in, std::size_t members);
// "unknown variant `x`, expected `a` or `b`"; `kind` is "variant" or "field".
[[noreturn]] void fail_unknown(JsonInput& in, std::string_view kind, std::string_view found,
                               const std::vector<std::string_view>& known);

namespace record {

struct AnyVisitor {
  void operator()(std::string_view, auto&, auto...) {}
  void others(auto&) {}
};

template <class T>
concept Record = std::is_class_v<T> && requires(AnyVisitor& f, T& it) {
  T::fields(f, it);
};

template <class T>
concept TaggedChoice = requires {
  T::tag_name;
};

template <class T>
concept UntaggedChoice = requires {
  T::untagged;
};

template <class Mark, class... Marks>
constexpr bool has = (std::same_as<Mark, Marks> || ...);

// Whole numbers are strict: 14.0 is none, and neither is what doesn't fit. `type` is
// what messages call T.
template <std::integral T>
T read_whole(JsonInput& in, std::string_view type) {
  const auto found = in.next();
  const auto low = found.scalar.integer();
  const auto high = found.scalar.natural();
  if (!low && !high) fail_type(in, found, type);
  if (low ? !std::in_range<T>(*low) : !std::in_range<T>(*high)) fail_value(in, found, type);
  return low ? static_cast<T>(*low) : static_cast<T>(*high);
}

void read_size(JsonInput& in, std::integral auto& size) {
  size = read_whole<std::remove_cvref_t<decltype(size)>>(in, "usize");
}
template <class T>
void read_size(JsonInput& in, std::optional<T>& size) {
  in.take_null() ? size.reset() : read_size(in, size.emplace());
}

template <class T, class... Marks>
void read_member(JsonInput& in, T& member, Marks...) {
  if constexpr (has<NullIsValue, Marks...>) {
    member = in.value();
  } else if constexpr (has<Usize, Marks...>) {
    read_size(in, member);
  } else if (has<NullIsDefault, Marks...> && in.take_null()) {
    member = T();
  } else {
    member = JsonForm<T>::read(in);
  }
}

// Which members of an object were read, by their place in the list.
using Seen = std::bitset<128>;

// Reads the members of an object as far as they come in the order of the list.
struct MemberReader {
  JsonInput& in;
  Seen& seen;
  std::optional<std::string_view> next;  // the name of the member that comes next
  std::size_t place = 0;
  bool read_some = false;
  bool keeps_others = false;

  template <class T, class... Marks>
  void operator()(std::string_view name, T& member, Marks... marks) {
    while (next && (*next == name || (goes_by(marks) || ...))) {
      if (seen.test(place)) fail_duplicate(in, name);
      seen.set(place);
      read_member(in, member, marks...);
      next = in.next_member();
      read_some = true;
    }
    ++place;
  }
  void others(auto&) { keeps_others = true; }

 private:
  bool goes_by(alias other) const { return *next == other.name; }
  bool goes_by(auto) const { return false; }
};

// Has the last word on an object whose members were all read.
struct MembersEnd {
  JsonInput& in;
  const Seen& seen;
  std::vector<JsonMember>& unknown;
  std::size_t place = 0;

  template <class... Marks>
  void operator()(std::string_view name, auto&, Marks...) {
    const bool missing = !seen.test(place++);
    if (has<Required, Marks...> && missing) fail_missing(in, name);
  }
  void others(JsonObject& others) { others = JsonObject::of(std::move(unknown)); }
};

struct NameList {
  std::vector<std::string_view> names;

  void operator()(std::string_view name, auto&, auto...) { names.push_back(name); }
  void others(auto&) {}
};

template <class T>
std::vector<std::string_view> names_of(T& record) {
  NameList list;
  T::fields(list, record);
  return list.names;
}

template <class T>
concept Tuple = requires {
  T::array_only;
};

// Reads the members in order from the items of an array.
template <class Record>
struct ItemReader {
  JsonInput& in;
  Record& record;
  std::size_t place = 0;
  bool ended = false;

  template <class T, class... Marks>
  void operator()(std::string_view, T& member, Marks... marks) {
    ended = ended || !in.next_item();
    if (!ended) {
      read_member(in, member, marks...);
    } else if (has<Required, Marks...> || has<RequiredInArray, Marks...>) {
      fail_too_short(in, place, Tuple<Record> ? "" : type_name<Record>(), names_of(record).size());
    }
    ++place;
  }
  void others(auto&) {}
};

// Whether there are more items than members.
template <class T>
bool read_items(JsonInput& in, T& record) {
  ItemReader<T> reader{in, record};
  T::fields(reader, record);
  return !reader.ended && in.next_item();
}

// Passes over the member `tag`, which was read before.
template <class T>
void read_members(JsonInput& in, T& record, std::string_view tag = {}) {
  Seen seen;
  std::vector<JsonMember> unknown;
  bool tag_passed = false;
  auto next = in.next_member();
  while (next) {
    MemberReader reader{in, seen, next};
    T::fields(reader, record);
    next = reader.next;
    if (reader.read_some) continue;
    if (!tag.empty() && *next == tag) {
      if (std::exchange(tag_passed, true)) fail_duplicate(in, tag);
      in.skip();
    } else if (reader.keeps_others) {
      JsonName name(*next);
      unknown.push_back({std::move(name), in.value()});
    } else {
      if constexpr (requires { T::closed; }) fail_unknown(in, "field", *next, names_of(record));
      in.skip();
    }
    next = in.next_member();
  }
  MembersEnd end{in, seen, unknown};
  T::fields(end, record);
}

struct ItemWriter {
  JsonOutput& out;

  template <class T>
  void operator()(std::string_view, const T& member, auto...) {
    JsonForm<T>::write(out, member);
  }
};

struct MemberWriter {
  JsonOutput& out;

  template <class T, class... Marks>
  void operator()(std::string_view name, const T& member, Marks... marks) {
    if ((omits(marks) || ...)) return;
    if constexpr (requires { member.has_value(); }) {
      if (!member && !has<NullWhenAbsent, Marks...>) return;
    }
    out.name(name);
    JsonForm<T>::write(out, member);
  }
  void others(const JsonObject& extra) {
    for (const auto& [name, value] : extra) {
      out.name(name);
      out.value(value);
    }
  }

 private:
  static bool omits(omit_if condition) { return condition.omit; }
  static bool omits(auto) { return false; }
};

template <class Alternative>
bool goes_by(std::string_view tag) {
  if constexpr (requires { Alternative::old_tag; }) {
    if (tag == Alternative::old_tag) return true;
  }
  return tag == Alternative::tag;
}

template <class... Alternatives>
std::vector<std::string_view> tags_of() {
  std::vector<std::string_view> tags;
  const auto add = [&]<class Alternative>(std::type_identity<Alternative>) {
    if constexpr (requires { Alternative::old_tag; }) tags.push_back(Alternative::old_tag);
    tags.push_back(Alternative::tag);
  };
  (add(std::type_identity<Alternatives>()), ...);
  return tags;
}

// Every word that is read, those of one value in byte order.
template <class Enum>
std::vector<std::string_view> words_read() {
  std::vector<std::string_view> all;
  for (const std::string_view word : words(Enum())) {
    const std::size_t first = all.size();
    all.push_back(word);
    if constexpr (requires { old_words(Enum()); }) {
      for (const auto& [old, value] : old_words(Enum())) {
        if (to_word(value) == word) all.push_back(old);
      }
      std::sort(all.begin() + static_cast<std::ptrdiff_t>(first), all.end());
    }
  }
  return all;
}

template <class T>
constexpr std::string_view number_name() {
  if constexpr (std::is_floating_point_v<T>) {
    return sizeof(T) == 4 ? "f32" : "f64";
  } else {
    constexpr std::string_view kSigned[] = {"i8", "i16", "i32", "i64"};
    constexpr std::string_view kUnsigned[] = {"u8", "u16", "u32", "u64"};
    return (std::is_signed_v<T> ? kSigned : kUnsigned)[std::bit_width(sizeof(T)) - 1];
  }
}

}  // namespace record

template <>
struct JsonForm<Json> {
  static Json read(JsonInput& in) { return in.value(); }
  static void write(JsonOutput& out, const Json& value) { out.value(value); }
};

template <>
struct JsonForm<bool> {
  static bool read(JsonInput& in) {
    const auto found = in.next();
    if (found.kind != Json::Kind::boolean) fail_type(in, found, "a boolean");
    return *found.scalar.boolean();
  }
  static void write(JsonOutput& out, bool value) { out.value(value); }
};

template <>
struct JsonForm<std::string> {
  static std::string read(JsonInput& in) {
    const auto found = in.next();
    if (found.kind != Json::Kind::text) fail_type(in, found, "a string");
    return std::string(found.text);
  }
  static void write(JsonOutput& out, const std::string& value) { out.text(value); }
};

template <std::integral T>
struct JsonForm<T> {
  static T read(JsonInput& in) { return record::read_whole<T>(in, record::number_name<T>()); }
  static void write(JsonOutput& out, T value) { out.value(value); }
};

template <std::floating_point T>
struct JsonForm<T> {
  static T read(JsonInput& in) {
    const auto found = in.next();
    const auto number = found.scalar.number();
    if (!number) fail_type(in, found, record::number_name<T>());
    return static_cast<T>(*number);
  }
  static void write(JsonOutput& out, T value) { out.value(static_cast<double>(value)); }
};

template <>
struct JsonForm<std::filesystem::path> {
  static std::filesystem::path read(JsonInput& in) {
    const auto found = in.next();
    if (found.kind != Json::Kind::text) fail_type(in, found, "path string");
    return found.text;
  }
  static void write(JsonOutput& out, const std::filesystem::path& value) {
    if (!is_utf8(value.native())) throw JsonError("path contains invalid UTF-8 characters");
    out.text(value.native());
  }
};

template <class T>
struct JsonForm<std::optional<T>> {
  static std::optional<T> read(JsonInput& in) {
    if (in.take_null()) return std::nullopt;
    return JsonForm<T>::read(in);
  }
  static void write(JsonOutput& out, const std::optional<T>& value) {
    if (value) {
      JsonForm<T>::write(out, *value);
    } else {
      out.value(nullptr);
    }
  }
};

template <class T>
struct JsonForm<std::vector<T>> {
  static std::vector<T> read(JsonInput& in) {
    const auto found = in.next();
    if (found.kind != Json::Kind::array) fail_type(in, found, "a sequence");
    std::vector<T> items;
    while (in.next_item()) items.push_back(JsonForm<T>::read(in));
    return items;
  }
  static void write(JsonOutput& out, const std::vector<T>& items) {
    out.begin(Json::Kind::array);
    for (const auto& item : items) JsonForm<T>::write(out, item);
    out.end();
  }
};

template <class T, class Less>
struct JsonForm<std::map<std::string, T, Less>> {
  using Map = std::map<std::string, T, Less>;
  static Map read(JsonInput& in) {
    const auto found = in.next();
    if (found.kind != Json::Kind::object) fail_type(in, found, "a map");
    Map map;
    while (const auto name = in.next_member()) {
      const std::string key(*name);
      map.insert_or_assign(key, JsonForm<T>::read(in));
    }
    return map;
  }
  static void write(JsonOutput& out, const Map& map) {
    out.begin(Json::Kind::object);
    for (const auto& [name, value] : map) {
      out.name(name);
      JsonForm<T>::write(out, value);
    }
    out.end();
  }
};

// Reads the word, or an object whose one member is the word, with null or {}.
template <class T>
requires std::is_enum_v<T>
struct JsonForm<T> {
  static T read(JsonInput& in) {
    const auto found = in.next();
    if (found.kind == Json::Kind::text) return of(in, found.text);
    if (found.kind != Json::Kind::object) fail_type(in, found, "string or map");
    const auto name = in.next_member();
    if (!name) fail_value(in, found, "map with a single key");
    const std::string word(*name);
    const Json unit = in.value();
    if (in.next_member()) fail_value(in, found, "map with a single key");
    const T value = of(in, word);
    if (unit != Json() && unit != JsonObject()) fail_type(in, ValueInput(unit).next(), "unit");
    return value;
  }
  static void write(JsonOutput& out, T value) { out.value(to_word(value)); }

 private:
  static T of(JsonInput& in, std::string_view word) {
    if (const auto value = from_word<T>(word)) return *value;
    if constexpr (requires { unknown_word(T()); }) {
      return unknown_word(T());
    } else {
      fail_unknown(in, "variant", word, record::words_read<T>());
    }
  }
};

template <record::Record T>
struct JsonForm<T> {
  static T read(JsonInput& in) {
    if constexpr (requires {
                    typename T::ReadAs;
                    &T::from;
                  }) {
      return T::from(JsonForm<typename T::ReadAs>::read(in));
    }
    T record{};
    const auto found = in.next();
    if (found.kind == Json::Kind::array && !requires { T::object_only; }) {
      if (record::read_items(in, record)) throw in.too_long();
    } else if (record::Tuple<T>) {
      fail_type(in, found, "a tuple of size " + std::to_string(record::names_of(record).size()));
    } else if (found.kind == Json::Kind::object) {
      record::read_members(in, record);
    } else {
      fail_type(in, found, "struct " + std::string(type_name<T>()));
    }
    return record;
  }
  static void write(JsonOutput& out, const T& record) {
    using Writer = std::conditional_t<record::Tuple<T>, record::ItemWriter, record::MemberWriter>;
    out.begin(record::Tuple<T> ? Json::Kind::array : Json::Kind::object);
    Writer writer{out};
    T::fields(writer, record);
    out.end();
  }
};

template <record::TaggedChoice T>
struct JsonForm<T> {
  static T read(JsonInput& in) {
    const auto found = in.next();
    std::optional<Json> tag;
    if (found.kind == Json::Kind::object) {
      tag = in.ahead(T::tag_name);
    } else if (found.kind != Json::Kind::array || requires { T::object_only; }) {
      fail_type(in, found, "internally tagged enum " + std::string(type_name<T>()));
    } else if (in.next_item()) {
      tag = in.value();
    }
    if (!tag) fail_missing(in, T::tag_name);
    if (!tag->text()) fail_type(in, ValueInput(*tag).next(), "variant identifier");
    return of(in, found.kind, *tag->text(), static_cast<typename T::variant*>(nullptr));
  }
  static void write(JsonOutput& out, const T& value) {
    out.begin(Json::Kind::object);
    std::visit(
        [&]<class Alternative>(const Alternative& alternative) {
          out.name(T::tag_name);
          out.text(Alternative::tag);
          record::MemberWriter writer{out};
          Alternative::fields(writer, alternative);
        },
        static_cast<const typename T::variant&>(value));
    out.end();
  }

 private:
  template <class... Alternatives>
  static T of(JsonInput& in, Json::Kind kind, std::string_view tag,
              std::variant<Alternatives...>*) {
    std::optional<T> value;
    const auto take = [&]<class Alternative>(std::type_identity<Alternative>) {
      if (!record::goes_by<Alternative>(tag)) return;
      Alternative alternative{};
      if (kind == Json::Kind::object) {
        record::read_members(in, alternative, T::tag_name);
      } else if (record::read_items(in, alternative)) {
        fail_too_long(in, record::names_of(alternative).size());
      }
      value = std::move(alternative);
    };
    (take(std::type_identity<Alternatives>()), ...);
    if (!value) fail_unknown(in, "variant", tag, record::tags_of<Alternatives...>());
    return *std::move(value);
  }
};

template <record::UntaggedChoice T>
struct JsonForm<T> {
  static T read(JsonInput& in) {
    const Json whole = in.value();
    return of(in, whole, static_cast<typename T::variant*>(nullptr));
  }
  static void write(JsonOutput& out, const T& value) {
    std::visit(
        [&]<class Alternative>(const Alternative& alternative) {
          JsonForm<Alternative>::write(out, alternative);
        },
        static_cast<const typename T::variant&>(value));
  }

 private:
  template <class... Alternatives>
  static T of(JsonInput& in, const Json& whole, std::variant<Alternatives...>*) {
    std::optional<T> value;
    const auto attempt = [&]<class Alternative>(std::type_identity<Alternative>) {
      try {
        ValueInput attempted(whole);
        value = JsonForm<Alternative>::read(attempted);
      } catch (const JsonError&) {
        // The next one may fit.
      }
      return value.has_value();
    };
    if (!(attempt(std::type_identity<Alternatives>()) || ...)) {
      in.fail("data did not match any variant of untagged enum " + std::string(type_name<T>()));
    }
    return *std::move(value);
  }
};

template <class Record>
Record RecordCode<Record>::read(const Json& value) {
  ValueInput in(value);
  return JsonForm<Record>::read(in);
}

template <class T>
struct JsonForm<ReadableItems<T>> {
  static ReadableItems<T> read(JsonInput& in) {
    ReadableItems<T> items;
    for (Json& item : JsonForm<std::vector<Json>>::read(in)) {
      try {
        items.push_back(from_json<T>(item));
      } catch (const JsonError&) {
        items.unreadable.push_back(std::move(item));
      }
    }
    return items;
  }
  static void write(JsonOutput& out, const ReadableItems<T>& items) {
    out.begin(Json::Kind::array);
    for (const T& item : items) JsonForm<T>::write(out, item);
    for (const Json& item : items.unreadable) out.value(item);
    out.end();
  }
};

template <class Record>
Record RecordCode<Record>::parse(std::string_view text) {
  TextInput in(text);
  Record record = JsonForm<Record>::read(in);
  in.end();
  return record;
}

template <class Record>
Json RecordCode<Record>::write(const Record& record) {
  ValueOutput out;
  JsonForm<Record>::write(out, record);
  return out.take();
}

template <class Record>
std::string RecordCode<Record>::print(const Record& record, std::size_t indent) {
  std::string text;
  TextOutput out(text, indent);
  JsonForm<Record>::write(out, record);
  return text;
}

}  // namespace brask
