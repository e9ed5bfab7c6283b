#pragma once

#include "remote/wire/messages.hpp"
#include "signing/caller.hpp"

// A signature for a requester, recorded like one for a website. Nobody is asked here: the PIN is the one that
// was kept. Sequence, request identifier and quota of the results are the session's to fill in.
namespace vezuz_izev::remote {

// `caller.preferred_token_id` names the token, and the origin is canonical.
Task<Result<DigestResult>> sign_digest_for_requester(Caller caller, Sha256 digest);

// Of `job`: the document, its name and how its signature looks.
Task<Result<PdfResult>> sign_pdf_for_requester(Caller caller, PdfSignJob job);

}  // namespace vezuz_izev::remote
