#include "settings/project_files.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <fstream>

#include "base/files/temporary_directory.h"

namespace brask {
namespace {

// A clone, or an unpacked archive, may have all of these where a file of ours is expected.
TEST(ProjectFiles, AreTextsOfALimitedSize) {
  const TemporaryDirectory project;
  const auto write = [&](const char* name, const std::string& text) {
    std::ofstream(project / name) << text;
  };
  write("good", "text");
  write("binary", "\xFF");
  write("endless", "");
  std::filesystem::resize_file(project / "endless", std::uintmax_t{1} << 40);
  std::filesystem::create_symlink("good", project / "link");
  std::filesystem::create_symlink("/dev/zero", project / "device");
  std::filesystem::create_directory(project / "directory");
  ASSERT_EQ(::mkfifo((project / "pipe").c_str(), 0600), 0);
  const ProjectFiles files(project.path());
  for (const char* name : {"good", "link"}) EXPECT_EQ(files.read(project / name), "text");
  for (const char* name :
       {"binary", "endless", "device", "directory", "pipe", "missing", "good/below"}) {
    EXPECT_EQ(files.read(project / name), std::nullopt) << name;
  }
  EXPECT_EQ(ProjectFiles::list(project.path()).size(), 4u);

  // It may also have thousands of links to one large file. The user's own are read all the same.
  const TemporaryDirectory users;
  std::ofstream(users / "rules") << "text";
  write("large", std::string(ProjectFiles::kLargest, 'a'));
  EXPECT_TRUE(files.read(project / "large"));
  EXPECT_EQ(files.read(project / "good"), std::nullopt);
  EXPECT_EQ(files.read(users / "rules"), "text");
}

// A project may have links to wherever it likes, and the user keeps his own files where he likes.
TEST(ProjectFiles, AreNoneOfWhatTheUserHidesAtHome) {
  const TemporaryDirectory home;
  const std::string old_home = ::getenv("HOME");
  ::setenv("HOME", home.path().c_str(), 1);
  for (const char* directory : {"clone", "shared", ".work/project/docs", ".claude", ".dotfiles"}) {
    std::filesystem::create_directories(home / directory);
  }
  for (const char* file :
       {".bash_history", "shared/rules", ".work/project/docs/rules", ".dotfiles/rules"}) {
    std::ofstream(home / file) << "text";
  }
  for (const auto& [target, link] : std::vector<std::pair<const char*, const char*>>{
           {"../.bash_history", "clone/private"},
           {"../shared/rules", "clone/shared"},
           {"../../.bash_history", ".work/project/private"},
           {"docs/rules", ".work/project/rules"},
           {"../.dotfiles/rules", ".claude/rules"}}) {
    std::filesystem::create_symlink(target, home / link);
    const auto project =
        home / (std::string_view(link).starts_with(".work") ? ".work/project" : "clone");
    EXPECT_EQ(ProjectFiles(project).read(home / link).has_value(),
              !std::string_view(link).ends_with("private"))
        << link;
  }
  ::setenv("HOME", old_home.c_str(), 1);
}

}  // namespace
}  // namespace brask
