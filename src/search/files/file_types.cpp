/*
 * Keeps a map from type names to globs, and a list of choices in the order they were made. `add`
 * and `clear` change the map; `choose` copies the globs of a type into the list, so later changes
 * of the type don't reach it. `wants` reads only the list and `selected_`.
 */
#include "search/files/file_types.h"

#include <algorithm>
#include <ranges>

#include "base/text/letters.h"
#include "search/files/known_types.h"

namespace brask::search {

namespace {

// Empty parts are kept: "web:" gives "web" and "", which lets `add` refuse it.
std::vector<std::string> parts_of(std::string_view text, char separator) {
  std::vector<std::string> parts;
  for (const auto part : std::views::split(text, separator)) {
    parts.emplace_back(part.begin(), part.end());
  }
  return parts;
}

// Letters of any script, and digits.
bool is_name(std::string_view text) {
  // `all` is reserved, since `choose` takes it for every type.
  return !text.empty() && text != "all" &&
         std::ranges::all_of(text, [](char c) { return is_letter_or_digit(c) || (c & 0x80); });
}

}  // namespace

FileTypes::FileTypes() {
  for (const std::string& line : parts_of(kKnownTypes, '\n')) {
    const std::vector<std::string> words = parts_of(line, ' ');
    // An empty line has no words, so `words[0]` must not be reached.
    if (line.empty()) continue;
    // The first word loses its last character to become the name. Several lines for one name add
    // up.
    auto& globs = types_[words[0].substr(0, words[0].size() - 1)];
    globs.insert(globs.end(), words.begin() + 1, words.end());
  }
}

void FileTypes::clear(const std::string& name) { types_.erase(name); }

void FileTypes::add(std::string_view definition) {
  const std::vector<std::string> parts = parts_of(definition, ':');
  const auto refuse = [&] {
    throw Failure("`" + std::string(definition) +
                  "` defines no file type: write web:*.html, or web:include:html,css");
  };
  if (!is_name(parts[0])) refuse();
  std::vector<std::string> globs;
  if (parts.size() == 2 && !parts[1].empty()) {
    // Made only to throw for an invalid glob before the type is changed.
    const Glob valid(parts[1]);
    globs.push_back(parts[1]);
  } else if (parts.size() == 3 && parts[1] == "include") {
    for (const std::string& name : parts_of(parts[2], ',')) {
      const auto type = types_.find(name);
      if (type == types_.end()) refuse();
      globs.insert(globs.end(), type->second.begin(), type->second.end());
    }
  } else {
    refuse();
  }
  // The map changes only now, when every part has been checked. Collecting the globs apart also
  // lets a type include itself.
  auto& all = types_[parts[0]];
  all.insert(all.end(), globs.begin(), globs.end());
}

void FileTypes::choose(const std::string& name, bool wanted) {
  selected_ |= wanted;
  const auto add = [&](const std::vector<std::string>& globs) {
    for (const std::string& glob : globs) choices_.push_back({Glob(glob), wanted});
  };
  if (name == "all") {
    for (const auto& [_, globs] : types_) add(globs);
    return;
  }
  const auto type = types_.find(name);
  if (type == types_.end()) throw Failure("There is no file type called `" + name + "`");
  add(type->second);
}

bool FileTypes::wants(std::string_view file_name) const {
  // From the back, so that the last choice that fits decides.
  for (const Choice& choice : choices_ | std::views::reverse) {
    if (choice.glob.matches(file_name)) return choice.wanted;
  }
  // After only `negate`, a file that fits no choice is wanted; after any `select` it isn't.
  return !selected_;
}

}  // namespace brask::search
