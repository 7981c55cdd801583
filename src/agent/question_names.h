// What questions to the user are called, and which of them an answer means.
//
// Models choose the ids of their calls. They choose the same one again, in one session and in
// several at once, so the id of a call says too little of what the user has seen.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/async/fair_guarded.h"

namespace brask {

class Database;

struct QuestionName {
  std::string id;    // no other question ever has it
  std::string call;  // what its session may call it as well; no other question there ever has it
};

// The first question about a call keeps the call's own id, if it can. The calls that were asked
// about stand in a file, which several daemons share: an answer may come when the one that has
// asked is gone. Without a file they count only as long as this lives.
class QuestionNames {
 public:
  explicit QuestionNames(std::filesystem::path file = {});
  ~QuestionNames();

  QuestionName give(const std::string& session, const std::string& call);

 private:
  const std::filesystem::path file_;
  FairGuarded<std::unique_ptr<Database>> calls_;  // opened for the first question
};

// As an answer names its question.
struct AnsweredQuestion {
  std::string name;          // the question's own id, or what its session calls it
  std::string session = {};  // blank when the answer names none
  bool is_id = false;        // the name is an id, which means no other session's question
};

struct OpenQuestion {
  QuestionName name;
  std::set<std::string> sessions;  // that show it
};

// Gives its id, or nothing when nobody waits for that answer. Throws Failure when it may mean
// several, also such as are answered by now.
std::optional<std::string> find_question(const std::vector<OpenQuestion>& open,
                                         const AnsweredQuestion& answered);

}  // namespace brask
