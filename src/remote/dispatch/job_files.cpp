#include "remote/dispatch/job_files.h"

#include <fcntl.h>
#include <unistd.h>

#include <filesystem>

#include "base/crypto/encoding.h"
#include "base/files/confined.h"
#include "base/files/file_digest.h"
#include "base/text/utf8.h"
#include "workspaces/files/save_file.h"

namespace brask {

namespace {

Descriptor open_in_workspace(const DispatchJob& job, const std::string& path) {
  try {
    return confined::Directory::open(job.workspace_path).entry(path).open_regular_file(O_RDONLY);
  } catch (const std::exception& error) {
    throw Failure(std::string("Task resource unavailable: ") + error.what());
  }
}

// The open file, whatever has its path by now.
std::string path_of(const Descriptor& file) {
  return "/proc/self/fd/" + std::to_string(file.get());
}

Json about(const DispatchJob& job, const char* kind, const std::string& path) {
  return {{"kind", kind}, {"jobId", job.job_id}, {"sessionId", job.session_id}, {"filePath", path}};
}

}  // namespace

Json JobFiles::read(const DispatchJob& job, const std::string& path) const {
  const Descriptor file = open_in_workspace(job, path);
  const std::string text = read_regular_file(path_of(file)).value_or("");
  if (!is_utf8(text)) throw Failure("stream did not contain valid UTF-8");
  Json answer = about(job, "readFile", path);
  answer.set("content", text);
  return answer;
}

Json JobFiles::read_part(const DispatchJob& job, const std::string& path, std::uint64_t offset,
                         std::uint64_t limit) const {
  constexpr std::uint64_t kMost = 4 << 20;
  const Descriptor file = open_in_workspace(job, path);
  const std::uint64_t total = std::filesystem::file_size(path_of(file));
  offset = std::min(offset, total);
  std::string part(std::min({limit, kMost, total - offset}), '\0');
  std::size_t size = 0;
  while (size < part.size()) {
    const ssize_t count = ::pread(file.get(), part.data() + size, part.size() - size,
                                  static_cast<off_t>(offset + size));
    if (count < 0) throw std::system_error(errno, std::generic_category());
    if (count == 0) break;  // somebody has made it shorter
    size += static_cast<std::size_t>(count);
  }
  part.resize(size);
  Json answer = about(job, "readFileChunk", path);
  answer.set("name", std::filesystem::path(path).filename().native());
  answer.set("mimeType", "application/octet-stream");
  answer.set("totalSize", total);
  answer.set("offset", offset);
  answer.set("chunkSize", size);
  answer.set("contentBase64", to_base64(part));
  answer.set("revision", digest(job.workspace_path + "/" + path, file.get()));
  return answer;
}

// A large file is asked for part by part, and read as a whole once.
std::string JobFiles::digest(const std::string& path, int file) const {
  const auto stamp = json_file_stamp("/proc/self/fd/" + std::to_string(file));
  if (!stamp) throw Failure("Task resource unavailable: " + path);
  {
    const auto digests = digests_.lock();
    const Known* const known = digests->find(path);
    if (known && known->stamp == *stamp) return known->digest;
  }
  std::string digest = file_digest(file);
  digests_.lock()->put(path, {*stamp, digest});
  return digest;
}

}  // namespace brask
