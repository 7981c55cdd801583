/*
 * Runs the direct tools on a small workspace with links, skipped directories and a binary file,
 * and compares results and refusals as text. The fixture builds the files anew for each test, and
 * its `run` turns either outcome into one string, so that a single table can hold both.
 */
#include "agent/tools/direct_tools.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/failure_of.h"
#include "base/files/json_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

struct DirectTools : testing::Test {
  const TemporaryDirectory files;
  // The tools expect a root without links, and the temporary directory may lie behind one. "w" is
  // a level down, so that "../secret" is outside of the root but still cleaned up with the rest.
  const fs::path root = fs::canonical(files.path()) / "w";

  DirectTools() {
    write_json_text(root / "src/a.cpp", "one\r\ntwo\nthree\n");
    write_json_text(root / "src/deep/er/b.cpp", "two times two\n");
    write_json_text(root / "node_modules/c.cpp", "two\n");
    // The length is given because the text would otherwise end before the zero byte, which is what
    // makes Grep skip the file.
    write_json_text(root / "image.cpp", std::string("two\0", 4));
    write_json_text(root / "../secret", "two\n");
    fs::create_symlink("../secret", root / "way-out");
    // Lets "Write" meet a link that exists though its target doesn't; it must not pass for a new
    // file.
    fs::create_symlink("nowhere", root / "broken");
  }
  // "{root}" stands for where that is.
  std::string run(const std::string& tool, const char* input) {
    std::string text;
    const std::string fault =
        failure_of([&] { text = write_json(run_direct_tool(tool, parse_json(input), root)); });
    text += fault;
    // The path differs from run to run. Its replacement doesn't contain it, so the loop comes to
    // an end.
    for (auto at = text.find(root.native()); at != text.npos; at = text.find(root.native())) {
      text.replace(at, root.native().size(), "{root}");
    }
    return text;
  }
};

TEST_F(DirectTools, ReadTheWorkspace) {
  // Each row holds the tool, its input and the whole expected text. Tools that can't be run, such
  // as "bash", are here for the path checks that come first.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"Ls", R"({"path": "src"})",
       R"({"entries":[{"is_dir":false,"name":"a.cpp"},{"is_dir":true,"name":"deep"}],"path":"{root}/src"})"},
      {"Read", R"({"path": "src/a.cpp", "file_path": "./src/a.cpp", "offset": 2, "limit": 9})",
       R"({"content":"two\nthree","file_path":"{root}/src/a.cpp","total_lines":3})"},
      {"Read", R"({"path": "src/a.cpp", "limit": 0})",
       R"({"content":"","file_path":"{root}/src/a.cpp","total_lines":3})"},
      {"Glob", R"({"pattern": "*.cpp"})",
       R"({"matches":["image.cpp","src/a.cpp","src/deep/er/b.cpp"],"pattern":"*.cpp"})"},
      {"Glob", R"({"pattern": "src/*.cpp"})", R"({"matches":["src/a.cpp"],"pattern":"src/*.cpp"})"},
      {"Glob", R"({"pattern": "src\\**\\?.cpp", "max_results": 0})",
       R"({"matches":["src/a.cpp"],"pattern":"src/**/?.cpp"})"},
      {"Grep", R"({"pattern": " two ", "path": "src/deep"})",
       R"({"matches":[{"content":"two times two","line":1,"path":"src/deep/er/b.cpp"}],"pattern":"two"})"},
      {"FileStats", R"({"path": "src"})",
       R"({"exists":true,"is_dir":true,"is_file":false,"path":"{root}/src","size_bytes":0})"},
      {"Write", R"({"path": "new/file"})",
       "Tool 'Write' is not supported in direct RPC fallback execution"},
      {"Read", R"({"path": "way-out"})", "Tool path is outside the workspace"},
      {"Ls", R"({"path": "/"})", "Tool path is outside the workspace"},
      {"Write", R"({"path": "../new"})", "Tool path is outside the workspace"},
      {"Write", R"({"path": "new/../../x"})", "Cannot resolve tool path in the workspace"},
      {"Write", R"({"path": "broken"})", "Cannot resolve tool path in the workspace"},
      {"Read", R"({"path": "new/file"})", "Cannot resolve tool path in the workspace"},
      {"Read", R"({"path": "src/a.cpp", "file_path": "image.cpp"})",
       "Conflicting tool path aliases"},
      {"bash", R"({"cwd": "src/a.cpp"})", "Command working directory must be a directory"},
      {"Write", R"({"payload": "text"})", "Write payload must start with a target path"},
      {"Read", "{}", "Missing 'file_path' parameter"},
      {"Grep", R"({"pattern": " "})", "Missing 'pattern' parameter"},
  };
  for (const auto& [tool, input, result] : cases) EXPECT_EQ(run(tool, input), result) << tool;
  // Only part of the message is compared, as the wording comes from validate_glob_pattern.
  EXPECT_THAT(run("Glob", R"({"pattern": "/etc/*"})"), testing::HasSubstr("must be relative"));
  // Takes for ever where stars are tried one by one.
  write_json_text(root / std::string(200, 'a'), "");
  // Nothing is compared: the test is that it returns soon. RE2 needs time in proportion to the
  // length of the name, however many stars there are.
  run("Glob", R"({"pattern": "a*a*a*a*a*a*a*a*a*a*a*a*a*a*a*a*b"})");
}

}  // namespace
}  // namespace brask
