// The real window over tokens and requests played in memory, driven by lines on standard input:
//
//   tokens COUNT      plug in that many tokens (at most 5), or none
//   history COUNT     fill the history
//   ask KIND [COUNT]  ask for an approval, with that many certificates to choose from
//   stranger KIND     the same for a website that nobody has paired
//   ask-long          ask with a misleading origin and a text of a thousand lines
//   shares COUNT      let that many machines sign with the tokens
//   link              report a pairing link
//   ended             report that a share has ended
//   dismiss NUMBER    close the dialog of that question, counted from 1
//   leave NUMBER      stop waiting for it
//   notify TEXT       report an error
//   choose-file       ask for an XML document
//
// It tells on standard output how each question was answered, never a PIN itself. It ends when the window
// does.
#include <fmt/ranges.h>

#include <iostream>
#include <sstream>
#include <thread>

#include "desktop/desktop.hpp"
#include "foundation/encoding.hpp"
#include "remote/remote.hpp"
#include "signing/permissions.hpp"
#include "signing/token_choice.hpp"

namespace vezuz_izev {
namespace {

struct NoSuchToken : SignerBackend {
  using Signatures = Result<std::vector<TokenSignature>>;
  static auto refuse() { return failure("token_not_found", "the tokens of this program cannot sign"); }
  Task<Result<TokenSignature>> sign_sha256_digest(std::string, Sha256, SecretText) override {
    co_return refuse();
  }
  Task<Signatures> sign_sha256_digests(std::string, std::vector<Sha256>, SecretText) override {
    co_return refuse();
  }
  Task<Result<TokenSignature>> sign_sha1_digest(std::string, Sha1, SecretText) override {
    co_return refuse();
  }
  Task<Signatures> sign_sha1_digests(std::string, std::vector<Sha1>, SecretText) override {
    co_return refuse();
  }
  Task<Result<>> verify_pin(std::string, SecretText) override { co_return refuse(); }
};

const std::string COMPANIES[] = {
    "CÔNG TY TNHH MỘT THÀNH VIÊN XUẤT NHẬP KHẨU VÀ THƯƠNG MẠI DỊCH VỤ KỸ THUẬT NGUYỄN HOÀNG PHƯỚC ĐẠI LỘC",
    "Công ty Cổ phần Thử Nghiệm",
    "HỢP TÁC XÃ NÔNG NGHIỆP SẠCH ĐỒNG THÁP MƯỜI",
    "Nguyễn Thị Ánh Tuyết",
    "VĂN PHÒNG CÔNG CHỨNG QUẬN BÌNH THẠNH",
};

TokenCertificateEntry sample_token(std::size_t number) {
  const std::string& company = COMPANIES[number % std::size(COMPANIES)];
  const auto days = [](int days) { return rfc3339(system_time() + std::chrono::hours(24 * days), 0); };
  TokenCertificateEntry token{
      .token_id = fmt::format("viri:{:064x}", number + 1),
      .provider = "VIRI-CA",
      .company_name = company,
      .display_name = "VIRI-CA · " + company,
      .tax_code = fmt::format("03123456{:02}", number),
      .certificate_serial = fmt::format("5404FFFE0B{:022X}", number),
      .certificate_not_after = days(number == 1 ? -3 : 120 * static_cast<int>(number + 1)),
      .status = "ready"};
  if (number == 2) token.quota_remaining = 118;
  if (number == 3) {
    token.remote = true;
    token.quota_remaining = 17;
    token.active_until = rfc3339(system_time() + std::chrono::minutes(42), 0);
    token.authentication_label = "Máy kế toán trưởng · Linux";
  }
  return token;
}

std::vector<TokenCertificateEntry> sample_tokens(std::size_t count) {
  std::vector<TokenCertificateEntry> tokens(std::min(count, std::size(COMPANIES)));
  for (std::size_t i = 0; i < tokens.size(); ++i) tokens[i] = sample_token(i);
  return tokens;
}

class SampleTokens final : public NoSuchToken {
 public:
  std::atomic<std::size_t> count{0};
  Task<Result<std::vector<TokenCertificateEntry>>> list_tokens() override { co_return sample_tokens(count); }
};

void fill_history(SignerStore& store, int count) {
  using State = SigningRequestState;
  struct Sample {
    const char* origin;
    const char* description;
    State state;
    const char* error_code;
  };
  const Sample samples[] = {
      {"https://thuedientu.gdt.gov.vn", "Tờ khai thuế giá trị gia tăng quý III", State::succeeded, nullptr},
      {"https://dichvucong.gdt.gov.vn", nullptr, State::rejected, "signing_rejected"},
      {"PKCS#11 · LibreOffice Writer (PID 4711)", "Hợp đồng thuê văn phòng tại toà nhà Hoà Bình, tầng 12.odt",
       State::succeeded, nullptr},
      {"PKCS#11 · Firefox", "Đăng nhập", State::failed, "completion_unconfirmed"},
      {"https://hoadon.example.com.vn:8443", nullptr, State::failed, "token_removed"},
      {"https://ketoan.example.vn", nullptr, State::signing, nullptr},
      {"https://baohiemxahoi.example.vn", nullptr, State::pending_confirmation, nullptr},
  };
  for (int i = 0; i < count; ++i) {
    const Sample& sample = samples[static_cast<std::size_t>(i) % std::size(samples)];
    NewSigningRequest request{.id = new_uuid(),
                              .client_request_id = fmt::format("to-khai-{}", i),
                              .origin = sample.origin,
                              .token_id = fmt::format("viri:{:064x}", i),
                              .digest_sha256 = hex_upper(sha256(as_bytes(sample.origin)))};
    if (sample.description) request.description = sample.description;
    std::ignore = store.insert_signing_request(request);
    if (sample.state != State::pending_confirmation)
      std::ignore = store.update_request_state(
          request.id, sample.state, {},
          sample.error_code ? std::optional<std::string>(sample.error_code) : std::nullopt);
  }
}

std::vector<std::string> all_origins() {
  std::vector<std::string> origins;
  for (const ShareableSite& site : shareable_sites()) origins.push_back(site.origin_pattern);
  return origins;
}

SharedMachineRow sample_share(std::uint32_t number) {
  return {.key = std::to_string(number),
          .peer_name = fmt::format("ke-toan-{:02} · Linux", number + 1),
          .requester_ip = fmt::format("192.168.1.{}", number + 20),
          .origins = number == 0 ? all_origins() : std::vector{all_origins().front()},
          .reconnection_attempt = number == 1 ? std::optional(3U) : std::nullopt,
          .expires_at = std::time(nullptr) + 3000,
          .max_signatures = 20,
          .remaining_signatures = 17};
}

ConfirmationRequest sample_request(SigningService& service, ConfirmationKind kind, std::size_t choices) {
  ConfirmationRequest request{.id = new_uuid(), .title = "Tổng cục Thuế yêu cầu ký số", .kind = kind};
  for (std::size_t i = 0; i < choices; ++i)
    request.choices.push_back(
        {fmt::format("certificate-{}", i + 1), describe_token_entry(sample_token(i), system_time())});
  request.website = "https://thuedientu.gdt.gov.vn";
  request.token_label = token_label(service, sample_token(0));
  request.content =
      "Tờ khai thuế giá trị gia tăng (01/GTGT)\nKỳ tính thuế: quý III năm 2026\nSố tiền: 100.000 ₫";
  request.pin_required = choices == 0;
  if (request.pin_required && kind <= ConfirmationKind::pdf_signing)
    request.grant_notes = approval_scope_notes({.pair_website = true, .allow_token = true});
  switch (kind) {
    case ConfirmationKind::pdf_signing:
      request.content = "Hợp đồng thuê văn phòng số 12.pdf (148 KB)";
      break;
    case ConfirmationKind::remote_pairing:
      request.website = fmt::to_string(fmt::join(all_origins(), ", "));
      request.token_label.reset();
      request.pin_required = false;
      request.grants_access = true;
      request.content = fmt::format(
          "Máy: Kế toán · Linux\nOrigin: {}\nEndpoint: wss://192.168.100.200:45678/remote/v2/{}\n"
          "Khóa xác thực: 9BDA:95BD:A1EF:8F1B",
          *request.website, new_uuid());
      request.grant_notes = {
          "Thời gian: 60 phút", "Số lượt ký: 20",
          "Sau khi đồng ý, ứng dụng sẽ yêu cầu PIN của các token chưa được chuẩn bị. PIN chỉ được kiểm tra "
          "với "
          "USB Token và giữ trong RAM; requester không nhận được PIN và các yêu cầu ký từ xa sẽ không mở lại "
          "hộp thoại PIN."};
      break;
    case ConfirmationKind::pkcs11_signing:
    case ConfirmationKind::windows_app_pin:
      request.title = "Ứng dụng yêu cầu chữ ký số";
      request.website = "LibreOffice Writer (PID 4711)";
      request.executable_path =
          "/home/ke-toan/Ứng dụng/libreoffice-24.8/opt/libreoffice24.8/program/soffice.bin --writer "
          "--nologo /srv/chia-se/Phòng Kế toán/2026/Hợp đồng";
      request.technical_details = hex_upper(sha256(as_bytes("document")));
      break;
    default:
      request.technical_details = hex_upper(sha256(as_bytes("document")));
  }
  return request;
}

class Questions {
 public:
  explicit Questions(std::shared_ptr<UiCommandQueue> commands) : ui_(std::move(commands)) {}

  void ask(ConfirmationRequest request) {
    std::lock_guard lock(mutex_);
    ids_.push_back(request.id);
    auto task = follow(ids_.size(), ui_.request_confirmation(std::move(request)));
    tasks_.push_back(runtime_.spawn(std::move(task)));
  }
  void dismiss(std::size_t number) { ui_.dismiss_confirmation(ids_.at(number - 1)); }
  void leave(std::size_t number) {
    tasks_.at(number - 1).cancel();
    ui_.dismiss_confirmation("");
  }

 private:
  static Task<> follow(std::size_t number, OneShot<ConfirmationAnswer>::Receiver receiver) {
    const auto answer = co_await receiver.receive();
    std::string outcome = !answer ? "unanswered" : answer->approved ? "approved" : "refused";
    if (answer && answer->pin) outcome += fmt::format(" with a PIN of {}", answer->pin->characters());
    if (answer && answer->selected_id) outcome += " " + *answer->selected_id;
    if (answer && answer->timestamp) outcome += *answer->timestamp ? " with timestamp" : " without timestamp";
    std::cout << number << " " << outcome << std::endl;
  }

  UiHandle ui_;
  std::mutex mutex_;
  std::vector<std::string> ids_;
  std::vector<TaskHandle> tasks_;
  Runtime runtime_;
};

void follow_orders(std::shared_ptr<UiCommandQueue> commands, std::shared_ptr<RemoteSharingState> sharing,
                   std::shared_ptr<SampleTokens> tokens) {
  const auto& service = sharing->service;
  Questions questions(commands);
  for (std::string line; std::getline(std::cin, line);) {
    std::istringstream words(line);
    std::string order;
    std::size_t number = 0, count = 0;
    words >> order;
    if (order == "notify") {
      commands->send(NotifyError{line.substr(order.size() + 1)});
      commands->wake();
      continue;
    }
    words >> number >> count;
    if (order == "tokens") {
      tokens->count = number;
      const auto generation = invalidate_token_registry(service->tokens);
      diff_token_inventory(service->tokens, generation, sample_tokens(number));
      commands->wake();
    }
    if (order == "history") fill_history(*service->store, static_cast<int>(number));
    if (order == "ask" || order == "stranger") {
      auto request = sample_request(*service, static_cast<ConfirmationKind>(number), count);
      request.asker_is_known = order == "ask";
      request.grants_access |= !request.asker_is_known;
      if (!request.asker_is_known) request.website = "https://moi.example";
      questions.ask(std::move(request));
    }
    if (order == "ask-long") {
      auto request = sample_request(*service, ConfirmationKind::standard, 0);
      for (int i = 0; i < 1000; ++i) request.content->insert(0, "\n");
      request.website = *request.website + "." + std::string(120, 'a') + ".evil.example";
      questions.ask(std::move(request));
    }
    if (order == "shares")
      for (std::uint32_t i = 0; i < number; ++i)
        sharing->board.show(sample_share(i), std::make_shared<CancellationSignal>());
    if (order == "link")
      sharing->board.push_remote_share_event(
          share_event::LinkReady{"http://127.0.0.1:20002/pair?request=" + std::string(1500, 'Q')});
    if (order == "ended")
      sharing->board.push_remote_share_event(
          share_event::Ended{"Phiên ghép nối trước đã được dừng để tạo phiên mới"});
    if (order == "dismiss") questions.dismiss(number);
    if (order == "leave") questions.leave(number);
    if (order == "choose-file") {
      auto [sender, receiver] = OneShot<std::optional<std::filesystem::path>>::make();
      commands->send(ChooseFile{std::move(sender), FileChooserMode::xml_document});
      commands->wake();
      std::thread([receiver = std::move(receiver)]() mutable {
        Runtime runtime(1);
        const auto answer = runtime.run(receiver.receive());
        std::cout << "file " << answer.value_or(std::nullopt).value_or("none").native() << std::endl;
      }).detach();
    }
  }
}

}  // namespace
}  // namespace vezuz_izev

int main() {
  using namespace vezuz_izev;
  join_desktop_session().value();
  const auto commands = std::make_shared<UiCommandQueue>();
  const auto tokens = std::make_shared<SampleTokens>();
  const auto service = std::make_shared<SigningService>();
  service->store = SignerStore::open(":memory:").value();
  service->backend = tokens;
  service->ui = std::make_shared<UiHandle>(commands);
  const auto sharing = std::make_shared<RemoteSharingState>(service, [commands] { commands->wake(); });
  std::thread(follow_orders, commands, sharing, tokens).detach();
  const auto ended = run_native_ui({.commands = commands,
                                    .service = service,
                                    .remote_sharing = sharing,
                                    .icon = load_application_icon().value(),
                                    .viri_driver_enabled = false});
  if (!ended) std::cerr << ended.error().message << std::endl;
  std::cout << "ended" << std::endl;
  std::_Exit(ended ? 0 : 1);
}
