#include "integrations/dvc/upload.hpp"

#include <fmt/format.h>

#include <algorithm>

#include "dialect/local_files.hpp"
#include "foundation/text.hpp"
#include "integrations/dvc/replies.hpp"
#include "net/client.hpp"

namespace vezuz_izev::dvc {
namespace {

constexpr unsigned ACCEPTING_STATUSES[] = {200, 201, 204};  // not 202, which promises nothing

// The text of the first element of a name that has any, its children's included.
class FirstText {
 public:
  explicit FirstText(std::string_view local_name) : local_name_(local_name) {}

  void see(const XmlEvent& event, std::size_t depth) {
    using enum XmlEvent::Kind;
    if (found_) return;
    if (depth_ == 0) {
      if (event.kind == start_tag && xml_local_name(event.name) == local_name_) depth_ = depth;
    } else if (event.kind == text || event.kind == cdata || event.kind == reference) {
      collected_ += event.text();
    } else if (event.kind == end_tag && depth == depth_) {
      if (!trim(collected_).empty()) found_ = trim(collected_);
      collected_.clear();
      depth_ = 0;
    }
  }

  const std::optional<std::string>& found() const { return found_; }

 private:
  std::string_view local_name_;
  std::size_t depth_ = 0;  // of the element that is being read; 0 outside
  std::string collected_;
  std::optional<std::string> found_;
};

bool fits_in_header(std::string_view value) {
  return std::ranges::all_of(
      value, [](unsigned char byte) { return byte == '\t' || (byte >= ' ' && byte != 0x7F); });
}

// `number` counts from 1.
std::vector<FormPart> chunk_form(const UploadDeclaration& command, std::string_view content,
                                 std::size_t number, std::size_t count) {
  std::string name = std::filesystem::path(command.file).filename();
  std::vector<FormPart> form{{"todo", "upload"}, {"uploadedFileName", command.uploaded_name}};
  if (count > 1) {
    form.insert(form.end(), {{"chunkid", std::to_string(number)},
                             {"chunkamount", std::to_string(count)},
                             {"chunkbase", name},
                             {"chunkbasesize", std::to_string(content.size())}});
    name = fmt::format("{}.{}", name, number);
  }
  const std::string_view chunk = content.substr((number - 1) * command.chunk_size, command.chunk_size);
  form.push_back({"uploadfile", std::string(chunk), name, "application/octet-stream"});
  return form;
}

Task<Result<>> send_chunk(OutgoingRequest request) {
  const auto answer = co_await fetch(std::move(request));
  if (!answer) co_return failure("upload_failed", "the signed XML upload request failed");
  if (std::ranges::count(ACCEPTING_STATUSES, answer->status) == 0)
    co_return failure("upload_failed", "the signed XML upload returned HTTP " + answer->status_text());
  co_return Result<>();
}

struct SignedDeclaration {
  std::string content;
  std::string code;
};

Result<SignedDeclaration> read_declaration(const std::string& file) {
  auto content = read_regular_file(file);
  if (!content) return failure(content.error().code, "cannot read the locally signed XML file");
  auto code = read_declaration_code(*content);
  if (!code) return pass_on(code);
  return SignedDeclaration{std::move(*content), std::move(*code)};
}

}  // namespace

Result<std::string> read_declaration_code(std::string_view xml) {
  if (!is_utf8(xml)) return failure("invalid_xml", "the locally signed XML file must be UTF-8");
  FirstText declaration("maTKhai"), form("MSo");
  bool has_root = false;
  XmlReader reader(xml);
  while (const auto event = reader.next()) {
    has_root |= event->opens_element();
    declaration.see(*event, reader.path().size());
    form.see(*event, reader.path().size());
  }
  if (const auto& fault = reader.fault(); fault && (has_root || fault->kind != XmlFault::Kind::unfinished))
    return xml_failure(*fault);
  if (declaration.found()) return *declaration.found();
  if (form.found()) return *form.found();
  return failure("invalid_xml", "XML maTKhai/MSo document code was not found");
}

Task<Result<std::string>> upload_signed_declaration(UploadDeclaration command, UploadLimits limits) {
  const auto declaration = co_await run_blocking([file = command.file] { return read_declaration(file); });
  if (!declaration) co_return pass_on(declaration);
  const std::string_view content = declaration->content;
  if (!fits_in_header(command.cookie))
    co_return failure("invalid_cookie", "the supplied upload cookie is invalid");

  const OutgoingRequest post{
      .method = "POST",
      .url = command.url,
      .headers = {{"user-agent", "JFileUpload"}, {"cookie", command.cookie}},
      .connect_limit = limits.connect,
      .total_limit = NO_TIME_LIMIT,
      .progress_limit = limits.without_progress,
      .ignores_body = true,
  };
  // Rounded up without adding the chunk size, which may be as large as a number gets. The file is not empty.
  const std::size_t count = (content.size() - 1) / command.chunk_size + 1;
  for (std::size_t number = 1; number <= count; ++number) {
    OutgoingRequest request = post;
    request.form = chunk_form(command, content, number, count);
    if (auto sent = co_await send_chunk(std::move(request)); !sent) co_return pass_on(sent);
  }
  co_return tax_portal_pin_reply(declaration->code);
}

}  // namespace vezuz_izev::dvc
