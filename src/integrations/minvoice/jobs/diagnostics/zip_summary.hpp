#pragma once

#include "foundation/json.hpp"

namespace vezuz_izev::minvoice {

// What an archive holds, without anybody's data: the entries, and of each XML file its outline. It never
// fails: what goes wrong is part of the description. Time and memory are bounded whatever the bytes are.
JsonObject scan_zip_metadata(std::string_view bytes);

}  // namespace vezuz_izev::minvoice
