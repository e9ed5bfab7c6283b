#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// A request is a function's number, a callback and a list of texts. Arguments that change nothing are checked
// as the plug-in checks them, and then forgotten.
namespace vezuz_izev::vnpt {

struct Acknowledge {};  // a setting of the plug-in that means nothing here
struct Version {};
struct SystemInfo {};
struct TokenReady {};
struct FileContent {};
struct CertificateList {};

struct CertificateObject {
  std::string serial;  // blank: any
};

struct HashSignature {
  std::string digest;
};

struct PdfSignature {
  std::string pdf_base64;
  bool is_multi = false;  // signs one document all the same, but insists on options
  bool has_options = false;
};

// Types are trimmed and in lower case.
struct ListItem {
  std::string data;
  std::string type;  // none in a batch
};

struct ListSignature {
  std::vector<ListItem> items;
  std::string serial;
  std::string batch_type;    // of all items; a copy for each could take all memory
  bool is_advanced = false;  // a page's "advanced" list, in place of a "batch"
  bool pkcs11_requested = false;
};

struct UnsupportedFunction {
  std::uint32_t id;
};

using Command =
    std::variant<Acknowledge, Version, SystemInfo, TokenReady, FileContent, CertificateList,
                 CertificateObject, HashSignature, PdfSignature, ListSignature, UnsupportedFunction>;

struct Request {
  Command command;
  std::string callback;
};

// Nothing when the envelope or an argument is unusable. The page is never told why.
std::optional<Request> parse_vnpt_request(std::string_view text);

}  // namespace vezuz_izev::vnpt
