#include "remote/dispatch/dispatch_commands.h"

#include "base/crypto/random.h"
#include "base/files/confined.h"
#include "base/json/first_member.h"
#include "base/json/text_of.h"
#include "base/or_say.h"
#include "base/text/trim.h"
#include "remote/dispatch/dispatch_rules.h"
#include "remote/dispatch/dispatch_targets.h"
#include "remote/dispatch/model_sync.h"

namespace brask {

namespace {

struct Dispatch : DispatchPlaces {
  explicit Dispatch(const DispatchPlaces& places) : DispatchPlaces(places) {}

  KeyedMutex<std::string> submitting;  // by job
  DispatchJobFiles files;
};

std::string job_id_of(const Call& call) { return call.deciding_text("jobId", "job_id"); }

Json submit(Call& call, Dispatch& it) {
  auto request = call.read<DispatchSubmitRequest>();
  request.job_id = std::string(trim(request.job_id));
  if (request.job_id.empty()) throw Failure("Missing 'jobId' parameter");
  if (is_blank(request.session_id)) throw Failure("Missing 'sessionId' parameter");
  const auto turn = it.submitting.lock(request.job_id);
  const auto known = it.jobs.find(request.job_id);
  if (known && (known->session_id != request.session_id ||
                !is_same_machine(known->target, request.target))) {
    throw Failure("Dispatch jobId already belongs to another session or target; use a new jobId");
  }
  if (!request.target.is_local()) return it.remote.submit(it.local.with_source(request));
  if (it.jobs.is_prepared(request.job_id)) {
    throw Failure(
        "Dispatch jobId is reserved for a remote submission; retry on the original target or use a "
        "new jobId");
  }
  return it.local.submit(request);
}

// Nobody has confirmed such a job yet, if there is one at all.
Json give_up(const Call& call, Dispatch& it, const std::string& job_id) {
  const auto turn = it.submitting.try_lock(job_id);
  if (!turn) return {{"cancelled", false}};
  return it.remote.give_up(job_id, call.params());
}

Json status(const Call& call, Dispatch& it, const DispatchJob& job) {
  return it.local.status(job, call.params()["cursor"].natural().value_or(0));
}

// A job on this machine works in the user's own checkout, so there is never anything to fetch.
Json sync_result(const Call&, Dispatch&, const DispatchJob& job) {
  const std::string commit = job.base_commit.value_or("HEAD");
  return {{"changed", false},
          {"branch", job.branch.value_or("dispatch/" + job.job_id)},
          {"baseCommit", commit},
          {"headCommit", commit},
          {"commitCount", 0},
          {"changes", JsonArray()},
          {"truncatedChanges", false},
          {"baselineWorktreePath", job.baseline_worktree_path},
          {"syncedHeadCommit", job.synced_head_commit}};
}

Json answer(const Call& call, Dispatch& it, const DispatchJob& job) {
  const std::string request = call.deciding_text("requestId", "request_id");
  const std::string reply = call.filled_text("reply");
  return it.local.answer(job, request, reply, call.optional_text("feedback"));
}

Json append(const Call& call, Dispatch& it, const DispatchJob& job) {
  const std::string content = call.filled_text("content");
  const auto id = deciding_text(call.params(), {"messageId", "message_id"});
  return it.local.append(job, id ? std::string(*id) : new_uuid(),
                         {.text = content, .images = extract_image_parts(call.params())});
}

Json continue_job(const Call& call, Dispatch& it, const DispatchJob& job) {
  const auto optional = [&](MemberNames names) { return text_of(call.params(), names); };
  const std::string turn = call.deciding_text("turnId", "turn_id");
  return it.local.continue_job(
      job, {.id = turn,
            .prompt = call.filled_text("prompt"),
            .model = optional({"model"}),
            .reasoning_preset = optional({"reasoningPreset", "reasoning_preset"}),
            .approval_policy = optional({"approvalPolicy", "approval_policy"})});
}

Json usage_report(Dispatch& it, const DispatchJob& job) {
  std::uint64_t input = 0, output = 0, total = 0;
  const auto records = it.usage.records();
  for (const UsageEntry* entry : records->all()) {
    if (entry->origin().session_id != job.session_id) continue;
    input += entry->input_tokens;
    output += entry->output_tokens;
    total += entry->total_tokens;
  }
  return {{"kind", "usageReport"},
          {"report",
           {{"totalTokens", total},
            {"promptTokens", input},
            {"completionTokens", output},
            {"turns", it.local.count_turns(job)}}}};
}

bool is_about_file(std::string_view kind) { return kind == "readFile" || kind == "readFileChunk"; }

Json query(const Call& call, Dispatch& it, const DispatchJob& job) {
  constexpr std::uint64_t kUsualPart = 64 << 10;
  const std::string kind = call.filled_text("kind");
  if (kind == "usageReport") return usage_report(it, job);
  if (!is_about_file(kind)) throw Failure("Unsupported dispatch query kind: '" + kind + "'");
  const std::string path = call.deciding_text("filePath", "file_path");
  const auto files = it.local.workspace_of(job);
  if (kind == "readFile") return it.files.read(job, *files, path);
  const Json& part = call.params()["fileChunk"];
  return it.files.read_part(job, *files, path, part["offset"].natural().value_or(0),
                            part["limit"].natural().value_or(kUsualPart));
}

// Refuses what no machine may be asked.
void check_query(const Call& call) {
  if (is_about_file(call.filled_text("kind"))) {
    confined::validate_relative(call.deciding_text("filePath", "file_path"));
  }
}

DispatchTarget target_of(const Call& call) {
  const Json* const target = call.params().find("target");
  if (!target) throw Failure("Missing 'target' parameter");
  return or_say("Invalid dispatch target", [&] { return from_json<DispatchTarget>(*target); });
}

}  // namespace

constexpr Taking kSavesTranscript = saves("job transcript", {"jobId", "job_id"});

constexpr Taking kTellsJob = tells("job", {"jobId", "job_id"});

void add_dispatch_commands(Router& router, const DispatchPlaces& places) {
  const auto it = std::make_shared<Dispatch>(places);
  router.add("dispatch_submit", [it](Call& call) { return submit(call, *it); });

  // What is done about a job where it runs.
  const auto add = [&](const std::string& name, auto here, const Taking& taking = {}) {
    // As other machines know it.
    const std::string method = name.substr(std::string_view("dispatch_").size());
    router.add(name, taking, [it, method, here](Call& call) -> Json {
      const std::string id = job_id_of(call);
      if (method == "query") check_query(call);
      const auto job = it->jobs.find(id);
      if (!job && method == "cancel") return give_up(call, *it, id);
      if (!job) {
        throw Failure("Dispatch job '" + id +
                      "' not found; confirm the submission before retrying");
      }
      return job->target.is_local() ? here(call, *it, *job)
                                    : it->remote.forward(*job, method, call.params());
    });
  };
  add("dispatch_status", status);
  add(
      "dispatch_cancel",
      [](const Call&, Dispatch& all, const DispatchJob& job) { return all.local.cancel(job); },
      urgent());
  add("dispatch_sync_result", sync_result);
  add("dispatch_answer", answer);
  add("dispatch_append", append, kTellsJob);
  add("dispatch_continue", continue_job, kTellsJob);
  add("dispatch_query", query);

  router.add("dispatch_list_jobs", [it](Call&) { return it->jobs.list(); });
  router.add("dispatch_load_transcript",
             [it](Call& call) { return it->jobs.transcript(job_id_of(call)); });
  router.add("dispatch_save_transcript", kSavesTranscript, [it](Call& call) {
    return Json(it->jobs.save_transcript(job_id_of(call), call.params()["transcript"]));
  });
  router.add("dispatch_list_targets", [it](Call& call) {
    const bool ssh_only = first_member(call.params(), {"sshOnly", "ssh_only"}) == true;
    return list_dispatch_targets(it->ssh, it->relay, ssh_only);
  });
  router.add("dispatch_probe_target", [it](Call& call) {
    return probe_dispatch_target(target_of(call), it->ssh, it->relay);
  });
  router.add("dispatch_sync_model_config", [it](Call& call) {
    sync_models(it->relay.host().config, it->ssh,
                call.deciding_text("connectionId", "connection_id"));
    return Json();
  });
}

}  // namespace brask
