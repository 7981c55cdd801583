// DesktopServices: what the application needs of its back end beyond conversations.
#pragma once

#include "base/rpc/router.h"
#include "daemon/lifecycle.h"
#include "daemon/services.h"
#include "desktop/browsers/fingerprint_browsers.h"
#include "desktop/character_packs.h"
#include "desktop/commands.h"
#include "desktop/control/control_surface.h"
#include "desktop/control/external_control.h"
#include "desktop/host_commands.h"
#include "desktop/pellwick/pellwick.h"
#include "desktop/updates/app_updates.h"
#include "desktop/voice/voice_commands.h"

namespace brask {

// Holds the shared services by reference, so they have to outlive it. The members are built in the
// order in which they stand here, whatever the constructor's list says. After connect the router
// and the lifecycle hold functions that point to this object: don't move or destroy it before they
// are done.
struct DesktopServices {
  explicit DesktopServices(Services& services);

  void connect(Router& router, Lifecycle& lifecycle);
  JsonObject state() const;

  Services& services;
  AppUpdates updates;
  FingerprintBrowsers browsers;
  Pellwick pellwick;
  ExternalControl external_control;
  ControlSurface control_surface;
  HostControls host;
  const CharacterPacks character_packs;
  Dictation dictation;
  SavedDocument<DesktopCards> cards;
};

}  // namespace brask
