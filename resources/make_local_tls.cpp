// Makes the files that let a web page reach the agent over TLS: a root certificate that can vouch for this
// machine's loopback names only, and the certificate and key that the agent shows. Run it when the agent is
// installed; it does nothing where good files are in place.
#include <fcntl.h>
#include <fmt/format.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>
#include <stdio.h>

#include <filesystem>
#include <stdexcept>

#include "foundation/crypto.hpp"
#include "foundation/files.hpp"
#include "foundation/owned.hpp"
#include "foundation/user_directories.hpp"
#include "startup/tls_bundle.hpp"

namespace {

namespace fs = std::filesystem;
using namespace vezuz_izev;

// Each new root would have to be added to Firefox by hand, so none depends on what this machine's clock said
// when it was made. Browsers limit the time of public authorities' certificates only.
constexpr const char* VALID_FROM = "20000101000000Z";
constexpr const char* VALID_UNTIL = "99991231235959Z";  // the standard's way to say "without an end"

struct Extension {
  int kind;
  const char* value;
};

constexpr Extension ROOT_EXTENSIONS[] = {
    {NID_basic_constraints, "critical,CA:TRUE,pathlen:0"},
    {NID_key_usage, "critical,keyCertSign"},
    {NID_name_constraints,
     "critical,permitted;DNS:localhost,permitted;IP:127.0.0.1/255.255.255.255,"
     "permitted;IP:::1/ffff:ffff:ffff:ffff:ffff:ffff:ffff:ffff"},
    {NID_subject_key_identifier, "hash"},
};

constexpr Extension LOCALHOST_EXTENSIONS[] = {
    {NID_basic_constraints, "critical,CA:FALSE"},
    {NID_key_usage, "critical,digitalSignature"},
    {NID_ext_key_usage, "serverAuth"},
    {NID_subject_alt_name, "DNS:localhost,IP:127.0.0.1,IP:::1"},
    {NID_subject_key_identifier, "hash"},
    {NID_authority_key_identifier, "keyid:always"},
};

using Key = Owned<EVP_PKEY, EVP_PKEY_free>;
using X509Certificate = Owned<X509, X509_free>;
using Memory = Owned<BIO, BIO_free>;

void require(bool worked) {
  if (!worked) throw std::runtime_error(ERR_error_string(ERR_get_error(), nullptr));
}

Key make_key() {
  Key key(EVP_EC_gen("P-256"));
  require(key != nullptr);
  return key;
}

void set_random_serial(X509* certificate) {
  std::uint8_t bytes[16];
  random_bytes(bytes);
  bytes[0] = (bytes[0] & 0x7f) | 0x40;  // positive, and of full length
  const Owned<BIGNUM, BN_free> number(BN_bin2bn(bytes, sizeof bytes, nullptr));
  require(number && BN_to_ASN1_INTEGER(number.get(), X509_get_serialNumber(certificate)));
}

// Without an issuer the certificate stands for itself.
X509Certificate issue(const char* common_name, std::span<const Extension> extensions, EVP_PKEY* key,
                      X509* issuer, EVP_PKEY* issuer_key) {
  X509Certificate certificate(X509_new());
  require(certificate && X509_set_version(certificate.get(), X509_VERSION_3));
  set_random_serial(certificate.get());

  X509_NAME* subject = X509_get_subject_name(certificate.get());
  for (const auto& [field, text] : {std::pair{"O", "vezuz_izev"}, std::pair{"CN", common_name}})
    require(X509_NAME_add_entry_by_txt(subject, field, MBSTRING_UTF8, as_bytes(text).data(), -1, -1, 0));
  if (!issuer) issuer = certificate.get();

  require(X509_set_issuer_name(certificate.get(), X509_get_subject_name(issuer)) &&
          ASN1_TIME_set_string_X509(X509_getm_notBefore(certificate.get()), VALID_FROM) &&
          ASN1_TIME_set_string_X509(X509_getm_notAfter(certificate.get()), VALID_UNTIL) &&
          X509_set_pubkey(certificate.get(), key));

  X509V3_CTX context;
  X509V3_set_ctx(&context, issuer, certificate.get(), nullptr, nullptr, 0);
  for (const auto& [kind, value] : extensions) {
    const Owned<X509_EXTENSION, X509_EXTENSION_free> extension(
        X509V3_EXT_conf_nid(nullptr, &context, kind, value));
    require(extension && X509_add_ext(certificate.get(), extension.get(), -1));
  }
  require(X509_sign(certificate.get(), issuer_key, EVP_sha256()) > 0);
  return certificate;
}

// Writes what `print` puts into wiped memory.
template <class Print>
void write_pem(const fs::path& target, Print print) {
  const Memory memory(BIO_new(BIO_s_secmem()));
  require(memory && print(memory.get()));
  char* text = nullptr;
  const auto length = BIO_get_mem_data(memory.get(), &text);
  const auto written = replace_private_file(target, {text, static_cast<std::size_t>(length)});
  if (!written) throw fs::filesystem_error("cannot write", written.error().path, written.error().reason);
}

void write_certificate(const fs::path& target, X509* certificate) {
  write_pem(target, [&](BIO* memory) { return PEM_write_bio_X509(memory, certificate); });
}

void make_files(const fs::path& directory) {
  const Key localhost_key = make_key();
  X509Certificate root, localhost;
  {
    // Gone with this block, and never written down: nobody can ever sign with this root again.
    const Key root_key = make_key();
    root = issue("vezuz_izev local root CA", ROOT_EXTENSIONS, root_key.get(), nullptr, root_key.get());
    localhost = issue("localhost", LOCALHOST_EXTENSIONS, localhost_key.get(), root.get(), root_key.get());
  }
  write_certificate(directory / ROOT_CERTIFICATE_FILE, root.get());
  write_certificate(directory / LOCALHOST_CERTIFICATE_FILE, localhost.get());
  write_pem(directory / LOCALHOST_KEY_FILE, [&](BIO* memory) {
    return PEM_write_bio_PKCS8PrivateKey(memory, localhost_key.get(), nullptr, nullptr, 0, nullptr, nullptr);
  });
}

// The agent must never find a certificate beside another one's key, so the whole folder changes places at
// once.
void put_in_place(const fs::path& fresh, const fs::path& target) {
  if (::renameat2(AT_FDCWD, fresh.c_str(), AT_FDCWD, target.c_str(), RENAME_EXCHANGE) == 0) {
    fs::remove_all(fresh);
    return;
  }
  fs::remove_all(target);  // none there yet, or a file system that cannot exchange
  fs::rename(fresh, target);
}

X509Certificate read_certificate(const fs::path& path) {
  const auto text = read_file(path);
  const Memory memory(text ? BIO_new_mem_buf(text->data(), static_cast<int>(text->size())) : nullptr);
  return X509Certificate(memory ? PEM_read_bio_X509(memory.get(), nullptr, nullptr, nullptr) : nullptr);
}

Key read_key(const fs::path& path) {
  const Memory memory(BIO_new_file(path.c_str(), "r"));
  return Key(memory ? PEM_read_bio_PrivateKey(memory.get(), nullptr, nullptr, nullptr) : nullptr);
}

// One that is not valid yet shows that the clock is behind, and will be good again.
bool are_good(const fs::path& directory) {
  const auto root = read_certificate(directory / ROOT_CERTIFICATE_FILE);
  const auto localhost = read_certificate(directory / LOCALHOST_CERTIFICATE_FILE);
  const auto key = read_key(directory / LOCALHOST_KEY_FILE);
  return root && localhost && key && X509_verify(localhost.get(), X509_get0_pubkey(root.get())) == 1 &&
         X509_check_private_key(localhost.get(), key.get()) == 1 &&
         X509_cmp_current_time(X509_get0_notAfter(localhost.get())) > 0;
}

void provide_files() {
  const auto data = user_data_directory();
  if (!data) throw std::runtime_error("HOME is not set, so there is no place for the files");

  const auto target = *data / "vezuz_izev" / TLS_BUNDLE_DIRECTORY;
  if (are_good(target)) return;

  fs::create_directories(target.parent_path());
  auto fresh = target.native() + ".XXXXXX";
  if (!::mkdtemp(fresh.data()))
    throw fs::filesystem_error("cannot create", fresh, std::error_code(errno, std::generic_category()));
  try {
    make_files(fresh);
    put_in_place(fresh, target);
  } catch (...) {
    std::error_code ignored;
    fs::remove_all(fresh, ignored);
    throw;
  }
  fmt::print("The agent's local TLS files are new: {}\n", target.native());
}

}  // namespace

int main() {
  try {
    provide_files();
    return EXIT_SUCCESS;
  } catch (const std::exception& error) {
    fmt::print(stderr, "could not make the local TLS files: {}\n", error.what());
    return EXIT_FAILURE;
  }
}
