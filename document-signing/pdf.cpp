#include "document-signing/pdf.hpp"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>

#include "document-signing/cms.hpp"
#include "document-signing/signature_field.hpp"
#include "foundation/encoding.hpp"
#include "foundation/running_digest.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {
namespace {

constexpr std::size_t SMALLEST_RESERVE = 64, LARGEST_RESERVE = 16'777'216;

// Room for the three offsets that are known last.
constexpr std::size_t BYTE_RANGE_SIZE = 70;

bool is_printable(std::string_view text) {
  return is_utf8(text) && std::ranges::none_of(text, [](char c) { return (c >= 0 && c < ' ') || c == 0x7F; });
}

std::optional<ServiceError> refuse_options(const PdfSignatureOptions& options) {
  if (options.field_name.empty() || !is_printable(options.field_name))
    return service_error("invalid_pdf", "signature field name must be a non-empty printable text");
  if (options.contents_reserve < SMALLEST_RESERVE || options.contents_reserve > LARGEST_RESERVE)
    return service_error("invalid_pdf", fmt::format("signature contents must reserve {} to {} bytes",
                                                    SMALLEST_RESERVE, LARGEST_RESERVE));
  return std::nullopt;
}

struct SignatureDictionary {
  std::string text;
  std::size_t byte_range;  // offsets within the text
  std::size_t contents;
};

SignatureDictionary signature_dictionary(const PdfSignatureOptions& options) {
  SignatureDictionary dictionary;
  std::string& text = dictionary.text;
  text = "<</Type /Sig\n/Filter /Adobe.PPKLite\n/SubFilter ";
  text += options.pkcs7_detached ? "/adbe.pkcs7.detached" : "/ETSI.CAdES.detached";
  text += "\n/ByteRange ";
  dictionary.byte_range = text.size();
  text.append(BYTE_RANGE_SIZE, ' ');
  text += "\n/Contents ";
  dictionary.contents = text.size();
  text += '<' + std::string(2 * options.contents_reserve, '0') + '>';
  text += "\n/M " + pdf_text_string(format_utc(options.signing_time, "D:%Y%m%d%H%M%S+00'00'"));
  text += "\n/Name " + pdf_text_string(options.signer_name);
  text += "\n/Reason " + pdf_text_string(options.reason);
  if (options.location) text += "\n/Location " + pdf_text_string(*options.location);
  text += ">>";
  return dictionary;
}

Sha256 signed_digest(ByteView document, std::size_t contents_offset, std::size_t contents_length) {
  RunningSha256 digest;
  digest.add(document.first(contents_offset));
  digest.add(document.subspan(contents_offset + contents_length));
  return digest.finish();
}

// Where the signature's own digits stand, when it leaves out nothing else.
std::optional<std::size_t> only_gap(const PdfDictionary& signature, std::string_view document) {
  const std::string_view contents = signature["/Contents"];
  std::string_view range = pdf_array_items(signature["/ByteRange"]);
  const auto next = [&] { return static_cast<std::size_t>(pdf_integer(take_pdf_value(range)).value_or(-1)); };
  const std::size_t start = next(), gap = next(), after = next(), rest = next();
  const bool is_whole = start == 0 && gap < document.size() && document.data() + gap == contents.data() &&
                        after == gap + contents.size() && rest == document.size() - after;
  return is_whole ? std::optional(gap) : std::nullopt;
}

}  // namespace

Result<PreparedPdf> prepare_pdf_signature(Bytes pdf, const PdfSignatureOptions& caller_options) {
  if (auto refusal = refuse_options(caller_options)) return std::unexpected(*refusal);
  PdfSignatureOptions options = caller_options;
  std::ranges::replace(options.field_name, '.', '_');  // "." separates the levels of a form

  auto document = PdfDocument::read(as_text(pdf), options.field_name);
  if (!document) return pass_on(document);
  if (document->form.forbids_changes)
    return failure("invalid_pdf", "PDF is certified or locked against further signatures");
  const auto field = SignatureField::choose(*document, options);
  if (!field) return pass_on(field);

  PdfUpdate update(document->file, pdf.size());
  const SignatureDictionary dictionary = signature_dictionary(options);
  const std::uint32_t signature = update.new_number();
  const std::size_t start = update.write(signature, dictionary.text);
  field->write(update, *document, signature, options);
  auto finished = update.finish();
  if (!finished) return pass_on(finished);
  std::string& appended = *finished;

  const std::size_t contents = start + dictionary.contents;
  const std::size_t contents_length = 2 * options.contents_reserve + 2;
  const std::size_t after_contents = contents + contents_length;
  const std::string byte_range =
      fmt::format("[0 {} {} {}]", contents, after_contents, pdf.size() + appended.size() - after_contents);
  appended.replace(start + dictionary.byte_range - pdf.size(), byte_range.size(), byte_range);

  // One copy of a large document, not the doubling of a growing one.
  pdf.reserve(pdf.size() + appended.size());
  append_bytes(pdf, as_bytes(appended));
  return PreparedPdf{.document = std::move(pdf),
                     .field_name = field->name,
                     .page_number = static_cast<std::uint32_t>(field->page + 1),
                     .signing_time = options.signing_time,
                     .pkcs7_detached = options.pkcs7_detached,
                     .contents_offset = contents,
                     .contents_length = contents_length};
}

Result<> sign_prepared_pdf(PreparedPdf& pdf, const Certificate& signer, const SignDigest& sign,
                           const TimestampAuthority* timestamps) {
  // PAdES takes the time from the document or from a timestamp, and wants the certificate's hash signed.
  const CmsOptions profile = pdf.pkcs7_detached ? CmsOptions{.signing_time = pdf.signing_time}
                                                : CmsOptions{.names_certificate_hash = true};
  const CmsSignedData cms = CmsSignedData::detached(
      signer, signed_digest(pdf.document, pdf.contents_offset, pdf.contents_length), profile);
  const Result<Bytes> signature = sign(cms.digest_to_sign());
  if (!signature) return pass_on(signature);
  if (!signer.verifies(DigestKind::sha256, cms.digest_to_sign(), *signature))
    return failure("document_signing_failed", "the token's signature does not match the certificate");

  Result<Bytes> timestamp = Bytes();
  if (timestamps != nullptr) timestamp = request_timestamp(*timestamps, *signature);
  if (!timestamp) return pass_on(timestamp);

  const Bytes structure = cms.build(*signature, *timestamp);
  const std::size_t reserve = (pdf.contents_length - 2) / 2;
  if (structure.size() > reserve)
    return failure(
        "document_signing_failed",
        fmt::format("the signature needs {} bytes, but the document reserves {}", structure.size(), reserve));
  std::ranges::copy(hex_upper(structure),
                    pdf.document.begin() + static_cast<std::ptrdiff_t>(pdf.contents_offset + 1));
  return {};
}

bool pdf_is_signed_by(const Certificate& signer, ByteView pdf, std::size_t original_size) {
  const std::string_view text = as_text(pdf);
  auto file = PdfFile::open(text);
  if (!file) return false;
  const PdfForm form = PdfForm::read(*file, file->dictionary(file->trailer()["/Root"]), "");
  for (const std::string_view value : form.signatures) {
    const PdfDictionary signature = file->dictionary(value);
    const auto gap = only_gap(signature, text);
    if (!gap || *gap < original_size) continue;
    const std::string_view contents = signature["/Contents"];
    const auto structure = decode_hex(contents.substr(1, contents.size() - 2));
    return structure && cms_is_signed_by(signer, *structure, signed_digest(pdf, *gap, contents.size()));
  }
  return false;
}

}  // namespace vezuz_izev
