/*
 * Runs the tools that write, edit and delete on real files in a temporary workspace, and checks
 * their answers, the files afterwards and the changes they report. Changes by others are made
 * through the workspace directly, so that the session isn't told of them, or in `before_write`,
 * just ahead of a tool's own write. A tool fails in two ways, by throwing, which failure_of()
 * turns into a text, or with an output marked as an error.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <utility>

#include "agent/tools/builtin_tools.h"
#include "agent/tools/test_workspace.h"
#include "base/async/wait.h"
#include "base/failure_of.h"

namespace brask {
namespace {

using std::string_literals::operator""s;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// One file goes through its whole life: created, emptied, filled and deleted. The path " f " loses
// its spaces on the way, and "file_path" does as well as "path".
TEST(WriteTool, WritesAndTellsWhatChanged) {
  ToolBench bench;
  EXPECT_EQ(bench.run(*write_tool(), R"({"path":" f ","content":"a\nb"})").text,
            "Created f (2 lines, 3 bytes).");
  EXPECT_EQ(bench.workspace.read_file("f"), "a\nb");
  const ToolOutput output = bench.run(*write_tool(), R"({"file_path":"f","content":""})");
  EXPECT_EQ(output.text, "Overwrote f (0 lines, 0 bytes).");
  EXPECT_EQ(write_json(*output.structured), R"({"bytes":0,"created":false,"lines":0,"path":"f"})");
  EXPECT_EQ(bench.run(*write_tool(), R"({"path":"f","content":"a\n"})").text,
            "Overwrote f (1 lines, 2 bytes).");
  EXPECT_EQ(bench.run(*delete_tool(), R"({"path":"f"})").text, "Deleted f.");
  EXPECT_FALSE(bench.workspace.stat("f").exists);
  // Each change starts from the state in which the one before ended. The empty file shows as
  // nothing between the arrows, unlike "none" for a file that isn't there.
  EXPECT_THAT(bench.mutations,
              ElementsAre("f: none -> a\nb", "f: a\nb -> ", "f:  -> a\n", "f: a\n -> none"));
}

// So that the user finds what he has just saved among the changes, and can take it back.
TEST(WriteTool, TellsOfWhatOthersHaveWrittenMeanwhile) {
  ToolBench bench;
  bench.workspace.write_file("f", "old");
  bool has_saved = false;
  bench.workspace.before_write = [&] {
    // Saves once only: the first conditional write then finds "just saved" instead of "old" and
    // fails, and the next try finds the file at rest. The flag is set before the write.
    if (!std::exchange(has_saved, true)) bench.workspace.write_file("f", "just saved");
  };
  bench.run(*write_tool(), R"({"path":"f","content":"new"})");
  // The old text reported is that of the try that succeeded, so "old" doesn't appear.
  EXPECT_THAT(bench.mutations, ElementsAre("f: just saved -> new"));
}

// A whole new text has nothing of what the model has never seen.
TEST(WritingTools, LeaveWhatOthersHaveWrittenSinceItWasRead) {
  // One bench for the whole test, since each step depends on what the session has seen in the
  // steps before.
  ToolBench bench;
  const auto run = [&](const KernelTool& tool, const char* arguments) {
    return failure_of([&] { bench.run(tool, arguments); });
  };
  const std::string refusal = "f: the file changed since it was read. Re-read it and retry.";
  bench.workspace.write_file("f", "one");
  EXPECT_EQ(run(*write_tool(), R"({"path":"f","content":"one"})"), "");  // never read
  // Written past the tools, so the session still knows the file as "one".
  bench.workspace.write_file("f", "one, two");
  // "./f" is recognised as the same file, while the message names it as the call did.
  EXPECT_EQ(run(*write_tool(), R"({"path":"./f","content":"new"})"), "./" + refusal);
  EXPECT_EQ(run(*delete_tool(), R"({"path":"f"})"), refusal);
  // An edit finds its place without having read the rest.
  EXPECT_EQ(run(*edit_tool(), R"({"path":"f","old_string":"one","new_string":"1"})"), "");
  // The edit has changed the file without making it known as a whole: ", two" came from someone
  // else and hasn't been read, so Write is still refused.
  EXPECT_EQ(run(*write_tool(), R"({"path":"f","content":"new"})"), refusal);
  EXPECT_EQ(bench.workspace.read_file("f"), "1, two");
  // Reading the first line is enough to allow overwriting, just as reading the whole file is.
  for (const char* read : {R"({"path":"f"})", R"({"path":"f","end_line":1})"}) {
    EXPECT_EQ(run(*read_tool(), read), "");
    EXPECT_EQ(run(*write_tool(), R"({"path":"f","content":"new"})"), "");
    // Puts a text there that the session hasn't written, so the next round starts with a file that
    // has to be read again.
    bench.workspace.write_file("f", "a\nb");
  }
  EXPECT_EQ(run(*read_tool(), R"({"path":"f","end_line":1})"), "");
  // The user has gone back to what the session had written before.
  bench.workspace.write_file("f", "new");
  // The latest text read was "a\nb", yet deleting is allowed: "new" is a text that the session
  // wrote earlier, so nothing unknown is lost.
  EXPECT_EQ(run(*delete_tool(), R"({"path":"f"})"), "");
}

TEST(WritingTools, KnowTheFilesOfAProjectThatHasAnotherName) {
  const TemporaryDirectory files;
  // A new object each time, so that whatever it knows has to come from the session directory and
  // not from memory.
  const auto seen = [&](const char* root) { return SeenFiles(files / "session", files / root); };
  // Files inside the project are kept by their place in it, and those outside by where they really
  // are. That is why "f" is still known once the project is called "renamed".
  seen("app").saw("f", "one");
  seen("app/").saw("../beside", "one");
  // There are three answers: true for a text that was seen, false for a known file with another
  // text, and nothing for a file that isn't known.
  EXPECT_EQ(seen("renamed").knows("f", "one, and the user's"), false);
  EXPECT_EQ(seen("renamed").knows((files / "renamed/f").native(), "one"), true);
  // Under the new name the old directory lies outside the project, so this is a different file
  // from the "f" that was seen.
  EXPECT_EQ(seen("renamed").knows((files / "app/f").native(), "one"), std::nullopt);
  // "../beside" was seen from "app/" and is found by its full path, whatever the project is called
  // now.
  EXPECT_EQ(seen("renamed").knows((files / "beside").native(), "one"), true);
}

// Of a long file a model reads one part after the other.
TEST(WritingTools, KnowAFileOfWhichPartsWereRead) {
  ToolBench bench;
  const auto run = [&](const KernelTool& tool, const char* arguments) {
    return failure_of([&] { bench.run(tool, arguments); });
  };
  bench.workspace.write_file("f", "a\nb\nc");
  sleep_for(std::chrono::milliseconds(20));  // what is only just written may still change unseen
  for (const char* part : {R"({"path":"f","end_line":1})", R"({"path":"f","start_line":2})"}) {
    EXPECT_EQ(run(*read_tool(), part), "");
    // Still 1 after the second part: the file wasn't loaded as a whole again to learn that it is
    // the same one.
    EXPECT_EQ(bench.workspace.loaded, 1);
  }
  // Just as long as before, so the size alone wouldn't give the change away.
  bench.workspace.write_file("f", "a\nb\nd");
  EXPECT_NE(run(*write_tool(), R"({"path":"f","content":"new"})"), "");
  // After the change one part is enough again to make the file known.
  EXPECT_EQ(run(*read_tool(), R"({"path":"f","end_line":1})"), "");
  EXPECT_EQ(run(*write_tool(), R"({"path":"f","content":"new"})"), "");
}

// No case may change anything, so they can share one bench, and the file and the list of changes
// are checked once at the end.
TEST(WritingTools, RefuseWhatCannotBeDone) {
  ToolBench bench;
  // The byte 0xFF can't occur in UTF-8, and "d/x" is there to make "d" a directory.
  bench.workspace.add({{"d/x", ""}, {"binary", "\xFF"}, {"f", "a"}});
  // Stands before whatever is refused because of the arguments. Errors from the work itself begin
  // with the tool and the path, or with the path alone.
  const std::string invalid = "invalid tool arguments: ";
  struct Case {
    std::shared_ptr<const KernelTool> tool;
    std::string arguments;
    std::string error;
  };
  // Fields count by being there, not by their value: an empty `edits` beside `replace_all` set to
  // false is already a mix of both forms. Hunks are numbered from 1 in the messages.
  for (const auto& it : std::vector<Case>{
           {write_tool(), R"({"path":"f"})", invalid + "Write requires `content`"},
           {write_tool(), R"({"path":"d","content":""})", "Write d: I/O error: not a regular file"},
           {write_tool(), R"({"path":"binary","content":"a"})",
            "binary: the file that is there isn't valid UTF-8, and its encoding would be lost. "
            "Convert the new text with a command, or delete the file first if it may become "
            "UTF-8."},
           {delete_tool(), R"({"path":"x"})", "Delete x: I/O error: No such file or directory"},
           {delete_tool(), R"({"path":"d"})",
            "Delete d: it's a directory, which only a command removes"},
           {edit_tool(), R"({"path":"f","new_string":""})", invalid + "Edit requires `old_string`"},
           {edit_tool(), R"({"path":"f","old_string":"a","new_string":1})",
            invalid + "Edit requires `new_string`"},
           {edit_tool(), R"({"path":"f","old_string":"","new_string":"a"})",
            invalid + "Edit hunk 1: `old_string` must not be empty (use Write to create/overwrite "
                      "files)"},
           {edit_tool(), R"({"path":"f","edits":[],"replace_all":false})",
            invalid + "Edit: use either top-level replacement fields or `edits`, not both"},
           {edit_tool(), R"({"path":"f","edits":{}})",
            invalid + "Edit: `edits` must be a non-empty array"},
           {edit_tool(), R"({"path":"f","edits":[{"old_string":"a","new_string":"b"},"x"]})",
            invalid + "Edit hunk 2 must be a replacement object"},
           {edit_tool(), R"({"path":"f","edits":[{"old_string":"a"}]})",
            invalid + "Edit hunk 1: missing field `new_string`"},
           {edit_tool(), R"({"path":"binary","old_string":"a","new_string":"b"})",
            "Edit binary: file is not valid UTF-8"}}) {
    EXPECT_EQ(failure_of([&] { bench.run(*it.tool, it.arguments); }), it.error);
  }
  EXPECT_EQ(bench.workspace.read_file("f"), "a");
  EXPECT_TRUE(bench.mutations.empty());
}

// The intents carry the path as given, so " f " keeps its spaces. A `path` of 5 is there but isn't
// a text; `file_path` is then not looked at and the path is empty.
TEST(WritingTools, AskToChangeWhatTheCallNames) {
  const auto intent = [](const KernelTool& tool, const std::string& arguments) {
    return tool.permission_intents(parse_json(arguments), {}).at(0);
  };
  EXPECT_EQ(intent(*write_tool(), R"({"path":" f "})"), PermissionIntent(WritePathIntent{" f "}));
  EXPECT_EQ(intent(*edit_tool(), R"({"file_path":"f"})"), PermissionIntent(WritePathIntent{"f"}));
  EXPECT_EQ(intent(*delete_tool(), R"({"path":5,"file_path":"f"})"),
            PermissionIntent(DeletePathIntent{""}));
}

std::string edits(const std::string& hunks) { return R"("edits":[)" + hunks + "]"; }
// The texts are pasted into the JSON as they are, so a line break has to be passed as "\\n".
// `more` follows the last member and must begin with its own comma.
std::string hunk(const std::string& from, const std::string& to, const std::string& more = "") {
  return R"({"old_string":")" + from + R"(","new_string":")" + to + "\"" + more + "}";
}

TEST(EditTool, ReplacesTexts) {
  struct Case {
    std::string before;
    std::string edit;
    std::string after;
  };
  const std::string all = R"(,"replace_all":true)";
  // With `replace_all`, matches are taken from the left without overlap: "aaaaa" has "aa" at 0 and
  // 2, and the last "a" stays, giving "bba". Hunks don't see each other's results, so "ab" can be
  // swapped to "ba", and they may come in another order than in the file. Line ends follow the
  // place that is replaced: in a mixed file one hunk writes "\n" and the other "\r\n".
  for (const auto& it : std::vector<Case>{
           {"one two", R"("old_string":"two","new_string":"2")", "one 2"},
           {"aaaaa", R"("old_string":"aa","new_string":"b")" + all, "bba"},
           // All are looked for in the original, and may touch.
           {"ab", edits(hunk("a", "b") + "," + hunk("b", "a")), "ba"},
           {"x1x2", edits(hunk("2", "3") + "," + hunk("x", "yy", all)), "yy1yy3"},
           // The line ends of the file hold.
           {"a\r\nb\r\n", R"("old_string":"a\nb","new_string":"1\n2\r\n3")", "1\r\n2\r\n3\r\n"},
           {"a\r\nb\r\n", R"("old_string":"a","new_string":"1\n2")", "1\r\n2\r\nb\r\n"},
           {"a\nb\nc\r\nd", edits(hunk("a\\nb", "1\\n2") + "," + hunk("c\\nd", "3\\n4")),
            "1\n2\n3\r\n4"}}) {
    ToolBench bench;
    bench.workspace.write_file("f", it.before);
    const ToolOutput output = bench.run(*edit_tool(), R"({"path":"f",)" + it.edit + "}");
    EXPECT_FALSE(output.is_error) << output.text;
    EXPECT_EQ(bench.workspace.read_file("f"), it.after);
  }
}

TEST(EditTool, ShowsWhatItDid) {
  ToolBench bench;
  bench.workspace.write_file("f", "a\nb\nc\nd\n");
  // In the diff the new lines become "+++d" and "+--e", which look much like its header. The
  // counts still have to be two added and one removed.
  const ToolOutput output =
      bench.run(*edit_tool(), R"({"path":"f","old_string":"d","new_string":"++d\n--e"})");
  EXPECT_EQ(output.text,
            "Updated f (1 replacement(s), +2/-1 lines).\n"
            "--- a/f\n+++ b/f\n@@ -2,3 +2,4 @@\n b\n c\n-d\n+++d\n+--e\n");
  EXPECT_THAT(write_json(*output.structured),
              HasSubstr(R"("hunks_applied":1,"lines_added":2,"lines_removed":1,"path":"f",)"
                        R"("replacements":1)"));
  // One edit is reported as one change, however many lines it touches.
  EXPECT_EQ(bench.mutations.size(), 1u);
}

// An edit whose place isn't certain changes nothing and lists the places that could be meant. This
// comes back as an output marked as an error and isn't thrown, so the model also gets the ranges
// as data.
TEST(EditTool, LeavesTheFileWhenInDoubt) {
  struct Case {
    std::string before;
    std::string edit;
    std::string report;
    std::string details = "";
  };
  // Eight of the twelve matches, as the list ends there. Byte ranges start at 0 and leave out
  // their end, while lines start at 1 and include it.
  const std::string many =
      "hunk 1: lines 1-1 (bytes 0..1), hunk 1: lines 1-1 (bytes 1..2), hunk 1: lines 1-1 (bytes "
      "2..3), hunk 1: lines 1-1 (bytes 3..4), hunk 1: lines 1-1 (bytes 4..5), hunk 1: lines 1-1 "
      "(bytes 5..6), hunk 1: lines 1-1 (bytes 6..7), hunk 1: lines 1-1 (bytes 7..8).";
  const std::string not_found =
      "hunk 1: `old_string` not found in file. Any ranges shown match context only.";
  // In "aaa" the text "aa" fits at 0..2 and at 1..3, so it isn't clear which is meant. In the last
  // case hunk 1 takes bytes 2..6 and hunk 2 takes 0..4; they share bytes 2 and 3, and the later
  // hunk is the one that gets the blame.
  for (const auto& it : std::vector<Case>{
           {"a\nb\n", R"("old_string":"c","new_string":"")", not_found + "|none.",
            R"({"candidate_ranges":[],"hunk":1,"path":"f","range_source":"original_snapshot",)"
            R"("reason":"not_found"})"},
           {"a\nb\nc\n", R"("old_string":"\n b\nc\n","new_string":"")",
            not_found + "|hunk 1: lines 3-3 (bytes 4..5)."},
           {std::string(12, 'x'), R"("old_string":"x","new_string":"")",
            "hunk 1: `old_string` matched 12 locations; provide more surrounding context or set "
            "`replace_all: true`.|" +
                many},
           {"aaa", R"("old_string":"aa","new_string":"")",
            "hunk 1: overlapping occurrences of `old_string`; provide more surrounding context.|"
            "hunk 1: lines 1-1 (bytes 0..2), hunk 1: lines 1-1 (bytes 1..3)."},
           {"a\nb\nc\n", edits(hunk("b\\nc\\n", "") + "," + hunk("a\\nb\\n", "")),
            "hunk 2: overlaps hunk 1; use disjoint matches in the original file.|"
            "hunk 2: lines 1-2 (bytes 0..4), hunk 1: lines 2-3 (bytes 2..6).",
            R"({"candidate_ranges":[)"
            R"({"end_byte":4,"end_line":2,"hunk":2,"start_byte":0,"start_line":1},)"
            R"({"end_byte":6,"end_line":3,"hunk":1,"start_byte":2,"start_line":2}],"hunk":2,)"
            R"("path":"f","range_source":"original_snapshot","reason":"overlap"})"}}) {
    ToolBench bench;
    bench.workspace.write_file("f", it.before);
    const ToolOutput output = bench.run(*edit_tool(), R"({"path":"f",)" + it.edit + "}");
    // The '|' in a report marks where the sentence common to all of them belongs: the reason
    // stands before it, the ranges after it.
    const std::size_t middle = it.report.find('|');
    EXPECT_EQ(output.text,
              "Edit f: " + it.report.substr(0, middle) +
                  " No changes applied. Candidate ranges in the original snapshot (up to 8): " +
                  it.report.substr(middle + 1));
    EXPECT_TRUE(output.is_error);
    EXPECT_EQ(bench.workspace.read_file("f"), it.before);
    EXPECT_TRUE(bench.mutations.empty());
    // Only the cases that spell out the structured data have it compared.
    if (it.details.empty()) continue;
    EXPECT_EQ(write_json(*output.structured), it.details);
  }
}

// They come between reading and writing the file.
TEST(EditTool, KeepsTheChangesOfOthers) {
  struct Case {
    // What the others write ahead of each try, how the file must begin in the end, and how the
    // tool's answer must begin.
    std::string theirs, then, answer;
  };
  // In the first case the edit is made again on "a, plus" and their addition stays. In the second
  // there is no "a" left to replace, so their "c" stands.
  for (const Case& it :
       {Case{"a, plus", "b, plus", "Updated f"}, Case{"c", "c", "Edit f: "},
        // Nobody knows when the file will stand still.
        Case{"a#", "a#", "Edit f: write conflict: the file changed since it was"}}) {
    // Both forms of the arguments have to behave alike. The suffix `s` makes the second a
    // std::string, as a braced list in a loop needs one type.
    for (const std::string& edit :
         {edits(hunk("a", "b")), R"("old_string":"a","new_string":"b")"s}) {
      ToolBench bench;
      bench.workspace.write_file("f", "a");
      std::string theirs = it.theirs;
      // Runs before each try. Where the text stays the same, the second try finds what it has read
      // and succeeds.
      bench.workspace.before_write = [&] {
        bench.workspace.write_file("f", theirs);
        // Makes each write of theirs differ from the last: "a#", "a##" and so on. What the tool
        // has read is then out of date each time, until it gives up.
        if (theirs.ends_with('#')) theirs += '#';
      };
      const ToolOutput output = bench.run(*edit_tool(), R"({"path":"f",)" + edit + "}");
      EXPECT_THAT(output.text, StartsWith(it.answer));
      // Only the beginning is compared, since the number of '#' depends on how often the tool
      // tries.
      EXPECT_THAT(bench.workspace.read_file("f"), StartsWith(it.then));
    }
  }
}

}  // namespace
}  // namespace brask
