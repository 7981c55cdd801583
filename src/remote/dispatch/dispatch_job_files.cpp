#include "remote/dispatch/dispatch_job_files.h"

#include <fcntl.h>

#include <filesystem>

#include "base/crypto/encoding.h"
#include "base/crypto/hash.h"
#include "base/files/confined.h"
#include "base/files/file_digest.h"
#include "base/files/is_within.h"
#include "base/files/read_at.h"
#include "base/or_say.h"
#include "base/text/utf8.h"
#include "workspaces/files/save_file.h"

namespace brask {

namespace {

constexpr const char* kUnavailable = "Task resource unavailable";

Descriptor open_here(const std::filesystem::path& workspace, const std::string& path) {
  return or_say(kUnavailable, [&] {
    const auto root = std::filesystem::canonical(workspace);
    return confined::Directory::open(root).entry(path).open_regular_file(O_RDONLY);
  });
}

// Of another machine, which is asked where its links lead.
std::string read_there(WorkspacePort& files, const std::string& path) {
  return or_say(kUnavailable, [&] {
    const std::string root = files.root().text;
    const std::vector<std::string> real = files.real_paths({root, root + "/" + path});
    if (real.size() != 2 || !is_within(real[1], real[0])) {
      throw Failure("It leads out of the workspace");
    }
    return files.read_file(real[1]);
  });
}

// The open file, whatever has its path by now.
std::string path_of(const Descriptor& file) {
  return "/proc/self/fd/" + std::to_string(file.get());
}

Json about(const DispatchJob& job, const char* kind, const std::string& path) {
  return {{"kind", kind}, {"jobId", job.job_id}, {"sessionId", job.session_id}, {"filePath", path}};
}

}  // namespace

Json DispatchJobFiles::read(const DispatchJob& job, WorkspacePort& files,
                            const std::string& path) const {
  const auto here = files.root().here();
  const std::string text = here ? read_regular_file(path_of(open_here(*here, path))).value_or("")
                                : read_there(files, path);
  if (!is_utf8(text)) throw Failure("stream did not contain valid UTF-8");
  Json answer = about(job, "readFile", path);
  answer.set("content", text);
  return answer;
}

Json DispatchJobFiles::read_part(const DispatchJob& job, WorkspacePort& files,
                                 const std::string& path, std::uint64_t offset,
                                 std::uint64_t limit) const {
  constexpr std::uint64_t kMost = 4 << 20;
  const auto answer = [&](std::uint64_t total, const std::string& part, std::string revision) {
    Json answer = about(job, "readFileChunk", path);
    answer.set("name", std::filesystem::path(path).filename().native());
    answer.set("mimeType", "application/octet-stream");
    answer.set("totalSize", total);
    answer.set("offset", std::min(offset, total));
    answer.set("chunkSize", part.size());
    answer.set("contentBase64", to_base64(part));
    answer.set("revision", std::move(revision));
    return answer;
  };
  const auto here = files.root().here();
  if (!here) {
    const std::string name = job.job_id + "/" + path;
    Fetched file = std::exchange(*fetched_.lock(), {});
    // Who asks for what comes behind its end wants to know whether it has grown.
    if (file.name != name || offset == 0 || offset >= file.text.size()) {
      file = {.name = name, .text = read_there(files, path)};
      file.digest = to_hex(sha256(file.text));
    }
    const std::uint64_t total = file.text.size();
    const std::string part = file.text.substr(std::min(offset, total), std::min(limit, kMost));
    Json found = answer(total, part, file.digest);
    if (offset < total && part.size() < total - offset) keep(std::move(file));
    return found;
  }
  const Descriptor file = open_here(*here, path);
  const std::uint64_t total = std::filesystem::file_size(path_of(file));
  offset = std::min(offset, total);
  const std::string part = read_at(file.get(), offset, std::min({limit, kMost, total - offset}));
  return answer(total, part, digest(here->native() + "/" + path, file.get()));
}

void DispatchJobFiles::keep(Fetched file) const {
  *fetched_.lock() = std::move(file);
  const CancelShield outliving_the_caller;
  Task<> forgetting = spawn([this] {
    sleep_for(patience_);
    *fetched_.lock() = {};
  });
  std::swap(*forgetting_.lock(), forgetting);
}

// A large file is asked for part by part, and read as a whole once.
std::string DispatchJobFiles::digest(const std::string& path, int file) const {
  const auto stamp = json_file_stamp("/proc/self/fd/" + std::to_string(file));
  if (!stamp) throw Failure("Task resource unavailable: " + path);
  return digests_.get(path, stamp, [&] { return file_digest(file); });
}

}  // namespace brask
