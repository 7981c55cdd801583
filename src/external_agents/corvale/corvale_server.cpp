#include "external_agents/corvale/corvale_server.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <map>

#include "agent/engine_session.h"
#include "base/crypto/random.h"
#include "base/log/log.h"
#include "base/text/fill_in.h"
#include "base/text/without_slashes.h"
#include "base/time/rfc3339.h"
#include "external_agents/corvale/session_config.h"

namespace brask {

namespace {

// Where a prompt carries the moment when it came: a cancel right behind it has to stop it, though
// no task may have looked at it yet.
constexpr std::string_view kEpoch = "_epoch";

JsonRpcError no_such_session(const std::string& id) {
  return {acp::kResourceNotFound, "Resource not found", Json{{"uri", id}}};
}

// It becomes the name of a directory.
void check_id(const std::string& id) {
  constexpr std::size_t kLongest = 255;
  if (id.empty() || id == "." || id == ".." || id.size() > kLongest || id.find('/') != id.npos ||
      id.find('\0') != id.npos) {
    throw invalid_params("sessionId is not a session of this agent");
  }
}

class CorvaleServer {
  using Session = std::shared_ptr<CorvaleSession>;
  using Params = JsonRpcPeer::Params;

 public:
  CorvaleServer(const CorvaleHost& host, Descriptor input, Descriptor output,
                std::function<bool()> judges_all, std::string chat)
      : host_(host),
        judges_all_(std::move(judges_all)),
        chat_(std::move(chat)),
        peer_(std::move(input), std::move(output),
              {.answer = [this](const std::string& method,
                                const Params& params) { return answer(method, params); },
               .notice = [this](const std::string& method,
                                const Params& params) { notice(method, params); },
               .look = [this](Json& message) { note_epoch(message); }}) {}

  void wait() {
    const std::string why = wait_for(peer_.ended());
    if (why != JsonRpcPeer::kClosed) log_warning("corvale", why);
  }

 private:
  Session find(const std::string& id) const {
    const auto all = sessions_.lock();
    const auto found = all->find(id);
    return found == all->end() ? nullptr : found->second;
  }
  Session need(const std::string& id) const {
    if (auto session = find(id)) return session;
    throw no_such_session(id);
  }

  void note_epoch(Json& message) {
    if (std::as_const(message)["method"] != "session/prompt") return;
    Json* params = message.object()->find("params");
    if (!params || !params->object()) return;
    const auto id = std::as_const(*params)["sessionId"].text();
    const auto session = id ? find(std::string(*id)) : nullptr;
    if (session) params->set(kEpoch, session->epoch());
  }

  void notice(const std::string& method, const Params& params) {
    if (method != "session/cancel" || !params) return;
    const auto id = (*params)["sessionId"].text();
    if (const auto session = id ? find(std::string(*id)) : nullptr) session->cancel();
  }

  Json answer(const std::string& method, const Params& params) {
    static const std::map<std::string_view, Json (CorvaleServer::*)(const Json&)> kMethods = {
        {"initialize", &CorvaleServer::initialize},
        {"authenticate", &CorvaleServer::authenticate},
        {"session/new", &CorvaleServer::new_session},
        {"session/load", &CorvaleServer::load_session},
        {"session/list", &CorvaleServer::list_sessions},
        {"session/prompt", &CorvaleServer::prompt},
        {"session/close", &CorvaleServer::close},
        {"session/set_model", &CorvaleServer::set_model},
        {"session/set_config_option", &CorvaleServer::set_option},
        {"_session/steering", &CorvaleServer::steer}};
    const auto found = kMethods.find(method);
    if (found == kMethods.end()) {
      throw JsonRpcError(JsonRpcError::kNoSuchMethod, "Method not found", method);
    }
    try {
      return (this->*found->second)(params.value_or(Json()));
    } catch (const JsonRpcError&) {
      throw;
    } catch (const JsonError& error) {
      throw invalid_params(error.what());
    } catch (const std::exception& error) {
      throw internal_error(error.what());
    }
  }

  Json initialize(const Json&) {
    return to_json(acp::InitializeResponse{
        .capabilities = {.load_session = true,
                         .prompt = {.image = true, .embedded_context = true},
                         .mcp = {.http = true},
                         .session = {.list = JsonObject(), .close = JsonObject()}},
        .agent_info = acp::Implementation{"brask-corvale", "1.2.0", "Brask Corvale"},
        .meta = Json{{"engine", "brask-corvale"}, {"steering", {{"supported", true}}}}});
  }

  Json authenticate(const Json&) { return JsonObject(); }

  Json new_session(const Json& params) {
    const std::string id = "cv_" + new_uuid();
    acp::OpenResponse response = open(id, from_json<acp::OpenRequest>(params));
    response.session_id = id;
    return to_json(response);
  }

  Json load_session(const Json& params) {
    const auto request = from_json<acp::OpenRequest>(params);
    const std::string id = request.session_id.value_or("");
    check_id(id);
    const acp::OpenResponse response = open(id, request);
    if (chat_.empty()) need(id)->talk.lock()->tell_again();
    return to_json(response);
  }

  acp::OpenResponse open(const std::string& id, const acp::OpenRequest& request) {
    const CorvaleClient client{peer_, id, judges_all_, chat_};
    const auto session = std::make_shared<CorvaleSession>(host_, client, request.cwd,
                                                          read_mcp_servers(request.mcp_servers));
    Session replaced;  // goes when the table is unlocked
    {
      const auto all = sessions_.lock();
      replaced = std::exchange((*all)[id], session);
    }
    if (replaced) replaced->cancel();
    client.tell(acp::CommandsUpdate{corvale_commands()});
    const auto talk = session->talk.lock();
    return {.models = talk->models(), .config_options = talk->options()};
  }

  // Those that are open, and for clients who don't keep their own all others of such clients.
  Json list_sessions(const Json& params) {
    const auto wanted = params["cwd"].text();
    if (!wanted && !params["cwd"].is_null()) throw JsonError("cwd: expected a string");
    const auto is_wanted = [&](const std::string& workdir) {
      return !wanted || directory_without_slashes(*wanted) == directory_without_slashes(workdir);
    };
    JsonArray listed;
    for (const StoredSession& it :
         chat_.empty() ? stored_sessions(host_.sessions) : std::vector<StoredSession>()) {
      if (it.chat != "" || it.title.empty() || !is_wanted(it.workdir)) continue;
      std::error_code error;
      const auto changed =
          std::filesystem::last_write_time(EngineSession(it.directory).history(), error);
      if (error) continue;
      const auto when = std::chrono::time_point_cast<std::chrono::milliseconds>(
          std::chrono::file_clock::to_sys(changed));
      listed.push_back({{"sessionId", it.directory.filename().native()},
                        {"cwd", it.workdir},
                        {"title", it.title},
                        {"updatedAt", to_rfc3339_milliseconds(when)}});
    }
    std::ranges::sort(listed, std::greater(),
                      [](const Json& it) { return it["updatedAt"].text(); });
    const auto all = sessions_.lock();
    for (const auto& [id, session] : *all) {
      const bool is_listed = std::ranges::any_of(
          listed, [&id = id](const Json& it) { return it["sessionId"].text() == id; });
      if (!is_listed && is_wanted(session->workdir)) {
        listed.push_back({{"sessionId", id}, {"cwd", session->workdir}});
      }
    }
    return {{"sessions", std::move(listed)}};
  }

  Json prompt(const Json& params) {
    const auto request = from_json<acp::PromptRequest>(params);
    const Session session = need(request.session_id);
    const std::uint64_t epoch = params[kEpoch].natural().value_or(session->epoch());
    PromptContent said = read_prompt(request.prompt);
    if (said.empty()) throw invalid_params("empty prompt");
    return to_json(session->talk.lock()->prompt(std::move(said), epoch));
  }

  Json steer(const Json& params) {
    const auto request = from_json<acp::PromptRequest>(params);
    const bool taken = need(request.session_id)->steer(read_prompt(request.prompt));
    return {{"outcome", taken ? "injected" : "promptRequired"}};
  }

  Json close(const Json& params) {
    const auto request = from_json<acp::SessionRequest>(params);
    auto closed = sessions_.lock()->extract(request.session_id);
    if (closed) closed.mapped()->cancel();
    return JsonObject();
  }

  Json set_model(const Json& params) {
    const auto request = from_json<acp::SetModelRequest>(params);
    const Session session = need(request.session_id);
    const auto model = host_.models.resolve_model(request.model_id);
    if (!model) {
      throw invalid_params(fill_in("unknown or disabled model '{}'", request.model_id));
    }
    session->talk.lock()->choose_model(*model);
    return JsonObject();
  }

  Json set_option(const Json& params) {
    const auto request = from_json<acp::SetConfigOptionRequest>(params);
    return to_json(acp::SetConfigOptionResponse{need(request.session_id)->set_option(request)});
  }

  const CorvaleHost& host_;
  const std::function<bool()> judges_all_;
  const std::string chat_;
  Guarded<std::map<std::string, Session>> sessions_;
  JsonRpcPeer peer_;  // goes first, with all that is being answered
};

}  // namespace

void serve_corvale(const CorvaleHost& host, Descriptor input, Descriptor output,
                   std::function<bool()> judges_all, const std::string& chat) {
  CorvaleServer(host, std::move(input), std::move(output), std::move(judges_all), chat).wait();
}

AgentTransport corvale_in_process(const CorvaleHost& host, std::function<bool()> judges_all,
                                  const std::string& chat) {
  Pipe to_agent = make_pipe();
  Pipe from_agent = make_pipe();
  // It serves the client, and not only the request that has made it.
  const CancelShield shield;
  return {.input = std::move(from_agent.read),
          .output = std::move(to_agent.write),
          .server = spawn([&host, input = std::move(to_agent.read),
                           output = std::move(from_agent.write), judges_all = std::move(judges_all),
                           chat]() mutable {
            serve_corvale(host, std::move(input), std::move(output), std::move(judges_all), chat);
          })};
}

}  // namespace brask
