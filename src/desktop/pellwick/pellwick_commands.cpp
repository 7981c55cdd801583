#include "desktop/commands.h"
#include "desktop/pellwick/pellwick.h"

namespace brask {

constexpr Taking kSavesSettings = saves("settings");

void add_pellwick_commands(Router& router, Pellwick& pellwick) {
  router.add("computer_use_get_status", [&](Call&) {
    return Json{{"computerUseEnabled", pellwick.is_on()},
                {"accessibilityGranted", false},
                {"screenCaptureGranted", false},
                {"platformNote", nullptr},
                {"pellwick", pellwick.status()}};
  });
  // Nothing of the bundle runs beside us that would have to be brought in line.
  router.add("pellwick_sync_runtime", [&](Call&) { return pellwick.status(); });
  router.add("pellwick_open_data_dir", [&](Call&) { return Json(pellwick.open_data_directory()); });
  router.add("pellwick_set_default_mode", kSavesSettings, [&](Call& call) {
    return pellwick.set_preference(PellwickPreference::mode, call.filled_text("mode"),
                                   call.events());
  });
  router.add("pellwick_set_default_browser", kSavesSettings, [&](Call& call) {
    return pellwick.set_preference(PellwickPreference::browser, call.filled_text("browser"),
                                   call.events());
  });
  router.add("pellwick_browser_connect", [&](Call& call) {
    const Json& params = call.params();
    return pellwick.connect(trimmed_text(first_member(params, {"cdpUrl", "cdp_url", "cdp"})),
                            first_member(params, {"setAsDefault", "set_as_default"}) == Json(true),
                            call.events());
  });
  router.add("pellwick_browser_disconnect",
             [&](Call& call) { return pellwick.disconnect(call.events()); });
}

}  // namespace brask
