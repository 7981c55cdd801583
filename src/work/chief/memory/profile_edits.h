// How the Chief's picture of an assistant changes. Each function gives whether anything has.
#pragma once

#include "work/chief/records/missions.h"
#include "work/chief/records/overview.h"

namespace brask {

// `entries` of the Chief's memory about the assistant, the newest first. What he is busy with shows
// in their tags.
bool apply_timeline_to_profile(AssistantProfileCard& profile,
                               const std::vector<GlobalTimelineEntry>& entries);

void apply_handoff_to_profile(AssistantProfileCard& profile, const WorkerHandoff& handoff);
void apply_delegation_to_profile(AssistantProfileCard& profile, const DelegationRecord& delegation,
                                 const std::optional<std::string>& workspace_path,
                                 const std::optional<std::string>& model_id);
void apply_update_to_profile(AssistantProfileCard& profile,
                             const UpdateAssistantProfileRequest& request);

// What the workspace of an assistant says of him.
struct AssistantLook {
  std::string display_name;
  std::string engine;
  std::optional<std::string> model_id;
  std::string persona;
};
bool apply_look_to_profile(AssistantProfileCard& profile, const AssistantLook& look);

// The last part of the path, for people.
std::optional<std::string> workspace_label(const std::optional<std::string>& path);

// The profile as a file that people can read.
std::string profile_markdown(const AssistantProfileCard& profile);

}  // namespace brask
