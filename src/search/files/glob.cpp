#include "search/files/glob.h"

#include <algorithm>
#include <cctype>
#include <iterator>
#include <utility>

#include "base/text/ascii.h"

namespace brask::search {

namespace {

using Bytes = std::bitset<256>;

constexpr unsigned char byte(char c) { return static_cast<unsigned char>(c); }

const Bytes* named_set(std::string_view name) {
  static const auto sets = [] {
    std::vector<std::pair<std::string_view, int (*)(int)>> tests = {
        {"alnum", std::isalnum}, {"alpha", std::isalpha}, {"blank", std::isblank},
        {"cntrl", std::iscntrl}, {"digit", std::isdigit}, {"graph", std::isgraph},
        {"lower", std::islower}, {"print", std::isprint}, {"punct", std::ispunct},
        {"space", std::isspace}, {"upper", std::isupper}, {"xdigit", std::isxdigit}};
    std::vector<std::pair<std::string_view, Bytes>> sets;
    for (const auto& [name, test] : tests) {
      Bytes& set = sets.emplace_back(name, Bytes()).second;
      for (int c = 0; c < 128; ++c) set[static_cast<std::size_t>(c)] = test(c) != 0;
    }
    return sets;
  }();
  const auto found = std::ranges::find(sets, name, [](const auto& set) { return set.first; });
  return found == sets.end() ? nullptr : &found->second;
}

// Reads the set whose `[` stands before `at`, and leaves `at` behind its `]`.
Bytes read_set(std::string_view glob, std::size_t& at) {
  const auto next = [&] {
    if (at == glob.size()) throw BadGlob("a `[` is never closed");
    return glob[at++];
  };
  Bytes set;
  char c = next();
  const bool negated = c == '!' || c == '^';
  if (negated) c = next();
  for (bool first = true; c != ']' || first; c = next(), first = false) {
    if (c == '[' && glob.substr(at).starts_with(':')) {
      const std::size_t end = glob.find(":]", at + 1);
      const Bytes* named =
          end == glob.npos ? nullptr : named_set(glob.substr(at + 1, end - at - 1));
      if (named) {
        set |= *named;
        at = end + 2;
        continue;
      }
    }
    if (c == '\\') c = next();
    char last = c;
    if (glob.substr(at).starts_with('-') && !glob.substr(at + 1).starts_with(']')) {
      ++at;
      last = next();
      if (last == '\\') last = next();
      if (byte(last) < byte(c)) throw BadGlob("a range in `[]` goes backwards");
    }
    for (std::size_t each = byte(c); each <= byte(last); ++each) set.set(each);
  }
  return negated ? ~set : set;
}

// Writes out the alternatives in braces.
class Braces {
 public:
  explicit Braces(std::string_view glob) : glob_(glob) {}

  // All that may stand here, up to the end of the alternative or of the glob.
  std::vector<std::string> read(int depth = 0) {
    if (depth > 100) too_many();
    std::vector<std::string> all = {""};
    while (at_ < glob_.size()) {
      const std::size_t begin = at_;
      const char c = glob_[at_];
      if (depth > 0 && (c == ',' || c == '}')) return all;
      ++at_;
      if (c == '{') {
        all = joined(all, inside(depth));
        continue;
      }
      if (c == '[') read_set(glob_, at_);
      if (c == '\\' && at_++ == glob_.size()) throw BadGlob("a `\\` stands at the end");
      for (std::string& each : all) each += glob_.substr(begin, at_ - begin);
    }
    if (depth > 0) throw BadGlob("a `{` is never closed");
    return all;
  }

 private:
  [[noreturn]] static void too_many() { throw BadGlob("it has too many alternatives"); }

  std::vector<std::string> inside(int depth) {
    std::vector<std::string> all;
    do {
      std::ranges::move(read(depth + 1), std::back_inserter(all));
    } while (glob_[at_++] == ',');
    return all;
  }

  std::vector<std::string> joined(const std::vector<std::string>& starts,
                                  const std::vector<std::string>& ends) const {
    constexpr std::size_t kMostBytes = 1 << 20;
    if (starts.size() * ends.size() > kMostBytes / glob_.size()) too_many();
    std::vector<std::string> all;
    for (const std::string& start : starts) {
      for (const std::string& end : ends) all.push_back(start + end);
    }
    return all;
  }

  const std::string_view glob_;
  std::size_t at_ = 0;
};

}  // namespace

Glob::Glob(std::string_view glob, GlobOptions options) : options_(options) {
  try {
    for (const std::string& alternative : Braces(glob).read()) {
      alternatives_.push_back(read(alternative));
    }
  } catch (const BadGlob& fault) {
    throw BadGlob("`" + std::string(glob) + "` is no valid glob: " + fault.what());
  }
}

Glob::Steps Glob::read(std::string_view glob) {
  Steps steps;
  for (std::size_t at = 0; at < glob.size();) {
    const std::size_t begin = at;
    char c = glob[at++];
    if (c == '?') {
      steps.push_back({Step::any});
    } else if (c == '[') {
      steps.push_back({Step::one_of, static_cast<std::uint32_t>(sets_.size())});
      sets_.push_back(read_set(glob, at));
    } else if (c == '*') {
      at = std::min(glob.find_first_not_of('*', at), glob.size());
      // Two stars are special when they have the place of a name to themselves.
      const bool alone = at - begin > 1 && (begin == 0 || glob[begin - 1] == '/') &&
                         (at == glob.size() || glob[at] == '/');
      steps.push_back({!alone ? Step::stars : at == glob.size() ? Step::rest : Step::directories});
      if (alone) ++at;  // with the slash behind them
    } else {
      if (c == '\\') c = glob[at++];
      steps.push_back({Step::character, byte(options_.ignore_case ? to_lower(c) : c)});
    }
  }
  return steps;
}

bool Glob::accepts(Step step, char c) const {
  if (step.kind == Step::character) {
    return byte(options_.ignore_case ? to_lower(c) : c) == step.value;
  }
  if (c == '/' && !options_.wildcards_match_slash) return false;
  if (step.kind == Step::any) return true;
  const Bytes& set = sets_[step.value];
  const bool is_letter = to_lower(c) >= 'a' && to_lower(c) <= 'z';
  return set[byte(c)] || (options_.ignore_case && is_letter && set[byte(c) ^ 32]);
}

bool Glob::matches(std::string_view path) const {
  return std::ranges::any_of(alternatives_,
                             [&](const Steps& steps) { return matches(steps, path); });
}

// Everything open takes as little as it can at first. When a later step fails, the last star
// takes one character more; when that can't help, the last `**/` takes one directory more.
// Whatever came before these would only lead to the same places again.
bool Glob::matches(const Steps& steps, std::string_view path) const {
  constexpr std::size_t kNone = -1;
  struct Retry {
    std::size_t step = kNone, at = 0;
  };
  Retry star, tree;
  for (std::size_t step = 0, at = 0;;) {
    if (step == steps.size()) {
      if (at == path.size()) return true;
    } else if (steps[step].kind == Step::rest) {
      return true;
    } else if (steps[step].kind == Step::stars) {
      star = {++step, at};
      continue;
    } else if (steps[step].kind == Step::directories) {
      tree = {++step, at};
      star = {};
      continue;
    } else if (at < path.size() && accepts(steps[step], path[at])) {
      ++step, ++at;
      continue;
    }
    if (star.step != kNone && star.at < path.size() &&
        (path[star.at] != '/' || options_.wildcards_match_slash)) {
      step = star.step;
      at = ++star.at;
    } else if (tree.step != kNone && (at = path.find('/', tree.at)) != path.npos) {
      step = tree.step;
      tree.at = ++at;
      star = {};
    } else {
      return false;
    }
  }
}

}  // namespace brask::search
