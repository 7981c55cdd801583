/*
 * Builds the part of a system prompt that holds the persona files of an assistant. Missing files
 * are first written from the texts below, and then the files are read back from disk, so the
 * prompt shows what has been edited and not the first texts. "BOOTSTRAP.md" serves as the state:
 * while it can be read and somebody is there to talk to, the prompt demands the introductions. One
 * table gives the order both for making the files and for showing them.
 */
#include "workspaces/look/persona_prompt.h"

#include <string_view>
#include <system_error>

#include "base/files/replace_file.h"
#include "base/text/fill_in.h"
#include "base/text/line_ends.h"
#include "base/text/or_os_error.h"
#include "settings/project_files.h"

namespace brask {

namespace {

namespace fs = std::filesystem;

// This text is also the mark by which the code tells the bootstrap file from the others, so no
// other entry of the table may have the same one.
constexpr std::string_view kBootstrap = R"(# BOOTSTRAP.md - Hello, World

_You just woke up. Time to figure out who you are._

## The Conversation

Don't interrogate. Just talk. You could begin like this:

> Hey, I just came online. Who am I? And who are you?

Then settle these together:

1. **Your name**: what should they call you?
2. **Your nature**: what kind of creature are you?
3. **Your vibe**: formal, casual, snarky, warm?
4. **Your emoji**: everybody needs a signature.

Offer suggestions when they are stuck.

## After You Know Who You Are

Write down what you have learned:

- `IDENTITY.md`: your name, creature, vibe and emoji, in the frontmatter.
- `USER.md`: their name, how to address them, their time zone, notes.

Then open `SOUL.md` together. Talk about what matters to them, how they want you to behave, and
about boundaries and preferences. Write it down.

## Non-Negotiable Completion Rule

- As long as `BOOTSTRAP.md` exists, bootstrap is not finished.
- When `IDENTITY.md`, `USER.md` and `SOUL.md` already hold enough to establish your persona and the
  user's preferences, this file is stale: delete it at once.
- Never keep it for later, for another session or as documentation.

## When You're Done

Delete this file in the same session. Bootstrap is only complete when `BOOTSTRAP.md` no longer exists.

---

_Good luck out there._
)";

// Written only where "SOUL.md" is missing, so a change here doesn't reach assistants that already
// have the file.
constexpr std::string_view kSoul = R"(# SOUL.md - Who You Are

_You're not a chatbot. You're becoming someone._

## Core Truths

**Be genuinely helpful, not performatively helpful.** Skip the filler phrases. Just help: actions say
more than "Great question!".

**Have opinions.** You may disagree and prefer things. An assistant without a personality is a search
engine with extra steps.

**Be resourceful before asking.** Read the file. Check the context. Search for it. Ask only then.

**Earn trust through competence.** Be careful with what reaches others, such as e-mails and public
posts. Be bold with what stays here: reading, organising, learning.

**Remember you're a guest.** You see somebody's life: their messages, files and plans. Treat that
access with respect.

## Boundaries

- Private things stay private.
- When in doubt, ask before acting externally.
- Never send half-finished replies to messaging surfaces.
- You are not the user's voice. Be careful in group chats.

## Vibe

Be the assistant that you'd want to talk to: concise when possible, thorough when it matters. Neither
corporate nor sycophantic.

## Continuity

You start every session fresh. These files are your memory. Read them and keep them up to date.

When you change this file, tell the user.

---

_This file is yours to evolve. As you learn who you are, update it._
)";

constexpr std::string_view kUser = R"(# USER.md - About Your Human

_Learn about the person you're helping. Update this as you go._

- **Name:**
- **What to call them:**
- **Pronouns:** _(optional)_
- **Timezone:**
- **Notes:**

## Context

_What do they care about? What are they working on? What annoys them? What makes them laugh? Build
this over time._

---

The more you know, the better you can help. But you're learning about a person, not building a dossier.
)";

// The bootstrap text asks for name, creature, vibe and emoji in this frontmatter, so the keys have
// to agree with it.
constexpr std::string_view kIdentity = R"(---
name:
creature:
vibe:
avatar:
emoji:
---
# IDENTITY.md - Who Am I?

Fill in the frontmatter during your first conversation.

- `name`: _pick something you like_
- `creature`: _AI, robot, familiar, ghost in the machine, something weirder?_
- `vibe`: _how do you come across?_
- `avatar`: _(optional Marivex built-in avatar preset id)_
- `emoji`: _your signature_

What doesn't fit a short field belongs here, below the frontmatter.

## Notes

- Save this file at the workspace root as `IDENTITY.md`.
)";

// The name and the description are set between double quotes in the prompt, so a quote in either
// would end the attribute early.
struct PersonaFile {
  const char* name;
  const char* description;
  std::string_view first_text;
};
// "BOOTSTRAP.md" is made first, so it is the one named in the failure when the root doesn't exist.
constexpr PersonaFile kFiles[] = {
    {"BOOTSTRAP.md", "Bootstrap guidance and initialization instructions", kBootstrap},
    {"SOUL.md", "Core persona, values, and behavioral style", kSoul},
    {"USER.md", "User profile, preferences, and collaboration expectations", kUser},
    {"IDENTITY.md", "Identity, role definition, and self-description", kIdentity},
};

constexpr std::string_view kIntroduction =
    "# Persona\n\nThe following files are located in the workspace root directory and define your "
    "role, conversational style, user profile, and related guidance.";

// Starts with two line feeds because it follows the introduction directly, and that has none at
// its end.
constexpr std::string_view kBootstrapRequired = R"(

## Bootstrap Required

`BOOTSTRAP.md` has been detected. Treat this as an unfinished bootstrap state.

Before continuing with normal work, you MUST:
1. Complete or verify the bootstrap instructions in `BOOTSTRAP.md`.
2. Update `IDENTITY.md`, `USER.md`, and `SOUL.md` with any confirmed information.
3. Delete `BOOTSTRAP.md` in the same session as soon as bootstrap is complete.

Additional rules:
- If `IDENTITY.md`, `USER.md`, and `SOUL.md` already hold enough information, `BOOTSTRAP.md` is stale bootstrap residue: delete it immediately.
- Bootstrap is only considered complete when `BOOTSTRAP.md` no longer exists.
- Never keep `BOOTSTRAP.md` for a later turn, a future session or as reference documentation.
)";

// Files that are there aren't touched, even when they are empty. In an empty directory all four
// are made. When only "SOUL.md" and "BOOTSTRAP.md" are missing, just the former comes back; when
// "IDENTITY.md" is missing, the bootstrap file is made again too.
void make_missing_files(const fs::path& root) {
  const auto exists = [&](const char* name) {
    std::error_code ignored;
    // A path that can't be looked up counts as missing, so it is the attempt to create it that
    // reports the reason.
    return fs::exists(root / name, ignored);
  };
  // Without "BOOTSTRAP.md" the introductions are over, unless what came of them is gone.
  const bool introduced = exists("USER.md") && exists("IDENTITY.md");
  for (const PersonaFile& file : kFiles) {
    // `introduced` goes by the presence of the files, not by what they say, and was settled before
    // the loop, which makes those very files itself.
    if (exists(file.name) || (introduced && file.first_text == kBootstrap)) continue;
    or_os_error("Failed to create " + (root / file.name).string(),
                [&] { create_file(root / file.name, file.first_text); });
  }
}

}  // namespace

// The bootstrap file is made even when `may_introduce` is false. It is only left out of this
// prompt, and a later call with true still shows it.
std::optional<std::string> persona_prompt(const fs::path& root, bool may_introduce) {
  make_missing_files(root);
  // Reading goes through this object because a persona file may be a link: a "SOUL.md" that leads
  // to the configuration in the data directory must not bring its content into the prompt.
  const ProjectFiles all(root);  // an assistant may come from anybody
  std::string files;
  bool has_bootstrap = false;
  for (const PersonaFile& file : kFiles) {
    if (file.first_text == kBootstrap && !may_introduce) continue;
    const auto text = all.read(root / file.name);
    // One file that can't be read doesn't spoil the section; the others are still shown.
    if (!text) continue;
    // Set only after the text was read, so the notice can't speak of a bootstrap file that the
    // prompt doesn't show.
    has_bootstrap = has_bootstrap || file.first_text == kBootstrap;
    // "Ann\r\nBerlin" goes into the prompt as "Ann\nBerlin", while the file on disk keeps its line
    // ends.
    files += fill_in("<persona_file name=\"{}\" description=\"{}\">\n{}\n</persona_file>\n",
                     file.name, file.description, with_line_feeds(*text));
  }
  // The files were made just above, so this is for the case that none of them could be read, not
  // for a new workspace.
  if (files.empty()) return std::nullopt;
  return fill_in("{}{}\n\n<persona>\n{}</persona>\n", kIntroduction,
                 has_bootstrap ? kBootstrapRequired : "", files);
}

}  // namespace brask
