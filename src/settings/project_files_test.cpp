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
  const ProjectFiles files;
  for (const char* name : {"good", "link"}) EXPECT_EQ(files.read(project / name), "text");
  for (const char* name :
       {"binary", "endless", "device", "directory", "pipe", "missing", "good/below"}) {
    EXPECT_EQ(files.read(project / name), std::nullopt) << name;
  }
  EXPECT_EQ(ProjectFiles::list(project.path()).size(), 4u);
}

}  // namespace
}  // namespace brask
