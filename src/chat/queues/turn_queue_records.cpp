/*
 * Holds the rules of the queue: which prompt of a session goes next, when a new one merges into
 * another or replaces it, and what is left of one that is over. A single list has the prompts of
 * all sessions, and its order decides between equals, so whatever moves or erases prompts has to
 * leave the rest in sequence. A prompt enters through insert(), can be picked by next() while it
 * is pending, and is cut down by settle(). Pointers from find() and next() hold only until the
 * list changes. What the application gets are copies, worked out from the status at each call.
 */
#include "chat/queues/turn_queue_records.h"

#include <algorithm>

#include "base/containers/add_once.h"
#include "base/json/record_code.h"
#include "base/text/lines.h"
#include "base/text/trim.h"

namespace brask {

template struct RecordCode<BraskTurnQueuePrompt>;
template struct RecordCode<BraskTurnQueueFile>;

namespace {

// Signed, because the surplus worked out from it goes below zero while fewer prompts are over.
constexpr std::ptrdiff_t kMostTerminal = 200;

// The first paragraph of a note, which says what has ended.
std::string header_of(std::string_view note) {
  std::string header;
  for (const std::string_view line : split_lines(note)) {
    if (is_blank(line)) break;
    if (!header.empty()) header += '\n';
    header += line;
  }
  return header;
}

// The waiting prompt keeps its id and takes over the note's text in short, its draft and its jobs.
// A draft is added only where both have one: "a" and "b" become "a；b", and a blank old one is
// replaced.
void merge(BraskTurnQueuePrompt& into, const BraskTurnQueuePrompt& note) {
  into.content += "\n\n---\n[Merged background job notification]\n" +
                  (note.brief.empty() ? header_of(note.content) : note.brief);
  const auto more = note.composer_draft ? (*note.composer_draft)["value"].text() : std::nullopt;
  if (more && into.composer_draft && into.composer_draft->object()) {
    Json& value = into.composer_draft->member("value");
    const std::string old(value.text().value_or(""));
    value = is_blank(old) ? std::string(*more) : old + "；" + std::string(*more);
  }
  for (const std::string& job : note.bg_job_ids) add_once(into.bg_job_ids, job);
}

}  // namespace

// Overwrites the whole scope, empty parts included, so that nothing of an earlier one remains.
// Session, text and keeper stay as they are.
void BraskTurnQueuePrompt::set_errand(const Errand& it) {
  errand = it.id;
  is_awaited = it.is_awaited;
  terms = it.terms;
  workspace_id = it.scope.workspace_id;
  workspace_path = it.scope.workspace_path;
  remote_connection_id = it.scope.remote_connection_id;
  remote_ssh_host = it.scope.remote_ssh_host;
}

std::string BraskTurnQueuePrompt::display_text() const {
  if (!is_delivery()) return shown_text.value_or(content);
  const auto draft = composer_draft ? (*composer_draft)["value"].text() : std::nullopt;
  return draft && !is_blank(*draft) ? std::string(*draft) : kDeliveryLabel.in();
}

DialogQueueItem BraskTurnQueuePrompt::shown_item() const {
  using enum DialogQueueStatus;
  DialogQueueItem now = item.value_or(DialogQueueItem());
  now.reason = reason;
  if (is_active()) {
    now.status = reason ? blocked : queued;
  } else if (now.status != steered) {
    now.status = status == "cancelled" ? cancelled : status == "failed" ? failed : started;
  }
  return now;
}

SessionScope BraskTurnQueuePrompt::scope() const {
  return {.workspace_id = workspace_id,
          .workspace_path = workspace_path,
          .remote_connection_id = remote_connection_id,
          .remote_ssh_host = remote_ssh_host};
}

BraskTurnQueuePrompt BraskTurnQueuePrompt::public_view() const {
  BraskTurnQueuePrompt view = *this;
  view.kept_by.reset();
  view.errand.reset();
  if (view.mode == kAccepted) view.mode = "queue";
  view.is_awaited = false;
  view.terms.reset();
  view.metadata.reset();
  // Reads this prompt, not the copy, so the fields reset above don't matter. The content now is
  // the shown text, which needn't be sent twice.
  view.content = display_text();
  view.shown_text.reset();
  if (is_delivery()) view.delivery_ids.reset();
  return view;
}

void BraskTurnQueuePrompt::settle(std::string_view now) {
  // Has to come first, since is_active() goes by it. A prompt that is set back to "pending" thus
  // keeps everything, and can be started again.
  status = now;
  if (is_active()) return;
  content = display_text();
  if (status == "dispatched") {
    image_contexts.clear();  // the turn has them
  } else {
    kept_by.reset();
    metadata.reset();
  }
}

const BraskTurnQueuePrompt* BraskTurnQueueFile::find(std::string_view id) const {
  const auto found = std::ranges::find(prompts, id, &BraskTurnQueuePrompt::id);
  return found == prompts.end() ? nullptr : &*found;
}

BraskTurnQueuePrompt* BraskTurnQueueFile::find(std::string_view id) {
  // Without as_const this would call itself. Casting const away is fine, as the list belongs to
  // this non-const object.
  return const_cast<BraskTurnQueuePrompt*>(std::as_const(*this).find(id));
}

BraskTurnQueuePrompt* BraskTurnQueueFile::next(std::string_view session_id,
                                               std::string_view keeper) {
  // What the session had accepted was said first.
  const auto rank = [](const BraskTurnQueuePrompt& it) {
    return it.mode == BraskTurnQueuePrompt::kAccepted ? 0 : it.item ? 1 : 2;
  };
  BraskTurnQueuePrompt* next = nullptr;
  for (BraskTurnQueuePrompt& it : prompts) {
    if (it.session_id != session_id) continue;
    // One that is being started blocks the session, even if a candidate was found before it.
    if (it.status == "dispatching") return nullptr;
    const bool is_ours = it.kept_by && (!it.errand || it.kept_by == keeper);
    // Only a lower rank displaces the candidate, so the earlier one wins among equals. Of a plain
    // prompt, a sortable one and an accepted one, in that order, the last goes first and the plain
    // one last.
    const bool is_first = !next || rank(it) < rank(*next);
    if (it.status == "pending" && is_ours && is_first) next = &it;
  }
  return next;
}

std::string BraskTurnQueueFile::insert(BraskTurnQueuePrompt prompt) {
  // Whatever has become of the first one: a delivery that is over isn't queued again, as long as
  // it is still in the list.
  if (prompt.is_delivery() && find(prompt.id)) return prompt.id;
  if (prompt.origin == kJobOrigin && prompt.mode == "queue") {
    for (BraskTurnQueuePrompt& other : prompts) {
      if (other.session_id != prompt.session_id || other.status != "pending" ||
          other.origin != kJobOrigin || other.errand != prompt.errand) {
        continue;
      }
      merge(other, prompt);
      return other.id;
    }
  }
  // An errand that is begun again has the same id.
  std::erase_if(prompts, [&](const auto& it) {
    return it.id == prompt.id && (it.is_awaited || !it.is_active());
  });
  prompts.push_back(std::move(prompt));
  return prompts.back().id;
}

// Only the order within a rank changes, as next() looks at the rank first. With A1, B1, A2, A3
// waiting in sessions A and B, moving A3 gives A3, A1, B1, A2. If none of its session waits before
// it, nothing moves.
void BraskTurnQueueFile::move_to_front(std::string_view id) {
  const auto moved = std::ranges::find(prompts, id, &BraskTurnQueuePrompt::id);
  if (moved == prompts.end()) return;
  const auto place = std::find_if(prompts.begin(), moved, [&](const auto& it) {
    return it.session_id == moved->session_id && it.status == "pending";
  });
  std::rotate(place, moved, moved + 1);
}

void BraskTurnQueueFile::prune_terminal() {
  const auto is_over = [](const auto& it) { return !it.is_active() && !it.is_note(); };
  auto surplus = std::ranges::count_if(prompts, is_over) - kMostTerminal;
  // The counter drops only for prompts that are over, from the front of the list: with 203 of them
  // the first three go. Notes are neither counted nor erased.
  std::erase_if(prompts, [&](const auto& it) { return is_over(it) && surplus-- > 0; });
}

std::vector<BraskTurnQueuePrompt> BraskTurnQueueFile::shown(std::string_view session_id) const {
  std::vector<BraskTurnQueuePrompt> shown;
  for (const BraskTurnQueuePrompt& it : prompts) {
    if (it.session_id != session_id || it.status == "cancelled" || it.is_note() || it.item)
      continue;
    shown.push_back(it.public_view());
  }
  return shown;
}

std::vector<DialogQueueItem> BraskTurnQueueFile::items(std::string_view session_id) const {
  std::vector<DialogQueueItem> items;
  for (const BraskTurnQueuePrompt& it : prompts) {
    // Unlike shown(), this leaves out what is over, failed messages too.
    if (it.session_id == session_id && it.item && it.is_active()) items.push_back(it.shown_item());
  }
  return items;
}

std::uint64_t BraskTurnQueueFile::revision(const std::string& session_id) const {
  const auto found = revisions.find(session_id);
  // Zero stands for a session without changes; note_change() counts up before it stores, so the
  // first change gets 1 or more.
  return found == revisions.end() ? 0 : found->second;
}

}  // namespace brask
