// SessionStore: the chat sessions of every workspace, with their turns, on disk.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/rpc/event_bus.h"
#include "sessions/store/metadata_files.h"
#include "sessions/store/session_directories.h"
#include "sessions/store/ui_metadata.h"

namespace brask {

// A scope says where a session is looked for first; one that isn't there is found
// wherever it is. Changes are on disk when the call returns. Any number of processes
// may use the same directories. Every call may throw Failure.
class SessionStore {
 public:
  explicit SessionStore(const StorageRoots& roots) : directories_(roots) {}

  // Makes the session that `wanted` describes; its id, its name, its agent and its
  // workspace may be left open. One that has the id already is given back as it is.
  SessionMetadata create_session(SessionScope scope, SessionMetadata wanted,
                                 const EventBus& events);

  // Nothing when there is no such session.
  std::optional<SessionMetadata> find_metadata(const std::string& session_id,
                                               const SessionScope& scope = {});

  // Those of the scope that users get to see, the latest first.
  std::vector<SessionMetadata> list_sessions(SessionScope scope);

  // Gives the title as it is stored.
  std::string rename_session(const std::string& session_id, std::string_view title,
                             const SessionScope& scope);

  // Replaces the metadata, or only `fields` of them. Makes the session if there is none.
  void save_metadata(SessionMetadata session, const std::optional<UiSessionMetadataFields>& fields,
                     SessionScope scope, const EventBus& events);

  // It's no failure when there is no such session.
  void delete_session(const std::string& session_id, const SessionScope& scope,
                      const EventBus& events);

 private:
  std::optional<std::filesystem::path> find_directory(const std::string& session_id,
                                                      const SessionScope& scope);
  std::filesystem::path directory_to_save(const std::string& session_id, const SessionScope& scope);

  SessionDirectories directories_;
  MetadataFiles metadata_;
};

}  // namespace brask
