/*
 * Keeps a session's tree of entries in step with its file, and builds from the active branch what
 * a model is to see. Lines of the file come in through read, take and ingest; new entries go
 * through add, which first reads what the file has gained, then writes, then ingests. The
 * conversation ends at active_leaf_, and active_branch follows the parents from there to the root.
 * Reading drops the entries when the file was replaced, so pointers to them may not outlive the
 * next read.
 */
#include "agent/history/session_tree.h"

#include <algorithm>
#include <system_error>

#include "agent/history/convert_items.h"
#include "agent/history/image_budget.h"
#include "agent/history/summary_text.h"
#include "agent/history/user_words.h"
#include "base/log/log.h"
#include "base/text/in_quotes.h"
#include "base/text/trim.h"
#include "base/time/wall_clock.h"
#include "models/wire/wire_items.h"

namespace brask {

namespace {

// Gives what `work` gives.
auto with_file(auto work) {
  try {
    return work();
  } catch (const std::system_error& error) {
    throw SessionTreeError("session tree error: I/O error: " + error.code().message());
  }
}

bool is_json(std::string_view text) {
  try {
    parse_json(text);
    return true;
  } catch (const JsonError&) {
    return false;
  }
}

SessionEntry new_entry(SessionEntryKind kind, std::optional<std::string> turn_id = std::nullopt) {
  return {.id = new_entry_id(),
          .timestamp_ms = static_cast<std::uint64_t>(unix_milliseconds()),
          .turn_id = std::move(turn_id),
          .kind = std::move(kind)};
}

// Whoever checks the work of agents notes it before and after each check.
constexpr std::string_view kVerifyLoop = "brask.verify_loop";

bool is_cut(const SessionEntry* entry) { return entry->kind.as<CompactionCut>(); }

// Services refuse the result of a call that nobody has made, since its line is damaged.
void drop_unasked_results(ModelContext& context) {
  // Grows along the way, so a result counts as asked only if its call stands earlier or in the
  // same item.
  std::set<std::string> asked;
  const auto is_unasked = [&](const Json& item) {
    return std::ranges::any_of(ItemCalls(item).answered,
                               [&](const std::string& id) { return !asked.contains(id); });
  };
  for (std::size_t at = 0; at < context.items.size();) {
    Json& item = context.items[at];
    for (std::string& id : ItemCalls(item).made) asked.insert(std::move(id));
    // One unasked result doesn't cost the whole item if that has a list of parts: of results for a
    // and b, where only a was asked, b goes and a stays. Without such a list, or with nothing left
    // in it, the item goes.
    bool is_empty = is_unasked(item);
    for (const char* name : {"content", "parts"}) {
      JsonArray* parts = is_empty ? item.array(name) : nullptr;
      if (!parts) continue;
      std::erase_if(*parts, [&](const Json& part) {
        return is_unasked({{name, JsonArray{part}}});
      });
      is_empty = parts->empty();
    }
    if (is_empty) {
      context.items.erase(context.items.begin() + at);
      context.origins.erase(context.origins.begin() + at);
    } else {
      ++at;
    }
  }
}

void add_facts(BranchFacts& facts, const SessionEntry& entry, const SessionEntry* before) {
  if (const auto* result = entry.kind.as<ExtensionState>()) {
    // A check is two neighbouring states of one turn: the first tells what was intended, the
    // second what came of it.
    const auto* intent = before ? before->kind.as<ExtensionState>() : nullptr;
    if (intent && entry.turn_id == before->turn_id && intent->extension_id == kVerifyLoop &&
        result->extension_id == kVerifyLoop) {
      facts.add_check(entry.id, intent->payload, result->payload);
    }
    return;
  }
  const auto* item = entry.kind.as<WireItem>();
  if (!item) return;
  if (item->fact_receipt) {
    std::visit([&](const auto& found) { facts.add(entry.id, found); },
               static_cast<const FactReceipt::variant&>(*item->fact_receipt));
  } else if (const auto words = words_of_user(*item)) {
    facts.add(entry.id, UserFacts::in(words->text));
  }
}

}  // namespace

SessionTree SessionTree::open(std::filesystem::path path, const SessionHeader& header) {
  SessionTree tree;
  const bool is_new = with_file([&] { return !std::filesystem::exists(path); });
  HistoryFile file = with_file([&] {
    if (is_new) std::filesystem::create_directories(path.parent_path());
    return HistoryFile(path, is_new ? HistoryFile::Missing::is_made : HistoryFile::Missing::fails);
  });
  tree.path_ = std::move(path);
  tree.read(file);
  if (tree.entries_.empty()) tree.add(new_entry(header), file);
  return tree;
}

bool SessionTree::catch_up() {
  return read(with_file([&] { return HistoryFile(path_); }));
}

bool SessionTree::read(const HistoryFile& file) {
  if (read_.file != file.id() || file.size() < read_.bytes) {
    // Another history has taken its place.
    by_id_.clear();
    entries_.clear();
    active_leaf_.clear();
    is_damaged_ = false;
    read_ = {.file = file.id()};
  }
  const std::uint64_t lines_before = read_.lines;
  // The last line had no end when it was read. Whoever wrote on has put a line end first, as add
  // does, and without skipping that byte it would be read as the end of an empty line.
  if (read_.in_line && file.size() > read_.bytes) {
    read_.in_line = false;
    ++read_.bytes;
  }
  HistoryLines lines(file, read_.bytes);
  while (const auto line = with_file([&] { return lines.next(); })) {
    try {
      take(parse_entry(line->text));
    } catch (const Failure& fault) {
      // A crash has cut it off: the next entry takes its place.
      if (!line->has_end && !entries_.empty() && !is_json(line->text)) break;
      // Whatever isn't such a cut-off end is passed over for good: the counts of lines and bytes
      // go on past it, so it is neither read again nor overwritten.
      is_damaged_ = true;
      log_warning("agent", "Passed over line " + std::to_string(read_.lines + 1) + " (byte " +
                               std::to_string(read_.bytes) + ") of " + in_quotes(path_.native()) +
                               ", which is damaged: " + fault.what());
    }
    ++read_.lines;
    read_.in_line = !line->has_end;
    read_.bytes += line->text.size() + line->has_end;
  }
  return read_.lines != lines_before;
}

// At the end of the conversation, which is where the file has it by now.
void SessionTree::add(SessionEntry entry) {
  HistoryFile file = with_file([&] { return HistoryFile(path_); });
  // Brings the leaf and the place for writing up to date; else the entry could hang on an old leaf
  // or overwrite what others have added.
  read(file);
  add(std::move(entry), file);
}

void SessionTree::add(SessionEntry entry, HistoryFile& file) {
  if (!entry.kind.as<LeafPointer>() && !entries_.empty()) entry.parent_id = active_leaf_;
  std::string line = write_entry(entry) + "\n";
  // Ends the line that was left open, or the two would run into one.
  if (read_.in_line) line.insert(0, 1, '\n');
  with_file([&] { file.write(read_.bytes, line); });
  // Memory follows the file only from here on, so a write that throws leaves the tree as it was.
  read_.bytes += line.size();
  read_.in_line = false;
  ++read_.lines;
  ingest(std::move(entry));
}

// An entry of the file. Throws Failure when it says what can't be.
void SessionTree::take(SessionEntry entry) {
  if (by_id_.contains(entry.id)) throw Failure("duplicate entry id " + entry.id);
  if (const auto* pointer = entry.kind.as<LeafPointer>()) {
    keep_place(pointer->target_entry_id);
  } else if (const auto* cut = entry.kind.as<CompactionCut>();
             cut && cut->kept_from_entry_id && !by_id_.contains(*cut->kept_from_entry_id)) {
    // The cut is then passed over as damaged, and the model goes on seeing what it would have
    // hidden.
    throw Failure("missing kept entry " + *cut->kept_from_entry_id);
  } else if (entry.parent_id) {
    keep_place(*entry.parent_id);
  } else if (!entries_.empty()) {
    // An entry that names no parent goes on from where the conversation stands, so the tree keeps
    // a single root.
    entry.parent_id = active_leaf_;
  }
  ingest(std::move(entry));
}

// What stood in a damaged line is gone, but others go on from there: they find an entry that says
// nothing, where the conversation was at that moment.
void SessionTree::keep_place(const std::string& id) {
  if (by_id_.contains(id)) return;
  is_damaged_ = true;
  SessionEntry lost{.id = id, .kind = SessionHeader()};
  if (!entries_.empty()) {
    lost.parent_id = active_leaf_;
    lost.kind = ExtensionState{"brask.damaged_line", {}};
  }
  ingest(std::move(lost));
}

void SessionTree::ingest(SessionEntry entry) {
  if (const auto* pointer = entry.kind.as<LeafPointer>()) {
    // The pointer itself isn't stored; the next entry simply hangs on its target.
    active_leaf_ = pointer->target_entry_id;
    return;
  }
  // Held by pointer, so that entries stay where they are when the vector grows: by_id_ and the
  // branches given out point to them.
  entries_.push_back(std::make_unique<const SessionEntry>(std::move(entry)));
  by_id_.emplace(entries_.back()->id, entries_.back().get());
  active_leaf_ = entries_.back()->id;
}

std::string SessionTree::append(SessionEntryKind kind, std::optional<std::string> turn_id) {
  add(new_entry(std::move(kind), std::move(turn_id)));
  return active_leaf_;
}

void SessionTree::switch_branch(const std::string& entry_id, std::string_view summary) {
  if (!by_id_.contains(entry_id)) {
    throw SessionTreeError("session tree error: entry not found: " + entry_id);
  }
  const std::string left = active_leaf_;
  add(new_entry(LeafPointer{entry_id}));
  // The summary hangs on the chosen entry, so it is part of the new branch and names the leaf that
  // was left.
  if (!is_blank(summary)) append(BranchSummary{left, std::string(summary)});
}

CompactionManifest SessionTree::prepare_compaction_manifest(
    const std::optional<std::string>& kept_from) const {
  CompactionManifest manifest;
  ArchiveRange& range = manifest.archive_ref;
  range.after_entry_id = entries_.front()->id;
  range.through_entry_id = kept_from ? entry_before(*kept_from) : active_leaf_;
  const auto branch = active_branch();
  auto from = branch.begin();
  if (const auto last = std::find_if(branch.rbegin(), branch.rend(), is_cut);
      last != branch.rend()) {
    const auto& cut = *(*last)->kind.as<CompactionCut>();
    const auto& kept = cut.kept_from_entry_id;
    // Entries that the last cut kept in view were not archived with it. If it kept c of a, b, c,
    // d, the new range begins after b and so takes in c and d.
    range.after_entry_id = kept ? entry_before(*kept) : (*last)->id;
    range.previous_cut_entry_id = (*last)->id;
    if (cut.compaction_manifest) {
      // These facts cover the branch up to that cut, so counting goes on after it. Without a
      // manifest it starts again from the root.
      manifest.facts = cut.compaction_manifest->facts;
      from = last.base();
    }
  }
  // Goes to the end of the branch even if kept_from leaves some entries in view: the next manifest
  // starts after this cut and wouldn't count them.
  for (; from != branch.end(); ++from) {
    add_facts(manifest.facts, **from, from == branch.begin() ? nullptr : *std::prev(from));
  }
  return manifest;
}

std::vector<const SessionEntry*> SessionTree::compactions() const {
  auto all = active_branch();
  std::erase_if(all, [](const SessionEntry* entry) { return !is_cut(entry); });
  return all;
}

// Gives the id itself for the root, which has nothing before it. The id must be in the tree, or
// at() throws.
const std::string& SessionTree::entry_before(const std::string& id) const {
  const auto& parent = by_id_.at(id)->parent_id;
  return parent ? *parent : id;
}

const SessionEntry* SessionTree::find(const std::string& id) const {
  const auto found = by_id_.find(id);
  return found == by_id_.end() ? nullptr : found->second;
}

std::vector<const SessionEntry*> SessionTree::active_branch() const {
  std::vector<const SessionEntry*> branch;
  for (const auto* entry = find(active_leaf_); entry;
       entry = entry->parent_id ? find(*entry->parent_id) : nullptr) {
    branch.push_back(entry);
  }
  std::ranges::reverse(branch);
  return branch;
}

Json SessionTree::summary_of(const CompactionCut& cut, ProviderKind provider,
                             std::uint64_t most_fact_tokens,
                             const std::set<std::string>& without_images) const {
  LastingEntries lasting = cut.lasting_entries.value_or(LastingEntries());
  std::erase_if(lasting.images, [&](const auto& id) { return without_images.contains(id); });
  return summary_item(
      provider, cut.summary, cut.compaction_manifest, most_fact_tokens,
      lasting_words(
          lasting, [this](const std::string& id) { return find(id); }, most_fact_tokens));
}

ModelContext SessionTree::active_context(ProviderKind provider, std::uint64_t most_fact_tokens,
                                         const std::set<std::string>& without_images) const {
  const auto branch = active_branch();
  ModelContext context;
  const auto add = [&](Json item, const SessionEntry* origin) {
    context.items.push_back(std::move(item));
    context.origins.push_back(origin);
  };

  auto from = branch.begin();
  if (const auto last = std::find_if(branch.rbegin(), branch.rend(), is_cut);
      last != branch.rend()) {
    const auto* cut = (*last)->kind.as<CompactionCut>();
    context.summary = cut->summary;
    add(summary_of(*cut, provider, most_fact_tokens, without_images), nullptr);
    from = last.base();
    if (cut->kept_from_entry_id) {
      // The search ends at the cut. If the kept entry isn't on this branch it gives the place
      // right after the cut, and the summary alone speaks for what came before.
      from = std::ranges::find(branch.begin(), from, *cut->kept_from_entry_id, &SessionEntry::id);
    }
  }
  // What was said to one kind of service is converted in one piece.
  WireItems run;
  const SessionEntry* run_begin = nullptr;
  ProviderKind spoken = provider;
  const auto end_run = [&] {
    for (Json& item : convert_items(run, spoken, provider)) {
      // One entry may become several items or several entries one, so just the first item of a run
      // gets an origin, that of the run's first entry.
      add(std::move(item), std::exchange(run_begin, nullptr));
    }
    run.clear();
  };
  for (; from != branch.end(); ++from) {
    if (const auto* item = (*from)->kind.as<WireItem>()) {
      // The run must be converted before `spoken` changes, as end_run reads it. When A is asked
      // for and the entries are of A, B, B, A, both Bs are converted together as the last A comes.
      if (item->provider != spoken) end_run();
      spoken = item->provider;
      Json wire = item->wire;
      // Done on a copy, so the entry keeps its images, and before any conversion, while the item
      // still has the format of `spoken`.
      if (without_images.contains((*from)->id)) leave_out_refused_images(wire, spoken);
      if (spoken == provider) {
        add(std::move(wire), *from);
      } else {
        if (run.empty()) run_begin = *from;
        run.push_back(std::move(wire));
      }
    } else if (const auto* left = (*from)->kind.as<BranchSummary>()) {
      end_run();
      add(wire_format(provider).user_message({text_part("[branch summary]\n" + left->summary)}),
          *from);
    }
  }
  end_run();
  // Comes after the last run has been added, since a call and its result may stand in different
  // runs.
  if (is_damaged_) drop_unasked_results(context);
  return context;
}

}  // namespace brask
