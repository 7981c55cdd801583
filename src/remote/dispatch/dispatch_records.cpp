#include "remote/dispatch/dispatch_records.h"

#include "base/json/record_code.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"

template struct brask::RecordCode<brask::DispatchTarget>;
template struct brask::RecordCode<brask::DispatchSubmitRequest>;
template struct brask::RecordCode<brask::DispatchJob>;
template struct brask::RecordCode<brask::DispatchJobEventLog>;
template struct brask::RecordCode<brask::PreparedDispatch>;

namespace brask {

DispatchJob DispatchJob::of(const DispatchSubmitRequest& request) {
  constexpr std::size_t kPreview = 160;
  const std::string now = rfc3339_now();
  return {.job_id = request.job_id,
          .target = request.target,
          .session_id = request.session_id,
          .source_workspace_path = request.source_workspace_path,
          .source_workspace_id = request.source_workspace_id,
          .prompt_preview = std::string(first_characters(request.prompt, kPreview)),
          .title = request.title,
          .agent_type = request.agent_type,
          .approval_policy = request.approval_policy,
          .model = request.model,
          .reasoning_preset = request.reasoning_preset,
          .created_at = now,
          .updated_at = now};
}

bool is_final_state(std::string_view state) {
  return state == "succeeded" || state == "failed" || state == "cancelled";
}

}  // namespace brask
