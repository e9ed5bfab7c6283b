#pragma once

// Signed PDF documents and CMS structures around a signature that is made elsewhere, on a token. Everything
// here blocks: asynchronous callers go through the blocking pool.
#include "document-signing/cms.hpp"
#include "document-signing/pdf.hpp"
#include "document-signing/timestamp.hpp"
