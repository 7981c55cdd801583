/*
 * Calls the memory tools on an engine that lives in a temporary directory, with arguments in the
 * various forms that models write. The steps build on each other: the first call stores a fact,
 * and its id is what the duplicate warning and the question about forgetting are checked against.
 * The last part goes through arguments that must fail, each with words that say what is wrong.
 */
#include "memory/memory_tools.h"

#include <gmock/gmock.h>

#include "base/failure_of.h"
#include "base/files/temporary_directory.h"
#include "memory/memory_engine.h"

namespace brask {
namespace {

using testing::HasSubstr;

TEST(MemoryTools, TakeWhatModelsWriteAndSayWhatIsWrong) {
  const TemporaryDirectory directory;
  MemoryEngine engine(StorageRoots::from_user_root(directory.path()));
  const MemoryView memory =
      engine.view(engine.roots_for({.workspace = directory / "shop"}), Hearers::as_chosen());
  const auto call = [&](std::string_view tool, Json arguments) {
    return call_memory_tool(memory, tool, std::move(arguments));
  };
  const Json first = call("memory_remember", R"( {"content": "Money is stored in whole cents"} )");
  EXPECT_EQ(first["entry"]["scope"], Json("project"));
  EXPECT_THAT(*first["note"].text(), HasSubstr("with the next push"));
  // The text differs from the first by one added word, near enough for a warning that names the
  // first entry.
  const Json again = call("memory_remember", {{"fact", "Money is stored in whole cents always"},
                                              {"scope", " Workspace "}});
  EXPECT_EQ(again["near_duplicate_warning"]["existingId"], first["entry"]["id"]);
  const Json found =
      call("memory_search", {{"query", "cents"}, {"top_k", 1}, {"scopes", JsonArray{"workspace"}}});
  EXPECT_EQ(found["hits"].array()->size(), 1U);
  // An id that nobody knows isn't a failure, the answer is just false.
  EXPECT_EQ(call("memory_forget", {{"id", "none"}})["forgotten"], Json(false));

  // Whoever is asked reads what it is about, and who will know it.
  const auto asked = [&](std::string_view tool, Json arguments) {
    return memory_intents(memory, tool, std::move(arguments)).back().as<CustomIntent>()->detail;
  };
  EXPECT_THAT(asked("memory_remember", {{"text", "Tom leaves"}}), HasSubstr("with the project"));
  EXPECT_EQ(asked("memory_remember", {{"text", "Tom leaves"}, {"scope", "global"}}), "Tom leaves");
  // An id alone would tell the person nothing, so the detail is the text of the entry.
  EXPECT_EQ(asked("memory_forget", {{"id", *first["entry"]["id"].text()}}),
            "Money is stored in whole cents");

  // A limit of 0 is refused here, though MemoryView::search would raise it to 1.
  const std::vector<std::pair<Json, std::string>> wrong{
      {{{"query", "x"}, {"limit", 0}}, "limit must be between 1 and 50"},
      {{{"query", "x"}, {"limit", 8.0}}, "limit must be an integer"},
      {{{"query", " "}}, "missing required string argument: query"},
      {{{"query", "x"}, {"scope", "moon"}}, "unknown memory scope: moon"},
      {{{"queries", "x"}}, "unknown memory tool argument: queries (use singular"},
      {Json("[1]"), "must be a JSON object"}};
  for (const auto& [arguments, text] : wrong) {
    EXPECT_THAT(failure_of([&] { call("memory_search", arguments); }), HasSubstr(text));
  }
}

}  // namespace
}  // namespace brask
