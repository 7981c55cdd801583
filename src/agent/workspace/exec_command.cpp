#include "agent/workspace/exec_command.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdio>
#include <system_error>

#include "agent/truncate_middle.h"
#include "agent/workspace/only_looking.h"
#include "agent/workspace/shell.h"
#include "agent/workspace/written_path.h"
#include "base/async/task.h"
#include "base/crypto/random.h"
#include "base/files/read_at.h"
#include "base/process/child.h"
#include "base/process/process_group.h"
#include "base/text/charset.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

[[noreturn]] void fail() { throw std::system_error(errno, std::generic_category()); }

constexpr std::size_t kMostOutput = 256 << 20;

std::size_t size_of(const Descriptor& file) {
  struct stat status;
  if (::fstat(file.get(), &status) != 0) fail();
  return static_cast<std::size_t>(status.st_size);
}

// Where all that a command writes goes. A file that we had to invent is of use only to those who
// are told its name, so it goes again unless somebody was.
class OutputPlace {
 public:
  explicit OutputPlace(const ExecRequest& request)
      : path(request.output_path
                 ? *request.output_path
                 : std::filesystem::temp_directory_path() / ("brask-cmd-" + new_hex_id() + ".txt")),
        stays_(request.output_path.has_value()) {
    if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path());
  }
  ~OutputPlace() {
    std::error_code ignored;
    if (!stays_) std::filesystem::remove(path, ignored);
  }
  OutputPlace(const OutputPlace&) = delete;
  OutputPlace& operator=(const OutputPlace&) = delete;

  void stay() { stays_ = true; }

  const std::filesystem::path path;

 private:
  bool stays_;
};

struct BoundedText {
  std::string text;
  std::size_t omitted = 0;  // characters that it has less than the file
};

// Of a large file only both ends.
BoundedText read_bounded(const Descriptor& file, const std::string& path) {
  constexpr std::size_t kEnd = 2'000'000;
  const std::size_t size = size_of(file);
  if (size <= 2 * kEnd) return {read_at(file.get(), 0, size)};
  const std::string remark = "\n…[" + std::to_string(size - 2 * kEnd) +
                             " bytes omitted here; full output: " + path + "]…\n";
  std::size_t omitted = 0;
  for (std::size_t at = kEnd; at < size - kEnd; at += kEnd) {
    omitted += count_characters(read_at(file.get(), at, std::min(kEnd, size - kEnd - at)));
  }
  return {read_at(file.get(), 0, kEnd) + remark + read_at(file.get(), size - kEnd, kEnd),
          omitted - std::min(omitted, count_characters(remark))};
}

// What an endless loop writes is of no use but for its ends.
void keep_ends(const Descriptor& file) {
  constexpr std::size_t kEnd = 1 << 20;
  const std::size_t size = size_of(file);
  if (size <= 2 * kEnd) return;
  const std::string end = read_at(file.get(), size - kEnd, kEnd);
  if (::ftruncate(file.get(), kEnd) != 0) fail();
  write_all(file.get(), "\n…[" + std::to_string(size - 2 * kEnd) + " bytes removed here]…\n" + end);
}

// Takes out of the file what nobody is to read. Its first line is ours.
void hide_in(const Descriptor& file, const std::string& first_line,
             const std::function<bool(std::string& output)>& hide) {
  std::string text = read_at(file.get(), 0, size_of(file));
  if (text.starts_with(first_line)) text.erase(0, first_line.size());
  if (!hide(text)) return;
  if (::ftruncate(file.get(), 0) != 0) fail();
  write_all(file.get(), first_line + text);
}

enum class End { by_itself, too_late, too_much };

End wait_for_end(Child& child, const Descriptor& output, Deadline deadline) {
  constexpr auto kNextLook = std::chrono::milliseconds(100);
  while (wait_any(child.end(), at(std::min(deadline, after(kNextLook)))).index() == 1) {
    if (Clock::now() >= deadline) return End::too_late;
    if (size_of(output) > kMostOutput) return End::too_much;
  }
  return End::by_itself;
}

// What a command has left running in its session may write for days, behind all limits. It goes on,
// but the file begins anew whenever it is too large. Nobody waits until we know whether anything is
// left: that takes a look at all processes.
void keep_small(Descriptor output, pid_t session) try {
  const CancelShield shield;
  spawn([output = std::move(output), session] {
    while (has_living_member(session)) {
      constexpr int kLooks = 60;  // at the size, which is cheaper to see
      for (int look = 0; look < kLooks; ++look) {
        if (size_of(output) > kMostOutput && ::ftruncate(output.get(), 0) == 0) {
          write_all(output.get(), "[more than 256 MiB were here, and have been removed]\n");
        }
        sleep_for(std::chrono::seconds(1));
      }
    }
  }).abandon();
} catch (const std::system_error&) {
  // No thread to be had: the command has done its work all the same.
}

std::string last_line(const ExecResult& result, End end, const ExecRequest& request, int decimals) {
  if (result.cancelled) return std::string(kInterrupted);
  if (end == End::too_late) {
    return "[killed after " + std::to_string(request.timeout_secs) + "s timeout]";
  }
  if (end == End::too_much) return "[killed after writing more than 256 MiB]";
  std::array<char, 64> text;
  std::snprintf(text.data(), text.size(), "[exit %d, %.*fs]", result.exit_code, decimals,
                result.elapsed_secs);
  return text.data();
}

// The encoding in which programs write their messages: "zh_CN.GB18030".
std::string charset_of(const Environment& environment) {
  for (const char* name : {"LC_ALL", "LC_CTYPE", "LANG"}) {
    const auto locale = environment.find(name);
    if (locale == environment.end() || locale->second.empty()) continue;
    const std::size_t dot = locale->second.find('.');
    return dot == std::string::npos
               ? ""
               : locale->second.substr(dot + 1, locale->second.find('@') - dot - 1);
  }
  return "";
}

// What a command writes while it tidies up is its work as well, so this lasts until then.
void stop(Child& child, Duration grace, const Descriptor& output, bool is_here) {
  const CancelShield shield;
  try {
    child.terminate(grace);
  } catch (const std::system_error&) {
    // It isn't ours to end, such as "sudo".
  }
  if (is_here) kill_writers_to(output.get());
}

// `is_here` says that what writes to the file is the command itself.
ExecResult run_to_end(Command command, bool is_here, const ExecRequest& request) {
  OutputPlace place(request);
  // Appending keeps the order also when the command opens /dev/stderr anew. We read through
  // the same file, so the command may remove it.
  Descriptor file(
      ::open(place.path.c_str(), O_RDWR | O_CREAT | O_TRUNC | O_APPEND | O_CLOEXEC, 0600));
  if (!file) fail();
  const std::string first_line = "$ " + request.command + "\n";

  command.write_to = file.get();
  // After a crash the turn counts as interrupted: nothing of it may go on changing files.
  command.never_outlives_us = true;
  const auto limit =
      std::chrono::seconds(std::clamp<std::uint64_t>(request.timeout_secs, 1, 86400));

  ExecResult result;
  End end = End::by_itself;
  const Deadline start = Clock::now();
  write_all(file.get(), first_line);
  Child child(command);  // and its end is that of the rest
  try {
    end = wait_for_end(child, file, start + limit);
  } catch (const Cancelled&) {
    result.cancelled = true;
  }
  if (end != End::by_itself) {
    stop(child, end == End::too_much ? Duration::zero() : kTidyUp, file, is_here);
  } else if (!result.cancelled) {
    const ExitStatus exit = child.wait();
    result.exit_code = exit.code;
    if (exit.signal != 0) write_all(file.get(), "[" + exit.describe() + "]\n");
    child.spare_the_rest();
  }
  result.elapsed_secs = std::chrono::duration<double>(Clock::now() - start).count();
  result.timed_out = end == End::too_late;
  if (end != End::by_itself) result.exit_code = is_here ? -9 : -1;
  if (result.cancelled) result.exit_code = -1;
  if (request.hide) hide_in(file, first_line, request.hide);
  if (end == End::too_much) keep_ends(file);

  const std::string shown_path = to_utf8(place.path.string());
  auto [text, omitted] = read_bounded(file, shown_path);
  if (text.starts_with(first_line)) text.erase(0, first_line.size());
  text = to_utf8(text, charset_of(request.env));
  result.output_chars = count_characters(text) + omitted;
  text = truncate_middle(text, request.max_output_chars, shown_path, omitted);
  if (is_blank(text)) {
    text.clear();
  } else {
    text.resize(text.find_last_not_of('\n') + 1);
    text += '\n';
  }
  if (text.find(shown_path) != text.npos) place.stay();
  result.output = text + last_line(result, end, request, is_here ? 1 : 2);
  if (result.cancelled) {
    const CancelShield shield;
    spawn([child = std::move(child), file = std::move(file), is_here]() mutable {
      stop(child, kTidyUp, file, is_here);
    }).abandon();
  } else if (is_here && end == End::by_itself) {
    keep_small(std::move(file), child.id());
  }
  return result;
}

ExecResult result_of(const auto& run) {
  if (CancelToken::current().cancelled()) {
    return {.output = "[cancelled before execution]", .exit_code = -1, .cancelled = true};
  }
  try {
    return run();
  } catch (const Cancelled&) {
    return {.output = std::string(kInterrupted), .exit_code = -1, .cancelled = true};
  } catch (const std::system_error& error) {
    throw WorkspaceError(WorkspaceError::Kind::io, error.code().message(), error.code().value());
  }
}

}  // namespace

ExecResult run_exec_command(const std::filesystem::path& root, const ExecRequest& request) {
  return result_of([&] {
    const auto directory = written_path(root, request.workdir);
    std::filesystem::create_directories(directory);
    const DetectedShell shell = detect_shell(request.shell);
    Command command{.program = shell.program,
                    .arguments = shell.arguments(request.command, directory, !request.login),
                    .directory = directory,
                    .environment = request.login ? shell.after_profile(request.env) : request.env,
                    .inherit_environment = false};
    if (!request.login) only_let_look(command, root);
    return run_to_end(std::move(command), true, request);
  });
}

ExecResult run_exec_command_with(Command program, const ExecRequest& request) {
  return result_of([&] { return run_to_end(std::move(program), false, request); });
}

}  // namespace brask
