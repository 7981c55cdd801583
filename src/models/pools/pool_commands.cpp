/*
 * Registers the router commands that show, save, delete, check and retry pools of models. Each
 * handler reads its arguments from the call, hands them to the one ModelPools object and returns
 * the answer as JSON. The handlers keep `pools` by reference, so it has to outlive the router.
 */
#include "models/commands.h"
#include "models/pools/model_pools.h"

namespace brask {

namespace {

std::string pool_id(const Call& call) { return call.deciding_text("poolId", "pool_id", "id"); }

ModelPoolDefinition read_pool(const Call& call) {
  // The definition may stand under "pool" or be the parameters themselves.
  const Json* given = call.params().find("pool");
  Json pool = given ? *given : call.params();
  // A pool without an id is read as one with an empty id.
  if (JsonObject* members = pool.object(); members && !members->find("id")) members->set("id", "");
  try {
    return from_json<ModelPoolDefinition>(pool);
  } catch (const JsonError& error) {
    throw Failure(std::string("Invalid model pool definition: ") + error.what());
  }
}

}  // namespace

constexpr Taking kSavesPools = saves("model pools");

void add_model_pool_commands(Router& router, ModelPools& pools) {
  router.add("get_model_pools", [&](Call&) { return to_json(pools.document()); });
  router.add("get_model_pool", [&](Call& call) { return to_json(pools.find(pool_id(call))); });
  router.add("save_model_pool", kSavesPools,
             [&](Call& call) { return to_json(pools.save(read_pool(call), call.events())); });
  router.add("delete_model_pool", kSavesPools,
             [&](Call& call) { return to_json(pools.remove(pool_id(call), call.events())); });
  router.add("get_model_pool_status", [&](Call& call) { return pools.status(pool_id(call)); });
  router.add("retry_model_pool_member", [&](Call& call) -> Json {
    pools.retry(call.deciding_text("modelId", "model_id"), call.events());
    return {};
  });
}

}  // namespace brask
