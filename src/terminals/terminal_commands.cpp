#include "terminals/terminal_commands.h"

#include <string>
#include <string_view>

#include "base/failure.h"
#include "base/json/first_member.h"
#include "terminals/run_once.h"

namespace brask {

namespace {

// Unlike in other requests, white space around it doesn't matter.
std::string session_id(const Call& call) {
  const auto id = trimmed_text(first_member(call.params(), {"sessionId", "session_id", "id"}));
  if (!id) throw Failure("Missing 'sessionId' parameter");
  return *id;
}

std::optional<std::uint64_t> after_offset(const Call& call) {
  for (const char* name : {"afterOffset", "after_offset"}) {
    const Json* value = call.params().find(name);
    if (!value) continue;
    if (!value->is_null() && !value->natural()) {
      throw Failure(std::string("Parameter '") + name + "' must be a non-negative integer");
    }
    return value->natural();
  }
  return std::nullopt;
}

Terminals::Session open_session(const Terminals& terminals, const std::string& id) {
  auto session = terminals.get(id);
  if (session->ended_at() == 0) return session;
  throw session->takes_no_input();
}

Json create(Call& call, Terminals& terminals) {
  const auto request =
      call.read_or_default<CreateSessionRequest>("Invalid terminal_create request");
  return terminals.create(request, call.events())->describe();
}

Json list(Call& call, const Terminals& terminals) {
  const auto workspace = trimmed_text(first_member(call.params(), {"workspaceId", "workspace_id"}));
  JsonArray answer;
  for (const auto& session : terminals.all()) {
    if (!workspace || session->plan().workspace_id == workspace) {
      answer.push_back(session->describe());
    }
  }
  return answer;
}

Json resize(Call& call, const Terminals& terminals) {
  const auto request = call.read<ResizeRequest>("Invalid terminal_resize request");
  if (request.cols == 0 || request.rows == 0) {
    throw Failure("Terminal dimensions cols and rows must be greater than 0");
  }
  terminals.get(request.session_id)->resize({.columns = request.cols, .rows = request.rows});
  return nullptr;
}

Json send_command(Call& call, const Terminals& terminals) {
  const auto request = call.read<SendCommandRequest>("Invalid terminal_send_command request");
  const auto session = open_session(terminals, request.session_id);
  const std::string before = session->directory();  // the shell may be quick
  session->write(request.command.ends_with('\n') ? request.command : request.command + '\n');
  if (session->plan().way) return nullptr;  // to a machine whose directories we don't know
  // Shells that don't tell where they are can be followed all the same, mostly.
  if (const auto directory = maybe_resolve_simple_cd(before, request.command)) {
    session->follow(*directory);
  }
  return nullptr;
}

}  // namespace

constexpr Taking kTypes = types_into("terminal", {"sessionId", "session_id", "id"});

void add_terminal_commands(Router& router, Terminals& terminals) {
  router.add("terminal_get_shells", [](Call&) {
    JsonArray answer;
    for (const FoundShell& it : detect_available_shells()) {
      answer.push_back({{"id", it.id},
                        {"shellType", it.type.wire_name()},
                        {"name", it.type.display_name()},
                        {"path", it.path},
                        {"version", nullptr},
                        {"discoverySource", it.source},
                        {"available", true}});
    }
    return Json(std::move(answer));
  });
  router.add("terminal_create", [&](Call& call) { return create(call, terminals); });
  router.add("terminal_get",
             [&](Call& call) { return terminals.get(session_id(call))->describe(); });
  router.add("terminal_list", [&](Call& call) { return list(call, terminals); });
  router.add("terminal_write", kTypes, [&](Call& call) {
    const auto request = call.read<WriteRequest>("Invalid terminal_write request");
    open_session(terminals, request.session_id)->write(request.data);
    return Json();
  });
  router.add("terminal_resize", kTypes, [&](Call& call) { return resize(call, terminals); });
  router.add("terminal_close", [&](Call& call) {
    terminals.close(call.read<CloseSessionRequest>("Invalid terminal_close request").session_id);
    return Json();
  });
  router.add("terminal_kill", [&](Call& call) {
    terminals.close(session_id(call));
    return Json();
  });
  for (const char* name : {"terminal_signal", "terminal_send_signal"}) {
    router.add(name, [&](Call& call) {
      const auto request = call.read<SignalRequest>("Invalid terminal_signal request");
      terminals.send_signal(request.session_id, request.signal);
      return Json();
    });
  }
  router.add("terminal_interrupt", urgent(), [&](Call& call) {
    terminals.send_signal(session_id(call), "SIGINT");
    return Json();
  });
  // The application says what it has shown. We look at what it has read, which is all that can
  // hold up others.
  for (const char* name : {"terminal_ack", "terminal_acknowledge_data"}) {
    router.add(name, [&](Call& call) {
      terminals.get(call.read<AcknowledgeRequest>("Invalid terminal_ack request").session_id);
      return Json();
    });
  }
  for (const char* name : {"terminal_execute", "terminal_execute_command"}) {
    router.add(name, [&](Call& call) {
      const auto request = call.read<ExecuteCommandRequest>("Invalid terminal_execute request");
      return run_once(request, terminals);
    });
  }
  router.add("terminal_send_command", kTypes,
             [&](Call& call) { return send_command(call, terminals); });
  router.add("terminal_has_shell_integration", [&](Call& call) {
    return Json(terminals.get(session_id(call))->has_shell_integration());
  });
  router.add("terminal_get_history", [&](Call& call) {
    const std::string id = session_id(call);
    const auto after = after_offset(call);
    return terminals.get(id)->history(after);
  });
  router.add("terminal_clear", [&](Call& call) {
    terminals.get(session_id(call))->clear_history();
    return Json();
  });
  router.add("terminal_shutdown_all", [&](Call&) {
    terminals.close_all();
    return Json();
  });
}

}  // namespace brask
