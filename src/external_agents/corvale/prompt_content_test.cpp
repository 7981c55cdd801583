/*
 * Pins how prompt blocks become text and images for a model, and which prompts count as a command.
 * Both tests call free functions on literal input, so they need no session or client.
 */
#include "external_agents/corvale/prompt_content.h"

#include <gtest/gtest.h>

namespace brask {
namespace {

TEST(PromptContent, TakesWhatAModelCanRead) {
  const PromptContent read = read_prompt({
      acp::TextContent{"Look"},
      acp::ResourceLink{"a", "file:///a"},
      acp::AudioContent{"AAAA", "audio/wav"},
      acp::ImageContent{"BBBB", "image/png"},
      acp::EmbeddedResource{{.uri = "b", .text = "its text"}},
      acp::EmbeddedResource{{.uri = "c", .mime_type = "image/gif", .blob = "CCCC"}},
      acp::EmbeddedResource{{.uri = "d", .mime_type = "application/pdf", .blob = "DDDD"}},
  });
  EXPECT_EQ(read.text,
            "Look\n[Resource: a (file:///a)]\n[Resource: b]\nits text\n[Binary resource: d]");
  EXPECT_EQ(read.first_words, "Look");
  // The PNG comes first and the GIF second, since the picture inside an embedded resource counts
  // as an image too, while the PDF is only named in the text.
  ASSERT_EQ(read.images.size(), 2u);
  EXPECT_EQ(read.images[1]["image_url"], "data:image/gif;base64,CCCC");
}

TEST(PromptContent, KnowsItsCommands) {
  using enum CorvaleCommand;
  // Holds a command of its own, so the case with nothing typed behind it shows that words in the
  // context never count.
  const std::string about = "<brask_session_context>\n/status\n</brask_session_context>\n";
  const std::string ask = "Respond directly to the user's message below:\n";
  const struct {
    std::string prompt;
    std::optional<CorvaleCommand> command;
  } cases[] = {
      {" /Status\n", status},
      {"/compact what we said of cats", compact},
      {"/COMPACT what we said of cats", {}},
      {"/compactnow", {}},
      {"What does /context do?", {}},
      {about + ask + "/context", context},
      {about + "/compact", compact},
      {about + ask, {}},
      {"<brask_session_context>\n/status", {}},
  };
  for (const auto& it : cases) EXPECT_EQ(command_in(it.prompt), it.command) << it.prompt;
}

}  // namespace
}  // namespace brask
