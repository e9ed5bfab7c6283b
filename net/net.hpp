#pragma once

// Everything that crosses the network. Neither Beast nor OpenSSL's streams nor libcurl are visible above this
// folder.

#include "net/client.hpp"      // requests to outside services
#include "net/connection.hpp"  // bound sockets, TLS certificates, single connections
#include "net/http.hpp"        // requests and responses
#include "net/server.hpp"      // listeners and their rules
#include "net/websocket.hpp"   // sessions, both roles
