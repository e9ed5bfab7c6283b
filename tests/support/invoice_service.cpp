#include "tests/support/invoice_service.hpp"

#include <fmt/format.h>
#include <zlib.h>

#include "foundation/bytes.hpp"

namespace vezuz_izev::testing {
namespace {

// Without the two bytes before and the four behind that zlib's own format adds.
std::string deflated(std::string_view content) {
  uLongf size = compressBound(content.size());
  std::string packed(size, '\0');
  compress2(reinterpret_cast<Bytef*>(packed.data()), &size, as_bytes(content).data(), content.size(),
            Z_BEST_SPEED);
  return packed.substr(2, size - 6);
}

// The first element carries the Id and inherits a namespace; the second leads to the signature's place.
std::string document(std::string_view root, std::string_view id, std::string_view places) {
  return fmt::format(R"(<{0} xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"><DL Id="{1}">)"
                     "<Ten>Công ty Thử Nghiệm &amp; Con</Ten></DL><DSCKS>{2}</DSCKS></{0}>",
                     root, id, places);
}

HttpResponse with_cookies(std::initializer_list<const char*> cookies) {
  HttpResponse response = json_response(200, "{}");
  for (const char* cookie : cookies) response.headers.add("Set-Cookie", cookie);
  return response;
}

Answer always(HttpResponse response) {
  return [response = std::move(response)](const HttpRequest&) { return response; };
}

HttpResponse requested_invoices(const HttpRequest& request) {
  const Json list = parse_json(request.body).value();
  std::vector<std::string> ids;
  for (const Json& id : *list.array()) ids.push_back(*id.text());
  return {.body = invoice_zip(ids)};
}

}  // namespace

std::string little_endian(std::size_t number, int bytes) {
  std::string text;
  for (; bytes > 0; --bytes, number >>= 8) text += static_cast<char>(number);
  return text;
}

std::string make_zip(const std::vector<ZipFile>& files) {
  std::string zip, directory;
  for (const ZipFile& file : files) {
    const std::string data = file.method == 8 ? deflated(file.content) : file.content;
    const auto checksum = crc32_z(0, as_bytes(file.content).data(), file.content.size());
    const std::string facts =
        little_endian(20, 2) + little_endian(file.flags, 2) + little_endian(file.method, 2) +
        little_endian(0, 4) + little_endian(file.checksum.value_or(checksum), 4) +
        little_endian(data.size(), 4) + little_endian(file.declared_size.value_or(file.content.size()), 4) +
        little_endian(file.name.size(), 2) + little_endian(file.extra_fields.size(), 2);
    directory += "PK\1\2" + little_endian(20, 2) + facts + std::string(10, '\0') +
                 little_endian(zip.size(), 4) + file.name + file.extra_fields;
    zip += "PK\3\4" + facts + file.name + file.extra_fields + data;
  }
  const std::string count = little_endian(files.size(), 2);
  return zip + directory + "PK\5\6" + little_endian(0, 4) + count + count +
         little_endian(directory.size(), 4) + little_endian(zip.size(), 4) + little_endian(0, 2);
}

std::string invoice_id(int number) {
  return fmt::format("3fa85f64-5717-4562-b3fc-{:012x}", number);
}

std::string invoice_xml(std::string_view id, int lines) {
  std::string goods;
  for (int line = 1; line <= lines; ++line)
    goods += fmt::format(
        "\r\n<HHDVu><STT>{}</STT><THHDVu><![CDATA[Cà phê <sữa> & đá]]></THHDVu><DVTinh>Ly</DVTinh>"
        "<SLuong>2</SLuong><DGia>25.000 ₫</DGia><TSuat>8%</TSuat><GChu/></HHDVu>",
        line);
  return fmt::format(
      "\uFEFF<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n"
      R"(<HDon xmlns:xsi="http://www.w3.org/2001/XMLSchema-instance"><DLHDon Id="{}"><!-- nháp -->)"
      "<DSHHDVu>{}</DSHHDVu></DLHDon><DSCKS><NBan/><NMua/></DSCKS></HDon>",
      id, goods);
}

std::string invoice_zip(const std::vector<std::string>& ids, int lines) {
  std::vector<ZipFile> files;
  for (const std::string& id : ids) files.push_back({id + ".xml", invoice_xml(id, lines)});
  return make_zip(files);
}

InvoiceService::InvoiceService() : host_(std::string(HOST), routes()) {}

std::vector<Route> InvoiceService::routes() {
  const std::string id = invoice_id(1);
  const Answer upload = std::bind_front(&InvoiceService::take_upload, this);
  const Answer sellers_statement = [this](const HttpRequest&) {
    return HttpResponse{.body = last_upload().begin()->second};
  };
  const std::pair<std::string, Answer> gets[] = {
      {"abp/application-configuration", always(with_cookies({"XSRF-TOKEN=abc; Path=/; HttpOnly"}))},
      {"app/tenant-company/current-tenant",
       always({.body = fmt::format(R"({{"data":[{{"currentDateTime":"{}"}}]}})", TIME)})},
      {"app/invoice/" + id + "/detail", always({.body = R"({"invoiceSerial":"1C26TAA"})"})},
      {"app/declare-register-invoice/download-xml-sign/" + id,
       always({.body = document("TKhai", "data", "<NNT/>")})},
      {"app/wrong-invoice/download-xml-sign/" + id, always({.body = document("TBao", id, "<NNT/>")})},
      {"app/statement-invoice/download-xml-sign/" + id,
       always({.body = document("BKe", id, "<NBan/><NMua/>")})},
      {"app/statement-invoice/" + id + "/download-xml-buyer-sign", sellers_statement},
  };
  const std::pair<std::string, Answer> posts[] = {
      {"account/login", always(with_cookies({"session=s1; Secure", "__Tenant=other"}))},
      {"app/release-invoice/download-xml", requested_invoices},
      {"app/release-invoice/download-xml-invoice-cash", requested_invoices},
      {"app/release-invoice/delete-cache", always({})},
      {"app/release-invoice/00000000-0000-0000-0000-000000000000/upload-xml", upload},
      {"app/declare-register-invoice/" + id + "/upload-xml", upload},
      {"app/wrong-invoice/" + id + "/upload-xml", upload},
      {"app/statement-invoice/" + id + "/upload-xml", upload},
      {"app/statement-invoice/" + id + "/upload-xml-buyer-sign", upload},
  };
  std::vector<Route> all;
  for (const auto& [route, usual] : gets) all.push_back(get("/api/" + route, unless_told(route, usual)));
  for (const auto& [route, usual] : posts) all.push_back(post("/api/" + route, unless_told(route, usual)));
  return all;
}

Answer InvoiceService::unless_told(std::string route, Answer usual) {
  return [this, route = std::move(route), usual = std::move(usual)](const HttpRequest& request) {
    std::function<void()> action;
    if (std::lock_guard lock(mutex_); actions_.contains(route)) action.swap(actions_[route]);
    if (action) action();
    if (std::lock_guard lock(mutex_); !next_answers_[route].empty()) {
      HttpResponse told = std::move(next_answers_[route].front());
      next_answers_[route].pop_front();
      return told;
    }
    return usual(request);
  };
}

// Takes only parts that have the field's name and the content type right.
HttpResponse InvoiceService::take_upload(const HttpRequest& request) {
  constexpr std::string_view BEFORE_NAME = "name=\"files\"; filename=\"";
  constexpr std::string_view BEFORE_XML = "\"\r\nContent-Type: text/xml\r\n\r\n";
  const std::string& body = request.body;
  const std::string boundary = "\r\n" + body.substr(0, body.find('\r'));
  std::lock_guard lock(mutex_);
  last_upload_.clear();
  for (std::size_t at = 0; (at = body.find(BEFORE_NAME, at)) != body.npos;) {
    const std::size_t name = at + BEFORE_NAME.size(), name_end = body.find(BEFORE_XML, name);
    if (name_end == body.npos) return {.status = 400};
    const std::size_t xml = name_end + BEFORE_XML.size();
    at = body.find(boundary, xml);
    last_upload_[body.substr(name, name_end - name)] = body.substr(xml, at - xml);
  }
  return {.status = 204};
}

void InvoiceService::answer_next(const std::string& route, HttpResponse response) {
  std::lock_guard lock(mutex_);
  next_answers_[route].push_back(std::move(response));
}

void InvoiceService::meanwhile(const std::string& route, std::function<void()> action) {
  std::lock_guard lock(mutex_);
  actions_[route] = std::move(action);
}

std::vector<std::string> InvoiceService::routes_asked() const {
  std::vector<std::string> asked;
  for (const HttpRequest& request : requests()) asked.push_back(request.path.substr(std::strlen("/api/")));
  return asked;
}

std::map<std::string, std::string> InvoiceService::last_upload() const {
  std::lock_guard lock(mutex_);
  return last_upload_;
}

std::string negotiate(const Listener& hub, HttpHeaders headers) {
  const HttpResponse reply = hub.request("GET", "/signalr/negotiate", std::move(headers));
  return text_at(parse_json(reply.body).value(), {"ConnectionToken"});
}

namespace {

Page enter(Listener& hub, std::string_view route, const std::string& token, HttpHeaders origin) {
  return hub.open(fmt::format("/signalr/{}?transport=webSockets&connectionToken={}", route, token),
                  std::move(origin));
}

}  // namespace

InvoicePage::InvoicePage(Listener& hub, std::string origin)
    : token(negotiate(hub, {{"Origin", origin}})),
      socket(enter(hub, "connect", token, {{"Origin", origin}})),
      browser_info{{"Cookie", "theme=dark; __tenant=t1"},
                   {"UserAgent", " Mozilla/5.0 "},
                   {"LinkApi", fmt::format("https://{}/api/app/", InvoiceService::HOST)},
                   {"UserName", "kế toán"},
                   {"Pass", PASSWORD}},
      hub_(hub),
      origin_{{"Origin", std::move(origin)}} {}

void InvoicePage::invoke(std::string_view hub, std::string_view method, JsonArray arguments) {
  socket.send(
      write_json(JsonObject{{"H", hub}, {"M", method}, {"A", std::move(arguments)}, {"I", invocations_++}}));
}

void InvoicePage::command(JsonObject plug_command) {
  const Json envelope =
      write_sorted_json(JsonObject{{"BrowserInfo", browser_info}, {"PlugCommand", std::move(plug_command)}});
  invoke("handlerhub", "processMessage", {envelope});
}

std::string InvoicePage::answer() {
  while (true) {
    const auto frame = parse_json(socket.next());
    if (!frame) socket = enter(hub_, "reconnect", token, origin_);
    const Json* calls = frame ? frame->find("M") : nullptr;
    if (calls && !calls->array()->empty()) return *calls->array()->front().find("A")->array()->front().text();
  }
}

std::string InvoicePage::ask(JsonObject plug_command) {
  command(std::move(plug_command));
  return answer();
}

}  // namespace vezuz_izev::testing
