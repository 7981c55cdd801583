/*
 * Checks the pools mostly through the router's commands, as a client would call them, with real
 * files in a temporary directory. Each test starts with empty settings and no file of pools. The
 * answers are compared as text, so they also fix the names of members and the wording of failures.
 * The fingerprint is tested by itself, without any storage.
 */
#include "models/pools/model_pools.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <fstream>

#include "base/files/read_file.h"
#include "base/files/temporary_directory.h"
#include "base/rpc/answer_of.h"
#include "models/commands.h"
#include "models/wire/refused_keys.h"

namespace brask {
namespace {

using testing::HasSubstr;
using testing::MatchesRegex;

// The order of the members counts: each one is built from those above it and destroyed before
// them. The directory comes first, so it is there as long as anything may write into it.
struct ModelPoolsTest : testing::Test {
  const TemporaryDirectory files;
  const EventBus events{64};
  ConfigStore settings{files / "app.json"};
  const PublicCatalogService known{files / "catalog.json"};
  const DaemonModelCatalog models{settings, known};
  ModelPools pools{settings, models, StorageRoots::from_user_root(files.path())};
  Router router;

  ModelPoolsTest() { add_model_pool_commands(router, pools); }

  // Gives the answer as JSON text, or the bare message when the call fails.
  std::string answer(const std::string& method, const std::string& params = "{}") {
    return answer_of(router, method, params, events);
  }
};

TEST_F(ModelPoolsTest, KeepWhatTheyDontKnow) {
  EXPECT_EQ(answer("get_model_pools"), R"({"pools":[],"version":1})");
  // Older versions have them in a file.
  std::ofstream(files / "model_pools.json") << R"({"version": 1, "extra": 1, "pools": [
      {"id": "p1", "name": "One", "strategy": "ordered", "color": "red"}, "broken"]})";
  // The settings have no pools yet, so the file is the start of this change. The new pool comes
  // last, and what isn't understood stays: "extra" and even "broken", which is no object.
  EXPECT_THAT(answer("save_model_pool", R"({"pool": {"name": "Two", "strategy": "balanced"}})"),
              MatchesRegex(R"(\{"extra":1,"pools":\[\{.*"p1".*\},"broken",)"
                           R"(\{"id":"model-pool-[a-z0-9]{6}","member_model_ids":\[\],.*\})"));
  // From here on "p1" can come only from the settings, which shows that saving has moved the old
  // pools there.
  std::filesystem::remove(files / "model_pools.json");
  // The pool is given without the "pool" around it, which works too. Its "color" wasn't sent and
  // comes from the stored entry, while the order "m2", "m1" is kept as sent.
  EXPECT_THAT(
      answer("save_model_pool",
             R"({"id": "p1", "name": "New", "strategy": "ordered",
                         "member_model_ids": ["m2", "m1"]})"),
      HasSubstr(R"([{"color":"red","id":"p1","member_model_ids":["m2","m1"],"name":"New")"));
  // Saving has written the file anew, with the same content as the settings.
  EXPECT_EQ(parse_json(read_file(files / "model_pools.json").value()),
            (*settings.document())["ai"]["model_pools"]);
  EXPECT_THAT(answer("delete_model_pool", R"({"poolId": "p1"})"), Not(HasSubstr(R"("p1")")));
}

TEST_F(ModelPoolsTest, RefuseWhatCantWork) {
  answer("save_model_pool", R"({"name": "One", "strategy": "ordered"})");
  // Taken after one good pool is stored, so that the comparison below would also notice if a
  // refused call had changed or lost it.
  const std::string before = answer("get_model_pools");
  const struct {
    const char* pool;
    const char* fault;
  } cases[] = {
      {R"({"name": " ", "strategy": "x"})", "Model pool ID and name are required"},
      {R"({"name": "A", "strategy": "Balanced"})", "Unsupported model pool strategy: 'Balanced'"},
      {R"({"name": "A", "strategy": "ordered", "member_model_ids": ["a", "primary"]})",
       "Pool members must reference concrete model configurations"},
      {R"({"name": "A", "strategy": "ordered", "member_model_ids": ["a", "a"]})",
       "A model configuration cannot appear twice in a pool"},
      {R"({"id": "gone", "name": "A", "strategy": "ordered"})",
       "Model pool no longer exists: gone"},
      {R"({"strategy": "ordered"})", "Invalid model pool definition: missing field `name`"}};
  for (const auto& [pool, fault] : cases) EXPECT_EQ(answer("save_model_pool", pool), fault);
  EXPECT_EQ(answer("get_model_pools"), before);
  // Put in past ModelPools, as save() would not write another version. Reading has to refuse it
  // rather than take it for an empty list.
  settings.set("ai.model_pools", {{"version", 2}}, events);
  EXPECT_EQ(answer("get_model_pools"), "Unsupported model pool document version: 2");
}

TEST_F(ModelPoolsTest, TellHowTheirMembersStand) {
  const auto pool = parse_json(R"({"version": 1, "pools": [{"id": "p", "name": "P",
      "strategy": "ordered", "member_model_ids": ["on", "off", "gone"]}]})");
  settings.set("ai.model_pools", pool, events);
  // No models are configured yet, so nothing can be said about "on", not even that it is missing.
  EXPECT_THAT(answer("get_model_pool_status", R"({"id": "p"})"),
              HasSubstr(R"([{"modelId":"on","status":"unverified"},)"));
  // "gone" is left out on purpose: now that there are models, it counts as missing.
  settings.set("ai.models", parse_json(R"([{"id": "on", "context_window": 1000},
      {"id": "off", "enabled": false, "inputLimit": 5}])"),
               events);
  // "on" has no input limit, so its window of 1000 stands for both. "off" has a limit of 5 but no
  // window, and so gets no budget.
  EXPECT_EQ(answer("get_model_pool_status", R"({"id": "p"})"),
            R"([{"contextBudget":{"contextWindow":1000,"inputLimit":1000},"modelId":"on",)"
            R"("status":"available"},{"modelId":"off","reason":"Model configuration is disabled",)"
            R"("status":"disabled"},{"modelId":"gone",)"
            R"("reason":"Model configuration not found: gone","status":"missing"}])");

  // One that refuses its key is to be looked at until it is tried again.
  const auto first = [&] {
    // Status and reason as JSON, one after the other; a reason that isn't there shows as null.
    const Json members = parse_json(answer("get_model_pool_status", R"({"id": "p"})"));
    return write_json((*members.array())[0]["status"]) +
           write_json((*members.array())[0]["reason"]);
  };
  // The refusal is noted as the whole body of an answer, but the status shows only the message in
  // it.
  note_refused_key("on", R"({"error": {"message": "This key is gone"}})");
  EXPECT_EQ(first(), R"("needs_attention""This key is gone")");
  // The model is configured, so it is available again as soon as the refused key is forgotten.
  pools.retry("on", events);
  EXPECT_EQ(first(), R"("available"null)");
}

TEST(ModelPoolFingerprint, HoldsWhatMatters) {
  ModelPoolDefinition pool{"model-pool-k3x9qa", "A", "balanced", {"m1", "m2"}, {}};
  // The value is written out because bindings store it: another way of computing it would make the
  // stored ones differ from pools that haven't changed.
  EXPECT_EQ(pool_fingerprint(pool), "071c051737359202");
  pool.name = "B";
  EXPECT_EQ(pool_fingerprint(pool), "071c051737359202");
  // The same members in another order make another fingerprint, since bind() takes the first.
  std::swap(pool.member_model_ids[0], pool.member_model_ids[1]);
  EXPECT_EQ(pool_fingerprint(pool), "54668538b38e7ce0");
}

}  // namespace
}  // namespace brask
