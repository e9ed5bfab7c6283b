#include "net/tls.hpp"

#include <fmt/format.h>
#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include "foundation/files.hpp"
#include "foundation/secret.hpp"

namespace vezuz_izev {
namespace {

using ssl = asio::ssl::context;

struct PemBlock {
  std::string label;
  SecretBytes content;  // one of them is the key
};

// None when a block is begun and not well-formed.
std::optional<std::vector<PemBlock>> read_pem(std::string_view text) {
  const Openssl<BIO> source(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
  std::vector<PemBlock> blocks;
  char *label = nullptr, *header = nullptr;
  unsigned char* content = nullptr;
  long size = 0;
  while (PEM_read_bio(source.get(), &label, &header, &content, &size) == 1) {
    const std::span<unsigned char> bytes(content, static_cast<std::size_t>(size));
    blocks.push_back({label, SecretBytes::copy_of(bytes)});
    wipe(bytes);
    OPENSSL_free(label);
    OPENSSL_free(header);
    OPENSSL_free(content);
  }
  const bool at_end = ERR_GET_REASON(ERR_peek_last_error()) == PEM_R_NO_START_LINE;
  ERR_clear_error();
  if (!at_end) return std::nullopt;
  return blocks;
}

bool is_private_key(const PemBlock& block) {
  return block.label == "RSA PRIVATE KEY" || block.label == "PRIVATE KEY" || block.label == "EC PRIVATE KEY";
}

// Browsers that offer HTTP/2 first must hear that this server speaks the older one.
int choose_protocol(SSL*, const unsigned char** chosen, unsigned char* chosen_size,
                    const unsigned char* offered, unsigned offered_size, void*) {
  static constexpr std::string_view OURS = "\x08http/1.1";
  unsigned char* found = nullptr;
  const int result =
      SSL_select_next_proto(&found, chosen_size, reinterpret_cast<const unsigned char*>(OURS.data()),
                            OURS.size(), offered, offered_size);
  *chosen = found;
  return result == OPENSSL_NPN_NEGOTIATED ? SSL_TLSEXT_ERR_OK : SSL_TLSEXT_ERR_ALERT_FATAL;
}

std::unexpected<ServiceError> unreadable(const FileFailure& file) {
  return failure("tls_identity_unreadable",
                 fmt::format("failed to read from file `{}`: {}", file.path.string(), file.reason.message()));
}

std::unexpected<ServiceError> invalid_identity(std::string message) {
  ERR_clear_error();
  return failure("tls_identity_invalid", std::move(message));
}

}  // namespace

std::string last_tls_reason() {
  const char* const reason = ERR_reason_error_string(ERR_peek_last_error());
  return reason ? reason : "unusable certificate or key";
}

Result<TlsIdentity> TlsIdentity::from_pem(std::string_view certificates, std::string_view key) {
  auto chain = read_pem(certificates);
  if (!chain) return invalid_identity("failed to parse certificate");
  std::erase_if(*chain, [](const PemBlock& block) { return block.label != "CERTIFICATE"; });
  if (chain->empty()) return invalid_identity("failed to parse certificate");

  auto keys = read_pem(key);
  if (!keys) return invalid_identity("failed to parse PEM");
  std::erase_if(*keys, [](const PemBlock& block) { return !is_private_key(block); });
  if (keys->empty()) return invalid_identity("The private key file contained no keys");
  if (keys->size() > 1)
    return invalid_identity("The private key file containsed multiple keys (it must only contain one)");

  auto context = std::make_shared<Context>(ssl::tls_server);
  SSL_CTX* const native = context->native_handle();
  SSL_CTX_set_min_proto_version(native, TLS1_2_VERSION);
  SSL_CTX_set_alpn_select_cb(native, choose_protocol, nullptr);

  for (const PemBlock& block : *chain) {
    const unsigned char* at = block.content.data();
    Openssl<X509> certificate(d2i_X509(nullptr, &at, static_cast<long>(block.content.size())));
    if (!certificate) return invalid_identity("failed to parse certificate");
    if (&block != &chain->front())
      SSL_CTX_add0_chain_cert(native, certificate.release());
    else if (SSL_CTX_use_certificate(native, certificate.get()) != 1)
      return invalid_identity(last_tls_reason());
  }

  const unsigned char* at = keys->front().content.data();
  const Openssl<EVP_PKEY> private_key(
      d2i_AutoPrivateKey(nullptr, &at, static_cast<long>(keys->front().content.size())));
  if (!private_key) return invalid_identity("unknown or invalid key format");
  if (SSL_CTX_use_PrivateKey(native, private_key.get()) != 1) return invalid_identity(last_tls_reason());
  // A key of another kind is taken for a second identity, and every handshake would fail.
  if (SSL_CTX_check_private_key(native) != 1) return invalid_identity("key values mismatch");
  return TlsIdentity(std::move(context));
}

Result<TlsIdentity> TlsIdentity::from_files(const std::filesystem::path& certificates,
                                            const std::filesystem::path& key) {
  const auto chain = read_file(certificates);
  if (!chain) return unreadable(chain.error());
  auto private_key = read_file(key);
  if (!private_key) return unreadable(private_key.error());
  auto identity = from_pem(*chain, *private_key);
  wipe(std::span<char>(*private_key));
  return identity;
}

Result<std::shared_ptr<asio::ssl::context>> pinning_context(const PinnedServer& server) {
  const unsigned char* at = server.certificate.data();
  const Openssl<X509> certificate(d2i_X509(nullptr, &at, static_cast<long>(server.certificate.size())));
  if (!certificate) {
    const std::string reason = last_tls_reason();
    ERR_clear_error();
    return failure("pin_refused", reason);
  }
  auto context = std::make_shared<ssl>(ssl::tls_client);
  SSL_CTX* const native = context->native_handle();
  SSL_CTX_set_min_proto_version(native, TLS1_2_VERSION);
  SSL_CTX_set_verify(native, SSL_VERIFY_PEER, nullptr);
  X509_STORE_add_cert(SSL_CTX_get_cert_store(native), certificate.get());

  // The pin need not be an authority's certificate, and only its alternative names count.
  X509_VERIFY_PARAM* const rules = SSL_CTX_get0_param(native);
  X509_VERIFY_PARAM_set_flags(rules, X509_V_FLAG_PARTIAL_CHAIN);
  X509_VERIFY_PARAM_set_hostflags(rules, X509_CHECK_FLAG_NEVER_CHECK_SUBJECT);
  return context;
}

}  // namespace vezuz_izev
