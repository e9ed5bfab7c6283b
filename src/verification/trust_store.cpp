#include "verification/trust_store.hpp"

#include <fmt/format.h>
#include <openssl/err.h>

#include <set>

#include "foundation/files.hpp"
#include "foundation/text.hpp"
#include "verification/pem.hpp"

namespace vezuz_izev {
namespace verification {
namespace {

namespace fs = std::filesystem;

constexpr const char* SYSTEM_CA_BUNDLE_FILES[] = {
    "/etc/ssl/certs/ca-certificates.crt",
    "/etc/pki/ca-trust/extracted/pem/tls-ca-bundle.pem",
    "/etc/pki/tls/certs/ca-bundle.crt",
    "/etc/ssl/ca-bundle.pem",
    "/etc/pki/tls/cacert.pem",
    "/etc/ssl/cert.pem",
    "/opt/etc/ssl/certs/ca-certificates.crt",
    "/etc/ssl/certs/cacert.pem",
};
constexpr const char* SYSTEM_CA_DIRECTORIES[] = {"/etc/ssl/certs", "/etc/pki/tls/certs",
                                                 "/etc/security/certificates"};

bool is_there(const char* path) {
  std::error_code ignored;
  return fs::exists(path, ignored);
}

// Gathers the certificates of files and directories, each once.
class RootReader {
 public:
  void read_bundle(const fs::path& file) {
    constexpr std::string_view DOING = "failed to read PEM from file";
    const auto text = read_file(file);
    if (!text) return warn(DOING, text.error().reason, file);
    for (auto& section : read_pem_sections(*text)) {
      if (!section)
        warn(DOING, section.error());
      else if (section->label == "CERTIFICATE")
        roots.insert(std::move(section->content));
    }
  }

  void read_directory(const fs::path& directory) {
    std::error_code error;
    fs::directory_iterator entry(directory, error);
    if (error) return warn("opening directory", error, directory);
    for (; !error && entry != fs::directory_iterator(); entry.increment(error)) read_entry(entry->path());
    if (error) warn("reading directory entries", error, directory);
  }

  std::set<Bytes> roots;
  std::vector<std::string> warnings;

 private:
  void read_entry(const fs::path& path) {
    std::error_code error;
    if (fs::is_regular_file(path, error))
      read_bundle(path);
    else if (error && error != std::errc::no_such_file_or_directory)  // links to removed roots are common
      warn("failed to open file", error, path);
  }

  void warn(std::string_view doing, std::error_code error, const fs::path& path) {
    warn(doing,
         fmt::format("{} (os error {}) at '{}'", error.message(), error.value(), valid_utf8(path.native())));
  }
  void warn(std::string_view doing, std::string_view detail) {
    warnings.push_back(fmt::format("could not load one system trust anchor: {}: {}", doing, detail));
  }
};

// None when its name constraints cannot be read: without them it would be trusted for more than was meant.
std::optional<TrustAnchor> make_anchor(PathCertificate root) {
  X509* const x509 = root.x509.get();
  for (int at = X509_get_ext_count(x509) - 1; at >= 0; --at)
    if (OBJ_obj2nid(X509_EXTENSION_get_object(X509_get_ext(x509, at))) != NID_name_constraints)
      X509_EXTENSION_free(X509_delete_ext(x509, at));
  const auto constraints = root.extensions<NAME_CONSTRAINTS, NAME_CONSTRAINTS_free>(NID_name_constraints);
  if (std::ssize(constraints) != X509_get_ext_count(x509)) return std::nullopt;

  BASIC_CONSTRAINTS authority{.ca = 0xFF};
  X509_add1_ext_i2d(x509, NID_basic_constraints, &authority, 1, X509V3_ADD_DEFAULT);
  X509_set_version(x509, X509_VERSION_3);
  return root;
}

}  // namespace
}  // namespace verification

using namespace verification;

TrustSources system_trust_sources() {
  TrustSources sources;
  if (const char* const file = std::getenv("SSL_CERT_FILE")) sources.bundle = file;
  const char* const directories = std::getenv("SSL_CERT_DIR");
  for (const std::string_view directory : split(directories ? directories : "", ':'))
    if (!directory.empty()) sources.directories.emplace_back(directory);
  if (sources.bundle || !sources.directories.empty()) return sources;

  const auto* const bundle = std::ranges::find_if(SYSTEM_CA_BUNDLE_FILES, is_there);
  if (bundle != std::end(SYSTEM_CA_BUNDLE_FILES)) sources.bundle = *bundle;
  std::ranges::copy_if(SYSTEM_CA_DIRECTORIES, std::back_inserter(sources.directories), is_there);
  return sources;
}

std::shared_ptr<CertificateVerifier> load_trust_store(const TrustSources& sources) {
  RootReader reader;
  if (sources.bundle) reader.read_bundle(*sources.bundle);
  for (const auto& directory : sources.directories) reader.read_directory(directory);

  auto verifier = std::make_shared<CertificateVerifier>();
  verifier->load_warnings = std::move(reader.warnings);
  for (const Bytes& der : reader.roots) {
    auto root = PathCertificate::parse(der);
    if (!root)
      verifier->load_warnings.push_back("ignored malformed system trust anchor: " + root.error());
    else if (auto anchor = make_anchor(std::move(*root)))
      verifier->trust_anchors.push_back(std::move(*anchor));
  }
  if (verifier->trust_anchors.empty())
    verifier->load_warnings.emplace_back("the system trust store contained no usable X.509 roots");
  ERR_clear_error();
  return verifier;
}

std::shared_ptr<CertificateVerifier> load_system_trust_store() {
  static const auto verifier = load_trust_store(system_trust_sources());
  return verifier;
}

}  // namespace vezuz_izev
