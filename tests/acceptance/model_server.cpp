#include "model_server.h"

#include <openssl/pem.h>

#include <array>
#include <cstdio>

#include "base/crypto/encoding.h"
#include "base/net/test_tls.h"
#include "base/test_file.h"
#include "base/text/utf8.h"

namespace brask {

namespace {

Json seconds(Duration length) { return std::chrono::duration<double>(length).count(); }

Clock::time_point moment(const Json& at) { return Clock::time_point(Duration(*at.integer())); }

Command command(const std::filesystem::path& certificate, const std::string& proxy_login) {
  std::FILE* const file = std::fopen(certificate.c_str(), "w");
  PEM_write_X509(file, SSL_CTX_get0_certificate(test_tls()));
  PEM_write_PrivateKey(file, SSL_CTX_get0_privatekey(test_tls()), nullptr, nullptr, 0, nullptr,
                       nullptr);
  std::fclose(file);
  return {
      .program = "python3",
      .arguments = {test_file("stand_ins/model_server/model_server.py"), certificate, proxy_login},
      .pipe_input = true,
      .pipe_output = true};
}

}  // namespace

ScriptedReply& ScriptedReply::write(std::string_view bytes) {
  steps_.push_back({{"write", to_base64(bytes)}});
  return *this;
}

ScriptedReply& ScriptedReply::pause(Duration length) {
  steps_.push_back({{"pause", seconds(length)}});
  return *this;
}

ScriptedReply& ScriptedReply::wait() {
  steps_.push_back({{"wait", true}});
  return *this;
}

ScriptedReply& ScriptedReply::hold() {
  steps_.push_back({{"pause", nullptr}});
  return *this;
}

ScriptedReply& ScriptedReply::repeat(std::string_view bytes, Duration every) {
  steps_.push_back({{"repeat", to_base64(bytes)}, {"every", seconds(every)}});
  return *this;
}

ScriptedReply& ScriptedReply::close() {
  steps_.push_back({{"end", "close"}});
  return *this;
}

ScriptedReply& ScriptedReply::reset() {
  steps_.push_back({{"end", "reset"}});
  return *this;
}

ScriptedReply& ScriptedReply::head(int status, const HttpHeaders& headers) {
  std::string head = "HTTP/1.1 " + std::to_string(status) + " As Told\r\n";
  for (const auto& [name, value] : headers) head += name + ": " + value + "\r\n";
  return write(head + "\r\n");
}

ScriptedReply& ScriptedReply::chunk(std::string_view bytes) {
  std::array<char, 20> size{};
  std::snprintf(size.data(), size.size(), "%zx\r\n", bytes.size());
  return write(size.data() + std::string(bytes) + "\r\n");
}

ScriptedReply& ScriptedReply::event(const Json& choices, const Json& usage) {
  const Json data = {{"id", "chatcmpl-1"},    {"object", "chat.completion.chunk"},
                     {"created", 1767225600}, {"model", "stand-in"},
                     {"choices", choices},    {"usage", usage}};
  return chunk("data: " + write_json(data) + "\n\n");
}

ScriptedReply& ScriptedReply::delta(const Json& piece) {
  return event(JsonArray{{{"index", 0}, {"delta", piece}, {"finish_reason", nullptr}}}, nullptr);
}

ScriptedReply& ScriptedReply::finish(std::string_view reason, const Json& usage) {
  event(JsonArray{{{"index", 0}, {"delta", JsonObject()}, {"finish_reason", reason}}}, nullptr);
  event(JsonArray(), usage);
  return chunk("data: [DONE]\n\n");
}

ScriptedReply event_stream() {
  return ScriptedReply().head(
      200, {{"Content-Type", "text/event-stream"}, {"Transfer-Encoding", "chunked"}});
}

ScriptedReply text(const std::vector<std::string>& pieces) {
  ScriptedReply reply = event_stream().delta({{"role", "assistant"}, {"content", ""}});
  for (const std::string& piece : pieces) reply.delta({{"content", piece}});
  return reply.finish("stop").end();
}

ScriptedReply tool_calls(const std::vector<ScriptedCall>& calls) {
  ScriptedReply reply = event_stream();
  for (std::size_t index = 0; index < calls.size(); ++index) {
    const auto& [id, name, arguments] = calls[index];
    const auto add = [&](Json members) {
      members.set("index", index);
      reply.delta({{"tool_calls", JsonArray{std::move(members)}}});
    };
    // The arguments come as text, in pieces that are no JSON by themselves.
    const std::string written = write_json(arguments);
    const std::size_t half = first_characters(written, count_characters(written) / 2).size();
    add({{"id", id}, {"type", "function"}, {"function", {{"name", name}, {"arguments", ""}}}});
    add({{"function", {{"arguments", written.substr(0, half)}}}});
    add({{"function", {{"arguments", written.substr(half)}}}});
  }
  return reply.finish("tool_calls").end();
}

ScriptedReply status(int status, const HttpHeaders& headers, const Json& body) {
  const std::string written = write_json(body);
  HttpHeaders all = {{"Content-Type", "application/json"},
                     {"Content-Length", std::to_string(written.size())}};
  all.insert(all.end(), headers.begin(), headers.end());
  return ScriptedReply().head(status, all).write(written);
}

ScriptedReply stall() { return ScriptedReply().hold(); }

Json ServedRequest::body() const { return parse_json(bytes.substr(bytes.find("\r\n\r\n") + 4)); }

ModelServer::ModelServer(const std::string& proxy_login)
    : child_(command(files_ / "certificate.pem", proxy_login)), ports_(answer()) {}

std::string ModelServer::url(std::string_view path) const {
  return "http://127.0.0.1:" + std::to_string(*ports_["port"].integer()) + std::string(path);
}

std::string ModelServer::tls_url(std::string_view path) const {
  return "https://127.0.0.1:" + std::to_string(*ports_["tls_port"].integer()) + std::string(path);
}

Json ModelServer::entry(std::uint64_t context_window) const {
  return {{"id", "m1"},
          {"name", "Model one"},
          {"provider", "openai"},
          {"model_name", "coder-2"},
          {"base_url", url()},
          {"api_key", "secret-key"},
          {"context_window", context_window},
          {"enabled", true}};
}

void ModelServer::reply(const ScriptedReply& reply, std::string_view to) {
  ask({{"reply", reply.steps_}, {"to", to}, {"cut", reply.longest_write_}});
}

ServedRequest ModelServer::request() {
  const Json request = ask({{"request", given_}});
  ++given_;
  return {.bytes = *from_base64(*request["bytes"].text()),
          .connection = static_cast<int>(*request["connection"].integer()),
          .at = moment(request["at"])};
}

std::size_t ModelServer::requests() { return *ask({{"count", "requests"}})["count"].natural(); }

Clock::time_point ModelServer::written(std::string_view text) {
  return moment(ask({{"written", text}})["at"]);
}

Clock::time_point ModelServer::hung_up(int connection) {
  return moment(ask({{"hung_up", connection}})["at"]);
}

Json ModelServer::ask(const Json& command) {
  write_all(child_.input.get(), write_json(command) + "\n");
  return answer();
}

Json ModelServer::answer() {
  std::string line;
  while (!line.ends_with('\n')) {
    std::array<char, 64 * 1024> buffer;
    const std::size_t size = read_some(child_.output.get(), buffer);
    if (size == 0) throw Failure("The model server has ended");
    line.append(buffer.data(), size);
  }
  Json answer = parse_json(line);
  if (const auto error = answer["error"].text()) throw Failure(std::string(*error));
  return answer;
}

}  // namespace brask
