#include "agent/turn/session_meta.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"

namespace brask {
namespace {

TEST(SessionMeta, KeepsAFileThatItCannotRead) {
  namespace fs = std::filesystem;
  const TemporaryDirectory session;
  const fs::path state = session / ".state";
  fs::create_directory(state);
  std::ofstream(state / "meta.json") << R"({"turn": 12,)";
  SessionMeta meta = SessionMeta::load(session.path());
  EXPECT_EQ(meta.turn, 0u);
  meta.save(session.path());
  for (const auto& file : fs::directory_iterator(state)) {
    const bool is_aside = file.path().filename() != "meta.json";
    EXPECT_EQ(read_file(file) == R"({"turn": 12,)", is_aside) << file.path();
  }
  EXPECT_EQ(std::distance(fs::directory_iterator(state), fs::directory_iterator()), 2);
}

}  // namespace
}  // namespace brask
