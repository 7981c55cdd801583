// TlsServer: a TestServer that speaks TLS, with a certificate that nobody vouches for.
#pragma once

#include <openssl/evp.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>

#include <algorithm>
#include <memory>

#include "base/net/test_server.h"

namespace brask {

// Made for localhost, and signed by itself.
inline SSL_CTX* test_tls() {
  // Made at the first call and then shared by all TLS connections of the process. It is never
  // freed.
  static SSL_CTX* const context = [] {
    EVP_PKEY* const key = EVP_EC_gen("P-256");
    X509* const certificate = X509_new();
    // Valid from an hour before its making until an hour after, which leaves room for clocks that
    // differ a little.
    X509_gmtime_adj(X509_getm_notBefore(certificate), -3600);
    X509_gmtime_adj(X509_getm_notAfter(certificate), 3600);
    X509_set_pubkey(certificate, key);
    X509_NAME* const name = X509_get_subject_name(certificate);
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC,
                               reinterpret_cast<const unsigned char*>("localhost"), -1, -1, 0);
    X509_set_issuer_name(certificate, name);
    // The signature covers the fields set above, so it has to come after them.
    X509_sign(certificate, key, EVP_sha256());
    SSL_CTX* const made = SSL_CTX_new(TLS_server_method());
    SSL_CTX_use_certificate(made, certificate);
    SSL_CTX_use_PrivateKey(made, key);
    // The context holds references of its own to both, so these can go.
    X509_free(certificate);
    EVP_PKEY_free(key);
    return made;
  }();
  return context;
}

class TlsConnection : public TestServer::Connection {
 public:
  explicit TlsConnection(Descriptor socket)
      : Connection(std::move(socket)), tls_(SSL_new(test_tls()), SSL_free) {
    // The base class is built first, so its socket is there already. The handshake isn't done here
    // but within the first SSL_read() or SSL_write().
    SSL_set_fd(tls_.get(), Connection::socket());
    SSL_set_accept_state(tls_.get());
  }

 private:
  std::size_t receive(std::span<char> into) override {
    // Bytes that are already decrypted wait inside the SSL object, where the socket doesn't show
    // them. Waiting for the socket then could last forever.
    if (SSL_pending(tls_.get()) == 0) wait_for(ready::to_read(socket()));
    // The end of the connection and a failure both become 0, which makes request() return an empty
    // text.
    return static_cast<std::size_t>(
        std::max(0, SSL_read(tls_.get(), into.data(), static_cast<int>(into.size()))));
  }
  void send(std::string_view bytes) override {
    if (SSL_write(tls_.get(), bytes.data(), static_cast<int>(bytes.size())) <= 0) {
      // A std::system_error, as that is what the server's connection task catches.
      throw std::system_error(std::make_error_code(std::errc::connection_reset));
    }
  }

  const std::unique_ptr<SSL, decltype(&SSL_free)> tls_;
};

class TlsServer : public TestServer {
 public:
  explicit TlsServer(std::function<void(Connection&)> serve)
      : TestServer(std::move(serve), std::type_identity<TlsConnection>()) {}

  // Hides the url() of the base class, which would say http.
  std::string url() const { return "https://127.0.0.1:" + std::to_string(port()) + "/"; }
};

}  // namespace brask
