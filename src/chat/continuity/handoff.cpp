/*
 * Saves an agent's words as a file in the session's directory and adds them, wrapped in an
 * envelope, to the context of the conversation's first turn. The file stays after it was told;
 * what keeps it from being told twice is that the conversation has begun. The session has to be in
 * the store before a handoff is left, since the place of the file is looked up there.
 */
#include "chat/continuity/handoff.h"

#include <string_view>

#include "base/files/read_file.h"
#include "base/files/replace_file.h"
#include "base/text/fill_in.h"
#include "base/text/trim.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

constexpr std::string_view kEnvelope =
    "<brask_handoff>\nAnother agent has begun this chat and left the words below for you. They are "
    "its own, and not the user's.\n\n{}\n</brask_handoff>";

std::optional<std::filesystem::path> handoff_file(SessionStore& store,
                                                  const std::string& session_id,
                                                  const SessionScope& scope) {
  const auto directory = store.find_directory(session_id, scope);
  if (!directory) return std::nullopt;
  // The store gives the directory that holds the sessions; each has its own in there, named by its
  // id.
  return *directory / session_id / "handoff.md";
}

class Handoff final : public KernelExtension {
 public:
  explicit Handoff(SessionStore& store) : store_(store) {}

  std::string_view id() const override { return "brask-handoff"; }

  // Where the turn can't be asked what the conversation holds, its number decides: the first is 1.
  void before_turn(BeforeTurnCtx& turn) override {
    // Any text holds that one, so the conversation has begun.
    if (turn.holds ? turn.holds("") : turn.turn_number > 1) return;
    // The scope is empty, so the id alone has to find the session.
    if (auto text = handoff_for(store_, turn.session_id, {})) {
      turn.extra_context.push_back(*std::move(text));
    }
  }

 private:
  SessionStore& store_;
};

}  // namespace

std::filesystem::path leave_handoff(SessionStore& store, const std::string& session_id,
                                    const SessionScope& scope, const std::string& text) {
  const auto file = handoff_file(store, session_id, scope);
  if (!file) throw Failure("The new chat is gone");
  // A later handoff for the same chat takes the place of the earlier one.
  replace_file(*file, text, {.mode = kOwnerOnly});
  return *file;
}

std::optional<std::string> handoff_for(SessionStore& store, const std::string& session_id,
                                       const SessionScope& scope) {
  const auto file = handoff_file(store, session_id, scope);
  const auto text = file ? read_file(*file) : std::nullopt;
  // A blank file counts as none, so that no empty envelope is told.
  if (!text || is_blank(*text)) return std::nullopt;
  return fill_in(kEnvelope, trim(to_utf8(*text)));
}

std::shared_ptr<KernelExtension> handoff_extension(SessionStore& store) {
  return std::make_shared<Handoff>(store);
}

}  // namespace brask
