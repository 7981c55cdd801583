/*
 * Checks the reader with one text that holds many forms of values at once, then writes values and
 * reads them back, and last gives it a very long input. Failures are compared by their whole
 * message, so a change of the wording in read_definition() has to be made here too.
 */
#include "base/text/definition_file.h"

#include <gtest/gtest.h>

#include "base/failure_of.h"

namespace brask {
namespace {

using List = std::vector<std::string>;

TEST(DefinitionFile, ReadsWhatPeopleWriteAboveTheirTexts) {
  const DefinitionFile file = read_definition(
      "\xEF\xBB\xBF--- \r\n"
      "# about it\n"
      "name: 'it''s'\r\n"
      "description: Use when: tests\n"
      "  fail: at once\n"
      "tools:\n"
      "\n"
      "  - Read\n"
      "    more\n"
      "  - 'Write'\n"
      "next: \"C:\\\\new \\\"x\\\"\\n.\"\n"
      "paths: [a, 'b', , ]\n"
      "none: []\n"
      "literal: |\n"
      "  one\n"
      "\n"
      "  two\n"
      "folded: >-\n"
      "  one\n"
      "\n"
      "  two\n"
      "meta:\n"
      "  name: of somebody\n"
      "wrapped:\n"
      "  one\n"
      "  two\n"
      "no member\n"
      "on: Yes\n"
      " ---\n"
      "\n"
      "Text\r\nof it\n\n");
  EXPECT_EQ(file.text({"name"}), "it's");
  // The second line looks like a member, but it is indented below a value that has begun, so it
  // belongs to that.
  EXPECT_EQ(file.text({"description"}), "Use when: tests fail: at once");
  // "more" is indented below an item without being one, and is passed over.
  EXPECT_EQ(*file.list("tools"), (List{"Read", "Write"}));
  EXPECT_EQ(file.text({"next"}), "C:\\new \"x\"\n.");
  EXPECT_EQ(*file.list("paths"), (List{"a", "b"}));
  EXPECT_TRUE(file.list("none")->empty());
  EXPECT_EQ(file.text({"literal"}), "one\n\ntwo");
  EXPECT_EQ(file.text({"folded"}), "one two");
  EXPECT_EQ(file.text({"wrapped"}), "one two");
  // The first that is there decides, also when it is empty.
  EXPECT_EQ(file.text({"meta", "name"}), std::nullopt);
  // A name that isn't there is skipped, and "Yes" counts in spite of its capital.
  EXPECT_EQ(file.flag({"missing", "on"}), true);
  EXPECT_EQ(file.flag({"name"}), std::nullopt);
  EXPECT_EQ(file.body, "Text\nof it");

  // The opening line must be the very first; here an empty one stands before it.
  EXPECT_EQ(failure_of([] { read_definition("\n---\n---\n"); }),
            "Missing YAML frontmatter opening '---'");
  EXPECT_EQ(failure_of([] { read_definition("---\na: b"); }),
            "Missing YAML frontmatter closing '---'");
}

// Each value would change or be lost if it were written bare in the wrong case, such as "|", which
// starts a block. The one with "review: true" in its second line must not bring in a member of
// that name.
TEST(DefinitionFile, GetsBackWhatIsWrittenInIt) {
  for (const std::string value : {"plain", "a: b", "[a]", "|", "C:\\new\\n", "a\nreview: true",
                                  "'quoted'", "\"", " blanks ", "x\n"}) {
    for (const std::string& written : {definition_value(value), quoted_definition_value(value)}) {
      const DefinitionFile file = read_definition("---\nv: " + written + "\n---\n");
      EXPECT_EQ(file.scalars.at("v"), value) << written;
      EXPECT_FALSE(file.scalars.contains("review"));
    }
  }
  EXPECT_EQ(definition_value("a: b"), "a: b");
}

// Anybody may have written the file.
TEST(DefinitionFile, IsReadSoonWhateverIsInIt) {
  std::string text = "---\n";
  // No line is indented more than the one before it, so each name has to find out from the next
  // line alone that it has no value. Looking further each time would take time that grows with the
  // square of the lines.
  for (int line = 0; line < 100'000; ++line) text += " a:\n";
  EXPECT_EQ(read_definition(text + "name: x\n---\n").text({"name"}), "x");
}

}  // namespace
}  // namespace brask
