/*
 * Words the errors for JSON that doesn't fit a record, and hands each to the input's fail(). Type
 * and value errors share describe(), which shows a scalar or text as JSON but names arrays and
 * objects only by their kind.
 */
#include "base/json/record_code.h"

namespace brask {

std::string describe(const JsonInput::Head& found) {
  switch (found.kind) {
    case Json::Kind::null:
      return "null";
    case Json::Kind::boolean:
      return "boolean `" + write_json(found.scalar) + "`";
    case Json::Kind::integer:
    case Json::Kind::natural:
      return "integer `" + write_json(found.scalar) + "`";
    case Json::Kind::real:
      return "floating point `" + write_json(found.scalar) + "`";
    case Json::Kind::text:
      return "string " + write_json(found.text);
    case Json::Kind::array:
      return "sequence";
    default:
      return "map";
  }
}

void fail_type(JsonInput& in, const JsonInput::Head& found, std::string_view expected) {
  in.fail("invalid type: " + describe(found) + ", expected " + std::string(expected));
}

void fail_value(JsonInput& in, const JsonInput::Head& found, std::string_view expected) {
  in.fail("invalid value: " + describe(found) + ", expected " + std::string(expected));
}

void fail_missing(JsonInput& in, std::string_view name) {
  in.fail("missing field `" + std::string(name) + "`");
}

void fail_duplicate(JsonInput& in, std::string_view name) {
  in.fail("duplicate field `" + std::string(name) + "`");
}

namespace {

std::string elements(std::size_t count) {
  return std::to_string(count) + (count == 1 ? " element" : " elements");
}

}  // namespace

// An empty `type` stands for a tuple. One item for a Note of two members gives "invalid length 1,
// expected struct Note with 2 elements".
void fail_too_short(JsonInput& in, std::size_t length, std::string_view type, std::size_t members) {
  in.fail("invalid length " + std::to_string(length) + ", expected " +
          (type.empty() ? "a tuple of size " + std::to_string(members)
                        : "struct " + std::string(type) + " with " + elements(members)));
}

// The input must stand at the first surplus item, which the loop counts before it asks for
// another. With 2 members and 4 items it skips two and reports length 4.
void fail_too_long(JsonInput& in, std::size_t members) {
  std::size_t length = members;
  do {
    in.skip();
    ++length;
  } while (in.next_item());
  in.fail("invalid length " + std::to_string(length) + ", expected " + elements(members) +
          " in sequence");
}

void fail_unknown(JsonInput& in, std::string_view kind, std::string_view found,
                  const std::vector<std::string_view>& known) {
  std::string text = "unknown " + std::string(kind) + " `" + std::string(found) + "`, ";
  // Relies on fail() not returning, or the text would go on with an empty list.
  if (known.empty()) in.fail(text + "there are no " + std::string(kind) + "s");
  // One name gives "expected `a`", two give "expected `a` or `b`", and three give "expected one of
  // `a`, `b`, `c`".
  text += known.size() > 2 ? "expected one of " : "expected ";
  for (std::size_t at = 0; at < known.size(); ++at) {
    if (at > 0) text += known.size() > 2 ? ", " : " or ";
    text += "`" + std::string(known[at]) + "`";
  }
  in.fail(text);
}

}  // namespace brask
