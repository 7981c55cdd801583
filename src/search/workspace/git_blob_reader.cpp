#include "search/workspace/git_blob_reader.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <system_error>
#include <utility>

#include "base/process/child.h"
#include "base/text/numbers.h"
#include "search/workspace/git_look.h"

namespace brask::search {

namespace {

// A path with a line break can't be asked for by name, since a line is a request.
std::string object_at(const std::filesystem::path& root, std::string_view commit,
                      std::string_view path) {
  const Output output = git_look(root, {"ls-tree", "-z", "--end-of-options", std::string(commit)},
                                 {std::string(path)});
  // "100644 blob <id><TAB>path"
  const std::string_view facts = std::string_view(output.text).substr(0, output.text.find('\t'));
  return std::string(facts.substr(facts.rfind(' ') + 1));
}

}  // namespace

// One running git. Once anything has failed, its answers are out of step.
class GitBlobReader::Batch {
 public:
  explicit Batch(const std::filesystem::path& root) : git_(command(root)) {}

  bool has_ended() const { return git_.end().try_take().has_value(); }

  void ask(const std::string& object) {
    try {
      write_all(git_.input.get(), object + '\n');
    } catch (const std::system_error&) {
      // Git is gone, and whoever reads the answer finds its end.
    }
  }

  // Without its line feed; nothing at the end.
  std::string read_line() {
    std::string line;
    while (!line.ends_with('\n')) {
      if (!fill()) return "";
      const auto end = unread_.find('\n');
      line += take(end == unread_.npos ? end : end + 1);
    }
    line.pop_back();
    return line;
  }

  // Reads `size` bytes and keeps the first of them.
  std::string read(std::uint64_t size, std::size_t most) {
    std::string bytes;
    bytes.reserve(std::min<std::uint64_t>(size, most));
    while (size > 0) {
      if (!fill()) throw Failure("io error: failed to fill whole buffer");
      const auto part = take(std::min<std::uint64_t>(size, unread_.size()));
      size -= part.size();
      bytes += part.substr(0, most - bytes.size());
    }
    return bytes;
  }

 private:
  static Command command(const std::filesystem::path& root) {
    Command command = git_look_command(root, {"cat-file", "--batch"});
    command.pipe_input = true;
    command.pipe_output = true;
    return command;
  }

  // Waits until there is something unread; false at the end.
  bool fill() {
    if (unread_.empty()) {
      unread_ = {buffer_.data(), read_some(git_.output.get(), buffer_)};
    }
    return !unread_.empty();
  }

  std::string_view take(std::size_t size) {
    const auto taken = unread_.substr(0, size);
    unread_.remove_prefix(taken.size());
    return taken;
  }

  Child git_;
  std::array<char, 64 * 1024> buffer_;
  std::string_view unread_;  // in the buffer
};

GitBlobReader::GitBlobReader(std::filesystem::path root) : root_(std::move(root)) {}

GitBlobReader::~GitBlobReader() = default;

std::string GitBlobReader::read_blob(std::string_view commit, std::string_view path,
                                     std::size_t most) {
  if (path.find('\n') == path.npos) {
    return read(std::string(commit).append(":").append(path), most);
  }
  const std::string object = object_at(root_, commit, path);
  return object.empty() ? "" : read(object, most);
}

std::string GitBlobReader::read(const std::string& object, std::size_t most) {
  const auto kept = git_.lock();
  // It comes back only when all went well.
  auto git = std::exchange(*kept, nullptr);
  if (!git || git->has_ended()) git = std::make_unique<Batch>(root_);

  git->ask(object);
  const std::string header = git->read_line();
  if (header.empty()) {
    throw git_fault("git cat-file batch closed unexpectedly for " + root_.string());
  }
  if (header.ends_with(" missing")) {
    *kept = std::move(git);
    return "";
  }
  // "<id> blob 12"
  const std::size_t size_at = header.rfind(' ') + 1;
  const auto size = parse_number<std::uint64_t>(std::string_view(header).substr(size_at));
  const bool is_blob = size && std::string_view(header).substr(0, size_at).ends_with(" blob ");
  std::string bytes;
  if (size) {
    bytes = git->read(*size, is_blob ? most : 0);
    if (git->read(1, 1) != "\n") throw git_fault("git cat-file batch framing error for " + object);
    *kept = std::move(git);
  }
  if (!is_blob) throw git_fault("unexpected git cat-file response for " + object + ": " + header);
  return bytes;
}

std::uint64_t git_blob_readers() {
  const char* const wanted = std::getenv("QUARRIX_GIT_BLOB_READER_POOL_SIZE");
  const auto size = parse_number<std::uint64_t>(wanted ? wanted : "").value_or(0);
  return size == 0 ? 4 : std::min<std::uint64_t>(size, 16);
}

GitBlobReaderPool::GitBlobReaderPool(const std::filesystem::path& root) {
  for (auto left = git_blob_readers(); left > 0; --left) readers_.emplace_back(root);
}

}  // namespace brask::search
