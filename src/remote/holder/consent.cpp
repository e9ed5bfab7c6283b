#include "remote/holder/consent.hpp"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <unicode/uchar.h>

#include <algorithm>

#include "foundation/encoding.hpp"
#include "foundation/text.hpp"
#include "remote/holder/session.hpp"
#include "remote/share_lifetime.hpp"
#include "signing/token_choice.hpp"

namespace vezuz_izev::remote {
namespace {

constexpr std::string_view CONSENT_NOTE =
    "Sau khi đồng ý, ứng dụng sẽ yêu cầu PIN của các token chưa được chuẩn bị. PIN chỉ được kiểm tra với "
    "USB Token và giữ trong RAM; requester không nhận được PIN và các yêu cầu ký từ xa sẽ không mở lại hộp "
    "thoại PIN.";

std::unexpected<ServiceError> not_shared(std::string message) {
  return failure("share_refused", std::move(message));
}

bool is_visible(char32_t character) {
  constexpr char32_t BRAILLE_BLANK = 0x2800;
  const auto code = static_cast<UChar32>(character);
  return u_isgraph(code) && !u_hasBinaryProperty(code, UCHAR_DEFAULT_IGNORABLE_CODE_POINT) &&
         character != BRAILLE_BLANK;
}

// Whoever wrote the link must not write lines of the dialog, nor push a part of one to where a line seems to
// begin.
std::string on_one_line(std::string_view text) {
  std::string line;
  for (std::size_t at = 0; at < text.size();) {
    const char32_t character = next_character(text, at).value_or(U' ');
    if (is_visible(character))
      append_character(line, character);
    else if (!line.empty() && !line.ends_with(' '))
      line += ' ';
  }
  return line;
}

// A long list is cut short in the dialog, but not by what reaches furthest: a pattern is shorter than all
// that it covers.
std::string broadest_first(std::vector<std::string> origins) {
  std::ranges::stable_sort(origins, {}, [](const std::string& origin) {
    return origin.contains('*') ? origin.size() : std::string::npos;
  });
  return fmt::format("{}", fmt::join(origins, ", "));
}

// As the link spells it, it could begin with any address and any words: the host is what follows an "@".
std::string endpoint_as_dialled(const Invitation& invitation) {
  return session_endpoint(invitation.host, invitation.port, invitation.request.request_id);
}

ConfirmationRequest consent_question(const Invitation& invitation) {
  const ShareRequestV1& request = invitation.request;
  return {.id = new_uuid(),
          .title = "Chấp nhận chia sẻ USB Token?",
          .website = broadest_first(request.origins),
          .content =
              fmt::format("Máy: {}\nOrigin: {}\nEndpoint: {}\nKhóa xác thực: {}",
                          on_one_line(request.requester_name), fmt::join(request.origins, ", "),
                          endpoint_as_dialled(invitation), approval_key_fingerprint(invitation.approval_key)),
          .grant_notes = {fmt::format("Thời gian: {} phút", request.duration_seconds / 60),
                          fmt::format("Số lượt ký: {}", request.max_signatures), std::string(CONSENT_NOTE)},
          .grants_access = true,
          .kind = ConfirmationKind::remote_pairing};
}

Task<Result<>> obtain_share_consent(SigningService& service, const Invitation& invitation,
                                    CancellationSignal& browser_gone) {
  const auto answer = co_await await_local_confirmation(consent_question(invitation), service, browser_gone);
  if (!answer && answer.error().code == "signing_timeout")
    co_return not_shared("xác nhận ghép nối đã hết thời gian");
  if (!answer) co_return not_shared("không mở được cửa sổ xác nhận ghép nối");
  if (!answer->approved) co_return not_shared("người giữ token đã từ chối yêu cầu");
  co_return Result<>{};
}

ConfirmationRequest pin_question(SigningService& service, const TokenCertificateEntry& token,
                                 std::size_t number, std::size_t total) {
  return {.id = new_uuid(),
          .title = "Xác thực PIN để chia sẻ từ xa",
          .token_label = token_label(service, token),
          .content = fmt::format("Token {} / {}. PIN được kiểm tra trực tiếp với USB Token và chỉ giữ trong "
                                 "RAM. Requester không nhận được PIN; ký local vẫn yêu cầu nhập lại mỗi lần.",
                                 number, total),
          .pin_required = true,
          .kind = ConfirmationKind::remote_pin_save};
}

Task<Result<PreparedShare>> prepare_share_pins(SigningService& service) {
  auto share = co_await offer_local_tokens(service);
  if (!share) co_return pass_on(share);
  std::vector<OfferedToken*> without_pin;
  for (OfferedToken& token : share->offered_tokens)
    if (!pin_prepared_for_token(service.tokens.pin_cache, token.entry)) without_pin.push_back(&token);

  CancellationSignal never;
  std::size_t number = 0;
  for (OfferedToken* token : without_pin) {
    auto question = pin_question(service, token->entry, ++number, without_pin.size());
    auto answer = co_await await_local_confirmation(std::move(question), service, never);
    if (!answer) co_return pass_on(answer);
    token->pin = take_confirmation_pin(std::move(*answer));
    if (!token->pin)
      co_return failure("remote_pin_setup_rejected", "người giữ token đã hủy nhập PIN cho phiên chia sẻ");

    auto verified = co_await service.backend->verify_pin(token->entry.token_id, token->pin->copy());
    if (!verified) co_return pass_on(verified);
  }
  co_return share;
}

using Decision = std::shared_ptr<OpenedLinks::Decision>;

void settle(OpenedLinks::Decision& decision, const Result<>& outcome) {
  decision.outcome = outcome;
  decision.settled.fire();
}

Task<> prepare_and_share(std::shared_ptr<RemoteSharingState> state, Invitation invitation, Decision decision,
                         OneShot<Result<>>::Sender page) {
  trust(co_await asio::this_coro::executor);  // the person has agreed
  auto prepared = co_await prepare_share_pins(*state->service);
  Result<> outcome;
  if (!prepared)
    outcome = not_shared(
        fmt::format("không chuẩn bị được PIN ({}): {}", prepared.error().code, prepared.error().message));
  else if (invitation.request.invite_expires_at < now(*state))
    outcome = not_shared("link ghép nối đã hết hạn trước khi được chấp nhận");

  settle(*decision, outcome);
  if (!outcome) decision = nullptr;  // before the page shows it, and is opened again
  // With the page gone, only the window can tell the person that a PIN was wrong.
  if (!page.send(outcome) && !outcome)
    state->board.push_remote_share_event(share_event::Ended{outcome.error().message});
  if (!outcome) co_return;
  std::string closing_text = co_await run_holder_session(*state, invitation, std::move(*prepared));
  decision = nullptr;
  state->board.push_remote_share_event(share_event::Ended{std::move(closing_text)});
}

Task<Result<>> ask_and_start_share(std::shared_ptr<RemoteSharingState> state, Invitation invitation,
                                   Decision decision, CancellationSignal& browser_gone) {
  auto consent = co_await obtain_share_consent(*state->service, invitation, browser_gone);
  if (!consent && !browser_gone.fired()) settle(*decision, consent);
  if (!consent) co_return pass_on(consent);

  auto [page, outcome] = OneShot<Result<>>::make();
  state->tasks.start(runtime_of(co_await asio::this_coro::executor),
                     prepare_and_share(state, std::move(invitation), std::move(decision), std::move(page)));
  co_await first_of(browser_gone, outcome.settled());
  co_return outcome.take().value_or(not_shared("dịch vụ ký cục bộ không còn hoạt động"));
}

}  // namespace

Task<Result<>> confirm_and_start_share(std::shared_ptr<RemoteSharingState> state, Invitation invitation,
                                       CancellationSignal& browser_gone) {
  while (true) {
    auto [decision, is_first] = state->opened_links.open(invitation.request_hash);
    if (is_first && state->used_links.contain(invitation.request_hash, now(*state)))
      co_return not_shared("link ghép nối này đã được dùng; hãy xin một link mới");
    if (is_first)
      co_return co_await ask_and_start_share(std::move(state), std::move(invitation), std::move(decision),
                                             browser_gone);
    const bool is_settled = co_await first_of(browser_gone, decision->settled) == 1;
    if (!is_settled) co_return not_shared("dịch vụ ký cục bộ không còn hoạt động");
    if (decision->outcome) co_return *decision->outcome;
  }
}

}  // namespace vezuz_izev::remote
