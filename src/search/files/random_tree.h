// For tests: small trees whose ignore files trip over each other, and what ripgrep makes of them.
#pragma once

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <string_view>
#include <vector>

namespace brask::search {

using Names = std::vector<std::string>;

// Missing parent directories are made first, so a test can name a deep path at once. A file that
// is there already gets the new text in place of the old.
inline void write(const std::filesystem::path& file, std::string_view text = "") {
  create_directories(file.parent_path());
  std::ofstream(file) << text;
}

// The sorted names that ripgrep lists in a directory.
inline Names listed_by_ripgrep(const std::filesystem::path& directory, const std::string& options) {
  // The quotes keep directory names such as "a " and "{a,b}" whole in the shell, and -0 ends each
  // name with a zero byte, so blanks in names come through.
  const std::string command =
      "cd '" + directory.string() + "' && rg --no-config --files -0 " + options + " 2>/dev/null";
  std::FILE* const pipe = ::popen(command.c_str(), "r");
  // Starts with one empty name to append to, and each zero byte opens another. So "a", 0, "b", 0
  // leaves "a", "b" and an empty one, which is dropped at the end; no output leaves no names.
  Names names = {""};
  for (int c; (c = std::fgetc(pipe)) != EOF;) {
    if (c == 0) {
      names.emplace_back();
    } else {
      names.back() += static_cast<char>(c);
    }
  }
  ::pclose(pipe);
  names.pop_back();
  std::ranges::sort(names);
  return names;
}

// The same number gives the same tree.
class RandomTree {
 public:
  explicit RandomTree(int number) : random_(static_cast<unsigned>(number)) {}

  bool one_in(int count) { return below(count) == 0; }
  // The count has to be at least 1, or the range of the distribution is empty.
  int below(int count) { return std::uniform_int_distribution(0, count - 1)(random_); }
  std::string one_of(const Names& choices) {
    return choices[static_cast<std::size_t>(below(static_cast<int>(choices.size())))];
  }

  // A line of an ignore file. Avoids what ripgrep and git take differently.
  std::string rule() {
    // What is repeated in a list is drawn more often: here 4 of 13 rules get no prefix.
    std::string rule = one_of({"", "", "", "", "!", "!", "/", "/", "!/", "**/", "\\", "#", " "});
    for (int names = 1 + below(3); names > 0; --names) {
      if (one_in(6)) {
        rule += "**";
      } else {
        for (int pieces = 1 + below(3); pieces > 0; --pieces) {
          rule += one_of({"a", "a", "b", "b", ".c", "*", "*", "?", "[ab]", "[a-c]", "{a,b}",
                          "{b,*.c}", "\\a", " ", "A"});
        }
      }
      if (names > 1) rule += "/";
    }
    rule += one_of({"", "", "", "", "/", "/", "/**", "/*", " ", "  ", "\\ ", "\t"});
    const bool empty = rule.find_first_not_of("! \t") == rule.npos;
    // A rule of nothing but "!" and blanks, or with three stars in a row, becomes a plain "a".
    return empty || rule.find("***") != rule.npos ? "a" : rule;
  }

  // Each level passes on one less, so directories nest at most three deep below the top.
  void make(const std::filesystem::path& directory, int depth = 3) {
    create_directories(directory);
    if (one_in(5)) write(directory / ".git/info/exclude", one_in(2) ? rules() : "");
    if (one_in(2)) write(directory / ".gitignore", rules());
    if (one_in(4)) write(directory / ".ignore", rules());
    for (int entries = 2 + below(6); entries > 0; --entries) {
      const std::filesystem::path entry =
          directory / one_of({"a", "b", "c", "ab", "ba", "a.c", "b.c", "aab", "A", "a ", " a", ".a",
                              ".b.c", "#a", "!a", "a b", "**", "{a,b}"});
      // Looks at the link itself. A link that leads nowhere would otherwise seem free, and
      // creating the entry over it would fail.
      if (exists(symlink_status(entry))) continue;
      if (one_in(8)) {
        create_symlink(one_of({"a", "b", ".", "../a.c", "nowhere"}), entry);
      } else if (depth > 0 && one_in(2)) {
        make(entry, depth - 1);
      } else {
        write(entry);
      }
    }
  }

  // One of the directories in it, or itself.
  std::filesystem::path some_directory(const std::filesystem::path& top) {
    for (const auto& entry : std::filesystem::directory_iterator(top)) {
      // A link is ruled out first, because is_directory follows it.
      if (one_in(10) && !entry.is_symlink() && entry.is_directory()) return entry.path();
    }
    return top;
  }

 private:
  std::string rules() {
    std::string text;
    for (int rules = 1 + below(5); rules > 0; --rules) text += rule() + one_of({"\n", "\r\n"});
    return text;
  }

  // Every choice draws from it, so one more draw changes all that follows for the same number.
  std::mt19937 random_;
};

}  // namespace brask::search
