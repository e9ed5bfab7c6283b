#pragma once

#include <map>
#include <string>
#include <string_view>

#include "foundation/bytes.hpp"
#include "foundation/certificate.hpp"
#include "foundation/xml.hpp"

namespace vezuz_izev {

// A document that waits for its signature. Digests are those of Canonical XML 1.0 without comments, taken as
// a verifier takes them: with the namespaces and xml: attributes in force at that place. The copy has no
// signature yet, so they are also what the enveloped-signature transform gives.
class XmlCopy {
 public:
  const std::string& text() const { return text_; }

  // The marked element from its start tag to its end tag; empty when none was marked.
  std::string_view reference_text() const;

  // Then a reference to it verifies only with the enveloped-signature transform.
  bool reference_holds_signature() const;

  // Prefix to URI where the signature will stand; the default namespace under the empty prefix.
  const std::map<std::string, std::string, std::less<>>& namespaces_at_signature() const {
    return namespaces_;
  }

  XmlResult<Bytes> digest_document(DigestKind kind) const;
  XmlResult<Bytes> digest_reference(DigestKind kind) const;

  // One element of the signature, such as SignedInfo or Object, as it will be written. `start_tags` are those
  // that will be open around it, from the signature's own on. The document is not read again for this.
  XmlResult<std::string> canonical_part(std::string_view start_tags, std::string_view part) const;
  XmlResult<Bytes> digest_part(DigestKind kind, std::string_view start_tags, std::string_view part) const;

  // The signed document. The place must have been marked.
  std::string with_signature(std::string_view signature) &&;

 private:
  friend class XmlCopier;
  static constexpr std::size_t NOWHERE = std::string::npos;

  std::string text_;
  std::size_t reference_begin_ = NOWHERE;
  std::size_t reference_end_ = NOWHERE;
  std::size_t signature_offset_ = NOWHERE;
  std::string open_at_signature_;  // the start tags of the signature's ancestors
  std::map<std::string, std::string, std::less<>> namespaces_;
};

}  // namespace vezuz_izev
