#include "api/verify.hpp"

#include <fmt/format.h>

#include "api/cross_origin.hpp"
#include "dialect/guards.hpp"
#include "foundation/json_record.hpp"
#include "foundation/text.hpp"
#include "net/json_body.hpp"

namespace vezuz_izev::api {
namespace {

// Both in the order of their enumerations.
constexpr const char* DECISIONS[] = {"valid", "invalid", "revoked", "indeterminate"};
constexpr const char* REVOCATION_STATUSES[] = {"good", "revoked", "unknown", "not_checked"};

// A `UtcTime` knows neither nanoseconds nor leap seconds, and the reply repeats both. No offset touches them.
struct ExactTime {
  UtcTime time;
  std::string seconds;  // "60", "07.123456789"
};

struct VerifyBody {
  VerifyCertificateRequest request;
  std::optional<ExactTime> check_at;
};

// With a fraction of 0, 3, 6 or 9 digits, as few as hold it.
std::string seconds_of(std::string_view rfc3339) {
  rfc3339.remove_prefix(std::string_view("2026-03-01T08:15:").size());
  std::string seconds(rfc3339.substr(0, rfc3339.find_first_of("Zz+-")));
  if (!seconds.contains('.')) return seconds;
  seconds.resize(std::string_view("00.123456789").size(), '0');
  while (seconds.ends_with("000")) seconds.resize(seconds.size() - 3);
  if (seconds.ends_with('.')) seconds.pop_back();
  return seconds;
}

std::string format_rfc3339_utc(const ExactTime& exact) {
  const int year = int(std::chrono::year_month_day(std::chrono::floor<std::chrono::days>(exact.time)).year());
  const std::string years =
      year < 0 || year > 9999 ? fmt::format("{:+05}", year) : fmt::format("{:04}", year);
  return years + format_utc(exact.time, "-%m-%dT%H:%M:") + exact.seconds + 'Z';
}

std::string format_rfc3339_utc(UtcTime time) {
  const auto in_its_minute = time - std::chrono::floor<std::chrono::minutes>(time);
  return format_rfc3339_utc({time, seconds_of(rfc3339(UtcTime(in_its_minute), 6))});
}

const char* why_no_time(std::string text) {
  if (parse_rfc3339(text + "Z") || parse_rfc3339(text + "T00:00:00Z")) return "premature end of input";
  std::ranges::replace_if(text, is_ascii_digit, '1');
  return parse_rfc3339(text) ? "input is out of range" : "input contains invalid characters";
}

JsonResult<std::optional<ExactTime>> read_check_at(const Json& value) {
  if (value.is_null()) return std::nullopt;
  const std::string* const text = value.text();
  if (!text) return std::unexpected(json_type_fault(value, "an RFC 3339 formatted date and time string"));
  if (const auto time = parse_rfc3339(*text)) return ExactTime{*time, seconds_of(*text)};
  return std::unexpected(
      JsonFault{.kind = JsonFault::Kind::record, .message = why_no_time(*text), .offset = value.end});
}

JsonResult<std::optional<bool>> read_online(const Json& value) {
  auto online = json_boolean(value);
  if (!online) return pass_on(online);
  return std::optional(*online);
}

JsonResult<VerifyBody> read_body(const Json& value) {
  JsonRecord record(value, "VerifyCertificateRequest", {.takes_arrays = true, .skips_unknown = false});
  VerifyBody body;
  body.request.certificate = record.required("certificate", json_text);
  body.request.intermediates = record.defaulted("intermediates", json_list(json_text));
  body.request.online = record.defaulted("online", read_online).value_or(true);
  body.check_at = record.defaulted("checkAt", read_check_at);
  if (body.check_at) body.request.check_at = body.check_at->time;

  auto read = record.finish(std::move(body));
  if (!read && read.error().message.starts_with("unknown field"))
    read.error().message += ", expected one of `certificate`, `intermediates`, `online`, `checkAt`";
  return read;
}

JsonObject without_nulls(JsonObject object) {
  std::erase_if(object.members(), [](const JsonMember& member) { return member.value.is_null(); });
  return object;
}

Json verification_json(const CertificateVerification& verification,
                       const std::optional<ExactTime>& check_at) {
  const auto& [checked_at, certificate, chain, revocation, warnings] = verification;
  return without_nulls({
      {"certificate", JsonObject{{"issuer", certificate.issuer},
                                 {"notAfter", format_rfc3339_utc(certificate.not_after)},
                                 {"notBefore", format_rfc3339_utc(certificate.not_before)},
                                 {"serialNumber", certificate.serial_number},
                                 {"sha256Fingerprint", certificate.sha256_fingerprint},
                                 {"subject", certificate.subject},
                                 {"supportsDigitalSignature", certificate.supports_digital_signature}}},
      {"chain", without_nulls({{"certificates", chain.certificates},
                               {"depth", chain.depth},
                               {"status", chain.status},
                               {"trustAnchorSubject", chain.trust_anchor_subject},
                               {"trusted", chain.trusted}})},
      {"checkedAt", check_at ? format_rfc3339_utc(*check_at) : format_rfc3339_utc(checked_at)},
      {"decision", DECISIONS[std::to_underlying(verification.decision())]},
      {"revocation", without_nulls({{"detail", revocation.detail},
                                    {"method", revocation.method},
                                    {"source", revocation.source},
                                    {"status", REVOCATION_STATUSES[std::to_underlying(revocation.status)]}})},
      {"valid", verification.decision() == VerificationDecision::valid},
      {"warnings", warnings.empty() ? Json() : Json(warnings)},
  });
}

Task<HttpResponse> judge(HttpRequest request, std::shared_ptr<CertificateVerifier> verifier,
                         Milliseconds time_limit) {
  auto body =
      co_await run_blocking([request = std::move(request)] { return read_json_body(request, read_body); });
  if (!body) co_return error_response(400, body.error());

  auto verification =
      co_await with_limit(time_limit, verify_certificate(std::move(body->request), std::move(verifier)));
  if (!verification)
    co_return error_response(
        504, {"verification_timeout", "certificate verification did not complete within 25 seconds"});
  if (!*verification) {
    const ServiceError& error = verification->error();
    co_return error_response(error.code == "verifier_busy" ? 429 : 400, error);
  }
  co_return co_await run_blocking([judged = std::move(**verification), check_at = body->check_at] {
    return json_response(200, write_json(verification_json(judged, check_at)));
  });
}

}  // namespace

Task<HttpResponse> handle_verify_certificate(HttpRequest request,
                                             std::shared_ptr<CertificateVerifier> verifier,
                                             Milliseconds time_limit) {
  const auto origin = parse_request_origin(request.headers, false);
  if (!origin) co_return error_response(403, origin.error());
  HttpResponse response = co_await judge(std::move(request), std::move(verifier), time_limit);
  if (*origin) add_cors_headers(response.headers, **origin);
  co_return response;
}

}  // namespace vezuz_izev::api
