/*
 * Keeps a queue of offers for each tool name, and builds the catalog from the tools at the front
 * of the queues. An offer first takes out what the scope had, then puts in the new tools, drops
 * the names whose queues are left empty, and compiles last. A changed description of the lookup
 * compiles as well.
 */
#include "agent/turn/tool_set.h"

#include <algorithm>
#include <atomic>
#include <map>
#include <set>

#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/in_quotes.h"

namespace brask {

ToolSet::Scope ToolSet::new_scope() {
  static std::atomic<Scope> last = 0;
  return ++last;
}

std::vector<std::string> ToolSet::offer(Scope scope, const std::vector<Tool>& tools) {
  // Where its old offers stand among those of each name, for the new ones.
  std::map<std::string, std::size_t> places;
  for (Offers& offers : names_) {
    // One hit is enough: duplicates in a batch are refused, so a scope has at most one offer in a
    // queue.
    const auto old = std::ranges::find(offers.queue, scope, &Offer::scope);
    if (old == offers.queue.end()) continue;
    places[offers.name] = old - offers.queue.begin();
    offers.queue.erase(old);
  }

  std::vector<std::string> refusals;
  std::set<std::string> taken;
  for (const Tool& tool : tools) {
    const std::string name = tool->name();
    const std::string quoted = in_quotes(name);
    if (name == kGetToolSpec || name == kCallDeferredTool) {
      refusals.push_back(fill_in("tool name {} is reserved for deferred dispatch", quoted));
      continue;
    }
    if (!taken.insert(name).second) {
      refusals.push_back(fill_in("duplicate tool name {} in registration batch", quoted));
      continue;
    }
    auto offers = std::ranges::find(names_, name, &Offers::name);
    if (offers == names_.end()) offers = names_.insert(offers, {name, {}});
    auto& queue = offers->queue;
    // Tools of one name share a queue only if their origins are equal, as they are when neither
    // has one. The scope's own old offer is already gone, so it can't conflict.
    if (!queue.empty() && queue.front().tool->origin() != tool->origin()) {
      refusals.push_back(fill_in("tool {} conflicts with the registration in scope {}", quoted,
                                 queue.front().scope));
      continue;
    }
    const auto place = places.find(name);
    const std::size_t at = place == places.end() ? queue.size() : place->second;
    queue.insert(queue.begin() + std::min(at, queue.size()), {scope, tool});
  }
  // Not earlier, or a name that is offered again would lose its place among the others.
  std::erase_if(names_, [](const Offers& offers) { return offers.queue.empty(); });
  for (const std::string& refusal : refusals) {
    log_warning("agent", "Tool registration rejected: " + refusal);
  }

  compile();
  return refusals;
}

void ToolSet::describe_lookup(Json spec) {
  if (spec == lookup_) return;
  lookup_ = std::move(spec);
  compile();
}

void ToolSet::compile() {
  std::vector<Tool> active;
  for (const Offers& offers : names_) {
    if (!leaves_out(offers.name)) active.push_back(offers.queue.front().tool);
  }
  catalog_ = ToolCatalog(active, lookup_);
}

}  // namespace brask
