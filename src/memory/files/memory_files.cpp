/*
 * Adds, changes, hides and removes memories by editing single lines of Markdown files under the
 * lock of a scope. A change to existing entries is a function from a fact to its replacement text:
 * change_facts() runs it over the files of a scope one at a time, while tidy() collects the
 * results and hands them to a JointChange. Calls that start from an id go through lock_entry(),
 * which returns the entry together with the held lock. A ledger beside the files keeps the ids of
 * imported rules that were forgotten and of entries to be left alone, and import_rules() consults
 * it before it adds or reports anything.
 */
#include "memory/files/memory_files.h"

#include <algorithm>

#include "base/crypto/hash.h"
#include "base/crypto/random.h"
#include "base/files/is_within.h"
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/lines.h"
#include "base/text/lower_case.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/rfc3339.h"
#include "memory/records/memory_failure.h"
#include "memory/records/words.h"

namespace brask {

namespace {

using std::chrono::system_clock;

constexpr std::string_view kIndexFile = "MEMORY.md";

// It must not look like a memory itself.
constexpr std::string_view kHowToAdd =
    "<!-- To add a memory by hand, copy one of these lines and change its text. To correct one, "
    "change its text and leave the comment behind it. -->\n\n";

// What the user has decided against the upkeep, by ids in order: "imports.json".
struct ImportLedger {
  std::vector<std::string> forgotten;   // imported rules that he doesn't want
  std::vector<std::string> left_alone;  // entries that he wants as they are
  static void fields(auto& f, auto& it) {
    f("forgotten", it.forgotten);
    f("leftAlone", it.left_alone);
  }
};

std::string now() { return to_rfc3339_milliseconds(system_clock::now()); }

void throw_if_superseded(const MemoryEntry& entry) {
  if (!entry.superseded()) return;
  throw Failure("Memory entry " + entry.id + " was superseded by " +
                entry.superseded_by.value_or("another entry") + "; edit the current entry instead");
}

// The text is folded into one line before it is checked, because a fact takes one line of its
// file. The limit counts characters, not bytes, and a longer text is refused rather than cut.
std::string checked_text(std::string_view text) {
  constexpr std::size_t kLongest = 4000;
  std::string line = one_line(text);
  if (line.empty()) throw invalid_memory("memory text must not be empty");
  if (count_characters(line) > kLongest) {
    throw invalid_memory("memory text exceeds the " + std::to_string(kLongest) +
                         " character limit");
  }
  return line;
}

// Unlike the text, a title is never refused: one that is too long is cut to 72 characters, and a
// missing or blank one is made from the text.
std::string checked_title(const std::optional<std::string>& title, const std::string& text) {
  constexpr std::size_t kLongest = 72;
  const std::string line = one_line(title.value_or(""));
  return line.empty() ? title_of(text) : cut_characters(line, kLongest);
}

MemoryEntry new_entry(MemoryScope scope, const MemoryRememberRequest& request) {
  const std::string text = checked_text(request.text);
  const std::string source = one_line(request.source.value_or(""));
  // The set sorts the tags and drops duplicates after lowering their case, so "Build" and "build"
  // become one tag. file_for() picks the first suitable tag, so this order also decides where an
  // episodic entry goes.
  std::set<std::string> tags;
  for (const std::string& tag : request.tags) tags.insert(lower_case(one_line(tag)));
  tags.erase("");
  const std::string created = now();
  return {.id = "mem_" + new_hex_id(),
          .scope = scope,
          .title = checked_title(request.title, text),
          .text = text,
          .durability = request.durability.value_or(MemoryDurability::evergreen),
          .pinned = request.pinned,
          .tags = {tags.begin(), tags.end()},
          .source = source.empty() ? std::nullopt : std::optional(source),
          .created_at = created,
          .updated_at = created,
          .stays_here = request.stays_here};
}

// The file of a topic, or the one for all else.
std::string file_for(const MemoryRememberRequest& request, const MemoryEntry& entry) {
  constexpr std::size_t kMonth = 7;  // "2026-03"
  std::string topic(trim(request.topic.value_or("")));
  // Only episodic entries get a topic of their own accord. One tagged "auto-digest" and "deploys"
  // goes by "deploys"; one with no tag but "auto-digest", created on 2026-03-04, goes by
  // "episodic-2026-03". Other entries without a topic end up in the index file.
  if (topic.empty() && entry.durability == MemoryDurability::episodic) {
    const auto tag =
        std::ranges::find_if(entry.tags, [](auto& tag) { return tag != "auto-digest"; });
    topic = tag != entry.tags.end() ? *tag : "episodic-" + entry.created_at.substr(0, kMonth);
  }
  return topic.empty() ? std::string(kIndexFile) : "topics/" + slug_of(topic) + ".md";
}

std::string beginning_of(const std::string& file, MemoryScope scope) {
  std::string name(to_word(scope));
  std::string text = "---\nbrask_memory_schema: 1\nscope: " + name + "\n";
  name[0] = to_upper(name[0]);
  std::string heading = name + " memory";
  if (file == kIndexFile) {
    text += "kind: index\n";
  } else {
    // The topic is read back from the file name, so that the header agrees with the path:
    // "topics/build.md" gets "topic: build" and the heading "Topic: build".
    const std::string topic = std::filesystem::path(file).stem().string();
    text += "kind: topic\ntopic: " + topic + "\n";
    heading = "Topic: " + topic;
  }
  return text + "updated_at: " + now() + "\n---\n\n# " + heading + "\n\n" + std::string(kHowToAdd);
}

// What the file holds with these facts at its end.
std::string with_facts(std::string text, const std::string& file, MemoryScope scope,
                       const std::vector<Fact>& facts) {
  if (is_blank(text)) text = beginning_of(file, scope);
  // Facts start after an empty line, however the text ends: "x" gets two newlines, "x\n" gets one
  // and "x\n\n" none. Without this the first fact could be glued to the last line that somebody
  // wrote.
  if (!text.ends_with('\n')) text += '\n';
  if (!text.ends_with("\n\n")) text += '\n';
  for (const Fact& fact : facts) text += write_fact_line(fact) + "\n";
  return text;
}

// The file with what `change` makes of its entries: other lines, none, or the same when it gives
// nothing. Whatever else stands there stays. Nothing when nothing changes.
using ChangeFact = std::function<std::optional<std::string>(const Fact&)>;
std::optional<std::string> with_changes(const std::optional<std::string>& text, MemoryScope scope,
                                        const ChangeFact& change) {
  if (!text) return std::nullopt;
  std::string changed;
  // All before this offset has been dealt with. If the line from 40 to 60 is replaced in a text of
  // 100 bytes, bytes 0 to 40 are copied, the replacement follows, and the offset moves to 60; the
  // rest is copied at the end. Untouched lines thus keep their exact bytes, wrapping included.
  std::size_t copied = 0;
  for (std::size_t at = 0; at < text->size();) {
    const NextLine found = next_line(*text, at);
    const std::string_view line = found.text();
    const auto fact = has_fact_mark(line) ? read_fact_line(line, scope) : std::nullopt;
    // The end of the last line may lie behind the text. Without the limit, the final append could
    // start out of range and throw.
    const std::size_t next = std::min(found.end, text->size());
    if (const auto replacement = fact ? change(*fact) : std::nullopt) {
      changed.append(*text, copied, at - copied).append(*replacement);
      copied = next;
    }
    at = next;
  }
  // A replaced line moves the offset beyond zero, even when it is the first one or is replaced by
  // nothing. Zero therefore means that no line was changed.
  if (copied == 0) return std::nullopt;
  return changed.append(*text, copied);
}

// The same change for who knows entries, of which several lines may have the id.
ChangeFact by_entries(const ScopeFiles& scope, const ChangeFact& change) {
  // The texts by id, as the reader lists them. Say two lines carry the id X, with the texts A and
  // B, and the reader lists A under X and B under the id of a copy. Then the line with B is shown
  // to the change under the copy's id, and a change meant for X leaves it alone.
  std::map<std::string, std::string> texts;
  for (const auto& [name, file] : scope.files) {
    for (const LocatedEntry& located : file->entries) {
      texts[located.entry.id] = located.entry.text;
    }
  }
  return [texts = std::move(texts), change](const Fact& fact) {
    const std::string copy = id_of_copy(fact.entry);
    const auto known = texts.find(fact.entry.id);
    // All three conditions are needed: a line whose text differs from the listed one is taken for
    // a copy only if the reader lists that copy's id as well. Otherwise the line keeps the id that
    // is written in it.
    const bool is_copy =
        known != texts.end() && known->second != fact.entry.text && texts.contains(copy);
    if (!is_copy) return change(fact);
    Fact own = fact;
    own.entry.id = copy;
    return change(own);
  };
}

// False when nothing has changed.
bool change_facts(const MemoryScopeLock& writing, const ScopeFiles& scope,
                  const ChangeFact& change) {
  const ChangeFact change_line = by_entries(scope, change);
  bool changed = false;
  for (const auto& [name, file] : scope.files) {
    // A link that mustn't be written is an obstacle only where it matters.
    const auto matters = [&](const LocatedEntry& located) {
      // These entries already have the ids that the reader gave them, so they go to the plain
      // change and not to the one that maps lines. Only whether there is a replacement counts
      // here; its text is dropped.
      return change({located.entry, std::nullopt}).has_value();
    };
    std::error_code none;
    if (std::filesystem::is_symlink(writing.root() / name, none) &&
        std::ranges::none_of(file->entries, matters)) {
      continue;
    }
    // This operator evaluates its right side even when something has changed before. A
    // short-circuiting "or" would stop editing after the first changed file, though an id may
    // stand in several.
    changed |= writing.edit(
        name, [&](const auto& text) { return with_changes(text, writing.scope(), change_line); });
  }
  return changed;
}

ImportLedger read_ledger(const std::filesystem::path& root) {
  const auto text = read_memory_file(root / "imports.json");
  if (!text) return {};
  // A missing ledger counts as empty, but a damaged one is an error. Were it read as empty, the
  // next write_ledger() would replace it and lose the ids in it, and forgotten rules could be
  // imported again.
  try {
    return parse_record<ImportLedger>(*text);
  } catch (const JsonError& error) {
    throw memory_failed("memory import ledger " + (root / "imports.json").string() +
                        " is not valid JSON: " + error.what());
  }
}

// Keeps the list sorted and free of duplicates, given that it was sorted before: adding "b" to
// "a", "c" puts it between them, and adding it again does nothing.
void add_id(std::vector<std::string>& ids, const std::string& id) {
  const auto place = std::ranges::lower_bound(ids, id);
  if (place == ids.end() || *place != id) ids.insert(place, id);
}

void write_ledger(const std::filesystem::path& root, const ImportLedger& ledger) {
  write_memory_file(root / "imports.json", write_record_pretty(ledger) + "\n");
}

// What an entry hides: what says the same, and with it all that this hides for the same reason, and
// what says something else.
struct Hidden {
  std::set<std::string> same, other;
};

Hidden hidden_by(const MemoryEntry& entry, const ScopeFiles& scope) {
  constexpr float kSame = 0.92F;
  Hidden hidden;
  if (entry.superseded()) return hidden;  // whatever it hides is out of date all the same
  // Entries whose hidden ones are still to be looked for. If A hides B, which says the same, and B
  // hides C, which says the same as B, both end up in `same`. If B hides D with another text, D
  // goes to `other` and the search doesn't go on from there.
  std::vector<const MemoryEntry*> hiding{&entry};
  while (!hiding.empty()) {
    const MemoryEntry& by = *hiding.back();
    hiding.pop_back();
    for (const auto& [name, file] : scope.files) {
      for (const LocatedEntry& located : file->entries) {
        const MemoryEntry& old = located.entry;
        if (old.superseded_by != by.id) continue;
        if (!says_it_already(by.text, old.text, kSame)) {
          // Only an id that is new to the set is followed further. This ends the search even when
          // entries hide each other in a circle.
          hidden.other.insert(old.id);
        } else if (hidden.same.insert(old.id).second) {
          hiding.push_back(&old);
        }
      }
    }
  }
  return hidden;
}

// The points of a list, but for tasks and what stands in code.
std::vector<std::string> rules_in(std::string_view text) {
  constexpr std::size_t kShortest = 8, kLongest = 400;
  std::vector<std::string> rules;
  bool in_code = false;
  for (const std::string_view whole : split_lines(text)) {
    const std::string_view line = trim(whole);
    // A fence switches the state and is itself no list point. What lies between two fences is
    // skipped, so that an example in code doesn't become a rule.
    if (line.starts_with("```") || line.starts_with("~~~")) in_code = !in_code;
    if (in_code || !(line.starts_with("- ") || line.starts_with("* "))) continue;
    const std::string rule = one_line(line.substr(2));
    const bool is_task =
        rule.starts_with("[ ]") || rule.starts_with("[x]") || rule.starts_with("[X]");
    // Too short is dropped, too long is cut: "- Use Go" leaves 6 characters and is passed over,
    // while a rule of 500 characters is kept with its first 400 or so.
    if (!is_task && count_characters(rule) >= kShortest) {
      rules.push_back(cut_characters(rule, kLongest));
    }
  }
  return rules;
}

std::string rules_file(MemoryScope scope) {
  return scope == MemoryScope::assistant ? "SOUL.md" : "AGENTS.md";
}

// The file of a folder that has rules. It may be a link to another one in there, but not to what
// its owner has written for himself: the folder would get a copy of that.
std::optional<std::string> read_rules(const std::filesystem::path& folder,
                                      const std::string& source) {
  std::error_code error;
  // Both paths are resolved before they are compared, so that a link is judged by where it leads.
  // The resolved file is then read, not the link.
  const auto real = std::filesystem::canonical(folder, error);
  const auto file = std::filesystem::canonical(folder / source, error);
  if (!is_within(file, real)) return std::nullopt;
  return read_memory_file(file);
}

}  // namespace

MemoryScopeLock MemoryFiles::lock(MemoryScope scope) {
  const auto root = roots_.of(scope);
  if (!root) throw memory_unavailable(std::string(to_word(scope)) + " scope is not configured");
  return MemoryScopeLock(scope, *root);
}

std::optional<std::pair<MemoryScopeLock, LocatedEntry>> MemoryFiles::lock_entry(
    const std::string& id) {
  for (const MemoryScope scope : roots_.scopes()) {
    for (const auto& root : roots_.all_of(scope)) {
      // The first look happens without a lock, so that scopes without this entry aren't locked.
      // The entry may change or vanish before the lock is held, hence the second read, and callers
      // get what that one found.
      if (!find_entry({reader_.read(scope, root)}, id)) continue;
      MemoryScopeLock writing(scope, root);
      const MemorySnapshot now{reader_.read(scope, root)};
      const LocatedEntry* still = find_entry(now, id);
      if (!still) return std::nullopt;
      // The entry is copied because the snapshot ends with this block. The lock is moved out along
      // with it, so the scope stays locked for as long as the caller holds the result.
      return std::pair(std::move(writing), *still);
    }
  }
  return std::nullopt;
}

MemoryEntry MemoryFiles::add(const MemoryScopeLock& writing, MemoryRememberRequest request,
                             std::optional<std::string> supersedes) {
  MemoryEntry entry = new_entry(writing.scope(), request);
  const std::string file = file_for(request, entry);
  writing.edit(file, [&](const auto& text) {
    return std::optional(
        with_facts(text.value_or(""), file, writing.scope(), {{entry, supersedes}}));
  });
  return entry;
}

void MemoryFiles::rewrite(const MemoryScopeLock& writing, const LocatedEntry& old,
                          const MemoryEntry& entry) {
  // Each line with the id gets the new entry, in whatever file it stands. What the line itself
  // says it supersedes is taken over from the fact, since the entry doesn't carry it and it would
  // be lost otherwise.
  const auto change = [&](const Fact& fact) -> std::optional<std::string> {
    if (fact.entry.id != old.entry.id) return std::nullopt;
    return write_fact_line({entry, fact.supersedes}) + "\n";
  };
  if (!change_facts(writing, *reader_.read(writing.scope(), writing.root()), change)) {
    throw no_such_memory(old.entry.id);
  }
}

std::optional<std::filesystem::path> MemoryFiles::place_here(
    MemoryScope scope, const MemoryRememberRequest& request) const {
  const bool is_unasked =
      scope == MemoryScope::project && slug_of(trim(request.topic.value_or(""))) == kNotShared;
  // Applies to a request that says so itself, and in the project scope also to one whose topic
  // comes down to the reserved name. When there is no such place, the callers fall back to the
  // usual root.
  return request.stays_here || is_unasked ? roots_.here(scope) : std::nullopt;
}

MemoryEntry MemoryFiles::remember(const MemoryRememberRequest& request) {
  checked_text(request.text);  // before a project gets a folder for it
  if (is_blank(request.supersedes.value_or(""))) {
    const auto scope = request.scope.value_or(MemoryScope::global);
    const auto here = place_here(scope, request);
    return add(here ? MemoryScopeLock(scope, *here) : lock(scope), request, std::nullopt);
  }
  auto found = lock_entry(*request.supersedes);
  if (!found) throw no_such_memory(*request.supersedes);
  auto& [writing, old] = *found;
  throw_if_superseded(old.entry);
  MemoryRememberRequest there = request;
  // The replacement inherits the topic unless it names one, and staying here can be inherited but
  // not switched off. Otherwise correcting a private entry could move its text into files that
  // others may get.
  if (!there.topic) there.topic = old.topic();
  there.stays_here |= old.entry.stays_here;
  // The new entry says what it replaces. So after a crash in between the old one is out of date
  // too.
  const auto here = place_here(writing.scope(), there);
  // A second lock is taken only if the new entry belongs under another root. If both roots have
  // the same key, the lock that is already held serves for both writes.
  const MemoryEntry entry = here && scope_key(*here) != scope_key(writing.root())
                                ? add(MemoryScopeLock(writing.scope(), *here), there, old.entry.id)
                                : add(writing, there, old.entry.id);
  old.entry.superseded_by = entry.id;
  old.entry.superseded_at = old.entry.updated_at = now();
  rewrite(writing, old, old.entry);
  return entry;
}

MemoryEntry MemoryFiles::update(const std::string& id, const MemoryEntryPatch& patch) {
  auto found = lock_entry(id);
  if (!found) throw no_such_memory(id);
  auto& [writing, old] = *found;
  throw_if_superseded(old.entry);
  if (old.is_imported()) {
    throw Failure("Memory entry " + id + " is read-only because it comes from " +
                  *old.entry.source);
  }
  MemoryEntry entry = old.entry;
  if (patch.text) entry.text = checked_text(*patch.text);
  // A new text without a new title gets a title made from it, so that the old one doesn't stay
  // above other words. A patch that changes only pinning or durability leaves the title as it is.
  if (patch.text || patch.title) entry.title = checked_title(patch.title, entry.text);
  entry.pinned = patch.pinned.value_or(entry.pinned);
  entry.durability = patch.durability.value_or(entry.durability);
  entry.updated_at = now();
  rewrite(writing, old, entry);
  return entry;
}

bool MemoryFiles::forget(const std::string& id) {
  const auto found = lock_entry(id);
  if (!found) return false;
  const auto& [writing, old] = *found;
  if (old.is_imported()) {
    // The ledger is written before the lines are removed. In the other order, a crash in between
    // would leave the rule neither in the files nor among the forgotten ones, and the next import
    // would bring it back.
    ImportLedger ledger = read_ledger(writing.root());
    add_id(ledger.forgotten, id);
    write_ledger(writing.root(), ledger);
  }
  const auto scope = reader_.read(writing.scope(), writing.root());
  const Hidden hidden = hidden_by(old.entry, *scope);
  // If the entry hides B, which says the same, and C, which says something else, then it and B are
  // removed and C loses both marks of being superseded, so that it counts again. Lines of other
  // entries stay as they are.
  return change_facts(writing, *scope, [&](const Fact& fact) -> std::optional<std::string> {
    if (fact.entry.id == id || hidden.same.contains(fact.entry.id)) return "";
    if (!hidden.other.contains(fact.entry.id)) return std::nullopt;
    Fact back = fact;
    back.entry.superseded_by = back.entry.superseded_at = std::nullopt;
    return write_fact_line(back) + "\n";
  });
}

void MemoryFiles::set_aside(const std::string& id, bool is_aside) {
  auto found = lock_entry(id);
  if (!found) return;
  auto& [writing, old] = *found;
  MemoryEntry& entry = old.entry;
  // An entry that was set aside has a time but no successor. The update time is left alone below
  // on purpose of this test: if it moved, the entry would look changed and could not be brought
  // back by a second call.
  const bool is_changed = entry.superseded_by || entry.updated_at != entry.created_at;
  if (is_changed || entry.superseded_at.has_value() == is_aside) return;
  entry.superseded_at = is_aside ? std::optional(now()) : std::nullopt;
  rewrite(writing, old, entry);
}

bool MemoryFiles::take_out_of_project() {
  const std::string file = "topics/" + std::string(kNotShared) + ".md";
  std::error_code error;
  if (!roots_.project || !roots_.project_here) return false;
  if (!std::filesystem::is_regular_file(*roots_.project / file, error)) return false;
  const MemoryScopeLock project(MemoryScope::project, *roots_.project);
  const MemoryScopeLock here(MemoryScope::project, *roots_.project_here);
  const auto keep = [&](const std::string& lines) {
    here.edit(file, [&](const auto& there) {
      std::string all = there.value_or("");
      const auto before = split_lines(there ? std::string_view(*there) : "");
      // Lines that are there already are not added again, which lets this run twice, or once more
      // after an interruption. If the target has "a" and the source "a", "b", only "b" is
      // appended. With no target yet, the lines are copied in full, header and repeated lines
      // included.
      std::set<std::string_view> known(before.begin(), before.end());
      for (const std::string_view line : split_lines(lines)) {
        const bool is_new = known.insert(line).second;
        if (there && (!is_new || line.starts_with("updated_at: "))) continue;
        all.append(line).append("\n");
      }
      return std::optional(std::move(all));
    });
  };
  const auto known = project.read(file);
  if (!known) return false;
  keep(*known);
  // Somebody may have saved it just now.
  const std::filesystem::path taken = (project.root() / file).string() + ".tmp";
  // The order matters: copy, move away, compare, and only then remove. Whatever was saved between
  // the first read and the move is in the moved file, and the second keep() adds the lines that
  // are new in it.
  std::filesystem::rename(project.root() / file, taken, error);
  if (error) throw memory_file_failed("move", project.root() / file, error);
  if (const auto last = read_memory_file(taken); last && last != known) keep(*last);
  std::filesystem::remove(taken, error);
  if (error) throw memory_file_failed("remove", taken, error);
  return true;
}

std::set<std::string> MemoryFiles::left_alone(const MemoryScopeLock& writing) const {
  const auto ids = read_ledger(writing.root()).left_alone;
  return {ids.begin(), ids.end()};
}

void MemoryFiles::leave_alone(const MemoryScopeLock& writing, const ScopeFiles& before) {
  ImportLedger ledger = read_ledger(writing.root());
  const MemorySnapshot now{reader_.read(writing.scope(), writing.root())};
  std::map<std::string, const LocatedEntry*> was;
  for (const auto& [name, file] : before.files) {
    for (const LocatedEntry& located : file->entries) was[located.entry.id] = &located;
  }
  for (const LocatedEntry* located : entries_of(now)) {
    // Taking the entry out comes before the test, so that entries which are skipped leave the map
    // too. What remains in it after the loop is gone from the files; if the test came first,
    // imported rules that are still there would be noted as forgotten.
    const auto old = was.extract(located->entry.id);
    // What passes counts now and didn't before: it was missing or superseded. An entry that was
    // hidden by Y and is back adds its own id and that of Y.
    if (located->entry.superseded() || (old && !old.mapped()->entry.superseded())) continue;
    add_id(ledger.left_alone, located->entry.id);
    // Nor is that one to be hidden by this one the next time.
    const auto by = old ? old.mapped()->entry.superseded_by : std::nullopt;
    if (by) add_id(ledger.left_alone, *by);
  }
  for (const auto& [id, gone] : was) {
    if (gone->is_imported()) add_id(ledger.forgotten, id);
  }
  write_ledger(writing.root(), ledger);
}

std::optional<std::string> MemoryFiles::rules_for(MemoryScope scope,
                                                  const std::filesystem::path& root) const {
  // Nothing is taken into the other scopes, which may have some of a home directory from before.
  const auto folder = root == roots_.assistant ? roots_.assistant
                      : root == roots_.project ? roots_.project_workspace
                                               : std::nullopt;
  return folder ? read_rules(*folder, rules_file(scope)) : std::nullopt;
}

MemoryFiles::ImportedRules MemoryFiles::import_rules(const MemoryScopeLock& writing,
                                                     JointChange& change) {
  const std::string source = rules_file(writing.scope());
  const auto text = rules_for(writing.scope(), writing.root());
  // Returning before the comparison below matters: with no rules read, the imported entries would
  // be reported as gone. A missing file does go on, and then its entries are reported, except
  // those left alone.
  if (text && !is_utf8(*text)) return {};  // the rules still stand, in another encoding

  const auto forgotten = read_ledger(writing.root()).forgotten;
  std::set<std::string> known(forgotten.begin(), forgotten.end());
  const MemorySnapshot there{reader_.read(writing.scope(), writing.root())};
  for (const auto* entry : entries_of(there)) known.insert(entry->entry.id);
  // The id is derived from scope, root, source and the rule's own text, so the same rule gets the
  // same id at each import. A rule that is reworded in its file gets another one: the new wording
  // is added and the old id is reported as gone.
  const std::string prefix =
      std::string(to_word(writing.scope())) + "|" + scope_key(writing.root()) + "|" + source + "|";
  std::vector<Fact> facts;
  ImportedRules result;
  std::set<std::string> standing;
  for (const std::string& rule : rules_in(text.value_or(""))) {
    constexpr std::size_t kDigits = 16;
    MemoryEntry entry =
        new_entry(writing.scope(), {.text = rule, .tags = {"imported"}, .source = source});
    entry.id = "ext_" + sha256_hex(prefix + rule, kDigits);
    standing.insert(entry.id);
    const auto* old = find_entry(there, entry.id);
    // The id still stands for the text in the rules file, so a different text under it means that
    // the entry was edited in the memory.
    if (old && old->is_imported() && old->entry.text != entry.text) {
      result.improved.insert(entry.id);
    }
    // The set also grows with the rules of this run, so a repeated rule is added once. For A, A, B
    // with B forgotten, one is added and two count as known.
    if (known.insert(entry.id).second) {
      facts.push_back({std::move(entry), std::nullopt});
    } else {
      ++result.known;
    }
  }
  const auto kept = left_alone(writing);
  for (const auto* located : entries_of(there)) {
    const std::string& id = located->entry.id;
    // Compares the source, so entries that tidy() has given to the user, which have none any more,
    // are not reported. Nothing is removed here; the caller gets the ids.
    if (located->entry.source != source || standing.contains(id) || kept.contains(id)) continue;
    result.gone.insert(id);
  }
  const std::string file = writing.scope() == MemoryScope::assistant ? "topics/assistant-soul.md"
                                                                     : "topics/repo-rules.md";
  if (!facts.empty()) {
    const auto before = writing.read(file);
    // Written through the joint change, so the added rules are taken back unless the caller keeps
    // it.
    change.write({{file, {before, with_facts(before.value_or(""), file, writing.scope(), facts)}}});
  }
  result.added = facts.size();
  return result;
}

void MemoryFiles::tidy(const MemoryScopeLock& writing, JointChange& joint,
                       const std::map<std::string, std::string>& replaced,
                       const std::set<std::string>& removed, const std::set<std::string>& users) {
  const std::string moment = now();
  std::map<std::string, JointChange::Texts> files;
  const auto known = reader_.read(writing.scope(), writing.root());
  const ChangeFact change = by_entries(*known, [&](const Fact& fact) -> std::optional<std::string> {
    // Removal goes first: an id that is also in `replaced` or `users` is removed all the same.
    if (removed.contains(fact.entry.id)) return "";
    const auto by = replaced.find(fact.entry.id);
    Fact old = fact;
    if (users.contains(fact.entry.id)) old.entry.source.reset();
    if (by == replaced.end()) {
      // An entry that isn't replaced is rewritten only if it has lost its source just now.
      // Otherwise its line stays byte for byte, and a file without changes isn't written at all.
      return old.entry == fact.entry ? std::nullopt : std::optional(write_fact_line(old) + "\n");
    }
    old.entry.superseded_by = by->second;
    old.entry.superseded_at = old.entry.updated_at = moment;
    return write_fact_line(old) + "\n";
  });
  for (const auto& [name, file] : known->files) {
    const auto before = writing.read(name);
    auto changed = with_changes(before, writing.scope(), change);
    // The content read here goes along as the expected one, so that the joint change can refuse
    // when somebody saves the file in between. Writing starts after all files have been worked
    // out.
    if (changed) files[name] = {before, std::move(*changed)};
  }
  joint.write(files);
}

}  // namespace brask
