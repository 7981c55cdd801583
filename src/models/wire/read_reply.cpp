/*
 * Separates thoughts that a model has written into its answer text from the answer. For a whole
 * reply this happens once it has been read. For a stream, the service's events pass through
 * hear(), which splits the text as it comes and sends reasoning and text events on. finish() then
 * splits the final reply anew from its own text, apart from what the listener has heard.
 */
#include "models/wire/read_reply.h"

#include "models/wire/thoughts_in_text.h"

namespace brask {

namespace {

using Kind = StreamEvent::Kind;

// Where the answer begins, in the reply of any kind of service. Null when it says nothing.
Json* beginning_of_answer(Json& output) {
  const Json& read = output;
  if (JsonArray* const parts = output.array()) {
    // The first part with text wins, and thoughts give null and are passed over: of a reasoning
    // part and then a text part, the second is taken.
    for (Json& part : *parts) {
      if (Json* const text = beginning_of_answer(part)) return text;
    }
    return nullptr;
  }
  if (read["thought"] == true || read["type"] == "reasoning") return nullptr;
  for (const char* name : {"text", "content"}) {
    Json* const member = output.find(name);
    if (member && member->text()) return member;
    if (member && member->array()) return beginning_of_answer(*member);
  }
  return nullptr;
}

void take_out_thoughts(const WireService& service, ModelReply& reply) {
  Json* const text = beginning_of_answer(reply.output);
  if (!text) return;
  ThoughtsInText reader;
  auto [thoughts, answer] = reader.take(*text->text());
  // A whole reply without the second mark stays as it is: the model has written about the first
  // mark, or takes this for the answer.
  const bool is_whole = !reply.truncated && !reply.refusal;
  // In a reply that was cut short, refused or makes calls, a missing second mark means no such
  // thing, so it is split all the same.
  if (reader.is_thinking() && is_whole && service.digest(reply, true).calls.empty()) return;
  // What the reader still holds belongs to the end of the answer, so it is added before unmarked
  // thoughts are looked for in the whole.
  const auto rest = reader.rest();
  answer += rest.answer;
  thoughts += rest.thoughts + take_unmarked_thoughts(answer);
  *text = answer;
  // Only chat completions have a place for thoughts that nobody has signed.
  if (JsonObject* const message = thoughts.empty() ? nullptr : reply.output.object()) {
    Json& kept = message->member("reasoning_content");
    // Goes behind the reasoning that the service itself has given, which would otherwise be lost.
    kept = std::string(kept.text().value_or("")) + thoughts;
  }
}

class ReplyWithThoughts final : public StreamedReply {
 public:
  ReplyWithThoughts(const WireService& service, StreamWatchdog& watchdog, const EventSink& on_event)
      : service_(service),
        on_event_(on_event),
        listen_([this](const StreamEvent& event) { hear(event); }),
        reply_(service.open_stream(watchdog, listen_)) {}

  void take(const Json& event) override { reply_->take(event); }
  State state() const override { return reply_->state(); }
  ModelReply told() const override { return reply_->told(); }
  ModelReply finish(bool closed) override {
    ModelReply reply = reply_->finish(closed);
    take_out_thoughts(service_, reply);
    return reply;
  }

 private:
  void hear(const StreamEvent& event) {
    if (event.kind == Kind::text) return tell(reader_.take(event.text));
    // An event of another kind first brings out the text held back and closes the thoughts, so the
    // order stays right. Waiting says nothing about the text and may come in the midst of it.
    if (event.kind != Kind::waiting) {
      tell(reader_.rest());
      end_thoughts();
    }
    on_event_(event);
  }

  void tell(ThoughtsInText::Pieces pieces) {
    if (!pieces.thoughts.empty()) {
      // exchange() gives the old value, so several pieces of thought in a row have one start
      // between them.
      if (!std::exchange(is_thinking_, true)) on_event_({.kind = Kind::reasoning_started});
      on_event_({.kind = Kind::reasoning, .text = std::move(pieces.thoughts)});
    }
    if (pieces.answer.empty()) return;
    // The listener hears the end of the thoughts before the first text of the answer.
    end_thoughts();
    on_event_({.kind = Kind::text, .text = std::move(pieces.answer)});
  }

  void end_thoughts() {
    if (std::exchange(is_thinking_, false)) on_event_({.kind = Kind::reasoning_finished});
  }

  const WireService& service_;
  const EventSink& on_event_;
  ThoughtsInText reader_;
  bool is_thinking_ = false;  // as the text tells
  const EventSink listen_;
  // Stands last because members are made in this order and destroyed in reverse: the stream gets
  // listen_, which uses the reader and the flag above.
  const std::unique_ptr<StreamedReply> reply_;
};

}  // namespace

ModelReply read_reply(const WireService& service, const Json& reply) {
  ModelReply read = service.read(reply);
  take_out_thoughts(service, read);
  return read;
}

std::unique_ptr<StreamedReply> open_reply(const WireService& service, StreamWatchdog& watchdog,
                                          const EventSink& on_event) {
  // The service and the sink are kept by reference, so both must outlive the reply.
  return std::make_unique<ReplyWithThoughts>(service, watchdog, on_event);
}

}  // namespace brask
