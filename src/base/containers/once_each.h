// once_each: a function that remembers its answers, for a question that takes long and is asked
// about the same again and again.
//
//   auto is_there = once_each([](const std::string& path) { return fs::exists(path); });
//   std::erase_if(notes, [&](const Note& note) { return !is_there(note.path); });
#pragma once

#include <map>
#include <string>
#include <type_traits>

namespace brask {

template <class Answer>
auto once_each(Answer answer) {
  using Answers = std::map<std::string, std::invoke_result_t<Answer&, const std::string&>>;
  return [answer, known = Answers()](const std::string& text) mutable {
    auto found = known.find(text);
    if (found == known.end()) found = known.emplace(text, answer(text)).first;
    return found->second;
  };
}

}  // namespace brask
