/*
 * Answers two commands, one with plain figures and one with a verdict on each service. Both build
 * a fresh Counts for every call, which walks the session directories and asks the settings and the
 * worker list, so the cost grows with the number of stored sessions. Questions to the file system
 * here go through an error_code, so a failure becomes a zero or a false in the answer and the rest
 * is still told.
 */
#include <algorithm>
#include <filesystem>

#include "daemon/background_work.h"
#include "daemon/commands.h"
#include "sessions/store/session_directories.h"
#include "settings/workspace_directories.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// Opening the listing is the whole test: it fails for a missing path, for a plain file and for a
// directory that may not be read. An empty directory passes.
bool can_be_listed(const fs::path& directory) {
  std::error_code error;
  const fs::directory_iterator listing(directory, error);
  return !error;
}

// Whether there is such a directory, or it could be made.
bool is_usable(const fs::path& directory) {
  std::error_code error;
  if (fs::exists(directory, error)) return can_be_listed(directory);
  // The nearest ancestor that exists decides. For /a/b/c with only /a present, /a/b is passed over
  // and the answer is whether /a is a directory.
  for (fs::path parent = directory.parent_path(); !parent.empty(); parent = parent.parent_path()) {
    if (fs::exists(parent, error)) return fs::is_directory(parent, error);
    // The parent of the root is the root itself, so without this the climb would not end if even
    // the root can't be found. A relative path ends at the empty parent instead.
    if (parent == parent.parent_path()) break;
  }
  return false;
}

// The sessions in a directory: folders with that file.
std::uint64_t count_sessions(const fs::path& directory, const char* file) {
  std::uint64_t count = 0;
  std::error_code error;
  // Looks one level deep. A directory that can't be opened gives 0, and an error on the way to the
  // next entry ends the walk with what was counted so far.
  for (fs::directory_iterator entry(directory, error), end; !error && entry != end;
       entry.increment(error)) {
    // An error of its own, since one in the shared variable would end the loop. An entry that
    // can't be looked into, or is no folder, merely adds 0: a folder with the file, a folder
    // without it and a loose file make 1.
    std::error_code ignored;
    count += fs::is_regular_file(entry->path() / file, ignored);
  }
  return count;
}

// What both answers count.
struct Counts {
  std::uint64_t configured_models = 0;
  std::uint64_t enabled_models = 0;
  std::uint64_t persisted_sessions = 0;
  std::uint64_t kernel_sessions = 0;
  std::uint64_t active_workers = 0;

  Counts(const Services& services, const BackgroundWork& work) {
    const auto settings = services.config.document();
    // Without a list of models both counts stay 0.
    if (const JsonArray* models = (*settings)["ai"]["models"].array()) {
      configured_models = models->size();
      // Only an explicit false turns a model off. Of three models with true, false and no such
      // member, two count as enabled.
      enabled_models = std::ranges::count_if(
          *models, [](const Json& model) { return model["enabled"].boolean() != false; });
    }
    // These are told apart from the engine's sessions below by the file that marks them, and the
    // two counts are kept separate for the answers.
    for (const fs::path& directory : all_session_directories(services.roots)) {
      persisted_sessions += count_sessions(directory, "metadata.json");
    }
    kernel_sessions =
        count_sessions(services.sessions.engine_sessions().directory, "session.jsonl");
    // An interrupted worker may still be in this list, but it doesn't count as active.
    active_workers = std::ranges::count_if(
        work.workers.list({.all = false}),
        [](const WorkerSummaryView& it) { return it.status != "interrupted"; });
  }
};

// The cast cuts off fractions, so 59.9 seconds are told as 59.
std::uint64_t uptime(const Activity& activity) {
  return std::chrono::duration_cast<std::chrono::seconds>(Clock::now() - activity.start).count();
}

Json statistics(const Services& services, const BackgroundWork& work) {
  const Counts counts(services, work);
  const Activity& activity = services.activity;
  // The counters are read one after the other, not as one snapshot. The number of created sessions
  // is the larger of what is stored and what was counted: 3 persisted and 2 kernel sessions with a
  // counter at 4 give 5, and once only one of them is left, the counter's 4.
  return {{"active_btw_requests", services.side_questions.count()},
          {"active_dialog_queues", services.turn_queue.count_sorted()},
          {"active_editor_ai_requests", services.editor_texts.count()},
          {"active_workers", counts.active_workers},
          {"background_commands", work.jobs.running()},
          {"client_refresh_epoch", activity.client_refreshes.load()},
          {"configured_models", counts.configured_models},
          {"enabled_models", counts.enabled_models},
          {"kernel_sessions", counts.kernel_sessions},
          {"messages_processed", activity.messages_processed.load()},
          {"persisted_sessions", counts.persisted_sessions},
          {"sessions_created", std::max(counts.persisted_sessions + counts.kernel_sessions,
                                        activity.sessions_created.load())},
          {"tools_executed", activity.tools_executed.load()},
          {"uptime_seconds", uptime(activity)}};
}

Json health(const Services& services, const BackgroundWork& work) {
  const Counts counts(services, work);
  const fs::path settings = config_path(services.roots);
  std::error_code error;
  const bool settings_exist = fs::exists(settings, error);
  // Those that aren't there yet are as good as readable ones, if they can be written.
  const bool readable = settings_exist ? !services.config.fault() : is_usable(settings);
  // Unlike the session directories, which may still be missing, the user root has to be there
  // already. If it can't be listed, three of the services below fail together.
  const bool files_work = can_be_listed(services.roots.user_root);
  const bool initialized = services.activity.models_in_use;
  // The client for models works once models are in use, or as soon as one is enabled.
  const JsonObject states = {
      {"ai_client", initialized || counts.enabled_models > 0},
      {"config_service", readable},
      {"daemon_rpc", readable && files_work},
      {"filesystem_service", files_work},
      {"workspace_search_service", files_work},
      {"workspace_service", is_usable(services.roots.user_root / "sessions") &&
                                is_usable(projects_root(services.roots)) &&
                                is_usable(services.sessions.engine_sessions().directory)}};
  // Gathers the failed names, parted by commas, and serves as the verdict too: it stays empty
  // exactly when every state is true.
  std::string degraded;
  for (const auto& [name, works] : states) {
    if (works == Json(true)) continue;
    degraded += (degraded.empty() ? "" : ", ") + std::string(std::string_view(name));
  }
  return {{"status", degraded.empty() ? "healthy" : "degraded"},
          {"message", degraded.empty() ? "All services are running normally"
                                       : "Degraded services: " + degraded},
          {"services", states},
          {"uptime_seconds", uptime(services.activity)},
          {"details",
           {{"aiInitialized", initialized},
            {"configuredModels", counts.configured_models},
            {"enabledModels", counts.enabled_models},
            {"configFileExists", settings_exist},
            {"configReadable", readable},
            {"kernelAttached", true},
            {"extensionsAttached", true},
            {"persistedSessions", counts.persisted_sessions},
            {"kernelSessions", counts.kernel_sessions},
            {"activeBtwRequests", services.side_questions.count()},
            {"activeEditorAiRequests", services.editor_texts.count()},
            {"activeDialogQueues", services.turn_queue.count_sorted()},
            {"activeWorkers", counts.active_workers},
            {"backgroundCommands", work.jobs.running()}}}};
}

}  // namespace

void add_health_commands(Router& router, const Services& services, const BackgroundWork& work) {
  router.add("get_statistics", [&](Call&) { return statistics(services, work); });
  router.add("get_health_status", [&](Call&) { return health(services, work); });
}

}  // namespace brask
