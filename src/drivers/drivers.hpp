#pragma once

// Token families behind one interface, and the live inventory of what is plugged in.
#include "drivers/backend.hpp"
#include "drivers/records.hpp"
#include "drivers/token_inventory.hpp"
