#pragma once

#include <fmt/format.h>

#include "foundation/crypto.hpp"
#include "foundation/encoding.hpp"
#include "foundation/json.hpp"
#include "tests/support/stand_in.hpp"

// The service where releases are published, played with one release in it.
namespace vezuz_izev::testing {

inline const std::string INSTALLER_NAME = "direr-linux-amd64.deb";

struct Publication {
  std::string version = "2026.09.01.1";
  std::string installer = std::string(300'000, 'i');
  std::optional<Route> download;  // in place of the installer, at /installer

  std::string folder() const { return "/zarvo/vezuz-izev/releases/download/v" + version + "/"; }
  std::string checksum() const { return hex_lower(sha256(as_bytes(installer))); }

  std::string listing() const {
    const auto asset = [&](const std::string& name, std::size_t size) {
      return JsonObject{{"name", name},
                        {"browser_download_url", "https://releases.example" + folder() + name},
                        {"size", size},
                        {"state", "uploaded"}};
    };
    const JsonArray assets{asset(INSTALLER_NAME, installer.size()), asset("SHA256SUMS.txt", 88)};
    return write_json(JsonObject{{"tag_name", "v" + version}, {"assets", assets}});
  }
};

inline HttpResponse redirect_to(std::string url) {
  return {.status = 302, .headers = {{"location", std::move(url)}}};
}

// As the real one, it keeps large files on a third host.
struct ReleaseService {
  explicit ReleaseService(const Publication& release = {})
      : api("api.releases.example",
            {get("/repos/zarvo/vezuz-izev/releases/latest", json_response(200, release.listing()))}),
        downloads("releases.example",
                  {get(release.folder() + "SHA256SUMS.txt",
                       text_response(200, fmt::format("{}  {}\n", release.checksum(), INSTALLER_NAME))),
                   get(release.folder() + INSTALLER_NAME, redirect_to("https://store.example/installer"))}),
        store("store.example",
              {release.download.value_or(get("/installer", HttpResponse{.body = release.installer}))}) {}

  StandIn api, downloads, store;
};

}  // namespace vezuz_izev::testing
