#pragma once

// Everything that crosses the network, in the order in which a caller meets it. Neither Beast nor OpenSSL's
// streams nor libcurl are visible above this folder.

#include "net/http.hpp"       // requests and responses
#include "net/json_body.hpp"  // a request's body as a record
#include "net/server.hpp"     // listeners and the rules by which they answer

#include "net/websocket.hpp"  // sessions, both roles

#include "net/client.hpp"      // requests to outside services
#include "net/connection.hpp"  // bound sockets, TLS certificates, single connections

#include "net/kernel_sockets.hpp"  // whose sockets there are, and who may call
