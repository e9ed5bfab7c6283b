#pragma once

#include "foundation/result.hpp"

namespace vezuz_izev {

// Tells p11-kit, for this user, where our PKCS#11 module lies, so that browsers and document signers find it.
// Does nothing where no module is installed or where the entry is right already.
Result<> register_pkcs11_module();

}  // namespace vezuz_izev
