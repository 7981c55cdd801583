// Agents that work for Sparks.

#include "sparks/commands/spark_commands.h"

namespace brask {

namespace {

// Every command here finds its Spark by one of these three names.
std::string spark_of(const Call& call) { return call.deciding_text("appId", "app_id", "sparkId"); }

// Names a run by Spark, session and turn together, for the commands that deal with a single one.
struct AskedRun {
  explicit AskedRun(const Call& call)
      : spark(spark_of(call)),
        session(call.deciding_text("sessionId", "session_id")),
        id(call.deciding_text("turnId", "turn_id")) {}

  std::string spark;
  std::string session;
  std::string id;
};

}  // namespace

// The handlers keep a reference to runs, which therefore has to outlive the router.
void add_spark_agent_commands(Router& router, SparkAgentRuns& runs) {
  router.add("brask_spark_agent_ensure_session", quick_for_spark(),
             [&](Call& call) { return runs.ensure_session(spark_of(call), call.params()); });
  router.add("brask_spark_agent_run", quick_for_spark(),
             [&](Call& call) { return runs.start(spark_of(call), call.params()); });
  // Both ways to cancel are registered as urgent, unlike the other commands.
  router.add("brask_spark_agent_cancel", urgent(), [&](Call& call) {
    const AskedRun run(call);
    runs.cancel(run.spark, run.session, run.id);
    return Json();
  });
  router.add("brask_spark_agent_turn_text", quick_for_spark(), [&](Call& call) {
    const AskedRun run(call);
    return runs.text(run.spark, run.session, run.id);
  });
  // The return type is spelled out because a lambda can't deduce one from a braced list. The reply
  // carries what cancel_all returns.
  router.add("brask_spark_agent_cancel_stale_runs", urgent(), [&](Call& call) -> Json {
    return {{"cancelledRuns", runs.cancel_all(spark_of(call))}};
  });
}

}  // namespace brask
