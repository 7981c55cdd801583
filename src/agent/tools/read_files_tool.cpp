/*
 * Reads the first 4096 bytes of up to eight text files in one call and returns them in the order
 * asked for. The arguments are checked before any file is touched, and a bad one refuses the whole
 * call; after that a failure belongs to its own file and becomes an `error` member beside the
 * texts of the others. A workspace with a directory on this machine is read by parallel tasks
 * through one confined handle, another through its port, file after file. At the end the texts
 * that were read are noted in the context, as whole or partial.
 */
#include <fcntl.h>

#include <array>
#include <cstdint>

#include "agent/tools/builtin_tools.h"
#include "agent/tools/file_mutation.h"
#include "agent/tools/tool_arguments.h"
#include "base/async/task.h"
#include "base/files/confined.h"
#include "base/json/elements.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "models/engine_settings.h"
#include "settings/secret_places.h"

namespace brask {

namespace {

constexpr std::size_t kMostPaths = 8, kMostAtOnce = 4, kMostBytes = 4096;

bool is_valid_path(const std::string& path) {
  // The schema allows 1024 characters, and UTF-8 takes at most 4 bytes for one, so 4096 bytes have
  // room for the longest permitted path.
  if (path.size() > 4096) return false;
  for (const char32_t c : characters_of(path)) {
    // Control characters are those below 0x20 and from 0x7F to 0x9F: a tab (0x09) is refused,
    // while `é` (0xE9) passes.
    if (c < 0x20 || (c >= 0x7F && c < 0xA0)) return false;
  }
  try {
    confined::validate_relative(path);
    return true;
  } catch (const Failure&) {
    return false;
  }
}

// Checks the limits of the schema again, so that a call which breaks them ends with a message
// naming the rule. `refuse` must not return: the code after it dereferences the very values that
// were tested.
std::vector<std::string> paths_of(const Json& arguments) {
  const JsonArray* given = arguments["paths"].array();
  if (!given || given->empty() || given->size() > kMostPaths) {
    refuse("read_files: paths must contain 1–8 workspace-relative paths");
  }
  const auto description = arguments["description"].text();
  // The limit counts characters, not bytes: 160 times `é` is 320 bytes and still passes.
  if (!description || is_blank(*description) || count_characters(*description) > 160) {
    refuse("read_files: provide a short description (up to 160 characters)");
  }
  std::vector<std::string> paths;
  for (const Json& path : *given) {
    if (!path.text()) refuse("read_files: every path must be a string");
    paths.emplace_back(*path.text());
    if (!is_valid_path(paths.back())) {
      refuse("read_files: use relative paths with '/' and no parent or device components");
    }
  }
  return paths;
}

// Without a last character that the limit has cut.
std::string whole_text(std::string_view bytes, bool truncated) {
  // A UTF-8 character has at most 4 bytes, so a cut one leaves at most 3 to drop. With 4095 `x`
  // and an `é`, the first 4096 bytes end in half of the `é`; dropping none fails, dropping one
  // gives the 4095 `x`. A text that wasn't truncated gets one try, so a broken end isn't hidden.
  for (std::size_t cut = 0; cut <= (truncated ? 3u : 0u) && cut <= bytes.size(); ++cut) {
    const std::string_view text = bytes.substr(0, bytes.size() - cut);
    if (is_utf8(text) && text.find('\0') == text.npos) return std::string(text);
  }
  throw Failure("not UTF-8 text");
}

Json read_beginning(const confined::Directory& root, const std::filesystem::path& directory,
                    const std::string& path) {
  try {
    // This comes before opening, so that the contents of such a file never reach the buffer.
    if (SecretPlaces().hold(directory / path)) {
      throw Failure("this file holds keys or passwords, which agents don't get to see");
    }
    const Descriptor file = root.entry(path).open_regular_file(O_RDONLY);
    // The one byte more than is returned tells whether the file goes on: a file of exactly 4096
    // bytes isn't truncated, one of 4097 is.
    std::array<char, kMostBytes + 1> buffer;
    std::size_t size = 0;
    // One read may bring fewer bytes than asked for, so only a count of 0 means the end of the
    // file.
    while (size < buffer.size()) {
      const std::size_t count = read_some(file.get(), std::span(buffer).subspan(size));
      if (count == 0) break;
      size += count;
    }
    const bool truncated = size > kMostBytes;
    const std::string_view bytes(buffer.data(), std::min(size, kMostBytes));
    return {{"path", path}, {"text", whole_text(bytes, truncated)}, {"truncated", truncated}};
  } catch (const confined::Forbidden&) {
    return {{"path", path}, {"error", "not a regular file"}};
  } catch (const std::system_error& error) {
    return {{"path", path}, {"error", error.code().message()}};
  } catch (const Failure& failure) {
    return {{"path", path}, {"error", failure.what()}};
  }
}

// For a directory on this machine. The files share one open root, and their results stand in the
// order of the paths, whichever task ends first.
JsonArray read_all(const std::filesystem::path& directory, const std::vector<std::string>& paths) {
  const auto root = confined::Directory::open(directory);
  // Has its full size from the start, so that a task can fill its own slot without a lock and
  // without the array moving under the others.
  JsonArray files(paths.size());
  TaskGroup<> reading;
  for (std::size_t i = 0; i < paths.size(); ++i) {
    // At the limit one task is joined before the next starts: of eight paths, four start at once
    // and the other four wait here.
    if (reading.size() == kMostAtOnce) wait_for(reading.next()).join();
    // `i` is copied because the loop goes on changing it; the rest is borrowed from this call.
    reading.spawn([&, i] { files[i] = read_beginning(root, directory, paths[i]); });
  }
  while (!reading.empty()) wait_for(reading.next()).join();
  // The tasks had to be joined before this, as they write into `files` and refer to `root`.
  return files;
}

// For a workspace that has no directory here. The window is open to the last possible line, so
// only the size limit ends the reading.
JsonArray read_all(WorkspacePort& workspace, const std::vector<std::string>& paths) {
  JsonArray files;
  for (const std::string& path : paths) {
    try {
      const auto read = workspace.read_lines(path, {.last = UINT64_MAX}, kMostBytes);
      files.push_back({{"path", path}, {"text", read.content}, {"truncated", read.truncated}});
    } catch (const WorkspaceError& error) {
      files.push_back({{"path", path}, {"error", error.detail}});
    }
  }
  return files;
}

// Many small files in one call.
class ReadFilesTool final : public KernelTool {
 public:
  explicit ReadFilesTool(bool deferred) : deferred_(deferred) {}

  std::string name() const override { return "read_files"; }
  std::string description() const override {
    return "Read independent UTF-8 file prefixes in parallel without running Bash. Results stay in "
           "the given order. Use workspace-relative paths; links, directories, and binary files "
           "are not supported. Use bash for ranges or other reads.";
  }
  Json input_schema() const override {
    return parse_json(R"({
      "type": "object",
      "properties": {
        "paths": {"type": "array", "minItems": 1, "maxItems": 8,
                  "items": {"type": "string", "maxLength": 1024}},
        "description": {"type": "string", "minLength": 1, "maxLength": 160,
                        "description": "Briefly explain what you are reading and why."}
      },
      "required": ["paths", "description"],
      "additionalProperties": false
    })");
  }
  bool is_deferred() const override { return deferred_; }
  bool concurrency_safe(const Json&, const EngineSettings&) const override { return true; }
  std::vector<std::string> paths_read(const Json& arguments) const override {
    std::vector<std::string> paths;
    if (const JsonArray* given = arguments["paths"].array()) {
      // Refuses nothing, unlike `paths_of`: a value that is no string counts as an empty path.
      for (const Json& path : *given) paths.emplace_back(path.text().value_or(""));
    }
    return paths;
  }
  std::string display_description(const Json& arguments) const override {
    return trimmed_text(arguments["description"]).value_or("read_files");
  }

  ToolOutput execute(const Json& arguments, const ToolCtx& context) const override {
    const auto paths = paths_of(arguments);
    const auto directory = context.workspace.root().here();
    Json document;
    try {
      // `canonical` throws when the directory is gone, and then the whole answer is one error
      // instead of a list of files.
      document = {{"files", directory ? read_all(std::filesystem::canonical(*directory), paths)
                                      : read_all(context.workspace, paths)}};
    } catch (const std::filesystem::filesystem_error&) {
      document = {{"error", "Cannot open the workspace directory"}};
    }
    for (const Json& file : elements(document["files"])) {
      const auto text = file["text"].text();
      const bool is_whole = !file["truncated"].boolean().value_or(false);
      // A file that failed has no text and isn't noted. A truncated one is noted without its text,
      // so that a beginning can't pass for the whole file.
      if (text)
        note_read(context, std::string(*file["path"].text()), is_whole ? text : std::nullopt);
    }
    return {.text = write_json(document), .structured = document};
  }

 private:
  const bool deferred_;
};

}  // namespace

std::shared_ptr<const KernelTool> read_files_tool(bool deferred) {
  return std::make_shared<ReadFilesTool>(deferred);
}

}  // namespace brask
