#include "integrations/vnpt/session.hpp"

#include <fmt/format.h>
#include <sys/utsname.h>

#include "foundation/encoding.hpp"
#include "foundation/json.hpp"
#include "foundation/text.hpp"
#include "integrations/vnpt/certificates.hpp"
#include "integrations/vnpt/replies.hpp"
#include "integrations/vnpt/signatures.hpp"
#include "signing/permissions.hpp"

// Each command gives the text of its reply, or an error that is answered in the plug-in's numbers.
namespace vezuz_izev::vnpt {
namespace {

Task<Result<std::string>> carry_out(PageSession&, Acknowledge) {
  co_return "1";
}

Task<Result<std::string>> carry_out(PageSession&, Version) {
  co_return "1.0.2.7";
}

Task<Result<std::string>> carry_out(PageSession&, SystemInfo) {
  utsname system{};
  ::uname(&system);
  co_return write_json(
      JsonObject{{"arch", "x86_64"}, {"hostname", valid_utf8(system.nodename)}, {"os", "linux"}});
}

Task<Result<std::string>> carry_out(PageSession&, UnsupportedFunction function) {
  co_return failure("unsupported", fmt::format("VNPT functionID {} is not supported yet", function.id));
}

// Whatever goes wrong with the file itself gives the empty text.
Task<Result<std::string>> carry_out(PageSession& page, FileContent) {
  auto paired =
      co_await page.exclusively(confirm_website_pairing(page.service(), page.origin(), page.cancellation()));
  if (!paired) co_return pass_on(paired);
  const auto chosen = co_await page.keeping_frames(
      choose_local_file(page.service(), FileChooserMode::any_file, page.cancellation()));
  if (!chosen || !*chosen) co_return "";
  co_return co_await run_blocking([path = **chosen] {
    const auto content = read_regular_file(path);
    return content ? base64(as_bytes(*content)) : "";
  });
}

}  // namespace

Task<Reply> answer(PageSession& page, std::string text) {
  auto request = co_await run_blocking([text = std::move(text)] { return parse_vnpt_request(text); });
  if (!request) co_return std::nullopt;
  auto reply = co_await std::visit([&](auto& command) { return carry_out(page, std::move(command)); },
                                   request->command);
  if (!reply) reply = vnpt_reply(pass_on(reply));
  co_return std::move(*reply) + '*' + request->callback;
}

}  // namespace vezuz_izev::vnpt
