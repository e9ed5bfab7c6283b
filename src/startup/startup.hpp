#pragma once

// What `main` does, in this order.

#include "startup/pkcs11_registration.hpp"  // browsers and document signers learn of our PKCS#11 module

#include "startup/command_line.hpp"  // what the agent is told

#include "startup/local_trust.hpp"  // the user's browsers accept the agent's TLS endpoints

#include "startup/running_instance.hpp"  // an agent that runs already shows its window instead

#include "startup/application.hpp"  // the agent itself, with its endpoints and its window

#include "startup/restart.hpp"  // the last act, when the person has freed a port
