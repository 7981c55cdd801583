// The prompts that wait for their turn in any session, and what became of the latest ones.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/record.h"
#include "chat/live/delivery_target.h"
#include "chat/queues/dialog_queue_records.h"
#include "chat/queues/errand.h"
#include "sessions/store/session_scope.h"

namespace brask {

// A prompt is "pending", "dispatching" while its turn is being started, and then "dispatched",
// "failed" or "cancelled".
//
// In the mode "accepted" it is only a note: a busy session has taken what was said, and keeps the
// words itself. Should its process die, the note becomes a prompt, which goes before all others.
struct BraskTurnQueuePrompt {
  std::string id;  // also that of its turn
  std::string session_id;
  std::string content;
  std::string mode;  // "queue" for a turn of its own, "steer" for the running one, or "accepted"
  std::string created_at;
  std::string status = "pending";
  std::optional<std::string> reason;  // why it still waits though its turn had come, or has failed
  std::optional<std::string> origin;  // who has sent it, if it wasn't the user
  std::optional<Json> delivery_ids;
  std::optional<Json> composer_draft;  // what the application had in its input field
  std::vector<Json> image_contexts;
  std::optional<std::string> shown_text;  // in place of the content, to the user
  std::optional<Json> metadata;           // of the message
  std::optional<std::string> workspace_id;
  std::optional<std::string> workspace_path;
  std::optional<std::string> remote_connection_id;
  std::optional<std::string> remote_ssh_host;
  bool requires_remote_workspace = false;
  std::vector<std::string> bg_job_ids;  // background jobs of whose end it tells
  // The TurnQueue that will start it, or has started its turn. Without one it waits until the user
  // goes on in its chat, as do those that earlier versions have left: they may be years old.
  std::optional<std::string> kept_by;
  std::optional<std::string> errand;  // to which it belongs
  bool is_awaited = false;            // as Errand has it
  std::optional<TurnTerms> terms;
  // Of a message that the user may still sort: as the application shows it. These stand in a list
  // of their own, and go before the others.
  std::optional<DialogQueueItem> item;
  std::string brief = {};  // says the same in fewer words, if it has to share a turn; isn't stored

  // In the order in which files have them.
  static void fields(auto& f, auto& it) {
    f("bgJobIds", it.bg_job_ids, omit_if(it.bg_job_ids.empty()));
    f("composerDraft", it.composer_draft);
    f("content", it.content, required);
    f("createdAt", it.created_at, required);
    f("deliveryIds", it.delivery_ids);
    f("errand", it.errand);
    f("id", it.id, required);
    f("imageContexts", it.image_contexts, omit_if(it.image_contexts.empty()));
    f("isAwaited", it.is_awaited, omit_if(!it.is_awaited));
    f("item", it.item);
    f("keptBy", it.kept_by);
    f("metadata", it.metadata);
    f("mode", it.mode, required);
    f("origin", it.origin);
    f("reason", it.reason);
    f("remoteConnectionId", it.remote_connection_id);
    f("remoteSshHost", it.remote_ssh_host);
    f("requiresRemoteWorkspace", it.requires_remote_workspace,
      omit_if(!it.requires_remote_workspace));
    f("sessionId", it.session_id, required);
    f("shownText", it.shown_text);
    f("status", it.status, required);
    f("terms", it.terms);
    f("workspaceId", it.workspace_id);
    f("workspacePath", it.workspace_path);
  }

  bool is_active() const { return status == "pending" || status == "dispatching"; }
  // Of what a session has in hand. The user has to see what couldn't be started again.
  bool is_note() const { return mode == kAccepted && status == "dispatched"; }
  // The outcome of delegated work, which is no text for users.
  bool is_delivery() const { return origin == kDeliveryOrigin; }
  void set_errand(const Errand& errand);
  std::string display_text() const;
  DialogQueueItem shown_item() const;
  SessionScope scope() const;
  // As the application gets it.
  BraskTurnQueuePrompt public_view() const;
  // The prompt is over: keeps no more of it than what is shown.
  void settle(std::string_view status);

  static constexpr std::string_view kAccepted = "accepted";
};

struct BraskTurnQueueFile {
  std::vector<BraskTurnQueuePrompt> prompts;  // the first goes first
  // The user has seen the messages that he may sort at some revision. Each change gets a higher
  // one, whatever the session.
  std::string epoch;
  std::uint64_t last_revision = 0;
  std::map<std::string, std::uint64_t> revisions;  // of the sessions

  static void fields(auto& f, auto& it) {
    f("epoch", it.epoch, omit_if(it.epoch.empty()));
    f("lastRevision", it.last_revision, omit_if(it.last_revision == 0));
    f("prompts", it.prompts);
    f("revisions", it.revisions, omit_if(it.revisions.empty()));
  }

  // These give null when there is none.
  const BraskTurnQueuePrompt* find(std::string_view id) const;
  BraskTurnQueuePrompt* find(std::string_view id);
  // The one to start next in a session, unless another is being started. What belongs to an errand
  // is started by whoever follows that.
  BraskTurnQueuePrompt* next(std::string_view session_id, std::string_view keeper);

  // Notes of background jobs that nobody has read yet become one, and the same delivery stands here
  // once. Gives the id under which the prompt waits.
  std::string insert(BraskTurnQueuePrompt prompt);
  // Puts the prompt before all others of its session that wait.
  void move_to_front(std::string_view id);
  // Forgets all but the latest of the prompts that are over.
  void prune_terminal();

  // The prompts of a session, without cancelled ones and notes, for the application.
  std::vector<BraskTurnQueuePrompt> shown(std::string_view session_id) const;

  // The messages of a session that the user may sort, in their order.
  std::vector<DialogQueueItem> items(std::string_view session_id) const;
  std::uint64_t revision(const std::string& session_id) const;
  void note_change(const std::string& session_id) { revisions[session_id] = ++last_revision; }
};

}  // namespace brask
