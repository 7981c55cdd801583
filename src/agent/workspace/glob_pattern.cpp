#include "agent/workspace/glob_pattern.h"

#include <re2/re2.h>

#include <algorithm>

#include "base/text/trim.h"

namespace brask {

std::optional<std::string> validate_glob_pattern(std::string_view pattern) {
  pattern = trim(pattern);
  const auto is_letter = [](char c) { return (c | 32) >= 'a' && (c | 32) <= 'z'; };
  const bool has_drive = pattern.size() > 1 && is_letter(pattern[0]) && pattern[1] == ':';
  if (!pattern.starts_with('/') && !pattern.starts_with('\\') && !has_drive) return std::nullopt;
  return "Glob `pattern` must be relative. Put the directory in `path` and use a relative "
         "`pattern` such as `**/*.rs`.";
}

WorkspaceError glob_denied() {
  return {WorkspaceError::Kind::invalid_path,
          "Glob `path` must stay within the authorized workspace"};
}

namespace {

// Reads a glob from left to right.
class Translation {
 public:
  Translation(std::string_view glob, GlobDialect dialect)
      : glob_(glob), searching_(dialect == GlobDialect::search) {}

  std::string run() {
    while (at_ < glob_.size()) step();
    if (braces_ > 0) fail("a `{` is never closed");
    return std::move(regex_);
  }

 private:
  [[noreturn]] void fail(const std::string& why) const {
    throw WorkspaceError(WorkspaceError::Kind::invalid_path,
                         "`" + std::string(glob_) + "` is no valid glob: " + why);
  }

  void step() {
    const char c = glob_[at_++];
    if (c == '*') {
      stars();
    } else if (c == '?') {
      regex_ += searching_ ? "." : "[^/]";
    } else if (c == '[') {
      character_class();
    } else if (c == '\\') {
      literal(next("a `\\` stands at the end"));
    } else if (searching_ && c == '{') {
      regex_ += "(?:";
      ++braces_;
    } else if (searching_ && c == ',' && braces_ > 0) {
      regex_ += '|';
    } else if (searching_ && c == '}') {
      if (braces_-- == 0) fail("a `}` has no `{`");
      regex_ += ')';
    } else {
      literal(c);
    }
  }

  char next(const char* fault) {
    if (at_ == glob_.size()) fail(fault);
    return glob_[at_++];
  }

  void literal(char c) { regex_ += RE2::QuoteMeta(re2::StringPiece(&c, 1)); }

  // Two stars are any number of directories when they have the place of one to themselves.
  void stars() {
    const std::size_t begin = at_ - 1;
    at_ = std::min(glob_.find_first_not_of('*', at_), glob_.size());
    const bool begins = begin == 0 || glob_[begin - 1] == '/' ||
                        (braces_ > 0 && (glob_[begin - 1] == '{' || glob_[begin - 1] == ','));
    const bool alone = at_ - begin > 1 && begins;
    if (alone && at_ < glob_.size() && glob_[at_] == '/') {
      regex_ += "(?:.*/)?";
      ++at_;
    } else {
      regex_ += searching_ || (alone && at_ == glob_.size()) ? ".*" : "[^/]*";
    }
  }

  void character_class() {
    constexpr const char* kOpen = "a `[` is never closed";
    char c = next(kOpen);
    const bool negated = c == '!' || c == '^';
    if (negated) c = next(kOpen);
    regex_ += negated ? (searching_ ? "[^" : "[^/") : "[";
    bool first = true;
    for (; c != ']' || first; c = next(kOpen), first = false) {
      const std::string_view name = glob_.substr(at_ - 1, glob_.find(']', at_) - at_ + 2);
      if (name.starts_with("[:") && name.ends_with(":]") && name.size() > 3) {
        regex_ += name;
        at_ += name.size() - 1;
      } else if (c == '-' && !first && !glob_.substr(at_).starts_with(']')) {
        regex_ += '-';  // between the ends of a range
      } else {
        literal(c == '\\' ? next(kOpen) : c);
      }
    }
    regex_ += ']';
  }

  const std::string_view glob_;
  const bool searching_;
  std::size_t at_ = 0;
  int braces_ = 0;
  std::string regex_;
};

}  // namespace

std::string glob_to_regex(std::string_view glob, GlobDialect dialect) {
  return Translation(glob, dialect).run();
}

}  // namespace brask
