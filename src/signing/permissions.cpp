#include "signing/permissions.hpp"

#include "foundation/encoding.hpp"

namespace vezuz_izev {

Result<ApprovalScope> missing_permissions(SignerStore& store, const std::string& origin,
                                          const std::string& token_id) {
  auto paired = store.website_is_paired(origin);
  if (!paired) return pass_on(paired);
  auto allowed = store.token_is_allowed_for_website(origin, token_id);
  if (!allowed) return pass_on(allowed);
  return ApprovalScope{.pair_website = !*paired, .allow_token = !*allowed};
}

std::vector<std::string> approval_scope_notes(ApprovalScope scope) {
  std::vector<std::string> notes;
  if (scope.pair_website) notes.emplace_back("Phê duyệt này sẽ ghép nối website với ứng dụng ký số.");
  if (scope.allow_token)
    notes.emplace_back(
        "Phê duyệt này cho phép website dùng token trong tương lai; mỗi chữ ký vẫn phải nhập PIN.");
  return notes;
}

std::optional<std::string> join_description_and_notes(std::optional<std::string> description,
                                                      std::string notes) {
  if (notes.empty()) return description && !description->empty() ? std::move(description) : std::nullopt;
  return description ? *description + "\n\n" + notes : notes;
}

Task<Result<std::string>> confirm_website_pairing(SigningService& service, std::string origin,
                                                  CancellationSignal& cancellation) {
  auto canonical = validate_origin(origin);
  if (!canonical) co_return canonical;
  auto paired = service.store->website_is_paired(*canonical);
  if (!paired) co_return pass_on(paired);
  const auto executor = co_await asio::this_coro::executor;
  if (*paired) {
    trust(executor);
    co_return canonical;
  }

  ConfirmationRequest question{.id = new_uuid(),
                               .title = "Cho phép website kết nối?",
                               .website = *canonical,
                               .content = "Website sẽ được phép gửi yêu cầu xác nhận ký tới ứng dụng này.",
                               .grants_access = true};
  auto answer = co_await await_local_confirmation(std::move(question), service, cancellation);
  if (!answer) co_return pass_on(answer);
  if (cancellation.fired()) co_return std::unexpected(website_disconnected_error());
  if (!answer->approved) co_return failure("website_not_paired", "local operator rejected this website");

  auto recorded = service.store->record_website_pairing(*canonical);
  if (!recorded) co_return pass_on(recorded);
  trust(executor);
  co_return canonical;
}

}  // namespace vezuz_izev
