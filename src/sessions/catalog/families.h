// SessionFamilies: which sessions stand below which others.
#pragma once

#include <cstddef>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "sessions/records/session_metadata.h"

namespace brask {

// Sessions are given by their places among those that it was made from.
class SessionFamilies {
 public:
  using ParentOf = std::optional<std::string> (SessionMetadata::*)() const;
  SessionFamilies(std::span<const SessionRecord> sessions, ParentOf parent_of);

  // Those whose parents aren't among the sessions, in the order given. Where parents go in a
  // circle, the one with the smallest id counts as the first.
  const std::vector<std::size_t>& top() const { return top_; }

  // The one from which its whole family descends; itself when its parents go in a circle.
  std::size_t root_of(std::size_t session) const;

  // The session and all below it, parents first. Children stand in the order of `before`, and
  // those that `wanted` refuses are left out with all that is below them.
  using Before = std::function<bool(const SessionMetadata&, const SessionMetadata&)>;
  using Wanted = std::function<bool(const SessionMetadata&)>;
  std::vector<SessionRecord> descent(std::size_t session, const Before& before,
                                     const Wanted& wanted) const;

 private:
  static constexpr std::size_t kNone = -1;

  const std::span<const SessionRecord> sessions_;
  std::vector<std::size_t> parents_;
  std::vector<std::vector<std::size_t>> children_;
  std::vector<std::size_t> top_;
};

}  // namespace brask
