/*
 * Registers the commands with which the app runs the bridge to cloud assistants, edits their
 * endpoints and resets the hop count of a thread. Each request is read into a small record and
 * handed to the bridge or its store. Anybody may use the commands that read; those that change
 * something are for the owner. After an endpoint or a hop count was changed, the handler tells the
 * bridge, so that listeners learn of it.
 */
#include "base/json/record_code.h"
#include "base/text/ascii.h"
#include "base/text/filled.h"
#include "base/time/wall_clock.h"
#include "rooms/assistants/role_templates.h"
#include "rooms/commands.h"

namespace brask {

namespace {

// Fields that are absent leave the stored setting as it is.
struct ControlRequest {
  std::string action;
  std::optional<std::uint16_t> port;
  std::optional<bool> auto_start;
  std::optional<std::string> public_base_url;
  static void fields(auto& f, auto& it) {
    f("action", it.action);
    f("port", it.port);
    f("autoStart", it.auto_start);
    f("publicBaseUrl", it.public_base_url);
  }
};
struct EndpointRequest {
  std::string endpoint_slug;
  static void fields(auto& f, auto& it) { f("endpointSlug", it.endpoint_slug); }
};
struct ThreadRequest {
  std::string room_id;
  std::optional<std::string> thread_key;
  static void fields(auto& f, auto& it) {
    f("roomId", it.room_id);
    f("threadKey", it.thread_key);
  }
};

// With its keys: the user has to give them to the assistant.
Json endpoint_view(TavelBridge& bridge, const TavelEndpointRecord& endpoint) {
  const std::string path = "/tavel/" + endpoint.endpoint_slug + "/mcp";
  const auto subscription = bridge.store.subscription(endpoint.endpoint_slug);
  // Without a public address the view has a null publicMcpUrl; the local one is there in either
  // case.
  const auto outside = bridge.store.config().public_base_url;
  Json view = to_json(endpoint);
  view.set("localMcpUrl", "http://127.0.0.1:" + std::to_string(bridge.port()) + path);
  view.set("publicMcpUrl", outside ? Json(*outside + path) : Json());
  view.set("subscription", subscription ? subscription->view(unix_seconds()) : Json());
  return view;
}

// Stores the settings that were given, then carries out the action. The settings come first, so
// they are stored whatever the action turns out to be.
Json control(TavelBridge& bridge, const ControlRequest& it) {
  TavelBridgeConfig config = bridge.store.config();
  // Port 0 counts as no port: the stored one stays.
  if (it.port.value_or(0) != 0) config.bind_port = *it.port;
  if (it.auto_start) config.auto_start = *it.auto_start;
  if (it.public_base_url) config.public_base_url = it.public_base_url;
  if (it.port.value_or(0) != 0 || it.auto_start || it.public_base_url) bridge.store.save(config);

  // " Start " works as well as "start".
  const std::string action = to_lower(trim(it.action));
  if (action == "start") return bridge.start(it.port);
  if (action == "stop") return bridge.stop();
  // The answer is that of the start; what stop returns is dropped.
  if (action == "restart") {
    bridge.stop();
    return bridge.start(it.port);
  }
  // An empty action means "configure": it goes on to the end, which answers with the status and
  // tells the change.
  if (!action.empty() && action != "configure") {
    throw Failure("unsupported collab_tavel_bridge_control action '" + action +
                  "': expected start, stop, restart, or configure");
  }
  Json status = bridge.status();
  bridge.tell_change(status);
  return status;
}

constexpr Taking kSaves = saves("assistants");

}  // namespace

void add_assistant_commands(const RoomCommands& commands) {
  commands.add("collab_tavel_bridge_status", RoomCommands::anybody, {},
               [](Collaboration& all, Call&) { return all.bridge.status(); });
  commands.add("collab_list_tavel_endpoints", RoomCommands::anybody, {},
               [](Collaboration& all, Call&) {
                 JsonArray views;
                 for (const auto& it : all.bridge.store.endpoints()) {
                   views.push_back(endpoint_view(all.bridge, it));
                 }
                 return Json(std::move(views));
               });
  commands.add(
      "collab_get_tavel_prompt_templates", RoomCommands::anybody, {},
      [](Collaboration&, Call& call) { return Json(build_tavel_prompt_templates(call.params())); });
  // The handler takes a record that is already read, so control sees typed fields rather than raw
  // parameters.
  commands.add<ControlRequest>(
      "collab_tavel_bridge_control", RoomCommands::by_owner, kSaves,
      [](Collaboration& all, const auto& it) { return control(all.bridge, it); });
  commands.add<UpsertTavelEndpointInput>(
      "collab_upsert_tavel_endpoint", RoomCommands::by_owner, kSaves,
      [](Collaboration& all, const auto& it) {
        // The store returns the endpoint as it was saved, with its slug normalized, and the view
        // and the news are made from that.
        const TavelEndpointRecord endpoint = all.bridge.store.upsert_endpoint(it);
        Json view = endpoint_view(all.bridge, endpoint);
        // Only the slug is told. The view holds the keys, which are meant for the caller alone.
        all.bridge.tell_change({{"endpointSlug", endpoint.endpoint_slug}});
        return view;
      });
  commands.add<EndpointRequest>("collab_delete_tavel_endpoint", RoomCommands::by_owner, kSaves,
                                [](Collaboration& all, const auto& it) {
                                  const std::string slug(trim(it.endpoint_slug));
                                  // The change is told even if there was no such endpoint;
                                  // "deleted" says which it was.
                                  const Json done{
                                      {"deleted", all.bridge.store.delete_endpoint(slug)},
                                      {"endpointSlug", slug}};
                                  all.bridge.tell_change(done);
                                  return done;
                                });
  commands.add<ThreadRequest>(
      "collab_reset_thread_hops", RoomCommands::by_owner, {},
      [](Collaboration& all, const auto& it) {
        // Without a thread key the main thread is meant.
        const std::string thread = filled(it.thread_key).value_or(std::string(kMainThread));
        const TavelThreadHopsRecord hops = all.bridge.store.reset_hops(it.room_id, thread);
        all.bridge.tell_change(
            {{"roomId", it.room_id}, {"threadKey", thread}, {"hopsReset", true}});
        return to_json(hops);
      });
}

}  // namespace brask
