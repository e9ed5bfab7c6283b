#include "integrations/viri_legacy/session.hpp"

#include <fmt/format.h>

#include "integrations/viri_legacy/replies.hpp"
#include "signing/signing.hpp"

namespace vezuz_izev::viri_legacy {
namespace {

constexpr const char* VIRI_PLUGIN_VERSION = "11.2.6.0";

constexpr CertificateChoiceRules CHOICE{
    .title = "VIRI yêu cầu chọn chứng thư số",
    .content = "Chọn chứng thư công khai mà VIRI được phép sử dụng cho yêu cầu ký.",
    .check_origin = viri_origin_allowed,
};

// Each action gives the `data` of its reply.

Task<Result<std::string>> carry_out(PageSession&, GetVersion) {
  co_return VIRI_PLUGIN_VERSION;
}

Task<Result<std::string>> carry_out(PageSession& page, GetCertificate) {
  auto chosen = co_await page.exclusively(
      select_certificate(CHOICE, page.service(), page.origin(), "", page.cancellation()));
  if (!chosen) co_return pass_on(chosen);
  co_return write_json(JsonObject{{"CertBase64", chosen->certificate_base64},
                                  {"SerialNumber", chosen->serial},
                                  {"Subject", chosen->subject}});
}

Task<Result<std::string>> carry_out(PageSession& page, SignHash request) {
  Caller caller = page.caller("viri-legacy:" + new_uuid(),
                              fmt::format("VIRI KYSO SignHash · {} tài liệu", request.hashes.size()));
  auto batch = co_await page.exclusively(
      sign_viri_batch(std::move(caller), std::move(request.serial), std::move(request.hashes)));
  if (!batch) co_return pass_on(batch);
  co_return write_json(batch->signatures_base64);
}

}  // namespace

Task<Reply> answer(PageSession& page, std::string text) {
  auto [action, callbacks] =
      co_await run_blocking([text = std::move(text)] { return parse_viri_request(text); });
  if (!action) co_return parse_error_reply(action.error(), callbacks);
  auto data = co_await std::visit([&](auto& known) { return carry_out(page, std::move(known)); }, *action);
  if (!data) co_return service_error_reply(data.error(), callbacks);
  co_return success_reply(std::move(*data), callbacks);
}

Reply refuse_binary(PageSession&, std::string_view) {
  return error_reply("InvalidRequest", "VIRI KYSO accepts JSON text frames only", {});
}

Reply refuse_as_busy(PageSession&, std::string_view frame) {
  const Request request = parse_viri_request(frame);
  return error_reply("RequestInProgress", "another VIRI KYSO request is waiting for local confirmation",
                     request.action ? request.callbacks : Callbacks());
}

}  // namespace vezuz_izev::viri_legacy
