// What the application sends and gets for its terminals.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "base/json/record.h"

namespace brask {

// Nested in CreateSessionRequest, where it may be left out as a whole; once it is given, its root
// path is required and only the connection stays optional.
struct HostTerminalWorkspaceTarget {
  std::string root_path;
  std::optional<std::string> connection_id;

  // Since `it` is deduced, it binds to a const record as well as to one that is being filled, so
  // one list of keys can serve both directions.
  static void fields(auto& f, auto& it) {
    f("rootPath", it.root_path, required, alias("root_path"));
    f("connectionId", it.connection_id, alias("connection_id"));
  }
};

// Nothing is required here, so whoever uses it must handle each member being absent. An absent
// text stays distinct from an empty one.
struct CreateSessionRequest {
  std::optional<std::string> workspace_id;
  std::optional<HostTerminalWorkspaceTarget> host_workspace_target;
  std::optional<std::string> session_id;
  std::optional<std::string> name;
  std::optional<std::string> shell_type;
  std::optional<std::string> shell_id;
  std::optional<std::string> cwd;
  std::optional<std::string> connection_id;
  std::optional<std::map<std::string, std::string>> env;
  // Sixteen bits hold at most 65535 columns or rows.
  std::optional<std::uint16_t> cols;
  std::optional<std::uint16_t> rows;
  std::optional<std::string> source;

  static void fields(auto& f, auto& it) {
    f("workspaceId", it.workspace_id, alias("workspace_id"));
    f("hostWorkspaceTarget", it.host_workspace_target, alias("host_workspace_target"));
    f("sessionId", it.session_id, alias("session_id"));
    f("name", it.name);
    // The short key "shell" belongs to the type, not to the id below.
    f("shellType", it.shell_type, alias("shell_type"), alias("shell"));
    f("shellId", it.shell_id, alias("shell_id"));
    f("cwd", it.cwd, alias("workingDirectory"), alias("working_directory"));
    f("connectionId", it.connection_id, alias("connection_id"));
    f("env", it.env);
    f("cols", it.cols);
    f("rows", it.rows);
    f("source", it.source);
  }
};

// All these name a terminal first.
struct TerminalRequest {
  std::string session_id;

  static void fields(auto& f, auto& it) {
    f("sessionId", it.session_id, required, alias("session_id"), alias("id"));
  }
};

struct WriteRequest : TerminalRequest {
  std::string data;

  static void fields(auto& f, auto& it) {
    // This `fields` hides the one of the base, so without the call the session id would not be
    // listed. The same holds for the other requests that add members.
    TerminalRequest::fields(f, it);
    f("data", it.data, required);
  }
};

struct ResizeRequest : TerminalRequest {
  // The zeros are only starting values, as both keys are required below.
  std::uint16_t cols = 0;
  std::uint16_t rows = 0;

  static void fields(auto& f, auto& it) {
    TerminalRequest::fields(f, it);
    f("cols", it.cols, required);
    f("rows", it.rows, required);
  }
};

// Inherits `fields` unchanged, yet is a type of its own, so that it has its own RecordCode.
struct CloseSessionRequest : TerminalRequest {};

struct SignalRequest : TerminalRequest {
  std::string signal;

  static void fields(auto& f, auto& it) {
    TerminalRequest::fields(f, it);
    f("signal", it.signal, required);
  }
};

struct AcknowledgeRequest : TerminalRequest {
  std::uint64_t char_count = 0;

  static void fields(auto& f, auto& it) {
    TerminalRequest::fields(f, it);
    // Not required, unlike the session id: the count starts at 0.
    f("charCount", it.char_count, alias("char_count"));
  }
};

struct SendCommandRequest : TerminalRequest {
  std::string command;

  static void fields(auto& f, auto& it) {
    TerminalRequest::fields(f, it);
    f("command", it.command, required);
  }
};

// Doesn't derive from TerminalRequest, because the session id may be absent here; only the command
// is required.
struct ExecuteCommandRequest {
  std::optional<std::string> connection_id;
  std::optional<std::string> session_id;
  std::string command;
  std::optional<std::uint64_t> timeout_ms;
  bool prevent_history = false;
  std::optional<std::string> cwd;
  std::optional<std::string> shell_type;
  std::optional<std::string> shell_id;
  std::optional<std::map<std::string, std::string>> env;

  static void fields(auto& f, auto& it) {
    f("connectionId", it.connection_id, alias("connection_id"));
    // Repeats the key and aliases of TerminalRequest, so a change there has to be made here too.
    f("sessionId", it.session_id, alias("session_id"), alias("id"));
    f("command", it.command, required);
    f("timeoutMs", it.timeout_ms, alias("timeout_ms"));
    // A plain bool that starts as false, so a missing key can't be told from an explicit false, as
    // it can with the optional members.
    f("preventHistory", it.prevent_history, alias("prevent_history"));
    f("cwd", it.cwd, alias("working_directory"));
    f("shellType", it.shell_type, alias("shell_type"), alias("shell"));
    f("shellId", it.shell_id, alias("shell_id"));
    f("env", it.env);
  }
};

}  // namespace brask
