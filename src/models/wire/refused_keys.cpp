#include "models/wire/refused_keys.h"

#include <map>

#include "base/async/guarded.h"

namespace brask {

namespace {

using Refusals = Guarded<std::map<std::string, std::string>>;  // by the id of the model

Refusals& refusals() {
  static Refusals& refusals = *new Refusals;
  return refusals;
}

}  // namespace

void note_refused_key(const std::string& model_id, std::string answer) {
  refusals().lock()->insert_or_assign(model_id, std::move(answer));
}

void forget_refused_key(const std::string& model_id) { refusals().lock()->erase(model_id); }

std::optional<std::string> refused_key(const std::string& model_id) {
  const auto all = refusals().lock();
  const auto found = all->find(model_id);
  return found == all->end() ? std::nullopt : std::optional(found->second);
}

}  // namespace brask
