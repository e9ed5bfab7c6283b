#include "integrations/epayment247/session.hpp"

#include "integrations/epayment247/certificates.hpp"
#include "integrations/epayment247/replies.hpp"
#include "integrations/epayment247/signatures.hpp"

// No function has a reply for errors: each has its own way to say nothing.
namespace vezuz_izev::epayment247 {
namespace {

constexpr const char* PLUG_IN_VERSION = "1504";
constexpr const char* NO_CERTIFICATE = "";
constexpr const char* NO_FILE = "{}";

Task<std::string> describe_certificate(PageSession& page) {
  const auto certificate = co_await select_epayment247_certificate(page, "");
  co_return certificate ? epayment247_certificate_json(*certificate) : NO_CERTIFICATE;
}

Task<std::string> hand_over_file(PageSession& page) {
  const auto chosen = co_await page.keeping_frames(
      choose_local_file(page.service(), FileChooserMode::any_file, page.cancellation()));
  if (!chosen || !*chosen) co_return NO_FILE;
  co_return co_await run_blocking([path = **chosen] {
    const auto content = read_regular_file(path);
    return content ? file_record(path, *content) : NO_FILE;
  });
}

Task<std::string> carry_out(PageSession& page, std::shared_ptr<EpaymentLegacyKeyStore> keys,
                            EpaymentRequest request) {
  switch (request.function) {
    case Function::information:
      co_return PLUG_IN_VERSION;
    case Function::certificate:
      co_return co_await describe_certificate(page);
    case Function::choose_file:
      co_return co_await hand_over_file(page);
    case Function::sign_data:
    case Function::sign_xml:
      co_return co_await sign_items(page, std::move(keys), std::move(request));
  }
  std::unreachable();
}

}  // namespace

Task<Reply> answer(std::shared_ptr<EpaymentLegacyKeyStore> keys, PageSession& page, std::string text) {
  auto request = co_await run_blocking([text = std::move(text)] { return parse_epayment247_request(text); });
  if (!request) co_return std::nullopt;
  const std::string callback = std::move(request->callback);
  co_return co_await carry_out(page, std::move(keys), std::move(*request)) + '*' + callback;
}

}  // namespace vezuz_izev::epayment247
