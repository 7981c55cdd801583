/*
 * Passes each event of a session on to its extensions, in the order of `mounted_`, and makes one
 * answer of theirs: texts are joined, argument changes build on each other, and a block, an abort
 * or a refusal ends the round. Mounting gives each extension a tool scope of its own, through
 * which its tools are later replaced or withdrawn. restore() and new_states() share `kept`, the
 * state last read from or handed out for the history, so that only changes are reported.
 */
#include "agent/turn/extension_runtime.h"

#include <algorithm>
#include <map>
#include <ranges>

namespace brask {

namespace {

constexpr const char* kState = "state";

// A blank line comes only between two texts that aren't empty: "a", "" and "b" give "a\n\nb".
void add_paragraph(std::string& all, const std::string& text) {
  if (!all.empty() && !text.empty()) all += "\n\n";
  all += text;
}

}  // namespace

void ExtensionRuntime::mount(Group group, const Extensions& extensions,
                             const ExtensionMountCtx& session, ToolSet& tools) {
  const std::size_t before = mounted_.size();
  try {
    for (const auto& extension : extensions) {
      // A fresh copy for each, so that the prompts and tools of one aren't taken for those of the
      // next.
      ExtensionMountCtx place = session;
      extension->on_mount(place);
      // Listed before its tools are offered: if offering throws, the handler below finds it and
      // unmounts it. One whose on_mount() throws isn't listed yet and gets no on_unmount().
      mounted_.push_back({.group = group,
                          .extension = extension,
                          .tools = ToolSet::new_scope(),
                          .prompts = std::move(place.prompts)});
      if (!place.tools.empty()) tools.offer(mounted_.back().tools, place.tools);
    }
  } catch (...) {
    // Goes back to the old length, newest first, so that extensions mounted by earlier calls stay.
    // Offering an empty set under the scope withdraws the tools.
    while (mounted_.size() > before) {
      const Mounted last = std::move(mounted_.back());
      mounted_.pop_back();
      last.extension->on_unmount();
      tools.offer(last.tools, {});
    }
    throw;
  }
}

// All of the group leave the list before the first on_unmount() is called. They are then unmounted
// in reverse, so that a later one goes before those it was mounted after.
void ExtensionRuntime::unmount(Group group, ToolSet& tools) {
  std::vector<Mounted> leaving;
  std::erase_if(mounted_, [&](Mounted& it) {
    if (it.group != group) return false;
    leaving.push_back(std::move(it));
    return true;
  });
  for (const Mounted& it : leaving | std::views::reverse) {
    it.extension->on_unmount();
    tools.offer(it.tools, {});
  }
}

std::string ExtensionRuntime::extend(std::string prompt) const {
  for (const Mounted& it : mounted_) {
    for (const std::string& text : it.prompts) {
      // Makes sure of a blank line before each text, whether or not the prompt ends its last line:
      // "a" and "a\n" both become "a\n\nb".
      if (!prompt.empty() && !prompt.ends_with('\n')) prompt += '\n';
      prompt.append("\n").append(text);
    }
  }
  return prompt;
}

void ExtensionRuntime::restore(const SessionTree& history) {
  static const Json kNone = JsonObject();
  // The keys and pointers refer to entries of `history` and are used only during this call; what
  // is kept is a copy.
  std::map<std::string_view, const Json*> states;
  // Extensions keep other notes there as well.
  const auto state_in = [](const SessionEntry& entry) {
    const auto* note = entry.kind.as<ExtensionState>();
    const Json* state = note ? note->payload.find(kState) : nullptr;
    return std::pair(state ? std::string_view(note->extension_id) : std::string_view(), state);
  };
  // Goes through the entries of all branches first. An extension with a state only on another
  // branch is thus set back to an empty one, instead of keeping what that branch had made of it.
  // One without any state in the history isn't called.
  for (const auto& entry : history.entries()) {
    if (const auto [id, state] = state_in(*entry); state) states[id] = &kNone;
  }
  if (states.empty()) return;
  for (const SessionEntry* entry : history.active_branch()) {
    if (const auto [id, state] = state_in(*entry); state) states[id] = state;
  }
  for (Mounted& it : mounted_) {
    const auto found = states.find(it.extension->id());
    if (found == states.end()) continue;
    it.kept = *found->second;
    it.extension->restore(it.kept);
  }
}

// Takes the states as stored once they are returned, so the caller must write them down: a second
// call doesn't give them again. An extension whose state is still an empty object isn't reported,
// since `kept` starts as one.
std::vector<ExtensionState> ExtensionRuntime::new_states() {
  std::vector<ExtensionState> states;
  for (Mounted& it : mounted_) {
    Json state = it.extension->state();
    if (state == it.kept) continue;
    it.kept = state;
    states.push_back({std::string(it.extension->id()), {{kState, std::move(state)}}});
  }
  return states;
}

void ExtensionRuntime::before_turn(BeforeTurnCtx& turn, ToolSet& tools, Laps& laps) const {
  for (const Mounted& it : mounted_) {
    // Cleared each time, or the tools of one extension would be offered again under the scope of
    // the next. One that sets none keeps those it has.
    turn.tools.reset();
    it.extension->before_turn(turn);
    laps.end(it.extension->id());
    if (turn.tools) tools.offer(it.tools, *turn.tools);
    // Checked last, so that the extension that aborts still has its time and its tools recorded.
    if (turn.abort_reason) return;
  }
}

bool ExtensionRuntime::transform_context(TransformContextCtx request) const {
  if (mounted_.empty()) return false;
  const WireItems before = request.items;
  for (const Mounted& it : mounted_) it.extension->transform_context(request);
  // Compares the result of all with the start, so changes that cancel each other out count as
  // none.
  return request.items != before;
}

std::string ExtensionRuntime::news() const {
  std::string all;
  for (const Mounted& it : mounted_) add_paragraph(all, it.extension->news());
  return all;
}

// `holds` doesn't know what has been gathered in `all`, so two extensions that miss the same text
// both bring it back.
std::string ExtensionRuntime::after_compaction(const HoldsText& holds) const {
  std::string all;
  for (const Mounted& it : mounted_) add_paragraph(all, it.extension->after_compaction(holds));
  return all;
}

CompactionContribution ExtensionRuntime::before_compaction(std::uint64_t tokens,
                                                           std::string_view trigger) const {
  CompactionContribution all;
  for (const Mounted& it : mounted_) {
    auto one = it.extension->before_compaction(tokens, trigger);
    // A finished summary needs no instructions, so those gathered so far are dropped and later
    // extensions aren't asked.
    if (one.replacement_summary) return {.replacement_summary = std::move(one.replacement_summary)};
    if (is_blank(one.instructions.value_or(""))) continue;
    all.instructions = (all.instructions ? *all.instructions + "\n" : "") + *one.instructions;
  }
  return all;
}

bool ExtensionRuntime::rules_out(std::string_view tool) const {
  return std::ranges::any_of(mounted_,
                             [&](const Mounted& it) { return it.extension->rules_out(tool); });
}

ToolCallDecision ExtensionRuntime::before_tool_call(std::string_view tool, std::string_view call,
                                                    const Json& arguments) const {
  ToolCallDecision decision;
  for (const Mounted& it : mounted_) {
    auto one = it.extension->before_tool_call(
        tool, call, decision.rewritten_arguments ? *decision.rewritten_arguments : arguments);
    // Returned alone, without earlier rewrites or the wish to ask the user, as a blocked call
    // needs neither.
    if (one.blocked) return one;
    if (one.rewritten_arguments) decision.rewritten_arguments = std::move(one.rewritten_arguments);
    // Once one wants the user asked, a later extension can't take that back.
    decision.needs_user |= one.needs_user;
  }
  return decision;
}

void ExtensionRuntime::after_tool_execution(std::string_view tool, std::string_view call,
                                            const Json& arguments, bool may_have_changed_files,
                                            const ToolOutput& output) const {
  for (const Mounted& it : mounted_) {
    it.extension->after_tool_execution(tool, call, arguments, may_have_changed_files, output);
  }
}

SettlementDecision ExtensionRuntime::after_turn(const AfterTurnContext& turn) const {
  SettlementDecision all;
  for (const Mounted& it : mounted_) {
    auto decision = it.extension->after_turn(turn);
    if (decision.kind != SettlementDecision::Kind::accept) return decision;
    if (!decision.text.empty()) all.text += (all.text.empty() ? "" : "\n") + decision.text;
  }
  // Comes only after each extension has accepted in after_turn(), so a check here sees what all of
  // them did there. The first reason rejects the end, and the gathered texts are dropped.
  for (const Mounted& it : mounted_) {
    if (auto reason = it.extension->validate_settlement()) {
      return {SettlementDecision::Kind::reject, *std::move(reason)};
    }
  }
  return all;
}

void ExtensionRuntime::on_steering(const std::string& text) const {
  for (const Mounted& it : mounted_) it.extension->on_steering(text);
}

void ExtensionRuntime::on_turn_end(const WireItems& items) const {
  for (const Mounted& it : mounted_) it.extension->on_turn_end(items);
}

void ExtensionRuntime::on_branch_switch(std::string_view leaf) const {
  for (const Mounted& it : mounted_) it.extension->on_branch_switch(leaf);
}

}  // namespace brask
