/*
 * Runs the reading tools against a test workspace and compares their texts, structured results and
 * failures with exact expectations. A test fills the workspace of its own `ToolBench`, calls a
 * tool with JSON arguments as an agent would, and looks at the output or at the message that was
 * thrown. Tables of cases cover the borders: odd line arguments, length limits, damaged image
 * headers and forbidden paths. The wording is part of what is tested, so a changed message in a
 * tool needs a change here. Some tests set `remote` to reach the branches for a workspace that
 * isn't on this machine.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "agent/tools/builtin_tools.h"
#include "agent/tools/test_workspace.h"
#include "base/failure_of.h"
#include "base/text/utf8.h"

namespace brask {
namespace {

using std::string_literals::operator""s;
using testing::EndsWith;
using testing::StartsWith;

// Line n holds the number n, so a shown line whose number and content differ reveals a shift.
std::string numbers(int count) {
  std::string text;
  for (int number = 1; number <= count; ++number) text += std::to_string(number) + "\n";
  return text;
}

// In order: the default of 800 lines; a `start_line` that is no whole number still hides `offset`,
// and limit 0 becomes 1; a negative start becomes 1, and limit 5000 becomes 2000; an end before
// the start; an end line that beats the limit; and a limit that is no number, where the file's end
// at 3000 stops the range.
TEST(ReadTool, ShowsTheLinesThatWereMeant) {
  ToolBench bench;
  bench.workspace.add({{"n", numbers(3000)}});
  struct Case {
    std::string arguments;
    int first;
    int last;
  };
  for (const auto& it : std::vector<Case>{{R"("offset":5)", 5, 804},
                                          {R"("start_line":2.5,"offset":7,"limit":0)", 1, 1},
                                          {R"("start_line":-3,"limit":5000)", 1, 2000},
                                          {R"("start_line":10,"end_line":5)", 10, 10},
                                          {R"("end_line":2500,"limit":5)", 1, 2500},
                                          {R"("start_line":3000,"limit":"x")", 3000, 3000}}) {
    const std::string text = bench.run(*read_tool(), R"({"path":"n",)" + it.arguments + "}").text;
    // The space at the end keeps a longer number from matching, such as 8040 for 804.
    EXPECT_THAT(text, StartsWith("Showing lines " + std::to_string(it.first) + "-" +
                                 std::to_string(it.last) + " "));
    std::string lines;
    for (int number = it.first; number <= it.last; ++number) {
      lines += std::to_string(number) + ": " + std::to_string(number) + "\n";
    }
    // Everything after the heading must match, so a missing or an additional line at either end
    // fails too.
    EXPECT_EQ(text.substr(text.find('\n') + 1), lines) << it.arguments;
  }
}

// The total is known only when the reading got to the end of the file. Two lines with the default
// window give `of 2`, while limit 1 on 3000 lines leaves it unknown and null. The carriage return
// of `crlf` doesn't show, and the blanks round its path are trimmed.
TEST(ReadTool, TellsHowLongTheFileIs) {
  ToolBench bench;
  bench.workspace.add({{"crlf", "a\r\nb"}, {"empty", ""}, {"n", numbers(3000)}});
  struct Case {
    std::string arguments;
    std::string text;
    std::string details;
  };
  for (const auto& it : std::vector<Case>{
           {R"({"path":" crlf "})", "Showing lines 1-2 of 2 (crlf):\n1: a\n2: b\n",
            R"({"end_line":2,"path":"crlf","start_line":1,"total_lines":2})"},
           {R"({"file_path":"n","limit":1})", "Showing lines 1-1 (n; total lines unknown):\n1: 1\n",
            R"({"end_line":1,"path":"n","start_line":1,"total_lines":null})"},
           {R"({"path":"empty","start_line":9})", "File empty is empty (0 lines).",
            R"({"end_line":0,"path":"empty","start_line":0,"total_lines":0})"},
           {R"({"path":"n","start_line":18446744073709551615})",
            "Read n: start_line 18446744073709551615 exceeds total lines (3000).", "null"}}) {
    const ToolOutput output = bench.run(*read_tool(), it.arguments);
    EXPECT_EQ(output.text, it.text);
    EXPECT_EQ(write_json(output.structured), it.details);
    // An error output has no structured result, and the other outputs must have one; the start
    // beyond the end is the error case here.
    EXPECT_EQ(output.is_error, !output.structured);
  }
}

// The two ways to be too long: the content itself, where the workspace stops reading, and the
// numbered text, which is cut in the middle.
TEST(ReadTool, KeepsWithinItsBudget) {
  ToolBench bench;
  bench.workspace.add({{"long", std::string(50'000, 'x')}, {"short", numbers(30'000)}});

  // The file is a single line of 50,000 characters, so it is cut within the line, and the mark
  // needs a line break of its own.
  const ToolOutput range = bench.run(*read_tool(), R"({"path":"long"})");
  EXPECT_THAT(range.text, EndsWith("x\n… [range truncated]\n"));
  EXPECT_EQ((*range.structured)["truncated"], true);

  // The line numbers are what makes it too long.
  const ToolOutput cut = bench.run(*read_tool(), R"({"path":"short","end_line":8000})");
  // Exactly the limit, which holds only while the 24 in `cut_middle` matches the length of its
  // mark.
  EXPECT_EQ(count_characters(cut.text), 48'000u);
  EXPECT_NE(cut.text.find("\n… [output truncated] …\n"), std::string::npos);
  // The last line asked for survives, since the middle is what goes.
  EXPECT_THAT(cut.text, EndsWith("\n8000: 8000\n"));
  EXPECT_EQ((*cut.structured)["truncated"], true);
}

// The file has the name `a.JPG` throughout, so `from header` proves that the bytes were believed
// over the name. Where the header has a format but no usable dimensions, the format must still be
// reported.
TEST(ReadTool, SaysWhatAnImageIs) {
  // The `s` matters: without it the string would end at the first zero byte.
  const std::string png = "\x89PNG\r\n\x1A\n\0\0\0\x0DIHDR\0\0\x01\x02\0\0\0\x03"s;
  const std::string jpeg_start = "\xFF\xD8\xFF\xE0\0\x04zz\xFF\xFF\x01"s;
  const std::string vp8_start = "RIFF....WEBPVP8"s;
  // The width 258 is 0x0102, two unequal bytes, so a header read in the wrong byte order would
  // give 0x0201 = 513 and fail. The JPEGs expect 256x5, which also tells width and height apart.
  // The file of 1,048,577 bytes is one over the limit for loading, so its size is known but its
  // header isn't.
  const std::vector<std::tuple<std::string, std::string>> files = {
      {png, "png (from header), 24 bytes, 258x3 px"},
      {png.substr(0, 23), "png (from header), 23 bytes, dimensions unavailable"},
      {jpeg_start + "\xFF\xC2\0\x07\x08\0\x05\x01\0"s, "jpeg (from header), 20 bytes, 256x5 px"},
      {jpeg_start + "\xFF\xC4\0\x07\x08\0\x05\x01\0"s,
       "jpeg (from header), 20 bytes, dimensions unavailable"},
      {jpeg_start + "\xFF\xC0\xFF\xFF"s, "jpeg (from header), 15 bytes, dimensions unavailable"},
      {"GIF89a\x02\x01\x03\0"s, "gif (from header), 10 bytes, 258x3 px"},
      {vp8_start + " .......\x9D\x01\x2A\x02\x41\x03\x80"s,
       "webp (from header), 30 bytes, 258x3 px"},
      {vp8_start + "L....\x2F\x01\x81\0\0"s, "webp (from header), 25 bytes, 258x3 px"},
      {vp8_start + "X........\x01\x01\0\x02\0\0"s, "webp (from header), 30 bytes, 258x3 px"},
      {"BM............\x28\0\0\0\x02\x01\0\0\xFD\xFF\xFF\xFF"s,
       "bmp (from header), 26 bytes, 258x3 px"},
      {"BM............\x0C\0\0\0\x02\x01\x03\0"s, "bmp (from header), 22 bytes, 258x3 px"},
      {"BM............\x28\0\0\0\x02\x01\0\0\0\0\0\x80"s,
       "bmp (from header), 26 bytes, dimensions unavailable"},
      {"text", "jpeg (from extension), 4 bytes, dimensions unavailable"},
      {std::string(1024 * 1024 + 1, '\xFF'),
       "jpeg (from extension), 1048577 bytes, dimensions unavailable"},
      {"", "jpeg (from extension), size unreported, dimensions unavailable"},
  };
  ToolBench bench;
  // Needed for the empty file at the end of the table: in a remote workspace a size of 0 is taken
  // as unreported, in a local one it would read `0 bytes`.
  bench.workspace.remote = true;
  for (const auto& [bytes, text] : files) {
    bench.workspace.write_file("a.JPG", bytes);
    EXPECT_EQ(bench.run(*read_tool(), R"({"path":"a.JPG"})").text,
              "Read a.JPG: " + text +
                  ". Metadata only; no pixels were attached. Use `InspectImage` with this path if "
                  "available, or attach the image to the conversation.");
  }
  // The file is still empty from the last turn of the loop, hence the nulls; a new case at the end
  // of the table would change this result.
  EXPECT_EQ(write_json(*bench.run(*read_tool(), R"({"path":"a.JPG"})").structured),
            R"({"format":"jpeg","format_source":"extension","height":null,"kind":"image",)"
            R"("path":"a.JPG","size_bytes":null,"suggested_tool":"InspectImage","width":null})");
}

TEST(LsTool, ListsDirectories) {
  ToolBench bench;
  // Runs before any file is added, so the root is empty, and a path of blanks must mean the root.
  EXPECT_EQ(bench.run(*ls_tool(), R"({"path":"  "})").text, ". is empty.");
  bench.workspace.add({{"b/x", "1"}, {"b/y/z", ""}, {"c", "123"}});
  // Arguments of null list the root as well. Only the top level is shown: `b/` appears without `x`
  // and `y`.
  EXPECT_EQ(bench.run(*ls_tool(), "null").text, "b/\nc (3 B)");
  const ToolOutput output = bench.run(*ls_tool(), R"({"path":" b "})");
  EXPECT_EQ(output.text, "x (1 B)\ny/");
  const Json& entries = std::as_const(*output.structured)["entries"];
  // The name is relative to the listed directory, while the path is the full one under the
  // workspace root.
  EXPECT_EQ(write_json(entries.array()->front()),
            R"({"isDir":false,"name":"x","path":")" +
                (bench.workspace.root_path() / "b/x").string() + R"(","sizeBytes":1})");
}

TEST(FileStatsTool, TellsWhatIsThere) {
  ToolBench bench;
  bench.workspace.add({{"b/x", "12"}});
  const auto stats = [&](const std::string& path) {
    return bench.run(*file_stats_tool(), R"({"path":")" + path + "\"}");
  };
  EXPECT_EQ(stats("b").text, "b: directory");
  EXPECT_EQ(stats("b/x").text, "b/x: file (2 bytes)");
  // A missing file is an ordinary answer for this tool, not a failure as it is for `Read`.
  EXPECT_EQ(stats("c").text, "c: does not exist");
  EXPECT_EQ(write_json(*stats("c").structured),
            R"({"path":"c","stat":{"exists":false,"isDir":false,"isFile":false,"sizeBytes":0}})");
}

// These failures are thrown, so the messages are caught with `failure_of`. A `path` of 5 must not
// fall back to `file_path`. The directory `dir.png` goes the way of images because of its name,
// and `a.PDF` shows that the hint ignores case.
TEST(ReadingTools, SayWhatWentWrong) {
  ToolBench bench;
  bench.workspace.add({{"dir.png/x", ""}, {"binary", "\xFF"}, {"a.PDF", "\xFF"}});
  struct Case {
    std::shared_ptr<const KernelTool> tool;
    std::string arguments;
    std::string error;
  };
  const std::string missing = "I/O error: No such file or directory";
  for (const auto& it : std::vector<Case>{
           {read_tool(), R"({"path":5,"file_path":"binary"})",
            "invalid tool arguments: Read requires a non-empty `path`"},
           {file_stats_tool(), "[]",
            "invalid tool arguments: FileStats requires a non-empty `path`"},
           {read_tool(), R"({"path":"x"})", "Read x: " + missing},
           {read_tool(), R"({"path":"binary"})", "Read binary: file is not valid UTF-8"},
           {read_tool(), R"({"path":"a.PDF"})",
            "Read a.PDF: file is not valid UTF-8. Use `ReadPdf` if available."},
           {read_tool(), R"({"path":"x.png"})", "Read x.png: file does not exist"},
           {read_tool(), R"({"path":"dir.png"})", "Read dir.png: not a regular file"},
           {ls_tool(), R"({"path":"x"})", "Ls x: " + missing}}) {
    EXPECT_EQ(failure_of([&] { bench.run(*it.tool, it.arguments); }), it.error);
  }
}

TEST(ReadFilesTool, GivesTheBeginningsInOrder) {
  ToolBench bench;
  bench.config.workdir = bench.workspace.root_path();
  // 4095 + 2 = 4097 bytes, so the limit of 4096 falls into the middle of the `é`, and 4095
  // characters must remain.
  const std::string cut = std::string(4095, 'x') + "é";
  bench.workspace.add({{"a", cut}, {"b/c", "text"}, {"zero", "a\0b"s}, {"bad", "\xFF"}});
  std::filesystem::create_symlink("b", bench.workspace.root_path() / "link");
  const auto read = [&](const std::string& paths) {
    return bench.run(*read_files_tool(), R"({"description":"d","paths":[)" + paths + "]}").text;
  };
  // The bad file comes first and the others still follow in the order given. An error stands in
  // for both `text` and `truncated`.
  EXPECT_EQ(read(R"("zero","a","b/c")"),
            R"({"files":[{"error":"not UTF-8 text","path":"zero"},{"path":"a","text":")" +
                std::string(4095, 'x') +
                R"(","truncated":true},{"path":"b/c","text":"text","truncated":false}]})");
  // Well-formed paths that can't be read. The error appears inside the result, and a link is
  // refused both as the file itself and as a directory on the way.
  for (const char* path : {"link/c", "link", "b", "gone", "bad"}) {
    EXPECT_THAT(read("\"" + std::string(path) + "\""), StartsWith(R"({"files":[{"error":")"));
  }
  // Malformed paths, by contrast, refuse the whole call. In the last one JSON turns `\t` into a
  // tab, so it tests the ban on control characters.
  for (const char* path : {"", "/a", "a/", "../a", "a:b", "nul.txt", "a\\tb"}) {
    EXPECT_THAT(failure_of([&] { read("\"" + std::string(path) + "\""); }),
                EndsWith("use relative paths with '/' and no parent or device components"));
  }
  // From here on the workspace counts as remote, and the same request must give the same form of
  // answer as from the local directory.
  bench.workspace.remote = true;
  EXPECT_EQ(read(R"("b/c")"), R"({"files":[{"path":"b/c","text":"text","truncated":false}]})");
  EXPECT_THAT(read(R"("gone")"), StartsWith(R"({"files":[{"error":")"));
}

}  // namespace
}  // namespace brask
