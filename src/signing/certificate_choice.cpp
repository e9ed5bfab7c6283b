#include "signing/certificate_choice.hpp"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "foundation/encoding.hpp"
#include "foundation/text.hpp"
#include "signing/certificate_serial.hpp"
#include "signing/permissions.hpp"

namespace vezuz_izev {
namespace {

constexpr CertificateChoiceRules TAX_PORTAL{
    .title = "Dịch vụ công Thuế yêu cầu chọn chứng thư số",
    .content = "Chọn chứng thư dùng để ký thông tin đăng ký dịch vụ Thuế điện tử.",
    .check_origin = tax_portal_origin_allowed,
    .serial_rule = SerialRule::required_or_decimal,
};

bool is_decimal(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, is_ascii_digit);
}

// A page may send a number of any length. Turning it into another base takes time that grows with the square
// of the length; so the certificate's short serial is turned and the digits are compared.
bool is_decimal_of(std::string_view requested, std::string_view certificate_serial) {
  requested = trim(requested);
  return is_decimal(requested) &&
         decimal_certificate_serial(certificate_serial) == without_leading_zeros(requested);
}

std::string describe_connected_certificate(const TokenCertificateEntry& entry) {
  return fmt::format("{}, serial {}", entry.tax_code ? "MST " + *entry.tax_code : "không đọc được MST",
                     decimal_certificate_serial(entry.certificate_serial).value_or(entry.certificate_serial));
}

ServiceError serial_not_found_error(const std::vector<TokenCertificateEntry>& connected,
                                    std::string_view requested_serial, SerialRule rule) {
  if (rule == SerialRule::required)
    return service_error("certificate_serial_not_found", "requested certificate serial was not found");
  std::vector<std::string> certificates;
  std::ranges::transform(connected, std::back_inserter(certificates), describe_connected_certificate);
  return service_error("certificate_serial_not_found",
                       fmt::format("Chứng thư website yêu cầu (serial {}) không có trên USB Token. Đang kết "
                                   "nối: {}. Hãy cắm đúng token rồi thử lại.",
                                   requested_serial, fmt::join(certificates, "; ")));
}

Result<std::vector<TokenCertificateEntry>> keep_eligible(std::vector<TokenCertificateEntry> entries,
                                                         SigningService& service, std::string_view origin,
                                                         bool shared_tokens) {
  std::erase_if(entries, [&](const TokenCertificateEntry& entry) {
    return (entry.remote && !shared_tokens) || !token_is_eligible(service, origin, 1, entry);
  });
  if (entries.empty())
    return failure("token_not_found", shared_tokens ? "no USB token certificate is available"
                                                    : "no local USB token certificate is available");
  return entries;
}

Task<Result<TokenCertificateEntry>> ask_for_certificate(ConfirmationRequest question,
                                                        std::vector<TokenCertificateEntry> candidates,
                                                        SigningService& service,
                                                        CancellationSignal& cancellation) {
  question.id = new_uuid();
  question.choices = token_choice_items(candidates, service.clock());
  auto answer = co_await await_local_confirmation(std::move(question), service, cancellation);
  if (!answer) co_return pass_on(answer);
  if (cancellation.fired()) co_return std::unexpected(website_disconnected_error());
  if (!answer->approved)
    co_return failure("certificate_selection_rejected", "local operator rejected certificate selection");
  if (!answer->selected_id)
    co_return failure("certificate_selection_required", "a USB token certificate must be selected");
  auto chosen = find_certificate_entry(std::move(candidates), *answer->selected_id);
  if (!chosen) co_return failure("token_not_found", "selected USB token certificate is no longer available");
  co_return std::move(*chosen);
}

}  // namespace

bool has_serial(const TokenCertificateEntry& entry, std::string_view requested_serial, SerialRule rule) {
  const auto requested = parse_certificate_serial(requested_serial);
  const auto serial = parse_certificate_serial(entry.certificate_serial);
  return requested && serial &&
         (*serial == *requested ||
          (rule == SerialRule::required_or_decimal && is_decimal_of(requested_serial, *serial)));
}

SelectedCertificate selected_certificate(const TokenCertificateEntry& entry) {
  return {entry.token_id, entry.certificate_serial, base64(entry.certificate_der), entry.certificate_subject};
}

Task<Result<SelectedCertificate>> select_certificate(const CertificateChoiceRules& rules,
                                                     SigningService& service, std::string origin,
                                                     std::string requested_serial,
                                                     CancellationSignal& cancellation) {
  auto canonical = co_await confirm_website_pairing(service, std::move(origin), cancellation);
  if (!canonical) co_return pass_on(canonical);
  if (rules.check_origin != nullptr)
    if (auto allowed = rules.check_origin(*canonical); !allowed) co_return pass_on(allowed);
  if (cancellation.fired()) co_return std::unexpected(website_disconnected_error());

  const bool any_will_do = trim(requested_serial).empty();
  const auto is_wanted = [&](const TokenCertificateEntry& entry) {
    return any_will_do || has_serial(entry, requested_serial, rules.serial_rule);
  };
  auto candidates = co_await list_available_tokens(service, is_wanted);
  if (candidates)
    candidates = keep_eligible(std::move(*candidates), service, *canonical, rules.shared_tokens);
  if (!candidates) co_return pass_on(candidates);

  const bool serial_missing = std::ranges::none_of(*candidates, is_wanted);
  if (serial_missing) {
    auto readable = parse_certificate_serial(requested_serial);
    if (!readable) co_return pass_on(readable);
    if (rules.serial_rule != SerialRule::preferred)
      co_return std::unexpected(serial_not_found_error(*candidates, requested_serial, rules.serial_rule));
  } else {
    std::erase_if(*candidates, std::not_fn(is_wanted));
  }

  Result<TokenCertificateEntry> chosen = candidates->front();
  if (candidates->size() > 1 || serial_missing) {
    const std::string_view content = serial_missing ? rules.content_without_serial : rules.content;
    ConfirmationRequest question{
        .title = std::string(rules.title), .website = *canonical, .content = std::string(content)};
    chosen = co_await ask_for_certificate(std::move(question), std::move(*candidates), service, cancellation);
  }
  if (!chosen) co_return pass_on(chosen);
  if (chosen->certificate_der.empty())
    co_return failure("certificate_unavailable", "USB token backend did not return the public certificate");
  co_return selected_certificate(*chosen);
}

Task<Result<std::vector<TokenCertificateEntry>>> list_certificates(SigningService& service,
                                                                   std::string origin,
                                                                   CancellationSignal& cancellation,
                                                                   bool shared_tokens) {
  const auto canonical = co_await confirm_website_pairing(service, std::move(origin), cancellation);
  if (!canonical) co_return pass_on(canonical);
  if (cancellation.fired()) co_return std::unexpected(website_disconnected_error());
  auto tokens = co_await refresh_token_list(service);
  if (!tokens) co_return pass_on(tokens);
  std::erase_if(*tokens, [](const TokenCertificateEntry& entry) { return entry.certificate_der.empty(); });
  co_return keep_eligible(std::move(*tokens), service, *canonical, shared_tokens);
}

Task<Result<SelectedCertificate>> select_tax_portal_certificate(SigningService& service, std::string origin,
                                                                std::string requested_serial,
                                                                CancellationSignal& cancellation) {
  return select_certificate(TAX_PORTAL, service, std::move(origin), std::move(requested_serial),
                            cancellation);
}

}  // namespace vezuz_izev
