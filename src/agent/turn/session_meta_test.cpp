/*
 * Checks on real temporary directories that broken counters are set aside rather than lost, and
 * that a session can be deleted by several at once.
 */
#include "agent/turn/session_meta.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/async/parallel.h"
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
  // Exactly one of the two files may hold the broken text: the one with another name. The new
  // meta.json must differ from it.
  for (const auto& file : fs::directory_iterator(state)) {
    const bool is_aside = file.path().filename() != "meta.json";
    EXPECT_EQ(read_file(file) == R"({"turn": 12,)", is_aside) << file.path();
  }
  EXPECT_EQ(std::distance(fs::directory_iterator(state), fs::directory_iterator()), 2);
}

TEST(SessionMeta, LetsSeveralDeleteTheSameSession) {
  namespace fs = std::filesystem;
  const TemporaryDirectory files;
  const fs::path session = files / "s1";
  // Many small files and repeated rounds make it likely that the deletions overlap. Each must
  // return without throwing, with the directory gone at the end.
  for (int round = 0; round < 20; ++round) {
    fs::create_directories(session / ".state/accepted");
    for (int at = 0; at < 50; ++at) {
      std::ofstream(session / ".state/accepted" / std::to_string(at)) << "x";
    }
    in_parallel(4, [&] { EXPECT_NO_THROW(delete_engine_session(session)); });
    EXPECT_FALSE(fs::exists(session));
  }
}

}  // namespace
}  // namespace brask
