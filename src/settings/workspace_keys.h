// Keys of workspaces. Directories and records are kept under them, so the same
// workspace has to get the same bytes from every version.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

namespace brask {

// The root of a local workspace as its keys want it: links resolved, in UTF-8, with
// "/" for "\". A path that can't be resolved is taken as it is.
std::string canonical_workspace_root_norm(const std::filesystem::path& root);

// The same for a remote one, from its text alone: no white space around it, no
// doubled slashes, none at the end.
std::string normalize_remote_workspace_path(std::string_view path);

// The rest takes roots from the two functions above. A host is trimmed, and the case
// of its letters doesn't count; see ssh_workspace_identity_host().

// Names of directories with runtime data: 24 hexadecimal digits.
std::string local_workspace_runtime_key(std::string_view root);
std::string remote_workspace_runtime_key(std::string_view host, std::string_view root);

// A name that people recognise: some of the text, and a sum of all of it.
std::string readable_key(std::string_view text);

// The id of a local workspace's record: "local_" and 32 hexadecimal digits.
std::string local_workspace_stable_storage_id(std::string_view root);

}  // namespace brask
