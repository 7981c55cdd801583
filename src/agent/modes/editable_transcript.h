// A conversation that the model may edit: a file holds what is sent with each request, and what the
// model makes of that file is its memory from then on.
#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "agent/turn/kernel_extension.h"

namespace brask {

// "transcript.json" in the directory of the session.
std::filesystem::path transcript_path(const std::filesystem::path& session);

// The conversation goes on with a service that has another format, in which `now` is. The file gets
// that format as well, with what somebody has changed there.
void convert_transcript(const std::filesystem::path& session, const WireItems& now,
                        ProviderKind from, ProviderKind to);

// Tells a model of that file, and of its few tools. Without one it is told that its context is kept
// small by us.
std::string transcript_prompt(const EngineSettings& config,
                              const std::optional<std::filesystem::path>& file);

// Tells the model that, or `prompt`, and `more` behind it. Where the workspace is on another
// machine the model couldn't reach the file, so there is none. An edit counts whenever it is made,
// also while no process has the session open.
std::shared_ptr<KernelExtension> editable_transcript(std::optional<std::string> prompt = {},
                                                     std::string more = {});
inline constexpr std::string_view kEditableTranscript = "brask.corvale_transcript_projection";

}  // namespace brask
