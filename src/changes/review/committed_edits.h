// What is committed as a session has left it is as good as accepted, whoever has committed it:
// "Reject" is about what comes after.
#pragma once

#include <cstdint>
#include <filesystem>
#include <limits>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/rpc/event_bus.h"
#include "changes/review/review_decisions.h"

namespace brask {

// The edits that the current commit of their working tree has, and that it hadn't when they were
// made. What has gone on record since that moment was made by a tool which began then.
class CommittedEdits {
 public:
  explicit CommittedEdits(const EventBus& events,
                          std::uint64_t since = std::numeric_limits<std::uint64_t>::max())
      : events_(events), since_(since) {}

  // Accepts them in the records that `open` opens, and gives these to `use`. Nobody holds them
  // while git has to say something: they are opened once more then.
  auto accept(const auto& open, const auto& use) {
    for (;; ask_git()) {
      OpenReview review = open();
      if (accept_in(review)) return use(review);
    }
  }
  const EditsOfSessions& accepted() const { return accepted_; }

 private:
  class Tree;

  // False when git has to be asked first. Never throws, like the next.
  bool accept_in(OpenReview& review);
  void ask_git();

  const EventBus& events_;
  const std::uint64_t since_;
  EditsOfSessions accepted_;
  std::map<std::filesystem::path, std::shared_ptr<Tree>> trees_;
  bool has_failed_ = false;  // to get an answer
};

// Accepts them in all workspaces around these files.
void accept_committed(ReviewStore& reviews, const std::vector<std::filesystem::path>& files,
                      const EventBus& events);

// What the user has to know before a session commits: in files that it has edited others may have
// begun something, which goes along. Empty when there is nothing that he could still refuse.
std::string said_of_edits_beside(ReviewStore& reviews, const SessionScope& place,
                                 const std::string& session, const EventBus& events);

}  // namespace brask
