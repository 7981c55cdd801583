/*
 * Takes calls to the workers of Sparks, and starts, replaces and ends these workers. What needs no
 * worker is answered first. A Spark's own worker belongs to the daemon that holds its file lock,
 * so a call is served here under that lock or passed on through elsewhere_, while a draft is
 * served without it in each window. Serving means installing missing packages, taking a worker
 * from the pool by key and revision, and telling the application of a new one. The runtime and its
 * pool are made when first needed, and once closed_ is set no worker is taken any more.
 */
#include "sparks/workers/spark_workers.h"

#include <set>

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/log/attempt.h"
#include "base/rpc/make_room.h"
#include "base/text/fill_in.h"
#include "base/text/os_error.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "sparks/store/app_storage.h"
#include "sparks/store/customization.h"
#include "sparks/store/spark_drafts.h"
#include "sparks/workers/worker_host.js.h"

namespace brask {

namespace fs = std::filesystem;

namespace {

constexpr auto kCallTime = std::chrono::seconds(30);
// While another window's daemon gives a worker up, it can't be asked any more.
constexpr auto kHandingOver = std::chrono::seconds(40);
constexpr auto kNextTry = std::chrono::milliseconds(30);
constexpr int kMostWindows = 50;
constexpr std::size_t kMostUnheard = 64;  // events, when a worker tells more than anybody reads
// The Spark "abc" has the key "abc", and its draft "d1" has "abc:draft:d1". running_drafts,
// spec_of and end_all take keys apart by this form.
constexpr std::string_view kDraft = ":draft:";  // in the key of a worker

std::string event_name(const std::string& id) { return "spark://worker-event:" + id; }

// A Spark that says nothing about node may work. Only an entry with enabled = false forbids it, or
// isolation, whatever the entry says.
bool may_work(const SparkWorkerSpec& spec) {
  const auto& node = spec.host.permissions.node;
  return !spec.host.is_isolated && (!node || node->enabled);
}

void check_may_work(const SparkWorkerSpec& spec) {
  if (may_work(spec)) return;
  throw Failure(spec.host.is_isolated ? "Isolated Sparks cannot start a Node/Bun worker."
                                      : "Node worker permission is disabled");
}

// What needs no worker when there can't be one.
std::optional<Json> call_without_worker(const SparkWorkerSpec& spec, const std::string& method,
                                        const Json& params) {
  // This comes before the check for isolation, so a Spark keeps its storage when it is isolated or
  // its node permission is off.
  if (!may_work(spec) && is_storage_method(method)) {
    return call_app_storage(spec.host.directory, method, params);
  }
  // An isolated Spark gets no further than this. For the others host methods come before the
  // second check, so they work with the node permission off as well.
  if (spec.host.is_isolated) check_may_work(spec);
  if (is_host_method(method)) return call_host(spec.host, method, params);
  check_may_work(spec);
  return std::nullopt;
}

// What the worker is told of its permissions, in a form that is the same as long as they are.
std::string policy_text(const HostCaller& host) {
  const HostPolicy policy = host_policy(host);
  const auto list = [](const std::vector<std::string>& texts) {
    return JsonArray(texts.begin(), texts.end());
  };
  JsonObject all;
  // Two empty lists leave "fs" out altogether, while "net" and "shell" are there as soon as their
  // permission is, even with an empty list. The text is part of the revision in take, so a change
  // in it asks for another worker.
  if (!policy.read.empty() || !policy.write.empty()) {
    all.set("fs", {{"read", list(policy.read)}, {"write", list(policy.write)}});
  }
  if (host.permissions.net) all.set("net", {{"allow", list(policy.hosts)}});
  if (host.permissions.shell) all.set("shell", {{"allow", list(policy.programs)}});
  return write_json(all);
}

std::vector<std::string> options_of(const JsRuntime& runtime, const SparkPermissions& permissions) {
  // Bun has no such limit.
  if (runtime.kind != JsRuntime::Kind::node || !permissions.node) return {};
  const auto limit = permissions.node->max_memory_mb;
  if (!limit) return {};
  // A limit of 256 gives "--max-old-space-size=256". The option counts in the revision too,
  // because a running process can't take a new limit.
  return {"--max-old-space-size=" + std::to_string(*limit)};
}

// The application may bring a host script of its own.
std::optional<fs::path> shipped_host_script() {
  std::error_code error;
  const fs::path program = fs::read_symlink("/proc/self/exe", error);
  if (error) return std::nullopt;
  const fs::path here = program.parent_path();
  const fs::path above = here.parent_path();
  // The first place that has the file wins. For a program in /opt/app/bin these are bin/resources,
  // bin, Resources/resources, Resources and resources, all below /opt/app.
  for (const fs::path& place : {here / "resources", here, above / "Resources" / "resources",
                                above / "Resources", above / "resources"}) {
    if (fs::is_regular_file(place / "worker_host.js", error)) return place / "worker_host.js";
  }
  return std::nullopt;
}

// Who has made a Spark that was imported is unknown, so its worker waits for the user to allow it.
SparkPermissions permissions_in(const SparkRecord& spark, const fs::path& directory) {
  SparkPermissions permissions = read_permissions(spark.permissions);
  // Only where the Spark has no node entry at all. Once there is one, it holds for imported Sparks
  // as well, whether it allows or forbids.
  if (!permissions.node && is_imported(directory)) {
    permissions.node = NodePermissions{.enabled = false};
  }
  return permissions;
}

std::string code_of(const SparkSource& source) {
  // Only the worker's code and its packages are hashed. A change elsewhere in the source leaves
  // this hash as it was, and with it the running worker, while content_hash in worker_spec covers
  // the whole source.
  SparkSource code = {.worker_js = source.worker_js};
  for (const NpmDep& package : npm_packages(source)) {
    code.npm_dependencies.push_back(to_json(package));
  }
  return source_hash(code);
}

}  // namespace

SparkWorkerSpec worker_spec(const SparkStore& store, const SparkRecord& spark,
                            const std::optional<std::string>& workspace) {
  const std::string version = std::to_string(spark.version);
  const auto path = [](std::string_view text) {
    return trim(text).empty() ? std::nullopt : std::optional<fs::path>(trim(text));
  };
  // Text of nothing but blanks counts as no path. The host calls get the caller's workspace, but
  // the worker is started with the Spark's own, if it has one, and with the caller's otherwise.
  const auto here = path(workspace.value_or("")), home = path(spark.workspace_dir.value_or(""));
  // A Spark without a saved runtime state gets one made from its version: version 3 gives "rev-3"
  // and "deps-3".
  return {.key = spark.id,
          .id = spark.id,
          .name = spark.name,
          .version = spark.version,
          .code = code_of(spark.source),
          .updated_at = spark.updated_at,
          .packages = npm_packages(spark.source),
          .runtime = spark.runtime.value_or(SparkRuntimeState{
              .source_revision = "rev-" + version,
              .content_hash = source_hash(spark.source),
              .deps_revision = "deps-" + version,
          }),
          .host = {.permissions = permissions_in(spark, store.directory(spark.id)),
                   .directory = store.directory(spark.id),
                   .sparks_root = store.root(),
                   .workspace = here,
                   .is_isolated = spark.is_isolated()},
          .workspace = home ? home : here};
}

SparkWorkerSpec draft_worker_spec(const SparkStore& store, const std::string& id,
                                  const std::string& draft_id,
                                  const std::optional<std::string>& workspace) {
  // Held over both loads, so that the draft and the Spark whose permissions it is measured by
  // belong to the same moment.
  const auto turn = store.lock(id);
  SparkDraftRecord draft = load_draft(store.directory(id), draft_id);
  draft.app.permissions = draft.permissions(store.load(id));
  SparkWorkerSpec spec = worker_spec(store, draft.app, workspace);
  // worker_spec has filled these in as for a Spark. A key that differs from the id is how call and
  // take tell a draft, which then needs no claim.
  spec.key = draft_worker_key(id, draft_id);
  spec.id = id;
  spec.host.directory = draft_directory(store.directory(id), draft_id);
  return spec;
}

std::string draft_worker_key(const std::string& id, const std::string& draft) {
  return id + std::string(kDraft) + draft;
}

bool SparkWorkers::has(const Json& params) const {
  const std::string id(params["sparkId"].text().value_or(""));
  if (params["op"] == "draftStopHere") {
    return !running_drafts(id, params["draftId"].text().value_or("")).empty();
  }
  if (closed_ && params["op"] != "stop") return false;  // what still runs can be stopped at once
  const auto claims = claims_.lock();
  const auto found = claims->find(id);
  // The map holds weak pointers and keeps its entries, so an expired one means that the claim has
  // been given up here, not that there never was one.
  return found != claims->end() && !found->second.expired();
}

SparkWorkers::Claim SparkWorkers::claim(const std::string& id) const {
  const fs::path file = store_.root() / ".runtime" / "workers" / id;
  fs::create_directories(file.parent_path());
  // Held to the end, so that two tasks here never try the file at the same time: the second finds
  // the claim of the first and shares it. Null therefore means that the lock is held outside of
  // this object. The map doesn't keep a claim alive; calls and workers do, and the file is
  // released with the last of them.
  const auto claims = claims_.lock();
  auto& known = (*claims)[id];
  if (auto held = known.lock()) return held;
  auto lock = FileLock::try_acquire(file);
  if (!lock) return nullptr;
  const auto claim = std::make_shared<const FileLock>(*std::move(lock));
  known = claim;
  return claim;
}

Json SparkWorkers::call(const SparkWorkerSpec& spec, const std::string& method,
                        const Json& params) {
  if (auto answer = call_without_worker(spec, method, params)) return *std::move(answer);
  const Running running = runtime();
  // A draft goes straight to ask: no claim, no install and no word of a restart.
  if (spec.key != spec.id) {  // a draft has a worker in each window
    bool is_new = false;
    return ask(*running, spec, method, params, is_new);
  }
  const Json request = {
      {"op", "callForWindow"},
      {"sparkId", spec.id},
      {"method", method},
      {"params", params},
      {"workspacePath",
       spec.host.workspace ? Json(to_utf8(spec.host.workspace->string())) : Json()}};
  // Each round tries for the claim first and then asks whoever has it. A reply without "answer"
  // means that the call was not served there, for instance because that daemon is giving the
  // worker up, so we try again every 30 ms for up to 40 s. Closing ends the loop as well.
  for (const Deadline latest = after(kHandingOver); !closed_; sleep_for(kNextTry)) {
    // The claim is held for the whole call, so no other daemon can step in between the install and
    // the start of the worker, which then holds it too.
    if (const Claim mine = claim(spec.id)) return call_here(*running, spec, method, params);
    const Json told = ask_elsewhere(spec.id, request);
    if (const Json* answer = told.find("answer")) return *answer;
    if (Clock::now() > latest) {
      throw Failure("Another window has the worker of this Spark, and doesn't answer");
    }
  }
  throw WorkerGone();
}

// What a worker tells meanwhile comes by another way than its answer. Who has the answer has heard
// all that came before.
Json SparkWorkers::ask_elsewhere(const std::string& id, const Json& request) const {
  constexpr auto kPatience = std::chrono::seconds(1);
  if (!elsewhere_) return {};
  Watched<std::set<std::string>> heard;
  // The subscription is made as the task is created, before the request goes out below. Otherwise
  // an event that comes very early would be missed, and we would wait for it in vain.
  const Task<> listening = spawn([&, events = events_.subscribe()]() mutable {
    for (;;) {
      const auto received = wait_for(events);
      if (received.index() == 2) return;
      const auto* event = std::get_if<0>(&received);
      if (!event || (*event)->name != event_name(id)) continue;
      // Payloads are kept as text because the last event is recognised by its text: the reply
      // brings a copy of it, not its place in the stream.
      heard.update([&](auto& all) { all.insert(write_json((*event)->payload)); });
    }
  });
  const Json told = elsewhere_(request).value_or(Json());
  if (const Json* last = told.find("lastEvent")) {
    const std::string text = write_json(*last);
    // This wait only keeps the order. When the event hasn't come after a second, the answer is
    // returned without it.
    wait_any(heard.until([&](const auto& all) { return all.contains(text); }),
             at(after(kPatience)));
  }
  return told;
}

Json SparkWorkers::call_for_window(const SparkWorkerSpec& spec, const std::string& method,
                                   const Json& params) {
  const auto last = [&] { return (*last_events_->lock())[spec.id]; };
  // The listener counts events up. If the number is 4 before the call and 6 after it, two have
  // come, and the second goes along as "lastEvent". If it is still 4, there is none, and the
  // asking side needn't wait.
  const std::uint64_t before = last().number;
  Json told = {{"answer", call(spec, method, params)}};
  if (LastEvent event = last(); event.number != before) {
    told.set("lastEvent", std::move(event.payload));
  }
  return told;
}

Json SparkWorkers::call_here(Runtime& runtime, const SparkWorkerSpec& spec,
                             const std::string& method, const Json& params) {
  const bool installed = install_missing(runtime, spec);
  std::string_view reason = installed ? "deps-installed" : "runtime-restart";
  Json answer;
  bool is_new = false;
  try {
    answer = ask(runtime, spec, method, params, is_new);
  } catch (const WorkerKilled&) {
    // A worker that was there before may have been killed for reasons that have nothing to do with
    // this call, so the method is sent once more, to a worker taken anew. If the killed one was
    // started for this very call, the failure goes to the caller. A second kill isn't caught
    // either.
    if (is_new) throw;  // it can't do better
    tell_stopped(spec.id, "crash-detected");
    answer = ask(runtime, spec, method, params, is_new);
    reason = "crash-recovery";
  }
  // Set by either attempt. A worker that was running already has nothing to tell, and the change
  // flags stay for the call that starts a new one.
  if (is_new) {
    tell_restarted(spec, reason);
    forget_changes(spec);
  }
  return answer;
}

Json SparkWorkers::ask(Runtime& runtime, const SparkWorkerSpec& spec, const std::string& method,
                       const Json& params, bool& is_new) const {
  const auto& node = spec.host.permissions.node;
  // A timeout of 5000 gives 5 s, and none gives the 30 s of kCallTime. Anything above 2147483648
  // ms, about 25 days, is cut to that, which keeps a huge setting within what a duration can hold.
  const auto limit = std::chrono::milliseconds(std::min<std::uint64_t>(
      node && node->timeout_ms ? *node->timeout_ms : std::chrono::milliseconds(kCallTime).count(),
      1u << 31));
  for (;;) {
    const WorkerPool::Taken taken = take(runtime, spec);
    // Once true it stays true. If a fresh worker is gone before it takes the call, and the next
    // round finds one running, the caller still has a restart to tell of.
    is_new = is_new || taken.is_new;
    try {
      return taken.worker->call(method, params, limit);
    } catch (const WorkerGone&) {
      // Somebody needed its place, or has stopped it: nothing of the call has happened.
      if (closed_) throw;
    }
  }
}

WorkerPool::Taken SparkWorkers::take(Runtime& runtime, const SparkWorkerSpec& spec) const {
  if (closed_) throw WorkerGone();
  // A worker is only good for a call while code, options and policy are the same. They are joined
  // into one text, such as "<hash>::--max-old-space-size=256::<policy>", which the pool compares.
  std::string code = spec.code + "::";
  for (const std::string& option : options_of(runtime.js, spec.host.permissions)) {
    code += option + "::";
  }
  const auto revision_in = [&](std::optional<fs::path> workspace) {
    HostCaller host = spec.host;
    host.workspace = std::move(workspace);
    return code + policy_text(host);
  };
  // Which workspace it knows makes no difference, only whether it knows one. A caller without any
  // is content with both.
  std::string revision = revision_in("{workspace}");
  WorkerPool::Worker worker = runtime.pool.running(spec.key, revision);
  // Only a caller without a workspace gets here. From now on the revision is the one without,
  // which also fits a worker started below, since start_of writes its policy from the same empty
  // workspace.
  if (!worker && !spec.workspace) {
    revision = revision_in(std::nullopt);
    worker = runtime.pool.running(spec.key, revision);
  }
  if (worker) return {std::move(worker)};
  // The user may have forbidden it since the call was made, and stopped it for that.
  check_may_work(spec_of(spec.key));
  SparkWorker::Start start = start_of(runtime, spec);
  // Puts the file lock into the worker itself, so that it outlasts this call and other daemons
  // keep passing their calls to us as long as the worker is there.
  if (spec.key == spec.id) start.claim = claim(spec.id);
  return runtime.pool.take(spec.key, revision, start);
}

SparkWorker::Start SparkWorkers::start_of(const Runtime& runtime,
                                          const SparkWorkerSpec& spec) const {
  HostCaller host = spec.host;
  // The policy is written for the workspace of the worker, not for that of the caller, which may
  // be another one.
  host.workspace = spec.workspace;
  return {.runtime = runtime.js.program,
          .host_script = runtime.host_script,
          .directory = spec.host.directory,
          .policy = policy_text(host),
          .options = options_of(runtime.js, spec.host.permissions),
          .listener = [events = events_, last = last_events_, id = spec.id](std::string_view event,
                                                                            const Json& data) {
            const Json payload = {{"appId", id}, {"event", event}, {"data", data}};
            {
              // Recorded before it is emitted, in a block of its own so that the lock is free
              // again by then. call_for_window reads the number and the payload from here.
              const auto all = last->lock();
              LastEvent& told = (*all)[id];
              told = {told.number + 1, payload};
            }
            events.emit(event_name(id), payload);
            make_room(events, kMostUnheard);
          }};
}

bool SparkWorkers::install_missing(Runtime& runtime, const SparkWorkerSpec& spec) {
  const auto are_there = [&](const SparkRuntimeState& state) {
    return !state.deps_dirty && fs::exists(spec.host.directory / "node_modules");
  };
  if (spec.packages.empty() || are_there(spec.runtime)) return false;
  // One install at a time for each Spark, while other Sparks go on. The spec was made before this
  // wait, so the state is read from the store again: whoever comes second finds the packages there
  // and returns false.
  const auto turn = installing_.lock(spec.id);
  // Another call may have been first.
  if (are_there(store_.load(spec.id).runtime.value_or(SparkRuntimeState()))) return false;
  const PackageInstall result = install_packages(runtime.js, spec.host.directory);
  if (!result.success) {
    const std::string_view errors = trim(result.errors);
    throw Failure(fill_in("Spark dependencies install failed for {}: {}", spec.id,
                          errors.empty() ? trim(result.output) : errors));
  }
  // A running worker may have loaded the old packages, so it has to go. The call that it is busy
  // with gets kLastWords to end.
  runtime.pool.finish(spec.key, SparkWorker::kLastWords);
  forget_changes(spec);
  return true;
}

PackageInstall SparkWorkers::install(const SparkWorkerSpec& spec) {
  check_may_work(spec);  // packages bring programs that run when they are installed
  const Running running = runtime();
  const auto turn = installing_.lock(spec.id);
  PackageInstall result = install_packages(running->js, spec.host.directory);
  // Unlike install_missing this returns a failed install to the caller instead of throwing. The
  // worker that runs is then left alone, and the changes stay noted.
  if (result.success) {
    running->pool.finish(spec.key, SparkWorker::kLastWords);
    forget_changes(spec);
  }
  return result;
}

void SparkWorkers::forget_changes(const SparkWorkerSpec& spec) {
  // The call has its answer all the same; the next one asks for a restart again.
  attempt<Failure>("sparks", "", [&] {
    const auto turn = store_.lock(spec.id);
    SparkRecord spark = store_.load(spec.id);
    // If the worker was started for version 3 and the store has version 4 by now, the flags speak
    // of a change that this worker doesn't know. They must stay, or the next restart would be
    // lost.
    if (!spark.runtime || spark.version != spec.version) return;  // it has changed again
    if (!spark.runtime->deps_dirty && !spark.runtime->worker_restart_required) return;
    spark.runtime->deps_dirty = false;
    spark.runtime->worker_restart_required = false;
    store_.save(spark, false);
  });
}

void SparkWorkers::stop(const std::string& id, std::string_view reason, bool may_finish) {
  // Another window's daemon that has the worker tells the application itself.
  const Json request = {
      {"op", "stop"}, {"sparkId", id}, {"reason", reason}, {"mayFinish", may_finish}};
  // No claim means that another daemon has the Spark, and a reply means that it has taken the
  // request. Without a reply we go on and do here what can be done.
  if (elsewhere_ && !claim(id) && elsewhere_(request)) return;
  if (const Running running = known_runtime()) {
    may_finish ? running->pool.finish(id, SparkWorker::kLastWords) : running->pool.stop(id);
  }
  // Shell calls in the Spark's directory run outside of its worker, so stopping that doesn't end
  // them. They are left to go on when the worker may finish.
  if (!may_finish) end_shell_calls(store_.directory(id));
  tell_stopped(id, reason);
}

void SparkWorkers::follow(const SparkRecord& before, const SparkRecord& now) {
  if (!needs_new_worker(before, now)) return;
  // Whatever the user takes from the Spark, its drafts lose as well.
  if (takes_rights(before.permissions, now.permissions)) {
    stop_with_drafts(now.id, "pending-restart");
  } else {
    // Nothing was taken away, so the running call may end in peace, and the drafts aren't touched.
    stop(now.id, "pending-restart", true);
  }
}

void SparkWorkers::stop_with_drafts(const std::string& id, std::string_view reason) {
  // The empty name stands for all drafts of the Spark, as running_drafts reads it.
  stop_draft(id, "");
  stop(id, reason);
}

Json SparkWorkers::restart(const SparkWorkerSpec& spec) {
  check_may_work(spec);
  if (elsewhere_ && !claim(spec.id)) {
    if (auto told = elsewhere_({{"op", "restart"}, {"sparkId", spec.id}})) return *std::move(told);
  }
  // Has to come before take: with the revision unchanged, the pool would hand out the running
  // worker again.
  stop(spec.id, "manual-restart", true);
  // The next call tries again, and tells its caller.
  attempt<Failure>("sparks", "", [&] { take(*runtime(), spec); });
  return tell_restarted(spec, "manual-restart");
}

void SparkWorkers::stop_draft(const std::string& id, const std::string& draft) {
  stop_draft_here(id, draft);
  if (!elsewhere_) return;
  // One window after the other. A page may start its draft again meanwhile, with the rights that
  // are left: nobody waits for the last of those.
  const Json request = {{"op", "draftStopHere"}, {"sparkId", id}, {"draftId", draft}};
  for (int windows = 0; windows < kMostWindows; ++windows) {
    bool is_last = false;
    // One that fails has closed, and its workers with it.
    attempt<Failure>("sparks", "", [&] { is_last = !elsewhere_(request); });
    // No reply means that no other window took the request. By has, a window counts for this
    // request only while such drafts run in it, so one that has stopped its own drops out of the
    // next round.
    if (is_last) return;
  }
}

void SparkWorkers::stop_draft_here(const std::string& id, const std::string& draft) {
  // The runtime is there whenever this loop has anything to do, since keys come only from its
  // pool.
  for (const std::string& key : running_drafts(id, draft)) known_runtime()->pool.stop(key);
}

std::vector<std::string> SparkWorkers::running_drafts(const std::string& id,
                                                      std::string_view draft) const {
  std::vector<std::string> keys = running();
  const std::string wanted = draft_worker_key(id, std::string(draft));
  std::erase_if(keys, [&](const std::string& key) {
    // Without a draft "abc" looks for the beginning "abc:draft:", which the Spark's own key "abc"
    // lacks. With "d1" the whole key must match, so "d10" isn't taken along.
    return draft.empty() ? !key.starts_with(wanted) : key != wanted;
  });
  return keys;
}

void SparkWorkers::tell_stopped(const std::string& id, std::string_view reason) const {
  events_.emit("spark-worker-stopped", {{"id", id}, {"reason", reason}, {"sparkId", id}});
}

Json SparkWorkers::tell_restarted(const SparkWorkerSpec& spec, std::string_view reason) {
  // Counted by key, from 0, so the first one told has the number 1. A Spark and its drafts don't
  // share a count.
  const std::uint32_t count = ++(*restarts_.lock())[spec.key];
  Json payload = {{"id", spec.id},
                  {"sparkId", spec.id},
                  {"name", spec.name},
                  {"version", spec.version},
                  {"updatedAt", spec.updated_at},
                  {"reason", reason},
                  {"restartCount", count},
                  {"runtime",
                   {{"sourceRevision", spec.runtime.source_revision},
                    {"contentHash", spec.runtime.content_hash},
                    {"depsRevision", spec.runtime.deps_revision},
                    {"depsDirty", spec.runtime.deps_dirty},
                    {"workerRestartRequired", false},
                    {"uiRecompileRequired", spec.runtime.ui_recompile_required}}}};
  events_.emit("spark-worker-restarted", payload);
  return payload;
}

Json SparkWorkers::runtime_status() const {
  const Running running = known_runtime();
  // Before the first call that needs a runtime there is none to show, so this searches for one,
  // which starts programs. What it finds isn't kept.
  return describe(running ? std::optional(running->js) : find_js_runtime());
}

Json SparkWorkers::status() const {
  const std::vector<std::string> keys = running();
  JsonObject counts;
  for (const auto now = restarts_.lock(); const auto& [key, count] : *now) counts.set(key, count);
  return {{"runtime", runtime_status()},
          {"running", JsonArray(keys.begin(), keys.end())},
          {"restartCounts", std::move(counts)}};
}

std::vector<std::string> SparkWorkers::running() const {
  const Running running = known_runtime();
  return running ? running->pool.running() : std::vector<std::string>();
}

void SparkWorkers::take_no_more() {
  closed_ = true;
  // Returns at once and lets the running calls have up to 30 s in the background. close below
  // waits itself, and with kLastWords as its patience.
  ending_ = spawn([this] { end_all(kCallTime); });
}

void SparkWorkers::close() {
  closed_ = true;
  end_all(SparkWorker::kLastWords);
  ending_ = {};
}

void SparkWorkers::end_all(Duration patience) {
  const Running running = known_runtime();
  if (!running) return;
  std::set<std::string> ids;
  for (const std::string& key : running->pool.finish_all(patience)) {
    // "abc:draft:d1" becomes "abc", and a key without a colon stays whole. The set makes one
    // message of a Spark and its drafts.
    ids.insert(key.substr(0, key.find(':')));
  }
  for (const std::string& id : ids) tell_stopped(id, "daemon-shutdown");
}

SparkWorkers::Running SparkWorkers::runtime() {
  // Held for the whole search, so that two first calls don't end up with a pool each. The second
  // one waits and finds the runtime of the first.
  const auto turn = finding_.lock();
  if (Running known = known_runtime()) return known;
  fs::path script = host_script();
  auto js = find_js_runtime();
  // A failed search leaves nothing behind, so the next call searches again and finds a runtime
  // that the user has installed meanwhile.
  if (!js) throw Failure("No JS runtime found (install Bun or Node.js)");
  auto found = std::make_shared<Runtime>(*std::move(js), std::move(script),
                                         [this](const std::string& key) { return may_run(key); });
  *runtime_.lock() = found;
  return found;
}

// Another daemon may have heard that the user forbids it, or an agent.
bool SparkWorkers::may_run(const std::string& key) const {
  try {
    return may_work(spec_of(key));
  } catch (const std::exception&) {
    return true;  // nobody can say; once its directory is gone, it ends for that
  }
}

SparkWorkerSpec SparkWorkers::spec_of(const std::string& key) const {
  // For "abc:draft:d1" the mark is found at 3 and is 7 long, which gives the id "abc" and the
  // draft "d1". The spec comes from the store as it is now, so its permissions are the present
  // ones.
  const std::size_t draft = key.find(kDraft);
  if (draft == key.npos) return worker_spec(store_, store_.load(key), std::nullopt);
  return draft_worker_spec(store_, key.substr(0, draft), key.substr(draft + kDraft.size()),
                           std::nullopt);
}

fs::path SparkWorkers::host_script() const {
  if (auto shipped = shipped_host_script()) return *std::move(shipped);
  const fs::path file = store_.root() / ".runtime" / "worker_host.cjs";
  try {
    fs::create_directories(file.parent_path());
    // Written only when the text differs from the one built in, so a script from another version
    // of the application is replaced, and an equal one isn't touched while workers start from it.
    if (read_file(file) != worker_host_js) replace_file(file, worker_host_js);
  } catch (const std::system_error& error) {
    throw Failure("Failed to materialize Spark worker host script: " + os_error(error.code()));
  }
  return file;
}

}  // namespace brask
