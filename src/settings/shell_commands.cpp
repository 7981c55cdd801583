/*
 * Answers commands about the application's shell: status, main window, menu, tray, notifications
 * and log directories. Nothing here moves a real window: a command checks its request, changes the
 * record if it has one, and emits an event for the application to act on. add_shell_commands()
 * registers them all, and those that remember something share one ShellState, in which status and
 * window have a lock each. The two that only report, get_app_state and get_runtime_logging_info,
 * emit nothing.
 */
#include <cstdlib>
#include <filesystem>
#include <limits>
#include <memory>

#include "base/async/deadline.h"
#include "base/async/guarded.h"
#include "base/json/record_code.h"
#include "base/or_say.h"
#include "base/text/ascii.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "settings/commands.h"
#include "settings/storage_roots.h"

namespace brask {

namespace {

struct AppStatus {
  bool is_initialized = false;
  bool has_error = false;
  std::optional<std::string> error_message;

  static constexpr std::string_view record_name = "AppStatusDto";
  static void fields(auto& f, auto& it) {
    f("isInitialized", it.is_initialized, required);
    f("hasError", it.has_error, required);
    f("errorMessage", it.error_message);
  }
};

enum class WindowAction { get_state, minimize, toggle_maximize, close };
// The texts don't name their enumerators, so they go by position: keep both lists in the same
// order.
constexpr auto words(WindowAction) {
  return std::array{"get_state", "minimize", "toggle_maximize", "close"};
}

// The main window, as our own commands have left it.
struct Window {
  bool fullscreen = false;
  bool maximized = false;
  // Set on entering fullscreen and used up on leaving it, as `maximized` is false in between.
  bool maximized_before_fullscreen = false;
};

struct ShellState {
  // A point in time and no limit: uptime counts from when the commands are registered.
  const Deadline started = Clock::now();
  // Until somebody reports otherwise, the application counts as initialized and without an error.
  Guarded<AppStatus> status{AppStatus{.is_initialized = true}};
  Guarded<Window> window;
};

// Takes a single word or the whole record. Words are trimmed and lowered first, so " Ready "
// becomes initialized without an error; "error" counts as initialized too, with a fixed message.
// An unknown word throws.
AppStatus read_status(const Json& value) {
  if (const auto text = value.text()) {
    const std::string word = to_lower(trim(*text));
    if (word == "error") return {true, true, "Application error"};
    if (word == "ready" || word == "running" || word == "healthy") return {true, false, {}};
    if (word == "initializing") return {false, false, {}};
    throw Failure("Unsupported app status string: '" + word + "'");
  }
  return or_say("Invalid 'status' parameter", [&] { return from_json<AppStatus>(value); });
}

// The result points into the parameters of the call, so don't keep it for longer than the call.
const Json& parameter(const Call& call, const char* name) {
  const Json* value = call.params().find(name);
  if (!value) throw Failure("Missing '" + std::string(name) + "' parameter");
  return *value;
}

Json get_app_state(const ShellState& state, const std::string& version) {
  // Dividing by a duration gives a bare number: 90 seconds are answered as 90000 and 90.
  const Duration up = Clock::now() - state.started;
  return {{"status", to_json(AppStatus(*state.status.lock()))},
          {"version", version},
          {"uptime", up / std::chrono::milliseconds(1)},
          {"uptime_seconds", up / std::chrono::seconds(1)}};
}

Json update_app_status(Call& call, ShellState& state) {
  // Read before anything is stored, so a bad request leaves the old status and emits nothing.
  const AppStatus status = read_status(parameter(call, "status"));
  *state.status.lock() = status;
  // The lock was held only for the statement above, so whoever gets the event may ask for the
  // status.
  call.events().emit("app://status-changed", to_json(status));
  return {};
}

Json toggle_fullscreen(Call& call, ShellState& state) {
  Json answer;
  {
    // Switching and reading share one lock, so the answer tells of this very switch. The block
    // ends before the event goes out.
    const auto window = state.window.lock();
    // A maximized window becomes fullscreen with `maximized` false and the old value noted; the
    // next call makes it maximized again and clears the note. All members not named fall back to
    // false.
    if (window->fullscreen) {
      *window = {.maximized = window->maximized_before_fullscreen};
    } else {
      *window = {.fullscreen = true, .maximized_before_fullscreen = window->maximized};
    }
    answer = {{"isFullscreen", window->fullscreen}, {"isMaximized", window->maximized}};
  }
  call.events().emit("brask://window-toggle-fullscreen", answer);
  return answer;
}

Json control_window(Call& call, ShellState& state) {
  const Json& wanted = parameter(call, "action");
  const auto action = or_say("Invalid startup window control action",
                             [&] { return from_json<WindowAction>(wanted); });
  bool maximized;
  {
    const auto window = state.window.lock();
    // Only this action changes the record. The others, get_state among them, just send their event
    // with the value as it is.
    if (action == WindowAction::toggle_maximize) window->maximized = !window->maximized;
    maximized = window->maximized;
  }
  call.events().emit("brask://startup-window-control",
                     {{"action", to_word(action)}, {"isMaximized", maximized}});
  return {{"isMaximized", maximized}};
}

// The file of a request to show one in the browser.
Json html_file(const Call& call) {
  const std::string name = call.text("path");
  const std::filesystem::path path = name;
  // Only the last extension counts, in any case: "PAGE.HTML" passes, "page.html.txt" doesn't.
  const std::string extension = to_lower(path.extension().string());
  if (extension != ".html" && extension != ".htm") {
    throw Failure("Only HTML files can be opened in the browser");
  }
  std::error_code error;
  // Links are followed, so one that leads to a regular file passes. With `error` given, a failure
  // comes back here and doesn't throw.
  const auto status = std::filesystem::status(path, error);
  if (!std::filesystem::exists(status)) {
    // A missing file may be told by its type alone, with no error set, and the message would then
    // speak of success.
    if (!error) error = std::make_error_code(std::errc::no_such_file_or_directory);
    throw Failure("Failed to read HTML file metadata: " + error.message());
  }
  // A directory can be called "x.html" as well.
  if (!std::filesystem::is_regular_file(status)) throw Failure("HTML path is not a file");
  return {{"path", name}};
}

Json menu_mode(const Call& call) {
  const std::string mode = call.text("mode");
  // Compared as written, unlike the words for the status: "System" is refused.
  if (mode != "renderer" && mode != "system") {
    throw Failure("Unsupported edit menu mode: '" + mode + "'");
  }
  return {{"mode", mode}};
}

Json notification(const Call& call) {
  return {{"title", call.text("title")}, {"body", call.optional_text("body")}};
}

Json unread_count(const Call& call) {
  const auto count = call.value("count").natural();
  if (!count) throw Failure("Missing numeric 'count' parameter");
  // 4294967295 still passes, 4294967296 doesn't.
  if (*count > std::numeric_limits<std::uint32_t>::max()) {
    throw Failure("Tray unread 'count' exceeds u32::MAX");
  }
  return {{"count", *count}};
}

Json transient_geometry(const Call& call) {
  const auto transient = call.value("transient").boolean();
  // This asks whether there is a boolean at all; a false one is passed on.
  if (!transient) throw Failure("Missing boolean 'transient' parameter");
  return {{"transient", *transient}};
}

// For events that need no details: they carry an empty object, whatever the request holds.
Json nothing(const Call&) { return JsonObject(); }

Json logging_info(const std::filesystem::path& logs) {
  const char* own = std::getenv("BRASK_SESSION_LOG_DIR");
  // A variable that is set but empty counts as unset. A directory given there moves the session
  // logs and "webview.log", while "logDir" stays.
  const std::filesystem::path session_logs = own && *own ? own : logs;
  return {{"effectiveLevel", "info"},
          {"level", "info"},
          {"enabled", true},
          {"runtime", "brask-daemon"},
          {"logDir", to_utf8(logs.string())},
          {"sessionLogDir", to_utf8(session_logs.string())},
          {"webviewLogPath", to_utf8((session_logs / "webview.log").string())}};
}

}  // namespace

void add_shell_commands(Router& router, const StorageRoots& roots, const std::string& version) {
  // Each handler that needs the state holds a share of it, so it lives on after this function has
  // returned.
  const auto state = std::make_shared<ShellState>();
  router.add("get_app_state", [=](Call&) { return get_app_state(*state, version); });
  router.add("update_app_status", saves("application"),
             [=](Call& call) { return update_app_status(call, *state); });
  router.add("toggle_main_window_fullscreen",
             [=](Call& call) { return toggle_fullscreen(call, *state); });
  router.add("startup_window_control", [=](Call& call) { return control_window(call, *state); });
  router.add("get_runtime_logging_info",
             [logs = roots.user_root / "logs"](Call&) { return logging_info(logs); });

  // What the application does itself: it gets the checked request as an event.
  const auto pass_on = [&](const char* name, const char* event, Json (*payload)(const Call&)) {
    // The copy keeps the pointer `event` and not its text, so pass string literals, which last as
    // long as the program.
    router.add(name, saves("application"), [=](Call& call) {
      // The payload is made first: if its check throws, no event goes out and the caller gets the
      // failure.
      call.events().emit(event, payload(call));
      return Json();
    });
  };
  pass_on("open_html_file_in_browser", "brask://open-html-file", html_file);
  pass_on("set_macos_edit_menu_mode", "brask://macos-edit-menu-mode", menu_mode);
  pass_on("send_system_notification", "brask://system-notification", notification);
  pass_on("set_tray_unread_count", "brask://tray-unread-count", unread_count);
  pass_on("initialize_tray_after_startup", "brask://tray-initialize", nothing);
  pass_on("set_main_window_transient_geometry", "brask://window-transient-geometry",
          transient_geometry);
  pass_on("minimize_to_tray", "brask://window-minimize-to-tray", nothing);
  pass_on("quit_app", "brask://app-quit", nothing);
}

}  // namespace brask
