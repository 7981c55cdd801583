/*
 * Hands each call of a reply to its tool and turns what comes back into an answer in the history,
 * an event for the user and an observation for the caller. Results arrive one by one through a
 * callback; each is first cut to its share of the context window, then recorded and counted.
 * Images are gathered on the way and follow in one message when all results are in. A call that an
 * extension makes takes a shorter path: its end is told as an event, but nothing goes into the
 * history.
 */
#include "agent/turn/answer_calls.h"

#include <algorithm>

#include "agent/history/context_size.h"
#include "agent/turn/request_items.h"
#include "agent/turn/tool_calls.h"
#include "agent/turn/tool_output.h"
#include "base/text/fill_in.h"
#include "base/text/utf8.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

constexpr std::size_t kMostImages = 20;

// All results of a reply together shall not fill the context.
class OutputLimit {
 public:
  OutputLimit(const SessionCore& session, std::size_t calls)
      : characters_(session.config.tool_output_max_chars),
        calls_(calls),
        tokens_(WindowShares(session.config, size_of(session, {})).results) {
    // One or two calls may each use the whole limit. From three on they share twice the limit, but
    // none gets less than 2048 unless the limit itself is lower: with 30000 characters and 10
    // calls it is 6000 each. A limit of 0 stays 0, which means no limit.
    if (calls <= 2) return;
    characters_ = std::min(characters_, std::max<std::size_t>(2048, 2 * characters_ / calls));
  }

  // How many characters of the next result may stay; 0: all. What it leaves is for those after it.
  std::size_t next(const std::string& text) {
    constexpr std::uint64_t kLeast = 50;  // tokens, even where prompt and tools fill the window
    const std::uint64_t tokens = estimate_item_tokens(text, ProviderKind::openai_chat);
    // An even share of what is left, so what a short result doesn't use goes to those after it.
    // With 9000 tokens for 3 calls the share is 3000; if the first takes 1000, the other two have
    // 4000 each.
    const std::uint64_t most = std::max(tokens_ / std::max<std::size_t>(calls_, 1), kLeast);
    if (calls_ > 0) --calls_;
    // Because of kLeast a result may be granted more than is left, so the subtraction stops at 0
    // instead of wrapping around.
    tokens_ -= std::min({tokens_, tokens, most});
    if (tokens <= most) return characters_;
    // Turns the share of tokens into characters by the ratio of this text: 10000 characters that
    // count as 4000 tokens, with a share of 1000, may keep 2500. `tokens` is above `most` here, so
    // it can't be 0.
    const std::size_t fitting = count_characters(text) * most / tokens;
    return characters_ == 0 ? fitting : std::min(characters_, fitting);
  }

 private:
  std::size_t characters_;
  std::size_t calls_;  // to come
  std::uint64_t tokens_;
};

// A tool may complete and still have an output that tells of a failure; the event then says
// failed. Any other way to end stays as it is. The output is used up by this.
void tell_end(const TurnLog& turn, kernel::ToolFinished end, ToolOutput output) {
  if (end.how == kernel::ToolFinished::How::completed && is_failure(output)) {
    end.how = kernel::ToolFinished::How::failed;
  }
  end.text = std::move(output.text);
  end.result = std::move(output.structured);
  turn.session.emit(std::move(end));
}

// The answers to the calls of one reply.
class CallAnswers {
 public:
  CallAnswers(const TurnLog& turn, std::size_t calls) : turn_(turn), limit_(turn.session, calls) {}

  void add(const ExtractedToolCall& call, ToolResult result) {
    ToolOutput& output = result.output;
    if (!result.is_interrupted) seen_.push_back(std::move(result.observation));
    // Cut before take_images, which may add a note to the text: the note is neither cut off nor
    // counted against the limit.
    shorten(call.name, output);
    const bool failed = !result.finished || is_failure(output);
    if (!failed) take_images(call.name, output);
    DisplayHint hint = display_hint("tool", output.text, call.name);
    hint.failed = failed;
    // Comes before the returns below, so that interrupted calls and those that reached no tool
    // have their answer in the history too.
    turn_.append_item(wire_format(turn_.session.config.provider).tool_result(call.id, output.text),
                      std::move(hint), "tool result for " + call.id, std::move(result.facts));
    if (result.is_interrupted) return;
    ++meta_.tool_calls;
    meta_.tool_errors += failed;
    if (!result.finished) return;  // it has reached no tool
    meta_.bash_calls += call.name == "bash" || call.name == "ExecCommand";
    meta_.tool_latency_ms_total += result.finished->duration_ms;
    // Moves the text away, so it has to come after all that reads the output.
    tell_end(turn_, *std::move(result.finished), std::move(output));
  }

  // The results of tools are texts, so the model sees their images in a message of their own.
  void show_images() {
    if (images_.empty()) return;
    // Counted before the text part joins the images, or the count would be one too high.
    const std::string count = std::to_string(images_.size());
    meta_.images += images_.size();
    images_.insert(
        images_.begin(),
        text_part("[Tool visual attachment: " + count + " image(s) from " + shown_by_ +
                  ". Inspect directly; when there is no room for all images, the oldest ones are "
                  "left out.]"));
    turn_.append_user(images_,
                      display_hint("user", "[tool visual attachment: " + count + " image(s)]"),
                      "tool visual attachment");
  }

  std::vector<BatchObservation> take_seen() { return std::move(seen_); }

 private:
  void shorten(const std::string& tool, ToolOutput& output) {
    const auto cut = bound_tool_output(output, limit_.next(output.text), turn_.session.directory);
    if (!cut) return;
    ++meta_.tool_output_truncations;
    meta_.tool_output_chars_saved += cut->original_characters - cut->kept_characters;
    turn_.session.emit(kernel::Notice{
        fill_in("[harness] tool_output_truncated tool={} orig_chars={} kept_chars={}", tool,
                cut->original_characters, cut->kept_characters)});
  }

  void take_images(const std::string& tool, ToolOutput& output) {
    // Can't wrap around: no more than kMostImages are ever taken, and the text part comes in when
    // all calls are done. With 18 images taken and 5 more to come, 2 are shown and the note says
    // so.
    const std::size_t shown = std::min(output.images.size(), kMostImages - images_.size());
    if (shown < output.images.size()) {
      output.text += fill_in(
          "\n[{} of {} image(s) shown: there is room for {} at once. Ask for the others again.]",
          shown, output.images.size(), kMostImages);
    }
    if (shown == 0) return;
    images_.insert(images_.end(), output.images.begin(),
                   output.images.begin() + static_cast<std::ptrdiff_t>(shown));
    shown_by_ += (shown_by_.empty() ? "" : ", ") + tool;
  }

  const TurnLog& turn_;
  // Initialized through turn_, so it has to be declared after it.
  SessionMeta& meta_ = turn_.session.meta;
  OutputLimit limit_;
  std::vector<BatchObservation> seen_;
  std::vector<Json> images_;
  std::string shown_by_;
};

}  // namespace

std::vector<BatchObservation> answer_calls(const TurnLog& turn,
                                           const std::vector<ExtractedToolCall>& calls) {
  CallAnswers answers(turn, calls.size());
  run_tool_calls(calls, turn, [&](const ExtractedToolCall& call, ToolResult result) {
    answers.add(call, std::move(result));
  });
  // Waits until every result has been added, so that the message with the images follows the
  // results and doesn't stand between them.
  answers.show_images();
  return answers.take_seen();
}

OwnToolCall run_own_call(const TurnLog& turn, const ExtractedToolCall& call) {
  OwnToolCall made;
  // The call ends when the user says something, which goes first.
  const UseToken use(turn.session.queue->until_steering());
  run_tool_calls({call}, turn, [&](const ExtractedToolCall&, ToolResult result) {
    // A copy, because tell_end below moves the output into the event.
    made.output = result.output;
    if (!result.finished) return;
    made.is_refused = result.finished->how == kernel::ToolFinished::How::rejected;
    tell_end(turn, *std::move(result.finished), std::move(result.output));
  });
  // Asked while `use` is still in place, so the current token is the one that also ends when the
  // user says something.
  made.is_left = CancelToken::current().cancelled();
  return made;
}

}  // namespace brask
