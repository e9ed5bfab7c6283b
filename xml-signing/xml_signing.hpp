#pragma once

// One way to sign XML, in three moves. A dialect is its habits, its rule for the places, its templates and
// its error words. All of it blocks for as long as the document is large: run it on the blocking pool.
//
// 1. Copy the document by the dialect's habits, and mark the places (copier.hpp).
//
//      XmlCopier copier(xml, HABITS);
//      while (copier.next_tag()) {
//        if (copier.opens() && copier.attribute("Id") == id) copier.mark_reference();
//        if (copier.closes() && copier.path_ends_with({"DSCKS", "NBan"})) copier.mark_signature();
//      }
//      auto copy = copier.finish();
//      if (!copy) return failure("invalid_xml", describe_xml_fault(copy.error(), WORDS));
//
// 2. Digest everything where it will stand (copy.hpp), in texts made of the usual pieces (signature.hpp).
//
//      const std::string start_tag = signature_start_tag();
//      auto element = copy->digest_reference(DigestKind::sha1);
//      auto time = copy->digest_part(DigestKind::sha1, start_tag, object);
//      const std::string content = signed_info_content(DigestKind::sha1, {...});
//      const std::string signed_info = "<SignedInfo>" + content + "</SignedInfo>";
//      auto to_sign = copy->digest_part(DigestKind::sha1, start_tag, signed_info);
//
// 3. Finish with what the token has answered.
//
//      const std::string element = signature_element({start_tag, signed_info, value, key, object});
//      return std::move(*copy).with_signature(element);
//
// tests/xml-signing/signing_test.cpp goes through all three.

#include "xml-signing/copier.hpp"
#include "xml-signing/copy.hpp"
#include "xml-signing/screening.hpp"
#include "xml-signing/signature.hpp"
