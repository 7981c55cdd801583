/*
 * Carries SQL values between their JSON form and SQLite. check_sql_value() has to come before
 * bind_sql_value(), which takes type and content out without testing that they are there.
 * read_sql_value() goes the other way and adds the size of the cell.
 */
#include "sparks/store/sql_values.h"

#include "base/crypto/encoding.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

void check_size(std::size_t size, std::size_t most) {
  if (size > most) throw Failure(fill_in("spark sql value exceeds {} bytes", most));
}

}  // namespace

void check_sql_value(const Json& value) {
  const auto type = value["type"].text();
  if (!type) throw JsonError("missing field `type`");
  const Json& content = value["value"];
  // An unknown type and content that doesn't match its type end in the same error. For a blob this
  // asks just for text; whether that is hex comes out when it is bound.
  const bool fits = *type == "null"                      ? content.is_null()
                    : *type == "integer"                 ? content.integer().has_value()
                    : *type == "real"                    ? content.number().has_value()
                    : *type == "text" || *type == "blob" ? content.text().has_value()
                                                         : false;
  if (!fits) {
    throw JsonError(
        fill_in("invalid SQL value of type `{}`, expected one of `null`, `integer`, "
                "`real`, `text`, `blob`",
                *type));
  }
}

void bind_sql_value(Query& query, int place, const Json& value, std::size_t most_bytes) {
  const std::string_view type = *value["type"].text();
  const Json& content = value["value"];
  if (type == "null") {
    query.bind(place, nullptr);
  } else if (type == "integer") {
    query.bind(place, *content.integer());
  } else if (type == "real") {
    query.bind(place, *content.number());
  } else if (type == "text") {
    check_size(content.text()->size(), most_bytes);
    query.bind(place, *content.text());
  } else {
    // Two hex digits make one byte, so a limit of 4 bytes admits 8 digits. Checked before
    // decoding, so that nothing too long is decoded.
    check_size(content.text()->size() / 2, most_bytes);
    const auto bytes = from_hex(*content.text());
    if (!bytes) throw Failure("spark sql blob is not valid hex");
    query.bind(place, std::as_bytes(std::span(*bytes)));
  }
}

SqlCell read_sql_value(Query& query, int column) {
  switch (query.type(column)) {
    case SqliteType::null:
      return {{{"type", "null"}}, 0};
    case SqliteType::integer:
      return {{{"type", "integer"}, {"value", query.integer(column)}}, sizeof(std::int64_t)};
    case SqliteType::real:
      return {{{"type", "real"}, {"value", query.real(column)}}, sizeof(double)};
    case SqliteType::text: {
      // The size is that of the text after to_utf8(), the same text that goes into the JSON.
      const std::string text = to_utf8(query.text(column));
      return {{{"type", "text"}, {"value", text}}, text.size()};
    }
    case SqliteType::bytes: {
      const auto bytes = query.bytes(column);
      const std::string_view view(reinterpret_cast<const char*>(bytes.data()), bytes.size());
      // Counts the raw bytes; the hex text in the JSON is twice as long.
      return {{{"type", "blob"}, {"value", to_hex(view)}}, bytes.size()};
    }
  }
  return {};
}

}  // namespace brask
