#include "integrations/minvoice/jobs/dispatcher.hpp"

#include "foundation/text.hpp"
#include "integrations/minvoice/jobs/certificates.hpp"
#include "integrations/minvoice/jobs/documents.hpp"
#include "integrations/minvoice/jobs/invoices.hpp"
#include "integrations/minvoice/jobs/replies.hpp"
#include "integrations/minvoice/jobs/requests.hpp"
#include "integrations/minvoice/log.hpp"

namespace vezuz_izev::minvoice {
namespace {

constexpr std::string_view TOKEN_INFO = "TokenInfo";
constexpr std::string_view SIGN_INVOICES = "SignInvoices";
constexpr std::size_t LONGEST_COMMAND_NAME = 128;  // bytes
constexpr std::size_t MOST_INVOICES = 256;

bool is_canonical_id(std::string_view id) {
  return id.size() == 36 && parse_uuid(id);
}

bool ids_name_same_document(std::string_view left, std::string_view right) {
  const auto uuid = parse_uuid(left);
  return uuid && uuid == parse_uuid(right);
}

// A company's ten digits, and three more for a branch.
bool is_valid_tax_code(std::string_view code) {
  const auto is_digits = [](std::string_view text) { return std::ranges::all_of(text, is_ascii_digit); };
  const bool has_branch = code.size() == 14 && code[10] == '-' && is_digits(code.substr(11));
  return (code.size() == 10 || has_branch) && is_digits(code.substr(0, 10));
}

std::optional<std::string> trimmed_or_none(const std::optional<std::string>& text) {
  if (!text || trim(*text).empty()) return std::nullopt;
  return std::string(trim(*text));
}

// With its name and its tax code trimmed.
Result<CommandEnvelope> read_command(const HubInvocation& invocation) {
  if (invocation.arguments.empty()) return failure("invalid_request", "D-Erazado command is missing");
  auto envelope = decode_command_envelope(invocation.message, invocation.arguments.front());
  if (!envelope) return failure("invalid_request", "D-Erazado command envelope is invalid");

  PlugCommand& command = envelope->plug_command;
  command.command_name = std::string(trim(command.command_name));
  command.tax_code = trimmed_or_none(command.tax_code);
  if (command.command_name.empty() || command.command_name.size() > LONGEST_COMMAND_NAME)
    return failure("invalid_request", "D-Erazado command name is invalid");
  if (auto fits = check_browser_info_size(envelope->browser_info); !fits) return pass_on(fits);
  return std::move(*envelope);
}

// None only for an unknown command. The order of the checks decides what a page with two faults hears.
Result<std::vector<std::string>> document_ids(const PlugCommand& command,
                                              const DocumentKind* single_document) {
  std::vector<std::string> ids = command.invoice_ids;
  if (command.id && ids.empty())
    ids.push_back(*command.id);
  else if (command.id && single_document &&
           (ids.size() != 1 || !ids_name_same_document(ids.front(), *command.id)))
    return failure("invalid_invoice_id", "D-Erazado Id and InvoiceIdArray identify different documents");

  if (ids.empty() && (single_document || command.command_name == SIGN_INVOICES))
    return failure("invalid_invoice_count", "D-Erazado signing command requires a document ID");
  if (single_document && ids.size() != 1)
    return failure("invalid_invoice_count",
                   "this D-Erazado signing command requires exactly one document ID");
  if (ids.size() > MOST_INVOICES)
    return failure("invalid_invoice_count", "D-Erazado signing requires between 1 and 256 invoice IDs");
  if (!std::ranges::all_of(ids, is_canonical_id))
    return failure("invalid_invoice_id", "D-Erazado signing command contains an invalid invoice ID");
  return ids;
}

HubAnswer reply_to(const Result<std::string>& answer) {
  if (answer) return *answer;
  return {net_failure_reply(answer.error().message), is_called_off(answer.error())};
}

std::string rejection(const ServiceError& error) {
  log_line("D-Erazado request rejected: code={} message={}", error.code, error.message);
  return net_failure_reply(error.message);
}

std::string no_adapter_reply(const std::string& name) {
  log_line("D-Erazado command is not supported: {}", name);
  return net_failure_reply(
      "D-Erazado command has no implemented adapter and contains no InvoiceIdArray/Id: " + name,
      HubCode::no_adapter);
}

std::string no_safe_adapter_reply(const std::string& name) {
  log_line("D-Erazado command has invoice IDs but no safe adapter: {}", name);
  return net_failure_reply(
      "D-Erazado command contains invoice IDs, but no safe signing adapter is implemented: " + name);
}

}  // namespace

Task<HubAnswer> dispatch_minvoice_command(std::shared_ptr<SigningService> service,
                                          std::shared_ptr<CommandsAtWork> at_work, const HubCall& call) {
  if (!call.names_our_method) co_return no_adapter_reply(addressed_name(call));
  auto envelope = read_command(call.invocation);
  if (!envelope) co_return rejection(envelope.error());
  const PlugCommand& command = envelope->plug_command;
  const std::string& name = command.command_name;

  Caller caller{.service = std::move(service),
                .origin = call.origin,
                .client_request_id = build_client_request_id("minvoice-net", call),
                .cancellation = call.cancellation};
  if (name == TOKEN_INFO)  // two pages may be of two companies
    co_return reply_to(co_await at_work->answer({name, call.page}, std::move(caller), handle_token_info,
                                                CommandsAtWork::RepeatedBy::page));

  const DocumentKind* document = find_document_kind(name);
  auto ids = document_ids(command, document);
  if (!ids) co_return rejection(ids.error());
  if (ids->empty()) co_return no_adapter_reply(name);
  if (!document && name != SIGN_INVOICES) co_return no_safe_adapter_reply(name);
  if (document && document->is_for_buyer && !is_valid_tax_code(command.tax_code.value_or("")))
    co_return rejection({"invalid_tax_code", "StatementInvoiceBuyer requires a valid taxCode"});

  MinvoiceJobRequest job{.command_name = name,
                         .browser_info = std::move(envelope->browser_info),
                         .invoice_ids = std::move(*ids),
                         .serial_number = command.serial_number.value_or(""),
                         .tax_code = command.tax_code};
  call.person_is_here();
  std::vector<std::string> documents = job.invoice_ids;
  std::ranges::sort(documents);  // a list that was sorted anew orders the same
  const JsonArray all{name, documents, job.serial_number, job.tax_code};
  co_return reply_to(co_await at_work->answer(all, std::move(caller), [&](Caller every_page) {
    job.caller = std::move(every_page);
    return document ? run_minvoice_adapter(*document, std::move(job))
                    : run_minvoice_signing_job(std::move(job));
  }));
}

}  // namespace vezuz_izev::minvoice
