// The records of items: pieces of work that the user and his agents keep in one list, with what was
// said about each.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/json/record.h"

namespace brask {

enum class ItemStatus { planned, in_progress, needs_you, waiting, done, cancelled };
constexpr auto words(ItemStatus) {
  return std::array{"planned", "in_progress", "needs_you", "waiting", "done", "cancelled"};
}
constexpr bool is_closed(ItemStatus status) {
  return status == ItemStatus::done || status == ItemStatus::cancelled;
}

enum class LinkKind { worker, pr, url, session, worktree, dispatch, file, automation };
constexpr auto words(LinkKind) {
  return std::array{"worker", "pr", "url", "session", "worktree", "dispatch", "file", "automation"};
}

struct ItemQuestionOption {
  std::string label;
  std::optional<std::string> description;
  std::optional<bool> recommended;

  static void fields(auto& f, auto& it) {
    f("label", it.label, required);
    f("description", it.description, required_in_array);
    f("recommended", it.recommended, required_in_array);
  }
};

// What somebody wants to know before the work can go on.
struct ItemQuestion {
  std::string id;
  std::string prompt;
  std::vector<ItemQuestionOption> options;
  std::optional<std::string> event_id;  // with which it was asked
  std::optional<std::string> gist;
  std::optional<bool> multi;

  static void fields(auto& f, auto& it) {
    f("id", it.id, required);
    f("prompt", it.prompt, required);
    f("options", it.options);
    f("eventId", it.event_id);
    f("gist", it.gist);
    f("multi", it.multi);
  }
};

struct ItemLink {
  std::string id;
  std::string item_id;
  LinkKind kind{};
  std::string target;
  std::optional<std::string> label;
  std::optional<std::string> status;
  std::string created_at;

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("itemId", it.item_id);
    f("kind", it.kind);
    f("target", it.target);
    f("label", it.label);
    f("status", it.status);
    f("createdAt", it.created_at);
  }
  static void columns(auto& f, auto& it) { as_in_json(f, it, {}, required); }
};

// The texts that whoever makes or changes an item may give: the user, agents and Sparks alike. `f`
// gets each by its name, of all these records at once.
void item_texts(auto&& f, auto&... it) {
  f("description", it.description...);
  f("doneMeans", it.done_means...);
}

struct BraskItem {
  std::string id;
  std::int64_t number = 0;
  std::int64_t version = 0;  // one more with every change
  std::string title;
  std::string description;
  std::string done_means;
  ItemStatus status{};
  std::optional<std::string> waiting_note;
  std::optional<std::string> workspace_path;
  std::optional<std::string> session_id;
  std::vector<ItemQuestion> questions;  // that are open
  std::vector<ItemLink> links;
  std::string created_at;
  std::string updated_at;
  std::optional<std::string> last_event_id;
  // Whatever JSON they were made with, null included.
  std::optional<Json> owner;
  std::optional<Json> made_by;
  std::optional<Json> origin;
  std::optional<std::string> close_note;
  std::optional<std::string> waiting_at;
  std::optional<std::string> waiting_ask_event_id;
  std::optional<std::string> others_last_event_id;  // the last that isn't by the owner
  std::optional<std::string> snoozed_until;
  std::optional<std::string> mail_state;
  bool stays_here = false;  // a model on this machine has written it, and no other service reads it

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("number", it.number);
    f("version", it.version);
    f("title", it.title);
    item_texts(f, it);
    f("status", it.status);
    f("waitingNote", it.waiting_note, null_when_absent);
    f("workspacePath", it.workspace_path, null_when_absent);
    f("sessionId", it.session_id, null_when_absent);
    f("questions", it.questions);
    f("links", it.links);
    f("createdAt", it.created_at);
    f("updatedAt", it.updated_at);
    f("lastEventId", it.last_event_id);
    f("owner", it.owner, null_is_value);
    f("madeBy", it.made_by, null_is_value);
    f("origin", it.origin, null_is_value);
    f("closeNote", it.close_note);
    f("waitingAt", it.waiting_at);
    f("waitingAskEventId", it.waiting_ask_event_id);
    f("othersLastEventId", it.others_last_event_id);
    f("snoozedUntil", it.snoozed_until);
    f("mailState", it.mail_state);
    f("staysHere", it.stays_here, omit_if(!it.stays_here));
  }
  static void columns(auto& f, auto& it) { as_in_json(f, it, {{"links", ""}}, required); }
};

struct ItemEvent {
  std::string id;
  std::string item_id;
  std::int64_t seq = 0;  // from 1 for each item
  std::string kind;
  std::string author;
  std::string body;
  std::optional<Json> metadata;
  std::string created_at;
  std::optional<Json> actor;
  std::optional<std::string> action;
  std::optional<std::string> mail;
  bool stays_here = false;  // as BraskItem has it

  static void fields(auto& f, auto& it) {
    f("id", it.id);
    f("itemId", it.item_id);
    f("seq", it.seq);
    f("kind", it.kind);
    f("author", it.author);
    f("body", it.body);
    f("metadata", it.metadata, null_is_value);
    f("createdAt", it.created_at);
    f("actor", it.actor, null_is_value);
    f("action", it.action);
    f("mail", it.mail);
    f("staysHere", it.stays_here, omit_if(!it.stays_here));
  }
  static void columns(auto& f, auto& it) { as_in_json(f, it, {}, required); }
};

struct ItemEventsPage {
  std::vector<ItemEvent> events;            // the oldest first
  std::optional<std::int64_t> next_cursor;  // for the next page, if there is one

  static void fields(auto& f, auto& it) {
    f("events", it.events);
    f("nextCursor", it.next_cursor, null_when_absent);
  }
};

struct ItemDetail {
  BraskItem item;
  std::vector<ItemEvent> events;

  static void fields(auto& f, auto& it) {
    BraskItem::fields(f, it.item);
    f("events", it.events);
  }
};

struct CreateItem {
  std::string title;
  std::string description;
  std::string done_means;
  std::optional<std::string> workspace_path;
  std::optional<std::string> session_id;
  std::optional<Json> owner;
  std::optional<Json> made_by;
  std::optional<Json> origin;

  static void fields(auto& f, auto& it) {
    f("title", it.title, required);
    item_texts(f, it);
    f("workspacePath", it.workspace_path, required_in_array);
    f("sessionId", it.session_id, required_in_array);
    f("owner", it.owner);
    f("madeBy", it.made_by);
    f("origin", it.origin);
  }
};

// In JSON null is a blank text, and not a missing one.
struct PatchText : std::optional<std::string> {
  using optional::optional;
};

// What isn't given stays. A blank text takes away what may be missing.
struct UpdateItem {
  static constexpr bool object_only = true;

  std::optional<std::int64_t> expected_version;  // refused when the item is at another one
  std::optional<std::string> title;
  std::optional<std::string> description;
  std::optional<std::string> done_means;
  std::optional<ItemStatus> status;
  PatchText waiting_note;
  std::optional<std::string> workspace_path;
  std::optional<std::string> session_id;
  std::optional<std::vector<ItemQuestion>> questions;  // in place of all that are open
  std::optional<std::string> comment;
  std::optional<Json> owner;  // null takes it away
  PatchText snoozed_until;
  PatchText mail_state;

  static void fields(auto& f, auto& it) {
    f("expectedVersion", it.expected_version);
    f("title", it.title);
    item_texts(f, it);
    f("status", it.status);
    f("waitingNote", it.waiting_note);
    f("workspacePath", it.workspace_path);
    f("sessionId", it.session_id);
    f("questions", it.questions);
    f("comment", it.comment);
    f("owner", it.owner);
    f("snoozedUntil", it.snoozed_until);
    f("mailState", it.mail_state);
  }
};

struct CloseItem {
  std::optional<std::int64_t> expected_version;
  std::optional<std::string> note;
  ItemStatus status = ItemStatus::done;  // or cancelled
};

struct AddItemLink {
  LinkKind kind{};
  std::string target;
  std::optional<std::string> label;
  std::optional<std::string> status;

  static void fields(auto& f, auto& it) {
    f("kind", it.kind, required);
    f("target", it.target, required);
    f("label", it.label, required_in_array);
    f("status", it.status, required_in_array);
  }
};

// A file that belongs to a comment.
struct CommentImage {
  std::string path;
  std::string name;
  std::uint64_t bytes = 0;
  std::string mime;

  static void fields(auto& f, auto& it) {
    f("path", it.path);
    f("name", it.name);
    f("bytes", it.bytes);
    f("mime", it.mime);
  }
};

struct ItemComment {
  std::string text;
  std::optional<std::string> question_id;  // that the owner answers with it
  std::optional<std::string> request_id;   // of several comments with one id the first counts
  std::vector<CommentImage> images;
};

}  // namespace brask
