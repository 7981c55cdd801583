/*
 * Runs schema_fault over a table of schemas and values and compares the exact words of each fault.
 * The table also fixes which fault comes first when a value has several, and which odd schemas ask
 * for nothing.
 */
#include "base/json/schema_check.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

struct Case {
  // Schema and value are JSON texts, which the loop parses anew for each case.
  const char* schema;
  const char* value;
  const char* fault;  // "" when there is none
};

// Several cases hold more than one fault, to pin down the order. With the members b, a and 0, the
// value breaks "properties" twice and has a stranger besides; the answer is a, because known
// members are checked by name before strangers are looked for.
TEST(SchemaCheck, NamesTheFirstFault) {
  for (const auto& [schema, value, fault] : std::initializer_list<Case>{
           {R"({"type": ["string", "null"]})", "null", ""},
           {R"({"type": ["string", "null"]})", "3",
            R"(expected type ["string","null"], found number)"},
           {R"({"type": "integer"})", "1.0", R"(expected type "integer", found number)"},
           {R"({"type": "integer"})", "18446744073709551615", ""},
           {R"({"type": "whatever"})", "[]", ""},
           {R"({"enum": []})", "1", "value not in enum for 1"},
           {R"({"enum": ["a", "b"]})", R"("c")", R"(value not in enum for "c")"},
           {R"({"minimum": 2.5, "maximum": 4})", "2", "number below minimum 2.5"},
           {R"({"maximum": 4})", "5", "number above maximum 4"},
           {R"({"minLength": 2})", R"("é")", "string shorter than 2"},
           {R"({"minLength": 2, "maxLength": 2})", R"("éé")", ""},
           {R"({"minLength": -2, "minimum": "x", "required": 7})", R"("")", ""},
           {R"({"maxItems": 1})", "[1, 2]", "array longer than 1"},
           {R"({"items": {"properties": {"title": {"minLength": 1}}}})",
            R"([{}, {"title": "x"}, {"title": ""}])", "items[2]: title: string shorter than 1"},
           // What is missing comes first, in the order of the schema; then what is there, by name.
           {R"({"required": ["z", "b"], "properties": {"a": {"type": "null"}}})", R"({"a": 1})",
            "missing required property z"},
           {R"({"properties": {"b": {"type": "null"}, "a": {"type": "null"}},
                "additionalProperties": false})",
            R"({"b": 1, "a": 1, "0": 1})", R"(a: expected type "null", found number)"},
           {R"({"properties": {"a": {}}, "additionalProperties": false})", R"({"a": 1, "c": 1})",
            "unexpected property c"},
           {R"({"additionalProperties": false})", R"({"a": 1})", ""},
           {"[]", "1", "schema must be an object"}}) {
    // A value without a fault gives "", so one comparison serves both outcomes. The schema and
    // value are printed because all cases share this line.
    EXPECT_EQ(schema_fault(parse_json(value), parse_json(schema)).value_or(""), fault)
        << schema << " " << value;
  }
}

}  // namespace
}  // namespace brask
