#include "ssh/remote_shells.h"

#include <array>

#include "base/async/cancel.h"
#include "base/crypto/random.h"
#include "base/text/numbers.h"
#include "base/text/shell_quote.h"

namespace brask {

namespace {

constexpr std::size_t kMostShells = 4;

// One of the two streams, on which the shell marks where the script's own part begins and ends.
class Part {
 public:
  Part(const Descriptor& stream, const std::string& mark)
      : more_(ready::to_read(stream.get())), mark_(mark) {}

  const ready& more() const { return more_; }
  bool is_whole() const { return end_ != std::string::npos; }
  std::size_t size() const { return text_.size(); }

  // False when the stream has ended too early.
  bool read() {
    std::array<char, 64 * 1024> buffer;
    const std::size_t size = read_some(more_.descriptor, buffer);
    text_.append(buffer.data(), size);
    const std::string end = mark_ + " ";
    // Nothing follows the last mark but a number.
    const std::size_t from = text_.size() - std::min(text_.size(), end.size() + 8);
    if (text_.ends_with('\n')) end_ = text_.find(end, from);
    if (is_whole()) more_.descriptor = -1;
    return size > 0;
  }

  int status() const {
    const std::string_view rest = std::string_view(text_).substr(end_ + mark_.size() + 1);
    return parse_number<int>(rest.substr(0, rest.find('\n'))).value_or(-1);
  }
  std::string take() {
    text_.resize(std::min(end_, text_.size()));
    const std::size_t begin = text_.find(mark_ + "\n");
    if (begin != text_.npos) text_.erase(0, begin + mark_.size() + 1);
    return std::move(text_);
  }

 private:
  ready more_;
  const std::string& mark_;
  std::string text_;
  std::size_t end_ = std::string::npos;
};

}  // namespace

Failure too_much(std::size_t most) {
  return Failure("Remote response exceeded " + std::to_string(most) + " bytes");
}

std::optional<std::unique_ptr<Child>> RemoteShells::Next::try_take() {
  const auto state = all.state_.lock();
  if (state->idle.empty() && state->busy >= kMostShells) return std::nullopt;
  std::unique_ptr<Child> shell;
  if (!state->idle.empty()) {
    shell = std::move(state->idle.back());
    state->idle.pop_back();
  }
  ++state->busy;
  return shell;
}

// What somebody has taken, until he gives it back, with a shell that can go on or without.
struct RemoteShells::Place {
  explicit Place(RemoteShells& shells) : all(shells) {
    constexpr std::chrono::milliseconds kPatience(500);
    auto next = wait_any(Next{all}, at(after(kPatience)));
    is_taken = next.index() == 0;
    if (is_taken) shell = std::move(std::get<0>(next));
  }
  ~Place() {
    if (!is_taken) return;
    {
      const auto state = all.state_.lock();
      --state->busy;
      if (can_go_on) state->idle.push_back(std::move(shell));
    }
    all.changed_.notify();
  }
  Place(const Place&) = delete;
  Place& operator=(const Place&) = delete;

  RemoteShells& all;
  std::unique_ptr<Child> shell;
  bool is_taken = false;
  bool can_go_on = false;
};

Output RemoteShells::run(const Command& start, const std::string& script, Duration time,
                         std::size_t most) {
  Place place(*this);
  std::unique_ptr<Child>& shell = place.shell;
  // One that says something before it is asked has ended, or is about to.
  const auto is_silent = [&] {
    return wait_any(ready::to_read(shell->output.get()), shell->end(), at(Clock::now())).index() ==
           2;
  };
  if (!shell || !is_silent()) {
    Command command = start;
    command.pipe_input = command.pipe_output = command.pipe_errors = true;
    shell = std::make_unique<Child>(command);
  }
  const std::string mark = new_hex_id();
  Part text(shell->output, mark), errors(shell->errors, mark);
  // What may change the shell runs in a copy of it, which takes longer than to start a program.
  constexpr std::string_view kOneCommand = "exec ";
  const std::string quoted =
      script.starts_with(kOneCommand)
          ? "eval " + shell_quote(script.substr(kOneCommand.size())) + " </dev/null"
          : "(eval " + shell_quote(script) + ") </dev/null";
  bool is_lost = false;
  const bool in_time = within(time, [&] {
    try {
      write_all(shell->input.get(), "echo " + mark + "; echo " + mark + " >&2\n" + quoted +
                                        "\necho " + mark + " $?; echo " + mark + " 0 >&2\n");
    } catch (const std::system_error&) {
      is_lost = true;  // and may have said why
    }
    while (!(text.is_whole() && errors.is_whole())) {
      const auto next = wait_any(text.more(), errors.more());
      if (!(next.index() == 0 ? text : errors).read()) {
        is_lost = true;
        if (next.index() == 1) return;
        while (errors.read()) continue;
        return;
      }
      if (text.size() + errors.size() > most) throw too_much(most);
    }
  });
  if (!in_time) throw TimedOut("The other machine took too long", {});
  if (is_lost) return {.status = {.code = 255}, .text = text.take(), .errors = errors.take()};

  Output output{.status = {.code = text.status()}, .text = text.take(), .errors = errors.take()};
  place.can_go_on = true;
  return output;
}

}  // namespace brask
