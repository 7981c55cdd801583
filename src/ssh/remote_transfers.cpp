/*
 * Copies files within this machine, or between it and another, and keeps a register of transfers
 * so that they can be cancelled by id. A local copy, like a download, fills a staged file that is
 * published last. A remote transfer pipes its bytes through a program held by Transport, once a
 * random mark in its output shows that the script runs. Counter reports progress from the copying
 * loop, and the two entry points add a closing report. RemoteTransfers::run sets the token by
 * which the work under it is cancelled.
 */
#include "ssh/remote_transfers.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <array>
#include <cerrno>
#include <exception>
#include <filesystem>
#include <optional>
#include <vector>

#include "base/async/descriptor.h"
#include "base/async/task.h"
#include "base/crypto/random.h"
#include "base/files/is_within.h"
#include "base/files/replace_file.h"
#include "base/files/unfinished_path.h"
#include "base/text/shell_quote.h"
#include "ssh/remote_files.h"
#include "workspaces/transfers/staged_file.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// Tells it ten times a second at the most.
class Counter {
 public:
  Counter(std::uint64_t total, const TransferProgress& progress)
      : total_(total), progress_(progress) {}

  void add(std::size_t count) {
    moved_ += count;
    if (Clock::now() < next_) return;
    progress_(moved_, total_);
    next_ = after(std::chrono::milliseconds(100));
  }
  std::uint64_t moved() const { return moved_; }

 private:
  const std::uint64_t total_;
  const TransferProgress& progress_;
  std::uint64_t moved_ = 0;
  // Already due, so the first add() reports at once. Later ones may be skipped, which is why the
  // callers report the final count themselves.
  Deadline next_ = Clock::now();
};

void copy(int from, Counter& counter, const auto& put) {
  std::vector<char> buffer(256 * 1024);
  while (const std::size_t count = read_some(from, buffer)) {
    put(std::string_view(buffer.data(), count));
    counter.add(count);
  }
}

struct Source {
  Descriptor file;
  std::uint64_t size = 0;
};

// The kind is checked before opening, because opening a FIFO to read would block until somebody
// writes to it. The size comes from the opened descriptor, since the path may name another file by
// then.
Source open_source(const fs::path& path, const char* other_kind) {
  struct stat status;
  if (::stat(path.c_str(), &status) != 0) {
    throw std::system_error(errno, std::generic_category(), path);
  }
  if (!S_ISREG(status.st_mode)) throw Failure(other_kind);
  Source source{Descriptor(::open(path.c_str(), O_RDONLY | O_CLOEXEC))};
  if (!source.file || ::fstat(source.file.get(), &status) != 0) {
    throw std::system_error(errno, std::generic_category(), path);
  }
  source.size = static_cast<std::uint64_t>(status.st_size);
  return source;
}

// The part lies in the directory of its destination: "notes.txt" has no parent path, so it gets
// "./.brask-transfer-<uuid>.part".
StagedFile stage(const fs::path& destination) {
  const fs::path directory = destination.has_parent_path() ? destination.parent_path() : ".";
  fs::create_directories(directory);
  return {directory / (".brask-transfer-" + new_uuid() + ".part"), destination, kOwnerOnly};
}

std::uint64_t copy_local_file(const fs::path& from, const fs::path& to,
                              const TransferProgress& progress) {
  // Opened before staging, so a missing source fails before any directory is made for the
  // destination.
  const Source source = open_source(from, "Expected a regular file");
  StagedFile staged = stage(to);
  Counter counter(source.size, progress);
  copy(source.file.get(), counter, [&](std::string_view bytes) { staged.append(bytes); });
  throw_if_cancelled();
  staged.publish();
  return counter.moved();
}

// Each file is published by itself and has its own Counter, so progress starts again at zero with
// each one. Files that came before a failing entry are already in place.
std::uint64_t merge_directory(const fs::path& from, const fs::path& to,
                              const TransferProgress& progress) {
  std::uint64_t moved = 0;
  for (const fs::directory_entry& entry : fs::directory_iterator(from)) {
    throw_if_cancelled();
    const fs::path target = to / entry.path().filename();
    // Doesn't follow links, so a link in the source counts as neither directory nor file and is
    // refused below.
    const auto type = entry.symlink_status().type();
    if (type == fs::file_type::directory) {
      if (fs::is_symlink(fs::symlink_status(target))) {
        throw Failure("Refusing to merge a directory through a symlink");
      }
      fs::create_directories(target);
      moved += merge_directory(entry.path(), target, progress);
    } else if (type == fs::file_type::regular) {
      moved += copy_local_file(entry.path(), target, progress);
    } else {
      throw Failure("Directory upload requires regular files and directories");
    }
  }
  return moved;
}

std::uint64_t copy_local_directory(const fs::path& from, const fs::path& to,
                                   const TransferProgress& progress) {
  const fs::path source = fs::canonical(from);
  const fs::path above = to.has_parent_path() ? to.parent_path() : ".";
  fs::create_directories(above);
  // The last component is left unresolved, as it may not exist yet or may be a link. A destination
  // such as "photos/" has an empty filename and is refused.
  const fs::path parent = fs::canonical(above), name = to.filename();
  if (name.empty() || name == "." || name == "..") {
    throw Failure("Invalid directory upload destination");
  }
  const fs::path target = parent / name;
  // Copying /a to /a/b/c would walk into its own output: the parent /a/b is within /a. Copying /a
  // to /a needs the second test, since its parent is / and that is not within /a.
  if (is_within(parent, source) || target == source) {
    throw Failure("Cannot upload a directory into itself");
  }
  // A link to a directory is not taken for one here, so it ends at the refusal below instead of
  // being merged into.
  const auto status = fs::symlink_status(target);
  if (fs::is_directory(status)) return merge_directory(source, target, progress);
  if (fs::exists(status)) throw Failure("Upload destination is not a regular directory");

  // A new one is there when it is whole.
  UnfinishedPath staging(parent / (".brask-transfer-" + new_uuid() + ".part"));
  fs::create_directory(staging.path());
  const std::uint64_t moved = merge_directory(source, staging.path(), progress);
  throw_if_cancelled();
  // Both names share a parent directory, so this is one rename and nobody sees the target partly
  // filled.
  fs::rename(staging.path(), target);
  staging.finish();
  return moved;
}

// A program at one end of a transfer. Its end is ours, too.
class Transport {
 public:
  // The errors are read all the while, since a program that fills that pipe would block and the
  // transfer with it.
  explicit Transport(const Command& command)
      : child_(command), listening_(spawn([this] {
          while (hear()) continue;
        })) {}

  Descriptor& input() { return child_.input; }
  int output() const { return child_.output.get(); }
  // What it has said by its end.
  const std::string& said() const { return said_; }

  // Throws Failure unless it has done its part.
  void finish() {
    const ExitStatus status = child_.wait();
    // What stays behind is the connection that others share.
    child_.spare_the_rest();
    // Others on the shared connection may keep the error stream open after the program has exited,
    // so its end is awaited for a moment only. The task is dropped before said_ is read or added
    // to here.
    wait_any(listening_.end(), at(after(std::chrono::milliseconds(200))));
    listening_ = {};
    if (status.success()) return;
    // The listener may not have got to it.
    while (ready::to_read(child_.errors.get()).try_take() && hear()) continue;
    throw Failure("transport exited with " + status.describe() + ": " +
                  complaint_in(status.code, said_));
  }

 private:
  // False when there is nothing more to come.
  bool hear() {
    constexpr std::size_t kMost = 4096;
    std::array<char, kMost> buffer;
    const std::size_t count = read_some(child_.errors.get(), buffer);
    // Keeps the first 4096 bytes and goes on reading to drain the pipe. With 4000 kept and 500
    // read, 96 are added; after that the room is 0, so the subtraction can't wrap.
    said_.append(buffer.data(), std::min(count, kMost - said_.size()));
    return count > 0;
  }

  Child child_;
  std::string said_;  // of whoever hears, which is the task as long as there is one
  // Declared last, so it starts after the members that it uses and is destroyed before them.
  Task<> listening_;
};

// Whoever opens the shared connection holds it. That must not be somebody who may be cancelled.
void connect(const CommandTarget& target) { target.run("true"); }

// What came behind the mark already; nothing when that never came. Before it the user's own shell
// may have said something.
std::optional<std::string> read_until(const std::string& mark, int from) {
  std::string text;
  std::array<char, 4096> buffer;
  for (;;) {
    const std::size_t count = read_some(from, buffer);
    if (count == 0) return std::nullopt;
    text.append(buffer.data(), count);
    const std::size_t at = text.find(mark);
    if (at != text.npos) return text.substr(at + mark.size());
    // The mark may be split between two reads, so a tail as long as the mark stays. For the mark
    // "ab12\n", "hiab" and then "12\nxyz" give "xyz".
    text.erase(0, text.size() - std::min(text.size(), mark.size()));
  }
}

struct Begun {
  std::unique_ptr<Transport> transport;
  std::string first;  // of what it writes
};

// A script that the other side has begun to run. Until then it may be tried again.
Begun begin(const CommandTarget& target, const std::string& script, bool has_input) {
  connect(target);
  // The newline ends the echo command in front of the script, and is also what echo prints after
  // the id.
  const std::string mark = new_hex_id() + "\n";
  Command command = target.command("echo " + mark + script);
  command.pipe_input = has_input;
  command.pipe_output = command.pipe_errors = true;
  Begun begun;
  std::exception_ptr refusal;
  try_patiently([&] {
    const HeardOnTheWay way(target);
    begun.transport = std::make_unique<Transport>(command);
    if (auto first = read_until(mark, begun.transport->output())) {
      begun.first = *std::move(first);
      // An earlier attempt may have left its refusal, which would be thrown below in spite of this
      // success.
      refusal = nullptr;
      return true;
    }
    try {
      begun.transport->input().close();
      begun.transport->finish();
      // An exit with success but without the mark is a failure too, so refusal is set whenever the
      // mark didn't come.
      throw Failure("transport ended before it began");
    } catch (const Failure&) {
      refusal = std::current_exception();
    }
    // Being turned away gives false, for another attempt; any other refusal ends the attempts and
    // is thrown below.
    return !was_turned_away(way.said() + begun.transport->said());
  });
  if (refusal) std::rethrow_exception(refusal);
  return begun;
}

std::uint64_t upload_file(const fs::path& local, const CommandTarget& to, const std::string& remote,
                          const TransferProgress& progress) {
  const Source source = open_source(local, "Upload source is not a regular file");
  const Begun begun = begin(to, write_script(remote, {.size = source.size}), true);
  Transport& transport = *begun.transport;
  Counter counter(source.size, progress);
  try {
    copy(source.file.get(), counter,
         [&](std::string_view bytes) { write_all(transport.input().get(), bytes); });
  } catch (const std::system_error& error) {
    if (error.code() != std::errc::broken_pipe) throw;
    // The other side has refused, and says why.
  }
  // The end of input has to come before finish(), which waits for a program that may still be
  // reading.
  transport.input().close();
  transport.finish();
  return counter.moved();
}

}  // namespace

void download_file(const CommandTarget& from, const std::string& remote, const std::string& local,
                   const TransferProgress& progress) {
  std::uint64_t moved = 0;
  if (from.is_this_machine()) {
    moved = copy_local_file(remote, local, progress);
  } else {
    StagedFile staged = stage(local);
    const Begun begun = begin(from, "exec cat -- " + shell_quote(remote), false);
    Transport& transport = *begun.transport;
    // The size isn't asked for, so the total is 0 until the closing report.
    Counter counter(0, progress);
    // These bytes came in the same read as the mark and are no longer in the pipe.
    staged.append(begun.first);
    counter.add(begun.first.size());
    copy(transport.output(), counter, [&](std::string_view bytes) { staged.append(bytes); });
    // A broken connection ends the output just as the end of the file does. The exit status tells
    // them apart, so it is checked before publishing.
    transport.finish();
    throw_if_cancelled();
    staged.publish();
    moved = counter.moved();
  }
  progress(moved, moved);
}

bool upload_path(const std::string& local, const CommandTarget& to, const std::string& remote,
                 const TransferProgress& progress) {
  // Follows links, so a link to a directory counts as one. A missing path counts as a file, and
  // opening it then throws.
  const bool is_directory = fs::is_directory(fs::status(local));
  std::uint64_t moved = 0;
  if (!is_directory) {
    moved = to.is_this_machine() ? copy_local_file(local, remote, progress)
                                 : upload_file(local, to, remote, progress);
  } else if (to.is_this_machine()) {
    moved = copy_local_directory(local, remote, progress);
  } else {
    throw Failure("Directory upload over standalone SSH requires an SFTP transport");
  }
  progress(moved, moved);
  return is_directory;
}

bool RemoteTransfers::run(const std::string& id, const std::function<void()>& work) {
  const auto transfer = std::make_shared<Transfer>();
  const CancelToken outer = CancelToken::current();
  transfer->token = outer.child();
  {
    const auto state = state_.lock();
    // Erasing uses up the refusal that an early cancel() left, so the same id may begin the next
    // time.
    if (state->is_closed || state->refused.erase(id)) throw Failure("Transfer cancelled");
    if (!state->running.try_emplace(id, transfer).second) {
      throw Failure("Transfer '" + id + "' is already active");
    }
  }
  struct End {
    ~End() {
      all.state_.lock()->running.erase(id);
      transfer.done.set(true);
    }
    RemoteTransfers& all;
    const std::string& id;
    Transfer& transfer;
  };
  // Made after the id is registered, so a refused duplicate doesn't erase the entry of the running
  // one. The id is free again before done is set, and whoever waited in cancel() can reuse it.
  const End end{*this, id, *transfer};
  try {
    const UseToken use(transfer->token);
    work();
    return true;
  } catch (const Cancelled&) {
    // If the surrounding task was cancelled, that goes on to the caller; false means that this
    // transfer alone was.
    if (outer.cancelled()) throw;
    return false;
  }
}

void RemoteTransfers::cancel(const std::string& id) {
  std::shared_ptr<Transfer> transfer;
  {
    const auto state = state_.lock();
    const auto found = state->running.find(id);
    if (found == state->running.end()) return void(state->refused.put(id, {}));
    transfer = found->second;
  }
  // The lock is released by now, because run() needs it to erase the id before it sets done. The
  // shared pointer keeps the transfer alive after run() has returned.
  transfer->token.cancel();
  wait_for(transfer->done.until(true));
}

// Takes the lock under which run() checks and registers, so a transfer is either cancelled here or
// refused there. Doesn't wait for them to end, unlike cancel().
void RemoteTransfers::close() {
  const auto state = state_.lock();
  state->is_closed = true;
  for (const auto& [id, transfer] : state->running) transfer->token.cancel();
}

}  // namespace brask
