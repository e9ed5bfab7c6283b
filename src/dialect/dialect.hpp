#pragma once

// What the imitated plug-ins share, in the order in which a page meets it.

#include "dialect/guards.hpp"   // who may connect: the Origin header, and the refusals that several use
#include "dialect/session.hpp"  // the session loop, and what a dialect tells it

#include "dialect/certificate_facts.hpp"  // what plug-ins say about a certificate
#include "dialect/item_signing.hpp"       // a list that is signed item by item
#include "dialect/local_files.hpp"        // a file that the person chooses, or a page names
#include "dialect/signed_digest.hpp"      // what the token has answered, before it goes into a document
