// DefinitionFile: a Markdown file in which people describe a skill, an agent or a rule. Above its
// text, between two lines "---", stand members such as "name: reviewer".
//
// They look like YAML, but many are none, such as "description: Use when: tests fail". So they are
// read line by line.
#pragma once

#include <initializer_list>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

struct DefinitionFile {
  // The last of one name counts. A member is in one of these, by the form of its value.
  std::map<std::string, std::string, std::less<>> scalars;
  std::map<std::string, std::vector<std::string>, std::less<>> lists;
  std::string body;  // without white space around it

  // The first of these that has a single value decides, also when it is blank; nothing then.
  std::optional<std::string> text(std::initializer_list<std::string_view> names) const;
  // The same as true or false; nothing for any other word.
  std::optional<bool> flag(std::initializer_list<std::string_view> names) const;
  const std::vector<std::string>* list(std::string_view name) const;
};

// Throws Failure when one of the two lines is missing.
DefinitionFile read_definition(std::string_view text);

// "yes", "on" and their like.
std::optional<bool> parse_bool_text(std::string_view text);

// A value that comes out of read_definition() as it was, whatever is in it.
std::string quoted_definition_value(std::string_view value);
// The same, without quotes where it can do without.
std::string definition_value(std::string_view value);

}  // namespace brask
