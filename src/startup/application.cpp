#include "startup/application.hpp"

#include <cstdio>
#include <thread>

#include "remote/remote.hpp"
#include "signing/store_upkeep.hpp"
#include "startup/endpoints.hpp"
#include "startup/local_trust.hpp"
#include "telemetry/telemetry.hpp"
#include "updates/updates.hpp"

namespace vezuz_izev {
namespace {

using Startup = std::expected<void, std::string>;

// The first variable helps where the graphics card or its driver is too old, the second where the screen is
// one that is seen from afar and knows no OpenGL.
constexpr const char* OPENGL_ADVICE =
    "\nỨng dụng cần OpenGL. Hãy cài gói libgl1 và libegl1, rồi mở lại ứng dụng. "
    "Nếu vẫn không được, hãy thêm các biến sau vào trước lệnh mở ứng dụng:\n"
    "LIBGL_ALWAYS_SOFTWARE=1 SDL_VIDEO_X11_FORCE_EGL=1";

// Start-up has seen to this before; the files may have changed or gone since.
Startup prepare_localhost_tls(AppConfig& config) {
  auto pair = load_localhost_tls_pair();
  if (!pair)
    return std::unexpected(
        "could not prepare the bundled localhost TLS trust: "
        "could not load the bundled localhost certificate pair: " +
        pair.error().message);
  if (config.localhost_tls && config.localhost_tls != *pair) return {};

  if (const auto trusted = install_local_root_ca(); !trusted)
    return std::unexpected(
        "could not prepare the bundled localhost TLS trust: "
        "could not install the bundled localhost root CA into the local trust store: " +
        trusted.error().message);
  config.localhost_tls = std::move(*pair);
  return {};
}

std::optional<StagedUpdate> find_staged_update(const std::filesystem::path& state_path) {
  const auto staged = load_staged_update(state_path);
  if (!staged)
    std::fputs(("automatic update state was ignored: " + staged.error().message + '\n').c_str(), stderr);
  return staged.value_or(std::nullopt);
}

std::string state_file_advice(const ServiceError& error, const std::string& file) {
  if (error.code == "schema_too_new")
    return "File " + file + " thuộc về một phiên bản mới hơn. Hãy cập nhật ứng dụng.";
  if (error.code == "damaged") return damaged_state_advice(file);
  return "Hãy kiểm tra file " + file + " và dung lượng trống của ổ đĩa chứa nó, rồi mở lại ứng dụng.";
}

std::jthread heed_further_starts(Descriptor listener, std::shared_ptr<UiCommandQueue> commands) {
  try {
    return std::jthread(signer_instance_activation, std::move(listener), std::move(commands));
  } catch (const std::system_error&) {
    return {};  // the agent does without it
  }
}

std::shared_ptr<SigningService> build_service(std::shared_ptr<SignerStore> store,
                                              std::shared_ptr<DriverAdapter> tokens,
                                              std::shared_ptr<UiCommandQueue> commands) {
  auto service = std::make_shared<SigningService>();
  service->store = std::move(store);
  service->backend = tokens;
  service->pdf_backend = tokens;
  service->ui = std::make_shared<UiHandle>(std::move(commands));
  return service;
}

Startup start_endpoints(Runtime& runtime, Endpoints& endpoints) {
  try {
    const auto started = runtime.run(endpoints.start());
    if (!started) return std::unexpected("could not start the loopback signer API: " + started.error());
    return {};
  } catch (const std::exception&) {
    return std::unexpected("server thread terminated unexpectedly");
  }
}

// A call that cannot be called off, a name server's silence say, must not keep the agent in memory. It owns
// all that it touches, and ends with the process.
void end_soon(std::unique_ptr<Runtime> runtime) {
  std::promise<void> ended;
  const auto end = ended.get_future();
  std::thread([runtime = std::move(runtime), ended = std::move(ended)]() mutable {
    runtime = nullptr;
    ended.set_value();
  }).detach();
  end.wait_for(std::chrono::seconds(2));
}

}  // namespace

std::expected<UiEnding, std::string> run_application(AppConfig config, std::shared_ptr<DriverAdapter> tokens,
                                                     Descriptor further_starts) {
  if (auto prepared = prepare_localhost_tls(config); !prepared) return pass_on(prepared);
  start_telemetry(config.state_path);
  const auto update_state_path = auto_update_disabled() ? std::nullopt : std::optional(config.state_path);
  const auto staged_update = update_state_path ? find_staged_update(*update_state_path) : std::nullopt;

  auto icon = load_application_icon();
  if (!icon) return std::unexpected("could not load the bundled application icon: " + icon.error().message);
  const auto store = SignerStore::open(config.state_path);
  if (!store)
    return std::unexpected(store.error().message + '\n' +
                           state_file_advice(store.error(), config.state_path.native()));

  const auto commands = std::make_shared<UiCommandQueue>();
  auto activation = heed_further_starts(std::move(further_starts), commands);
  const auto service = build_service(*store, std::move(tokens), commands);
  const auto remote_sharing = std::make_shared<RemoteSharingState>(service, [commands] { commands->wake(); });

  auto runtime = std::make_unique<Runtime>();
  Endpoints endpoints(endpoint_table({config, service, remote_sharing}));
  if (auto started = start_endpoints(*runtime, endpoints); !started) return pass_on(started);
  runtime->spawn(keep_up_store(*store));

  const auto window = run_native_ui({.commands = commands,
                                     .service = service,
                                     .remote_sharing = remote_sharing,
                                     .icon = std::move(*icon),
                                     .viri_driver_enabled = config.viri_driver_enabled,
                                     .taken_ports = [&endpoints] { return endpoints.taken_ports(); },
                                     .staged_update = staged_update,
                                     .update_state_path = update_state_path});
  activation.request_stop();  // whoever starts the agent from now on wants a new one
  runtime->run(endpoints.stop());
  runtime->run(shares_to_end(remote_sharing));
  end_soon(std::move(runtime));
  if (!window)
    return std::unexpected("could not open the native window: " + window.error().message +
                           (window.error().code == "native_ui" ? OPENGL_ADVICE : ""));
  return *window;
}

}  // namespace vezuz_izev
