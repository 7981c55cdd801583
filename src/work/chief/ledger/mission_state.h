// How a mission fares, by what becomes of those who work on it.
#pragma once

#include "work/chief/records/missions.h"

namespace brask {

struct RunState {
  std::string id;
  WorkerRunStatus status{};
  std::vector<std::string> depends_on;
  bool has_open_approval = false;
};

struct MissionFacts {
  std::vector<RunState> runs;  // without those that were replaced by others
  std::optional<DelegationStatus> delegation;
  bool waits_for_missions = false;
};

struct MissionOutlook {
  std::optional<MissionStatus> status;  // nothing when nobody works on it
  // Runs that never begin, since they build on one that has failed.
  std::vector<std::string> stopped;
};
MissionOutlook derive_mission_outlook(MissionFacts facts);

// The status of a mission that an assistant works on alone.
MissionStatus mission_status_of(DelegationStatus delegation);

}  // namespace brask
