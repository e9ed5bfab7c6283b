#include "services/flows.hpp"

#include <fmt/format.h>

#include "foundation/encoding.hpp"
#include "foundation/text.hpp"
#include "services/signer_headers.hpp"
#include "services/xades.hpp"
#include "signing/origins.hpp"
#include "signing/permissions.hpp"
#include "signing/token_choice.hpp"

namespace vezuz_izev::services {
namespace {

// Empty: none. A page learns a token's identifier after it was allowed, so one that guesses must not hear
// whether the token is here. Programs can look for themselves.
Task<Outcome<std::string>> read_named_token(const ServiceFacts& facts, const Caller& caller,
                                            const HttpHeaders& headers) {
  std::string token_id = read_signer_token_id(facts, headers);
  const bool is_page = headers.first("origin").has_value();
  if (token_id.empty() || !is_page) co_return token_id;
  auto paired = co_await confirm_website_pairing(*caller.service, caller.origin, *caller.cancellation);
  if (!paired) co_return map_sign_error(facts, std::move(paired.error()));
  co_return token_id;
}

Task<Outcome<TokenCertificateEntry>> choose_signer(const ServiceFacts& facts, const Caller& caller,
                                                   std::string preferred_token_id, std::string title) {
  auto origin = validate_origin(caller.origin);
  if (!origin) co_return map_sign_error(facts, std::move(origin.error()));
  auto token = co_await select_token(*caller.service,
                                     {std::move(*origin), std::move(preferred_token_id), std::move(title)},
                                     *caller.cancellation);
  if (!token) co_return map_sign_error(facts, std::move(token.error()));
  co_return std::move(*token);
}

std::string describe_xml(std::string_view file_name, const std::optional<std::string>& description) {
  if (!description) return fmt::format("Ký XML XAdES-B-B · {}", file_name);
  return fmt::format("Ký XML XAdES-B-B · {} · {}", file_name, *description);
}

// A shared token answers from another machine, in that machine's spelling.
Outcome<Bytes> accept_signature(const SignedDigest& answer, const Certificate& certificate) {
  std::string algorithm = ascii_upper(answer.algorithm);
  std::erase_if(algorithm, [](char c) { return c == '-' || c == '_'; });
  if (!algorithm.contains("RSA") || !algorithm.contains("SHA256"))
    return refuse(422,
                  {"unsupported_signing_algorithm", "XAdES profile requires an RSA-SHA256 token signature"},
                  Blame::responder);

  std::string fingerprint = ascii_upper(answer.certificate.sha256_fingerprint);
  std::erase_if(fingerprint, [](char c) { return !hex_digit(c); });
  if (fingerprint != certificate.sha256_fingerprint())
    return refuse(409, {"certificate_mismatch", "USB token changed certificate while signing XML"},
                  Blame::responder);

  auto signature = decode_base64(answer.signature_base64);
  if (!signature)
    return refuse(500, {"invalid_signature", "USB token returned an invalid signature encoding"},
                  Blame::responder);
  return std::move(*signature);
}

}  // namespace

Task<Outcome<SignedDocument>> sign_xml(Caller caller, HttpHeaders headers, DocumentToSign document) {
  auto file_name = read_signer_file_name(headers);
  if (!file_name) co_return pass_on(file_name);

  auto token_id = co_await read_named_token(XML_SERVICE, caller, headers);
  if (!token_id) co_return pass_on(token_id);
  auto token = co_await choose_signer(XML_SERVICE, caller, std::move(*token_id), "Chọn chứng thư ký XML");
  if (!token) co_return pass_on(token);
  if (token->certificate_der.empty())
    co_return map_sign_error(
        XML_SERVICE, {"certificate_unavailable", "USB token backend did not return the public certificate"});
  const UtcTime signing_time = caller.service->clock();
  auto certificate = check_xades_certificate(token->certificate_der);
  if (!certificate) co_return refuse(422, std::move(certificate.error()));

  auto prepared =
      co_await run_blocking([xml = std::move(document.content), signer = *certificate, signing_time] {
        return prepare_xades_signature(as_text(xml), signer, signing_time);
      });
  if (!prepared) co_return refuse(422, std::move(prepared.error()));

  caller.preferred_token_id = token->token_id;
  caller.description = describe_xml(*file_name, read_signer_description(headers));
  auto answer = co_await sign_digest(std::move(caller), base64(prepared->signed_info_digest));
  if (!answer) co_return map_sign_error(XML_SERVICE, std::move(answer.error()));
  auto signature = accept_signature(*answer, *certificate);
  if (!signature) co_return pass_on(signature);

  auto finished = finish_xades_signature(std::move(*prepared), *signature, *certificate);
  if (!finished) co_return refuse(500, std::move(finished.error()), Blame::responder);
  co_return SignedDocument{answer->signing_request_id, copy_bytes(as_bytes(*finished))};
}

Task<Outcome<SignedDocument>> sign_pdf(Caller caller, HttpHeaders headers, DocumentToSign document) {
  auto token_id = co_await read_named_token(PDF_SERVICE, caller, headers);
  if (!token_id) co_return pass_on(token_id);
  if (token_id->empty()) {
    auto token = co_await choose_signer(PDF_SERVICE, caller, "", "Chọn chứng thư ký PDF");
    if (!token) co_return pass_on(token);
    token_id = token->token_id;
  }
  auto file_name = read_signer_file_name(headers);
  if (!file_name) co_return pass_on(file_name);

  caller.preferred_token_id = std::move(*token_id);
  caller.description = read_signer_description(headers);
  auto result = co_await sign_pdf_for_origin(std::move(caller),
                                             {.pdf = std::move(document.content),
                                              .signature_id = std::move(document.signature_id),
                                              .file_name = std::move(*file_name),
                                              .visual_signature_mode = document.visual_signature_mode,
                                              .timestamp_mode = TimestampMode::operator_choice});
  if (!result) co_return map_sign_error(PDF_SERVICE, std::move(result.error()));
  co_return SignedDocument{std::move(result->signing_request_id), std::move(result->pdf)};
}

}  // namespace vezuz_izev::services
