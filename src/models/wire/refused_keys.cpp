#include "models/wire/refused_keys.h"

#include <map>

#include "base/async/guarded.h"

namespace brask {

namespace {

struct Refusals {
  std::map<std::string, std::string> answers;  // by the id of the model
  TellRefusedKey tell;
};

Guarded<Refusals>& refusals() {
  static Guarded<Refusals>& refusals = *new Guarded<Refusals>;
  return refusals;
}

// Gives whom to tell, if that is news.
TellRefusedKey take(const std::string& model_id, std::optional<std::string> answer) {
  const auto all = refusals().lock();
  const auto known = all->answers.find(model_id);
  const bool is_known = known != all->answers.end();
  if (is_known ? answer == known->second : !answer) return nullptr;
  if (answer) {
    all->answers.insert_or_assign(model_id, *std::move(answer));
  } else {
    all->answers.erase(known);
  }
  return all->tell;
}

}  // namespace

void note_refused_key(const std::string& model_id, std::string answer) {
  if (const auto tell = take(model_id, answer)) tell(model_id, answer);
}

void forget_refused_key(const std::string& model_id) {
  if (const auto tell = take(model_id, std::nullopt)) tell(model_id, std::nullopt);
}

std::optional<std::string> refused_key(const std::string& model_id) {
  const auto all = refusals().lock();
  const auto found = all->answers.find(model_id);
  return found == all->answers.end() ? std::nullopt : std::optional(found->second);
}

void share_refused_keys(TellRefusedKey tell) { refusals().lock()->tell = std::move(tell); }

void hear_refused_key(const std::string& model_id, std::optional<std::string> answer) {
  take(model_id, std::move(answer));
}

}  // namespace brask
