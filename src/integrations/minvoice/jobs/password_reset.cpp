#include "integrations/minvoice/jobs/password_reset.hpp"

#include "foundation/text.hpp"
#include "integrations/minvoice/jobs/diagnostics/redaction.hpp"
#include "integrations/minvoice/jobs/requests.hpp"
#include "integrations/minvoice/log.hpp"
#include "signing/signing.hpp"

namespace vezuz_izev::minvoice {
namespace {

constexpr std::string_view RESET_PASSWORD = "ResetPassByTokenAPI";

struct Account {
  std::string tax_code;
  std::string name;
};

std::string command_name(const HubCall& call) {
  if (!call.names_our_method) return addressed_name(call);
  const JsonArray& arguments = call.invocation.arguments;
  if (arguments.empty() || !arguments.front().text()) return "";
  return std::string(call.invocation.message.text(arguments.front()).view());
}

Result<Account> read_account(const HubInvocation& invocation) {
  if (invocation.arguments.size() < 2) return failure("invalid_request", "D-Erazado payload is missing");
  const auto payload = decode_payload(invocation.message, invocation.arguments[1]);
  if (!payload) return failure("invalid_request", "D-Erazado payload is invalid");
  if (!payload->mst || trim(*payload->mst).empty()) return failure("invalid_request", "MST is required");
  const std::string username = payload->username.value_or("");
  return Account{*payload->mst, username.empty() ? payload->account.value_or("") : username};
}

// Not escaped: the service builds the same text in the same way to check the signature.
std::string signed_text(const Account& account) {
  return fmt::format("<Data><MST>{}</MST><Account>{}</Account><Signatures></Signatures></Data>",
                     account.tax_code, account.name);
}

Task<Result<std::string>> sign_account(Account account, Caller caller) {
  const auto signature =
      co_await sign_legacy_sha1_digest(std::move(caller), sha1(as_bytes(signed_text(account))));
  if (!signature) co_return pass_on(signature);
  co_return write_indented_json(JsonObject{
      {"certSerial", signature->certificate.serial}, {"ok", true}, {"sign", signature->signature_base64}});
}

std::string error_reply(std::string_view message) {
  return write_indented_json(JsonObject{{"error", message}});
}

}  // namespace

Task<HubAnswer> dispatch_legacy_command(std::shared_ptr<SigningService> service,
                                        std::shared_ptr<CommandsAtWork> at_work, const HubCall& call) {
  const std::string name = command_name(call);
  if (name != RESET_PASSWORD) {
    log_line("D-Erazado legacy command is not supported: {}", name);
    co_return error_reply("D-Erazado command is not supported: " + name);
  }
  const auto account = read_account(call.invocation);
  if (!account) {
    log_line("D-Erazado legacy request rejected: code={} message={}", account.error().code,
             account.error().message);
    co_return error_reply(account.error().message);
  }

  Caller caller{.service = std::move(service),
                .origin = call.origin,
                .client_request_id = build_client_request_id("minvoice", call),
                .description = fmt::format("D-Erazado {} · MST {} · tài khoản {}", name, account->tax_code,
                                           account->name),
                .cancellation = call.cancellation};
  call.person_is_here();
  const auto reply = co_await at_work->answer({name, account->tax_code, account->name}, std::move(caller),
                                              std::bind_front(sign_account, *account));
  if (reply) co_return *reply;
  log_line("D-Erazado legacy signing failed: origin={} code={} message={}", call.origin, reply.error().code,
           redact_error_message(reply.error().message));
  co_return HubAnswer(error_reply(reply.error().message), is_called_off(reply.error()));
}

}  // namespace vezuz_izev::minvoice
