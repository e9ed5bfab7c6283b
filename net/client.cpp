#include "net/client.hpp"

#include <curl/curl.h>
#include <fmt/format.h>

#include "foundation/text.hpp"
#include "foundation/url.hpp"
#include "net/response_writer.hpp"

namespace vezuz_izev {
namespace {

struct CurlDeleter {
  void operator()(CURL* transfer) const { curl_easy_cleanup(transfer); }
  void operator()(curl_mime* form) const { curl_mime_free(form); }
};

template <class T>
using Curl = std::unique_ptr<T, CurlDeleter>;

class TextList {
 public:
  TextList() = default;
  TextList(const TextList&) = delete;
  TextList& operator=(const TextList&) = delete;
  ~TextList() { curl_slist_free_all(list_); }

  void add(const std::string& text) {
    curl_slist* const longer = curl_slist_append(list_, text.c_str());
    if (!longer) throw std::bad_alloc();
    list_ = longer;
  }
  curl_slist* get() const { return list_; }

 private:
  curl_slist* list_ = nullptr;
};

// A header that holds a line end would be two.
bool is_one_line(std::string_view text) {
  return std::ranges::none_of(
      text, [](unsigned char byte) { return (byte < 0x20 && byte != '\t') || byte == 0x7F; });
}

// One request under way.
class Transfer {
 public:
  Transfer(const OutgoingRequest& request, const std::atomic<bool>& unwanted)
      : request_(request), unwanted_(unwanted) {}

  Result<IncomingResponse> run() {
    const auto url = parse_url(request_.url);
    if (!url || (url->scheme != "http" && url->scheme != "https"))
      return failure("request_invalid", "not an http or https URL");
    for (const auto& [name, value] : request_.headers)
      if (!is_one_line(name) || !is_one_line(value)) return failure("request_invalid", "header " + name);

    // As we have read it: curl sees another host in some texts, past the one that the caller has checked.
    set(CURLOPT_URL, url->text().c_str());
    set_method_and_body();
    set_headers();
    set_limits();
    set_trust();
    if (!request_.addresses.empty()) pin_addresses(*url);
    set(CURLOPT_WRITEDATA, this);
    set(CURLOPT_WRITEFUNCTION, &Transfer::take_body);
    set(CURLOPT_HEADERDATA, this);
    set(CURLOPT_HEADERFUNCTION, &Transfer::take_header);
    set(CURLOPT_ERRORBUFFER, reason_.data());
    return outcome(curl_easy_perform(curl_.get()));
  }

 private:
  template <class Value>
  void set(CURLoption option, Value value) {
    if (curl_easy_setopt(curl_.get(), option, value) == CURLE_OUT_OF_MEMORY) throw std::bad_alloc();
  }

  void set_method_and_body() {
    const bool posts = !request_.form.empty() || !request_.body.empty() || request_.method == "POST";
    if (!request_.form.empty()) {
      form_.reset(curl_mime_init(curl_.get()));
      for (const FormPart& part : request_.form) {
        curl_mimepart* const added = curl_mime_addpart(form_.get());
        curl_mime_name(added, part.name.c_str());
        curl_mime_data(added, part.data.data(), part.data.size());
        if (part.file_name) curl_mime_filename(added, part.file_name->c_str());
        if (part.content_type) curl_mime_type(added, part.content_type->c_str());
      }
      set(CURLOPT_MIMEPOST, form_.get());
    } else if (posts) {
      set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request_.body.size()));
      set(CURLOPT_POSTFIELDS, request_.body.data());
    }
    if (request_.method == "HEAD") set(CURLOPT_NOBODY, 1L);
    if (request_.method != (posts ? "POST" : "GET")) set(CURLOPT_CUSTOMREQUEST, request_.method.c_str());
  }

  void set_headers() {
    headers_.add("Expect:");  // large bodies would wait a second for servers that never answer it
    if (!request_.headers.first("content-type") && request_.form.empty()) headers_.add("Content-Type:");
    for (const auto& [name, value] : request_.headers)
      headers_.add(value.empty() ? name + ";" : name + ": " + value);
    set(CURLOPT_HTTPHEADER, headers_.get());
  }

  void set_limits() {
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
    set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(request_.connect_limit.count()));
    set(CURLOPT_TIMEOUT_MS, static_cast<long>(request_.total_limit.count()));
    const bool may_go_elsewhere = request_.addresses.empty();
    set(CURLOPT_FOLLOWLOCATION, request_.redirects > 0 && may_go_elsewhere ? 1L : 0L);
    set(CURLOPT_MAXREDIRS, static_cast<long>(request_.redirects));
    set(CURLOPT_NOPROGRESS, 0L);
    set(CURLOPT_XFERINFODATA, this);
    set(CURLOPT_XFERINFOFUNCTION, &Transfer::stop_when_unwanted);
  }

  // The library itself knows these variables, but not in the way that Debian builds it.
  void set_trust() {
    if (const char* const file = std::getenv("SSL_CERT_FILE")) set(CURLOPT_CAINFO, file);
    if (const char* const directory = std::getenv("SSL_CERT_DIR")) set(CURLOPT_CAPATH, directory);
  }

  // A proxy would look the name up again.
  void pin_addresses(const Url& url) {
    resolved_.add(
        fmt::format("{}:{}:{}", url.host, url.effective_port(), fmt::join(request_.addresses, ",")));
    set(CURLOPT_RESOLVE, resolved_.get());
    set(CURLOPT_PROXY, "");
  }

  static std::size_t take_header(char* data, std::size_t, std::size_t size, Transfer* transfer) {
    std::string_view line(data, size);
    while (line.ends_with('\n') || line.ends_with('\r')) line.remove_suffix(1);
    const std::size_t colon = line.find(':');
    if (line.starts_with("HTTP/"))
      transfer->response_ = {};  // what came before a redirect or a "100 Continue"
    else if (colon != line.npos)
      transfer->response_.headers.add(std::string(line.substr(0, colon)),
                                      std::string(trim(line.substr(colon + 1))));
    return size;
  }

  static std::size_t take_body(char* data, std::size_t, std::size_t size, Transfer* transfer) {
    return transfer->take(std::string_view(data, size)) ? size : 0;
  }

  static int stop_when_unwanted(Transfer* transfer, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
    return transfer->unwanted_ ? 1 : 0;
  }

  std::unexpected<ServiceError> too_large() const {
    return failure("response_too_large", fmt::format("response exceeds {} bytes", request_.response_limit));
  }

  bool take(std::string_view piece) {
    if (received_ == 0) read_status();
    received_ += piece.size();
    if (!response_.succeeded()) {
      response_.body.append(piece.substr(0, request_.response_limit - response_.body.size()));
      return true;
    }
    if (std::max(announced_, received_) > request_.response_limit)
      refusal_ = too_large();
    else if (!request_.sink)
      response_.body.append(piece);
    else if (!request_.sink(piece))
      refusal_ = failure("aborted", "response not wanted any more");
    return !refusal_;
  }

  void read_status() {
    long status = 0;
    curl_off_t length = 0;
    curl_easy_getinfo(curl_.get(), CURLINFO_RESPONSE_CODE, &status);
    curl_easy_getinfo(curl_.get(), CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &length);
    response_.status = static_cast<unsigned>(status);
    announced_ = static_cast<std::size_t>(std::max<curl_off_t>(length, 0));
  }

  Result<IncomingResponse> outcome(CURLcode code) {
    if (refusal_) return *refusal_;
    const std::string reason = reason_[0] ? reason_.data() : curl_easy_strerror(code);
    switch (code) {
      case CURLE_OK:
        read_status();
        return std::move(response_);
      case CURLE_OPERATION_TIMEDOUT:
        return failure("timed_out", reason);
      case CURLE_COULDNT_RESOLVE_HOST:
      case CURLE_COULDNT_RESOLVE_PROXY:
      case CURLE_COULDNT_CONNECT:
      case CURLE_SSL_CONNECT_ERROR:
      case CURLE_PEER_FAILED_VERIFICATION:
        return failure("connect_failed", reason);
      default:
        return failure("request_failed", reason);
    }
  }

  const OutgoingRequest& request_;
  const std::atomic<bool>& unwanted_;
  Curl<CURL> curl_{curl_easy_init()};
  Curl<curl_mime> form_;
  TextList headers_, resolved_;
  std::array<char, CURL_ERROR_SIZE> reason_{};
  IncomingResponse response_;
  std::size_t received_ = 0, announced_ = 0;
  std::optional<std::unexpected<ServiceError>> refusal_;
};

}  // namespace

std::string IncomingResponse::status_text() const {
  const std::string reason = reason_phrase(status);
  return fmt::format("{} {}", status, reason.empty() ? "<unknown status code>" : reason);
}

Result<IncomingResponse> fetch_now(const OutgoingRequest& request) {
  const std::atomic<bool> unwanted = false;
  return Transfer(request, unwanted).run();
}

Task<Result<IncomingResponse>> fetch(OutgoingRequest request) {
  struct Unwanted {
    std::shared_ptr<std::atomic<bool>> flag = std::make_shared<std::atomic<bool>>(false);
    ~Unwanted() { *flag = true; }
  } unwanted;
  auto run = [request = std::move(request), flag = unwanted.flag] { return Transfer(request, *flag).run(); };
  co_return co_await run_blocking(std::move(run));
}

}  // namespace vezuz_izev
