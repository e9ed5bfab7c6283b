#pragma once

#include "integrations/efy_com_vn/certificates.hpp"

namespace vezuz_izev::efy_com_vn {

std::string efy_error_reply(std::string_view service, std::string_view message);

std::string efy_certificate_reply(const EfyCertificateInfo& info);

enum class CertificateInReply { no, yes };
std::string efy_sign_reply(const Filing& filing, ByteView signed_document, const EfyCertificateInfo& info,
                           CertificateInReply certificate);

}  // namespace vezuz_izev::efy_com_vn
