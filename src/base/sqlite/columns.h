// Records as rows: one list of columns serves SELECT, reading, INSERT and UPDATE.
//
//   struct Note {
//     std::string id;
//     Color color = Color::yellow;
//     std::optional<std::string> topic;
//     std::vector<std::string> tags;
//
//     static void columns(auto& f, auto& note) {
//       f("id", note.id);
//       f("color", note.color);
//       f("topic", note.topic);
//       f("tags_json", note.tags);
//     }
//   };
//
//   insert_row(database, "notes", note);
//   put_row(database, "notes", note, {"id"});  // also over an older one
//   Query rows(database, "SELECT " + columns_of<Note>() + " FROM notes WHERE topic = ?", topic);
//   const std::vector<Note> notes = all_rows<Note>(rows);
//
// What a member may be, and what its column holds:
//
//   std::string, bool, numbers      the same; one out of range is read as the nearest in it
//   an enum                         its word
//   Json, a record, std::vector<T>  their JSON text
//   std::optional<T>                NULL for nothing
//
// A word or a JSON text that can't be understood, as from a newer program, leaves the member as the
// struct has it; an enum may have its unknown_word. With a mark it makes the whole row unreadable:
//
//   f("status", it.status, required);
//
// A record that has the same members in JSON needs no second list of them:
//
//   static void columns(auto& f, auto& it) { as_in_json(f, it); }
//   static void columns(auto& f, auto& it) { as_in_json(f, it, {{"age", ""}}, required); }
//
// A row with more columns than its record is a record as well:
//
//   struct FiledNote {
//     const Note& note;
//     std::string folder;
//
//     static void columns(auto& f, auto& it) {
//       Note::columns(f, it.note);
//       f("folder", it.folder);
//     }
//   };
#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <limits>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/json/record.h"
#include "base/json/texts_in.h"
#include "base/sqlite/database.h"

namespace brask {

using ColumnNames = std::initializer_list<std::string_view>;
// Members in JSON, and what their columns are called. Those without a name have none.
using NamedColumns = std::initializer_list<std::pair<std::string_view, std::string_view>>;

// What the column of a value holds: for statements that are written by hand.
template <class T>
auto column_value(const T& value);
template <class T>
auto column_value(const std::optional<T>& value);

// For the functions below.
namespace column {

template <class T>
inline constexpr bool is_optional = false;
template <class T>
inline constexpr bool is_optional<std::optional<T>> = true;
template <class T>
inline constexpr bool is_list = false;
template <class T>
inline constexpr bool is_list<std::vector<T>> = true;

template <class T>
inline constexpr bool is_json =
    !std::is_arithmetic_v<T> && !std::is_enum_v<T> && !std::same_as<T, std::string>;
template <class T>
inline constexpr bool is_json<std::optional<T>> = is_json<T>;

// The name of a column, made of that in JSON when somebody wants to know it.
struct NameFromJson {
  std::string_view member;
  bool is_json;
  std::string_view own;  // which some have

  explicit operator std::string() const;
};

template <class T>
std::string json_text(const T& value) {
  if constexpr (std::same_as<T, Json>) {
    return write_json(value);
  } else if constexpr (std::same_as<T, std::string>) {
    return write_json(Json(value));
  } else if constexpr (is_list<T>) {
    std::string list;
    for (const auto& each : value) {
      list += list.empty() ? "[" : ",";
      list += json_text(each);
    }
    return list.empty() ? "[]" : list + "]";
  } else {
    return write_record(value);
  }
}

// Throws Failure.
template <class T>
T parse(const std::string& text) {
  if constexpr (std::is_enum_v<T>) {
    if (const auto value = from_word<T>(text)) return *value;
    if constexpr (requires { unknown_word(T()); }) return unknown_word(T());
    throw Failure("Invalid " + std::string(type_name<T>()) + ": " + text);
  } else if constexpr (std::same_as<T, Json>) {
    return parse_json(text);
  } else if constexpr (std::same_as<T, std::vector<std::string>>) {
    return texts_in(parse_json(text));
  } else if constexpr (is_list<T>) {
    const Json list = parse_json(text);
    if (!list.array()) throw Failure("Not a list: " + text);
    T records;
    for (const Json& each : *list.array()) {
      records.push_back(from_json<typename T::value_type>(each));
    }
    return records;
  } else {
    return parse_record<T>(text);
  }
}

template <std::integral T>
T nearest(std::int64_t number) {
  if (std::in_range<T>(number)) return static_cast<T>(number);
  return number < 0 ? std::numeric_limits<T>::min() : std::numeric_limits<T>::max();
}

// Nothing when the value can't be understood.
template <class T>
std::optional<T> read(Query& row, int at, bool is_required) {
  if constexpr (std::same_as<T, bool>) {
    return row.integer(at) != 0;
  } else if constexpr (std::integral<T>) {
    return nearest<T>(row.integer(at));
  } else if constexpr (std::floating_point<T>) {
    return static_cast<T>(row.real(at));
  } else if constexpr (std::same_as<T, std::string>) {
    return row.text(at);
  } else {
    const std::string text = row.text(at);
    try {
      return parse<T>(text);
    } catch (const Failure&) {
      if (is_required) throw;
      return std::nullopt;
    }
  }
}

struct Reader {
  Query& row;
  int at;

  template <class T, class... Marks>
  void operator()(const auto&, T& member, Marks...) {
    constexpr bool is_required = (std::same_as<Marks, Required> || ...);
    if constexpr (is_optional<T>) {
      member.reset();
      if (!row.is_null(at)) member = read<typename T::value_type>(row, at, is_required);
    } else if (auto value = read<T>(row, at, is_required)) {
      member = *std::move(value);
    }
    ++at;
  }
};

bool is_among(std::string_view name, ColumnNames names);

struct NameList {
  ColumnNames left_out;
  std::vector<std::string> names = {};

  void operator()(const auto& name, auto&, auto...) {
    std::string column(name);
    if (!is_among(column, left_out)) names.push_back(std::move(column));
  }
};

// `form` for each column, with the column's name for each "%" in it.
std::string list(const std::vector<std::string>& names, std::string_view form);
template <class Record>
std::string list(const Record& record, std::string_view form, ColumnNames left_out = {}) {
  NameList all{left_out};
  Record::columns(all, record);
  return list(all.names, form);
}

struct Binder {
  Query& query;
  ColumnNames left_out = {};
  int place = 0;

  void operator()(const auto& name, const auto& member, auto...) {
    if (!is_among(std::string(name), left_out)) query.bind(++place, column_value(member));
  }
};

void warn_of_damage(const Failure& failure);

}  // namespace column

template <class T>
auto column_value(const T& value) {
  if constexpr (std::is_enum_v<T>) {
    return to_word(value);
  } else if constexpr (std::is_arithmetic_v<T>) {
    return value;
  } else if constexpr (std::same_as<T, std::string>) {
    return std::string_view(value);
  } else {
    return column::json_text(value);
  }
}
template <class T>
auto column_value(const std::optional<T>& value) {
  return value ? std::optional(column_value(*value)) : std::nullopt;
}

// For `columns`: those of all members that the record has in JSON. That of "doneMeans" is called
// "done_means", and has "_json" behind its name when it holds a JSON text; but for `others`. The
// marks are for all of them.
void as_in_json(auto& f, auto& record, NamedColumns others = {}, auto... marks) {
  const auto add = [&](std::string_view name, auto& member, auto...) {
    const auto other = std::ranges::find(others, name, [](const auto& it) { return it.first; });
    const std::string_view own = other == others.end() ? "" : other->second;
    if (other != others.end() && own.empty()) return;
    constexpr bool is_json = column::is_json<std::remove_cvref_t<decltype(member)>>;
    f(column::NameFromJson{name, is_json, own}, member, marks...);
  };
  std::remove_cvref_t<decltype(record)>::fields(add, record);
}

// "id, color, topic"; for the alias "n" of a table "n.id, n.color, n.topic".
template <class Record>
std::string columns_of(std::string_view alias = {}) {
  return column::list(Record(), alias.empty() ? "%" : std::string(alias) + ".%");
}

// "color = excluded.color, topic = excluded.topic": goes behind ON CONFLICT ... DO UPDATE SET. The
// columns in `kept` stay as they are.
template <class Record>
std::string replacing_all_but(ColumnNames kept) {
  return column::list(Record(), "% = excluded.%", kept);
}

// `rest` goes behind the values. Returns the number of rows that have changed.
template <class Record>
std::int64_t insert_rows(Database& database, const std::string& table,
                         std::span<const Record> records, const std::string& rest = {}) {
  if (records.empty()) return 0;
  const Record& first = records.front();
  Query query(database, "INSERT INTO " + table + " (" + column::list(first, "%") + ") VALUES (" +
                            column::list(first, "?") + ") " + rest);
  std::int64_t changes = 0;
  for (const Record& record : records) {
    query.bind_all();
    column::Binder binder{query};
    Record::columns(binder, record);
    while (query.next()) {
    }
    changes += database.changes();
  }
  return changes;
}
template <class Record>
std::int64_t insert_row(Database& database, const std::string& table, const Record& record,
                        const std::string& rest = {}) {
  return insert_rows(database, table, std::span(&record, 1), rest);
}

// Replaces the row that has the same values in the columns of `key`, or is a new one.
template <class Record>
void put_row(Database& database, const std::string& table, const Record& record, ColumnNames key) {
  insert_row(database, table, record,
             "ON CONFLICT(" + column::list({key.begin(), key.end()}, "%") + ") DO UPDATE SET " +
                 replacing_all_but<Record>(key));
}

// Writes all columns but those in `kept`. `rest` goes behind them, with "?"s for the `values`:
// "WHERE id = ?". Returns the number of rows that have changed.
template <class Record>
std::int64_t update_row(Database& database, const std::string& table, const Record& record,
                        ColumnNames kept, const std::string& rest, const auto&... values) {
  Query query(database,
              "UPDATE " + table + " SET " + column::list(record, "% = ?", kept) + " " + rest);
  column::Binder binder{query, kept};
  Record::columns(binder, record);
  (query.bind(++binder.place, values), ...);
  while (query.next()) {
  }
  return database.changes();
}

// One column of the current row, for statements that are written by hand. T() when it can't be
// understood.
template <class T>
T column_as(Query& row, int at) {
  T value{};
  column::Reader reader{row, at};
  reader("", value);
  return value;
}

// The record in the current row, whose first column is `at`.
template <class Record>
Record read_row(Query& row, int at = 0) {
  Record record{};
  column::Reader reader{row, at};
  Record::columns(reader, record);
  return record;
}

// The first row, if there is any.
template <class Record>
std::optional<Record> one_row(Query& query) {
  return query.next() ? std::optional(read_row<Record>(query)) : std::nullopt;
}

// All rows, each as what `read(query)` makes of it.
template <class Read>
auto all_rows(Query& query, const Read& read) {
  std::vector<std::invoke_result_t<const Read&, Query&>> rows;
  while (query.next()) rows.push_back(read(query));
  return rows;
}
template <class Record>
std::vector<Record> all_rows(Query& query) {
  return all_rows(query, [](Query& row) { return read_row<Record>(row); });
}

// The same, but an unreadable row costs itself only.
template <class Read>
auto readable_rows(Query& query, const Read& read) {
  std::vector<std::invoke_result_t<const Read&, Query&>> rows;
  while (query.next()) {
    try {
      rows.push_back(read(query));
    } catch (const Failure& failure) {
      column::warn_of_damage(failure);
    }
  }
  return rows;
}
template <class Record>
std::vector<Record> readable_rows(Query& query) {
  return readable_rows(query, [](Query& row) { return read_row<Record>(row); });
}

}  // namespace brask
