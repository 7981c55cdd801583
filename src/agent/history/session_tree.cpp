#include "agent/history/session_tree.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <system_error>

#include "agent/history/convert_items.h"
#include "agent/history/summary_text.h"
#include "base/async/descriptor.h"
#include "base/files/file_lock.h"
#include "base/files/read_file.h"
#include "base/text/in_quotes.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"
#include "base/time/wall_clock.h"

namespace brask {

namespace {

[[noreturn]] void fail_io(const std::string& text) {
  throw SessionTreeError("session tree error: I/O error: " + text);
}
[[noreturn]] void fail_system() { fail_io(std::system_category().message(errno)); }

bool is_json(std::string_view text) {
  try {
    parse_json(text);
    return true;
  } catch (const JsonError&) {
    return false;
  }
}

// The last line of a file that doesn't end with one, and where it begins.
struct OpenEnd {
  off_t begin;
  std::string text;
};

OpenEnd read_open_end(int file, off_t size) {
  constexpr off_t kPiece = 4096;
  OpenEnd end{size, {}};
  while (end.begin > 0) {
    std::string piece(static_cast<std::size_t>(std::min(kPiece, end.begin)), '\0');
    const off_t from = end.begin - static_cast<off_t>(piece.size());
    if (::pread(file, piece.data(), piece.size(), from) != static_cast<ssize_t>(piece.size())) {
      fail_system();
    }
    const std::size_t line_end = piece.rfind('\n');
    const std::size_t begin = line_end == piece.npos ? 0 : line_end + 1;
    end.text.insert(0, piece, begin);
    end.begin = from + static_cast<off_t>(begin);
    if (begin > 0) break;
  }
  return end;
}

// Adds a line, whole or not at all. What a crash has left of another line goes first.
void append_line(const std::filesystem::path& path, std::string line) {
  std::error_code error;
  std::filesystem::create_directories(path.parent_path(), error);
  if (error) fail_io(error.message());
  const FileLock lock = FileLock::acquire(path);
  const Descriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
  if (!file) fail_system();
  off_t size = ::lseek(file.get(), 0, SEEK_END);
  if (size < 0) fail_system();

  const OpenEnd end = read_open_end(file.get(), size);
  if (is_json(end.text)) {
    line.insert(0, 1, '\n');
  } else {
    size = end.begin;
    if (::ftruncate(file.get(), size) != 0) fail_system();
  }
  line += '\n';
  for (std::size_t written = 0; written < line.size();) {
    const ssize_t more = ::pwrite(file.get(), line.data() + written, line.size() - written,
                                  size + static_cast<off_t>(written));
    if (more < 0 && errno == EINTR) continue;
    if (more <= 0) {
      const int reason = errno;
      if (::ftruncate(file.get(), size) != 0) fail_system();
      errno = reason;
      fail_system();
    }
    written += static_cast<std::size_t>(more);
  }
}

SessionEntry new_entry(SessionEntryKind kind, std::optional<std::string> turn_id = std::nullopt) {
  return {.id = new_entry_id(),
          .timestamp_ms = static_cast<std::uint64_t>(unix_milliseconds()),
          .turn_id = std::move(turn_id),
          .kind = std::move(kind)};
}

bool is_cut(const SessionEntry* entry) { return entry->kind.as<CompactionCut>(); }

// Whether these are the user's own words, and not a remark of the program in their place.
bool is_said(const WireItem& item, std::string_view text) {
  const auto& hint = item.display_hint;
  return hint && hint->role == "user" && !text.empty() &&
         hint->preview == first_characters(text, 120) && !text.starts_with("[harness]") &&
         !text.starts_with("[Tool visual attachment");
}

void add_facts(BranchFacts& facts, const SessionEntry& entry) {
  const auto* item = entry.kind.as<WireItem>();
  if (!item) return;
  if (item->fact_receipt) {
    std::visit([&](const auto& found) { facts.add(entry.id, found); },
               static_cast<const FactReceipt::variant&>(*item->fact_receipt));
  } else if (const auto text = text_of_content(item->wire["content"]); is_said(*item, text)) {
    facts.add(entry.id, UserFacts::in(text));
  }
}

}  // namespace

SessionTree SessionTree::open(std::filesystem::path path, const SessionHeader& header) {
  SessionTree tree;
  tree.path_ = std::move(path);
  std::error_code error;
  if (std::filesystem::exists(*tree.path_, error)) {
    tree.load();
  } else if (error) {
    fail_io(error.message());
  } else {
    tree.append(header);
  }
  return tree;
}

SessionTree SessionTree::in_memory(const SessionHeader& header) {
  SessionTree tree;
  tree.append(header);
  return tree;
}

void SessionTree::load() {
  std::string text;
  try {
    text = read_file(*path_).value_or("");
  } catch (const std::system_error& error) {
    fail_io(error.code().message());
  }
  std::size_t number = 0;
  for (std::size_t begin = 0; begin < text.size();) {
    const std::size_t end = std::min(text.find('\n', begin), text.size());
    const auto line = std::string_view(text).substr(begin, end - begin);
    ++number;
    try {
      SessionEntry entry = parse_entry(line);
      check(entry);
      if (by_id_.contains(entry.id)) throw Failure("duplicate entry id " + entry.id);
      ingest(std::move(entry));
    } catch (const Failure& fault) {
      if (end == text.size() && !entries_.empty() && !is_json(line)) break;
      throw SessionTreeError("session tree error: corrupt session tree at " +
                             in_quotes(path_->native()) + " line " + std::to_string(number) +
                             " (byte " + std::to_string(begin) + "): " + fault.what());
    }
    begin = end + 1;
  }
  if (entries_.empty()) {
    throw SessionTreeError("session tree error: corrupt session tree at " +
                           in_quotes(path_->native()) + " line 1 (byte 0): missing session header");
  }
}

// Throws Failure when the entry has no place in the tree.
void SessionTree::check(const SessionEntry& entry) const {
  if (const auto* pointer = entry.kind.as<LeafPointer>()) {
    if (entry.parent_id || !by_id_.contains(pointer->target_entry_id)) {
      throw Failure("invalid leaf pointer " + entry.id + " -> " + pointer->target_entry_id);
    }
    return;
  }
  if (entry.parent_id ? by_id_.contains(*entry.parent_id)
                      : entries_.empty() && entry.kind.as<SessionHeader>()) {
    return;
  }
  throw Failure("missing or invalid parent " +
                (entry.parent_id ? "Some(" + in_quotes(*entry.parent_id) + ")" : "None") + " for " +
                entry.id);
}

void SessionTree::ingest(SessionEntry entry) {
  if (const auto* pointer = entry.kind.as<LeafPointer>()) {
    active_leaf_ = pointer->target_entry_id;
    return;
  }
  entries_.push_back(std::make_unique<const SessionEntry>(std::move(entry)));
  by_id_.emplace(entries_.back()->id, entries_.back().get());
  active_leaf_ = entries_.back()->id;
}

std::string SessionTree::append(SessionEntryKind kind, std::optional<std::string> turn_id) {
  SessionEntry entry = new_entry(std::move(kind), std::move(turn_id));
  if (!entries_.empty()) entry.parent_id = active_leaf_;
  if (path_) append_line(*path_, write_entry(entry));
  ingest(std::move(entry));
  return active_leaf_;
}

void SessionTree::switch_branch(const std::string& entry_id, std::string_view summary) {
  if (!by_id_.contains(entry_id)) {
    throw SessionTreeError("session tree error: entry not found: " + entry_id);
  }
  const std::string left = active_leaf_;
  SessionEntry pointer = new_entry(LeafPointer{entry_id});
  if (path_) append_line(*path_, write_entry(pointer));
  ingest(std::move(pointer));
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
    range.after_entry_id = kept ? entry_before(*kept) : (*last)->id;
    range.previous_cut_entry_id = (*last)->id;
    if (cut.compaction_manifest) {
      manifest.facts = cut.compaction_manifest->facts;
      from = last.base();
    }
  }
  for (; from != branch.end(); ++from) add_facts(manifest.facts, **from);
  return manifest;
}

std::vector<const SessionEntry*> SessionTree::compactions() const {
  auto all = active_branch();
  std::erase_if(all, [](const SessionEntry* entry) { return !is_cut(entry); });
  return all;
}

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

ModelContext SessionTree::active_context(ProviderKind provider) const {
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
    add(summary_item(provider, cut->summary, cut->compaction_manifest), nullptr);
    from = last.base();
    if (cut->kept_from_entry_id) {
      from = std::ranges::find(branch.begin(), from, *cut->kept_from_entry_id, &SessionEntry::id);
    }
  }
  // What was said to one kind of service is converted in one piece.
  WireItems run;
  const SessionEntry* run_begin = nullptr;
  ProviderKind spoken = provider;
  const auto end_run = [&] {
    for (Json& item : convert_items(run, spoken, provider)) {
      add(std::move(item), std::exchange(run_begin, nullptr));
    }
    run.clear();
  };
  for (; from != branch.end(); ++from) {
    if (const auto* item = (*from)->kind.as<WireItem>()) {
      if (item->provider != spoken) end_run();
      spoken = item->provider;
      if (spoken == provider) {
        add(item->wire, *from);
      } else {
        if (run.empty()) run_begin = *from;
        run.push_back(item->wire);
      }
    } else if (const auto* left = (*from)->kind.as<BranchSummary>()) {
      end_run();
      add(wire_format(provider).user_message(
              {{{"type", "input_text"}, {"text", "[branch summary]\n" + left->summary}}}),
          *from);
    }
  }
  end_run();
  return context;
}

}  // namespace brask
