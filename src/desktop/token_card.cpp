#include "desktop/token_card.hpp"

#include <fmt/ranges.h>

#include <algorithm>

#include "desktop/display_text.hpp"

namespace vezuz_izev {
namespace {

using std::chrono::ceil;
using std::chrono::floor;
using std::chrono::hours;
using std::chrono::minutes;

std::optional<UtcTime> time_of(const std::optional<std::string>& text) {
  return text ? parse_rfc3339(*text) : std::nullopt;
}

long minutes_until(UtcTime end, UtcTime now) {
  return std::max<long>(ceil<minutes>(end - now).count(), 0);
}

std::string source_line(const TokenCertificateEntry& token) {
  if (token.remote && token.authentication_label)
    return fmt::format("Token từ xa · {}", displayable_line(*token.authentication_label));
  return "Token cục bộ · nhập PIN USB";
}

std::string quota_line(const TokenCertificateEntry& token, UtcTime now) {
  if (token.remote) {
    const auto end = time_of(token.active_until);
    return fmt::format("Còn {} lượt ký · còn {}",
                       token.quota_remaining ? std::to_string(*token.quota_remaining) : "không giới hạn",
                       end ? fmt::format("{} phút", minutes_until(*end, now)) : "không rõ thời hạn");
  }
  if (token.quota_remaining) return fmt::format("Còn {} lượt ký", *token.quota_remaining);
  return "Số lượt ký: không giới hạn / token không cung cấp quota";
}

std::string certificate_line(const TokenCertificateEntry& token, UtcTime now) {
  const auto end = time_of(token.certificate_not_after);
  if (!end) return "Chứng thư: chưa đọc được hạn từ certificate";
  const std::string date = format_utc(*end, "%Y-%m-%d %H:%M UTC");
  if (now >= *end) return fmt::format("Chứng thư: đã hết hạn từ {}", date);
  const auto left = floor<hours>(*end - now).count();
  const std::string time_left =
      left >= 24 ? fmt::format("còn {} ngày", left / 24) : fmt::format("còn {} giờ", std::max<long>(left, 1));
  return fmt::format("Chứng thư: {}, hết hạn {}", time_left, date);
}

}  // namespace

std::vector<CardLine> token_card_lines(const TokenCertificateEntry& token, UtcTime now) {
  std::vector<CardLine> lines;
  lines.push_back(
      {Icon::shield, source_line(token), token.remote ? palette::TOKEN_BLUE : palette::SUCCESS_GREEN, true});
  if (token.tax_code)
    lines.push_back({Icon::shield, fmt::format("Mã số thuế: {}", displayable_line(*token.tax_code))});
  lines.push_back({Icon::network, quota_line(token, now)});
  lines.push_back({Icon::certificate, certificate_line(token, now)});
  if (!token.remote && token.active_until)
    lines.push_back(
        {Icon::clock, fmt::format("Phiên remote đến: {}", displayable_line(*token.active_until))});
  return lines;
}

std::vector<CardLine> share_card_lines(const SharedMachineRow& machine, UtcTime now) {
  const std::uint32_t used =
      machine.max_signatures - std::min(machine.remaining_signatures, machine.max_signatures);
  const UtcTime end{std::chrono::seconds(machine.expires_at)};
  return {
      {Icon::shield, fmt::format("IP requester: {}", machine.requester_ip)},
      {Icon::clock, machine.reconnection_attempt ? fmt::format("Trạng thái: Đang kết nối lại · lần thử {}",
                                                               *machine.reconnection_attempt)
                                                 : "Trạng thái: Đã kết nối"},
      {Icon::crosshair,
       displayable_line(fmt::format("Origin được cấp: {}", fmt::join(machine.origins, ", ")))},
      {Icon::network, fmt::format("Số lần ký: đã dùng {}/{} · còn {}", used, machine.max_signatures,
                                  machine.remaining_signatures)},
      {Icon::clock, fmt::format("Thời gian còn lại: {} phút", minutes_until(end, now))},
  };
}

}  // namespace vezuz_izev
