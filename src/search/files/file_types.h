// FileTypes: which files a search wants by their type, such as "rust" or "markdown".
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "search/files/glob.h"

namespace brask::search {

// What is known at first stands in known_types.h. Types are changed first, and then chosen:
// a choice takes them as they are.
class FileTypes {
 public:
  FileTypes();

  // Forgets a type, so that it can be made anew.
  void clear(const std::string& name);

  // Adds to a type, or makes one: "web:*.html", or "web:include:html,css" for all that other
  // types have. Throws Failure when it is neither.
  void add(std::string_view definition);

  // Names a type that is wanted, or one that isn't; "all" is every type. Of several choices
  // that fit a file, the last decides. Throws Failure for an unknown type.
  void select(const std::string& name) { choose(name, true); }
  void negate(const std::string& name) { choose(name, false); }

  // When types were selected, only those are wanted.
  bool wants(std::string_view file_name) const;

 private:
  struct Choice {
    Glob glob;
    bool wanted;
  };

  void choose(const std::string& name, bool wanted);

  std::map<std::string, std::vector<std::string>, std::less<>> types_;
  std::vector<Choice> choices_;
  bool selected_ = false;
};

}  // namespace brask::search
