#include "integrations/efy_com_vn/session.hpp"

#include "integrations/efy_com_vn/pdf_signature.hpp"
#include "integrations/efy_com_vn/replies.hpp"
#include "integrations/efy_com_vn/xml_signature.hpp"

namespace vezuz_izev::efy_com_vn {
namespace {

Task<Result<std::string>> carry_out(PageSession& page, GetCertificate) {
  auto chosen = co_await select_efy_certificate(page, "");
  if (!chosen && chosen.error().code == "token_not_found") chosen.error().message = "Chưa chọn chữ ký số!";
  if (!chosen) co_return pass_on(chosen);
  co_return efy_certificate_reply(*chosen);
}

// A frame that is no request may not even be JSON, so its bare text decides which service refuses it.
std::expected<EfyRequest, std::string> request_or_refusal(std::string_view text) {
  auto request = parse_efy_envelope(text);
  if (request) return std::move(*request);
  const auto service = text.contains(CERTIFICATE_SERVICE) ? CERTIFICATE_SERVICE : SIGNING_SERVICE;
  return std::unexpected(efy_error_reply(service, request.error().message));
}

}  // namespace

Task<Reply> answer(PageSession& page, std::string text) {
  auto request = co_await run_blocking([text = std::move(text)] { return request_or_refusal(text); });
  if (!request) co_return std::move(request.error());
  const auto service =
      std::holds_alternative<GetCertificate>(*request) ? CERTIFICATE_SERVICE : SIGNING_SERVICE;
  auto reply = co_await std::visit([&](auto& known) { return carry_out(page, std::move(known)); }, *request);
  if (!reply) co_return efy_error_reply(service, reply.error().message);
  co_return std::move(*reply);
}

Reply refuse_binary(PageSession&, std::string_view) {
  return efy_error_reply(SIGNING_SERVICE, "Chỉ hỗ trợ JSON text frame");
}

Reply refuse_as_busy(PageSession&, std::string_view) {
  return efy_error_reply(SIGNING_SERVICE, "Một yêu cầu ký khác đang được xử lý");
}

}  // namespace vezuz_izev::efy_com_vn
