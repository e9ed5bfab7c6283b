#include "xml-signing/copy.hpp"

#include <fmt/format.h>

#include "foundation/running_digest.hpp"
#include "foundation/text.hpp"
#include "xml-signing/verifier_checks.hpp"

namespace vezuz_izev {
namespace {

// The canonical form is hashed as it comes, and never held whole.
template <class Digest>
XmlResult<Bytes> hash_canonical(std::string_view document, std::optional<std::size_t> element) {
  RunningDigest<Digest> digest;
  auto written =
      write_canonical_xml(document, element, [&](std::string_view piece) { digest.add(as_bytes(piece)); });
  if (!written) return pass_on(written);
  return copy_bytes(digest.finish());
}

XmlResult<Bytes> digest_canonical(DigestKind kind, std::string_view document,
                                  std::optional<std::size_t> element) {
  return kind == DigestKind::sha1 ? hash_canonical<Sha1>(document, element)
                                  : hash_canonical<Sha256>(document, element);
}

// A signer's name is seldom ASCII. References have the same canonical form as the letters, so no digest
// changes.
std::string with_character_references(std::string_view signature) {
  const std::string valid = valid_utf8(signature);
  std::string ascii;
  for (std::size_t at = 0; at < valid.size();) {
    const std::uint32_t character = *next_character(valid, at);
    if (character < 0x80)
      ascii += static_cast<char>(character);
    else
      ascii += fmt::format("&#x{:X};", character);
  }
  return ascii;
}

}  // namespace

std::string_view XmlCopy::reference_text() const {
  if (reference_end_ == NOWHERE) return {};
  return std::string_view(text_).substr(reference_begin_, reference_end_ - reference_begin_);
}

bool XmlCopy::reference_holds_signature() const {
  return reference_begin_ < signature_offset_ && signature_offset_ < reference_end_;
}

XmlResult<Bytes> XmlCopy::digest_document(DigestKind kind) const {
  return digest_canonical(kind, text_, std::nullopt);
}

XmlResult<Bytes> XmlCopy::digest_reference(DigestKind kind) const {
  return digest_canonical(kind, text_, reference_begin_);
}

// An element's canonical form depends on nothing outside it but its ancestors' start tags.
XmlResult<std::string> XmlCopy::canonical_part(std::string_view start_tags, std::string_view part) const {
  std::string placed = open_at_signature_;
  placed.append(start_tags).append(part);
  return canonical_xml_element(placed, placed.size() - part.size());
}

XmlResult<Bytes> XmlCopy::digest_part(DigestKind kind, std::string_view start_tags,
                                      std::string_view part) const {
  auto canonical = canonical_part(start_tags, part);
  if (!canonical) return pass_on(canonical);
  const ByteView bytes = as_bytes(*canonical);
  return kind == DigestKind::sha1 ? copy_bytes(sha1(bytes)) : copy_bytes(sha256(bytes));
}

std::string XmlCopy::with_signature(std::string_view signature) && {
  if (xml_signing::must_stay_ascii(text_))
    return std::move(text_.insert(signature_offset_, with_character_references(signature)));
  return std::move(text_.insert(signature_offset_, signature));
}

}  // namespace vezuz_izev
