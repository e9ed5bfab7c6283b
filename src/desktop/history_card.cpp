#include "desktop/history_card.hpp"

#include <fmt/format.h>

#include "desktop/display_text.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t SHORT_IDENTIFIER = 36;
constexpr std::size_t SHORT_DESCRIPTION = 180;

}  // namespace

OutcomeLabel outcome_label(const SigningRequestRecord& record) {
  // Nobody knows whether that signature was made, whatever the state says.
  if (record.error_code == "completion_unconfirmed")
    return {Icon::warning, "Chưa xác định kết quả", palette::AMBER};
  switch (record.state) {
    case SigningRequestState::pending_website_pairing:
    case SigningRequestState::pending_token_permission:
      return {{}, "... Đang xử lý", palette::SLATE};
    case SigningRequestState::pending_confirmation:
      return {{}, "... Chờ xác nhận", palette::AMBER};
    case SigningRequestState::signing:
      return {{}, "... Đang ký", palette::REQUEST_BLUE};
    case SigningRequestState::succeeded:
      return {Icon::success, "Thành công", palette::SUCCESS_GREEN};
    case SigningRequestState::rejected:
      return {Icon::failure, "Đã từ chối", palette::RED};
    case SigningRequestState::failed:
      return {Icon::failure, "Thất bại", palette::RED};
  }
  return {{}, {}, palette::SLATE};
}

HistoryCard history_card(const SigningRequestRecord& record) {
  const std::string token_id = displayable_line(record.token_id);
  const std::string digest = displayable_line(record.digest_sha256);
  const std::string request_id = fmt::format("Request ID: {}", displayable_line(record.client_request_id));
  HistoryCard card{.id = record.id,
                   .pkcs11 = record.origin.starts_with(PKCS11_ORIGIN_PREFIX),
                   .requester = displayable_line(record.origin),
                   .outcome = outcome_label(record),
                   .can_cancel = record.state == SigningRequestState::pending_confirmation};
  const auto add = [&card](std::string text, std::string whole_text = {}) {
    card.lines.push_back({std::move(text), std::move(whole_text)});
  };

  add(fmt::format("Thời gian: {}", record.created_at));
  if (record.resolved_at) add(fmt::format("Hoàn tất: {}", *record.resolved_at));
  if (card.pkcs11) {
    card.requester = displayable_line(record.origin.substr(PKCS11_ORIGIN_PREFIX.size()));
    if (record.description) {
      const std::string description = displayable(*record.description);
      add(shorten_text(description, SHORT_DESCRIPTION), description);
    }
    add(fmt::format("Khóa: {}", shorten_text(token_id, SHORT_IDENTIFIER)));
    if (!digest.empty()) add(fmt::format("SHA-256 payload: {}", shorten_text(digest, SHORT_IDENTIFIER)));
    card.technical_details = {fmt::format("Token ID: {}", token_id), request_id};
    card.whole_digest = digest;
  } else {
    add(fmt::format("Token: {}", token_id));
    add(request_id);
  }
  if (record.error_code) card.error_line = fmt::format("Mã lỗi: {}", displayable_line(*record.error_code));
  return card;
}

}  // namespace vezuz_izev
