#include "verification/path_rules.hpp"

#include <fmt/format.h>

namespace vezuz_izev::verification {
namespace {

constexpr int SECURITY_LEVEL = 2;

constexpr std::string_view MALFORMED = "malformed certificate at chain index {}";
constexpr std::string_view NOT_A_CA = "certificate at index {} is not a CA";
constexpr std::string_view NO_KEY_CERT_SIGN = "keyCertSign missing at chain index {}";
constexpr std::string_view NAME_VIOLATION = "name constraints violated at certificate index {}";
constexpr std::string_view POLICY_VIOLATION = "certificate policy violation at chain index {}";
constexpr std::string_view SMALL_KEY = "RSA key too small at chain index {}";

constexpr struct {
  int error;
  std::string_view text;
} REFUSALS[] = {
    {X509_V_ERR_INVALID_CA, NOT_A_CA},
    {X509_V_ERR_PATH_LENGTH_EXCEEDED, "path length exceeds maximum"},
    {X509_V_ERR_UNHANDLED_CRITICAL_EXTENSION, "unhandled critical extension at chain index {}"},
    {X509_V_ERR_PERMITTED_VIOLATION, NAME_VIOLATION},
    {X509_V_ERR_EXCLUDED_VIOLATION, NAME_VIOLATION},
    {X509_V_ERR_SUBTREE_MINMAX, NAME_VIOLATION},
    {X509_V_ERR_UNSUPPORTED_CONSTRAINT_TYPE, NAME_VIOLATION},
    {X509_V_ERR_UNSUPPORTED_CONSTRAINT_SYNTAX, NAME_VIOLATION},
    {X509_V_ERR_UNSUPPORTED_NAME_SYNTAX, NAME_VIOLATION},
    {X509_V_ERR_INVALID_POLICY_EXTENSION, POLICY_VIOLATION},
    {X509_V_ERR_NO_EXPLICIT_POLICY, POLICY_VIOLATION},
    {X509_V_ERR_CA_MD_TOO_WEAK, "signature algorithm not allowed at chain index {}"},
    {X509_V_ERR_EE_KEY_TOO_SMALL, SMALL_KEY},
    {X509_V_ERR_CA_KEY_TOO_SMALL, SMALL_KEY},
};

std::unexpected<std::string> refusal(std::string_view text, std::size_t index) {
  return std::unexpected(fmt::format(fmt::runtime(text), index));
}

bool has_flag(X509* certificate, std::uint32_t flag) {
  return (X509_get_extension_flags(certificate) & flag) != 0;
}

std::string_view refusal_text(int error, X509* certificate) {
  if (error == X509_V_ERR_INVALID_CA && has_flag(certificate, EXFLAG_CA)) return NO_KEY_CERT_SIGN;
  for (const auto& [known, text] : REFUSALS)
    if (known == error) return text;
  return MALFORMED;
}

using Chain = std::vector<X509*>;  // the path and its anchor

// OpenSSL builds a chain by asking who issued whom; so it finds ours and no other.
int follows_in_chain(X509_STORE_CTX* context, X509* certificate, X509* issuer) {
  const auto& chain = *static_cast<const Chain*>(X509_STORE_CTX_get_app_data(context));
  const auto is_link = [&](X509* lower, X509* upper) { return lower == certificate && upper == issuer; };
  return std::ranges::adjacent_find(chain, is_link) != chain.end();
}

int leave_signatures_and_dates(X509_STORE_CTX*) {
  return 1;
}

void free_list(STACK_OF(X509) * list) {
  sk_X509_free(list);
}

Owned<STACK_OF(X509), free_list> list_of(std::span<X509* const> certificates) {
  Owned<STACK_OF(X509), free_list> list(sk_X509_new_null());
  for (X509* certificate : certificates)
    if (sk_X509_push(list.get(), certificate) <= 0) throw std::bad_alloc();
  return list;
}

void set_rules(X509_VERIFY_PARAM* rules) {
  X509_VERIFY_PARAM_set_flags(
      rules, X509_V_FLAG_PARTIAL_CHAIN | X509_V_FLAG_POLICY_CHECK | X509_V_FLAG_NO_CHECK_TIME);
  X509_VERIFY_PARAM_add0_policy(rules, OBJ_nid2obj(NID_any_policy));
  X509_VERIFY_PARAM_set_hostflags(rules, X509_CHECK_FLAG_NEVER_CHECK_SUBJECT);  // a person is no host name
  X509_VERIFY_PARAM_set_auth_level(rules, SECURITY_LEVEL);
}

}  // namespace

Outcome<> check_path_rules(const CandidatePath& path, const TrustAnchor& anchor) {
  Chain chain;
  for (const PathCertificate* certificate : path) {
    if (has_flag(certificate->x509.get(), EXFLAG_INVALID)) return refusal(MALFORMED, chain.size());
    chain.push_back(certificate->x509.get());
  }
  chain.push_back(anchor.x509.get());

  const auto intermediates = list_of(std::span(chain).subspan(1, path.size() - 1));
  const auto trusted = list_of(std::span(chain).last(1));
  const Owned<X509_STORE, X509_STORE_free> store(X509_STORE_new());
  const Owned<X509_STORE_CTX, X509_STORE_CTX_free> context(X509_STORE_CTX_new());
  if (!store || !context) throw std::bad_alloc();
  X509_STORE_set_check_issued(store.get(), follows_in_chain);
  X509_STORE_set_verify(store.get(), leave_signatures_and_dates);
  if (X509_STORE_CTX_init(context.get(), store.get(), chain.front(), intermediates.get()) != 1)
    throw std::bad_alloc();
  X509_STORE_CTX_set0_trusted_stack(context.get(), trusted.get());
  X509_STORE_CTX_set_app_data(context.get(), &chain);
  set_rules(X509_STORE_CTX_get0_param(context.get()));

  if (X509_verify_cert(context.get()) == 1) return {};
  // A missing policy is the fault of no one certificate; it is told of the end entity.
  const auto index = X509_STORE_CTX_get_current_cert(context.get())
                         ? static_cast<std::size_t>(X509_STORE_CTX_get_error_depth(context.get()))
                         : 0;
  return refusal(refusal_text(X509_STORE_CTX_get_error(context.get()), chain.at(index)), index);
}

}  // namespace vezuz_izev::verification
