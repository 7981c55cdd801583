/*
 * Receives files in pieces and puts them in their places. An upload with a transferId is read as a
 * WorkspaceUploadRequest, has its target worked out anew for each action, and goes to
 * transfers.verified. One without goes through upload(), which keeps its files in
 * transfers.uploads; download() keeps its own in transfers.downloads and writes to an absolute
 * path that the client names. These two share a course: begin makes a staging file and an id,
 * write appends under the file's lock, finish takes the entry out and publishes, cancel drops it.
 */
#include "workspaces/transfers/transfer_commands.h"

#include <unistd.h>

#include <filesystem>
#include <system_error>
#include <utility>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/files/alike_name.h"
#include "base/files/is_within.h"
#include "base/files/unfinished_path.h"
#include "base/json/path_text.h"
#include "base/json/record_code.h"
#include "base/json/required_text.h"
#include "base/text/or_os_error.h"
#include "base/text/utf8.h"
#include "workspaces/catalog/project.h"
#include "workspaces/catalog/renamed_projects.h"
#include "workspaces/transfers/file_reference.h"
#include "workspaces/transfers/transfer_content.h"

namespace brask {

namespace {

// Just the action, the id and the path are required of every request. What a single action needs
// besides is checked in transfer(), where the message can name it.
struct WorkspaceUploadRequest {
  std::string action;
  std::string transfer_id;
  std::string path;
  std::optional<std::string> session_id;
  std::optional<std::string> workspace_id;
  std::optional<std::string> workspace_path;
  std::optional<std::string> remote_connection_id;
  std::optional<std::uint64_t> total_bytes;
  std::optional<std::string> sha256;
  std::optional<std::string> expected_hash;
  std::optional<std::uint64_t> offset;
  std::optional<std::string> content;

  static void fields(auto& f, auto& it) {
    f("action", it.action, required);
    f("transferId", it.transfer_id, required);
    f("path", it.path, required);
    f("sessionId", it.session_id);
    f("workspaceId", it.workspace_id);
    f("workspacePath", it.workspace_path);
    f("remoteConnectionId", it.remote_connection_id);
    f("totalBytes", it.total_bytes);
    f("sha256", it.sha256);
    f("expectedHash", it.expected_hash);
    f("offset", it.offset);
    f("contentBase64", it.content);
  }
};

namespace fs = std::filesystem;

// Moves the value out, or throws a Failure with the given text when there is none.
template <class T>
T needed(std::optional<T> value, const std::string& otherwise) {
  if (!value) throw Failure(otherwise);
  return *std::move(value);
}

// `params` are what the request was read from.
UploadTarget target_of(const WorkspaceUploadRequest& request, const Json& params,
                       const WorkspaceStore& workspaces, const FileRouting& routing) {
  const auto workspace = named_workspace(workspaces, request.workspace_id, request.workspace_path);
  if (!workspace) throw Failure("Upload requires a known workspace");
  if (workspace->has_remote_identity()) {
    throw Failure("Remote workspace upload requires a remote provider");
  }
  const std::string root = routing.local_root("workspace_file_upload", params);
  if (request.session_id || request.remote_connection_id) {
    throw Failure("This upload needs a session or remote workspace provider");
  }
  const std::string path = normalize_file_reference(request.path);
  // normalize_file_reference() lets this scheme through when the reference begins with it. The
  // trim also catches one with blanks before it.
  if (trim(path).starts_with("marivex://")) {
    throw Failure("Runtime artifact uploads require a runtime URI provider");
  }
  return {"local:" + workspace->id, root, named_on_disk(fs::path(root) / path)};
}

// The target goes along with every action, not just with "begin", so that the id can be held
// against it.
Json transfer(const WorkspaceUploadRequest& request, UploadTransfers& transfers,
              const UploadTarget& target) {
  const std::string &action = request.action, &id = request.transfer_id;
  if (action == "begin") {
    return transfers.begin(
        id, target,
        {.total_bytes = needed(request.total_bytes, "Upload totalBytes is required"),
         .sha256 = needed(request.sha256, "Upload sha256 is required"),
         .expected_hash = request.expected_hash.value_or("")});
  }
  if (action == "append") {
    if (!request.content) throw Failure("Upload contentBase64 is required");
    // Four characters of base64 carry three bytes, so a limit of 300 bytes would allow 400
    // characters. The text is measured before it is decoded, so one that is too long costs no
    // decoding.
    constexpr std::size_t kLargestText = UploadTransfers::kLargestChunk / 3 * 4;
    if (request.content->size() > kLargestText) {
      throw Failure("Upload chunk exceeds the bounded transfer size");
    }
    const auto bytes = needed(from_base64(*request.content), "Invalid upload base64");
    return transfers.append(id, target, needed(request.offset, "Upload offset is required"), bytes);
  }
  if (action == "status") return transfers.status(id, target);
  if (action == "finish") return transfers.finish(id, target);
  if (action == "cancel") return transfers.cancel(id, target);
  throw Failure("Unknown workspace upload action");
}

// Below the root, whatever the path says and wherever links lead. What a link names is written, and
// the link stays.
fs::path place_in(const fs::path& root, const std::string& given) {
  std::string text = given;
  // Makes an absolute path relative: "/a/b" becomes "a/b". When there are just slashes nothing is
  // left, and the next line refuses it.
  text.erase(0, text.find_first_not_of("/\\"));
  if (text.empty()) throw Failure("Relative path must not be empty");
  fs::path relative;
  for (const fs::path& name : fs::path(text)) {
    // Refused wherever it stands, even in "a/../b", which would stay below the root. "a/./b/" is
    // fine and becomes "a/b".
    if (name == "..") throw Failure("Path traversal is not allowed: '" + given + "'");
    if (!name.empty() && name != ".") relative /= name;
  }
  if (relative.empty()) throw Failure("Relative path resolved to empty");
  // Links in the root are resolved as well, since the directories compared with it below are
  // resolved.
  const fs::path top = fs::weakly_canonical(root);
  fs::path place = top / relative;
  // Each round resolves the links in the directory, checks where it lies, and then follows the
  // last name if that is a link. With the root "/w" and a link "/w/a" to "../x/b", the second
  // round finds the directory "/x" and throws.
  for (int links = 0;; ++links) {
    const fs::path directory = fs::weakly_canonical(place.parent_path());
    if (!is_within(directory, top)) throw Failure("Upload is outside its workspace");
    place = directory / place.filename();
    // A name that doesn't exist yet isn't a link either, so a new file ends the loop here.
    if (!fs::is_symlink(fs::symlink_status(place))) return place;
    constexpr int kMostLinks = 40;
    // Forty links are followed and the next one is refused. Without this, links that lead in a
    // ring would keep the loop going forever.
    if (links == kMostLinks) {
      throw std::system_error(std::make_error_code(std::errc::too_many_symbolic_link_levels));
    }
    // A relative target counts from the link's own directory; an absolute one replaces it. Either
    // is checked in the next round.
    place = directory / fs::read_symlink(place);
  }
}

// Both the names of staging files and the search for leftovers use this, so they have to change
// together.
constexpr std::string_view kStaged = ".brask-upload-";

std::string upload_id(const Json& params) {
  return required_text(params, {"uploadId", "upload_id", "id"});
}

// Without proof: whoever finishes last wins.
Json upload(const Json& params, Transfers& transfers, const WorkspaceStore& workspaces,
            const FileRouting& routing) {
  using Uploads = OpenFiles<std::string>;
  // A request that names no action carries the whole file.
  const std::string action = first_text(params, {"action", "operation"}).value_or("single");
  const auto place = [&](const std::string& missing) {
    const auto path = needed(first_path(params, {"relativePath", "relative_path", "path"}),
                             "Missing " + missing + " parameter");
    return or_os_error("Failed to resolve workspace", [&] {
      return named_on_disk(place_in(routing.local_root("workspace_file_upload", params), path));
    });
  };
  // Steps shared by "begin" and "single". The staging file lies in the destination's own
  // directory, since a rename can't go from one file system to another.
  const auto open = [&](const std::string& id, const fs::path& to, const std::string& directory) {
    // Comes before the directories are made, so that a refusal leaves none behind.
    require_projects_around(workspaces, {to});
    or_os_error("Failed to create " + directory, [&] { fs::create_directories(to.parent_path()); });
    remove_leftovers(to.parent_path(), kStaged);
    return or_os_error("Failed to create upload staging file", [&] {
      return std::make_shared<Uploads::OpenFile>(
          to.parent_path() / (std::string(kStaged) + id + ".tmp"), to);
    });
  };
  const auto new_id = [&] {
    // The counter tells ids of this run apart and the hex part adds chance: with the counter at 7
    // the id begins with "upload-7-".
    return "upload-" + std::to_string(transfers.next_upload++) + "-" + new_hex_id();
  };

  if (action == "begin") {
    const fs::path to = place("'relativePath'");
    const std::string id = new_id();
    // open() has to succeed before anything is added, so an id that was never answered isn't kept.
    transfers.uploads.add(id, open(id, to, "upload directory"));
    return {{"uploadId", id},
            {"status", "in_progress"},
            {"bytesWritten", 0},
            {"path", to_utf8(to.native())}};
  }
  if (action == "single") {
    const fs::path to = place("'path' or 'relativePath'");
    // Read before the staging file is made, so that bad content leaves the disk untouched.
    const std::string bytes = read_content_bytes(params);
    // This file isn't put into transfers.uploads, so no other call can reach it. If something
    // throws, its destructor removes the staging file.
    const auto file = open(new_id(), to, "directory");
    const auto received = file->lock();
    // Held in a variable so that it lasts until publish() is over.
    const auto writing = routing.note_writing({to});
    or_os_error("Failed to write uploaded file", [&] {
      received->file->append(bytes);
      received->file->publish();
    });
    return {
        {"status", "completed"}, {"bytesWritten", bytes.size()}, {"path", to_utf8(to.native())}};
  }
  if (action == "write") {
    const std::string id = upload_id(params);
    const std::string bytes = read_content_bytes(params);
    const auto file = transfers.uploads.find(id);
    if (!file) throw Failure("Unknown upload session: '" + id + "'");
    const auto received = file->lock();
    // Another call may have finished or cancelled the upload after find(), while this one waited
    // for the lock.
    if (!received->file) throw Failure("Upload file handle already closed");
    try {
      or_os_error("Failed to write upload chunk", [&] { received->file->append(bytes); });
    } catch (const Failure&) {
      // The client may send the same bytes again. Until they are written, their digest stays here
      // and "finish" refuses the file.
      received->missing.insert(sha256_hex(bytes));
      throw;
    }
    // The digest is worked out just when something is missing, which spares the hashing in the
    // usual case.
    if (!received->missing.empty()) received->missing.erase(sha256_hex(bytes));
    return {{"uploadId", id}, {"status", "in_progress"}, {"bytesWritten", received->file->size()}};
  }
  if (action == "finish") {
    const std::string id = upload_id(params);
    // Taken out first, so that a second "finish" or a late "write" finds nothing. It also means
    // that a "finish" that fails can't be tried again: the upload has to begin anew.
    const auto file = transfers.uploads.take(id);
    if (!file) throw Failure("Unknown upload session: '" + id + "'");
    const auto received = file->lock();
    // Declared after the lock, so it closes the file while the lock is still held. Whoever waits
    // for the lock then finds the file empty.
    const Uploads::Received::Closing closing{*received};
    if (!received->missing.empty()) {
      throw Failure("Failed to finalize uploaded file: a part of it could not be written");
    }
    const auto writing = routing.note_writing({received->file->destination()});
    or_os_error("Failed to finalize uploaded file", [&] { received->file->publish(); });
    // The answer is built before Closing runs, so the file can still be asked for its size and
    // destination.
    return {{"uploadId", id},
            {"status", "completed"},
            {"bytesWritten", received->file->size()},
            {"path", to_utf8(received->file->destination().native())}};
  }
  if (action == "cancel") {
    const std::string id = upload_id(params);
    // An id that nobody knows is answered in the same way, so cancelling twice does no harm.
    transfers.uploads.cancel(id);
    return {{"uploadId", id}, {"status", "cancelled"}};
  }
  throw Failure("Unknown upload action or missing transferId");
}

Json download(const Json& params, Transfers& transfers, const WorkspaceStore& workspaces,
              const FileRouting& routing) {
  using Downloads = OpenFiles<std::uint32_t>;
  const std::string action = required_text(params, {"action"});
  if (action == "begin") {
    const fs::path to = required_text(params, {"destination"});
    if (!to.is_absolute()) throw Failure("Download destination must be an absolute path");
    // "/" is absolute but names no file, and is refused here.
    if (!to.has_relative_path()) throw Failure("Missing destination parent directory");
    require_projects_around(workspaces, {to});
    const std::uint32_t id = transfers.next_download++;
    or_os_error("Failed to prepare destination directory",
                [&] { fs::create_directories(to.parent_path()); });
    // The process and the counter make the name: process 12 and id 3 give
    // ".brask-download-12-3.tmp".
    const std::string name =
        ".brask-download-" + std::to_string(::getpid()) + "-" + std::to_string(id) + ".tmp";
    transfers.downloads.add(id, or_os_error("Failed to create download staging file", [&] {
                              return std::make_shared<Downloads::OpenFile>(to.parent_path() / name,
                                                                           to);
                            }));
    return {{"id", id}};
  }
  // Checked before the id, so that an unknown action is told as such even when the id is missing
  // too.
  if (action != "write" && action != "finish" && action != "cancel") {
    throw Failure("Unsupported local_file_download action: '" + action + "'");
  }
  const auto number = params["id"].natural();
  // A larger number would wrap in the cast below: 4294967297 would become 1 and reach another
  // download.
  if (!number || *number > UINT32_MAX) throw Failure("Missing 'id' parameter");
  const auto id = static_cast<std::uint32_t>(*number);
  const Json answer{{"id", id}};
  if (action == "cancel") {
    transfers.downloads.cancel(id);
    return answer;
  }
  if (action == "write") {
    // A missing offset counts as 0, which fits just while the file is empty.
    const std::uint64_t offset = params["offset"].natural().value_or(0);
    const std::string bytes = read_content_bytes(params);
    const auto file = transfers.downloads.find(id);
    if (!file) throw Failure("Download already closed or not found");
    const auto received = file->lock();
    if (!received->file) throw Failure("Download file handle already closed");
    // Pieces must come in order without gaps. After 10 bytes the next offset has to be 10; a piece
    // sent twice or one left out is refused, and the file stays as it was.
    if (offset != received->file->size()) throw Failure("Download offset mismatch");
    or_os_error("Failed to write download chunk", [&] { received->file->append(bytes); });
    return answer;
  }
  const auto size = params["size"].natural();
  // Comes before take(), so a call that forgot the size leaves the download open. A wrong size is
  // noticed after it, and ends the download.
  if (!size) throw Failure("Missing 'size' parameter");
  const auto file = transfers.downloads.take(id);
  if (!file) throw Failure("Download already closed or not found");
  const auto received = file->lock();
  const Downloads::Received::Closing closing{*received};
  // Closing then drops the file, and its staging file goes with it; the destination isn't touched.
  if (received->file->size() != *size) throw Failure("Incomplete download");
  const auto writing = routing.note_writing({received->file->destination()});
  or_os_error("Failed to persist downloaded file", [&] { received->file->publish(); });
  return answer;
}

}  // namespace

// The handlers keep references to transfers, workspaces and routing, which must therefore outlive
// the router's use of them.
void add_transfer_commands(Router& router, Transfers& transfers, const WorkspaceStore& workspaces,
                           const FileRouting& routing) {
  // The parts of a file go behind each other as they came.
  constexpr Taking kUploads = saves("upload", {"uploadId", "upload_id", "id", "transferId",
                                               "relativePath", "relative_path", "path"});
  router.add("workspace_file_upload", kUploads, [&](Call& call) {
    const Json params = unwrap_file_request(call.raw_params());
    // The presence of transferId alone decides between the two kinds of upload, before the action
    // is looked at.
    if (!params.find("transferId")) return upload(params, transfers, workspaces, routing);
    const auto request =
        Call(params, call.events()).read<WorkspaceUploadRequest>("Invalid upload request");
    return or_os_error("", [&] {
      const UploadTarget target = target_of(request, params, workspaces, routing);
      // "finish" is noted before the transfer starts, and the note lasts until the transfer has
      // returned. The other actions get none.
      const auto writing =
          request.action == "finish" ? routing.note_writing({target.destination}) : nullptr;
      return transfer(request, transfers.verified, target);
    });
  });
  router.add("local_file_download", saves("download", {"id", "destination"}),
             [&](Call& call) { return download(call.params(), transfers, workspaces, routing); });
}

}  // namespace brask
