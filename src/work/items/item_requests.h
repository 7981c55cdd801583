// What the application sends with the commands for items.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "work/items/comment_attachments.h"
#include "work/items/item_records.h"

namespace brask {

struct ListItemsRequest {
  std::optional<std::string> workspace_path;
  // A request that doesn't mention it keeps true.
  bool all = true;

  static void fields(auto& f, auto& it) {
    f("workspacePath", it.workspace_path);
    f("all", it.all);
  }
};

// The item may be named by id or by number. Neither is required, so a request with both or with
// none still reads, and whoever takes it has to settle that.
struct ItemEventsRequest {
  std::optional<std::string> item_id;
  std::optional<std::int64_t> number;
  std::optional<std::int64_t> after;
  // Held as raw JSON, so reading doesn't settle its type as it does for `after`.
  std::optional<Json> before;
  bool newest = false;
  std::optional<std::uint32_t> limit;

  static void fields(auto& f, auto& it) {
    f("itemId", it.item_id, alias("id"));
    f("number", it.number);
    f("after", it.after);
    f("before", it.before);
    f("newest", it.newest);
    f("limit", it.limit);
  }
};

// The rest of it is an UpdateItem.
struct ItemPatchRequest {
  // This record and UpdateItem are read from the same object by field names. In an array, the
  // first places of both would be the same.
  static constexpr bool object_only = true;

  std::string item_id;

  static void fields(auto& f, auto& it) { f("itemId", it.item_id, required, alias("id")); }
};

struct ItemCommentRequest {
  std::string item_id;
  std::string body;
  std::vector<CommentImageInput> images;
  std::optional<std::string> author;
  std::optional<std::string> question_id;
  std::optional<std::string> request_id;

  static void fields(auto& f, auto& it) {
    f("itemId", it.item_id, required, alias("id"));
    f("body", it.body, required, alias("text"));
    f("images", it.images);
    f("author", it.author);
    f("questionId", it.question_id);
    f("requestId", it.request_id);
  }
};

struct ItemLinkRequest {
  std::string item_id;
  AddItemLink link;

  static void fields(auto& f, auto& it) {
    f("itemId", it.item_id, required, alias("id"));
    f("link", it.link, required);
  }
};

struct ItemCloseRequest {
  std::string item_id;
  // {} would be planned, the first status, but the field is required, so that value doesn't pass
  // for an answer. The type admits all six statuses, of which is_closed() accepts two.
  ItemStatus outcome{};
  std::optional<std::string> note;
  std::optional<std::int64_t> expected_version;

  static void fields(auto& f, auto& it) {
    f("itemId", it.item_id, required, alias("id"));
    f("outcome", it.outcome, required, alias("status"));
    f("note", it.note, alias("reason"));
    f("expectedVersion", it.expected_version);
  }
};

// Unlike ItemCloseRequest it carries no outcome, and the item may be given by number in place of
// its id.
struct ItemTerminalActionRequest {
  std::optional<std::string> item_id;
  std::optional<std::int64_t> number;
  std::optional<std::string> note;
  std::optional<std::int64_t> expected_version;

  static void fields(auto& f, auto& it) {
    f("itemId", it.item_id, alias("id"));
    f("number", it.number);
    f("note", it.note, alias("reason"));
    f("expectedVersion", it.expected_version);
  }
};

}  // namespace brask
