// JointChange: several files of a scope change together, or none of them does. When the process
// dies in between, whoever locks the scope next takes back what was left half done.
//
//   JointChange change(lock.scope(), lock.root());
//   change.write({{"MEMORY.md", {before, after}}, {"topics/build.md", {std::nullopt, text}}});
//   change.keep();
//
// Only the holder of the scope's lock may use one.
#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"
#include "memory/records/memory_records.h"

namespace brask {

class JointChange {
 public:
  JointChange(MemoryScope scope, std::filesystem::path root)
      : scope_(scope), root_(std::move(root)) {}
  // Takes back what wasn't kept.
  ~JointChange();
  JointChange(const JointChange&) = delete;
  JointChange& operator=(const JointChange&) = delete;

  // Files by their names, from the root of the scope. Throws Failure, also when one doesn't hold
  // any more what it did; then some may be written.
  struct Texts {
    std::optional<std::string> before;
    std::string after;
  };
  void write(const std::map<std::string, Texts>& files);
  void keep();

  // Whether somebody is changing that scope, or has died meanwhile.
  static bool unfinished(const std::filesystem::path& root);
  // What people have written into a file since stays. Throws Failure.
  static void take_back(MemoryScope scope, const std::filesystem::path& root);

 private:
  struct Step {
    std::string file;
    std::optional<std::string> before;  // in base64, since people may have written anything
    std::string after;                  // its hash
    static void fields(auto& f, auto& it) {
      f("file", it.file, required);
      f("before", it.before);
      f("after", it.after, required);
    }
  };
  struct Journal {
    std::vector<Step> steps;
    static void fields(auto& f, auto& it) { f("steps", it.steps, required); }
  };

  const MemoryScope scope_;
  const std::filesystem::path root_;
  std::vector<Step> steps_;
};

}  // namespace brask
