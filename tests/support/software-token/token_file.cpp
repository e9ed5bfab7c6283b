#include "tests/support/software-token/token_file.hpp"

#include <fmt/format.h>
#include <openssl/bio.h>
#include <openssl/pem.h>
#include <openssl/x509.h>

#include <stdexcept>

namespace vezuz_izev::testing {
namespace {

using File = std::unique_ptr<BIO, decltype(&BIO_free_all)>;
namespace fs = std::filesystem;

fs::path numbered(const fs::path& folder, std::size_t number, const char* what) {
  return folder / fmt::format("{}.{}.pem", number, what);
}

File open_file(const fs::path& path, const char* mode) {
  File file(BIO_new_file(path.c_str(), mode), BIO_free_all);
  if (!file) throw std::runtime_error("cannot open " + path.string());
  return file;
}

std::string_view trimmed(std::string_view text) {
  while (text.starts_with(' ')) text.remove_prefix(1);
  while (text.ends_with(' ')) text.remove_suffix(1);
  return text;
}

}  // namespace

CertificateWish parse_certificate_wish(std::string_view text, int number) {
  CertificateWish wish;
  wish.options.serial_hex = fmt::format("5404FFEE01020304{:04X}", number + 1);
  while (!text.empty()) {
    const std::size_t end = std::min(text.find(';'), text.size());
    const std::string_view item = trimmed(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
    const std::size_t equals = std::min(item.find('='), item.size());
    const std::string_view name = item.substr(0, equals);
    const std::string value(item.substr(std::min(equals + 1, item.size())));

    if (name == "name") {
      wish.options.common_name = wish.options.organisation = value;
    } else if (name == "company") {
      wish.options.organisation = value;
    } else if (name == "issuer") {
      wish.options.issuer_name = value;
    } else if (name == "tax") {
      wish.options.tax_code = value;
    } else if (name == "serial") {
      wish.options.serial_hex = value;
    } else if (name == "expired") {
      wish.options.valid_from = std::chrono::hours(-24 * 365);
      wish.options.valid_until = std::chrono::hours(-24);
    } else if (name == "without-key") {
      wish.with_key = false;
    } else if (!item.empty()) {
      throw std::invalid_argument(fmt::format("unknown wish for a certificate: \"{}\"", item));
    }
  }
  return wish;
}

std::vector<HeldIdentity> load_identities(const fs::path& folder) {
  std::vector<HeldIdentity> identities;
  while (fs::exists(numbered(folder, identities.size(), "certificate"))) {
    const std::size_t number = identities.size();
    const File certificate_file = open_file(numbered(folder, number, "certificate"), "r");
    const std::unique_ptr<X509, decltype(&X509_free)> x509(
        PEM_read_bio_X509(certificate_file.get(), nullptr, nullptr, nullptr), X509_free);
    unsigned char* der = nullptr;
    const int size = i2d_X509(x509.get(), &der);
    const auto certificate = Certificate::parse({der, static_cast<std::size_t>(std::max(size, 0))});
    OPENSSL_free(der);
    if (!certificate) throw std::runtime_error("cannot read a certificate in " + folder.string());

    HeldIdentity held{{*certificate, nullptr}, fs::exists(numbered(folder, number, "key"))};
    if (held.with_key) {
      const File key_file = open_file(numbered(folder, number, "key"), "r");
      held.identity.key = {PEM_read_bio_PrivateKey(key_file.get(), nullptr, nullptr, nullptr), EVP_PKEY_free};
    }
    identities.push_back(std::move(held));
  }
  return identities;
}

void keep_identities(const fs::path& folder, const std::vector<HeldIdentity>& identities) {
  fs::create_directories(folder);
  fs::permissions(folder, fs::perms::owner_all);
  for (std::size_t number = 0; number < identities.size(); ++number) {
    const auto& [identity, with_key] = identities[number];
    const File certificate_file = open_file(numbered(folder, number, "certificate"), "w");
    const Bytes& der = identity.certificate.der();
    PEM_write_bio(certificate_file.get(), "CERTIFICATE", "", der.data(), static_cast<long>(der.size()));
    if (!with_key) continue;
    const File key_file = open_file(numbered(folder, number, "key"), "w");
    PEM_write_bio_PrivateKey(key_file.get(), identity.key.get(), nullptr, nullptr, 0, nullptr, nullptr);
  }
}

}  // namespace vezuz_izev::testing
