// The files that keep track of sessions: "metadata.json" of each, and the one "scopes.json".
#pragma once

#include <map>

#include "sessions/records/session_metadata.h"

namespace brask {

inline constexpr std::uint32_t kSessionFilesVersion = 2;

struct StoredSessionMetadataFile {
  static constexpr bool object_only = true;

  std::uint32_t schema_version = kSessionFilesVersion;
  SessionMetadata session;

  static void fields(auto& f, auto& it) {
    f("schema_version", it.schema_version, alias("schemaVersion"));
    SessionMetadata::fields(f, it.session);
  }
};

// Which bucket, a directory of sessions, belongs to which workspace.
struct ScopeRegistry {
  using Texts = std::map<std::string, std::string, std::less<>>;

  Texts by_id;       // id of a workspace: bucket
  Texts by_path;     // key of its path: bucket
  Texts bucket_ids;  // bucket: id of a workspace, and so on
  Texts bucket_paths;
  Texts bucket_remote_connections;
  Texts bucket_remote_hosts;
  JsonObject others;

  static void fields(auto& f, auto& it) {
    f("byId", it.by_id);
    f("byPath", it.by_path);
    f("bucketIds", it.bucket_ids);
    f("bucketPaths", it.bucket_paths);
    f("bucketRemoteConnections", it.bucket_remote_connections);
    f("bucketRemoteHosts", it.bucket_remote_hosts);
    f.others(it.others);
  }
};

}  // namespace brask
