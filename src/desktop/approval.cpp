#include "desktop/approval.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "desktop/display_text.hpp"
#include "document-signing/timestamp.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t SHORTEST_PIN = 4;

// What has a fixed place in the dialog must not take all of it.
constexpr std::size_t LONGEST_NAME = 160;
constexpr std::size_t LONGEST_TOKEN = 200;  // behind its name stands what tells it from others
constexpr std::size_t LONGEST_CHOICE = 300;

// Who asks is a program, by its own words.
bool provider_reported(ConfirmationKind kind) {
  return kind == ConfirmationKind::pkcs11_signing || kind == ConfirmationKind::windows_app_pin;
}

}  // namespace

PendingDialog make_pending_dialog(Confirm command) {
  PendingDialog dialog{.request = std::move(command.request), .reply = std::move(command.reply)};
  auto& request = dialog.request;
  request.title = displayable_line(request.title);
  for (auto* line :
       {&request.website, &request.executable_path, &request.token_label, &request.technical_details})
    if (*line) *line = displayable_line(**line);
  if (request.content) request.content = displayable(*request.content);
  for (auto& choice : request.choices) choice.label = displayable_line(choice.label, LONGEST_CHOICE);

  dialog.takes_pin = request.pin_required && !request.grants_access;
  if (!request.choices.empty()) dialog.selected_choice = request.choices.front().id;
  dialog.timestamp = request.kind == ConfirmationKind::pdf_signing && timestamp_server_is_configured();
  return dialog;
}

ApprovalHeading approval_heading(const ConfirmationRequest& request) {
  switch (request.kind) {
    case ConfirmationKind::standard:
      if (request.pin_required)
        return {"XÁC NHẬN KÝ SỐ", "Kiểm tra website và nội dung trước khi nhập mã PIN."};
      if (!request.choices.empty())
        return {"CHỌN TOKEN KÝ SỐ", "Chỉ chọn token còn quyền và quota phù hợp với origin."};
      return {"XÁC NHẬN KẾT NỐI", "Kiểm tra kỹ phạm vi truy cập trước khi đồng ý."};
    case ConfirmationKind::pdf_signing:
      return {"XÁC NHẬN KÝ PDF", "Kiểm tra tài liệu, token và tùy chọn dấu thời gian trước khi ký."};
    case ConfirmationKind::remote_pairing:
      return {"XÁC NHẬN GHÉP NỐI", "Kiểm tra phạm vi origin, thời gian và quota trước khi đồng ý."};
    case ConfirmationKind::remote_pin_save:
      return {"LƯU PIN CHO CHIA SẺ TỪ XA", "PIN chỉ giữ trong RAM; ký local vẫn yêu cầu nhập lại mỗi lần."};
    case ConfirmationKind::remote_temporary_pin_setup:
      return {"THIẾT LẬP PIN TẠM CHO PHIÊN CHIA SẺ",
              "Thiết bị này không có xác thực phần cứng; PIN chỉ giữ trong RAM và sẽ được hỏi lại cho từng "
              "lần ký từ "
              "xa."};
    case ConfirmationKind::remote_temporary_pin_verify:
      return {"XÁC THỰC PIN TẠM", "Nhập lại PIN tạm của phiên chia sẻ để cho phép yêu cầu ký từ xa này."};
    case ConfirmationKind::pkcs11_signing:
      return {"XÁC NHẬN KÝ QUA PKCS#11",
              "PKCS#11 không cung cấp browser Origin; tên, PID và đường dẫn dưới đây do provider báo cáo."};
    case ConfirmationKind::windows_app_pin:
      return {"NHẬP PIN CHO ỨNG DỤNG WINDOWS",
              "PIN chỉ ở trong Velka Sign; Foxit hoặc ứng dụng gọi không nhận được PIN."};
  }
  return {};
}

std::vector<DetailRow> request_details(const ConfirmationRequest& request) {
  using Kind = DetailRow::Kind;
  std::vector<DetailRow> rows;
  const auto add = [&rows](std::string_view label, const std::optional<std::string>& text, Kind kind,
                           std::size_t longest = LONGEST_NAME) {
    if (text && !text->empty())
      rows.push_back({label, kind == Kind::words ? shorten_text(*text, longest) : *text, kind});
  };
  if (provider_reported(request.kind)) {
    add("Ứng dụng (provider báo cáo)", request.website, Kind::words);
    add("Đường dẫn executable (provider báo cáo)", request.executable_path, Kind::path);
  } else {
    add("Website", request.website,
        request.kind == ConfirmationKind::remote_pairing ? Kind::origins : Kind::origin);
  }
  add("USB Token", request.token_label, Kind::words, LONGEST_TOKEN);
  return rows;
}

std::string_view choice_label(const PendingDialog& dialog) {
  const auto& choices = dialog.request.choices;
  const auto selected = std::ranges::find(choices, dialog.selected_choice, &ConfirmationChoice::id);
  return selected == choices.end() ? std::string_view("Chọn chứng thư") : selected->label;
}

std::string_view timestamp_note(bool configured, bool checked) {
  if (!configured) return "Chưa cấu hình máy chủ TSA; ứng dụng sẽ tự ký PDF theo PAdES Baseline B.";
  return checked ? "PDF đầu ra sẽ có signature timestamp và đạt mức PAdES Baseline T."
                 : "PDF đầu ra chỉ có chữ ký PAdES Baseline B, không kèm dấu thời gian TSA.";
}

bool pin_length_is_valid(const PendingDialog& dialog) {
  return dialog.pin.length() >= SHORTEST_PIN && dialog.pin.length() <= LONGEST_PIN;
}

std::string_view pin_label(ConfirmationKind kind) {
  const bool temporary = kind == ConfirmationKind::remote_temporary_pin_setup ||
                         kind == ConfirmationKind::remote_temporary_pin_verify;
  return temporary ? "Mã PIN tạm của phiên chia sẻ" : "Mã PIN USB Token";
}

std::string_view pin_note(ConfirmationKind kind) {
  switch (kind) {
    case ConfirmationKind::remote_temporary_pin_setup:
      return "Hãy chọn một mã PIN tạm thời khó đoán. Mã này chỉ giữ trong RAM của phiên chia sẻ và bạn sẽ "
             "cần nhập lại "
             "mỗi lần ký từ xa.";
    case ConfirmationKind::remote_temporary_pin_verify:
      return "Ứng dụng chỉ so khớp PIN tạm đang giữ trong RAM của phiên chia sẻ; PIN này không được lưu ra "
             "đĩa.";
    case ConfirmationKind::remote_pin_save:
      return "Mã PIN được kiểm tra với USB Token và lưu tạm trong RAM, không gửi cho requester.";
    default:
      return "Mã PIN được gửi trực tiếp tới USB Token; sau khi ký thành công, ứng dụng giữ một bản trong RAM "
             "để phục vụ "
             "ký từ xa. Ký local vẫn hỏi lại mỗi lần.";
  }
}

std::string pin_owner(const ConfirmationRequest& request) {
  return fmt::format("{}: {}: {}", pin_label(request.kind), request.token_label.value_or(""),
                     request.website.value_or(""));
}

void ask_for_pin_again(PendingDialog& dialog) {
  for (const EditKey key : {EditKey::select_all, EditKey::remove}) dialog.pin.edit({key});
  dialog.pin_was_cut = true;
}

bool can_accept(const PendingDialog& dialog) {
  return (!dialog.request.pin_required || pin_length_is_valid(dialog)) &&
         (dialog.request.choices.empty() || dialog.selected_choice);
}

std::string_view accept_label(const ConfirmationRequest& request) {
  if (request.kind == ConfirmationKind::remote_pin_save) return "LƯU PIN";
  if (request.pin_required || provider_reported(request.kind)) return "ĐỒNG Ý KÝ";
  return request.choices.empty() ? "ĐỒNG Ý" : "ĐỒNG Ý CHỌN";
}

void move_choice(PendingDialog& dialog, int steps) {
  const auto& choices = dialog.request.choices;
  if (choices.empty()) return;
  const auto selected = std::ranges::find(choices, dialog.selected_choice, &ConfirmationChoice::id);
  const auto last = static_cast<std::ptrdiff_t>(choices.size()) - 1;
  const auto place = selected == choices.end() ? 0 : selected - choices.begin() + steps;
  dialog.selected_choice = choices[static_cast<std::size_t>(std::clamp<std::ptrdiff_t>(place, 0, last))].id;
}

ConfirmationAnswer make_answer(PendingDialog& dialog, bool approved) {
  ConfirmationAnswer answer{.approved = approved};
  SecretText pin = dialog.pin.take();
  if (approved) {
    if (dialog.request.pin_required) answer.pin = std::move(pin);
    answer.selected_id = std::move(dialog.selected_choice);
  }
  if (dialog.request.kind == ConfirmationKind::pdf_signing)
    answer.timestamp = dialog.timestamp && timestamp_server_is_configured();
  return answer;
}

}  // namespace vezuz_izev
