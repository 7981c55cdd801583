/*
 * Answers requests about local files: listing, reading, saving, creating, renaming, copying,
 * pasting and deleting. `add_file_commands` binds the names of commands to handlers, which take
 * the paths out of the request, do the work through helpers and answer with JSON or throw
 * `Failure`. Handlers that change the disk first call `routing.note_writing` and keep its result
 * until they return; those that move something then report the old and the new path with
 * `note_renaming`. The handlers run after registration has ended and hold `routing` and
 * `workspaces` by reference, so both must outlive them.
 */
#include "workspaces/files/file_commands.h"

#include <sys/stat.h>

#include <algorithm>
#include <cerrno>

#include "base/json/path_text.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/or_os_error.h"
#include "base/text/os_error.h"
#include "workspaces/catalog/assistants.h"
#include "workspaces/files/copy_tree.h"
#include "workspaces/files/list_directory.h"
#include "workspaces/files/save_file.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// A file's path may stand in either of the first two orders.
const MemberNames kPathNames = {"path", "filePath", "file_path"};
const MemberNames kAnyPath = {"path", "filePath", "file_path", "dirPath", "dir_path"};
const MemberNames kFilePath = {"filePath", "file_path", "path"};
const MemberNames kDirectory = {"path", "dirPath", "dir_path"};
// `rename` goes through this list twice, for the resolved path and for the name as it was typed,
// so both must come from the same member.
const MemberNames kNewPath = {"newPath", "new_path", "to", "destinationPath", "destination_path"};

Json file_content(const Json& request, const EventBus&) {
  const fs::path path = required_local_path(request, kAnyPath, "filePath");
  return read_file_content(path, request["encoding"].text() == "base64");
}

Json create_directory(const Json& request, const FileRouting& routing) {
  const fs::path path = required_local_path(request, kDirectory);
  // Needs a name: a temporary would end with this statement, before the directory is made.
  const auto writing = routing.note_writing({path});
  std::error_code ignored;
  const auto status = fs::status(path, ignored);
  // A directory that is there already passes, also one behind a link, as `status` follows links.
  // `create_directories` then has nothing to do, so asking twice for one directory succeeds twice.
  if (fs::exists(status) && !fs::is_directory(status)) {
    throw Failure(fill_in("Path already exists and is not a directory: '{}'", path.string()));
  }
  or_os_error(fill_in("Failed to create directory '{}'", path.string()),
              [&] { fs::create_directories(path); });
  return nullptr;
}

Json rename(const Json& request, const FileRouting& routing) {
  const fs::path from =
      required_local_path(request, {"oldPath", "old_path", "from", "sourcePath", "source_path"});
  fs::path to = required_local_path(request, kNewPath);
  // Somebody wants the name as his keyboard writes it.
  if (to == from) to.replace_filename(fs::path(*deciding_path(request, kNewPath)).filename());
  const auto writing = routing.note_writing({from, to});
  std::error_code error;
  // `symlink_status` looks at the link itself, so a link that leads nowhere can be renamed too.
  // This comes before the parent directory is ensured, or a wrong source would leave a new empty
  // folder behind.
  if (!fs::exists(fs::symlink_status(from, error))) {
    throw Failure(fill_in("Source path does not exist: '{}'", from.string()));
  }
  ensure_parent_directory(to);
  fs::rename(from, to, error);
  std::error_code ignored;
  // The system can't rename from one file system to another, so the file has to be moved by other
  // means. Whatever has the new name there, be it a link that leads nowhere, turns the move into a
  // "file exists" error.
  if (error == std::errc::cross_device_link) {
    if (fs::exists(fs::symlink_status(to, ignored))) {
      error = std::make_error_code(std::errc::file_exists);
    } else {
      move_to_other_disk(from, to);
      // Otherwise the error of the first attempt would be thrown below although the move has
      // succeeded.
      error.clear();
    }
  }
  if (error) {
    throw Failure(
        fill_in("Failed to rename '{}' to '{}': {}", from.string(), to.string(), os_error(error)));
  }
  // Reached only after success, as the failures above throw. Nobody is told of a move that didn't
  // happen.
  routing.note_renaming(from, to);
  return nullptr;
}

Json copy(const Json& request, const FileRouting& routing) {
  const fs::path from = required_local_path(request, {"sourcePath", "source_path", "from", "src"});
  const fs::path to =
      required_local_path(request, {"destinationPath", "destination_path", "destPath", "dest_path",
                                    "targetPath", "target_path", "to", "dst"});
  const auto writing = routing.note_writing({to});
  std::error_code ignored;
  // A folder goes right to `to`, while for a single file the routing decides which path is
  // written, as it does in `write_file_content`. From here on `place` counts, also for the parent
  // directory below.
  const fs::path place = fs::is_directory(from, ignored) ? to : routing.file_to_write(to);
  copy_path(from, place);
  save_for_good(place.parent_path());
  return nullptr;
}

Json paste(const Json& request, const FileRouting& routing) {
  const auto workspace = deciding_path(request, {"workspacePath", "workspace_path"});
  // Null if the member is missing or is no array. Otherwise it points into `request`, which lives
  // as long as this call.
  const JsonArray* paths = first_member(request, {"sourcePaths", "source_paths"}).array();
  if (!paths) throw Failure("Missing 'sourcePaths' array parameter");
  std::vector<fs::path> sources;
  for (const Json& path : *paths) {
    // The entries are checked before the first file is touched, so one that is no string refuses
    // the whole paste. A source that merely can't be pasted ends up in `failedFiles` instead.
    if (!path.text()) throw Failure("All entries in 'sourcePaths' must be strings");
    sources.push_back(resolve_local_path(*path.text(), workspace));
  }
  const fs::path directory = required_local_path(request, {"targetDirectory", "target_directory"});
  const bool cut = first_boolean(request, {"isCut", "is_cut"}).value_or(false);
  // Cutting takes the sources away from where they are, so they count as written too; copying only
  // reads them.
  std::vector<fs::path> places = {directory};
  if (cut) places.insert(places.end(), sources.begin(), sources.end());
  const auto writing = routing.note_writing(places);
  const PasteResult result = paste_paths(sources, directory, cut);
  // The pairs carry the names that the files really got: `b` pasted where another `b` lies is
  // reported as `b (1)`.
  for (const auto& [from, to] : result.moved) routing.note_renaming(from, to);
  JsonArray failed;
  for (const auto& it : result.failed_files) {
    failed.push_back({{"path", it.path}, {"error", it.error}});
  }
  // Folders count in both numbers: two files and one folder pasted give a `successCount` of 3 and
  // a `directoryCount` of 1.
  return {{"successCount", result.success_count},
          {"directoryCount", result.directory_count},
          {"failedFiles", std::move(failed)}};
}

Json metadata(const Json& request, const EventBus&) {
  const fs::path path = required_local_path(request, kPathNames);
  // `lstat` fills `link` and `stat` fills `target`. Size, time and kind are those of the target,
  // and `link` serves just to tell that there is a link. If it leads nowhere, the second look
  // throws.
  struct stat link, target;
  const auto look = [&](auto look, struct stat& status, const char* failure) {
    if (look(path.c_str(), &status) == 0) return;
    throw Failure(fill_in(failure, path.string(), os_error(errno)));
  };
  look(::lstat, link, "Failed to inspect file '{}': {}");
  look(::stat, target, "Failed to stat file '{}': {}");
  // Milliseconds since 1970: 2 s and 345,678,901 ns give 2345. The 64-bit factor keeps the product
  // from overflowing where seconds have 32 bits. Times before 1970 are answered as 0.
  const std::int64_t modified =
      target.st_mtim.tv_sec * std::int64_t{1000} + target.st_mtim.tv_nsec / 1'000'000;
  // The path goes back as the request spelled it, not as it was resolved.
  return {{"path", deciding_text(request, kPathNames)},
          {"modified", std::max<std::int64_t>(modified, 0)},
          {"size", target.st_size},
          {"isFile", static_cast<bool>(S_ISREG(target.st_mode))},
          {"isDir", static_cast<bool>(S_ISDIR(target.st_mode))},
          {"isSymlink", static_cast<bool>(S_ISLNK(link.st_mode))},
          {"isRemote", false}};
}

Json children(const Json& request, const EventBus&) {
  return to_json(list_directory(required_local_path(request, {"path"})).children);
}

Json page_of_children(const Json& request, const EventBus&) {
  return directory_page(required_local_path(request, {"path"}), request);
}

Json file_tree(const Json& request, const EventBus&) {
  // Once `path` is there, the other names aren't looked at, even if its value turns out to be of
  // no use.
  const fs::path root = request.find("path")
                            ? required_local_path(request, {"path"})
                            : required_local_path(request, {"rootPath", "root_path",
                                                            "workspacePath", "workspace_path"});
  // 8 levels unless told otherwise, and at most 50: a request for 200 gets 50.
  const auto depth = first_natural(request, {"maxDepth", "max_depth"}).value_or(8);
  JsonArray answer;
  answer.push_back(to_json(build_file_tree(root, std::min<std::uint64_t>(depth, 50))));
  return answer;
}

// What was written is safe by now, so nothing here makes the command fail.
void written(WorkspaceStore& workspaces, const fs::path& path, const EventBus& events) {
  try {
    sync_identity_for_file_path(workspaces, path, events);
  } catch (const Failure& failure) {
    log_warning("workspaces", fill_in("Failed to sync assistant identity: path='{}' error={}",
                                      path.string(), failure.what()));
  }
}

}  // namespace

Json directory_page(const fs::path& directory, const Json& request) {
  // One range serves both to cut the listing and to describe the page. With offset 5 and limit 1
  // in a directory of 7 entries, the answer has the sixth entry, a total of 7, and says that there
  // is more.
  const PageRange range = PageRange::of(request);
  return to_json(list_directory(directory, range.offset, range.limit), range);
}

// Each comes after what was saved before in the files and folders that it names, as an editor does
// when it loses the focus.
constexpr Taking kSaves = saves_files({"filePath", "file_path", "path"});
constexpr Taking kSavesDirectory = saves_files({"path", "dirPath", "dir_path"});
// Also before what is saved under the new name afterwards.
constexpr Taking kRenames =
    saves_files({"oldPath", "old_path", "from", "sourcePath", "source_path", "newPath", "new_path",
                 "to", "destinationPath", "destination_path"});
// Has to list the names that `copy` accepts. Under a name that is missing here, a copy wouldn't
// wait for the save before it.
constexpr Taking kCopies =
    after_files({"sourcePath", "source_path", "from", "src", "destinationPath", "destination_path",
                 "destPath", "dest_path", "targetPath", "target_path", "to", "dst"});
constexpr Taking kPastes =
    after_files({"sourcePaths", "source_paths", "targetDirectory", "target_directory"});

void add_file_commands(Router& router, const FileRouting& routing, WorkspaceStore& workspaces) {
  routing.add(router,
              {"list_directory_children", "get_directory_children", "explorer_get_children"},
              children);
  routing.add(router, {"get_directory_children_paginated"}, page_of_children);
  routing.add(router, {"get_file_tree", "explorer_get_file_tree"}, file_tree);

  routing.add(router, {"read_file_content"}, file_content);
  routing.add(router, {"write_file_content"}, kSaves, [&](const Json& request, const auto& events) {
    const fs::path path = routing.file_to_write(required_local_path(request, kFilePath));
    // Empty content is valid and empties the file. Just a missing one, or one that is no string,
    // is refused.
    const auto content = request["content"].text();
    if (!content) throw Failure("Missing 'content' parameter");
    // Three cases: without a hash the file is saved unchecked, an empty hash demands that there is
    // no file yet, and any other must fit the text on disk.
    const auto hash = deciding_text(request, {"expectedHash", "expected_hash"});
    const auto writing = routing.note_writing({path});
    write_file_checked(path, *content, hash ? std::optional(std::string(*hash)) : std::nullopt);
    written(workspaces, path, events);
    return nullptr;
  });
  routing.add(router, {"create_file"}, kSaves, [&](const Json& request, const EventBus& events) {
    const fs::path path = required_local_path(request, kPathNames);
    const auto writing = routing.note_writing({path});
    // Without content the file is made empty. An existing file is replaced only if `overwrite` is
    // the boolean true.
    create_file_with(path, request["content"].text().value_or(""),
                     request["overwrite"].boolean().value_or(false));
    written(workspaces, path, events);
    return nullptr;
  });

  routing.add(router, {"delete_file"}, kSaves, [&](const Json& request, const EventBus&) {
    const fs::path path = required_local_path(request, kPathNames);
    const auto writing = routing.note_writing({path});
    delete_file(path);
    return nullptr;
  });
  routing.add(router, {"delete_directory"}, kSavesDirectory,
              [&](const Json& request, const EventBus&) {
                const fs::path path = required_local_path(request, kDirectory);
                const auto writing = routing.note_writing({path});
                // The string "true" is no boolean and counts as false, so a folder with something
                // in it stays.
                delete_directory(path, request["recursive"].boolean().value_or(false));
                return nullptr;
              });
  // Turns a function that takes the routing into a handler that takes events. `command` is
  // captured by value, as the parameter is gone once `writes` has returned.
  const auto writes = [&](Json (*command)(const Json& request, const FileRouting& routing)) {
    return [&routing, command](const Json& request, const EventBus&) {
      return command(request, routing);
    };
  };
  routing.add(router, {"create_directory"}, kSavesDirectory, writes(create_directory));
  routing.add(router, {"rename_file"}, kRenames, writes(rename));
  routing.add(router, {"copy_file", "export_local_file_to_path"}, kCopies, writes(copy));
  routing.add(router, {"paste_files"}, kPastes, writes(paste));
  routing.add(router, {"get_file_metadata"}, metadata);
  // Follows links, so one that leads nowhere doesn't exist. Errors of the lookup give an answer
  // and no failure, but a request without a path still throws.
  routing.add(router, {"check_file_exists", "check_path_exists"},
              [](const Json& request, const EventBus&) {
                std::error_code ignored;
                return fs::exists(fs::status(required_local_path(request, kPathNames), ignored));
              });
}

}  // namespace brask
