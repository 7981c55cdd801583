#include "workspaces/search/server_log.h"

#include <gtest/gtest.h>

#include "base/files/replace_file.h"
#include "base/files/temporary_directory.h"
#include "base/log/log.h"

namespace brask {
namespace {

// Writes three states of one file and relays each twice; the second relay must add nothing.
// "listening on" bears no level, so it goes to debug and stays hidden at info.
TEST(ServerLog, TellsEachFaultOnceAndByItsLevel) {
  set_log_level(LogLevel::info);
  const TemporaryDirectory files;
  const auto file = files / "daemon-state.log";
  ServerLog log(file);
  const auto told_of = [&](const std::string& text) {
    replace_file(file, text);
    testing::internal::CaptureStderr();
    log.relay();
    log.relay();
    return testing::internal::GetCapturedStderr();
  };
  const std::string first = "listening on :1\nquarrix[overlay][warn] starts anew\n";
  // The last line has no newline yet and must not be told.
  EXPECT_EQ(told_of(first + "quarrix[startup][err"),
            "warning quarrix: quarrix[overlay] starts anew\n");
  EXPECT_EQ(told_of(first + "quarrix[startup][error] no\n"),
            "error quarrix: quarrix[startup] no\n");
  // The next server begins the file anew.
  EXPECT_EQ(told_of("listening on :2\nquarrix[query][error] some long text that explains all\n"
                    "quarrix[query][error] more\n"),
            "error quarrix: quarrix[query] some long text that explains all\n"
            "error quarrix: quarrix[query] more\n");
}

}  // namespace
}  // namespace brask
