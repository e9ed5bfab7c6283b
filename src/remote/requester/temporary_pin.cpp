#include "remote/requester/temporary_pin.hpp"

#include <fmt/format.h>

#include "foundation/encoding.hpp"
#include "signing/token_choice.hpp"

namespace vezuz_izev::remote {
namespace {

using Answer = OneShot<Result<ConfirmationAnswer>>;

std::unexpected<ServiceError> no_pin() {
  return failure("remote_approval_invalid", "không nhận được PIN tạm hợp lệ");
}

ConfirmationRequest question_for(const RemoteSignRequest& request, SigningService& service) {
  return {.id = fmt::format("remote-approval-pin:{}", request.envelope().request_id),
          .title = "Xác thực PIN tạm để ký từ xa",
          .website = request.envelope().origin,
          .token_label = token_label(service, request.token),
          .content = fmt::format("Nhập lại PIN tạm của phiên chia sẻ để cho phép thao tác {}.",
                                 request.is_pdf() ? "ký PDF từ xa" : "ký dữ liệu từ xa"),
          .pin_required = true,
          .kind = ConfirmationKind::remote_temporary_pin_verify};
}

Task<> put_question(std::shared_ptr<SigningService> service, ConfirmationRequest question,
                    std::shared_ptr<CancellationSignal> wait_ended, Answer::Sender answer) {
  answer.send(co_await await_local_confirmation(std::move(question), *service, *wait_ended));
}

Answer::Receiver open_dialog(const asio::any_io_executor& executor, std::shared_ptr<SigningService> service,
                             const RemoteSignRequest& request) {
  auto [sender, receiver] = Answer::make();
  ConfirmationRequest question = question_for(request, *service);
  spawn(executor,
        put_question(std::move(service), std::move(question), request.wait_ended, std::move(sender)));
  return std::move(receiver);
}

}  // namespace

Task<Result<SecretText>> choose_temporary_pin(SigningService& service) {
  ConfirmationRequest question{
      .id = fmt::format("remote-approval-pin-setup:{}", new_uuid()),
      .title = "Thiết lập PIN tạm cho phiên chia sẻ",
      .content =
          "Thiết bị này không có Touch ID, Windows Hello hoặc vùng khóa phần cứng tương đương. Hãy nhập một "
          "mã PIN tạm thời khó đoán; bạn sẽ cần nhập lại mã này cho từng lần ký từ xa trong phiên hiện tại.",
      .pin_required = true,
      .kind = ConfirmationKind::remote_temporary_pin_setup,
      .asker_is_known = true};  // it is the person, at our window
  CancellationSignal never;
  auto answer = co_await await_local_confirmation(std::move(question), service, never);
  if (!answer && answer.error().code == "signing_timeout")
    co_return failure("signing_timeout", "đã hết thời gian thiết lập PIN tạm cho phiên chia sẻ");
  if (!answer) co_return failure("confirmation_unavailable", "the native confirmation UI is not available");
  if (!answer->approved)
    co_return failure("remote_approval_rejected", "đã hủy thiết lập PIN tạm cho phiên chia sẻ");
  auto pin = take_confirmation_pin(std::move(*answer));
  if (!pin) co_return no_pin();
  co_return std::move(*pin);
}

TemporaryPinDialog::TemporaryPinDialog(const asio::any_io_executor& executor,
                                       std::shared_ptr<SigningService> service,
                                       const RemoteSignRequest& request)
    : answer_(open_dialog(executor, std::move(service), request)) {}

Result<> TemporaryPinDialog::verdict(const SecretText& pin) {
  auto answer = answer_.take().value_or(failure("confirmation_unavailable", ""));
  if (!answer && answer.error().code == "confirmation_unavailable")
    return failure("remote_approval_unavailable", "không mở được hộp thoại xác thực PIN tạm");
  if (!answer) return pass_on(answer);
  if (!answer->approved) return failure("remote_approval_rejected", "người dùng đã từ chối xác thực PIN tạm");
  if (!answer->pin) return no_pin();
  if (!equal_in_constant_time(answer->pin->as_bytes(), pin.as_bytes()))
    return std::unexpected(wrong_temporary_pin_error());
  return {};
}

}  // namespace vezuz_izev::remote
