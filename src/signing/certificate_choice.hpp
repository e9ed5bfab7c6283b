#pragma once

#include "signing/token_choice.hpp"

// How a website gets a certificate to sign with, or a list of them: one road, and a record of what each
// endpoint says and allows.
namespace vezuz_izev {

struct SelectedCertificate {
  std::string token_id;
  std::string serial;
  std::string certificate_base64;  // DER
  std::string subject;
};

// What a serial that the page asks for does. Blank text asks for none.
enum class SerialRule : std::uint8_t {
  required,             // no certificate has it: the choice fails
  required_or_decimal,  // the same, and digits alone are also read as a decimal number
  preferred,            // no certificate has it: the person chooses among all
};

struct CertificateChoiceRules {
  std::string_view title;
  std::string_view content;
  std::string_view content_without_serial;  // for SerialRule::preferred, when no certificate has it

  // Which websites may ask, by their canonical origin; absent: all.
  Result<> (*check_origin)(std::string_view origin) = nullptr;
  SerialRule serial_rule = SerialRule::required;
  bool shared_tokens = true;  // tokens of paired machines may be chosen
};

// Pairs the website first, if need be. Asks only when several certificates are left, or the preferred one is
// missing. Rules, service and signal must outlive the call.
Task<Result<SelectedCertificate>> select_certificate(const CertificateChoiceRules& rules,
                                                     SigningService& service, std::string origin,
                                                     std::string requested_serial,
                                                     CancellationSignal& cancellation);

// All that the website may sign with, read afresh; never empty. Pairs it first, if need be. Service and
// signal must outlive the call.
Task<Result<std::vector<TokenCertificateEntry>>> list_certificates(SigningService& service,
                                                                   std::string origin,
                                                                   CancellationSignal& cancellation,
                                                                   bool shared_tokens = true);

Task<Result<SelectedCertificate>> select_tax_portal_certificate(SigningService& service, std::string origin,
                                                                std::string requested_serial,
                                                                CancellationSignal& cancellation);

SelectedCertificate selected_certificate(const TokenCertificateEntry& entry);

// False when one of the two serials cannot be read.
bool has_serial(const TokenCertificateEntry& entry, std::string_view requested_serial, SerialRule rule);

}  // namespace vezuz_izev
