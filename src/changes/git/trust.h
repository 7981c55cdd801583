// Trust: the user's git starts nothing that a repository brings along (base/git/trusted.h) until he
// has said so, and opens none of another user's whose path isn't on a list in his settings.
#pragma once

#include <filesystem>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "changes/git/panel_git.h"

namespace brask {

// The text by which the application asks about a repository. trust_report() says the same until the
// user has said yes.
std::string question_about(
    const std::filesystem::path& repository,
    const std::string& reason = "It has hooks or settings of its own that may start programs");
bool is_question(std::string_view text);
// What to read instead of one about work to approve where nobody asks, such as on a phone. Any
// other text stays as it is.
std::string question_in_words(const std::string& text);

// Whether the directory is in a repository, also in one that git refuses.
bool is_repository(const PanelGit& git);

// Says "trusted", "trust_required" or "not_a_repository", with what git says to that, and which
// command does by hand what trust_repository() does.
Json trust_report(const PanelGit& git);

// Notes that the user has said so, and puts the repository on his list if git itself refuses it.
// When it still does, the answer says why.
Json trust_repository(const PanelGit& git);

}  // namespace brask
