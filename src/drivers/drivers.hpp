#pragma once

// Token families behind one interface, and the live inventory of what is plugged in.
#include "drivers/backend.hpp"
#include "drivers/driver_adapter.hpp"
#include "drivers/records.hpp"
#include "drivers/token_driver.hpp"
#include "drivers/token_inventory.hpp"
#include "drivers/token_monitor.hpp"
