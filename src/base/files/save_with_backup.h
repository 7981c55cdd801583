// save_with_backup: documents whose last few versions are worth keeping.
#pragma once

#include <cstddef>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

namespace brask {

// Replaces `{directory}/{name}.json`. What was in it is first kept in
// `{directory}/backups/`, under the time in UTC and the name of the document:
// "20250131_235959_workspaces.json". Only the newest `keep` backups of a document
// stay. Saves of one document take turns within the process.
//
// Throws Failure; the document is then as it was.
void save_with_backup(const std::filesystem::path& directory, const std::string& name,
                      std::string_view text, std::size_t keep);

// The backups that are there of such a document, the newest first. Throws std::system_error.
std::vector<std::filesystem::path> backups_of(const std::filesystem::path& directory,
                                              const std::string& name);

}  // namespace brask
