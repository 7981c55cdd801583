// RunningChats: what phones have been told of turns that run.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "base/async/guarded.h"
#include "base/containers/bounded_lru_map.h"
#include "base/json/json.h"

namespace brask {

// What an agent asks its user, until another turn begins. Somebody else may have answered
// meanwhile.
struct ChatQuestion {
  std::string id;
  std::string turn_id;
  Json questions;
  // Of the event that tells of it: a phone that hasn't received that yet means the question before.
  // 0 when there was none.
  std::uint64_t seq = 0;
  bool is_over = false;  // a phone has answered it, or its turn has ended
};

// For any number of tasks. Everything is about one session.
class RunningChats {
 public:
  // `seq` is that of the event.
  void begin_turn(const std::string& session, const std::string& turn, std::uint64_t seq);
  void end_turn(const std::string& session, const std::string& turn, std::uint64_t seq);
  // Whether a phone that has received the events until `seen` may still show a turn that has ended:
  // it means that one when it has none of its own to name.
  bool may_show_ended(const std::string& session, std::uint64_t seen);

  // Gives the text as phones get it: on a line of its own when the one before belongs to another
  // round. `kind` keeps thoughts apart, which are no part of the answer.
  std::string add(const std::string& session, const std::string& kind, const std::string& round,
                  const std::string& text);
  // The model begins a round anew: what it had said there is void. False when that was nothing.
  bool begin_anew(const std::string& session, const std::string& round);
  // The answer so far, also for phones that have just come. Nothing when no turn is running.
  struct Answer {
    std::string turn_id;
    std::string text;
  };
  std::optional<Answer> answer(const std::string& session);

  // Gives the question with its turn.
  ChatQuestion ask(const std::string& session, const std::string& id, Json questions,
                   std::uint64_t seq);
  // The question that the next message answers, of a phone that has received the events until
  // `seen`. Nobody else gets it as an open one then, and nobody at all once it's over.
  std::optional<ChatQuestion> take_question(const std::string& session, std::uint64_t seen);

 private:
  struct Chat {
    std::string turn_id = {};
    std::uint64_t ended = 0;  // the event that tells of the end of the turn before
    std::string answer = {};
    std::string round = {};  // that has said something last, with its place in the answer
    std::size_t round_start = 0;
    std::map<std::string, std::string> last_rounds = {};  // by the kind of text
    std::optional<ChatQuestion> question = {};
  };
  using Chats = BoundedLruMap<std::string, Chat>;
  static Chat& chat(Chats& chats, const std::string& session);

  Guarded<Chats> chats_{Chats(256)};
};

// A question with its choices, as text.
std::string shown_question(const Json& questions);
// What was answered, by the result of the tool that has asked: a line for each question. Empty as
// long as nobody has.
std::string shown_answers(const Json& result);
// What the user means by his words: a choice, by its number or its name, or just what he says.
JsonObject answers_to(const Json& questions, const std::string& said);
// Whether he has only chosen: that means nothing where nobody has asked.
bool is_choice(const Json& questions, const std::string& said);

}  // namespace brask
