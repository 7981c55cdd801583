// ToolSet: the tools of a session while it is open. Its mode offers some, and so do others
// that come and go: servers, extensions, agents.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "agent/turn/tool_catalog.h"

namespace brask {

// Used by one task at a time, and not while calls run.
class ToolSet {
 public:
  using Tool = ToolCatalog::Tool;
  // Who offers tools.
  using Scope = std::uint64_t;

  // A scope that nobody else in this process has.
  static Scope new_scope();

  // What the scope offers from now on, in place of what it offered before: nothing, when it
  // goes. Where two scopes have a tool of one name the first keeps it, and the other's takes its
  // place when the first gives it up. A tool that can't be taken is left out; gives the reasons,
  // which the log tells as well.
  std::vector<std::string> offer(Scope scope, const std::vector<Tool>& tools);

  // The model never hears of a tool that is left out, whoever offers it. What the rule says of a
  // name is asked with every offer.
  using Rule = std::function<bool(std::string_view name)>;
  void leave_out(Rule rule) { leaves_out_ = std::move(rule); }
  bool leaves_out(std::string_view name) const { return leaves_out_ && leaves_out_(name); }

  // How "GetToolSpec" is described from now on, whatever comes and goes; null: by what is there.
  void describe_lookup(Json spec);

  // Holds until the next offer, or the next description.
  const ToolCatalog& catalog() const { return catalog_; }

 private:
  struct Offer {
    Scope scope;
    Tool tool;
  };
  // All tools of one name. The name keeps its place among the others as long as it has any.
  struct Offers {
    std::string name;
    std::vector<Offer> queue;  // the model sees the first
  };

  void compile();

  std::vector<Offers> names_;
  Rule leaves_out_;
  Json lookup_;
  ToolCatalog catalog_;
};

}  // namespace brask
