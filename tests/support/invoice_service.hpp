#pragma once

#include "foundation/json.hpp"
#include "tests/support/page.hpp"
#include "tests/support/stand_in.hpp"

// The e-invoice service, its documents and its pages.
namespace vezuz_izev::testing {

struct ZipFile {
  std::string name;
  std::string content;
  std::uint16_t method = 8;  // deflated; under any other number the content is stored
  std::uint16_t flags = 0;
  std::optional<std::uint32_t> declared_size;
  std::optional<std::uint32_t> checksum;
  std::string extra_fields = {};
};

std::string little_endian(std::size_t number, int bytes);

// Written by hand, so that it can lie. The count in its end record wraps at 65,536.
std::string make_zip(const std::vector<ZipFile>& files);

std::string invoice_id(int number);  // a UUID with letters in it
std::string invoice_xml(std::string_view id, int lines = 2);
std::string invoice_zip(const std::vector<std::string>& ids, int lines = 2);

// Serves the invoice numbered 1 as the first of any batch, and documents under that same identifier. A
// statement that its seller has uploaded is what its buyer downloads.
class InvoiceService {
 public:
  static constexpr std::string_view HOST = "api.d-erazado-com-vn.example";
  static constexpr std::string_view TIME = "2026-12-26T08:30:00";

  InvoiceService();

  // In place of the usual answer, once. `route` is what stands behind "/api/".
  void answer_next(const std::string& route, HttpResponse response);

  // Done once, while the next request for the route waits for its answer.
  void meanwhile(const std::string& route, std::function<void()> action);

  std::vector<HttpRequest> requests() const { return host_.requests(); }
  std::vector<std::string> routes_asked() const;
  std::map<std::string, std::string> last_upload() const;  // the XML of each file name

 private:
  std::vector<Route> routes();
  Answer unless_told(std::string route, Answer usual);
  HttpResponse take_upload(const HttpRequest& request);

  mutable std::mutex mutex_;
  std::map<std::string, std::deque<HttpResponse>> next_answers_;
  std::map<std::string, std::function<void()>> actions_;
  std::map<std::string, std::string> last_upload_;
  StandIn host_;
};

// A page with a socket to a hub. When the hub ends it, the page comes again for its answer.
class InvoicePage {
 public:
  static constexpr std::string_view PASSWORD = "mật \"khẩu\" 123";

  explicit InvoicePage(Listener& hub, std::string origin = "https://0101234567.d-erazado-net.example");

  void invoke(std::string_view hub, std::string_view method, JsonArray arguments);
  void command(JsonObject plug_command);  // with `browser_info`, as a text inside the arguments
  std::string answer();                   // what the callback gets next
  std::string ask(JsonObject plug_command);

  const std::string token;
  Page socket;
  JsonObject browser_info;

 private:
  Listener& hub_;
  const HttpHeaders origin_;
  int invocations_ = 0;
};

std::string negotiate(const Listener& hub, HttpHeaders headers = {});  // gives the token

}  // namespace vezuz_izev::testing
