/*
 * Registers the explorer's further commands at the router. Those added through the local helper
 * get their path from the routing first and hand it, with the parameters, to a function that
 * answers in Json. The archive and LaTeX commands also tell the routing that they write beside
 * that path, and hold on to the note while they work. The workspace scan asks for a root instead
 * of a path, and the source control answer needs neither. Faults leave as Failure with a text for
 * the caller.
 */
#include <chrono>
#include <system_error>
#include <utility>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/json/as_list.h"
#include "base/json/path_text.h"
#include "base/json/texts_in.h"
#include "base/process/run.h"
#include "base/process/tools.h"
#include "base/text/byte_order_mark.h"
#include "base/text/fill_in.h"
#include "base/text/line_ends.h"
#include "base/text/os_error.h"
#include "base/text/percent_encoded.h"
#include "base/text/utf8.h"
#include "workspaces/catalog/workspace_store.h"
#include "workspaces/commands.h"
#include "workspaces/files/archive.h"
#include "workspaces/files/compile_latex.h"
#include "workspaces/files/file_commands.h"
#include "workspaces/files/file_routing.h"
#include "workspaces/files/list_directory.h"
#include "workspaces/files/save_file.h"
#include "workspaces/files/workspace_statistics.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

const MemberNames kPath = {"path", "filePath", "file_path"};

// The same for a text whatever its line ends are, with a byte order mark or without.
std::string editor_sync_hash(std::string_view bytes) {
  // The mark goes first, then the line ends become line feeds: "a\r\nb" behind a mark and a plain
  // "a\nb" both hash as "a\nb".
  return sha256_hex(with_line_feeds(without_byte_order_mark(bytes)));
}

Json sync_hash(const fs::path& path, const Json& params) {
  std::optional<std::string> bytes;
  // Stands for the case that nothing was read and nothing was thrown either. A Failure from the
  // read puts its own text in its place.
  std::string fault = os_error(std::make_error_code(std::errc::no_such_file_or_directory));
  try {
    bytes = read_regular_file(path);
  } catch (const Failure& failure) {
    fault = failure.what();
  }
  if (!bytes) throw Failure(fill_in("Failed to read file '{}': {}", path.string(), fault));
  // The path is taken from the request again, not from the one that was resolved, so the caller
  // can match the answer to its question.
  return {{"path", first_path(params, kPath)}, {"hash", editor_sync_hash(*bytes)}};
}

// Shows where a path lies, in the file manager.
Json reveal(const fs::path& path) {
  std::error_code error;
  // With an error code, status doesn't throw. It follows links, so a link whose target is gone
  // counts as missing.
  if (!fs::exists(fs::status(path, error))) {
    throw Failure(fill_in("Path does not exist: '{}'", path.string()));
  }
  // Not every desktop has the first, and on some it means something else.
  const std::pair<const char*, std::vector<std::string>> ways[] = {
      {"open", {"-R", path}},
      {"dbus-send",
       {"--session", "--dest=org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
        "org.freedesktop.FileManager1.ShowItems", "array:string:" + file_url(path), "string:"}}};
  // Tells a program that ran without success from one that couldn't even be started. In both cases
  // the next way is tried.
  bool was_started = false;
  for (const auto& [program, arguments] : ways) {
    try {
      // When find_tool has no place for the program, its bare name is tried.
      const fs::path file = find_tool(program).value_or(program);
      const Output output = run(tool(file, arguments), {.time = std::chrono::seconds(10)});
      if (output.status.success()) return nullptr;
      was_started = true;
    } catch (const TimedOut&) {
      return nullptr;  // it shows the path, or says itself why it can't
    } catch (const std::system_error& failure) {
      error = failure.code();
    }
  }
  // Reached when no way succeeded. It is a failure only if neither program could be started, and
  // then the text is that of the last error. A program that ran and reported failure still leads
  // to the plain null answer.
  if (!was_started) throw Failure("Failed to launch Finder: " + os_error(error));
  return nullptr;
}

Json list_files(const fs::path& directory, const Json& params) {
  return as_list(list_directory_files(directory, texts_in(params["extensions"])));
}

// The record of the workspace, with what it consists of now. Nothing is saved.
Json scan_workspace(const fs::path& root, const Json& params, const WorkspaceStore& workspaces) {
  const WorkspaceStatistics found = scan_workspace_statistics(root);
  const auto id = first_text(params, {"workspaceId", "workspace_id"});
  // An ID decides alone: when the store doesn't know it, the path isn't tried as well.
  auto record = id ? workspaces.find_workspace_any(*id)
                   : workspaces.find_workspace_by_path(to_utf8(root.native()));
  if (!record) {
    // An unknown workspace gets a record just for this answer. Without an ID in the request each
    // scan makes up a new one.
    record = WorkspaceInfoDto{.id = id.value_or("ws-scan-" + new_hex_id()),
                              .name = to_utf8(root.filename().native()),
                              .root_path = to_utf8(root.native()),
                              .workspace_type = "singleProject",
                              .status = "Active",
                              .opened_at = std::string(*found.counts["lastUpdated"].text()),
                              .metadata = JsonObject()};
    // A root such as "/" has no last name, so the whole path has to serve.
    if (record->name.empty()) record->name = record->root_path;
  }
  record->languages = found.languages;
  record->statistics = found.counts;
  // Relies on the statistics holding a text under "lastUpdated"; it is dereferenced without a
  // check, here and above.
  record->last_accessed = *found.counts["lastUpdated"].text();
  return to_json(*record);
}

// Sources outside of workspaces are a matter of hosts that have them.
Json source_control_snapshot() {
  // A fixed answer, so that a caller learns from the status and the capabilities what it can't do,
  // instead of running into an error.
  return {{"schemaVersion", 1},
          {"status", "unsupported"},
          {"code", "host_capability_unavailable"},
          {"detail", "This host does not include the external source service"},
          {"retryable", false},
          {"supportedCommands", JsonArray()},
          {"hostCapabilities",
           {{"canRefresh", false},
            {"canMutatePolicy", false},
            {"canManageSources", false},
            {"canApproveRuntime", false},
            {"canExecuteExternalAssets", false},
            {"canSetSafeMode", false},
            {"canRevealSourceLocation", false}}}};
}

}  // namespace

// The handlers keep references to the routing and the store, so both have to live as long as the
// router may call them.
void add_explorer_commands(Router& router, const FileRouting& routing,
                           const WorkspaceStore& workspaces) {
  using Command = std::function<Json(const fs::path& path, const Json& params)>;
  const auto add = [&](const char* name, MemberNames names, Command command) {
    // The name list and the command are copied into the handler, because the parameters of this
    // helper are gone when a call comes in.
    router.add(name, [&routing, name, names, command](Call& call) {
      return command(routing.local_path(name, call.params(), names), call.params());
    });
  };
  static const MemberNames kOnlyPath = {"path"};
  static const MemberNames kSource = {"filePath", "file_path", "path"};
  add("explorer_get_children_paginated", kOnlyPath, directory_page);
  add("list_directory_files", kOnlyPath, list_files);
  add("get_file_editor_sync_hash", kPath, sync_hash);
  add("reveal_in_explorer", kPath, [](const fs::path& path, const Json&) { return reveal(path); });
  const auto beside = [&](const fs::path& path) {
    // What is written appears next to the path, so its parent directory is the one to be noted.
    return routing.note_writing({path.parent_path()});
  };
  add("compress_path", kOnlyPath, [beside](const fs::path& path, const Json&) {
    // Has to stay a local variable: it lives until the answer is built, and so through all of the
    // work.
    const auto writing = beside(path);
    return to_utf8(compress_path(path).native());
  });
  add("decompress_path", kOnlyPath, [beside](const fs::path& path, const Json&) {
    const auto writing = beside(path);
    return to_utf8(decompress_path(path).native());
  });
  add("compile_workspace_latex", kSource, [beside](const fs::path& path, const Json& params) {
    const auto writing = beside(path);
    // Without an engine in the request, pdflatex is used.
    return compile_latex(path, trimmed_text(params["engine"]).value_or("pdflatex"));
  });
  router.add("get_external_source_control_snapshot",
             [](Call&) { return source_control_snapshot(); });
  router.add("scan_workspace_info", [&](Call& call) {
    const auto root = routing.local_root("scan_workspace_info", call.params(),
                                         {"workspacePath", "workspace_path", "path"});
    return scan_workspace(root, call.params(), workspaces);
  });
}

}  // namespace brask
