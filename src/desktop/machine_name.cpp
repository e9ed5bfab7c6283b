#include "desktop/machine_name.hpp"

#include <glib.h>

#include "desktop/display_text.hpp"
#include "foundation/text.hpp"

namespace vezuz_izev {

std::string machine_display_name() {
  const std::string host(trim(displayable_line(g_get_host_name())));
  return (host.empty() ? "Máy tính không rõ tên" : host) + " · Linux";
}

}  // namespace vezuz_izev
