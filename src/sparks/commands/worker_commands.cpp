// Calls to the workers of Sparks and of their drafts.

#include "base/json/first_member.h"
#include "base/text/fill_in.h"
#include "sparks/bridges/spark_changes.h"
#include "sparks/commands/spark_commands.h"

namespace brask {

namespace {

struct Asked {
  std::string method;
  Json params;
};

// Params that were left out become an empty object, so a method without arguments gets {} and not
// null.
Asked asked_of(const Call& call) {
  const Json* params = call.params().find("params");
  return {call.deciding_text("method"), params ? *params : Json(JsonObject())};
}

SparkWorkerSpec spec_of(const SparkStore& store, const std::string& id, const Call& call) {
  // The turn is held while the Spark is loaded and the spec is derived from it, and ends on
  // return. A worker is called after that, so a long call doesn't hold up others who wait for this
  // Spark's turn.
  const auto turn = store.lock(id);
  return worker_spec(store, store.load(id),
                     call.optional_deciding_text("workspacePath", "workspace_path"));
}

SparkWorkerSpec draft_spec_of(const SparkStore& store, const Call& call) {
  const std::string id = spark_id_of(call);
  return draft_worker_spec(store, id, call.deciding_text("draftId", "draft_id"),
                           call.optional_deciding_text("workspacePath", "workspace_path"));
}

// The operations are lambdas without captures, as a constexpr table of plain function pointers
// needs them. What they work on therefore comes in through these two references.
struct Workers {
  const SparkStore& store;
  SparkWorkers& all;
};
using Operation = Json (*)(const Workers& on, const Call& call);

constexpr std::pair<std::string_view, Operation> kOperations[] = {
    {"stop",
     [](const Workers& on, const Call& call) {
       const Json& params = call.params();
       // A missing reason becomes "manual-stop". The worker may finish if mayFinish is a literal
       // true; an absent value or a text "true" means no.
       on.all.stop(spark_id_of(call), params["reason"].text().value_or("manual-stop"),
                   params["mayFinish"] == true);
       return Json();
     }},
    {"call",
     [](const Workers& on, const Call& call) {
       const std::string id = spark_id_of(call);
       const Asked asked = asked_of(call);
       return on.all.call(spec_of(on.store, id, call), asked.method, asked.params);
     }},
    // What another window's daemon asks for on behalf of its pages and schedules.
    {"callForWindow",
     [](const Workers& on, const Call& call) -> Json {
       const SparkWorkerSpec spec = spec_of(on.store, spark_id_of(call), call);
       const Asked asked = asked_of(call);
       // The try holds nothing but the call itself. If the spec can't be made or the method can't
       // be read, that error goes to the asker and isn't mistaken for a worker that is gone.
       try {
         return on.all.call_for_window(spec, asked.method, asked.params);
       } catch (const WorkerGone&) {
         return JsonObject();  // the other window does it
       }
     }},
    {"status", [](const Workers& on, const Call&) { return on.all.status(); }},
    {"restart",
     [](const Workers& on, const Call& call) {
       return on.all.restart(spec_of(on.store, spark_id_of(call), call));
     }},
    {"hostCall",
     [](const Workers& on, const Call& call) {
       const std::string id = spark_id_of(call);
       const Asked asked = asked_of(call);
       // This goes to call_host and to no worker. The spec is made for its host alone, which
       // carries the permissions and the directory of the Spark.
       return call_host(spec_of(on.store, id, call).host, asked.method, asked.params);
     }},
    {"draftCall",
     [](const Workers& on, const Call& call) {
       const SparkWorkerSpec spec = draft_spec_of(on.store, call);
       // Stands before the call, since that is what would start the worker. "draftHostCall" below
       // does without this check: it goes to call_host, which has its own rules for isolated
       // Sparks.
       if (spec.host.is_isolated) throw Failure("Isolated Sparks cannot start a draft worker.");
       const Asked asked = asked_of(call);
       return on.all.call(spec, asked.method, asked.params);
     }},
    {"draftStop",
     [](const Workers& on, const Call& call) {
       const std::string id = spark_id_of(call);
       on.all.stop_draft(id, call.deciding_text("draftId", "draft_id"));
       return Json();
     }},
    // What another window's daemon asks for; without a name, all drafts of the Spark are meant.
    {"draftStopHere",
     [](const Workers& on, const Call& call) {
       // An absent draftId, or one that isn't a text, becomes the empty name.
       const auto draft = call.params()["draftId"].text().value_or("");
       on.all.stop_draft_here(spark_id_of(call), std::string(draft));
       return Json();
     }},
    {"listRunning",
     [](const Workers& on, const Call&) {
       const auto keys = on.all.running();
       return Json(JsonArray(keys.begin(), keys.end()));
     }},
    {"draftHostCall",
     [](const Workers& on, const Call& call) {
       const SparkWorkerSpec spec = draft_spec_of(on.store, call);
       const Asked asked = asked_of(call);
       return call_host(spec.host, asked.method, asked.params);
     }},
};

}  // namespace

// These are the operations that pass on a method through asked_of. Whoever adds another of that
// kind to kOperations has to think of this list too.
constexpr Taking kCalls =
    for_spark({"call", "callForWindow", "hostCall", "draftCall", "draftHostCall"});

void add_spark_worker_commands(Router& router, const SparkStore& store, SparkWorkers& workers) {
  // The handler owns its copy of Workers, but that holds references: the store and the workers
  // have to outlive the router's use of it.
  router.add("brask_spark_worker", kCalls, [on = Workers{store, workers}](Call& call) {
    const std::string name = call.deciding_text("op");
    for (const auto& [known, operation] : kOperations) {
      if (known == name) return operation(on, call);
    }
    throw Failure(fill_in("Unsupported brask_spark_worker op: '{}'", name));
  });
  // Host methods are left out here: "fs.readFile" gives false, while "refresh", or "fs" without a
  // dot, gives true.
  constexpr auto kOfWorker = [](std::string_view method) { return !is_host_method(method); };
  router.add("brask_spark_worker_call", for_worker(kOfWorker), [&](Call& call) {
    const std::string id = app_id_of(call);
    const Asked asked = asked_of(call);
    return workers.call(spec_of(store, id, call), asked.method, asked.params);
  });
}

}  // namespace brask
