#include "extensions/instruction_sources.h"

#include <gtest/gtest.h>

#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

namespace fs = std::filesystem;

TEST(InstructionSources, AreListedOnceWithTheFilesTheyAreAbout) {
  const TemporaryDirectory files;
  const StorageRoots roots = StorageRoots::from_user_root(files / "user");
  UserPlaces places(roots);
  places.home = files / "p";  // the project is the home itself
  WorkspaceStore workspaces(roots);
  WorkspaceExtState remote(workspace_ext_state_path(roots));
  const FileRouting routing(workspaces, remote);
  const ProjectRoots projects(workspaces, remote, routing);
  Router router;
  add_instruction_commands(router, places, projects);

  const auto put = [&](const fs::path& path, const std::string& text) {
    fs::create_directories((files / path).parent_path());
    replace_file(files / path, text);
  };
  put("p/AGENTS.md", "x");
  fs::create_symlink("AGENTS.md", files / "p/CLAUDE.md");
  put("p/.claude/CLAUDE.md", "x");
  put("p/.claude/rules/Style.MD", "---\npaths: a, ,b\nglobs: [c]\n---\n");
  put("p/.claude/rules/b.mdc", "x");
  put("p/.cursor/rules/b.mdc", "---\nglobs: src/**/*.ts, , tests/**\n---\n");
  const Reply reply = router.dispatch("get_instruction_source_catalog",
                                      {{"workspacePath", (files / "p").native()}}, EventBus(64));
  std::string found;
  for (const Json& entry : *std::get<Json>(reply)["entries"].array()) {
    found += std::string(*entry["name"].text()) + " " + std::string(*entry["scope"].text()) + " " +
             write_json(entry["pathPatterns"]) + "\n";
  }
  EXPECT_EQ(found,
            "CLAUDE.md user []\n"
            "AGENTS.md project []\n"
            ".claude/rules/Style.MD project [\"c\"]\n"
            ".cursor/rules/b.mdc project [\"src/**/*.ts\",\"tests/**\"]\n");
}

}  // namespace
}  // namespace brask
