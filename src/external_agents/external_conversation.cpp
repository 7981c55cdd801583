/*
 * Adapts sessions with external agents to the common Conversation interface. A lookup function
 * decides from the stored session, or else from the agent type, whether an external client owns a
 * chat, and makes a light object for it. That object holds only ids and references, so the state
 * of turns stays in ExternalSessions. Starting a turn settles its id and project first, then its
 * images, then the session record, and only then hands over the content blocks.
 */
#include "external_agents/external_conversation.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "base/crypto/random.h"
#include "base/log/log.h"
#include "base/text/shortened.h"
#include "base/text/trim.h"
#include "external_agents/prompt_blocks.h"

namespace brask {

namespace {

constexpr std::string_view kAgentType = "acp:";

// Images in the form in which our own engine gets them.
acp::ContentBlock block_of(const Json& image) {
  // The address may be the value of image_url itself or stand in an object under "url".
  // read_images() below makes the first form.
  const Json& url = image["image_url"].text() ? image["image_url"] : image["image_url"]["url"];
  return image_block(url.text().value_or(""));
}

// An agent isn't asked without an image that the user has added: one that can't be read is an
// error.
std::vector<Json> read_images(const std::vector<Json>& contexts,
                              const std::optional<std::filesystem::path>& root) {
  std::vector<Json> read;
  for (const Json& context : contexts) {
    std::vector<ImageContextData> image;
    try {
      // One context at a time, so that one of another form doesn't keep the rest from being read
      // as ImageContextData. The order of the images stays that of the contexts.
      image.push_back(from_json<ImageContextData>(context));
    } catch (const JsonError&) {
      // Other parts of the daemon have forms of their own.
      std::ranges::move(extract_image_parts({{"images", JsonArray{context}}}),
                        std::back_inserter(read));
      continue;
    }
    load_images(image, root);
    // load_images() has to have filled data_url by now, since it is read without a check.
    read.push_back({{"type", "input_image"}, {"image_url", *image.front().data_url}});
  }
  return read;
}

class ExternalConversation : public Conversation {
 public:
  ExternalConversation(ExternalSessions& sessions, SessionStore& store, std::string id,
                       std::string client_id)
      : sessions_(sessions), store_(store), id_(std::move(id)), client_id_(std::move(client_id)) {}

  void start(ConversationPrompt prompt) override {
    if (prompt.turn_id.empty()) prompt.turn_id = "turn_" + new_hex_id();
    // Everything below uses this scope: the images, the lookup of the record, its creation and the
    // turn have to agree on one project.
    prompt.scope = sessions_.find_project(id_, prompt.scope);
    if (const auto& contexts = prompt.input.image_contexts; !contexts.empty()) {
      // Contexts replace whatever images the input had. Without contexts those images are kept.
      prompt.input.images = read_images(contexts, sessions_.root_of(id_, prompt.scope));
    }
    // The session's record is made with its first prompt. A later prompt finds it and leaves its
    // name and overrides alone.
    if (!store_.find_metadata(id_, prompt.scope)) {
      // What the user is shown of a mission is its title, by which he finds the chat again.
      sessions_.create({.client_id = client_id_,
                        .scope = prompt.scope,
                        .id = id_,
                        .name = prompt.shown_text ? std::optional(excerpt(*prompt.shown_text, 120))
                                                  : std::nullopt,
                        .overrides = launch_wishes(prompt.terms)});
    }
    // Has to come before the metadata is moved into the turn.
    show_images(prompt.metadata, prompt.input.images);
    AgentPrompt turn{.turn_id = prompt.turn_id,
                     .text = prompt.input.text,
                     .shown = prompt.shown_text.value_or(prompt.input.text),
                     .blocks = {},
                     .metadata = std::move(prompt.metadata),
                     .terms = std::move(prompt.terms),
                     .result = std::move(prompt.result),
                     .written_at = prompt.input.written_at};
    // Blank text makes no block, so a prompt of images alone is sent without an empty text before
    // them. Two images and blank text give two blocks.
    if (!is_blank(turn.text)) turn.blocks.push_back(acp::TextContent{turn.text});
    for (const Json& image : prompt.input.images) turn.blocks.push_back(block_of(image));
    if (turn.blocks.empty()) throw Failure("userInput cannot be empty");
    try {
      // Callers know the errors of a Conversation only, so a busy agent is reported in those terms
      // with the same message.
      sessions_.start(id_, client_id_, prompt.scope, std::move(turn));
    } catch (const AgentBusy& busy) {
      throw ConversationBusy(busy.what());
    }
  }

  bool has_taken(const std::string& turn_id) override { return sessions_.has_taken(id_, turn_id); }

  std::optional<std::string> steer(UserInput input, const SessionScope&) override {
    // Agents take words only. A turn of its own has room for images.
    if (!input.images.empty() || !input.image_contexts.empty()) return std::nullopt;
    const std::string id = input.id.empty() ? new_hex_id() : input.id;
    if (!sessions_.steer(id_, input.text, id)) return std::nullopt;
    return id;
  }

  DialogCancelStatus cancel(const std::string& turn_id) override {
    return sessions_.cancel(id_, turn_id);
  }
  std::optional<std::string> cancel_all() override {
    // Read before the cancel, after which the turn may no longer be active.
    auto running = sessions_.active_turn(id_);
    sessions_.cancel(id_, std::nullopt);
    return running;
  }
  std::optional<std::string> active_turn() const override { return sessions_.active_turn(id_); }
  std::shared_ptr<void> hold() override { return sessions_.hold(id_); }
  std::vector<HostEvent> open_questions() const override { return sessions_.questions().told(id_); }

 private:
  ExternalSessions& sessions_;
  SessionStore& store_;
  const std::string id_;
  const std::string client_id_;
};

// Nothing for a session of our own engine.
std::optional<std::string> client_of(SessionStore& store, const std::string& session_id,
                                     const std::string& agent_type) {
  // A stored record decides, even when it names no client: then the agent type isn't looked at.
  // The type counts only if there is no record or it can't be read, as with "acp:foo", which gives
  // "foo".
  try {
    if (const auto metadata = store.find_metadata(session_id)) {
      return AgentFields(*metadata).client_id();
    }
  } catch (const Failure& failure) {
    log_warning("acp", std::string("Nobody knows whose session that is: ") + failure.what());
  }
  if (!agent_type.starts_with(kAgentType)) return std::nullopt;
  return agent_type.substr(kAgentType.size());
}

}  // namespace

FindConversation::Find external_conversations(ExternalSessions& sessions, SessionStore& store) {
  // The references are kept in the function, while id and client are copied into each
  // conversation. Two conversations for one chat therefore see the same turns.
  return
      [&](const std::string& id, const std::string& agent_type) -> std::shared_ptr<Conversation> {
        auto client = client_of(store, id, agent_type);
        if (!client) return nullptr;
        return std::make_shared<ExternalConversation>(sessions, store, id, *std::move(client));
      };
}

}  // namespace brask
