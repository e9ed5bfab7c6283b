#pragma once

// The ground floor, in the order in which a caller meets it. Include what you use; this page is the index.

#include "foundation/bytes.hpp"   // Bytes and views of them
#include "foundation/result.hpp"  // errors as values: Result<T>, ServiceError
#include "foundation/secret.hpp"  // PINs and keys that are wiped
#include "foundation/text.hpp"    // Unicode: white space, case, length

#include "foundation/encoding.hpp"  // Base64, hexadecimal, UUIDs
#include "foundation/time.hpp"      // clocks and RFC 3339
#include "foundation/url.hpp"       // URLs and origins as browsers read them

#include "foundation/json.hpp"          // JSON values, read and written
#include "foundation/json_members.hpp"  // records that are written as well as read
#include "foundation/json_record.hpp"   // records from JSON values, with their faults in words
#include "foundation/secret_json.hpp"   // JSON that holds a password
#include "foundation/xml.hpp"           // XML events, namespaces and the canonical form

#include "foundation/certificate.hpp"         // X.509 certificates
#include "foundation/crypto.hpp"              // digests, ciphers, chance
#include "foundation/der.hpp"                 // ASN.1 values, read and written
#include "foundation/distinguished_name.hpp"  // names in certificates, written as each dialect wants them
#include "foundation/rsa_key.hpp"             // which RSA keys are sound enough to check with
#include "foundation/running_digest.hpp"      // the digest of what is never in memory whole

#include "foundation/descriptor.hpp"        // the owner of a file descriptor
#include "foundation/files.hpp"             // small files, replaced whole
#include "foundation/owned.hpp"             // the owner of what a C library has made
#include "foundation/user_directories.hpp"  // where a user's files belong
#include "foundation/wanted_work.hpp"       // whether anybody still waits for what a thread does
