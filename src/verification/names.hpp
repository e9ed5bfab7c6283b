#pragma once

#include "foundation/crypto.hpp"

// Distinguished names, given in DER: when two are the same, and how a verification writes them.
namespace vezuz_izev::verification {

// Equal for names that match: the kind of string, the case of ASCII letters, extra spaces and the order
// inside a relative name make no difference. Short, since a search compares thousands and a name may be huge.
using NameKey = Sha256;
NameKey name_key(ByteView name);

// These two take the names of a certificate that has been read.
std::string summary_name(ByteView name);  // "C=VN, O=A + OU=B, CN=C"
std::string path_name(ByteView name);     // "CN=C,O=A+OU=B,C=VN"

}  // namespace vezuz_izev::verification
