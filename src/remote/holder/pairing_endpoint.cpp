#include <fmt/format.h>

#include "foundation/xml_text.hpp"
#include "remote/holder/consent.hpp"
#include "remote/remote.hpp"
#include "remote/share_lifetime.hpp"

namespace vezuz_izev {
namespace {

using namespace remote;

constexpr char ACCEPTED_PAGE[] =
    "<html><body><h2>Đã chấp nhận yêu cầu ghép nối.</h2><p>Ứng dụng đang kết nối tới máy requester; bạn có "
    "thể đóng cửa sổ này.</p></body></html>";

constexpr XmlEscapes PAGE_ESCAPES =
    xml_escapes({{'&', "&amp;"}, {'<', "&lt;"}, {'>', "&gt;"}, {'"', "&quot;"}});

HttpResponse page(unsigned status, std::string html) {
  return {
      .status = status, .headers = {{"content-type", "text/html; charset=utf-8"}}, .body = std::move(html)};
}

HttpResponse render_pair_error_page(std::string_view message) {
  std::string html = "<html><body><h2>Không thể kết nối</h2><p>";
  append_escaped(html, message, PAGE_ESCAPES);
  return page(403, html + "</p></body></html>");
}

Result<std::string> read_link_parameter(const HttpRequest& request) {
  auto parameters = read_form(request.query.value_or(""));
  std::erase_if(parameters, [](const auto& parameter) { return parameter.first != "request"; });
  if (parameters.size() == 1) return std::move(parameters.front().second);
  return failure("invalid_query", fmt::format("Failed to deserialize query string: {} field `request`",
                                              parameters.empty() ? "missing" : "duplicate"));
}

// Any page can have its browser fetch the link: as an image, in a frame, or ahead of a click that never
// comes. Programs and old browsers do not say what they fetch it for.
bool is_opened_as_page(const HttpHeaders& headers) {
  return headers.first("sec-fetch-dest").value_or("document") == "document" && !headers.first("sec-purpose");
}

Task<Result<>> accept_pair_request(std::shared_ptr<RemoteSharingState> state, ShareRequestV1 request,
                                   CancellationSignal& browser_gone) {
  auto invitation = check_share_request(std::move(request), now(*state));
  if (!invitation) co_return pass_on(invitation);
  if (state->issued_links.contain(invitation->request_hash, now(*state)))
    co_return failure(
        "invalid_link",
        "không thể ghép nối token với chính máy đã tạo yêu cầu; hãy gửi link sang máy giữ token");
  co_return co_await confirm_and_start_share(std::move(state), std::move(*invitation), browser_gone);
}

Task<HttpResponse> handle_pair_request(std::shared_ptr<RemoteSharingState> state, HttpRequest request) {
  const auto link = read_link_parameter(request);
  if (!link) co_return text_response(400, link.error().message);
  const HostRule host{
      .port_required = true, .only_first_header = true, .case_matters = true, .port = PAIRING_PORT};
  if (!host_is_loopback(request, host)) co_return text_response(421, "Pairing chỉ chấp nhận localhost:20002");
  if (!is_opened_as_page(request.headers))
    co_return render_pair_error_page("hãy mở link ghép nối trong một tab riêng của trình duyệt");
  auto share = decode_pair_request(*link);
  if (!share) co_return text_response(400, share.error().message);

  const auto accepted =
      co_await accept_pair_request(std::move(state), std::move(*share), *request.client_gone);
  co_return accepted ? page(200, ACCEPTED_PAGE) : render_pair_error_page(accepted.error().message);
}

}  // namespace

ListenerRules pairing_rules(std::shared_ptr<RemoteSharingState> state) {
  auto pair = [state = std::move(state)](HttpRequest request) {
    return handle_pair_request(state, std::move(request));
  };
  return {.routes = {{"/pair", Method::get, std::move(pair)}}};
}

}  // namespace vezuz_izev
