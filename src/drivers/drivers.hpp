#pragma once

// Token families behind one interface, and the live inventory of what is plugged in.

#include "drivers/backend.hpp"  // what the signing service asks of tokens
#include "drivers/records.hpp"  // tokens, certificates and signatures, as everybody above speaks of them

#include "drivers/driver_adapter.hpp"  // answers it, with the token that holds the certificate
#include "drivers/token_driver.hpp"    // the families, registered once at start-up

#include "drivers/token_inventory.hpp"  // the tokens that are plugged in now
#include "drivers/token_monitor.hpp"    // the threads that keep that list current

#include "drivers/tax_code.hpp"  // who a certificate belongs to, for the tax authority
