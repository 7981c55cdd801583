// The families of tools: one for each service that agents may use. What a family is made of has to
// outlive it. Copies of a family share what it knows.
#pragma once

#include "desktop/browsers/fingerprint_browsers.h"
#include "memory/memory_engine.h"
#include "models/catalog/model_catalog.h"
#include "orchestration/server_tool.h"
#include "sessions/store/session_store.h"
#include "work/chief/chief_desk.h"
#include "work/items/item_ledger.h"
#include "work/jobs/background_jobs.h"
#include "work/jobs/job_calls.h"
#include "work/workers/workers.h"

namespace brask {

// Workers that an agent's workspace has to do with: those that were started from there, that its
// assistant leads, or that work there.
ToolFamily worker_family(const WorkspaceStore& workspaces, Workers& workers, ChiefStore& chief);
// The items of the workspace. No tool speaks for the user.
ToolFamily item_family(const ItemLedger& items, const EventBus& events);
// Begins new chats.
ToolFamily chat_family(SessionStore& sessions, const EventBus& events);
// Posts, by which agents also take resources for themselves until the daemon ends.
ToolFamily board_family();
ToolFamily memory_family(const WorkspaceStore& workspaces, MemoryEngine& memory);
// The Chief and his missions; and one more tool, for a quick look at both.
ToolFamily chief_family(const ChiefDesk& desk);
ToolFamily chief_glance_family(const ChiefDesk& desk);
// An agent stops only the jobs of his session and of where he may work, and has only sessions there
// prompted, and none with a service that isn't to hear what he says. The other jobs he can look at.
ToolFamily job_family(SessionStore& sessions, const DaemonModelCatalog& models,
                      BackgroundJobs& jobs);
// What the agent of a session may do with background jobs, by the same limits. `root` is the
// directory of its workspace, without links.
JobCaller job_caller(SessionStore& sessions, const DaemonModelCatalog& models,
                     const std::filesystem::path& root, const std::string& session);
ToolFamily browser_family(FingerprintBrowsers& browsers);

// What Sparks offer to agents. Both may throw Failure.
struct SparkAccess {
  std::function<Json(const std::optional<std::string>& spark)> list;
  struct Call {
    std::string spark;
    std::string tool;
    Json params;
    bool wakes = true;
    std::optional<std::uint64_t> timeout_ms;
  };
  std::function<Json(const Call&)> call;
};
ToolFamily spark_family(SparkAccess sparks);

}  // namespace brask
