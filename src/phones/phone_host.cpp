/*
 * Keeps the one live connection of each phone under its id, and what outlasts a connection: the
 * last event that the phone has seen and the nonces that it has used. admit puts a connection in
 * place of an earlier one; release and the two disconnects take it out. None of them ends a
 * connection itself: they set a reason in `closing`, for which the task that serves it waits. Each
 * map has its own lock, and `changed` is called once clients_ is unlocked.
 */
#include "phones/phone_host.h"

#include "base/text/filled.h"
#include "relay/device_record.h"

namespace brask {

std::string PhoneHost::name() const {
  if (auto chosen = store.config().host_name) return *chosen;
  return filled(host_name()).value_or("Brask-Host");
}

void PhoneHost::admit(const std::shared_ptr<ActiveClient>& client) {
  // emplace keeps a counter that is already there, so a phone that comes back goes on with the
  // number of its earlier connection.
  client->seen = seen_.lock()->emplace(client->client_id, client->seen).first->second;
  const std::shared_ptr<ActiveClient> earlier =
      std::exchange((*clients_.lock())[client->client_id], client);
  if (earlier) earlier->closing.set("replaced_by_new_connection");
  // The user may have revoked it while it was proving who it is.
  if (!store.is_trusted(client->client_id)) client->closing.set("device_revoked");
  changed();
}

void PhoneHost::release(const ActiveClient& client) {
  {
    const auto clients = clients_.lock();
    const auto found = clients->find(client.client_id);
    // A replaced connection ends after its successor has begun. Comparing only ids would take the
    // successor out.
    if (found == clients->end() || found->second.get() != &client) return;
    clients->erase(found);
  }
  changed();
}

std::size_t PhoneHost::disconnect(const std::string& client_id, const std::string& why) {
  const auto gone = clients_.lock()->extract(client_id);
  if (!gone) return 0;
  gone.mapped()->closing.set(why);
  return 1;
}

std::size_t PhoneHost::disconnect_all(const std::string& why) {
  const Clients gone = std::exchange(*clients_.lock(), {});
  for (const auto& [id, client] : gone) client->closing.set(why);
  if (!gone.empty()) changed();
  return gone.size();
}

std::map<std::string, ClientTransportKind> PhoneHost::connected() const {
  std::map<std::string, ClientTransportKind> connected;
  const auto clients = clients_.lock();
  for (const auto& [id, client] : *clients) connected.emplace(id, client->transport);
  return connected;
}

bool PhoneHost::take_nonce(const std::string& client_id, const std::string& nonce,
                           std::int64_t until, std::int64_t now) {
  const auto nonces = nonces_.lock();
  // The end itself still counts: a nonce kept until 100 is refused at 100 and forgotten at 101.
  std::erase_if(*nonces, [&](const auto& entry) { return entry.second < now; });
  return nonces->emplace(client_id + " " + nonce, until).second;
}

}  // namespace brask
