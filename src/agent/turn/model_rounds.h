// ModelRounds: how a turn asks its model, again and again, and what is done so that it answers.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "agent/history/unfinished_answer.h"
#include "agent/turn/compaction.h"
#include "agent/turn/turn_log.h"

namespace brask {

// The turn may cost no more, and so no other attempt follows one that has broken off.
struct TokensUsedUp {};

class ModelRounds {
 public:
  explicit ModelRounds(const TurnLog& turn) : turn_(turn) {}

  // Asks the model to go on with the conversation, which is summed up first when there is no more
  // room. Where the model can't be asked, those that stand in for it are, until the end of the
  // turn. Throws ModelError and TokensUsedUp.
  ReplyDigest ask(std::uint64_t round);

  // After a ModelError: whether it's worth to ask once more, without the images that the service
  // hasn't taken yet.
  bool goes_on_without_images(const ModelError& error);

  // Where the model answers, but nothing of use: whether another one stands in for it from now on.
  bool asks_another(const std::string& why) { return move_to_stand_in(ModelError(0, why)); }

  // How many images the last request had.
  std::size_t shown_images() const { return shown_images_; }
  // Whether the service, or the model, didn't want to go on with the last answer.
  bool was_refused() const { return was_refused_; }

  // To be called when the history has the last answer: until then a copy is kept for the case of a
  // crash.
  void forget_answer() { answer_.forget(); }

  // Adds something below what the model has said, for the user.
  void add_to_answer(std::string& answer, const std::string& note) const;

 private:
  ReplyDigest ask_this_model();
  bool needs_shorter(const ModelError& error) const;
  std::optional<ModelError> longer_than_window(std::uint64_t size) const;
  void pass_by_failed_models();
  bool move_to_stand_in(const ModelError& error);
  ReplyDigest send(WireItems items);
  ReplyDigest send_as_is(const WireItems& items);
  ModelReply call(const ModelRequest& request, const std::string& said) const;
  bool has_shrunk(const ModelRequest& request, std::uint64_t read) const;
  std::optional<std::uint64_t> whole_size(const ModelRequest& request,
                                          const ReplyUsage& usage) const;
  std::string note_on_forgetting(const ModelRequest& request, const ReplyUsage& usage) const;
  bool edit(WireItems& items);
  void replace_history(const WireItems& items);
  void note_usage(const ModelRequest& request, const ReplyUsage& usage);
  void watch_cache(const ModelReply& reply);

  const TurnLog& turn_;
  SessionCore& session_ = turn_.session;
  Compaction compaction_{turn_};
  std::uint64_t round_ = 0;
  std::size_t shown_images_ = 0;
  bool was_refused_ = false;
  // Items whose outputs were shortened when the last request was made.
  std::uint64_t folded_before_ = session_.meta.epistemic_decay_cutoff;
  UnfinishedAnswer answer_{EngineSession(session_.directory), turn_.id};
  bool has_spoken_ = false;  // the model has begun to answer the last request
  // The last entries before and after the note that the service refuses images, which is taken back
  // if it refuses the conversation without them, too. `refusal_` is empty once it has answered.
  std::string before_refusal_, refusal_;
};

}  // namespace brask
