#pragma once

#include <cstdint>
#include <variant>

#include "integrations/dvc/documents.hpp"

namespace vezuz_izev::dvc {

struct CheckVersion {
  static constexpr std::string_view CODE = "CHECK_VERSION";
};

struct DescribeCertificate {
  static constexpr std::string_view CODE = "CER_002";
};

struct ChooseDeclaration {
  static constexpr std::string_view CODE = "CHOOSE_FILE";
};

// Only shown to the person; the time in the signature is this machine's.
struct StatedTime {
  std::string date;
  std::string zone;
};

struct SignRegistration {
  static constexpr std::string_view CODE = "NTDT_CER_001";

  NormalizedXml form;
  std::string serial;  // blank: any certificate
  std::string tax_code;
  StatedTime time;
};

struct SignDeclaration {
  static constexpr std::string_view CODE = "OFFLINE_XML_SIGN_002";

  std::string file;
  ElementPath data_path;
  ElementPath sign_path;
  std::string serial;                   // blank: any certificate
  std::optional<std::string> tax_code;  // when given, that of both the declaration and the certificate
  StatedTime time;
};

struct UploadDeclaration {
  static constexpr std::string_view CODE = "OFFLINE_XML_SIGN_003";

  std::string file;
  std::string uploaded_name;
  std::string cookie;  // name=value
  std::string url;
  std::uint64_t chunk_size = 0;
};

using TaxPortalCommand = std::variant<CheckVersion, DescribeCertificate, ChooseDeclaration, SignRegistration,
                                      SignDeclaration, UploadDeclaration>;

struct TaxPortalFailure {
  std::string code;  // the reply's: the command's name, or empty
  std::string message;
};

// The first check that fails is the one that the page hears of. Blocks while a form is read.
std::expected<TaxPortalCommand, TaxPortalFailure> read_tax_portal_request(std::string_view text);

}  // namespace vezuz_izev::dvc
