// Beast's own sources and those of Asio's TLS streams, compiled once for the whole project.
#include <boost/asio/ssl/impl/src.hpp>
#include <boost/beast/src.hpp>
